#include "rezaz/utils/three_a/algo_parsers/frame_skip_director.h"

#include <algorithm>

#include "rezaz/api/image/usage.h"
#include "rezaz/api/log/log.h"
#include "rezaz/core/data_types/multicam_state.h"

namespace rezaz {
namespace {

bool IsMet(FrameSkipDirector::OptOut condition, const ThreeAInputHead& request) {
  if (condition == FrameSkipDirector::OptOut::kFirstRequest) return request.request_id == 0;
  const MulticamState* state = request.multicam_state;
  return state != nullptr && (state->is_switching || state->is_other_camera_switching);
}

}  // namespace

bool FrameSkipDirector::ShouldSkip(bool skip_requested, const ThreeAInputHead& request,
                                   std::span<const OptOut> conditions, bool force_optout) {
  const auto met = std::ranges::find_if(conditions, [&](OptOut condition) { return IsMet(condition, request); });
  if (met != conditions.end()) {
    LOG(DEBUG) << "Opt-out skip condition: " << static_cast<int>(*met) << " request id: " << request.request_id
               << " camera_id: "
               << (request.multicam_state != nullptr ? request.multicam_state->current_camera_id
                                                     : MulticamState::kNoCamera)
               << " force_optout_skip " << force_optout;
  }
  if (met != conditions.end() || force_optout) counter_ = optout_period_;
  if (counter_ < 1) return skip_requested;
  --counter_;
  LOG(DEBUG) << "Forcing optout due to counter: " << counter_;
  return false;
}

StatusOr<rezaz_api::StreamMode> GetStreamTuningMode(rezaz_api::StreamUseCase use_case, HalPixelFormat format,
                                                    uint64_t usage, std::optional<uint8_t> capture_intent,
                                                    std::optional<uint8_t> af_mode) {
  using rezaz_api::StreamMode;
  using enum rezaz_api::StreamUseCase;
  if (usage & kUsageProtected) return StreamMode::kProtected;

  const bool is_shown = usage & (kUsageGpuTexture | kUsageDisplay);
  const bool is_encoded = usage & kUsageVideoEncoder;
  const bool is_still = use_case == kStillCapture || format == HalPixelFormat::BLOB;
  const bool is_preview = use_case == kPreview || is_shown;
  if (GetRecordingHint(capture_intent, af_mode)) {
    if (use_case == kVideoRecord || use_case == kPreviewVideoStill || use_case == kVideoCall || is_encoded)
      return StreamMode::kVideoRecording;
    if (is_still) return StreamMode::kVideoLiveshot;
    if (is_preview) return StreamMode::kVideoPreview;
  }
  const bool is_plain_yuv = format == HalPixelFormat::YCBCR_420_888 && !is_shown && !is_encoded;
  if ((is_still || is_plain_yuv) && GetSnapshotHint({format}, capture_intent)) return StreamMode::kStillSnapshot;
  if (is_preview) return StreamMode::kStillPreview;
  return NotFoundError("tuning mode not found");
}

}  // namespace rezaz
