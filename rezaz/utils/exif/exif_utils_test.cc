// Each field is read back under the numbers of the EXIF standard, for which libexif is not asked.
#include "rezaz/utils/exif/exif_utils.h"

#include <cstdlib>
#include <cstring>
#include <ctime>
#include <map>

#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

// A value's type and content, such as "SHORT 5", under its directory and tag.
enum Directory { kMain, kExif, kGps };
using Fields = std::map<std::pair<Directory, int>, std::string>;

// Little-endian, as the writer promises and every computer is that runs this.
class ExifReader {
 public:
  // Reads the writer's buffer in place, so that buffer has to outlive the reader. Byte 4 of the
  // TIFF header holds the offset of the main directory, from which the others are reached.
  explicit ExifReader(const ExifUtils& exif)
      : app1_(reinterpret_cast<const char*>(exif.GetApp1Buffer()), exif.GetApp1Length()) {
    EXPECT_EQ(app1_.substr(0, 10), std::string_view("Exif\0\0II*\0", 10));
    // Offsets in the block count from the byte-order mark II, not from the Exif marker 6 bytes
    // before it.
    tiff_ = app1_.substr(6);
    ReadDirectory(kMain, Read<uint32_t>(4));
  }

  const Fields& fields() const { return fields_; }

 private:
  // Copies the bytes because a value at this offset need not be aligned for T. An offset past the
  // end stops the test at the CHECK.
  template <typename T>
  T Read(size_t offset) const {
    T value;
    CHECK_LE(offset + sizeof(value), tiff_.size());
    std::memcpy(&value, tiff_.data() + offset, sizeof(value));
    return value;
  }

  // A directory is a 2-byte count followed by 12-byte entries: tag at 0, type at 2, count at 4,
  // value or offset at 8. With the directory at 8, its second entry starts at 22.
  void ReadDirectory(Directory directory, size_t offset) {
    const int count = Read<uint16_t>(offset);
    for (int i = 0; i < count; ++i) {
      const size_t entry = offset + 2 + 12 * i;
      const int tag = Read<uint16_t>(entry);
      // The two pointer tags lead to subdirectories and are not recorded themselves, so the
      // expected map has no entry for them.
      if (tag == 0x8769) {
        ReadDirectory(kExif, Read<uint32_t>(entry + 8));
      } else if (tag == 0x8825) {
        ReadDirectory(kGps, Read<uint32_t>(entry + 8));
      } else {
        fields_[{directory, tag}] = ReadValue(Read<uint16_t>(entry + 2), Read<uint32_t>(entry + 4), entry + 8);
      }
    }
  }

  std::string ReadValue(int type, size_t count, size_t offset) const {
    // Up to 4 bytes sit in the entry itself, longer values at the offset it holds: 0220 is inline,
    // chart with its null is not.
    const auto text = [&](const char* name) {
      return StrCat(name, " ", tiff_.substr(count > 4 ? Read<uint32_t>(offset) : offset, count));
    };
    // A fraction takes 8 bytes and so is never inline. The second argument only picks signed or
    // unsigned parts; its value is unused.
    const auto fractions = [&]<typename T>(const char* name, T) {
      std::string value = name;
      for (size_t at = Read<uint32_t>(offset), end = at + 8 * count; at < end; at += 8) {
        StrAppend(&value, " ", Read<T>(at), "/", Read<T>(at + 4));
      }
      return value;
    };
    switch (type) {
      case 1: return text("BYTE");
      case 2: return text("ASCII");
      case 3: return StrCat("SHORT ", Read<uint16_t>(offset));
      case 4: return StrCat("LONG ", Read<uint32_t>(offset));
      case 5: return fractions("RATIONAL", uint32_t{});
      case 7: return text("UNDEFINED");
      case 10: return fractions("SRATIONAL", int32_t{});
      default: return StrCat("type ", type);
    }
  }

  const std::string_view app1_;
  std::string_view tiff_;
  Fields fields_;
};

// The null needs an explicit length of 1; as a plain literal it would add nothing.
std::string Ascii(std::string_view text) { return StrCat("ASCII ", text, std::string_view("\0", 1)); }

