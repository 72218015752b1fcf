/*
 * Runs the stream choice on small graphs and the colour functions on single values. Streams differ
 * mainly in width, since the height is fixed at 100, so the widest is the largest. Ids follow the
 * order of the list, which lets the tests name the expected stream by its index. The colour tests
 * set the global chip revision before they check anything that depends on it.
 */
#include "rezaz/utils/tuning/tuning_utils.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/chip_revision.h"

namespace rezaz {
namespace {

using rezaz_api::ColorSpace;
using rezaz_api::CustomDataSpace;
using rezaz_api::StreamMode;
using rezaz_api::StreamUseCase;
using Profile = rezaz_api::DynamicRangeProfile;
using Standard = ColorSpace::Standard;
using Transfer = ColorSpace::Transfer;
using Range = ColorSpace::Range;
using Yuv = YuvColorSpaceInfo;

constexpr ColorSpace kP3 = {Standard::kDciP3, Transfer::kSrgb, Range::kFull};

// The defaults describe a plain, standard-range YUV stream that a GPU reads, so each test spells
// out only what differs.
StreamInfo Stream(uint32_t width, uint64_t usage = kUsageGpuTexture, DataSpace data_space = {},
                  Profile profile = Profile::kStandard, HalPixelFormat format = HalPixelFormat::YCBCR_420_888) {
  return {.format = format,
          .width = width,
          .height = 100,
          .usage = usage,
          .data_space = data_space,
          .dynamic_range_profile = profile};
}

// The ids are the indices.
GraphConfiguration Configure(std::vector<StreamInfo> streams) {
  GraphConfiguration configuration;
  for (int32_t id = 0; StreamInfo & stream : streams) {
    stream.stream_id = id++;
    EXPECT_OK(configuration.AddStream(CameraId(), stream));
  }
  return configuration;
}

TEST(TuningStreamTest, ChoosesAmongTheStreamsThatAreCodedLikeTheRequest) {
  const StreamInfo hlg = Stream(100, kUsageGpuTexture, {}, Profile::kHlg10);
  // RAW streams are the outputs that are not tunable here.
  const auto raw = [](uint32_t width) { return Stream(width, 0, {}, Profile::kStandard, HalPixelFormat::RAW10); };
  // The requested ids only set the coding to look for. In the first case only stream 0 is
  // requested, yet stream 1 is chosen because it records.
  const struct {
    const char* rule;
    std::vector<StreamInfo> streams;
    GraphConfiguration::StreamIds requested;
    int32_t chosen;  // -1: an error
  } kCases[] = {
      {"recording before size", {Stream(400), Stream(200, kUsageVideoEncoder)}, {0}, 1},
      {"the largest, and the first of equals", {Stream(200), Stream(400), Stream(400), Stream(400)}, {0}, 1},
      {"HDR for HDR", {Stream(400), hlg}, {1}, 1},
      {"the first requested says whether HDR", {Stream(50), hlg}, {0, 1}, 0},
      {"Display P3 for Display P3", {Stream(400), Stream(100, kUsageGpuTexture, kP3)}, {0, 1}, 1},
      {"JPEG_R for JPEG_R, also when nothing says what it is for",
       {Stream(400), Stream(100, 0, CustomDataSpace::kJpegR)},
       {0, 1},
       1},
      {"not both", {hlg, Stream(100, kUsageGpuTexture, kP3)}, {0, 1}, -1},
      {"RAW only when there is nothing else", {raw(400), Stream(100)}, {0}, 1},
      {"the largest RAW", {raw(100), raw(400)}, {0}, 1},
      {"nothing", {}, {}, -1},
  };
  for (const auto& [rule, streams, requested, chosen] : kCases) {
    // An error turns into a default StreamInfo, whose id is the -1 of the table.
    EXPECT_EQ(GetTuningStream(Configure(streams), requested, ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_RECORD, {})
                  .value_or(StreamInfo())
                  .stream_id,
              chosen)
        << rule;
  }
}

TEST(TuningStreamTest, KeepsTheCodingWhenTheIntentFitsNoStream) {
  // Under a preview intent neither the still capture stream nor the video record stream gets a
  // tuning mode, so both are found by their coding alone.
  std::vector<StreamInfo> streams = {Stream(400, 0), Stream(100, 0, CustomDataSpace::kJpegR), Stream(100, 0)};
  streams[1].use_case = StreamUseCase::kStillCapture;
  streams[2].use_case = StreamUseCase::kVideoRecord;
  const auto choose = [&](int32_t requested) {
    return GetTuningStream(Configure(streams), {requested}, ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW, {})->stream_id;
  };
  // Stream 0 is larger and has the default use case, but it is not JPEG_R.
  EXPECT_EQ(choose(1), 1);
  // The roles are now reversed: the larger stream is JPEG_R and the request is plain. The lambda
  // holds the list by reference and sees the change.
  streams[0] = Stream(400, 0, CustomDataSpace::kJpegR);
  EXPECT_EQ(choose(2), 2);
}

TEST(TuningStreamTest, AUseCaseAdmitsNoOtherStream) {
  std::vector<StreamInfo> streams = {Stream(400), Stream(100)};
  streams[1].use_case = StreamUseCase::kVideoCall;
  // Stream 1 wins although stream 0 is both requested and larger.
  EXPECT_EQ(GetTuningStream(Configure(streams), {0}, {}, {}, StreamUseCase::kVideoCall)->stream_id, 1);
  // Two tunable outputs exist, but neither stands in for the missing use case.
  EXPECT_THAT(GetTuningStream(Configure(streams), {0}, {}, {}, StreamUseCase::kVendor0),
              StatusIs(StatusCode::kNotFound));
}

TEST(TuningColorSpaceTest, IsTheStreamsOwnOrTheDefaultOfModeAndChip) {
  const auto config = [](DataSpace data_space) {
    return GetTuningStreamConfig(Stream(100, 0, data_space), StreamMode::kVideoRecording);
  };
  // The mode is video recording, whose default is BT.709, so this shows that the stream's own
  // colour space wins.
  EXPECT_EQ(config(kP3).color_space, kP3);
  // The stream itself has the standard profile, and HLG10 comes from JPEG_R alone.
  EXPECT_EQ(config(CustomDataSpace::kJpegR),
            (TuningStreamConfig{{Standard::kBt2020, Transfer::kHlg, Range::kLimited}, Profile::kHlg10}));
  // A custom data space other than JPEG_R names no colours, so the default applies. Revision 10 is
  // the first new one and 9 the last old one, which pins the boundary.
  kChipRevision = ChipRevision{10};
  EXPECT_EQ(config(CustomDataSpace::kUnknown).color_space,
            (ColorSpace{Standard::kBt709, Transfer::kSrgb, Range::kLimited}));
  kChipRevision = ChipRevision{9};
  EXPECT_EQ(config(CustomDataSpace::kUnknown).color_space,
            (ColorSpace{Standard::kBt709, Transfer::kSmpte170M, Range::kFull}));
}

TEST(TuningColorSpaceTest, BecomesAYuvEncoding) {
  // The revision is global and keeps the value of the previous test, so it is set again. This one
  // is older than revision 10, hence gamma 2.2 for the preview below.
  kChipRevision = ChipRevision::kRuzProA0;
  // In the first case only the primaries come from Display P3, and the rest is the preview's
  // default. The second has no mode and keeps its own transfer and limited range, while the third
  // is taken for a still and becomes sRGB. The last two leave out the encoding and so expect an
  // error, one for its standard and one for its transfer.
  const struct {
    ColorSpace given;
    std::optional<StreamMode> mode;
    std::optional<Yuv> encoding;
  } kCases[] = {
      {kP3, StreamMode::kVideoPreview,
       Yuv{Yuv::Primaries::kDisplayP3, Yuv::TransferFunction::kGamma2_2, Yuv::RgbToYuv::kBt709, true}},
      {{Standard::kBt601_525Unadjusted, Transfer::kSmpte170M, Range::kLimited},
       {},
       Yuv{.transfer_function = Yuv::TransferFunction::kBt709}},
      {{Standard::kBt601_625, Transfer::kSmpte170M, Range::kFull},
       {},
       Yuv{.transfer_function = Yuv::TransferFunction::kSrgb, .is_full_range = true}},
      {{Standard::kFilm, Transfer::kSrgb, Range::kFull}},
      {{Standard::kBt2020, Transfer::kSt2084, Range::kFull}},
  };
  for (const auto& [given, mode, encoding] : kCases) {
    const StatusOr<Yuv> result = ToYuvColorSpace(given, Profile::kStandard, mode);
    // Errors become nullopt, so one comparison covers both outcomes.
    EXPECT_EQ(result.ok() ? std::optional(*result) : std::nullopt, encoding) << ColorSpace::ToString(given.standard);
  }
}

}  // namespace
}  // namespace rezaz
