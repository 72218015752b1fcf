// The tuning controller of the device. It gives the tuning node a point for each exposure, and gives the consumers of a
// point the blocks that they ask for, interpolated there. A block is interpolated again only when the frames have moved
// visibly away from the point that it was made for.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz_iq/camera_sensor.h"
#include "rezaz_iq/common_tuning_point.h"
#include "rezaz_iq/controller/ruz_tuning_blocks.h"
#include "rezaz_iq/controller/tuning_signaller.h"
#include "rezaz_iq/z3_shared/provider/tuning_provider_base.h"

namespace rezaz {

class CommonTuningController : public TuningController {
 public:
  // Without a provider it makes points, but no bundles.
  CommonTuningController(std::string_view name, ProductId product_id, std::unique_ptr<TuningProviderBase> provider,
                         std::vector<TuningBlockSource> blocks);

  std::string GetName() const override { return name_; }

  std::shared_ptr<TuningPoint> CreateTuningPoint(const UseCase& use_case, const TuningSensorState& sensor_state,
                                                 const TuningCoordinates& coordinates,
                                                 const TuningStreamInfo& stream_info, uint64_t frame_number) override;

  // One block that fails fails the bundle.
  StatusOr<std::shared_ptr<TuningBundle>> CreateTuningBundleAndInterpolate(
      std::shared_ptr<const TuningPoint> tuning_point, Span<const std::string_view> block_names) override;
  StatusOr<bool> IsBlockEnabled(const TuningPoint& tuning_point, std::string_view block_name) override;
  StatusOr<bool> NeedsTuningUpdate(const TuningPoint& tuning_point, const TuningPoint& previous) override;

  StatusOr<zeruzeve::SensorMode> GetTuningSensorMode(const TuningPoint& tuning_point) override;
  std::shared_ptr<const zeruzeve::TuningUsecase> GetSelectedTuningUsecase(const TuningPoint* tuning_point) override;
  Status FillResponseMetadata(const TuningPoint& tuning_point, CameraMetadata* response_metadata) override;
  TuningPointOpaqueMetadata CreateTuningPointOpaqueMetadata(std::shared_ptr<const TuningPoint> tuning_point) override;
  void FillTuningPointDebugMetadata(const TuningPoint& tuning_point, zeruzeve::TuningPoint* debug_metadata) override;

  void StartSignallingThread() override { signaller_.Start(); }
  void StopSignallingThread() override { signaller_.Stop(); }
  Status EnqueueTuningPoint(std::shared_ptr<TuningPoint> tuning_point) override;

 protected:
  // Called only with a provider.
  virtual StatusOr<std::shared_ptr<TuningBundle>> BuildTuningBundle(const CommonTuningPoint& point,
                                                                    Span<const std::string_view> block_names);

 private:
  using SubBlockControl = TuningProviderBase::SubBlockControl;
  struct BuildTuningBundleContext;

  static constexpr size_t kUsualBlocks = 32;  // more take memory from the heap

  struct CachedBlock {
    std::shared_ptr<const TuningBlock> block;
    std::shared_ptr<const CommonTuningPoint> point;  // that it was made for
    SubBlockControl control = SubBlockControl::kFromTuning;
  };

  // One kind of block, and the last that each camera had of it: cameras that run at once take turns here.
  struct BlockSlot {
    explicit BlockSlot(TuningBlockSource source) : source(std::move(source)) {}

    const TuningBlockSource source;
    Mutex mutex;
    absl::flat_hash_map<ModuleSpec, CachedBlock> cache ABSL_GUARDED_BY(mutex);
  };

  zeruzeve::TuningUsecase GetTuningPointUsecase(const TuningPoint& tuning_point) const;
  zeruzeve::TuningUsecase Select(const zeruzeve::TuningUsecase& usecase) const;
  bool IsOutdated(const CommonTuningPoint& previous, const CommonTuningPoint& point) const;

  // One value for each slot.
  absl::InlinedVector<SubBlockControl, kUsualBlocks> ApplyBlockControlOverrides() const;
  StatusOr<std::shared_ptr<const TuningBlock>> FillSubBlocksTuning(BuildTuningBundleContext& context, BlockSlot& slot,
                                                                   SubBlockControl control);
  void LogUsecase(const zeruzeve::TuningUsecase& requested, const zeruzeve::TuningUsecase& selected,
                  Span<const std::string_view> block_names) const;

  const std::string name_;
  const ProductId product_id_;
  const std::unique_ptr<const TuningProviderBase> provider_;
  const bool disable_tuning_cache_;
  const bool enable_tuning_cache_miss_log_;
  const bool tuning_point_iq_threshold_;
  const bool enable_tuning_block_control_;
  const bool enable_tuning_usecase_log_;
  const zeruzeve::TuningUsecase forced_tuning_usecase_;

  std::vector<std::unique_ptr<BlockSlot>> slots_;
  absl::flat_hash_map<std::string_view, size_t> block_indices_;
  TuningSignaller signaller_;
};

}  // namespace rezaz
