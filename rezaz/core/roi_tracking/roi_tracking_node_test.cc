#include "rezaz/core/roi_tracking/roi_tracking_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/controllers/face_detection/test_support/face_image.h"
#include "rezaz/controllers/roi_tracking/roi_tracking_controller_implementation.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using Initiator = rezaz_api::RoiTrackingInitiator;
using Request = rezaz_api::RoiTrackingRequest;
using TrackingData = FencedPayload<RoiTrackingOutputs>;

constexpr Size kImageSize = ThreeADevice::kImageSize;  // the array's, too
constexpr Rect kArray = {0, 0, kImageSize.width, kImageSize.height};

struct Device : ThreeADevice {
  Device() { AddController<RoiTrackingController>(std::make_shared<RoiTrackingControllerImplementation>()); }
};

// The subject moves three pixels a frame.
FaceBox SubjectIn(int64_t frame) { return {100 + static_cast<int>(3 * frame), 120, 80, 112}; }

std::shared_ptr<Image> MakePicture(int64_t frame) {
  return MakeFaceImage(kImageSize, SubjectIn(frame), {.crop_region = NormalizedCrop()});
}

// The application touches what `shown` contains of the array, which fills its picture.
RequestPayload MakeTrackingRequest(uint32_t id, std::optional<Request> request, const Rect& shown = kArray) {
  auto settings = std::make_shared<CameraMetadataImplementation>();
  if (request) {
    const std::array<int32_t, 1> value = {static_cast<int32_t>(*request)};
    settings->InsertOrUpdateRaw(tags::kAfRoiTrackingRequest, RawValues::Of(value));
  }
  const FaceBox subject = SubjectIn(0);
  const int zoom = kArray.width() / shown.width();
  const std::array<int32_t, 5> region = {shown.left() + subject.left / zoom, shown.top() + subject.top / zoom,
                                         shown.left() + (subject.left + subject.width) / zoom,
                                         shown.top() + (subject.top + subject.height) / zoom, 1};
  settings->InsertOrUpdateRaw(ANDROID_CONTROL_AF_REGIONS, RawValues::Of(region));
  const std::array<int32_t, 4> crop = {shown.left(), shown.top(), shown.width(), shown.height()};
  settings->InsertOrUpdateRaw(ANDROID_SCALER_CROP_REGION, RawValues::Of(crop));
  return MakeRequest(id, std::move(settings));
}

class RoiTrackingNodeTest : public testing::Test {
 protected:
  std::shared_ptr<RoiTrackingNode> MakeNode(
      Initiator initiator, int32_t batch_size = 1,
      RoiTrackingOperationMode operation_mode = RoiTrackingOperationMode::kNormalOperation) {
    const auto node = *RoiTrackingNode::Make("tracking", device_,
                                             {.camera_id = device_.camera,
                                              .logical_camera_id = logical_camera_,
                                              .initiator = initiator,
                                              .batch_size = batch_size,
                                              .number_of_frame_inputs = 4,
                                              .operation_mode = operation_mode,
                                              .takes_requests = true});
    node->sensor_mode().Set(device_.mode);
    return node;
  }

  // The subject stands where it does in frame 0.
  static void ShowFirstPicture(FedNode& fed, RoiTrackingNode& node, const RequestPayload& request) {
    fed.Put(node.roi_tracking_request(), request)
        .Put(node.metadata_result_request(), request)
        .Put(node.yuv_image(), MakePicture(0))
        .Advance(1, PowerMode::kNormal);
  }

  // To the application; empty for a drop.
  static std::vector<int32_t> ToldRegion(const FedNode& fed, RoiTrackingNode& node) {
    const auto* const result = fed.Last<SharedMetadataSource>(node.metadata_result_response_metadata());
    if (result == nullptr) return {};
    const auto region = result->GetMetadata()->GetEntryData<int32_t>(tags::kTrackedRegion);
    return {region.begin(), region.end()};
  }

  const platform::ScopedProperty log_{"vendor.camera.debug.enable_roi_tracking_log", "true"};
  Device device_;
  std::optional<CameraId> logical_camera_;
};

