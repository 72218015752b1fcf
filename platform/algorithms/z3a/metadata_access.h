// How the algorithms read a request and write their part of the result.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz::z3a {

// Empty without settings, and for a tag that is absent or of another type.
template <typename T>
CameraMetadata::Entry<T> ReadValues(const CameraMetadata* settings, uint32_t tag) {
  return settings != nullptr ? settings->GetEntryData<T>(tag) : CameraMetadata::Entry<T>();
}

template <typename T>
std::optional<T> ReadValue(const CameraMetadata* settings, uint32_t tag) {
  const CameraMetadata::Entry<T> values = ReadValues<T>(settings, tag);
  return values.empty() ? std::nullopt : std::optional(values[0]);
}

// The mode of one algorithm, which android.control.mode overrules when it is off. Off is 0 for all three.
inline uint8_t ReadAlgorithmMode(const CameraMetadata* settings, uint32_t tag, uint8_t otherwise) {
  if (ReadValue<uint8_t>(settings, ANDROID_CONTROL_MODE) == ANDROID_CONTROL_MODE_OFF) return 0;
  return ReadValue<uint8_t>(settings, tag).value_or(otherwise);
}

// Into every frame of the batch.
template <typename T>
void WriteValues(ResultMetadata results, uint32_t tag, const CameraMetadata::Entry<T>& values) {
  for (CameraMetadata* result : results) result->InsertOrUpdate(tag, values, kMetadataTypeOf<T>);
}

template <typename T>
void WriteValue(ResultMetadata results, uint32_t tag, T value) {
  WriteValues(results, tag, CameraMetadata::Entry<T>(1, &value));
}

// The region that counts, which is the first, cut to what the picture shows. Without one, or when the picture doesn't
// show it, a region without area or weight.
inline void EchoRegions(const CameraMetadata* settings, uint32_t tag, ResultMetadata results) {
  std::array<int32_t, 5> used = {};  // left, top, right, bottom, weight
  const CameraMetadata::Entry<int32_t> regions = ReadValues<int32_t>(settings, tag);
  if (regions.size() >= used.size()) std::copy_n(regions.begin(), used.size(), used.begin());

  const CameraMetadata::Entry<int32_t> crop = ReadValues<int32_t>(settings, ANDROID_SCALER_CROP_REGION);
  if (crop.size() == 4 && crop[2] > 0 && crop[3] > 0) {
    const int64_t right = int64_t{crop[0]} + crop[2];
    const int64_t bottom = int64_t{crop[1]} + crop[3];
    used = {std::max(used[0], crop[0]), std::max(used[1], crop[1]),
            static_cast<int32_t>(std::min<int64_t>(used[2], right)),
            static_cast<int32_t>(std::min<int64_t>(used[3], bottom)), used[4]};
    if (used[0] >= used[2] || used[1] >= used[3]) used = {};
  }
  WriteValues(results, tag, CameraMetadata::Entry<int32_t>(used.size(), used.data()));
}

}  // namespace rezaz::z3a
