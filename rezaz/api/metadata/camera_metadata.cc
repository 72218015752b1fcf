/*
 * Implements the parts of the metadata interface that do not depend on the kind of store:
 * range-for iteration, the default raw insertion, and the conversion of tags, enum values and
 * whole metadata to text. Iteration wraps the store's own MetadataIterator and ends at a sentinel.
 * MetadataToString walks the entries that way, names each tag through MetadataTagToStringSafe and
 * visits the variant to append its values with the matching AppendValues.
 */
#include "rezaz/api/metadata/camera_metadata.h"

#include <fmt/format.h>

#include <cstdlib>
#include <span>
#include <string_view>

#include "absl/strings/ascii.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/raw_values.h"
#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {
namespace {

using EntryVariant = CameraMetadata::EntryVariant;

constexpr size_t kBriefValueCount = 16;

struct EnumNames {
  uint32_t tag;
  std::string_view prefix;
  std::span<const std::string_view> values;
};

// The index in these arrays is the numeric value, so 3 is GAMMA_VALUE here; a name put in the
// middle would rename all that follow it.
constexpr std::string_view kTonemapModes[] = {"CONTRAST_CURVE", "FAST", "HIGH_QUALITY", "GAMMA_VALUE", "PRESET_CURVE"};
constexpr std::string_view kQualityModes[] = {"OFF", "FAST", "HIGH_QUALITY"};
constexpr std::string_view kAfModes[] = {"OFF", "AUTO", "MACRO", "CONTINUOUS_VIDEO", "CONTINUOUS_PICTURE", "EDOF"};
constexpr std::string_view kAfStates[] = {"INACTIVE",       "PASSIVE_SCAN",       "PASSIVE_FOCUSED",  "ACTIVE_SCAN",
                                          "FOCUSED_LOCKED", "NOT_FOCUSED_LOCKED", "PASSIVE_UNFOCUSED"};

constexpr EnumNames kEnumNames[] = {
    {ANDROID_TONEMAP_MODE, "ANDROID_TONEMAP_MODE", kTonemapModes},
    {ANDROID_SHADING_MODE, "ANDROID_SHADING_MODE", kQualityModes},
    {ANDROID_HOT_PIXEL_MODE, "ANDROID_HOT_PIXEL_MODE", kQualityModes},
    {ANDROID_CONTROL_AF_MODE, "ANDROID_CONTROL_AF_MODE", kAfModes},
    {ANDROID_CONTROL_AF_STATE, "ANDROID_CONTROL_AF_STATE", kAfStates},
};

// std::visit needs a call that compiles for every alternative, including the empty one.
void AppendValues(std::monostate, size_t, std::string&) {}

template <typename T>
void AppendValues(const CameraMetadata::Entry<T>& entry, size_t limit, std::string& text) {
  // first() requires a count within the span, hence the min. With 20 values and a limit of 16, 16
  // are printed and then " ...".
  for (const T& value : std::span(entry).first(std::min(limit, entry.size()))) {
    if constexpr (std::is_same_v<T, camera_metadata_rational>) {
      text += fmt::format(" {}/{}", value.numerator, value.denominator);
    } else {
      text += fmt::format(" {}", value);
    }
  }
  if (entry.size() > limit) text += " ...";
}

}  // namespace

// The abort keeps the [[noreturn]] promise of the declaration without relying on the log
// statement.
void metadata_internal::FailOnNullData(size_t count) {
  LOG(FATAL) << "Check failed: count == 0 (count=" << count << ") Cannot create Entry with nonzero size and null data";
  std::abort();
}

void metadata_internal::FailOnIndexPastEnd(size_t index, size_t count) {
  LOG(FATAL) << "Check failed: index < size() (index=" << index << ", size()=" << count << ") in a metadata entry";
  std::abort();
}

const CameraMetadata::TagEntry& CameraMetadata::ConstIterator::operator*() const { return position_->Get(); }

