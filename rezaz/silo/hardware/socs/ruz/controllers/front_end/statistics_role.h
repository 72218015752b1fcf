// The statistics node's context: programs the pre-processor's pyramids and the statistics engine for a batch.
#pragma once

#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/front_end_context.h"

namespace rezaz {

// A role on the shared RuzFrontEndContext, which owns the way to the hardware, the tuning and the
// recovery. Its private steps are const and write to the caller's result, so one batch leaves
// nothing behind in the role for the next.
class StatisticsRole final : public RuzFrontEndRole<FrontEndStatsContext, FrontEndRole::kStatistics> {
 public:
  StatisticsRole(std::shared_ptr<RuzFrontEndContext> context, const FrontEndStatsRequirements& requirements)
      : RuzFrontEndRole(std::move(context)), requirements_(requirements) {}

  Status Process(Allocator& allocator, std::span<const FrontEndControllerInputs> inputs, int64_t frame_number,
                 std::span<FrontEndStatsResult> results, CpaHandle performance_analyzer) override;
  Status NotifyGraphStop() override;

 private:
  // Runs before ProcessZ3aa, and an error from it ends the window.
  Status ProcessAlignStats(const CameraHardware::Use& use, Allocator& allocator, const FrontEndControllerInputs& inputs,
                           FrontEndStatsResult& result) const;
  Status ProcessZ3aa(const CameraHardware::Use& use, Allocator& allocator, const FrontEndControllerInputs& inputs,
                     FrontEndStatsResult& result) const;
  // Fills the blocks of `tuning` that are still null.
  Status AddTuning(const std::shared_ptr<const TuningPoint>& point, Z3aaTuning& tuning) const;

  // A copy, so the caller's object may go, and the batch size and bypass stay the same for the
  // role's whole life.
  const FrontEndStatsRequirements requirements_;
};

}  // namespace rezaz
