/*
 * Collects photo metadata in a libexif tree and saves that tree as the payload of a JPEG APP1
 * segment. The setters encode their value and go through one private Write, which replaces the
 * tag's entry in its directory. GenerateApp1 turns the whole tree into a buffer that the object
 * owns and the two getters expose. A setter called after GenerateApp1 changes the tree but not
 * that buffer, so the block has to be generated again. Initialize throws away both and starts a
 * new tree.
 */
#include "rezaz/utils/exif/exif_utils.h"

#include <fmt/format.h>
#include <libexif/exif-data.h>

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <initializer_list>
#include <span>
#include <string>
#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

// libexif saves the entries' bytes as they stand, so the setters must encode numbers in the order
// the block announces. With the orders mixed, a reader would take SHORT 6 for 1536.
constexpr ExifByteOrder kByteOrder = EXIF_BYTE_ORDER_INTEL;
constexpr uint32_t kMaxApp1Length = 65533;  // a JPEG segment without its two length bytes

struct Field {
  ExifIfd directory;
  ExifTag tag;
  const char* name;  // for errors
};
// The cast is needed because libexif defines the GPS tags as plain numeric macros, which do not
// convert to the ExifTag enumeration by themselves.
#define NAMED_FIELD(directory, tag, name) \
  Field { EXIF_IFD_##directory, static_cast<ExifTag>(EXIF_TAG_##tag), name }
#define FIELD(directory, tag) NAMED_FIELD(directory, tag, "EXIF_TAG_" #tag)
#define GPS_FIELD(tag) NAMED_FIELD(GPS, GPS_##tag, "static_cast<ExifTag>(EXIF_TAG_GPS_" #tag ")")

template <auto kRelease>
struct Releaser {
  void operator()(auto* object) const { kRelease(object); }
};
template <typename T, auto kRelease>
using Owned = std::unique_ptr<T, Releaser<kRelease>>;

// tm counts years from 1900 and months from 0, so tm_year 124 is 2024 and tm_mon 0 is 01. The
// 64-bit sum cannot overflow for a tm_year near the int limit.
std::string FormatDate(const tm& time) {
  return fmt::format("{:04}:{:02}:{:02}", time.tm_year + int64_t{1900}, time.tm_mon + 1, time.tm_mday);
}

class ExifUtilsUsingLibexif : public ExifUtils {
 public:
  Status Initialize() override {
    // The old block goes first, so a failed allocation below leaves neither tree nor block, and
    // setters then return FailedPrecondition.
    DropApp1();
    exif_data_.reset(exif_data_new());
    if (exif_data_ == nullptr) return InvalidArgumentError("allocate memory for exif_data_ failed");
    exif_data_set_option(exif_data_.get(), EXIF_DATA_OPTION_FOLLOW_SPECIFICATION);
    exif_data_set_data_type(exif_data_.get(), EXIF_DATA_TYPE_COMPRESSED);
    exif_data_set_byte_order(exif_data_.get(), kByteOrder);
    return WriteBytes(FIELD(EXIF, EXIF_VERSION), EXIF_FORMAT_UNDEFINED, "0220");
  }

  Status SetColorSpace(uint16_t color_space) override { return WriteShort(FIELD(EXIF, COLOR_SPACE), color_space); }
  Status SetCompression(uint16_t compression) override { return WriteShort(FIELD(0, COMPRESSION), compression); }
  Status SetContrast(uint16_t contrast) override { return WriteShort(FIELD(EXIF, CONTRAST), contrast); }
  Status SetExposureMode(uint16_t mode) override { return WriteShort(FIELD(EXIF, EXPOSURE_MODE), mode); }
  Status SetExposureProgram(uint16_t program) override { return WriteShort(FIELD(EXIF, EXPOSURE_PROGRAM), program); }
  Status SetFlash(uint16_t flash) override { return WriteShort(FIELD(EXIF, FLASH), flash); }
  Status SetGainControl(uint16_t gain_control) override { return WriteShort(FIELD(EXIF, GAIN_CONTROL), gain_control); }
  Status SetIsoSpeedRating(uint16_t iso) override { return WriteShort(FIELD(EXIF, ISO_SPEED_RATINGS), iso); }
  Status SetLightSource(uint16_t light_source) override { return WriteShort(FIELD(EXIF, LIGHT_SOURCE), light_source); }
  Status SetMeteringMode(uint16_t mode) override { return WriteShort(FIELD(EXIF, METERING_MODE), mode); }
  Status SetResolutionUnit(uint16_t unit) override { return WriteShort(FIELD(EXIF, RESOLUTION_UNIT), unit); }
  Status SetSaturation(uint16_t saturation) override { return WriteShort(FIELD(EXIF, SATURATION), saturation); }
  Status SetSceneCaptureType(uint16_t type) override { return WriteShort(FIELD(EXIF, SCENE_CAPTURE_TYPE), type); }
  Status SetSharpness(uint16_t sharpness) override { return WriteShort(FIELD(EXIF, SHARPNESS), sharpness); }
  Status SetWhiteBalance(uint16_t white_balance) override {
    return WriteShort(FIELD(EXIF, WHITE_BALANCE), white_balance);
  }
  Status SetYCbCrPositioning(uint16_t positioning) override {
    return WriteShort(FIELD(0, YCBCR_POSITIONING), positioning);
  }

  Status SetAperture(double value, uint32_t denominator) override {
    return WriteFraction(FIELD(EXIF, APERTURE_VALUE), value, denominator);
  }
  Status SetBrightness(double value, uint32_t denominator) override {
    return WriteSignedFraction(FIELD(EXIF, BRIGHTNESS_VALUE), value, denominator);
  }
  Status SetDigitalZoomRatio(double value, uint32_t denominator) override {
    return WriteFraction(FIELD(EXIF, DIGITAL_ZOOM_RATIO), value, denominator);
  }
  Status SetExposureBias(double value, uint32_t denominator) override {
    return WriteSignedFraction(FIELD(EXIF, EXPOSURE_BIAS_VALUE), value, denominator);
  }
  Status SetExposureTime(double value, uint32_t denominator) override {
    return WriteFraction(FIELD(EXIF, EXPOSURE_TIME), value, denominator);
  }
  Status SetFNumber(double value, uint32_t denominator) override {
    return WriteFraction(FIELD(EXIF, FNUMBER), value, denominator);
  }
  Status SetFocalLength(double value, uint32_t denominator) override {
    return WriteFraction(FIELD(EXIF, FOCAL_LENGTH), value, denominator);
  }
  Status SetMaxAperture(double value, uint32_t denominator) override {
    return WriteFraction(FIELD(EXIF, MAX_APERTURE_VALUE), value, denominator);
  }
  Status SetShutterSpeed(double value, uint32_t denominator) override {
    return WriteSignedFraction(FIELD(EXIF, SHUTTER_SPEED_VALUE), value, denominator);
  }
  Status SetSubjectDistance(double value, uint32_t denominator) override {
    return WriteFraction(FIELD(EXIF, SUBJECT_DISTANCE), value, denominator);
  }
  Status SetXResolution(double value, uint32_t denominator) override {
    return WriteFraction(FIELD(EXIF, X_RESOLUTION), value, denominator);
  }
  Status SetYResolution(double value, uint32_t denominator) override {
    return WriteFraction(FIELD(EXIF, Y_RESOLUTION), value, denominator);
  }

  Status SetDescription(std::string_view text) override { return WriteText({FIELD(0, IMAGE_DESCRIPTION)}, text); }
  Status SetMake(std::string_view make) override { return WriteText({FIELD(0, MAKE)}, make); }
  Status SetModel(std::string_view model) override { return WriteText({FIELD(0, MODEL)}, model); }
  Status SetComponentsConfiguration(std::string_view components) override {
    return WriteBytes(FIELD(EXIF, COMPONENTS_CONFIGURATION), EXIF_FORMAT_UNDEFINED, components);
  }
  Status SetMakerNote(std::string_view maker_note) override {
    return WriteBytes(FIELD(EXIF, MAKER_NOTE), EXIF_FORMAT_BYTE, maker_note);
  }

  Status SetImageWidth(uint32_t width) override {
    RETURN_IF_ERROR(WriteShort(FIELD(0, IMAGE_WIDTH), static_cast<uint16_t>(width)));
    return WriteLong(FIELD(EXIF, PIXEL_X_DIMENSION), width);
  }
  Status SetImageHeight(uint32_t height) override {
    RETURN_IF_ERROR(WriteShort(FIELD(0, IMAGE_LENGTH), static_cast<uint16_t>(height)));
    return WriteLong(FIELD(EXIF, PIXEL_Y_DIMENSION), height);
  }
  Status SetOrientation(uint32_t degrees) override {
    ASSIGN_OR_RETURN(const uint32_t code, DegreesToExifOrientation(degrees));
    return WriteShort(FIELD(0, ORIENTATION), code);
  }

  // Writes local time, in the time zone of the process, under three tags and its UTC offset under
  // three more. A time that localtime_r cannot express fails before a field is touched.
  Status SetDateTime(Time time) override {
    const time_t seconds = ToTimeT(time);
    tm local{};
    if (localtime_r(&seconds, &local) == nullptr)
      return InvalidArgumentErrorBuilder() << "Time has no date: " << seconds;
    RETURN_IF_ERROR(
        WriteText({FIELD(0, DATE_TIME), FIELD(EXIF, DATE_TIME_ORIGINAL), FIELD(EXIF, DATE_TIME_DIGITIZED)},
                  fmt::format("{} {:02}:{:02}:{:02}", FormatDate(local), local.tm_hour, local.tm_min, local.tm_sec)));
    // tm_gmtoff is in seconds, positive east of UTC. The sign is taken off before the split so
    // that it appears once: -12600 becomes 210 minutes, then -03:30.
    const long minutes = std::labs(local.tm_gmtoff) / 60;
    return WriteText({NAMED_FIELD(EXIF, OFFSET_TIME, "static_cast<ExifTag>(0x9010)"),
                      NAMED_FIELD(EXIF, OFFSET_TIME_ORIGINAL, "static_cast<ExifTag>(0x9011)"),
                      NAMED_FIELD(EXIF, OFFSET_TIME_DIGITIZED, "static_cast<ExifTag>(0x9012)")},
                     fmt::format("{}{:02d}:{:02d}", local.tm_gmtoff < 0 ? "-" : "+", minutes / 60, minutes % 60));
  }
  // Writes only the part below one second and leaves the rest to SetDateTime, so both need the
  // same time. 12345 microseconds become 012345.
  Status SetSubsecTime(Time time) override {
    // Readers take the digits for a decimal fraction, so the leading zeros count.
    const int64_t microseconds = ToInt64Microseconds(time - FromUnixSeconds(ToUnixSeconds(time)));
    return WriteText(
        {FIELD(EXIF, SUB_SEC_TIME), FIELD(EXIF, SUB_SEC_TIME_ORIGINAL), FIELD(EXIF, SUB_SEC_TIME_DIGITIZED)},
        fmt::format("{:06}", microseconds));
  }

  // WriteAngle drops the sign, so the hemisphere goes into a tag of its own: -33.8568 is stored as
  // 33.8568 with S. Zero counts as north.
  Status SetGpsLatitude(double degrees) override {
    RETURN_IF_ERROR(WriteAngle(NAMED_FIELD(GPS, GPS_LATITUDE, "GPS latitude"), degrees));
    return WriteText({GPS_FIELD(LATITUDE_REF)}, degrees < 0 ? "S" : "N");
  }
  Status SetGpsLongitude(double degrees) override {
    RETURN_IF_ERROR(WriteAngle(NAMED_FIELD(GPS, GPS_LONGITUDE, "GPS longitude"), degrees));
    return WriteText({GPS_FIELD(LONGITUDE_REF)}, degrees < 0 ? "W" : "E");
  }
  // Cuts the height to whole meters and moves the sign into the reference byte. -12.7 becomes 12/1
  // with reference 1, and -0.5 becomes 0/1, still with reference 1.
  Status SetGpsAltitude(double meters) override {
    RETURN_IF_ERROR(WriteFraction(NAMED_FIELD(GPS, GPS_ALTITUDE, "GPS altitude"), std::trunc(std::abs(meters)), 1));
    const uint8_t below_sea_level[] = {meters < 0};
    return Write(NAMED_FIELD(GPS, GPS_ALTITUDE_REF, "GPS altitude ref"), EXIF_FORMAT_BYTE, below_sea_level);
  }
  Status SetGpsProcessingMethod(std::string_view method) override {
    return WriteBytes(GPS_FIELD(PROCESSING_METHOD), EXIF_FORMAT_UNDEFINED, method);
  }
  // Uses UTC where SetDateTime uses local time, so near midnight the two dates can differ. The
  // date is text, the time three fractions over 1: 03:37:03 is 3/1 37/1 3/1.
  Status SetGpsTimestamp(Time time) override {
    const time_t seconds = ToTimeT(time);
    tm utc{};
    if (gmtime_r(&seconds, &utc) == nullptr)
      return InvalidArgumentErrorBuilder() << "GPS time has no date: " << seconds;
    RETURN_IF_ERROR(WriteText({GPS_FIELD(DATE_STAMP)}, FormatDate(utc)));
    const auto whole = [](int value) { return ExifRational{static_cast<ExifLong>(value), 1}; };
    return WriteRationals(NAMED_FIELD(GPS, GPS_TIME_STAMP, "GPS timestamp"),
                          {whole(utc.tm_hour), whole(utc.tm_min), whole(utc.tm_sec)});
  }

  Status GenerateApp1(const uint8_t* thumbnail, uint32_t thumbnail_length) override {
    // Dropped before the checks, so after a failure the getters report null and 0 rather than an
    // earlier block.
    DropApp1();
    if (exif_data_ == nullptr) return FailedPreconditionError("The EXIF writer is not initialized");
    // Lent for this call only: libexif would free the thumbnail with the tree.
    exif_data_->data = const_cast<uint8_t*>(thumbnail);
    // A null thumbnail forces the size to 0 whatever length was passed, so libexif does not read
    // through the null pointer.
    exif_data_->size = thumbnail != nullptr ? thumbnail_length : 0;
    unsigned char* saved = nullptr;
    unsigned int length = 0;
    exif_data_save_data(exif_data_.get(), &saved, &length);
    exif_data_->data = nullptr;
    exif_data_->size = 0;

    Owned<uint8_t, free> buffer(saved);
    // exif_data_save_data returns nothing, so a length still at 0 is the sign of failure.
    if (length == 0) return InternalError("Allocate memory for app1_buffer_ failed");
    // The length includes the leading Exif marker but not the segment's own two length bytes.
    // 65533 still passes, 65534 fails; the local owner then frees the bytes.
    if (length > kMaxApp1Length) {
      return InternalErrorBuilder() << "The size of APP1 segment: " << length << " is too large (>" << kMaxApp1Length
                                    << ")";
    }
    app1_buffer_ = std::move(buffer);
    app1_length_ = length;
    return OkStatus();
  }
  const uint8_t* GetApp1Buffer() const override { return app1_buffer_.get(); }
  uint32_t GetApp1Length() const override { return app1_length_; }

 private:
  void DropApp1() {
    app1_buffer_.reset();
    app1_length_ = 0;
  }

  // Replaces the field's entry with one that holds these encoded values.
  Status Write(const Field& field, ExifFormat format, std::span<const uint8_t> values) {
    if (exif_data_ == nullptr) return FailedPreconditionError("The EXIF writer is not initialized");
    // The entry later frees its data through this memory object, so the data must be allocated
    // from it too. The entry keeps its own reference to it.
    const Owned<ExifMem, exif_mem_unref> memory(exif_mem_new_default());
    const Owned<ExifEntry, exif_entry_unref> entry(memory != nullptr ? exif_entry_new_mem(memory.get()) : nullptr);
    // The extra byte is there because an allocation of zero bytes may return null, and an empty
    // value would then look like a failure. The recorded size leaves it out.
    if (entry != nullptr) entry->data = static_cast<uint8_t*>(exif_mem_alloc(memory.get(), values.size() + 1));
    if (entry == nullptr || entry->data == nullptr) {
      return Annotate(InternalError("Allocate memory for exif entry failed"),
                      fmt::format("Adding {} entry failed", field.name));
    }
    entry->tag = field.tag;
    entry->format = format;
    // Counts values, not bytes: 24 bytes of RATIONAL at 8 each are 3 components. The length has to
    // be a multiple of the format's size.
    entry->components = values.size() / exif_format_get_size(format);
    entry->size = values.size();
    std::ranges::copy(values, entry->data);

    ExifContent* directory = exif_data_->ifd[field.directory];
    // libexif refuses a tag that the directory already has, so the old entry must go first. The
    // new one is complete by now, so a failed allocation above leaves the old value in place.
    if (ExifEntry* old = exif_content_get_entry(directory, field.tag)) exif_content_remove_entry(directory, old);
    // The directory takes its own reference, so the entry survives when the local owner releases
    // its one.
    exif_content_add_entry(directory, entry.get());
    return OkStatus();
  }

  Status WriteBytes(const Field& field, ExifFormat format, std::string_view bytes) {
    return Write(field, format, {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
  }

  Status WriteText(std::initializer_list<Field> fields, std::string_view text) {
    // EXIF text counts its terminating null: chart is stored as 6 bytes, an empty text as 1.
    const std::string terminated = std::string(text) + '\0';
    for (const Field& field : fields) {
      RETURN_IF_ERROR(WriteBytes(field, EXIF_FORMAT_ASCII, terminated));
    }
    return OkStatus();
  }

  Status WriteShort(const Field& field, uint16_t value) {
    uint8_t bytes[sizeof(ExifShort)];
    exif_set_short(bytes, kByteOrder, value);
    return Write(field, EXIF_FORMAT_SHORT, bytes);
  }

  Status WriteLong(const Field& field, uint32_t value) {
    uint8_t bytes[sizeof(ExifLong)];
    exif_set_long(bytes, kByteOrder, value);
    return Write(field, EXIF_FORMAT_LONG, bytes);
  }

  Status WriteRationals(const Field& field, std::initializer_list<ExifRational> values) {
    std::vector<uint8_t> bytes(values.size() * sizeof(ExifRational));
    for (size_t i = 0; i < values.size(); ++i) {
      exif_set_rational(&bytes[i * sizeof(ExifRational)], kByteOrder, values.begin()[i]);
    }
    return Write(field, EXIF_FORMAT_RATIONAL, bytes);
  }

  // The denominator sets the precision: over 10, both 1.7 and 1.74 are stored as 17/10.
  Status WriteFraction(const Field& field, double value, uint32_t denominator) {
    return WriteRationals(field, {{SaturatingRound<ExifLong>(value * denominator), denominator}});
  }

  // The sign sits in the numerator: -2.0 over 10 becomes -20/10. Brightness, exposure bias and
  // shutter speed use this because they can be negative.
  Status WriteSignedFraction(const Field& field, double value, uint32_t denominator) {
    uint8_t bytes[sizeof(ExifSRational)];
    exif_set_srational(bytes, kByteOrder,
                       {SaturatingRound<ExifSLong>(value * denominator), static_cast<ExifSLong>(denominator)});
    return Write(field, EXIF_FORMAT_SRATIONAL, bytes);
  }

  // Degrees, minutes and seconds. Rounded before it is split, so that the seconds never reach 60.
  Status WriteAngle(const Field& field, double degrees) {
    constexpr ExifLong kPerSecond = 1000;
    constexpr ExifLong kPerMinute = 60 * kPerSecond;
    constexpr ExifLong kPerDegree = 60 * kPerMinute;
    // The unit is a thousandth of an arc second, so 360 degrees is 1296000000 and fits 32 bits.
    // 33.8568 degrees is 121884480, which splits into 33, 51 and 24480/1000. 9.99999999 rounds up
    // to 36000000 and gives 10, 0 and 0.
    const auto angle = SaturatingRound<ExifLong>(std::abs(degrees) * kPerDegree);
    return WriteRationals(
        field, {{angle / kPerDegree, 1}, {angle % kPerDegree / kPerMinute, 1}, {angle % kPerMinute, kPerSecond}});
  }

  Owned<ExifData, exif_data_unref> exif_data_;
  Owned<uint8_t, free> app1_buffer_;
  // Changes together with app1_buffer_: 0 when that is null, otherwise its size in bytes.
  uint32_t app1_length_ = 0;
};

#undef GPS_FIELD
#undef FIELD
#undef NAMED_FIELD

}  // namespace

// Hands out a writer only once its tree exists; on an error the writer is destroyed here.
StatusOr<std::unique_ptr<ExifUtils>> ExifUtils::Create() {
  auto writer = std::make_unique<ExifUtilsUsingLibexif>();
  RETURN_IF_ERROR(writer->Initialize());
  return writer;
}

StatusOr<uint32_t> DegreesToExifOrientation(uint32_t degrees) {
  constexpr uint32_t kCodeOfQuarterTurns[] = {1, 6, 3, 8};
  // The bound keeps the index inside the four codes, so 360 is rejected and not taken for 0. 270
  // degrees is 3 quarter turns and gives 8.
  if (degrees % 90 != 0 || degrees >= 360) {
    return InvalidArgumentErrorBuilder() << "Unsupported orientation value: " << degrees;
  }
  return kCodeOfQuarterTurns[degrees / 90];
}

}  // namespace rezaz
