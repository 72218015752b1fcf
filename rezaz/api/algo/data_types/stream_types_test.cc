/*
 * Checks how requests map to stream modes, how usage bits count for preview and video, and how
 * out-of-range enumerators print. The mode test runs a table through GetStreamMode with freshly
 * built settings per row; the other two call the small functions directly.
 */
#include "rezaz/api/algo/data_types/stream_types.h"

#include <gtest/gtest.h>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"

namespace rezaz {
namespace {

using rezaz_api::StreamMode;
using rezaz_api::StreamUseCase;

TEST(StreamTypesTest, ModeOfARequest) {
  using enum HalPixelFormat;
  using enum StreamMode;
  constexpr uint8_t kPreview = ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW;
  constexpr uint8_t kStill = ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE;
  constexpr uint8_t kRecord = ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_RECORD;
  constexpr uint8_t kVideoAf = ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO;
  // Each row gives the expected mode first, then the inputs. Rows are chosen around the
  // priorities: the first has BLOB and a record intent yet expects kProtected, and the two YUV
  // rows with a still intent differ only in usage.
  const struct {
    StreamMode expected;
    absl::flat_hash_set<HalPixelFormat> formats;
    uint64_t usage;
    std::optional<uint8_t> intent;
    // Off by default, so that a row without an intent counts as recording only if it asks for
    // video autofocus.
    uint8_t af_mode = ANDROID_CONTROL_AF_MODE_OFF;
    StreamUseCase use_case = StreamUseCase::kDefault;
  } kCases[] = {
      {kProtected, {BLOB}, kUsageProtected, kRecord},
      {kVideoLiveshot, {BLOB}, kUsageVideoEncoder, kRecord},
      {kVideoRecording, {YCBCR_420_888}, kUsageVideoEncoder, kRecord},
      {kVideoRecording, {YCBCR_420_888}, 0, std::nullopt, kVideoAf, StreamUseCase::kVideoCall},
      {kVideoPreview, {YCBCR_420_888}, kUsageDisplay, std::nullopt, kVideoAf},
      {kStillPreview, {YCBCR_420_888}, kUsageDisplay, kPreview, kVideoAf},
      {kStillSnapshot, {BLOB}, 0, std::nullopt},
      {kStillSnapshot, {YCBCR_420_888}, 0, kStill},
      {kStillPreview, {YCBCR_420_888}, kUsageGpuTexture, kStill},
      {kStillPreview, {BLOB}, 0, kPreview},
      {kRawish, {RAW10, RAW16}, 0, kStill},
      {kStillPreview, {}, 0, kPreview},
  };
  for (const auto& c : kCases) {
    CameraMetadataImplementation settings;
    settings.InsertOrUpdate(ANDROID_CONTROL_AF_MODE, CameraMetadata::Entry<uint8_t>(1, &c.af_mode), TYPE_BYTE);
    // Left out, not written as 0, when the row has no intent, so that the fallbacks on autofocus
    // mode and on BLOB get exercised.
    if (c.intent) {
      settings.InsertOrUpdate(ANDROID_CONTROL_CAPTURE_INTENT, CameraMetadata::Entry<uint8_t>(1, &*c.intent), TYPE_BYTE);
    }
    // The row's offset in the table is printed on failure, counted from 0.
    EXPECT_EQ(GetStreamMode({c.use_case}, c.formats, c.usage, settings), c.expected) << "case " << &c - kCases;
  }
}

// Encoder usage makes a default stream video and stops it being preview, while a video call stays
// neither whatever its usage.
TEST(StreamTypesTest, UsageDecidesForTheDefaultUseCaseOnly) {
  EXPECT_TRUE(IsPreviewUseCase(StreamUseCase::kDefault, kUsageDisplay));
  EXPECT_FALSE(IsPreviewUseCase(StreamUseCase::kDefault, kUsageDisplay | kUsageVideoEncoder));
  EXPECT_TRUE(IsVideoUseCase(StreamUseCase::kDefault, kUsageVideoEncoder));
  EXPECT_FALSE(IsVideoUseCase(StreamUseCase::kVideoCall, kUsageVideoEncoder));
  EXPECT_FALSE(IsPreviewUseCase(StreamUseCase::kVideoCall, kUsageDisplay));
}

// 10 is past the end of both enumerations, but the use case prints the number and the mode is
// clamped to its last name.
TEST(StreamTypesTest, ValuesOutsideTheirEnumerationHaveAText) {
  EXPECT_EQ(ToString(StreamUseCase::kVendor2), "kVendor2");
  EXPECT_EQ(ToString(static_cast<StreamUseCase>(10)), "10");
  EXPECT_EQ(ToString(static_cast<StreamMode>(10)), "kRawish");
}

}  // namespace
}  // namespace rezaz
