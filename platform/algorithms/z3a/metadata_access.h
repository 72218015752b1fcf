// How the algorithms read a request and write their part of the result.
#pragma once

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

// One region without area or weight when the request has none.
inline void EchoRegions(const CameraMetadata* settings, uint32_t tag, ResultMetadata results) {
  constexpr int32_t kNoRegion[5] = {};
  const CameraMetadata::Entry<int32_t> regions = ReadValues<int32_t>(settings, tag);
  WriteValues(results, tag,
              regions.empty() ? CameraMetadata::Entry<int32_t>(std::size(kNoRegion), kNoRegion) : regions);
}

}  // namespace rezaz::z3a
