#include "rezaz_hwl/conversion/metadata_conversions.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/metadata/aggregate_metadata.h"

namespace rezaz {
namespace {

using zch::HalCameraMetadata;

// A tag's values are records of `stride` values, of which `count` from `first` on are coordinates.
struct CoordinateTag {
  uint32_t tag;
  size_t stride;
  size_t count;
  size_t first = 0;
};

constexpr CoordinateTag kIntegerCoordinates[] = {
    {ANDROID_SCALER_CROP_REGION, 4, 4},
    {ANDROID_CONTROL_AE_REGIONS, 5, 4},
    {ANDROID_CONTROL_AF_REGIONS, 5, 4},
    {ANDROID_CONTROL_AWB_REGIONS, 5, 4},
    {ANDROID_STATISTICS_FACE_RECTANGLES, 4, 4},
    {ANDROID_STATISTICS_FACE_LANDMARKS, 2, 2},
    {rezaz_vendor_tags::kUncoveredFaceRectangles, 4, 4},
    {rezaz_vendor_tags::kPetRectangles, 4, 4},
    {rezaz_vendor_tags::kCalibrationActiveRectangle, 4, 4},
    {rezaz_vendor_tags::kCalibrationValidRectangle, 4, 4},
    {rezaz_vendor_tags::kTag0bc, 6, 4, 2},
    {rezaz_vendor_tags::kSubjectPartRectangles, 4, 4},
};

constexpr CoordinateTag kFloatCoordinates[] = {
    {ANDROID_LENS_INTRINSIC_CALIBRATION, 5, 4},           {rezaz_vendor_tags::kCameraModelIntrinsics, 5, 4},
    {rezaz_vendor_tags::kFaceLandmarksXy, 2, 2},          {rezaz_vendor_tags::kCalibrationOpticalCenter, 2, 2},
    {rezaz_vendor_tags::kCalibrationNormalization, 2, 2},
};

constexpr std::string_view kMetadataKindNames[] = {
    "Request",         "PhysicalRequest",         "Result",         "PhysicalResult",
    "Characteristics", "PhysicalCharacteristics", "DefaultRequest",
};

float Doubled(float value) { return value * 2; }

int32_t Doubled(int32_t value) {
  using Limits = std::numeric_limits<int32_t>;
  return std::clamp<int64_t>(int64_t{value} * 2, Limits::min(), Limits::max());
}

template <typename T>
void ScaleCoordinates(const CoordinateTag& kind, CoordinateDirection direction, HalCameraMetadata* metadata) {
  const std::span<const T> stored = metadata->Get<T>(kind.tag);
  if (stored.empty()) return;
  std::vector<T> values(stored.begin(), stored.end());
  for (size_t start = kind.first; start < values.size(); start += kind.stride) {
    for (size_t i = start; i < std::min(start + kind.count, values.size()); ++i) {
      values[i] = direction == CoordinateDirection::kToDefaultResolution ? values[i] / 2 : Doubled(values[i]);
    }
  }
  metadata->Set<T>(kind.tag, values);
}

status_t SetEntry(uint32_t tag, RawValues values, HalCameraMetadata* destination) {
  const auto set = [&]<typename T>(const T* first) { return destination->Set<T>(tag, std::span(first, values.count)); };
  switch (values.type) {
    case TYPE_BYTE: return set(static_cast<const uint8_t*>(values.data));
    case TYPE_INT32: return set(static_cast<const int32_t*>(values.data));
    case TYPE_FLOAT: return set(static_cast<const float*>(values.data));
    case TYPE_INT64: return set(static_cast<const int64_t*>(values.data));
    case TYPE_DOUBLE: return set(static_cast<const double*>(values.data));
    default: return set(static_cast<const camera_metadata_rational_t*>(values.data));
  }
}

std::unique_ptr<HalCameraMetadata> MergeFinalResult(const NativeCameraMetadata* request_settings,
                                                    const CameraMetadata& result,
                                                    const CameraMetadata* early_metadata) {
  const camera_metadata_t* settings = request_settings ? request_settings->GetRawCameraMetadata() : nullptr;
  auto merged = HalCameraMetadata::Create(result.GetEntryCount() + get_camera_metadata_entry_count(settings),
                                          GetRequiredDataCapacity(result) + get_camera_metadata_data_count(settings));
  if (merged == nullptr) return nullptr;
  if (const status_t status = settings != nullptr ? merged->Append(settings) : OK; status != OK) {
    LOG(ERROR) << "Failed to append capture request to ZCH result" << ErrorText(status);
    return nullptr;
  }
  // The results of focus and white balance name the regions that they followed, so the requested ones go. The region
  // for exposure stays: a remote camera follows it and does not report it.
  for (const uint32_t tag : {ANDROID_CONTROL_AF_REGIONS, ANDROID_CONTROL_AWB_REGIONS}) merged->Erase(tag);
  if (early_metadata != nullptr) {
    for (const auto& [tag, entry] : *early_metadata) {
      CHECK(!result.Exists(tag)) << "The final metadata must not have the same tag(" << MetadataTagToStringSafe(tag)
                                 << ") as the early metadata ";
      merged->Erase(tag);
    }
  }
  if (CopyMetadataTagsToZch(result, merged.get()) != OK) return nullptr;
  return merged;
}

}  // namespace

std::unique_ptr<HalCameraMetadata> ConvertMetadataFromRezazToZch(const CameraMetadata& metadata) {
  if (metadata.GetImplementationType() == CameraMetadata::kNative && !metadata.IsEmpty()) {
    return HalCameraMetadata::Clone(static_cast<const NativeCameraMetadata&>(metadata).GetRawCameraMetadata());
  }
  auto converted = HalCameraMetadata::Create(metadata.GetEntryCount(), GetRequiredDataCapacity(metadata));
  if (converted == nullptr || CopyMetadataTagsToZch(metadata, converted.get()) != OK) return nullptr;
  return converted;
}

status_t CopyMetadataTagsToZch(const CameraMetadata& source, HalCameraMetadata* destination) {
  status_t status = OK;
  ForEachEntry(source, [&](uint32_t tag, RawValues values) {
    if (status != OK) return;
    const int type = source.GetTagType(tag);
    if (type < 0 || type >= NUM_TYPES) {
      LOG(ERROR) << "Invalid type: " << type << " detected for the tag: " << MetadataTagToStringSafe(tag);
      status = -EINVAL;
      return;
    }
    if (values.type != type) return;
    status = SetEntry(tag, values, destination);
    if (status != OK) {
      LOG(ERROR) << "Error setting tag: " << MetadataTagToStringSafe(tag) << ", of type: " << type << ", "
                 << ErrorText(status) << "(" << status << ")";
    }
  });
  return status;
}

std::unique_ptr<HalCameraMetadata> ConvertResultMetadataToZch(const NativeCameraMetadata* request_settings,
                                                              const CameraMetadata& result,
                                                              const CameraMetadata* early_metadata, bool is_final,
                                                              bool pass_through) {
  auto converted = is_final && !pass_through ? MergeFinalResult(request_settings, result, early_metadata)
                                             : ConvertMetadataFromRezazToZch(result);
  if (converted != nullptr) ConvertCoordinatesForPixelMode(converted.get(), CoordinateDirection::kToMaximumResolution);
  return converted;
}

void ConvertCoordinatesForPixelMode(HalCameraMetadata* metadata, CoordinateDirection direction) {
  const auto mode = metadata->Get<uint8_t>(ANDROID_SENSOR_PIXEL_MODE);
  if (mode.empty() || mode[0] == ANDROID_SENSOR_PIXEL_MODE_DEFAULT) return;
  for (const CoordinateTag& kind : kIntegerCoordinates) ScaleCoordinates<int32_t>(kind, direction, metadata);
  for (const CoordinateTag& kind : kFloatCoordinates) ScaleCoordinates<float>(kind, direction, metadata);
}

void SpellOutControlMode(uint8_t mode, HalCameraMetadata* settings) {
  if (mode != ANDROID_CONTROL_MODE_OFF && mode != ANDROID_CONTROL_MODE_OFF_KEEP_STATE) return;
  constexpr std::pair<uint32_t, uint8_t> kOff[] = {{ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_OFF},
                                                   {ANDROID_CONTROL_AWB_MODE, ANDROID_CONTROL_AWB_MODE_OFF},
                                                   {ANDROID_CONTROL_AF_MODE, ANDROID_CONTROL_AF_MODE_OFF}};
  for (const auto& [tag, off] : kOff) {
    if (const status_t status = settings->Set(tag, off); status != OK)
      LOG(ERROR) << "Failed to switch off " << MetadataTagToStringSafe(tag) << ErrorText(status);
  }
}

float GetTotalGain(const HalCameraMetadata& metadata) {
  constexpr float kNeutral = 100;
  const auto sensitivity = metadata.Get<int32_t>(ANDROID_SENSOR_SENSITIVITY);
  const auto boost = metadata.Get<int32_t>(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST);
  return (sensitivity.empty() ? kNeutral : sensitivity[0]) * (boost.empty() ? 1.0f : boost[0] / kNeutral);
}

uint32_t GetActivePhysicalCameraId(const HalCameraMetadata& metadata, uint32_t default_id) {
  const auto text = metadata.Get<uint8_t>(ANDROID_LOGICAL_MULTI_CAMERA_ACTIVE_PHYSICAL_ID);
  return text.empty() ? default_id : ParseLeadingCameraId(text);
}

int32_t ParseLeadingCameraId(std::span<const uint8_t> text) {
  const auto* begin = reinterpret_cast<const char*>(text.data());
  int32_t id = 0;
  std::from_chars(begin, begin + text.size(), id);
  return id;
}

void CheckDebugOnlyTags(const HalCameraMetadata& metadata, MetadataKind kind, uint32_t camera_id) {
  const rezaz_vendor_tags::VendorTagMap& vendor_tags = *rezaz_vendor_tags::GetTagMap();
  std::vector<std::string> found;
  camera_metadata_ro_entry_t entry;
  for (size_t i = 0; i < metadata.GetEntryCount(); ++i) {
    if (metadata.GetByIndex(i, &entry) != OK) continue;
    const auto info = vendor_tags.find(entry.tag);
    if (info != vendor_tags.end() && info->second.is_debug) found.push_back(MetadataTagToStringSafe(entry.tag));
  }
  if (found.empty()) return;
  LOG(FATAL) << "Debug only metadata tags are detected from "
             << kMetadataKindNames[EnumToValue(std::min(kind, MetadataKind::kDefaultRequest))]
             << ", camera_id: " << camera_id << ", tags: " << StrJoin(found, ", ");
}

void ConvertAndCheckDebugOnlyTags(const CameraMetadata& metadata, MetadataKind kind, uint32_t camera_id) {
  const auto hal_metadata = ConvertMetadataFromRezazToZch(metadata);
  CHECK(hal_metadata != nullptr) << "Failed to convert metadata from Rezaz to ZCH";
  CheckDebugOnlyTags(*hal_metadata, kind, camera_id);
}

}  // namespace rezaz
