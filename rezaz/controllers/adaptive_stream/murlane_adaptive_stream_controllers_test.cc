#include <future>

#include "platform/android/properties.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/adaptive_stream/murlane_adaptive_stream_controller.h"
#include "rezaz/controllers/adaptive_stream/murlane_multicam_adaptive_stream_controller.h"
#include "rezaz/core/data_types/face_detect_data_impl.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

constexpr uint32_t kWide = 2, kUltraWide = 3;
constexpr AdaptiveStreamCamera kCameras[] = {{kWide, {2560, 1920}}, {kUltraWide, {2560, 1920}}};

class MurlaneAdaptiveStreamControllersTest : public testing::Test {
 protected:
  std::shared_ptr<Image> MakeImage(HalPixelFormat format) {
    return *AllocateImage(heap_, GetDoneFenceFactory(), {}, {*ImageFormat::Make({64, 48}, format), kAllocHeap},
                          {"test"});
  }

  // Of a camera that streams beside the other one. There is a face in every picture.
  AdaptiveStreamInput MakeInput(uint32_t camera, uint32_t request, uint32_t active_cameras = 2) {
    const auto settings = std::make_shared<CameraMetadataImplementation>();
    const MulticamState state = {.current_camera_id = camera,
                                 .lead_camera_id = kWide,
                                 .num_active_cameras = active_cameras,
                                 .num_followers = active_cameras - 1,
                                 .followers = {{{kUltraWide, 1}}}};
    UpdateMetadataOrDie(rezaz_vendor_tags::kMulticamState, state.bytes(), settings.get());
    const auto faces = std::make_shared<FaceDetectDataImpl>();
    faces->Complete({.faces = {{.id = 1, .rectangle = {100, 100, 200, 200}}}});
    return {.camera_number = camera,
            .framework_request_id = request,
            .frame_number = int64_t{request} + 1,
            .request = settings,
            .exposure_time = Milliseconds(10),
            .frame_duration = Milliseconds(33),
            .analog_gain = 2,
            .yuv_image = MakeImage(HalPixelFormat::YCBCR_420_888),
            .segmentation_mask = MakeImage(HalPixelFormat::Y8),
            .alignment_map =
                AlignmentMap::Make({64, 48}, *AllocateBuffer(heap_, 4096, kAllocHeap, GetDoneFenceFactory(), {"test"}),
                                   AlignmentMap::EntryType::kPacked,
                                   /*level=*/0, /*tile_size=*/16),
            .faces = faces};
  }

  HeapAllocator heap_{"heap"};
};

TEST_F(MurlaneAdaptiveStreamControllersTest, TheLeadDecidesWithTheFollowersDataAndTellsIt) {
  MurlaneAdaptiveStreamController controller({});
  const auto lead = *controller.CreateContext(kCameras[0]);
  auto follower = *controller.CreateContext(kCameras[1]);
  for (uint32_t request = 100; request < 170; ++request) {  // beyond the motion vectors that are kept
    AdaptiveStreamOutput of_follower;
    auto other = std::async(std::launch::async, [&] {
      AdaptiveStreamInput input = MakeInput(kUltraWide, request);
      input.yuv_image = nullptr;
      return follower->Process(heap_, input, &of_follower);
    });
    AdaptiveStreamOutput of_lead;
    ASSERT_OK(lead->Process(heap_, MakeInput(kWide, request), &of_lead));
    ASSERT_OK(other.get());
    EXPECT_TRUE(of_lead.turn_on_aux && of_lead.turn_on_aux_is_one);
    EXPECT_EQ(of_lead.upload_primary_aux, 1);
    EXPECT_EQ(of_lead.face_deblur_triggered, 1);
    EXPECT_TRUE(of_follower.turn_on_aux && !of_follower.turn_on_aux_is_one);
    EXPECT_EQ(of_follower.upload_primary_aux, 1);
  }
  EXPECT_TRUE(controller.GetLatestResult().turn_on_aux);

  // Without its companion's frame it does not wait for ever.
  const platform::ScopedProperty scale("vendor.camera.sim.timeout_scale", "1");
  AdaptiveStreamOutput output;
  EXPECT_THAT(lead->Process(heap_, MakeInput(kWide, 200), &output), StatusIs(StatusCode::kDeadlineExceeded));
  auto waiting = std::async(std::launch::async, [&] { return lead->Process(heap_, MakeInput(kWide, 201), &output); });
  while (waiting.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
    ASSERT_OK(follower->Process(heap_, {.is_frame_dropped = true}, &output));
  }
  EXPECT_OK(waiting.get());
}

