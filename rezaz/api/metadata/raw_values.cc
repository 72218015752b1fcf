#include "rezaz/api/metadata/raw_values.h"

#include <utility>

namespace rezaz {
namespace {

using EntryVariant = CameraMetadata::EntryVariant;

RawValues ValuesOf(std::monostate) { return {}; }

template <typename T>
RawValues ValuesOf(const CameraMetadata::Entry<T>& entry) {
  return RawValues::Of(entry);
}

template <typename T>
EntryVariant EntryOf(RawValues values, std::shared_ptr<const void>&& owner) {
  return EntryVariant(std::in_place_type<CameraMetadata::Entry<T>>, values.count, static_cast<const T*>(values.data),
                      std::move(owner));
}

}  // namespace

RawValues ToRawValues(const EntryVariant& entry) {
  return std::visit([](const auto& values) { return ValuesOf(values); }, entry);
}

EntryVariant ToEntryVariant(RawValues values, std::shared_ptr<const void> owner) {
  switch (values.type) {
    case TYPE_BYTE: return EntryOf<uint8_t>(values, std::move(owner));
    case TYPE_INT32: return EntryOf<int32_t>(values, std::move(owner));
    case TYPE_FLOAT: return EntryOf<float>(values, std::move(owner));
    case TYPE_INT64: return EntryOf<int64_t>(values, std::move(owner));
    case TYPE_DOUBLE: return EntryOf<double>(values, std::move(owner));
    case TYPE_RATIONAL: return EntryOf<camera_metadata_rational>(values, std::move(owner));
    default: return {};
  }
}

}  // namespace rezaz
