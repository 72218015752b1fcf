#include "rezaz/core/proxy_camera/proxy_camera_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/data_types/face_detect_data_impl.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/proxy_camera/proxy_camera_crop.h"
#include "rezaz/core/scaler_request/rotation.h"
#include "rezaz/drivers/proxy_camera/fake_proxy_camera_driver.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

constexpr uint32_t kId = FakeProxyCameraDriver::kCameraId;
constexpr Size kArray = {4000, 3000};

// Tells more of a frame than a remote camera should.
class TalkativeDriver : public FakeProxyCameraDriver {
 public:
  TalkativeDriver() : FakeProxyCameraDriver(nullptr) {}

  Status Open(ProxyCameraId camera, std::weak_ptr<ProxyCameraContext> context) override {
    context_ = context;
    return FakeProxyCameraDriver::Open(camera, context);
  }
  Status ProcessCaptureRequest(ProxyCameraId, uint32_t frame_number, const Image&, const CameraMetadata&) override {
    return context_.lock()->HandleCaptureResult(frame_number, result.metadata, 1);
  }

  Settings result;

 private:
  std::weak_ptr<ProxyCameraContext> context_;
};

class ProxyCameraNodeTest : public testing::Test {
 protected:
  static ProxyCameraNodeConfig Config() {
    return {.camera = CameraId(&kCharacteristics, kId, kId, kId),
            .stream = {1, Yuv420({64, 48}), {15, 30}},
            .active_array_size = {640, 480},
            .session_active_array_size = kArray,
            .session_sensor_orientation = 90,
            .num_scaler_requests = 1};
  }
  void Take(FedNode& fed, const Settings& settings) {
    fed.Put(node_->request(), settings.Request()).Put(node_->scaler_request_input(0), ScalerRequest{}).Advance();
  }

  static inline const CameraCharacteristics kCharacteristics;
  const std::shared_ptr<TalkativeDriver> driver_ = std::make_shared<TalkativeDriver>();
  const std::shared_ptr<OutputAllocator> allocator_ = std::make_shared<OutputAllocator>();
  const std::shared_ptr<ProxyCameraNode> node_ = std::make_shared<ProxyCameraNode>(
      "remote", allocator_, std::make_shared<ProxyCameraController>(driver_), Config());
};

TEST_F(ProxyCameraNodeTest, AnswersEveryFrame) {
  const Settings settings = Settings().With(ANDROID_SCALER_CROP_REGION, std::array{0, 0, 4000, 3000});
  ExpectAnswersEveryFrame(node_, {Feed(node_->request(), [&](int64_t) { return settings.Request(); }),
                                  Feed(node_->scaler_request_input(0), [](int64_t) { return ScalerRequest(); })});
}

TEST_F(ProxyCameraNodeTest, WhatCannotBeTakenIsDropped) {
  const LogCapture quiet;
  const Settings settings = Settings().With(ANDROID_SCALER_CROP_REGION, std::array{0, 0, 4000, 3000});
  FedNode fed(node_);
  Take(fed, {.metadata = nullptr});
  allocator_->failing_call = allocator_->calls + 1;
  Take(fed, settings);
  Take(fed, settings);
  for (const OutputProxy& output : {node_->image(), node_->metadata(), node_->geometry(), node_->scaler_request(0)}) {
    EXPECT_EQ(fed.Pattern(output), "--x") << output;
  }
}

TEST_F(ProxyCameraNodeTest, AResultHasNoTagOfTheNodesBehind) {
  FaceDetectDataImpl faces(FaceDetectDataImpl::kExtendedMode, /*pet_results_enabled=*/true);
  const auto shutter =
      std::make_shared<ShutterNotification>(0, std::nullopt, ZeroDuration(), SensorFrameTiming(), 0, 0);
  shutter->SetTimestampsAndSignal(1, 0, false, 0, 0);
  faces.Complete({.shutter_notification = shutter});
  ASSERT_GT(faces.GetMetadata()->GetEntryCount(), 10);
  ASSERT_OK(CopyAllMetadata(*faces.GetMetadata(), driver_->result.metadata.get()));
  ASSERT_OK(CopyAllMetadata(*shutter->GetMetadata(), driver_->result.metadata.get()));
  driver_->result.With(ANDROID_CONTROL_AE_STATE, uint8_t{ANDROID_CONTROL_AE_STATE_LOCKED})
      .With(ANDROID_SCALER_CROP_REGION, std::array{0, 0, 640, 480})
      .With(ANDROID_CONTROL_ZOOM_RATIO, 1.f);

  FedNode fed(node_);
  Take(fed, Settings().With(ANDROID_SCALER_CROP_REGION, std::array{1000, 750, 2000, 1500}));
  const auto result = fed.Last<SharedMetadataSource>(node_->metadata())->GetMetadata();
  for (const uint32_t tag : {ANDROID_SCALER_CROP_REGION, ANDROID_CONTROL_ZOOM_RATIO}) EXPECT_FALSE(result->Exists(tag));
  for (const MetadataSource* source : std::initializer_list<const MetadataSource*>{&faces, shutter.get()}) {
    for (const uint32_t tag : source->GetMetadataTags()) EXPECT_FALSE(result->Exists(tag)) << std::hex << tag;
  }
  EXPECT_EQ(result->GetFirst<uint8_t>(ANDROID_CONTROL_AE_STATE), ANDROID_CONTROL_AE_STATE_LOCKED);
  EXPECT_EQ(result->GetFirst<uint8_t>(ANDROID_EDGE_MODE), ANDROID_EDGE_MODE_FAST);  // of which the camera says nothing
}

