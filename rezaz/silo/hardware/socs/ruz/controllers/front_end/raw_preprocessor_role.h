// The raw pre-processor node's context: programs the corrections of a window and the DMA that stores its images.
#pragma once

#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/front_end_context.h"

namespace rezaz {

// One of the roles on a shared RuzFrontEndContext. The hardware, tuning and recovery are reached
// through that context, and the role adds nothing but the bit depth, so its const helpers change
// no state of its own.
class RawPreprocessorRole final : public RuzFrontEndRole<RawPreprocessorContext, FrontEndRole::kRawPreprocessor> {
 public:
  // `requirements` is read here and not kept.
  RawPreprocessorRole(std::shared_ptr<RuzFrontEndContext> context, const RawPreprocessorRequirements& requirements)
      : RuzFrontEndRole(std::move(context)), sensor_bit_depth_(requirements.sensor_mode.bits_per_pixel) {}

  Status Process(std::span<const RawPreprocessorInputs> inputs, std::span<const int64_t> frame_numbers,
                 std::span<RawPreprocessorOutputs> outputs) override;
  // Answered by the recovery of the shared context, not from anything this role has done.
  bool IsWaitingForWarmUp() const override { return context_->recovery().IsWaitingForWarmUp(); }
  BufferCompression GetOutputCompression() const override;
  StatusOr<BlackLevels> GetDynamicBlackLevel(const std::shared_ptr<const TuningPoint>& tuning_point,
                                             ColorFilterArrangement arrangement) override;

 private:
  // The result borrows from `input`.
  StatusOr<IppRawConfig> MakeIppConfig(const RawPreprocessorInputs& input) const;
  Status Program(const CameraHardware::Use& use, const RawPreprocessorInputs& input,
                 std::span<const int64_t> frame_numbers, RawPreprocessorOutputs& output) const;

  // Taken from the sensor mode once, so a mode with another depth needs a new role.
  const uint32_t sensor_bit_depth_;
};

}  // namespace rezaz
