// Decides whether a 3A input parser may skip a frame that throttling wants skipped. Where the algorithms must converge
// anew, as at the start or when cameras switch, it keeps frames flowing for a while.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// One for each parser. Not thread-safe.
class FrameSkipDirector {
 public:
  enum class OptOut : int32_t {
    kFirstRequest = 0,
    // A switch of any camera of the session meets both.
    kCameraSwitch = 1,
    kOtherCameraSwitch = 2,
  };
  static constexpr OptOut kAllOptOuts[] = {OptOut::kFirstRequest, OptOut::kCameraSwitch, OptOut::kOtherCameraSwitch};

  // After an opt-out, `optout_period` frames are not skipped, the first included.
  explicit FrameSkipDirector(int32_t optout_period = 60) : optout_period_(optout_period) {}

  bool ShouldSkip(bool skip_requested, const ThreeAInputHead& request, std::span<const OptOut> conditions,
                  bool force_optout);

 private:
  const int32_t optout_period_;
  int32_t counter_ = 0;
};

// What one stream is for, as the tuning tells modes apart. NotFound when neither the stream nor the request says.
StatusOr<rezaz_api::StreamMode> GetStreamTuningMode(rezaz_api::StreamUseCase use_case, HalPixelFormat format,
                                                    uint64_t usage, std::optional<uint8_t> capture_intent,
                                                    std::optional<uint8_t> af_mode);

}  // namespace rezaz
