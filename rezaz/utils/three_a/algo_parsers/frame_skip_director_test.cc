#include "rezaz/utils/three_a/algo_parsers/frame_skip_director.h"

#include "rezaz/api/image/usage.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/data_types/multicam_state.h"

namespace rezaz {
namespace {

TEST(FrameSkipDirectorTest, EveryOptOutKeepsAPeriodOfFrames) {
  MulticamState switching;
  switching.is_other_camera_switching = 1;
  FrameSkipDirector director(3);
  std::string kept;
  for (uint32_t id = 0; id < 16; ++id) {
    ThreeAInputHead request;
    request.request_id = id;
    if (id == 5) request.multicam_state = &switching;
    kept += director.ShouldSkip(/*skip_requested=*/id != 15, request, FrameSkipDirector::kAllOptOuts,
                                /*force_optout=*/id == 10)
                ? '.'
                : 'x';
  }
  EXPECT_EQ(kept, "xxx..xxx..xxx..x");
  EXPECT_TRUE(FrameSkipDirector(0).ShouldSkip(true, {}, FrameSkipDirector::kAllOptOuts, true));
}

TEST(StreamTuningModeTest, FirstMatchingRuleWins) {
  using enum rezaz_api::StreamMode;
  using enum rezaz_api::StreamUseCase;
  constexpr HalPixelFormat kYuv = HalPixelFormat::YCBCR_420_888;
  constexpr uint8_t kStillIntent = 2;
  constexpr uint8_t kVideoIntent = 3;
  EXPECT_THAT(GetStreamTuningMode(kPreview, kYuv, kUsageProtected, kVideoIntent, {}), IsOkAndHolds(kProtected));
  EXPECT_THAT(GetStreamTuningMode(kPreview, kYuv, kUsageVideoEncoder, kVideoIntent, {}), IsOkAndHolds(kVideoRecording));
  EXPECT_THAT(GetStreamTuningMode(kStillCapture, kYuv, 0, kVideoIntent, {}), IsOkAndHolds(kVideoLiveshot));
  EXPECT_THAT(GetStreamTuningMode(kDefault, kYuv, kUsageDisplay, kVideoIntent, {}), IsOkAndHolds(kVideoPreview));
  EXPECT_THAT(GetStreamTuningMode(kDefault, kYuv, 0, kStillIntent, {}), IsOkAndHolds(kStillSnapshot));
  EXPECT_THAT(GetStreamTuningMode(kDefault, kYuv, kUsageDisplay, kStillIntent, {}), IsOkAndHolds(kStillPreview));
  EXPECT_THAT(GetStreamTuningMode(kStillCapture, kYuv, 0, {}, {}), StatusIs(StatusCode::kNotFound));
}

}  // namespace
}  // namespace rezaz
