#include "platform/algorithms/hwjpeg/hwjpeg_exif.h"

#include <libexif/exif-data.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <span>

namespace rezaz {
namespace {

constexpr ExifByteOrder kByteOrder = EXIF_BYTE_ORDER_INTEL;
constexpr std::string_view kAsciiCharacterCode("ASCII\0\0\0", 8);

// Adds entries to one directory.
class Directory {
 public:
  Directory(ExifData& data, ExifIfd index) : content_(data.ifd[index]) {}

  void Bytes(int tag, std::string_view bytes, ExifFormat format = EXIF_FORMAT_UNDEFINED) {
    if (!bytes.empty()) std::ranges::copy(bytes, Add(tag, format, bytes.size()));
  }
  void Text(int tag, const std::string& text) {
    if (!text.empty()) Bytes(tag, text + '\0', EXIF_FORMAT_ASCII);
  }
  void Short(int tag, uint16_t value) { exif_set_short(Add(tag, EXIF_FORMAT_SHORT, 1), kByteOrder, value); }
  void Long(int tag, uint32_t value) { exif_set_long(Add(tag, EXIF_FORMAT_LONG, 1), kByteOrder, value); }
  void Rational(int tag, const std::optional<HwJpegRational>& value) {
    if (value) Rationals(tag, {&*value, 1});
  }
  void Rationals(int tag, std::span<const HwJpegRational> values) {
    uint8_t* data = Add(tag, EXIF_FORMAT_RATIONAL, values.size());
    for (const auto& [numerator, denominator] : values) {
      exif_set_rational(data, kByteOrder, {numerator, denominator});
      data += sizeof(ExifRational);
    }
  }

 private:
  uint8_t* Add(int tag, ExifFormat format, size_t components) {
    const std::unique_ptr<ExifEntry, decltype(&exif_entry_unref)> entry(exif_entry_new(), exif_entry_unref);
    entry->tag = static_cast<ExifTag>(tag);
    entry->format = format;
    entry->components = components;
    entry->size = components * exif_format_get_size(format);
    entry->data = static_cast<uint8_t*>(std::calloc(entry->size, 1));  // freed with the entry
    exif_content_add_entry(content_, entry.get());
    return entry->data;
  }

  ExifContent* const content_;
};

void WriteImageDirectory(const HwJpegExif& exif, Directory out) {
  out.Long(EXIF_TAG_IMAGE_WIDTH, exif.image_width);
  out.Long(EXIF_TAG_IMAGE_LENGTH, exif.image_height);
  out.Text(EXIF_TAG_MAKE, exif.make.substr(0, HwJpegExif::kMaxNameLength));
  out.Text(EXIF_TAG_MODEL, exif.model.substr(0, HwJpegExif::kMaxNameLength));
  if (exif.orientation != 0) out.Short(EXIF_TAG_ORIENTATION, exif.orientation);
  out.Text(EXIF_TAG_DATE_TIME, exif.date_time);
}

void WriteCaptureDirectory(const HwJpegExif& exif, Directory out) {
  out.Rational(EXIF_TAG_EXPOSURE_TIME, exif.exposure_time);
  out.Rational(EXIF_TAG_FNUMBER, exif.f_number);
  if (exif.iso_speed_ratings != 0) out.Short(EXIF_TAG_ISO_SPEED_RATINGS, exif.iso_speed_ratings);
  out.Bytes(EXIF_TAG_EXIF_VERSION, "0220");
  for (const int tag : {EXIF_TAG_DATE_TIME_ORIGINAL, EXIF_TAG_DATE_TIME_DIGITIZED}) out.Text(tag, exif.date_time);
  if (exif.flash) out.Short(EXIF_TAG_FLASH, *exif.flash);
  out.Rational(EXIF_TAG_FOCAL_LENGTH, exif.focal_length);
  out.Bytes(EXIF_TAG_MAKER_NOTE, exif.maker_note);
  for (const int tag : {EXIF_TAG_SUB_SEC_TIME, EXIF_TAG_SUB_SEC_TIME_ORIGINAL, EXIF_TAG_SUB_SEC_TIME_DIGITIZED}) {
    out.Text(tag, exif.sub_sec_time);
  }
  out.Long(EXIF_TAG_PIXEL_X_DIMENSION, exif.image_width);
  out.Long(EXIF_TAG_PIXEL_Y_DIMENSION, exif.image_height);
  if (exif.white_balance) out.Short(EXIF_TAG_WHITE_BALANCE, *exif.white_balance);
}

void WriteGpsDirectory(const HwJpegExif& exif, Directory out) {
  out.Bytes(EXIF_TAG_GPS_VERSION_ID, {"\2\2\0\0", 4}, EXIF_FORMAT_BYTE);
  out.Text(EXIF_TAG_GPS_LATITUDE_REF, exif.latitude_ref);
  out.Rationals(EXIF_TAG_GPS_LATITUDE, exif.latitude);
  out.Text(EXIF_TAG_GPS_LONGITUDE_REF, exif.longitude_ref);
  out.Rationals(EXIF_TAG_GPS_LONGITUDE, exif.longitude);
  out.Bytes(EXIF_TAG_GPS_ALTITUDE_REF, std::string(1, exif.altitude_ref), EXIF_FORMAT_BYTE);
  out.Rational(EXIF_TAG_GPS_ALTITUDE, exif.altitude);
  if (exif.gps_time_stamp) out.Rationals(EXIF_TAG_GPS_TIME_STAMP, *exif.gps_time_stamp);
  if (const std::string& method = exif.gps_processing_method; !method.empty()) {
    out.Bytes(EXIF_TAG_GPS_PROCESSING_METHOD,
              std::string(kAsciiCharacterCode) + method.substr(0, HwJpegExif::kMaxProcessingMethodLength));
  }
  out.Text(EXIF_TAG_GPS_DATE_STAMP, exif.gps_date_stamp);
}

}  // namespace

std::string SerializeHwJpegExif(const HwJpegExif& exif, std::string_view thumbnail) {
  constexpr uint16_t kJpegCompression = 6;
  const std::unique_ptr<ExifData, decltype(&exif_data_unref)> data(exif_data_new(), exif_data_unref);
  exif_data_set_byte_order(data.get(), kByteOrder);
  WriteImageDirectory(exif, {*data, EXIF_IFD_0});
  WriteCaptureDirectory(exif, {*data, EXIF_IFD_EXIF});
  if (exif.has_gps) WriteGpsDirectory(exif, {*data, EXIF_IFD_GPS});
  if (!thumbnail.empty()) {
    Directory(*data, EXIF_IFD_1).Short(EXIF_TAG_COMPRESSION, kJpegCompression);
    data->size = thumbnail.size();
    data->data = static_cast<uint8_t*>(std::malloc(thumbnail.size()));  // freed with the tree
    std::ranges::copy(thumbnail, data->data);
  }
  unsigned char* bytes = nullptr;
  unsigned int length = 0;
  exif_data_save_data(data.get(), &bytes, &length);
  const std::unique_ptr<unsigned char, decltype(&std::free)> owner(bytes, std::free);
  return {bytes, bytes + length};
}

}  // namespace rezaz
