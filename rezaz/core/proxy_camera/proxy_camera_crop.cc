#include "rezaz/core/proxy_camera/proxy_camera_crop.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

constexpr float kMinPart = 1 / kMaxProxyZoom;

struct Span1D {
  int64_t start;
  int64_t length;

  // About the centre.
  void Resize(int64_t new_length) {
    start -= (new_length - length) / 2;
    length = new_length;
  }
};

Span1D Ordered(int64_t start, int64_t length) { return {std::min(start, start + length), std::abs(length)}; }

}  // namespace

NormalizedCrop ComputeProxyNormalizedCrop(const CameraMetadata& request, Size active_array_size) {
  const auto region = request.GetEntryData<int32_t>(ANDROID_SCALER_CROP_REGION);
  const auto value = [&](size_t index) { return index < region.size() ? region[index] : 0; };
  Span1D x = Ordered(value(0), value(2));
  Span1D y = Ordered(value(1), value(3));
  if (x.length == 0 || y.length == 0) {
    LOG_EVERY_N_SEC(ERROR, 1) << "ANDROID_SCALER_CROP_REGION is unset";
    return {};
  }
  const float width = active_array_size.width, height = active_array_size.height;
  const float scale = std::max(kMinPart * width / x.length, kMinPart * height / y.length);
  if (scale > 1) {
    const auto enlarge = [&](int64_t length, float least) {
      return static_cast<int64_t>(std::max(std::round(scale * length), std::ceil(least)));
    };
    x.Resize(enlarge(x.length, kMinPart * width));
    y.Resize(enlarge(y.length, kMinPart * height));
  }
  return {x.start / width, y.start / height, x.length / width, y.length / height};
}

}  // namespace rezaz
