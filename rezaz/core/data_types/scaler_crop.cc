#include "rezaz/core/data_types/scaler_crop.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <sstream>
#include <utility>

#include "rezaz/api/metadata/camera_metadata_implementation.h"

namespace rezaz {

NormalizedCrop ReadCropRegion(const CameraMetadata& settings, Size array) {
  constexpr int64_t kFinestCrop = 40;  // of these side by side fill the array; the scalers enlarge little more
  const auto region = settings.GetEntryData<int32_t>(ANDROID_SCALER_CROP_REGION);
  if (region.size() < 4) return {};
  const auto edges = [](int64_t start, int64_t extent, int64_t limit) {
    const int64_t first = std::clamp<int64_t>(std::min(start, start + extent), 0, limit);
    const int64_t last = std::clamp<int64_t>(std::max(start, start + extent), 0, limit);
    const int64_t least = limit / kFinestCrop;
    if (first == last || last - first >= least) return std::pair(first, last);
    const int64_t grown = std::clamp<int64_t>(std::midpoint(first, last) - least / 2, 0, limit - least);
    return std::pair(grown, grown + least);
  };
  const auto [left, right] = edges(region[0], region[2], array.width);
  const auto [top, bottom] = edges(region[1], region[3], array.height);
  if (left == right || top == bottom) return {};
  const SizeF whole(array.width, array.height);
  return {left / whole.width, top / whole.height, (right - left) / whole.width, (bottom - top) / whole.height};
}

std::string ScalerCrop::DebugStr() const {
  return BuildRezazDebugStr("ScalerCrop", {{"region", (std::ostringstream() << region_).str()}});
}

std::shared_ptr<const CameraMetadata> ScalerCrop::GetMetadata() const {
  const std::array values = {region_.left(), region_.top(), region_.width(), region_.height()};
  auto metadata = std::make_shared<CameraMetadataImplementation>(/*entries=*/1);
  metadata->InsertOrUpdateRaw(ANDROID_SCALER_CROP_REGION, RawValues::Of(values));
  return metadata;
}

}  // namespace rezaz
