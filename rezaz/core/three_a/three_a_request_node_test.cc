#include "rezaz/core/three_a/three_a_request_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "platform/android/properties.h"
#include "rezaz/api/algo/data_types/test_support/fake_face_detect_data.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using FpsRange = rezaz_api::Range<int32_t>;
using rezaz_api::StreamMode;

constexpr int32_t kPreview = 0;
constexpr int32_t kVideo = 1;

class ThreeARequestNodeTest : public testing::Test {
 protected:
  // The sensor mode is half the active array of 512 x 384.
  void Make(const ThreeARequestNode::InputSpec& spec) {
    GraphConfiguration streams;
    for (const auto& [id, usage] : {std::pair(kPreview, kUsageGpuTexture), std::pair(kVideo, kUsageVideoEncoder)}) {
      const StreamInfo stream = {.stream_id = id,
                                 .format = HalPixelFormat::YCBCR_420_888,
                                 .width = 64,
                                 .height = 48,
                                 .usage = usage,
                                 .data_space = rezaz_api::CustomDataSpace::kUnknown};
      ASSERT_TRUE(streams.AddStream(device_.camera, stream).ok());
    }
    fed_.reset();
    node_ = *ThreeARequestNode::Make("three_a_request", device_, spec, streams, device_.camera);
    node_->sensor_mode().Set({256, 192});
  }
  void Start(const ThreeARequestNode::InputSpec& spec) {
    Make(spec);
    fed_.emplace(node_);
  }
  void Set(uint32_t tag, const std::vector<int32_t>& values) { UpdateMetadataOrDie(tag, values, settings_.get()); }
  void Request(absl::flat_hash_set<int32_t> streams = {kPreview}, PowerMode mode = PowerMode::kUndefined) {
    fed_->Put(node_->request(), MakeRequest(next_id_++, settings_, std::move(streams))).Advance(1, mode);
  }
  const AeRequest& Ae() { return *fed_->Last<AeRequest>(node_->ae_request()); }
  const AfRequest& Af() { return *fed_->Last<AfRequest>(node_->af_request()); }
  const ThrottleControl& Throttle() { return *fed_->Last<ThrottleControl>(node_->throttle_control()); }
  RectF Crop(const OutputProxy& output) { return fed_->Last<CropRoi>(output)->rect; }

  HeapAllocator masks_{"masks"};
  ThreeADevice device_;
  std::shared_ptr<CameraMetadata> settings_ = MakeAutoSettings();
  std::shared_ptr<ThreeARequestNode> node_;
  std::optional<FedNode> fed_;
  uint32_t next_id_ = 0;
};

std::shared_ptr<EisResult> MakeEisResult(const EisCropRoi& crop) {
  auto result = std::make_shared<EisResult>();
  result->SetCropRoi(crop);
  result->result_fence.Signal(OkStatus());
  return result;
}

TEST_F(ThreeARequestNodeTest, AnswersEveryFrame) {
  for (const int32_t batch_size : {1, 4}) {
    Make({.enable_crop_roi = true,
          .batch_size = batch_size,
          .enable_face_detection_alignment = true,
          .enable_mcsegmentor_alignment = true});
    const auto request = [](int64_t number) { return MakeRequest(number); };
    ExpectAnswersEveryFrame(
        node_, {Feed(node_->request(), request), Feed(node_->detection_and_segmentation_request_input(), request),
                Feed(node_->crop_roi_input(), [](int64_t) { return MakeEisResult({}); }),
                Feed(node_->sensor_properties(), [](int64_t) { return MakeSensorProperties(); }),
                Feed(node_->shutter_notification(), [](int64_t) { return MakeShutter(1e9); })});
  }
}