TEST_F(MurlaneAdaptiveStreamControllersTest, ACameraAloneDecidesByItself) {
  MurlaneAdaptiveStreamController controller({});
  auto context = *controller.CreateContext(kCameras[0]);
  AdaptiveStreamOutput output;
  ASSERT_OK(context->Process(heap_, MakeInput(kWide, 1, /*active_cameras=*/1), &output));
  EXPECT_TRUE(output.turn_on_aux);
  EXPECT_EQ(output.upload_primary_aux, 0);

  AdaptiveStreamInput input = MakeInput(kWide, 2, /*active_cameras=*/2);  // the other has no context
  input.faces = nullptr;
  ASSERT_OK(context->Process(heap_, input, &output));
  EXPECT_FALSE(output.turn_on_aux);
  input.always_on = 1;
  ASSERT_OK(context->Process(heap_, input, &output));
  EXPECT_TRUE(output.turn_on_aux);
  input.is_throttled = true;
  ASSERT_OK(context->Process(heap_, input, &output));
  EXPECT_FALSE(output.turn_on_aux);
  input.is_throttled = false;
  input.yuv_image = nullptr;
  EXPECT_THAT(context->Process(heap_, input, &output), StatusIs(StatusCode::kInvalidArgument));

  EXPECT_TRUE(controller.GetLatestResult().turn_on_aux);
  context.reset();
  EXPECT_FALSE(controller.GetLatestResult().turn_on_aux);
}

TEST_F(MurlaneAdaptiveStreamControllersTest, OneNodeForAllCameras) {
  MurlaneMulticamAdaptiveStreamController controller({});
  const AdaptiveStreamInput lead = MakeInput(kWide, 7), follower = MakeInput(kUltraWide, 7);
  AdaptiveStreamOutput output;
  EXPECT_THAT(controller.Process(heap_, lead, nullptr, &output), StatusIs(StatusCode::kUnavailable));

  const struct {
    std::vector<AdaptiveStreamCamera> cameras;
    const AdaptiveStreamInput* follower;
    uint8_t upload_both;
  } kSessions[] = {{{kCameras[0], kCameras[1]}, &follower, 1},
                   {{kCameras[0], kCameras[1]}, nullptr, 0},
                   {{kCameras[0]}, &follower, 0}};
  for (const auto& session : kSessions) {
    ASSERT_OK(controller.Configure(session.cameras));
    ASSERT_OK(controller.Process(heap_, lead, session.follower, &output));
    EXPECT_TRUE(output.turn_on_aux);
    EXPECT_EQ(output.upload_primary_aux, session.upload_both);
    EXPECT_TRUE(controller.GetLatestResult().turn_on_aux);
    ASSERT_OK(controller.Reset());
    EXPECT_FALSE(controller.GetLatestResult().turn_on_aux);
  }
}

TEST_F(MurlaneAdaptiveStreamControllersTest, WhatIsKeptReadyFollowsTheDeviceAndTheProperties) {
  const AdaptiveStreamOptions options = {.fusion_zoom_range = {2, 5}, .tele_always_on_supported = true};
  const auto config = MakeAlwaysOnStreamingConfig(options);
  ASSERT_OK(config);
  EXPECT_TRUE(config->tele_always_on_streaming && !config->uw_always_on_streaming);
  EXPECT_EQ(config->fusion_zoom_range, options.fusion_zoom_range);
  EXPECT_FALSE(MakeAlwaysOnStreamingConfig({})->tele_always_on_streaming);
  const platform::ScopedProperty slowest("vendor.camera.debug.adaptive_stream.always_on_uw_fps_min", "30");
  EXPECT_EQ(MakeAlwaysOnStreamingConfig(options)->uw_fps_range, (rezaz_api::Range<int32_t>{15, 30}));
  const platform::ScopedProperty off("vendor.camera.debug.adaptive_stream.always_on_streaming", "false");
  EXPECT_THAT(MakeAlwaysOnStreamingConfig(options), StatusIs(StatusCode::kUnavailable));
}

}  // namespace
}  // namespace rezaz