// Compares whole maps at the end, so a missing, extra or misplaced entry fails the test as well as
// a wrong value.
TEST(ExifUtilsTest, EveryFieldHasItsStandardNumberAndType) {
  // POSIX counts offsets west of UTC as positive, so 3:30 means UTC-3:30. A negative offset with a
  // half hour exercises both the sign and the minutes in SetDateTime.
  setenv("TZ", "<-0330>3:30", /*overwrite=*/1);
  tzset();
  const std::unique_ptr<ExifUtils> exif = *ExifUtils::Create();
  Fields expected = {{{kExif, 0x9000}, "UNDEFINED 0220"}};

  const struct {
    Status (ExifUtils::*set)(uint16_t);
    Directory directory;
    int tag;
  } codes[] = {
      {&ExifUtils::SetCompression, kMain, 0x0103},    {&ExifUtils::SetYCbCrPositioning, kMain, 0x0213},
      {&ExifUtils::SetResolutionUnit, kExif, 0x0128}, {&ExifUtils::SetExposureProgram, kExif, 0x8822},
      {&ExifUtils::SetIsoSpeedRating, kExif, 0x8827}, {&ExifUtils::SetMeteringMode, kExif, 0x9207},
      {&ExifUtils::SetLightSource, kExif, 0x9208},    {&ExifUtils::SetFlash, kExif, 0x9209},
      {&ExifUtils::SetColorSpace, kExif, 0xA001},     {&ExifUtils::SetExposureMode, kExif, 0xA402},
      {&ExifUtils::SetWhiteBalance, kExif, 0xA403},   {&ExifUtils::SetSceneCaptureType, kExif, 0xA406},
      {&ExifUtils::SetGainControl, kExif, 0xA407},    {&ExifUtils::SetContrast, kExif, 0xA408},
      {&ExifUtils::SetSaturation, kExif, 0xA409},     {&ExifUtils::SetSharpness, kExif, 0xA40A},
  };
  // The setters get 1 to 16 in table order, so two of them with swapped tags would show up.
  for (uint16_t code = 0; const auto& [set, directory, tag] : codes) {
    EXPECT_OK((*exif.*set)(9));  // replaced by the next
    EXPECT_OK((*exif.*set)(++code));
    expected[{directory, tag}] = StrCat("SHORT ", code);
  }

  const struct {
    Status (ExifUtils::*set)(double, uint32_t);
    int tag;
    bool has_sign = false;
  } fractions[] = {
      {&ExifUtils::SetXResolution, 0x011A},        {&ExifUtils::SetYResolution, 0x011B},
      {&ExifUtils::SetExposureTime, 0x829A},       {&ExifUtils::SetFNumber, 0x829D},
      {&ExifUtils::SetShutterSpeed, 0x9201, true}, {&ExifUtils::SetAperture, 0x9202},
      {&ExifUtils::SetBrightness, 0x9203, true},   {&ExifUtils::SetExposureBias, 0x9204, true},
      {&ExifUtils::SetMaxAperture, 0x9205},        {&ExifUtils::SetSubjectDistance, 0x9206},
      {&ExifUtils::SetFocalLength, 0x920A},        {&ExifUtils::SetDigitalZoomRatio, 0xA404},
  };
  // Each field gets its own value, from 16 tenths up: the first expects 16/10, and the shutter
  // speed, fifth in the table, gets -2.0 and expects -20/10.
  for (int tenths = 15; const auto& [set, tag, has_sign] : fractions) {
    ++tenths;
    EXPECT_OK((*exif.*set)((has_sign ? -tenths : tenths) / 10., 10));
    expected[{kExif, tag}] = has_sign ? StrCat("SRATIONAL -", tenths, "/10") : StrCat("RATIONAL ", tenths, "/10");
  }

  const struct {
    Status (ExifUtils::*set)(std::string_view);
    Directory directory;
    int tag;
    std::string value;
  } texts[] = {
      {&ExifUtils::SetDescription, kMain, 0x010E, Ascii("chart")},
      {&ExifUtils::SetMake, kMain, 0x010F, Ascii("chart")},
      {&ExifUtils::SetModel, kMain, 0x0110, Ascii("chart")},
      {&ExifUtils::SetComponentsConfiguration, kExif, 0x9101, "UNDEFINED chart"},
      {&ExifUtils::SetMakerNote, kExif, 0x927C, "BYTE chart"},
      {&ExifUtils::SetGpsProcessingMethod, kGps, 0x001B, "UNDEFINED chart"},
  };
  for (const auto& [set, directory, tag, value] : texts) {
    EXPECT_OK((*exif.*set)("chart"));
    expected[{directory, tag}] = value;
  }

  EXPECT_OK(exif->SetImageWidth(4000));
  EXPECT_OK(exif->SetImageHeight(3000));
  EXPECT_OK(exif->SetOrientation(90));
  // This instant is 03:37:03 UTC, hence 00:07:03 in the zone set above, while the GPS timestamp
  // keeps 3, 37 and 3.
  EXPECT_OK(exif->SetDateTime(FromUnixSeconds(1'704'425'823)));
  EXPECT_OK(exif->SetSubsecTime(FromUnixMicros(1'704'425'823'012'345)));
  EXPECT_OK(exif->SetGpsLatitude(-33.8568));
  EXPECT_OK(exif->SetGpsLongitude(151.2153));
  EXPECT_OK(exif->SetGpsAltitude(-12.7));
  EXPECT_OK(exif->SetGpsTimestamp(FromUnixSeconds(1'704'425'823)));
  expected.insert({
      {{kMain, 0x0100}, "SHORT 4000"},
      {{kExif, 0xA002}, "LONG 4000"},
      {{kMain, 0x0101}, "SHORT 3000"},
      {{kExif, 0xA003}, "LONG 3000"},
      {{kMain, 0x0112}, "SHORT 6"},
      {{kGps, 0x0001}, Ascii("S")},
      {{kGps, 0x0002}, "RATIONAL 33/1 51/1 24480/1000"},
      {{kGps, 0x0003}, Ascii("E")},
      {{kGps, 0x0004}, "RATIONAL 151/1 12/1 55080/1000"},
      {{kGps, 0x0005}, "BYTE \x01"},
      {{kGps, 0x0006}, "RATIONAL 12/1"},
      {{kGps, 0x0007}, "RATIONAL 3/1 37/1 3/1"},
      {{kGps, 0x001D}, Ascii("2024:01:05")},
  });
  for (const auto& [directory, tag] : {std::pair(kMain, 0x0132), {kExif, 0x9003}, {kExif, 0x9004}}) {
    expected[{directory, tag}] = Ascii("2024:01:05 00:07:03");
  }
  for (const int tag : {0x9010, 0x9011, 0x9012}) expected[{kExif, tag}] = Ascii("-03:30");
  for (const int tag : {0x9290, 0x9291, 0x9292}) expected[{kExif, tag}] = Ascii("012345");

  ASSERT_OK(exif->GenerateApp1(nullptr, 0));
  // The reader is a temporary, so the map that fields refers to lasts only to the end of this
  // statement.
  EXPECT_EQ(ExifReader(*exif).fields(), expected);
}

}  // namespace
}  // namespace rezaz