// Copies of a ConstIterator share one position, so advancing one advances them all. The reference
// from operator* is good only until then.
CameraMetadata::ConstIterator& CameraMetadata::ConstIterator::operator++() {
  position_->Next();
  return *this;
}

bool CameraMetadata::ConstIterator::operator==(std::default_sentinel_t) const {
  return position_ == nullptr || position_->AtEnd();
}

CameraMetadata::ConstIterator CameraMetadata::begin() const { return ConstIterator(Begin()); }

// The route for stores that do not override it: builds an entry and passes the type of the raw
// values as the one vouched for.
InsertOrUpdateResult CameraMetadata::InsertOrUpdateRaw(uint32_t tag, RawValues values) {
  return InsertOrUpdate(tag, ToEntryVariant(values), values.type);
}

size_t GetEntryValueCount(const EntryVariant& entry) { return ToRawValues(entry).count; }

size_t GetEntryDataSize(const EntryVariant& entry) { return ToRawValues(entry).size_in_bytes(); }

absl::flat_hash_set<uint32_t> GetTagsFromMetadata(const CameraMetadata& metadata) {
  absl::flat_hash_set<uint32_t> tags;
  // The count is only a hint here, as a thread-safe store may change during the walk.
  tags.reserve(metadata.GetEntryCount());
  for (const auto& [tag, entry] : metadata) tags.insert(tag);
  return tags;
}

// Searches this program's own tables first, so that its tags get a name even when they are not
// registered with the platform. The platform answers null for a tag it does not know.
std::string MetadataTagToStringSafe(uint32_t tag) {
  for (const rezaz_vendor_tags::TagSection& section : rezaz_vendor_tags::kTagSections) {
    const auto info = std::ranges::find(section.tags, tag, &rezaz_vendor_tags::VendorTagInfo::tag);
    if (info != section.tags.end()) return fmt::format("{}.{}", section.name, info->name);
  }
  const char* section = get_camera_metadata_section_name(tag);
  const char* name = get_camera_metadata_tag_name(tag);
  if (section == nullptr || name == nullptr) return fmt::format("unknown tag 0x{:08x}", tag);
  return fmt::format("{}.{}", section, name);
}

std::string MetadataToString(const CameraMetadata& metadata, int verbosity, int indent) {
  const size_t limit = verbosity >= 2 ? SIZE_MAX : kBriefValueCount;
  std::string text;
  for (const auto& [tag, entry] : metadata) {
    const int type = GetEntryType(entry);
    // A negative indent would turn into a huge size_t.
    text.append(static_cast<size_t>(std::max(indent, 0)), ' ');
    // An empty variant has index 0 and thus type -1, which must not reach the array of type names.
    text += fmt::format("{}: {}[{}]", MetadataTagToStringSafe(tag),
                        type == kNoMetadataType ? "none" : camera_metadata_type_names[type], GetEntryValueCount(entry));
    if (verbosity >= 1) std::visit([&](const auto& values) { AppendValues(values, limit, text); }, entry);
    text += '\n';
  }
  return text;
}

std::string MetadataEnumToString(uint32_t tag, int32_t value) {
  const auto names = std::ranges::find(kEnumNames, tag, &EnumNames::tag);
  // As unsigned, a negative value fails the same bounds test as one that is too large: -1 becomes
  // 0xffffffff and is printed so.
  const auto index = static_cast<uint32_t>(value);
  if (names == std::end(kEnumNames)) {
    return fmt::format("{} unmapped value: {:#x}", MetadataTagToStringSafe(tag), index);
  }
  if (index < names->values.size()) return fmt::format("{}_{}", names->prefix, names->values[index]);
  // A tone-map mode of 7 gives "camera_metadata_enum_android_tonemap_mode unmapped value: 0x7".
  return fmt::format("camera_metadata_enum_{} unmapped value: {:#x}", absl::AsciiStrToLower(std::string(names->prefix)),
                     index);
}

}  // namespace rezaz
