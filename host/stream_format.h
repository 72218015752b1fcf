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
  android::ui::Dataspace data_space = android::ui::Dataspace::UNKNOWN;

  bool is_compressed() const { return pixel_format == android::ui::PixelFormat::BLOB; }
};

inline constexpr StreamFormat kStreamFormats[] = {
    {"jpeg", android::ui::PixelFormat::BLOB, "jpg", android::ui::Dataspace::JFIF},
    {"yuv", android::ui::PixelFormat::YCBCR_420_888, "ppm"},
    {"p010", android::ui::PixelFormat::YCBCR_P010, "ppm"},
    {"raw10", android::ui::PixelFormat::RAW10, "pgm"},
    {"raw12", android::ui::PixelFormat::RAW12, "pgm"},
    {"raw16", android::ui::PixelFormat::RAW16, "pgm"},
    {"jpeg_r", android::ui::PixelFormat::BLOB, "jpg", android::ui::Dataspace::JPEG_R},
};
inline constexpr const StreamFormat* kJpeg = &kStreamFormats[0];
inline constexpr const StreamFormat* kYuv = &kStreamFormats[1];
inline constexpr const StreamFormat* kRaw10 = &kStreamFormats[3];
inline constexpr const StreamFormat* kUltraHdr =
    &kStreamFormats[6];  // offered in the sizes of kJpeg, without saying so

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
