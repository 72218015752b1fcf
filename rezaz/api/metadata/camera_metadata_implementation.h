// The growing store in which nodes, controllers and 3A contexts build metadata. It keeps the order of insertion and
// knows this program's vendor tags whether or not they are registered.
// Thread-safe: a node may send it on and let an algorithm fill it afterwards.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/functional/function_ref.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

class CameraMetadataImplementation : public CameraMetadata {
 public:
  // The count is a hint, never a limit.
  explicit CameraMetadataImplementation(size_t expected_entries = 0);

  EntryVariant GetEntry(uint32_t tag) const override;
  int GetTagType(uint32_t tag) const override;
  bool Exists(uint32_t tag) const override;
  size_t GetEntryCount() const override;
  bool IsEmpty() const override;
  size_t GetDataSize() const override;
  void Clear() override;
  bool Erase(uint32_t tag) override;
  int GetImplementationType() const override { return kStandalone; }
  void Finalize() override;
  std::unique_ptr<MetadataIterator> Begin() const override;
  std::unique_ptr<MetadataIterator> Find(uint32_t tag) const override;
  InsertOrUpdateResult InsertOrUpdate(uint32_t tag, const EntryVariant& entry, int type) override;
  InsertOrUpdateResult InsertOrUpdateRaw(uint32_t tag, RawValues values) override;
  size_t CopyInlineValues(uint32_t tag, int type, void* values) const override;

  // For ForEachEntry, which says more. `visit` runs under the lock.
  void ForEach(absl::FunctionRef<void(uint32_t tag, RawValues values)> visit) const;

 private:
  class Iterator;

  struct Slot {
    void Assign(RawValues values);
    RawValues values() const { return {large_values != nullptr ? large_values.get() : inline_values, count, type}; }
    EntryVariant ToEntry() const;

    uint32_t tag = kInvalidMetadataTag;
    int type = kNoMetadataType;
    uint32_t count = 0;
    uint32_t size = 0;  // in bytes
    alignas(int64_t) std::byte inline_values[kMaxInlineBytes] = {};
    std::shared_ptr<const void> large_values;  // when they do not fit inline; shared with readers, so never changed
  };

  // The tag is absent.
  InsertOrUpdateResult Insert(uint32_t tag, RawValues values) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  mutable Mutex mutex_;
  std::vector<Slot> entries_ ABSL_GUARDED_BY(mutex_);
  absl::flat_hash_map<uint32_t, uint32_t> positions_ ABSL_GUARDED_BY(mutex_);  // in entries_, by tag
  bool finalized_ ABSL_GUARDED_BY(mutex_) = false;
};

}  // namespace rezaz
