#include "rezaz/controllers/multicam/selection/multicam_context.h"

#include <gtest/gtest.h>

#include <optional>

#include "platform/android/properties.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/multicam/selection/multicam_controller_base.h"
#include "rezaz/controllers/multicam/test_support/selection_session.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

// Of a chip that leaves the wide's sensor to its twin when it is hot, and for still pictures at full resolution.
class Controller : public MulticamControllerBase {
 public:
  explicit Controller(std::shared_ptr<ModelSpecificDataController> model_data)
      : MulticamControllerBase(
            std::move(model_data),
            {.maximum_active_sensor = 2,
             .fov_transition_points_map = {{CameraFov::kUltrawide, CameraFov::kWide, 1, 0},
                                           {CameraFov::kWide, CameraFov::kUltrawide, 1, 0},
                                           {CameraFov::kWide, CameraFov::kTele, 4, 1},
                                           {CameraFov::kTele, CameraFov::kWide, 4, 1},
                                           {CameraFov::kUltrawide, CameraFov::kTele, 4, 0},
                                           {CameraFov::kTele, CameraFov::kUltrawide, 4, 0}},
             .priority_map = {{ActivationVoteClientId::kMaxResolution, 0},
                              {ActivationVoteClientId::kThermalThrottling, 0},
                              {ActivationVoteClientId::kDeviceState, 1},
                              {ActivationVoteClientId::kAdaptiveStream, 2},
                              {ActivationVoteClientId::kFovTransition, 2}},
             .thermal_throttle_zoom_ranges = {{ThrottleFeature::kRemosaic, {{kWideVirtualModule, {2, 3.5f}}}}}}) {}

  CameraSet GetFovTransitionParticipants(const CameraId& logical, const CameraMetadata*,
                                         const std::vector<HwlStreamInfo>&,
                                         const std::shared_ptr<InternalCameraIdMap>&) override {
    const Span<const CameraId> cameras = model_data().GetPhysicalCameraIds(logical).value();
    CameraSet real(cameras.begin(), cameras.end());
    absl::erase_if(real, IsVirtual);
    return real;
  }
  float GetSmoothTransitionParam(SmoothTransitionParam) const override { return 16; }

 private:
  uint32_t GetZoomHistoryMax() const override { return 0; }
  CameraSet GetMaxResolutionSnapshotParticipants(const CameraId&, const std::vector<HwlStreamInfo>&) const override {
    return {model_data().GetCameraIdFromModuleSpec(kWideVirtualModule).value()};
  }
};

class MulticamContextTest : public testing::Test {
 protected:
  const std::shared_ptr<SelectionPhone> phone_ = std::make_shared<SelectionPhone>();
  const std::shared_ptr<Controller> controller_ = std::make_shared<Controller>(phone_);
  SelectionSession session_{controller_, *phone_};
};

TEST_F(MulticamContextTest, HeatChangesTheLeadExceptDuringACapture) {
  session_.streams = OfEach({2, 3, 4}, Yuv(640, 480));
  session_.streams.push_back(PhysicalYuv(5));
  const auto set_capture_state = [&](uint8_t state) {
    UpdateMetadataOrDie(rezaz_vendor_tags::kCaptureState, state, session_.settings.get());
  };
  EXPECT_EQ(session_.Choose(2.5), "2");
  session_.throttled = {ThrottleFeature::kRemosaic};
  set_capture_state(3);
  EXPECT_EQ(session_.Choose(2.5), "2");
  set_capture_state(0);
  EXPECT_EQ(session_.Choose(2.5), "5");
  EXPECT_EQ(session_.Choose(3.2), "5+4") << "the twin stands for the wide";
  EXPECT_EQ(session_.Choose(3.8), "2+4");
  session_.throttled = {};
  EXPECT_EQ(session_.Choose(2.5), "2");
}

TEST_F(MulticamContextTest, ACameraThatANodeActivatesStays) {
  session_.streams = OfEach({2, 3, 4}, Yuv(640, 480));
  EXPECT_EQ(session_.Choose(2), "2");
  ASSERT_OK(controller_->SetActivationVote({.camera_id = 3,
                                            .client_id = ActivationVoteClientId::kAdaptiveStream,
                                            .role = ActivationCameraRole::kFollower,
                                            .fps_decimation_factor = 1}));
  for (int i = 0; i < 3; ++i) EXPECT_EQ(session_.Choose(2), "2+3");
}

TEST_F(MulticamContextTest, EachSessionReadsHowManySensorsMayRun) {
  session_.streams = OfEach({2, 3, 4}, Yuv(640, 480));
  EXPECT_EQ(session_.Choose(3.8), "2+4");
  const platform::ScopedProperty one("vendor.camera.debug.maximum_active_sensor", "1");
  ASSERT_OK(session_.Open());
  EXPECT_EQ(session_.Choose(3.8), "2");
}

TEST_F(MulticamContextTest, NoMoreSensorsRunThanTheReceiverWasSetUpForAtTheStart) {
  for (const char* limit : {"vendor.camera.debug.maximum_active_sensor", "vendor.camera.debug.ebuf_max_num_cameras"}) {
    std::optional<platform::ScopedProperty> one(std::in_place, limit, "1");
    SelectionSession session(std::make_shared<Controller>(phone_), *phone_);
    one.reset();
    session.streams = OfEach({2, 3, 4}, Yuv(640, 480));
    ASSERT_OK(session.Open());
    EXPECT_EQ(session.Choose(3.8), "2") << limit;
  }
}

TEST_F(MulticamContextTest, AStillPictureAtFullResolutionIsTheTwins) {
  HwlStreamInfo grouped = PhysicalYuv(0);
  grouped.group_id = 1;
  session_.streams = OfEach({2, 3, 4}, grouped);
  grouped.intended_for_max_resolution_mode = true;
  session_.streams.push_back(OfEach({5}, grouped).front());
  const auto set = [&](uint32_t tag, uint8_t value) { UpdateMetadataOrDie(tag, value, session_.settings.get()); };

  session_.request.requested_stream_group_id = 1;
  set(ANDROID_CONTROL_CAPTURE_INTENT, ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE);
  EXPECT_EQ(session_.Choose(2), "2") << "no camera has led yet";
  EXPECT_EQ(session_.Choose(2), "5");
  set(rezaz_vendor_tags::kCalbrimVeskerLightFallback, 1);
  EXPECT_EQ(session_.Choose(2), "2") << "too dark";
  session_.request.requested_stream_group_id.reset();
  session_.request.requested_physical_cameras = {phone_->Camera(5)};
  EXPECT_EQ(session_.Choose(2), "5");
}

TEST_F(MulticamContextTest, TheFoldDecidesWhichFrontCameraLeads) {
  constexpr uint64_t kUnfolded = 0, kHalfOpen = 2, kFolded = 4;
  session_.logical_camera = 1;
  session_.streams = OfEach({6, 7}, Yuv(640, 480));
  for (const auto& [state, camera] : {std::pair(kFolded, "7"), {kUnfolded, "6"}, {kHalfOpen, "6"}, {kFolded, "7"}}) {
    session_.request.device_state = state;
    EXPECT_EQ(session_.Choose(1), camera);
  }
}

}  // namespace
}  // namespace rezaz