TEST_F(ThreeARequestNodeTest, ScalesRegionsAndCropToTheSensorMode) {
  Start({});
  Set(ANDROID_CONTROL_AE_REGIONS, {200, 96, 128, 192, 7, 0, 0, 512, 384, 1, 5, 5});
  Request();
  ASSERT_EQ(Ae().regions.size(), 2);
  EXPECT_EQ(Ae().regions[0].rect, RectF(64, 48, 100, 96));
  EXPECT_EQ(Ae().regions[0].weight, 7);
  EXPECT_THAT(Af().regions, testing::IsEmpty());

  constexpr int32_t kMax = std::numeric_limits<int32_t>::max();
  const std::pair<std::vector<int32_t>, RectF> kCrops[] = {
      {{128, 96, 256, 192}, {64, 48, 192, 144}},
      {{384, 288, -256, -192}, {64, 48, 192, 144}},
      {{128, 96, 256}, {0, 0, 256, 192}},
      {{kMax, 0, kMax, 384}, {1U << 30, 0, 1U << 31, 192}},
  };
  for (const auto& [region, crop] : kCrops) {
    Set(ANDROID_SCALER_CROP_REGION, region);
    Request();
    EXPECT_EQ(Crop(node_->crop_roi()), crop);
    EXPECT_EQ(Crop(node_->eis_crop_roi_with_margin()), crop);
  }
}

TEST_F(ThreeARequestNodeTest, RegionsAndCropsFollowStabilisation) {
  Start({.enable_crop_roi = true});
  Set(ANDROID_SCALER_CROP_REGION, {128, 96, 256, 192});
  Set(ANDROID_CONTROL_AE_REGIONS, {0, 0, 256, 192, 1});  // the upper left quarter of the picture
  Set(ANDROID_CONTROL_AF_REGIONS, {256, 192, 512, 384, 1});
  EisCropRoi crop = {
      .crop_window = {80, 60, 176, 132}, .tracked_point = {90, 70, 186, 142}, .margin = {64, 48, 192, 144}};
  fed_->Put(node_->crop_roi_input(), MakeEisResult(crop));
  Request();
  crop.track_region = {0, 0, 100, 100};
  fed_->Put(node_->crop_roi_input(), MakeEisResult(crop));
  Request();
  EXPECT_EQ(fed_->Pattern(node_->crop_roi()), "--");
  EXPECT_EQ(Ae().regions[0].rect, RectF(0, 0, 128, 96));

  Request();
  EXPECT_EQ(Ae().regions[0].rect, RectF(90, 70, 138, 106));
  EXPECT_EQ(Af().regions[0].rect, RectF(128, 96, 176, 132));
  EXPECT_EQ(Crop(node_->crop_roi()), crop.tracked_point);
  EXPECT_EQ(Crop(node_->crop_roi_af()), crop.crop_window);
  EXPECT_EQ(Crop(node_->crop_roi_tracked()), RectF());
  EXPECT_EQ(Crop(node_->eis_crop_roi_with_margin()), crop.margin);

  Request();
  EXPECT_EQ(Ae().regions[0].rect, RectF(0, 0, 50, 50));
  EXPECT_EQ(Crop(node_->crop_roi_af()), *crop.track_region);
  EXPECT_EQ(Crop(node_->crop_roi_tracked()), *crop.track_region);
}

TEST_F(ThreeARequestNodeTest, ThrottlesTheTargetFrameRate) {
  const struct {
    FpsRange requested;
    float limit;
    bool fixed;
    std::optional<FpsRange> throttled;
  } kCases[] = {{{15, 30}, 24.7F, false, {{15, 24}}}, {{15, 30}, 12, false, {{12, 12}}}, {{15, 30}, 30, false, {}},
                {{15, 30}, 30, true, {{30, 30}}},     {{15, 30}, 24, true, {{24, 24}}},  {{0, 30}, 30, true, {}}};
  for (const auto& [requested, limit, fixed, throttled] : kCases) {
    Start({.fixed_frame_rate = fixed});
    device_.throttle[ThrottleFeature::kGlobalFrameRate] = ThrottleDecision::FrameRateLimit(limit);
    Set(ANDROID_CONTROL_AE_TARGET_FPS_RANGE, {requested.min, requested.max});
    Request();
    EXPECT_EQ(Ae().throttled_fps_range, throttled) << requested << " at " << limit;
    EXPECT_TRUE(Ae().fps_range_changed);
    Request();
    EXPECT_FALSE(Ae().fps_range_changed);
  }
}

