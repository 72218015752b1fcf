#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <tuple>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/controllers/debug_intercept_controller.h"
#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz/api/motion/motion_sensor_context.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/local_tone_mapping/local_tone_mapping_controller.h"
#include "rezaz/murlane/mur_node_wrapper.h"
#include "rezaz/murlane/utils/mur_frame_conversion.h"
#include "rezaz_iq/z3_shared/ruz/translators/ltm_online_translator.h"

namespace rezaz {

// Drives one node of the library. Buffers that it has seen tell it when they go, from whatever thread that is.
class RuzLocalToneMappingContext final : public LocalToneMappingContext,
                                         public std::enable_shared_from_this<RuzLocalToneMappingContext> {
 public:
  // The gyroscope and the debug interception may be null.
  static StatusOr<std::shared_ptr<RuzLocalToneMappingContext>> Make(
      std::shared_ptr<TuningController> tuning_controller, std::shared_ptr<GyroContext> gyro_context,
      std::shared_ptr<DebugInterceptController> debug_intercept_controller);
  RuzLocalToneMappingContext(std::shared_ptr<TuningController> tuning_controller,
                             std::shared_ptr<GyroContext> gyro_context,
                             std::shared_ptr<DebugInterceptController> debug_intercept_controller,
                             std::shared_ptr<LocalToneMappingDataV1> identity);

  StatusOr<std::shared_ptr<LocalToneMappingDataV1>> Process(Allocator& allocator,
                                                            const LocalToneMappingControllerInput& input,
                                                            CamDataDump* dump) override;
  Status UpdatePowerMode(PowerMode mode) override;

 private:
  using Input = LocalToneMappingControllerInput;

  bool IsThrottled(const ThrottleDecision& throttle);
  bool TakeTemporalReset(const Input& input);
  LtmDeltaYConfig GetDeltaY(const Input& input, CamDataDump* dump);
  Status Compute(const Input& input, CamDataDump* dump, LocalToneMappingDataV1& result);
  Status SendMotion(const Input& input);
  Status SendFrame(const Input& input, const LtmDeltaYConfig& delta_y);
  StatusOr<bool> SendMaskCrop(const Input& input);
  StatusOr<HeldMurFrame> BindImage(const char* port, int64_t frame, const Image& image, const Status& validity);
  void WatchBuffer(Buffer& buffer);
  void ForgetBuffer(int fd);

  const bool logs_flash_;
  const std::shared_ptr<TuningController> tuning_controller_;
  const std::shared_ptr<GyroContext> gyro_context_;
  const std::shared_ptr<DebugInterceptController> debug_intercept_controller_;
  MurNodeWrapper node_{MurNodeType::kLocalToneMappingNode};
  std::shared_ptr<LocalToneMappingDataV1> previous_result_;

  int64_t last_limited_run_ns_;  // boot clock: when a frame was last processed at a limited rate
  int64_t last_gyro_timestamp_ = 0;

  // The node starts its smoothing over time anew when one of these has changed.
  bool reset_pending_ = false;
  std::tuple<int32_t, bool, int32_t> reset_keys_ = {0, true, 0};  // flash state, auto-exposure, nibbe type
  std::array<int32_t, 2> flash_ = {};                             // mode and strength

  Mutex mutex_;
  absl::flat_hash_set<int> bound_buffers_ ABSL_GUARDED_BY(mutex_);  // their descriptors
};

}  // namespace rezaz
