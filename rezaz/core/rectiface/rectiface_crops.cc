#include "rezaz/core/rectiface/rectiface_crops.h"

#include "rezaz/api/log/log.h"
#include "rezaz/controllers/rectiface/rectiface_controller.h"

namespace rezaz {
namespace {

bool NeedsMargin(Size size, RectifaceSizeClass size_class, const rezaz_api::Range<float>& frame_rate) {
  constexpr float kHighFrameRate = 60;
  switch (size_class) {
    case RectifaceSizeClass::k1080p:
      return size.width <= 1920 && size.height <= 1080 && frame_rate.min < kHighFrameRate &&
             frame_rate.max < kHighFrameRate;
    case RectifaceSizeClass::kBelow4k: return size.width < 3840 && size.height < 2160;
    case RectifaceSizeClass::kAll: break;
  }
  return true;
}

}  // namespace

RectifaceCropMargin GetRectifaceCropMargin(Size stream_size, RectifaceSizeClass size_class,
                                           const DeviceContext& device_context, bool is_first_party,
                                           const rezaz_api::Range<float>& frame_rate) {
  const auto controller = device_context.GetController<RectifaceController>();
  if (!controller.ok()) {
    LOG(ERROR) << "RectifaceNode failed to get RectifaceController";
    return {};
  }
  const float ratio = (*controller)->GetEisCropRatio(is_first_party);
  return {.input = NeedsMargin(stream_size, size_class, frame_rate) ? ratio : 0, .output = ratio};
}

std::optional<std::pair<float, float>> GetRectifaceCropRange(const CameraId& camera,
                                                             const DeviceContext& device_context, bool enable) {
  const auto controller = device_context.GetController<RectifaceController>();
  if (controller.ok()) return (*controller)->GetTeleMinCropRange(camera, enable);
  LOG(ERROR) << "Could not retrieve rectiface controller.";
  return std::nullopt;
}

}  // namespace rezaz
