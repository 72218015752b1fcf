#include "rezaz/murlane/mur_node_dump.h"

namespace rezaz {
namespace {

size_t GetValueSize(MetadataType type) {
  switch (type) {
    case MetadataType::Byte:
    case MetadataType::Bool:
    case MetadataType::String: return 1;
    case MetadataType::Uint16:
    case MetadataType::Int16: return 2;
    case MetadataType::Int32:
    case MetadataType::Uint32:
    case MetadataType::Float: return 4;
    case MetadataType::Int64:
    case MetadataType::Uint64:
    case MetadataType::Double: return 8;
  }
  return 0;
}

}  // namespace

std::shared_ptr<const MurNodeDataMetadata> MakeMurNodeDataMetadata(bool is_input,
                                                                   std::span<const MurMetadataItem> items) {
  auto metadata = std::make_shared<MurNodeDataMetadata>();
  metadata->is_input = is_input;
  for (const MurMetadataItem& item : items) {
    const MetadataType type = GetMurMetadataInfo(item.tag).type;
    const auto* const values = static_cast<const std::byte*>(item.data);
    metadata->items.push_back({item.tag, type, item.count, {values, values + item.count * GetValueSize(type)}});
  }
  return metadata;
}

}  // namespace rezaz
