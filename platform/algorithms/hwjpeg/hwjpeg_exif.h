// What the hardware JPEG encoder writes before the picture.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace rezaz {

struct HwJpegRational {
  uint32_t numerator = 0;
  uint32_t denominator = 1;
};

// Numbers are the codes of EXIF. An empty field is left out of the file, as are an orientation and a speed of 0.
struct HwJpegExif {
  static constexpr size_t kMaxNameLength = 31;  // of make and model; the rest is cut off, as of the next
  static constexpr size_t kMaxProcessingMethodLength = 99;

  uint32_t image_width = 0;
  uint32_t image_height = 0;
  bool has_thumbnail = false;

  std::string make = {};
  std::string model = {};
  std::string date_time = {};
  std::string sub_sec_time = {};
  std::string maker_note = {};
  std::optional<HwJpegRational> focal_length = {};
  std::optional<HwJpegRational> f_number = {};
  std::optional<HwJpegRational> exposure_time = {};
  std::optional<uint16_t> flash = {};
  std::optional<uint16_t> white_balance = {};
  uint16_t iso_speed_ratings = 0;
  uint16_t orientation = 0;

  bool has_gps = false;  // without it none of the following is written
  std::string latitude_ref = {};
  std::string longitude_ref = {};
  uint8_t altitude_ref = 0;
  std::array<HwJpegRational, 3> latitude = {};
  std::array<HwJpegRational, 3> longitude = {};
  HwJpegRational altitude = {};
  std::optional<std::array<HwJpegRational, 3>> gps_time_stamp = {};
  std::string gps_date_stamp = {};
  std::string gps_processing_method = {};
};

struct HwJpegAppInfo {
  struct Segment {
    int32_t marker = 0;  // 2: APP2
    std::string data;
  };
  std::vector<Segment> segments;
};

// The content of the APP1 segment, however long it gets. `thumbnail` is a JPEG, or empty.
std::string SerializeHwJpegExif(const HwJpegExif& exif, std::string_view thumbnail);

}  // namespace rezaz