TEST_F(RoiTrackingNodeTest, AnswersEveryFrame) {
  for (const int32_t batch_size : {1, 4}) {
    for (const Initiator initiator : {Initiator::kAf, Initiator::kZirAf}) {
      const auto node = MakeNode(initiator, batch_size);
      std::vector<InputFeed> feeds = {
          Feed(node->roi_tracking_request(), [](int64_t id) { return MakeTrackingRequest(id, Request::kStart); }),
          Feed(node->yuv_image(), MakePicture)};
      if (initiator == Initiator::kAf) {
        feeds.push_back(Feed(node->roi_tracking_config(), [](int64_t) {
          return RoiTrackingConfigList{std::make_shared<RoiTrackingConfig>(
              RoiTrackingConfig{.tracking_request = Request::kStart, .tracking_roi = {{.roi = RectF(0, 0, 9, 9)}}})};
        }));
      } else {
        feeds.push_back(Feed(node->metadata_result_request(), [](int64_t id) { return MakeTrackingRequest(id, {}); }));
      }
      ExpectAnswersEveryFrame(node, feeds);
    }
  }
}

TEST_F(RoiTrackingNodeTest, TheApplicationsSubjectIsFollowedFromWhereItWasTouched) {
  const auto node = MakeNode(Initiator::kZirAf);
  FedNode fed(node, {{node->touch_roi_tracking_data(), node->roi_tracking_data()}});
  const auto told = [&] { return ToldRegion(fed, *node); };
  for (int64_t frame = 0; frame < 12; ++frame) {
    // It was touched in the picture of frame 0, which the application has seen by now.
    const std::optional<Request> request = frame == 3 ? Request::kStart : frame > 3 ? Request::kUpdate : Request{};
    fed.Put(node->roi_tracking_request(), MakeTrackingRequest(frame, request))
        .Put(node->metadata_result_request(), MakeTrackingRequest(frame, request))
        .Put(node->yuv_image(), MakePicture(frame))
        .Advance(1, PowerMode::kNormal);
    if (frame < 3) {
      EXPECT_TRUE(told().empty());
      continue;
    }
    ASSERT_EQ(told().size(), 4u) << frame;
    EXPECT_NEAR(told()[0], SubjectIn(frame).left, 4) << frame;
    EXPECT_NEAR(told()[3], SubjectIn(frame).top + SubjectIn(frame).height, 4) << frame;
    EXPECT_TRUE(fed.Last<TrackerProcessedFlag>(node->tracker_processed_flag_out())->value);
  }
  fed.Put(node->roi_tracking_request(), MakeTrackingRequest(12, Request::kStop))
      .Put(node->metadata_result_request(), MakeTrackingRequest(12, Request::kStop))
      .Put(node->yuv_image(), MakePicture(12))
      .Advance();
  EXPECT_TRUE(told().empty());
}

TEST_F(RoiTrackingNodeTest, TheApplicationOfALogicalCameraCountsInThePixelsOfThat) {
  CameraCharacteristics logical;
  logical.sensor.info.active_array_size = {0, 0, 2 * kArray.width(), 2 * kArray.height()};
  logical_camera_ = CameraId(&logical, 9, 9);
  const auto node = MakeNode(Initiator::kZirAf);
  FedNode fed(node, {{node->touch_roi_tracking_data(), node->roi_tracking_data()}});
  ShowFirstPicture(fed, *node, MakeTrackingRequest(0, Request::kStart));
  const std::vector<int32_t> region = ToldRegion(fed, *node);
  ASSERT_EQ(region.size(), 4u);
  EXPECT_NEAR(region[0], 2 * SubjectIn(0).left, 8);
  EXPECT_NEAR(region[1], 2 * SubjectIn(0).top, 8);
}

