#include "rezaz/core/eis/eis_static_info.h"

#include <cmath>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"

namespace rezaz {
namespace {

constexpr Property<int64_t> kLookahead{"vendor.camera.debug.eis_look_ahead_timer_delay_ns", 700'000'000,
                                       "how long the stabilised video is held back"};
constexpr Property<float> kCropMargin{"vendor.camera.debug.eis_crop_margin", 0.1f,
                                      "the part of each side that stabilisation uses up, below a half"};

constexpr uint8_t kFirstVendorSceneMode = 100;
constexpr Duration kShortLookahead = Milliseconds(600);
constexpr Duration kReducedLookahead = Milliseconds(460);
// Between the end of the wait and the picture's arrival at the application.
constexpr int32_t kFramesInPipeline = 8;

}  // namespace

Duration GetEisLookahead(const EisController& controller, const rezaz_api::Range<float>& frame_rate) {
  if (const auto wanted = kLookahead.Find()) return Nanoseconds(*wanted);
  if (controller.UsesReducedLookahead()) return kReducedLookahead;
  return frame_rate.max <= 30 ? Nanoseconds(kLookahead.default_value) : kShortLookahead;
}

EisStaticInfo GetEisStaticInfo(Size stream_size, const DeviceContext& device_context, uint32_t eis_mode,
                               uint8_t scene_mode, const rezaz_api::Range<float>& frame_rate) {
  EisStaticInfo info;
  const auto controller = device_context.GetController<EisController>();
  if (!controller.ok()) return info;

  if (const auto margins = (*controller)->GetStaticInfo(stream_size, eis_mode); margins.ok()) {
    info = *margins;
  } else {
    LOG(WARNING) << "Failed to get EIS static info from controller: " << margins.status()
                 << " , will use default parameters.";
  }
  if (const auto margin = kCropMargin.Find(); margin && *margin >= 0 && *margin < 0.5f) {
    info.pre_crop_margin = info.post_crop_margin = *margin;
  } else if (margin) {
    LOG(ERROR) << "EIS crop margin must be at least 0 and below 0.5. Actual value: " << *margin;
  }

  const Duration lookahead =
      scene_mode == kFirstVendorSceneMode ? kShortLookahead : GetEisLookahead(**controller, frame_rate);
  const int64_t lookahead_ms = ToInt64Milliseconds(lookahead);
  info.num_lookahead_frames =
      static_cast<int32_t>(std::lround(static_cast<float>(lookahead_ms) * frame_rate.max / 1000)) + kFramesInPipeline;
  LOG(INFO) << "EIS mode " << eis_mode << ", pre_crop_margin = " << info.pre_crop_margin
            << ", post_crop_margin = " << info.post_crop_margin
            << ", num_lookahead_frames = " << info.num_lookahead_frames << ", lookahead_time_ms = " << lookahead_ms;
  return info;
}

}  // namespace rezaz