TEST_F(ThreeARequestNodeTest, SkipsRequestsToKeepThe3ARate) {
  Start({});
  device_.throttle[ThrottleFeature::kThreeA] = ThrottleDecision::FrameRateLimit(15);
  device_.throttle[ThrottleFeature::kAwbStats] = ThrottleDecision::Bypass();
  std::string skipped;
  for (const int milliseconds : {33, 33, 16, 16, 16, 16, 16, 16, 16}) {
    const auto sensor = MakeSensorProperties();
    sensor->frame_duration = Milliseconds(milliseconds);
    fed_->Put(node_->sensor_properties(), sensor);
    Request();
    skipped += std::to_string(Throttle().skip_3a);
  }
  EXPECT_EQ(skipped, "010101110");
  EXPECT_EQ(Throttle().frame_skip_factor, 4);
  EXPECT_EQ(Throttle().max_3a_fps, 15);
  EXPECT_TRUE(Throttle().awb_stats_throttled);
  EXPECT_FALSE(Throttle().ae_stats_throttled);
}

TEST_F(ThreeARequestNodeTest, TellsPowerModeStreamModeAndCameras) {
  Start({});
  Request({kPreview}, PowerMode::kNormal);
  EXPECT_TRUE(Af().power_mode_changed);
  EXPECT_EQ(Ae().stream_mode, StreamMode::kStillPreview);
  EXPECT_EQ(std::get<rezaz_api::ColorSpace>(Ae().reference_data_space).standard,
            rezaz_api::ColorSpace::Standard::kBt709);
  EXPECT_FALSE(fed_->Sent(node_->ae_request()).back()->GetMulticamState().ok());

  UpdateMetadataOrDie(rezaz_vendor_tags::kMulticamState, MulticamState{.lead_camera_id = 3}.bytes(), settings_.get());
  const std::vector<uint8_t> intent = {ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_RECORD};
  UpdateMetadataOrDie(ANDROID_CONTROL_CAPTURE_INTENT, intent, settings_.get());
  Request({kPreview, kVideo});
  EXPECT_FALSE(Af().power_mode_changed);
  EXPECT_EQ(Af().power_mode, PowerMode::kNormal);
  EXPECT_EQ(Ae().stream_mode, StreamMode::kVideoRecording);
  EXPECT_EQ(Ae().multicam_state->lead_camera_id, 3);
  EXPECT_EQ((*fed_->Sent(node_->ae_request()).back()->GetMulticamState())->lead_camera_id, 3);

  const platform::ScopedProperty override("vendor.camera.debug.3a_stream_mode_override", "1");
  Start({.stream_flag_check = true});
  Request({kVideo});
  EXPECT_EQ(Ae().stream_mode, StreamMode::kStillSnapshot);
  Request({kPreview, 9});
  EXPECT_EQ(Ae().stream_mode, StreamMode::kVideoPreview);
}

TEST_F(ThreeARequestNodeTest, BundlesWhatWasFoundInOneFrame) {
  Start({.enable_face_detection_alignment = true,
         .enable_segmentation_mask_alignment = true,
         .enable_person_instance_alignment = true});
  EXPECT_FALSE(node_->segmentation_person_instance_id_mask().enabled());

  const auto mask = *AllocateImage(masks_, {}, {*ImageFormat::Make({8, 8}, HalPixelFormat::Y8), kAllocHeap}, {});
  mask->Signal(OkStatus());
  const std::shared_ptr<rezaz_api::FaceDetectData> faces = std::make_shared<FakeFaceDetectData>();
  for (const bool has_shutter : {false, true}) {
    if (has_shutter) fed_->Put(node_->shutter_notification(), MakeShutter(50'000'000));
    fed_->Put(node_->detection_and_segmentation_request_input(), MakeRequest(0))
        .Put(node_->face_detection(), faces)
        .Put(node_->segmentation_mask(), mask)
        .Advance();
  }
  EXPECT_EQ(fed_->Pattern(node_->frame_aligned_face_detection()), "xx");
  EXPECT_EQ(fed_->Pattern(node_->aligned_detection_and_segmentation()), "-x");
  const auto& aligned = *fed_->Last<AlignedDetectionAndSegmentation>(node_->aligned_detection_and_segmentation());
  EXPECT_EQ(aligned.face_detection, faces);
  EXPECT_TRUE(aligned.segmentation_mask->GetBuffer().ok());
  EXPECT_EQ(aligned.start_of_exposure, 40'000'000);
  EXPECT_EQ(aligned.frame_number, 1);
}

}  // namespace
}  // namespace rezaz