TEST_F(RoiTrackingNodeTest, ATouchIsPlacedWithinTheCropThatTheSensorReads) {
  const platform::ScopedProperty zoom("vendor.camera.debug.raw_to_yuv_post_scaler_digital_zoom", "false");
  const Rect shown(kImageSize.width / 4, kImageSize.height / 4, kImageSize.width * 3 / 4, kImageSize.height * 3 / 4);
  const auto node = MakeNode(Initiator::kZirAf);
  FedNode fed(node, {{node->touch_roi_tracking_data(), node->roi_tracking_data()}});
  for (int64_t frame = 0; frame < 6; ++frame) {
    const std::optional<Request> request = frame < 3 ? std::optional<Request>() : Request::kStart;
    ShowFirstPicture(fed, *node, MakeTrackingRequest(frame, request, shown));
  }
  const std::vector<int32_t> region = ToldRegion(fed, *node);
  ASSERT_EQ(region.size(), 4u);
  EXPECT_NEAR(region[0], SubjectIn(0).left, 4);
  EXPECT_NEAR(region[1], SubjectIn(0).top, 4);
}

TEST_F(RoiTrackingNodeTest, TheLogSaysWhatIsTrackedOrWhyNothingIs) {
  using Mode = RoiTrackingOperationMode;
  const struct {
    const char* reason;
    Initiator initiator = Initiator::kAf;
    Mode operation_mode = Mode::kNormalOperation;
    PowerMode power_mode = PowerMode::kNormal;
    bool has_request = true, has_picture = true, is_hot = false;
    bool is_settled = false;  // the other trackers may leave the frame alone
  } kCases[] = {
      {.reason = "HAL request frame drop", .has_request = false},
      {.reason = "Standby mode", .power_mode = PowerMode::kStandby},
      {.reason = "power throttle", .is_hot = true},
      {.reason = "no input yuv image", .has_picture = false},
      {.reason = "track config drop or idle request"},
      {.reason = "ZIR is running tracking", .initiator = Initiator::kZirAf, .is_settled = true},
      {.reason = "no saliency data", .initiator = Initiator::kZirAf, .operation_mode = Mode::kSelfTestSaliency},
      {.reason = "self test no tracking request", .operation_mode = Mode::kSelfTestIdle},
      {.reason = "tracking_request = Start Tracking request; tracking_roi = [{left: 160, top: 120, right: 352",
       .operation_mode = Mode::kSelfTestCentre,
       .is_settled = true},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.reason);
    const auto node = MakeNode(c.initiator, /*batch_size=*/1, c.operation_mode);
    FedNode fed(node);
    device_.throttle[ThrottleFeature::kRoiTracker] =
        c.is_hot ? ThrottleDecision::Bypass() : ThrottleDecision::NoThrottle();
    if (c.has_request) fed.Put(node->roi_tracking_request(), MakeTrackingRequest(0, {}));
    if (c.has_picture) fed.Put(node->yuv_image(), MakePicture(0));
    const LogCapture log;
    fed.Advance(1, c.power_mode);
    EXPECT_THAT(log.text(), testing::HasSubstr(c.reason));
    EXPECT_EQ(fed.Pattern(node->roi_tracking_data()), "-");
    EXPECT_EQ(fed.Last<TrackerProcessedFlag>(node->tracker_processed_flag_out())->value, c.is_settled);
  }
}

TEST_F(RoiTrackingNodeTest, OnlyOneTracksInAFrame) {
  const auto node = MakeNode(Initiator::kAe);
  FedNode fed(node);
  for (const bool processed : {true, false}) {
    fed.Put(node->roi_tracking_request(), MakeTrackingRequest(0, {}))
        .Put(node->yuv_image(), MakePicture(0))
        .Put(node->roi_tracking_config(),
             RoiTrackingConfigList{std::make_shared<RoiTrackingConfig>(
                 RoiTrackingConfig{.tracking_request = Request::kStart, .tracking_roi = {{.roi = RectF(0, 0, 9, 9)}}})})
        .Put(node->tracker_processed_flag_in(), TrackerProcessedFlag{processed})
        .Advance(1, PowerMode::kNormal);
    EXPECT_EQ(fed.Last<TrackingData>(node->roi_tracking_data()) == nullptr, processed);
    EXPECT_TRUE(fed.Last<TrackerProcessedFlag>(node->tracker_processed_flag_out())->value);
  }
}

}  // namespace
}  // namespace rezaz
