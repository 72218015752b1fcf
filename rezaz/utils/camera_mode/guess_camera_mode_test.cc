#include "rezaz/utils/camera_mode/guess_camera_mode.h"

#include <gtest/gtest.h>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using namespace rezaz_vendor_tags;
using rezaz_api::StreamUseCase;
using ByteTags = std::vector<std::pair<uint32_t, uint8_t>>;

std::unique_ptr<CameraMetadata> Params(const ByteTags& tags, const std::vector<int32_t>& fps = {}) {
  auto params = std::make_unique<CameraMetadataImplementation>();
  for (const auto& [tag, value] : tags) UpdateMetadataOrDie(tag, value, params.get());
  if (!fps.empty()) UpdateMetadataOrDie(ANDROID_CONTROL_AE_TARGET_FPS_RANGE, fps, params.get());
  return params;
}

StreamInfo Video(uint32_t width, uint32_t height) {
  return {.width = width, .height = height, .use_case = StreamUseCase::kVideoRecord};
}

TEST(GuessCameraModeTest, TellsWhoOpenedTheSession) {
  EXPECT_EQ(GetAppInfo(nullptr), AppType::kUnknown);
  const std::pair<ByteTags, AppType> kCases[] = {
      {{}, AppType::kOtherApp},
      {{{kFirstPartyCamera, 1}}, AppType::kFirstPartyCamera},
      {{{kFirstPartyCamera, 1}, {kFaceAuthenticationMode, 2}}, AppType::kFirstPartyFaceAuth},
      {{{kFirstPartyCamera, 1}, {kCameraExtension, 1}, {kFaceAuthenticationMode, 2}}, AppType::kFirstPartyExtension},
      {{{kCameraExtension, 1}}, AppType::kUnknown},
  };
  for (const auto& [tags, type] : kCases) EXPECT_EQ(GetAppInfo(Params(tags).get()), type);
}

TEST(GuessCameraModeTest, PicksTheModeByTagsStreamsAndRate) {
  CameraCharacteristics front;
  front.module_spec.position = CameraPosition::kFrontInner;
  const StreamInfo selfie = {
      .camera_id = CameraId(&front, 1, 1), .width = 640, .height = 480, .use_case = StreamUseCase::kPreview};
  const StreamInfo full_size = {.intended_for_max_resolution_mode = true};
  const StreamInfo hd = Video(1920, 1080);
  using enum CameraMode;
  const struct {
    ByteTags tags;
    std::vector<int32_t> fps;
    StreamMap streams;
    CameraMode mode;
  } kCases[] = {
      {{}, {}, {{0, hd}}, kVideo1080pOther},
      {{}, {30}, {{0, hd}}, kVideo1080pOther},
      {{}, {30, 30}, {{0, hd}}, kVideo1080p30},
      {{}, {30, 60}, {{0, hd}}, kVideo1080pOther},
      {{}, {60, 60}, {{0, hd}}, kVideo1080p60},
      {{}, {30, 240}, {{0, Video(720, 960)}}, kSlowMotion240},
      {{}, {30, 30}, {{0, Video(720, 960)}}, kDefault},
      {{}, {24, 24}, {{9, hd}, {8, hd}, {3, Video(3840, 2160)}, {5, hd}, {4, hd}}, kVideo4k24},
      {{}, {}, {{0, hd}, {1, {.format = HalPixelFormat::RAW10}}}, kPhoto},
      {{}, {}, {{0, full_size}}, kPhotoMaxResolution},
      {{}, {}, {{0, selfie}}, kProtectedOrSmallFrontPreview},
      {{{kFirstPartyCamera, 1}}, {}, {{0, selfie}}, kPhoto},
      {{{kFirstPartyCamera, 1}}, {}, {{0, {.usage = kUsageProtected}}}, kProtectedOrSmallFrontPreview},
      {{{ANDROID_CONTROL_SCENE_MODE, 3}}, {}, {{0, full_size}}, kPortraitMaxResolution},
      {{{ANDROID_CONTROL_SCENE_MODE, 5}, {ANDROID_CONTROL_EXTENDED_SCENE_MODE, 2}}, {}, {}, kNight},
      {{{ANDROID_CONTROL_EXTENDED_SCENE_MODE, 2}}, {}, {}, kVideoBokeh},
      {{{kFaceAuthenticationMode, 1}}, {}, {}, kFaceAuth},
      {{{kFirstPartyCamera, 1}, {kVuzivaz64Request, 0}, {kDevozaRequest, 1}}, {}, {}, kVuzivaz64},
      {{{kFirstPartyCamera, 1}, {kDevozaRequest, 1}}, {}, {}, kDevoza},
      {{{kVuzivaz64Request, 1}, {kDevozaRequest, 1}}, {}, {}, kPhoto},
  };
  for (const auto& c : kCases)
    EXPECT_EQ(GuessCameraMode(Params(c.tags, c.fps).get(), c.streams), c.mode) << &c - kCases;
  EXPECT_EQ(GuessCameraMode(nullptr, {{0, hd}, {1, selfie}}), kVideo1080pOther);
}

TEST(GuessCameraModeTest, ARawOutputCancelsTheEncoderStream) {
  const auto first_party = Params({{kFirstPartyCamera, 1}});
  const HwlStreamInfo streams[] = {{.stream_type = rezaz_api::StreamType::kOutput, .usage = kUsageVideoEncoder},
                                   {.stream_type = rezaz_api::StreamType::kOutput, .format = HalPixelFormat::RAW16}};
  EXPECT_TRUE(HasFirstPartyFlaggedOutputStream(first_party.get(), {streams, 1}));
  EXPECT_FALSE(HasFirstPartyFlaggedOutputStream(first_party.get(), streams));
  EXPECT_FALSE(HasFirstPartyFlaggedOutputStream(Params({}).get(), {streams, 1}));
}

}  // namespace
}  // namespace rezaz
