#include "rezaz/metadata/camera_metadata_utils.h"

#include <fmt/format.h>

#include <vector>

#include "rezaz/api/log/log.h"

namespace rezaz {

Status metadata_internal::MissingEntryError(uint32_t tag, const CameraMetadata::EntryVariant& found,
                                            int expected_type) {
  const std::string name = MetadataTagToStringSafe(tag);
  const int type = GetEntryType(found);
  if (type == kNoMetadataType) return InvalidArgumentError(fmt::format("Metadata tag {} is absent", name));
  if (type == expected_type) return InvalidArgumentError(fmt::format("Metadata tag {} is empty", name));
  return InvalidArgumentError(fmt::format("Metadata tag {} holds {} values, not {}", name,
                                          camera_metadata_type_names[type], camera_metadata_type_names[expected_type]));
}

Status UpdateMetadata(uint32_t tag, std::string_view text, CameraMetadata* metadata) {
  std::vector<uint8_t> bytes(text.begin(), text.end());
  bytes.push_back(0);
  return UpdateMetadata(tag, bytes, metadata);
}

Status CopyAllMetadata(const CameraMetadata& from, CameraMetadata* to) {
  if (to == nullptr) return InvalidArgumentError("metadata is nullptr!");
  for (const auto& [tag, entry] : from) to->InsertOrUpdate(tag, entry, from.GetTagType(tag));
  return OkStatus();
}

void CopyMetadataTag(uint32_t tag, const CameraMetadata& from, CameraMetadata* to) {
  if (!from.Exists(tag)) return;
  const int type = from.GetTagType(tag);
  if (type < 0 || type >= NUM_TYPES) {
    LOG(FATAL) << "Attempting to copy tag with unknown type: " << MetadataTagToStringSafe(tag);
  }
  const CameraMetadata::EntryVariant entry = from.GetEntry(tag);
  if (GetEntryType(entry) == type && GetEntryValueCount(entry) > 0) to->InsertOrUpdate(tag, entry, type);
}

}  // namespace rezaz
