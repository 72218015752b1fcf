#include "host/request_settings.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>
#include <vector>

#include "absl/strings/str_split.h"
#include "platform/camera_framework/vendor_tag_manager.h"

namespace host {
namespace {

using android::vorivu_camera_hal::HalCameraMetadata;
using android::vorivu_camera_hal::VendorTagManager;

template <typename T>
bool ParseValue(std::string_view text, T& value) {
  std::from_chars_result result;
  if constexpr (std::is_integral_v<T>) {
    const bool hexadecimal = text.starts_with("0x");
    result = std::from_chars(text.begin() + (hexadecimal ? 2 : 0), text.end(), value, hexadecimal ? 16 : 10);
  } else {
    result = std::from_chars(text.begin(), text.end(), value);
  }
  return result.ec == std::errc() && result.ptr == text.end() && std::isfinite(value);
}

bool ParseValue(std::string_view text, camera_metadata_rational_t& value) {
  const size_t slash = text.find('/');
  value.denominator = 1;
  return ParseValue(text.substr(0, slash), value.numerator) &&
         (slash == text.npos || ParseValue(text.substr(slash + 1), value.denominator)) && value.denominator != 0;
}

template <typename T>
bool SetValues(HalCameraMetadata& settings, uint32_t tag, const std::string& list) {
  std::vector<T> values;
  for (const absl::string_view text : absl::StrSplit(list, ',')) {
    if (!ParseValue({text.data(), text.size()}, values.emplace_back())) return false;
  }
  return settings.Set(tag, std::span<const T>(values)) == android::OK;
}

constexpr bool (*kSetValuesOfType[NUM_TYPES])(HalCameraMetadata&, uint32_t, const std::string&) = {
    SetValues<uint8_t>, SetValues<int32_t>, SetValues<float>,
    SetValues<int64_t>, SetValues<double>,  SetValues<camera_metadata_rational_t>,
};

std::optional<std::string> NameOf(uint32_t tag) {
  const char* const section = get_camera_metadata_section_name(tag);
  const char* const own_name = get_camera_metadata_tag_name(tag);
  if (section == nullptr || own_name == nullptr) return std::nullopt;
  return fmt::format("{}.{}", section, own_name);
}

std::string FormatTag(uint32_t tag) { return NameOf(tag).value_or(fmt::format("{:#x}", tag)); }

bool IsListOfTags(uint32_t tag) {
  return tag >= ANDROID_REQUEST_AVAILABLE_REQUEST_KEYS && tag <= ANDROID_REQUEST_AVAILABLE_PHYSICAL_CAMERA_REQUEST_KEYS;
}

template <typename T>
std::string FormatValues(const HalCameraMetadata& metadata, uint32_t tag) {
  std::vector<std::string> texts;
  for (const T& value : metadata.Get<T>(tag)) {
    if constexpr (std::is_arithmetic_v<T>) {
      if (IsListOfTags(tag)) {
        texts.push_back(FormatTag(static_cast<uint32_t>(value)));
        continue;
      }
      texts.push_back(fmt::format("{}", value));
    } else {
      texts.push_back(fmt::format("{}/{}", value.numerator, value.denominator));
    }
  }
  return fmt::format("{}", fmt::join(texts, ","));
}

constexpr std::string (*kFormatValuesOfType[NUM_TYPES])(const HalCameraMetadata&, uint32_t) = {
    FormatValues<uint8_t>, FormatValues<int32_t>, FormatValues<float>,
    FormatValues<int64_t>, FormatValues<double>,  FormatValues<camera_metadata_rational_t>,
};

std::optional<uint32_t> FindTag(std::string_view name) {
  if (uint32_t tag = 0; ParseValue(name, tag)) {
    return get_camera_metadata_tag_type(tag) >= 0 ? std::optional(tag) : std::nullopt;
  }
  // A platform tag is its section in the upper half and its index in the lower; there are a few dozen of either.
  constexpr uint32_t kLimit = 0x100;
  for (uint32_t section = 0; section < kLimit; ++section) {
    for (uint32_t index = 0; index < kLimit; ++index) {
      if (NameOf(section << 16 | index) == name) return section << 16 | index;
    }
  }
  for (const auto& section : VendorTagManager::GetInstance().sections()) {
    for (const auto& tag : section.tags) {
      if (NameOf(tag.tag_id) == name) return tag.tag_id;
    }
  }
  return std::nullopt;
}

}  // namespace

std::unique_ptr<HalCameraMetadata> ParseSettings(std::span<const std::string> texts, std::string* error) {
  std::unique_ptr<HalCameraMetadata> settings = HalCameraMetadata::Create(texts.size(), 0);
  for (const std::string& text : texts) {
    const std::string name = text.substr(0, text.find('='));
    const std::string values = text.substr(std::min(name.size() + 1, text.size()));
    const std::optional<uint32_t> tag = FindTag(name);
    if (!tag) {
      *error = fmt::format("unknown setting '{}'", name);
      return nullptr;
    }
    const int type = get_camera_metadata_tag_type(*tag);
    if (!kSetValuesOfType[type](*settings, *tag, values)) {
      *error = fmt::format("{} takes values of type {}, not '{}'", name, camera_metadata_type_names[type], values);
      return nullptr;
    }
  }
  return settings;
}

std::string FormatSettings(const HalCameraMetadata& metadata) {
  std::vector<std::string> lines;
  camera_metadata_ro_entry_t entry;
  for (size_t i = 0; metadata.GetByIndex(i, &entry) == android::OK; ++i) {
    lines.push_back(fmt::format("{}={}\n", FormatTag(entry.tag), kFormatValuesOfType[entry.type](metadata, entry.tag)));
  }
  std::ranges::sort(lines);
  return fmt::format("{}", fmt::join(lines, ""));
}

}  // namespace host
