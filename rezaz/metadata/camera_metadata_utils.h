// Typed reads, writes and copies for any CameraMetadata.
//
//   RETURN_IF_ERROR(UpdateMetadata(ANDROID_SENSOR_EXPOSURE_TIME, exposure_ns, result));
//   ASSIGN_OR_RETURN(auto mode, GetMetadataEntryValue<uint8_t>(ANDROID_TONEMAP_MODE, request));
//
// A writer takes whatever MakeEntry does. It fails with InvalidArgument for null metadata; a value of another type than
// the tag's does not compile, or is fatal for a tag that is only known at run time.

#pragma once

#include <concepts>
#include <cstdint>
#include <string_view>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz/metadata/make_entry.h"

namespace rezaz {
namespace metadata_internal {
Status MissingEntryError(uint32_t tag, const CameraMetadata::EntryVariant& found, int expected_type);
}  // namespace metadata_internal

// A tag that takes values such as T.
template <typename T>
using TagFor = Tag<typename metadata_internal::ElementOf<T>::type>;

// At least one value; InvalidArgument for an absent, empty or differently typed entry. The error carries a text, so on
// a frame's path read a tag that may well be absent with GetEntryData.
template <typename T>
StatusOr<CameraMetadata::Entry<T>> GetMetadataEntryValue(Tag<T> tag, const CameraMetadata& metadata) {
  CameraMetadata::EntryVariant entry = metadata.GetEntry(tag);
  auto* values = std::get_if<CameraMetadata::Entry<T>>(&entry);
  if (values != nullptr && !values->empty()) return std::move(*values);
  return metadata_internal::MissingEntryError(tag, entry, kMetadataTypeOf<T>);
}

template <typename T>
  requires(!std::convertible_to<const T&, std::string_view>)
Status UpdateMetadata(TagFor<T> tag, const T& value, CameraMetadata* metadata) {
  if (metadata == nullptr) return InvalidArgumentError("metadata is nullptr!");
  if constexpr (std::ranges::range<T>) {
    // Through a copy, since the range may be an entry that points into `metadata`.
    metadata->InsertOrUpdate(tag, MakeEntry(value), kNoMetadataType);
  } else {
    metadata->InsertOrUpdateRaw(tag, RawValues::Of(metadata_internal::ValuesOf(value)));
  }
  return OkStatus();
}

// Writes the text and a zero byte. A serialised message is no text: pass it as a span of bytes.
Status UpdateMetadata(uint32_t tag, std::string_view text, CameraMetadata* metadata);

// Writes left, top, width and height.
template <typename Rect>
Status UpdateMetadataRect(uint32_t tag, const Rect& rect, CameraMetadata* metadata) {
  return UpdateMetadata(tag, std::array{rect.left(), rect.top(), rect.width(), rect.height()}, metadata);
}

// A tag that is not allowed is skipped with success.
template <typename T>
Status UpdateMetadataIfAllowed(uint32_t tag, const T& value, const absl::flat_hash_set<uint32_t>& allowed,
                               CameraMetadata* metadata) {
  return allowed.contains(tag) ? UpdateMetadata(tag, value, metadata) : OkStatus();
}

// Does nothing for kInvalidMetadataTag.
template <typename T>
void UpdateMetadataOrDie(uint32_t tag, const T& data, CameraMetadata* metadata) {
  if (tag == kInvalidMetadataTag) return;
  CHECK_NE(metadata, nullptr);
  CHECK_EQ(UpdateMetadata(tag, data, metadata), OkStatus())
      << "Unable to update entry with tag: " << MetadataTagToStringSafe(tag);
}

Status CopyAllMetadata(const CameraMetadata& from, CameraMetadata* to);

// An absent or empty entry leaves `to` as it is.
void CopyMetadataTag(uint32_t tag, const CameraMetadata& from, CameraMetadata* to);

}  // namespace rezaz
