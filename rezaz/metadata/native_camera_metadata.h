// Metadata that owns one of the platform's packed buffers: what comes from the framework and what goes back to it.
//
// The capacity is fixed when the object is made; a write beyond it is fatal, and so is any other misuse. Without a
// buffer it reads as empty, and the first write allocates exactly what that write needs.
// Writers are serialised, readers take no lock: complete it before a second thread sees it. A large entry points into
// the buffer; it outlives the object, but not the next write or Release.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

class NativeMetadataStorage;

class NativeCameraMetadata : public CameraMetadata {
 public:
  NativeCameraMetadata();

  // Without buffer when either capacity is 0.
  NativeCameraMetadata(size_t entry_capacity, size_t data_capacity);

  // Copies have no spare capacity and are not finalized.
  NativeCameraMetadata(const NativeCameraMetadata& other);
  explicit NativeCameraMetadata(const CameraMetadata& other);

  // Leaves `other` without buffer.
  NativeCameraMetadata(NativeCameraMetadata&& other);

  // Where buffers from outside enter: entries with an unknown tag or another type than their tag's, and repeated tags,
  // are dropped with a warning. `raw` may be null.
  static NativeCameraMetadata Clone(const camera_metadata_t* raw);
  static NativeCameraMetadata Adopt(camera_metadata_t* raw);

  // Null without buffer. Stays with the object.
  const camera_metadata_t* GetRawCameraMetadata() const;

  // The caller frees the buffer, which may be null.
  camera_metadata_t* Release();

  // Adds the entries of `other` without looking for duplicates. The platform's result: 0 when done.
  int Append(const NativeCameraMetadata& other);

  EntryVariant GetEntry(uint32_t tag) const override;
  int GetTagType(uint32_t tag) const override;
  bool Exists(uint32_t tag) const override;
  size_t GetEntryCount() const override;
  bool IsEmpty() const override;
  size_t GetDataSize() const override;
  void Clear() override;
  bool Erase(uint32_t tag) override;
  int GetImplementationType() const override;
  void Finalize() override;
  std::unique_ptr<MetadataIterator> Begin() const override;
  std::unique_ptr<MetadataIterator> Find(uint32_t tag) const override;
  InsertOrUpdateResult InsertOrUpdate(uint32_t tag, const EntryVariant& entry, int type) override;
  InsertOrUpdateResult InsertOrUpdateRaw(uint32_t tag, RawValues values) override;
  size_t CopyInlineValues(uint32_t tag, int type, void* values) const override;

 private:
  explicit NativeCameraMetadata(std::shared_ptr<NativeMetadataStorage> storage);

  // Every write but that of a few values over as many.
  InsertOrUpdateResult WriteThroughPlatform(uint32_t tag, RawValues values) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  std::shared_ptr<NativeMetadataStorage> storage_;  // never null; shared with iterators and large entries
  Mutex mutex_;                                     // also serialises the writers
  bool finalized_ ABSL_GUARDED_BY(mutex_) = false;
};

// The data capacity of a platform buffer that holds exactly these entries.
size_t GetRequiredDataCapacity(const CameraMetadata& metadata);

}  // namespace rezaz