TEST_F(ProxyCameraNodeTest, TheCropCountsInThePixelsOfWhoeverReadsIt) {
  driver_->result.With(rezaz_vendor_tags::kContentRotation, 180);
  FedNode fed(node_);
  Take(fed, Settings().With(ANDROID_SCALER_CROP_REGION, std::array{1000, 750, 2000, 1500}));
  EXPECT_EQ(*fed.Last<PixelCropRect>(node_->scaler_crop()), PixelCropRect(Rect(160, 120, 480, 360)));
  const ScalerRequest& request = *fed.Last<ScalerRequest>(node_->scaler_request(0));
  EXPECT_EQ(request.crop, NormalizedCrop(0.25, 0.25, 0.5, 0.5));
  EXPECT_EQ(request.rotation, *ComputeOutputRotation(180, 90, 0, /*is_mirrored=*/false));
  const auto geometry = fed.Last<SharedMetadataSource>(node_->geometry())->GetMetadata();
  EXPECT_THAT(geometry->GetEntryData<int32_t>(ANDROID_SCALER_CROP_REGION), testing::ElementsAre(1000, 750, 2000, 1500));
}

// As the framework asks for it.
TEST_F(ProxyCameraNodeTest, AResultTellsTheZoomThatThePictureShows) {
  FedNode fed(node_);
  for (const auto& [asked, shown] : {std::pair(2.f, 2.f), std::pair(10.f, 8.f)}) {
    const auto width = static_cast<int32_t>(4000 / asked), height = static_cast<int32_t>(3000 / asked);
    Take(fed, Settings()
                  .With(ANDROID_SCALER_CROP_REGION, std::array{2000 - width / 2, 1500 - height / 2, width, height})
                  .With(ANDROID_CONTROL_ZOOM_RATIO, asked));
    const auto geometry = fed.Last<SharedMetadataSource>(node_->geometry())->GetMetadata();
    EXPECT_EQ(geometry->GetFirst<float>(ANDROID_CONTROL_ZOOM_RATIO), shown);
    EXPECT_EQ(geometry->GetEntryData<int32_t>(ANDROID_SCALER_CROP_REGION)[2], 4000 / shown);
  }
}

TEST(ProxyCameraCrop, ZoomsEightTimesAtMost) {
  struct Row {
    std::array<int32_t, 4> region;
    NormalizedCrop crop;
  };
  for (const auto& [region, crop] : std::initializer_list<Row>{
           {{0, 0, 4000, 3000}, {0, 0, 1, 1}},
           {{3000, 1500, -1000, 750}, {0.5, 0.5, 0.25, 0.25}},
           {{1800, 1500, 250, 750}, {0.41875, 0.375, 0.125, 0.5}},  // too narrow, but its shape is kept
           {{0, 1500, 250, 750}, {-0.03125, 0.375, 0.125, 0.5}},
           {{500, 500, 0, 100}, {0, 0, 1, 1}},
           {{INT32_MAX, 0, INT32_MAX, 3000}, {INT32_MAX / 4000.f, 0, INT32_MAX / 4000.f, 1}},
       }) {
    const LogCapture quiet;
    const auto settings = Settings().With(ANDROID_SCALER_CROP_REGION, region);
    EXPECT_EQ(ComputeProxyNormalizedCrop(*settings.metadata, kArray), crop) << testing::PrintToString(region);
  }
}

}  // namespace
}  // namespace rezaz
