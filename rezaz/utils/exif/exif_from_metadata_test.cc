// What is written is read back by exiftool, from a real JPEG.
#include "rezaz/utils/exif/exif_from_metadata.h"

#include <cstdio>
#include <cstdlib>
#include <map>

#include "platform/android/properties.h"
#include "rezaz/api/algo/proto/exif_maker_note.pb.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using ::testing::Contains;
using ::testing::HasSubstr;
using ::testing::Key;
using ::testing::Not;
using Tags = std::map<std::string, std::string>;

// Runs a shell command and returns what it prints. The exit status is dropped, so a failing tool
// shows only by its missing output.
std::string OutputOf(const std::string& command) {
  const std::unique_ptr<FILE, decltype(&pclose)> pipe(popen(command.c_str(), "r"), pclose);
  std::string output;
  // An int, because a char could not tell EOF from a byte 0xFF, which JPEG data is full of.
  for (int c; (c = fgetc(pipe.get())) != EOF;) output += static_cast<char>(c);
  return output;
}

class ExifTest : public testing::Test {
 protected:
  ExifTest() {
    // POSIX counts zones westward, so -5:30 lies east of Greenwich and local time is UTC plus
    // 5:30. A half-hour zone also shows whether the minutes of the offset are written.
    setenv("TZ", "<+0530>-5:30", /*overwrite=*/1);
    tzset();
  }

