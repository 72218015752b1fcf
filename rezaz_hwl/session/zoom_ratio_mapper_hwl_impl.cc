/*
 * Moves coordinates in a result's metadata from the full sensor array into the view that the zoom
 * ratio shows. The constructor reads the array sizes once; MapResultCoordinates() then walks the
 * logical result and those of the physical cameras, and MapMetadata() picks ratio and array for
 * each and rewrites the listed tags in place. Without a usable active array nothing is touched.
 */
#include "rezaz_hwl/session/zoom_ratio_mapper_hwl_impl.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <type_traits>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {
namespace {

std::optional<Size> ReadArraySize(const CameraMetadata& characteristics, uint32_t tag) {
  const auto area = characteristics.GetEntryData<int32_t>(tag);  // left, top, width, height
  // Needs exactly four values with a positive width and height, so 0, 0, 4000, 3000 gives 4000 x
  // 3000; left and top are dropped.
  if (area.size() != 4 || area[2] <= 0 || area[3] <= 0) return std::nullopt;
  return Size{area[2], area[3]};
}

template <typename T>
T MapCoordinate(T value, float zoom, int extent) {
  // The centre stays put and distances from it grow by the zoom. With zoom 2 and extent 4000, 2500
  // becomes 5000 - 2000 = 3000, while 500 becomes -1000 and is clamped to 0.
  const float mapped = zoom * value - (zoom - 1) * (extent * 0.5f);
  const float inside = std::fmin(std::fmax(mapped, 0.0f), extent - 1.0f);  // also rids it of a NaN
  return std::is_integral_v<T> ? std::round(inside) : inside;
}

// Half a pair at the end stays as it is.
template <typename T>
void MapPoints(uint32_t tag, float zoom, Size array, zch::HalCameraMetadata& metadata) {
  const std::span<const T> stored = metadata.Get<T>(tag);
  if (stored.empty()) return;
  std::vector<T> values(stored.begin(), stored.end());
  // Even places are x and odd ones y, so a rectangle has to be stored as two corners.
  for (size_t i = 0; i + 1 < values.size(); i += 2) {
    values[i] = MapCoordinate(values[i], zoom, array.width);
    values[i + 1] = MapCoordinate(values[i + 1], zoom, array.height);
  }
  if (const status_t status = metadata.Set<T>(tag, values); status != OK) {
    LOG(ERROR) << "Failed to update tag: " << static_cast<int32_t>(tag) << ". " << ErrorText(status)
               << ", error code: " << status;
  }
}

}  // namespace

ZoomRatioMapperHwlImpl::ZoomRatioMapperHwlImpl(const CameraMetadata* characteristics) {
  if (characteristics == nullptr) return;
  active_array_size_ = ReadArraySize(*characteristics, ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE);
  if (!active_array_size_) {
    LOG(ERROR) << "There was an error getting the active array sizes: " << std::strerror(EPERM)
               << ", error code: " << EPERM;
    return;
  }
  max_resolution_active_array_size_ =
      ReadArraySize(*characteristics, ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE_MAXIMUM_RESOLUTION);
}

void ZoomRatioMapperHwlImpl::MapResultCoordinates(zch::CaptureResult* result) const {
  if (result == nullptr || !active_array_size_) return;
  if (result->result_metadata != nullptr) MapMetadata(*result->result_metadata);
  // The cameras of a logical one count in arrays of its size.
  for (const auto& [camera, metadata] : result->physical_metadata) {
    if (metadata != nullptr) MapMetadata(*metadata);
  }
}

void ZoomRatioMapperHwlImpl::MapMetadata(zch::HalCameraMetadata& metadata) const {
  const auto zoom_ratio = metadata.Get<float>(ANDROID_CONTROL_ZOOM_RATIO);
  if (zoom_ratio.empty()) return;
  const float zoom = zoom_ratio[0];

  const auto mode = metadata.Get<uint8_t>(ANDROID_SENSOR_PIXEL_MODE);
  const bool max_resolution = !mode.empty() && mode[0] == ANDROID_SENSOR_PIXEL_MODE_MAXIMUM_RESOLUTION;
  // value_or() evaluates its argument even when the larger size is there, so active_array_size_
  // must be set by now; MapResultCoordinates() sees to that.
  const Size array =
      max_resolution ? max_resolution_active_array_size_.value_or(*active_array_size_) : *active_array_size_;
  for (const uint32_t tag : {rezaz_vendor_tags::kPetRectangles, rezaz_vendor_tags::kSubjectPartRectangles,
                             rezaz_vendor_tags::kUncoveredFaceRectangles}) {
    MapPoints<int32_t>(tag, zoom, array, metadata);
  }
  MapPoints<float>(rezaz_vendor_tags::kFaceLandmarksXy, zoom, array, metadata);
}

}  // namespace rezaz
