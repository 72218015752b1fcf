/*
 * Runs the stream checks against a small hand-built camera and compares their verdicts with
 * expected ones. Each row of the first test is judged twice, as a combination promised to
 * applications and as a list that a pipeline would accept, because the answers differ for
 * restricted, maximum resolution and badly numbered streams. The helpers change copies of a
 * stream, so a row fits into one expression. The other tests cover high-speed sessions and logical
 * front cameras.
 */
#include "rezaz_hwl/streams/stream_validation.h"

#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz_hwl/test_support/framework_records.h"

namespace rezaz {
namespace {

using zch::Stream;

// Works on a copy and sets flag and id together, so a row can move a stream to a physical camera.
Stream Of(Stream stream, uint32_t physical_camera_id) {
  stream.is_physical_camera_stream = true;
  stream.physical_camera_id = physical_camera_id;
  return stream;
}

// The id is fixed at 9, clear of the 0 to 2 used in the table, so a raw stream can join others
// without repeating an id.
Stream Raw10(uint32_t width, uint32_t height, zch::StreamType type = zch::StreamType::kOutput) {
  return {.id = 9, .stream_type = type, .width = width, .height = height, .format = PixelFormat::RAW10};
}

template <typename Field, typename Value>
Stream With(Stream stream, Field Stream::* field, Value value) {
  stream.*field = value;
  return stream;
}

TEST(StreamValidationTest, JudgesStreamsByWhatTheCameraPublishes) {
  LogCapture quiet;
  CameraMetadataImplementation own;
  DescribeSmallCamera(own);
  // Width and height alternate, which makes two sizes, 8 x 6 and 16 x 12. The table asks for the
  // second, so a lookup that stops after the first pair would fail.
  Put<int32_t>(own, rezaz_vendor_tags::kRaw10Sizes1, {8, 6, 16, 12});
  // YUV at 32 x 24 is published only under this tag, which makes the restricted row configurable
  // but not promised.
  Put<int32_t>(own, rezaz_vendor_tags::kReprocessingConfigurations, {35, 32, 24, 0});
  // At 128 x 96 a stream is configurable only when it is marked for maximum resolution, while the
  // combination check takes it either way.
  Put<int32_t>(own, ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS_MAXIMUM_RESOLUTION, {35, 128, 96, 0});
  Put<int64_t>(own, ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES, {1});
  // Physical camera 2 shares the characteristics of camera 0. Camera 3 is not listed, so both
  // checks refuse its stream.
  const CameraDescription camera = {0, &own, {{2, &own}}};

  const struct {
    const char* name;
    std::vector<Stream> streams;
    bool promised;
    bool configurable;
  } kCases[] = {
      {"as many as allowed", {YuvStream(0), YuvStream(1), JpegStream(2), Raw10(8, 6)}, true, true},
      {"one too many", {YuvStream(0), YuvStream(1), YuvStream(2)}, false, true},
      {"each camera counts alone", {YuvStream(0), YuvStream(1), Of(YuvStream(2), 2)}, true, true},
      {"foreign physical camera", {Of(YuvStream(0), 3)}, false, false},
      {"no pixels", {YuvStream(0, 0, 0)}, false, false},
      {"impossible size", {YuvStream(0, UINT32_MAX, 48)}, false, false},
      {"unknown format", {With(YuvStream(0), &Stream::format, PixelFormat{99})}, false, false},
      {"second vendor raw size", {Raw10(16, 12)}, true, true},
      {"vendor raw size as input", {Raw10(16, 12, zch::StreamType::kInput)}, false, false},
      {"input beyond the limit", {Raw10(64, 48, zch::StreamType::kInput)}, false, true},
      {"restricted", {YuvStream(0, 32, 24)}, false, true},
      {"maximum resolution",
       {With(YuvStream(0, 128, 96), &Stream::intended_for_max_resolution_mode, true)},
       true,
       true},
      {"maximum resolution unasked", {YuvStream(0, 128, 96)}, true, false},
      {"offered use case", {With(YuvStream(0), &Stream::use_case, 1)}, true, true},
      {"other use case", {With(YuvStream(0), &Stream::use_case, 2)}, false, false},
      {"negative id", {YuvStream(-1)}, true, false},
      {"repeated id", {YuvStream(1), JpegStream(1)}, true, false},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(ValidateStreamCombination({.streams = c.streams}, camera, true), c.promised) << c.name;
    EXPECT_EQ(ValidateStreams(c.streams, camera), c.configurable) << c.name;
  }
}

TEST(StreamValidationTest, HighSpeedNeedsTheCapabilityAndASizeOfItsOwn) {
  constexpr auto kHighSpeed = zch::StreamConfigurationMode::kConstrainedHighSpeed;
  CameraMetadataImplementation own;
  DescribeSmallCamera(own);
  const zch::StreamConfiguration config = {{YuvStream(0)}, kHighSpeed};
  EXPECT_FALSE(ValidateStreamConfigurationMode(kHighSpeed, own));
  EXPECT_FALSE(ValidateStreamCombination(config, {0, &own}, false));

  Put<uint8_t>(own, ANDROID_REQUEST_AVAILABLE_CAPABILITIES, {0, 9});
  // Each record has five values. The 64 x 48 stream matches the second record, so the lookup has
  // to go past the first.
  Put<int32_t>(own, ANDROID_CONTROL_AVAILABLE_HIGH_SPEED_VIDEO_CONFIGURATIONS, {8, 6, 30, 120, 4, 64, 48, 30, 120, 4});
  EXPECT_TRUE(ValidateStreamConfigurationMode(kHighSpeed, own));
  EXPECT_TRUE(ValidateStreamCombination(config, {0, &own}, false));
}

TEST(StreamValidationTest, ALogicalFrontCameraStreamsFromOneSourceUnlessThePhoneFolds) {
  // Both physical cameras get the same position, and the device state stays 0.
  const auto passes = [](std::vector<Stream> streams, CameraPosition position) {
    return ValidateLogicalFrontCamera(streams, {2, 3}, [&](uint32_t) { return position; }, 0);
  };
  EXPECT_TRUE(passes({Of(YuvStream(0), 2), Of(YuvStream(1), 2)}, CameraPosition::kFront));
  EXPECT_FALSE(passes({Of(YuvStream(0), 2), Of(YuvStream(1), 3)}, CameraPosition::kFront));
  EXPECT_FALSE(passes({Of(YuvStream(0), 2), YuvStream(1)}, CameraPosition::kFront));
  EXPECT_TRUE(passes({Of(YuvStream(0), 2), YuvStream(1)}, CameraPosition::kFrontOuter));
}

}  // namespace
}  // namespace rezaz
