// Camera metadata as the framework and the camera library hand it to each other.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "platform/android/metadata/camera_metadata.h"
#include "platform/android/utils.h"

namespace android::vorivu_camera_hal {

// A status_t is 0 or a negative errno value throughout the framework, or this generic failure.
inline constexpr status_t kUnknownError = INT32_MIN;

template <typename T>
concept MetadataValue =
    std::same_as<T, uint8_t> || std::same_as<T, int32_t> || std::same_as<T, float> || std::same_as<T, int64_t> ||
    std::same_as<T, double> || std::same_as<T, camera_metadata_rational_t>;

// Owns one packed metadata buffer and grows it as needed. Not thread-safe; a const object may be
// read from several threads.
class HalCameraMetadata {
 public:
  // All four return null when memory is short or the argument is null.
  static std::unique_ptr<HalCameraMetadata> Create(size_t entry_capacity, size_t data_capacity);
  static std::unique_ptr<HalCameraMetadata> Create(camera_metadata_t* metadata);  // takes it over
  static std::unique_ptr<HalCameraMetadata> Clone(const camera_metadata_t* metadata);
  static std::unique_ptr<HalCameraMetadata> Clone(const HalCameraMetadata* metadata);

  HalCameraMetadata(const HalCameraMetadata&) = delete;
  HalCameraMetadata& operator=(const HalCameraMetadata&) = delete;

  // Hands the buffer to the caller without a copy; this object is then empty.
  camera_metadata_t* ReleaseCameraMetadata() { return metadata_.release(); }
  // Null when the buffer was released.
  const camera_metadata_t* GetRawCameraMetadata() const { return metadata_.get(); }

  // Empty when the tag is absent, holds no value or has another type. Valid until the next change.
  template <MetadataValue T>
  std::span<const T> Get(uint32_t tag) const;

  // Replaces the entry; no values make an empty one. -EINVAL when the tag is neither the platform's
  // nor registered with `VendorTagManager`, or has another type; -ENOMEM.
  template <MetadataValue T>
  status_t Set(uint32_t tag, std::span<const T> values);
  template <MetadataValue T>
  status_t Set(uint32_t tag, T value) {
    return Set(tag, std::span<const T>(&value, 1));
  }

  bool Contains(uint32_t tag) const;
  // -ENOENT when absent.
  status_t Erase(uint32_t tag);

  size_t GetEntryCount() const;
  // -EINVAL past the end.
  status_t GetByIndex(size_t index, camera_metadata_ro_entry_t* entry) const;
  // Bytes of the packed buffer.
  size_t GetCameraMetadataSize() const;

  // Copies the other buffer's entries; a tag present in both takes the appended value.
  status_t Append(const camera_metadata_t* metadata);

 private:
  struct Deleter {
    void operator()(camera_metadata_t* metadata) const { free_camera_metadata(metadata); }
  };
  using Buffer = std::unique_ptr<camera_metadata_t, Deleter>;

  explicit HalCameraMetadata(camera_metadata_t* metadata) : metadata_(metadata) {}

  // Makes room for that many more entries and bytes of data.
  status_t Reserve(size_t entries, size_t data_size);
  status_t SetValues(uint32_t tag, uint8_t type, const void* values, size_t count);

  Buffer metadata_;
};

}  // namespace android::vorivu_camera_hal
