// The platform buffer behind a NativeCameraMetadata, with an index: the platform finds a tag by walking all entries,
// and a request is asked for several hundred tags on its way through the graph.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "absl/container/flat_hash_map.h"
#include "platform/android/metadata/camera_metadata.h"

namespace rezaz {

class NativeMetadataStorage {
 public:
  // Where the first entry of a tag lies.
  struct Place {
    uint8_t* values;
    uint32_t count;
    uint32_t size;  // of the values, in bytes
    uint32_t index;
    uint8_t type;
  };

  // Takes the buffer over, which may be null.
  explicit NativeMetadataStorage(camera_metadata_t* buffer);

  const camera_metadata_t* metadata() const { return buffer_.get(); }

  // Null when the tag is absent. Good until the next change; the values may be overwritten through it.
  const Place* Find(uint32_t tag) const {
    const auto found = places_.find(tag);
    return found != places_.end() ? &found->second : nullptr;
  }

  camera_metadata_ro_entry_t At(size_t index) const;

  // These answer the platform's result.
  int Add(uint32_t tag, const void* data, size_t count);
  int Update(size_t index, const void* data, size_t count);
  int Append(const camera_metadata_t* source);
  int Delete(size_t index);

  // Deletes, with a warning, what the program's own stores would take for a programming error: entries of unknown
  // tags, of another type than their tag's and of a tag that came before.
  void DropInvalidEntries();

  // The caller frees the buffer.
  camera_metadata_t* Release();

 private:
  struct FreeBuffer {
    void operator()(camera_metadata_t* buffer) const { free_camera_metadata(buffer); }
  };

  void IndexFrom(size_t first);
  void IndexAgain();

  std::unique_ptr<camera_metadata_t, FreeBuffer> buffer_;
  absl::flat_hash_map<uint32_t, Place> places_;
};

}  // namespace rezaz
