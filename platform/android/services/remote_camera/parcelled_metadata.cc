#include "platform/android/services/remote_camera/parcelled_metadata.h"

#include <cstring>

namespace platform {
namespace {

constexpr size_t kWord = sizeof(int32_t);
constexpr size_t kHeader = 2 * kWord;  // size and kind

int32_t WordAt(const std::vector<uint8_t>& bytes, size_t position) {
  int32_t word = 0;
  std::memcpy(&word, bytes.data() + position, kWord);
  return word;
}

}  // namespace

std::vector<uint8_t> ParcelMetadata(const camera_metadata_t* metadata) {
  const size_t size = get_camera_metadata_compact_size(metadata);
  const auto blob_size = static_cast<int32_t>(size + get_camera_metadata_alignment());
  std::vector<uint8_t> bytes(kHeader + blob_size + kWord);  // the metadata begins at 0, the blob's first byte
  std::memcpy(bytes.data(), &blob_size, kWord);
  const MetadataPtr compact(clone_camera_metadata(metadata));
  std::memcpy(bytes.data() + kHeader, compact.get(), size);
  return bytes;
}

MetadataPtr UnparcelMetadata(const std::vector<uint8_t>& bytes) {
  if (bytes.size() < kHeader + kWord) return nullptr;
  const size_t blob_size = WordAt(bytes, 0);
  const size_t offset = WordAt(bytes, bytes.size() - kWord);
  if (bytes.size() != kHeader + blob_size + kWord || WordAt(bytes, kWord) != 0 || offset >= blob_size) return nullptr;
  return MetadataPtr(allocate_copy_camera_metadata_checked(
      reinterpret_cast<const camera_metadata_t*>(bytes.data() + kHeader + offset), blob_size - offset));
}

}  // namespace platform