  Status Fill(bool flash_available = true) {
    // This is 03:37:03.005 UTC on 5 January 2024, thus 09:07:03 in the zone set above. The size of
    // 8 by 8 is that of jpeg_.
    const Time time = FromUnixMicros(1'704'425'823'005'000);
    return SetExifFromMetadata(exif_.get(), request_, &secondary_, result_, time, 8, 8, true, flash_available);
  }

  // Puts the block into a real picture, lets exiftool read the file and compares only the tags
  // named in `expected`. What was read stays in tags_ for further checks.
  void ExpectTags(const Tags& expected) {
    // The picture serves as its own thumbnail, so the thumbnail length must equal the size of
    // jpeg_.
    ASSERT_OK(exif_->GenerateApp1(reinterpret_cast<const uint8_t*>(jpeg_.data()), jpeg_.size()));
    // The length field of a JPEG segment counts its own two bytes, but not the marker.
    const uint32_t length = exif_->GetApp1Length() + 2;
    const std::string app1(reinterpret_cast<const char*>(exif_->GetApp1Buffer()), exif_->GetApp1Length());
    const std::string path = testing::TempDir() + "picture.jpg";
    // The segment goes right behind the two-byte start marker of the picture. JPEG stores the
    // length with the high byte first.
    ASSERT_OK(WriteFileAtomically(path, StrCat(jpeg_.substr(0, 2), "\xFF\xE1", static_cast<char>(length >> 8),
                                               static_cast<char>(length), app1, jpeg_.substr(2))));

    // With -args each line reads "-Tag=value", hence the dash skipped below; -n prints raw codes
    // such as 8 instead of words, and -a keeps duplicate tags visible.
    const std::string output = OutputOf("exiftool -a -n -args -validate -error -exif:all '" + path + "'");
    for (const std::string_view line : StrSplit(output, '\n')) {
      if (const size_t equals = line.find('='); equals != line.npos) {
        tags_[std::string(line.substr(1, equals - 1))] = line.substr(equals + 1);
      }
    }
    EXPECT_THAT(tags_["Validate"], testing::StartsWith("0 ")) << "the number of errors comes first";
    EXPECT_EQ(tags_["ThumbnailLength"], StrCat(jpeg_.size()));
    for (const auto& [name, value] : expected) EXPECT_EQ(tags_[name], value) << name;
  }

  // A black picture of 8 * 8 pixels with 3 bytes each, hence the 192 zeros. The test needs cjpeg
  // and exiftool on the path.
  const std::string jpeg_ = OutputOf("(printf 'P6 8 8 255 '; head -c 192 /dev/zero) | cjpeg");
  const std::unique_ptr<ExifUtils> exif_ = *ExifUtils::Create();
  CameraMetadataImplementation request_, result_, secondary_;
  Tags tags_;
};

TEST_F(ExifTest, ACaptureIsReadBack) {
  UpdateMetadataOrDie(ANDROID_JPEG_GPS_COORDINATES, std::array{-33.8568, 151.2153, -12.7}, &request_);
  UpdateMetadataOrDie(ANDROID_JPEG_GPS_PROCESSING_METHOD, "NETWORK FIX", &request_);
  UpdateMetadataOrDie(ANDROID_JPEG_GPS_TIMESTAMP, int64_t{1'704'425'820}, &request_);
  UpdateMetadataOrDie(ANDROID_JPEG_ORIENTATION, 270, &request_);
  // The aperture stands in the request alone, so the last fallback must find it. The focal length
  // stands there too, but the 4.38 of the secondary result goes before the 9.0.
  UpdateMetadataOrDie(ANDROID_LENS_APERTURE, 1.7f, &request_);
  UpdateMetadataOrDie(ANDROID_LENS_FOCAL_LENGTH, 9.0f, &request_);
  UpdateMetadataOrDie(ANDROID_LENS_FOCAL_LENGTH, 4.38f, &secondary_);
  // Loses to the 400 of the primary result, which with a boost of 150 percent gives ISO 600.
  UpdateMetadataOrDie(ANDROID_SENSOR_SENSITIVITY, 50, &secondary_);
  UpdateMetadataOrDie(ANDROID_SENSOR_SENSITIVITY, 400, &result_);
  UpdateMetadataOrDie(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, 150, &result_);
  // Fits 32 bits in nanoseconds, so all nine decimals must come back.
  UpdateMetadataOrDie(ANDROID_SENSOR_EXPOSURE_TIME, int64_t{33'333'333}, &result_);
  UpdateMetadataOrDie(ANDROID_FLASH_STATE, uint8_t{ANDROID_FLASH_STATE_PARTIAL}, &result_);
  UpdateMetadataOrDie(ANDROID_CONTROL_AWB_MODE, uint8_t{ANDROID_CONTROL_AWB_MODE_OFF}, &result_);
  ASSERT_OK(Fill());
  // The sign of a coordinate goes into its reference tag: -33.8568 becomes 33.8568 with S, and an
  // altitude of -12.7 becomes 12 with 1, for below sea level. The GPS time is in UTC and so
  // differs from the local DateTimeOriginal.
  ExpectTags({{"DateTimeOriginal", "2024:01:05 09:07:03"},
              {"OffsetTimeOriginal", "+05:30"},
              {"SubSecTimeOriginal", "005000"},
              {"GPSLatitude", "33.8568"},
              {"GPSLatitudeRef", "S"},
              {"GPSLongitude", "151.2153"},
              {"GPSLongitudeRef", "E"},
              {"GPSAltitude", "12"},
              {"GPSAltitudeRef", "1"},
              {"GPSDateStamp", "2024:01:05"},
              {"GPSTimeStamp", "03:37:00"},
              {"GPSProcessingMethod", "NETWORK FIX"},
              {"Orientation", "8"},
              {"FNumber", "1.7"},
              {"FocalLength", "4.38"},
              {"ISO", "600"},
              {"ExposureTime", "0.033333333"},
              {"Flash", "1"},
              {"WhiteBalance", "1"},
              {"Make", "CAM_YY"},
              {"ExifImageWidth", "8"},
              {"ExifVersion", "0220"}});
}

TEST_F(ExifTest, ExtremeValuesStayTruthful) {
  const platform::ScopedProperty reveal("persist.vendor.camera.exif_reveal_make_model", "true");
  {
    // An empty property counts as missing. The inner scope ends this setting before the real name
    // is set below.
    const platform::ScopedProperty unset("ro.product.product.manufacturer", "");
    EXPECT_THAT(Fill(), StatusIs(StatusCode::kNotFound, HasSubstr("Failed to get make")));
  }
  const platform::ScopedProperty make("ro.product.product.manufacturer", "Vorivu");
  const platform::ScopedProperty model("ro.product.product.model", "Vistel Pro");
  // Too long for nanoseconds in 32 bits, so it takes the coarser denominator; the sensitivity
  // below exceeds 16 bits and is cut to 65535.
  UpdateMetadataOrDie(ANDROID_SENSOR_EXPOSURE_TIME, int64_t{16'000'000'000}, &result_);
  UpdateMetadataOrDie(ANDROID_SENSOR_SENSITIVITY, 70'000, &result_);
  ASSERT_OK(Fill(/*flash_available=*/false));
  // Called directly, because SetExifFromMetadata does not write this tag. A negative value shows
  // that the fraction is signed.
  ASSERT_OK(exif_->SetExposureBias(-1.5, 10));
  ExpectTags({{"ExposureTime", "16"},
              {"ISO", "65535"},
              {"Flash", "32"},
              {"Model", "Vistel Pro"},
              {"ExposureCompensation", "-1.5"}});
  EXPECT_THAT(tags_, Not(Contains(Key("GPSLatitude"))));
}

TEST_F(ExifTest, AnAngleNeverGetsSixtySeconds) {
  // This is 10 degrees, 59 minutes and 59.999964 seconds. Rounded to thousandths the seconds would
  // be 60, so they must carry over to 11 degrees, 0 minutes, 0 seconds.
  ASSERT_OK(exif_->SetGpsLatitude(10.99999999));
  ASSERT_OK(exif_->GenerateApp1(nullptr, 0));
  // Numerators and denominators of degrees, minutes and seconds: 11/1, 0/1 and 0/1000. They are
  // searched for in the machine's own byte order.
  const uint32_t rationals[] = {11, 1, 0, 1, 0, 1000};
  EXPECT_NE(memmem(exif_->GetApp1Buffer(), exif_->GetApp1Length(), rationals, sizeof(rationals)), nullptr);
}

// The faults pile up in request_, and each new one sits earlier in the order of filling than the
// last: orientation, then GPS time, then coordinates. So each message shows which check came
// first.
TEST_F(ExifTest, RefusesSettingsThatMakeNoSense) {
  UpdateMetadataOrDie(ANDROID_JPEG_ORIENTATION, 45, &request_);
  EXPECT_THAT(Fill(), StatusIs(StatusCode::kInvalidArgument, "Unsupported orientation value: 45"));
  UpdateMetadataOrDie(ANDROID_JPEG_GPS_TIMESTAMP, INT64_MAX, &request_);
  EXPECT_THAT(Fill(), StatusIs(StatusCode::kInvalidArgument, HasSubstr("GPS time")));
  UpdateMetadataOrDie(ANDROID_JPEG_GPS_COORDINATES, std::array{1.0, 2.0}, &request_);
  EXPECT_THAT(Fill(), StatusIs(StatusCode::kNotFound, HasSubstr("has only: 2 entries")));
}

TEST_F(ExifTest, TheBlockMustFitASegment) {
  const std::vector<uint8_t> thumbnail(65533);
  ASSERT_OK(exif_->GenerateApp1(thumbnail.data(), 1));
  // A segment length of 65535 less its own two bytes leaves 65533 for the block. The size with a
  // one-byte thumbnail, less that byte, is the overhead, and the rest is the largest thumbnail
  // that fits.
  const uint32_t room = 65533 - (exif_->GetApp1Length() - 1);
  EXPECT_OK(exif_->GenerateApp1(thumbnail.data(), room));
  EXPECT_THAT(exif_->GenerateApp1(thumbnail.data(), room + 1), StatusIs(StatusCode::kInternal, HasSubstr("65534")));
  // After a failure not even the block generated just before may be left.
  EXPECT_EQ(exif_->GetApp1Buffer(), nullptr);
  EXPECT_EQ(exif_->GetApp1Length(), 0);
}

TEST_F(ExifTest, TheMakerNoteNamesTheCameras) {
  EXPECT_EQ(BuildExifMakerNote(request_, result_), "");
  // Only a lead camera is set, so the follower must read -1. The ids come from the request and the
  // zoom state from the result.
  UpdateMetadataOrDie(rezaz_vendor_tags::kMulticamState, MulticamState{.lead_camera_id = 2}.bytes(), &request_);
  UpdateMetadataOrDie(rezaz_vendor_tags::kMulticamDebugValue, 5, &result_);
  rezaz_api::ExifMakerNote note;
  ASSERT_TRUE(note.ParseFromString(BuildExifMakerNote(request_, result_)));
  EXPECT_EQ(note.multi_camera_debug_data().ShortDebugString(),
            "current_camera_id: 2 follower_camera_id: -1 zoom_state: 5");
}

}  // namespace
}  // namespace rezaz
