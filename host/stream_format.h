// The formats in which the host can take pictures.
#pragma once

#include <algorithm>
#include <string_view>

#include "platform/android/graphics.h"

namespace host {

struct StreamFormat {
  std::string_view name;  // on the command line and in file names
  android::ui::PixelFormat pixel_format;
  std::string_view extension;
};

inline constexpr StreamFormat kStreamFormats[] = {
    {"jpeg", android::ui::PixelFormat::BLOB, "jpg"},       {"yuv", android::ui::PixelFormat::YCBCR_420_888, "ppm"},
    {"p010", android::ui::PixelFormat::YCBCR_P010, "ppm"}, {"raw10", android::ui::PixelFormat::RAW10, "pgm"},
    {"raw12", android::ui::PixelFormat::RAW12, "pgm"},     {"raw16", android::ui::PixelFormat::RAW16, "pgm"},
};
inline constexpr const StreamFormat* kJpeg = &kStreamFormats[0];
inline constexpr const StreamFormat* kYuv = &kStreamFormats[1];

// Null when there is none of that name.
inline const StreamFormat* FindStreamFormat(std::string_view name) {
  const auto found = std::ranges::find(kStreamFormats, name, &StreamFormat::name);
  return found == std::end(kStreamFormats) ? nullptr : found;
}

struct Size {
  uint32_t width = 0;
  uint32_t height = 0;

  bool operator==(const Size&) const = default;
};

}  // namespace host
