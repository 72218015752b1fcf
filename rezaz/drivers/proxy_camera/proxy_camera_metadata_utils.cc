/*
 * Converts camera metadata to and from the bytes of a parcel that holds it in the form of a
 * platform blob. SerializeMetadata has WriteBlob fill a parcel and marshals that;
 * DeserializeMetadata unmarshals the bytes, has ReadBlob copy out a native metadata buffer and
 * then moves its entries over one by one. WriteBlob and ReadBlob have to agree on the order: size,
 * kind, blob, offset.
 */
#include "rezaz/drivers/proxy_camera/proxy_camera_metadata_utils.h"

#include <cstring>
#include <string_view>

#include "platform/android/binder.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/metadata/native_camera_metadata.h"

namespace rezaz {
namespace {

constexpr int32_t kInPlaceBlob = 0;
constexpr size_t kBlobKindSize = sizeof(int32_t);

using FreeMetadata = decltype([](camera_metadata_t* metadata) { free_camera_metadata(metadata); });
using OwnedMetadata = std::unique_ptr<camera_metadata_t, FreeMetadata>;

// The code lets a caller tell malformed input, as kInvalidArgument, from a failure of the parcel
// itself.
Status Check(binder_status_t result, std::string_view failure, StatusCode code = StatusCode::kInternal) {
  if (result == STATUS_OK) return OkStatus();
  return StatusBuilder(code) << failure << ": " << ndk::ScopedAStatus::fromStatus(result).getDescription();
}

// The platform's parcel has no blobs for programs outside it. A byte array has the same form, except that it has no
// word for the kind: that takes the array's first four bytes, and the blob's last four, which are padding, follow as an
// integer.
Status WriteBlob(const camera_metadata_t* metadata, AParcel* parcel) {
  const size_t size = get_camera_metadata_compact_size(metadata);
  const size_t alignment = get_camera_metadata_alignment();
  // With metadata of 96 bytes and an alignment of 8, blob_size is 104 and the memory 108 bytes.
  // The array takes bytes 0 to 103, of which the first four are the kind, and the integer takes
  // bytes 104 to 107.
  const size_t blob_size = size + alignment;
  std::vector<uint8_t> memory(kBlobKindSize + blob_size);  // zeros, also the kind
  uint8_t* const blob = memory.data() + kBlobKindSize;
  void* place = blob;
  size_t room = blob_size;
  // The blob begins four bytes into the memory, so if that is aligned to 8, the metadata moves on
  // by another 4 and fills bytes 8 to 103, all within the array.
  std::align(alignment, size, place, room);
  copy_camera_metadata(place, size, metadata);

  RETURN_IF_ERROR(Check(AParcel_writeByteArray(parcel, reinterpret_cast<const int8_t*>(memory.data()), blob_size),
                        "Unable to write blob byte array"));
  int32_t last_bytes = 0;
  std::memcpy(&last_bytes, memory.data() + blob_size, sizeof(last_bytes));
  RETURN_IF_ERROR(Check(AParcel_writeInt32(parcel, last_bytes), "Unable to write last four blob bytes"));
  if (validate_camera_metadata_structure(metadata, nullptr) != 0) {
    LOG_EVERY_N_SEC(WARNING, 1) << "Failed to validate metadata " << metadata << " before writing blob";
  }
  // The reader's copy may lie at a differently aligned address, so it has to be told the distance.
  const auto offset = static_cast<int32_t>(static_cast<uint8_t*>(place) - blob);
  return Check(AParcel_writeInt32(parcel, offset), "Unable to write metadata offset");
}

// For a parcel's byte array; a null or empty one is refused.
bool AllocateBytes(void* vector, int32_t length, int8_t** buffer) {
  // A parcel gives a null array the length -1, which must not reach resize.
  if (length < 1) return false;
  auto& bytes = *static_cast<std::vector<int8_t>*>(vector);
  bytes.resize(length);
  *buffer = bytes.data();
  return true;
}

// Null for a blob of size 0.
StatusOr<OwnedMetadata> ReadBlob(const AParcel* parcel) {
  constexpr std::string_view kNoPosition = "Unable to set parcel data position";
  RETURN_IF_ERROR(Check(AParcel_setDataPosition(parcel, 0), kNoPosition));
  int32_t blob_size = 0;
  RETURN_IF_ERROR(Check(AParcel_readInt32(parcel, &blob_size), "Unable to read blob size"));
  if (blob_size == 0) return OwnedMetadata();

  // The same word is the blob's size and the array's length, so the parcel is wound back to read
  // it again as part of the array.
  RETURN_IF_ERROR(Check(AParcel_setDataPosition(parcel, 0), kNoPosition));
  std::vector<int8_t> bytes;
  RETURN_IF_ERROR(Check(AParcel_readByteArray(parcel, &bytes, AllocateBytes), "Unable to read blob byte array",
                        StatusCode::kInvalidArgument));
  const auto alignment = static_cast<int32_t>(get_camera_metadata_alignment());
  // Has to come before the kind is read: it makes sure that the array holds those four bytes, and
  // that the size given to the copy below is positive.
  if (blob_size <= alignment) {
    return InvalidArgumentErrorBuilder() << "metadata blob is malformed, blob.size(" << blob_size
                                         << ") should be larger than alignment(" << alignment << ")";
  }
  int32_t kind = 0;
  std::memcpy(&kind, bytes.data(), sizeof(kind));
  if (kind != kInPlaceBlob) return InvalidArgumentErrorBuilder() << "Unsupported blob type: " << kind;
  int32_t last_bytes = 0;
  RETURN_IF_ERROR(Check(AParcel_readInt32(parcel, &last_bytes), "Unable to read last four blob bytes"));
  int32_t offset = 0;
  RETURN_IF_ERROR(Check(AParcel_readInt32(parcel, &offset), "Unable to read metadata offset"));
  // The blob's last four bytes are not in the array, so neither may the metadata be.
  if (offset < 0 || offset > alignment - static_cast<int32_t>(kBlobKindSize)) {
    return InvalidArgumentErrorBuilder() << "metadata offset(" << offset << ") should be less than alignment("
                                         << alignment << ")";
  }
  // The offset is at most alignment - 4, which keeps the copy inside the array: with a blob_size
  // of 104, an alignment of 8 and an offset of 4, it takes 96 bytes from byte 8 and ends at 104.
  OwnedMetadata metadata(allocate_copy_camera_metadata_checked(
      reinterpret_cast<const camera_metadata_t*>(bytes.data() + kBlobKindSize + offset), blob_size - alignment));
  if (metadata == nullptr) return InvalidArgumentError("metadata allocation and copy failed");
  return metadata;
}

}  // namespace

StatusOr<std::vector<uint8_t>> SerializeMetadata(const camera_metadata_t* metadata) {
  const ndk::ScopedAParcel parcel(AParcel_create());
  RETURN_IF_ERROR(metadata != nullptr ? WriteBlob(metadata, parcel.get())
                                      : Check(AParcel_writeInt32(parcel.get(), 0), "Unable to write blob size"));
  std::vector<uint8_t> bytes(AParcel_getDataSize(parcel.get()));
  RETURN_IF_ERROR(Check(AParcel_marshal(parcel.get(), bytes.data(), 0, bytes.size()), "Unable to marshal parcel"));
  return bytes;
}

StatusOr<std::vector<uint8_t>> SerializeMetadata(const CameraMetadata& metadata) {
  // The temporary exists until the inner call has returned, and by then the raw metadata has been
  // copied into the result.
  return SerializeMetadata(NativeCameraMetadata(metadata).GetRawCameraMetadata());
}

StatusOr<std::shared_ptr<CameraMetadata>> DeserializeMetadata(const std::vector<uint8_t>& bytes) {
  const ndk::ScopedAParcel parcel(AParcel_create());
  RETURN_IF_ERROR(Check(AParcel_unmarshal(parcel.get(), bytes.data(), bytes.size()), "Unable to unmarshal parcel"));
  ASSIGN_OR_RETURN(const OwnedMetadata blob, ReadBlob(parcel.get()));

  const size_t count = get_camera_metadata_entry_count(blob.get());
  std::shared_ptr<CameraMetadata> metadata = std::make_shared<CameraMetadataImplementation>(count);
  for (size_t index = 0; index < count; ++index) {
    camera_metadata_ro_entry_t entry;
    if (get_camera_metadata_ro_entry(blob.get(), index, &entry) != 0) continue;
    // The remote side may give a tag another type than this process does. Such an entry is left
    // out, since its bytes would be taken for values of the wrong type, and the rest are still
    // read.
    if (metadata->GetTagType(entry.tag) != entry.type) continue;
    // The count is in values of the entry's type, not in bytes, so the type has to go with it.
    metadata->InsertOrUpdateRaw(entry.tag, {entry.data.u8, static_cast<uint32_t>(entry.count), entry.type});
  }
  return metadata;
}

}  // namespace rezaz
