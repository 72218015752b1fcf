// The node over the bench's camera model and a lens whose codes run from 200 on.
#include "rezaz/core/cpi/cpi_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/controllers/calibration_data/simulated_calibration_data_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/products/bench/camera_model/bench_camera_model.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr int32_t kReferenceDac = 200;

struct Lens : FocusConverter {
  StatusOr<RawFocusTarget> ConvertFocusRequest(const FocusRequest& request) override {
    if (request.position < 0) return InvalidArgumentError("no such position");
    return RawFocusTarget{.code = kReferenceDac + static_cast<int32_t>(request.position * 200)};
  }
};

struct Calibration : SimulatedCalibrationDataController {
  StatusOr<AutoFocusCalibration> GetAutoFocusCalibration(const float*) const override {
    return AutoFocusCalibration{.infinity_select_dac = kReferenceDac, .af_sensitivity = sensitivity};
  }
  int32_t sensitivity = 100;
};

class CpiNodeTest : public testing::Test {
 protected:
  CpiNodeTest() {
    record_.lens.intrinsic_calibration = {2600, 2600, 1990, 1510, 0};
    record_.lens.distortion = {0.1F, 0, 0, 0, 0};
    record_.lens.pose_rotation = {1, 0, 0, 0};
  }

  std::shared_ptr<CpiNode> MakeNode() {
    const CpiNodeSpec spec = {.has_af_input = true,
                              .has_ois_input = true,
                              .focal_length_mm = 4,
                              .sensor_width_mm = 6.4F,
                              .pixel_array_size = {4000, 3000}};
    const CpiNode::Controllers controllers = {std::make_shared<bench::BenchCameraModel>(), std::make_shared<Lens>(),
                                              calibration_};
    return std::make_shared<CpiNode>("cpi", spec, controllers, CameraId(&record_, 0, 0));
  }

  CameraCharacteristics record_;
  const std::shared_ptr<Calibration> calibration_ = std::make_shared<Calibration>();
};

std::shared_ptr<OisSamplePacket> Samples() {
  return OisSamplePacket::MakeReady({{.vsync_aligned_timestamp_ns = 10, .dac = {1, 2}, .offset = PointF(4, 8)},
                                     {.vsync_aligned_timestamp_ns = 20, .dac = {3, 4}, .offset = PointF(8, 0)},
                                     {.vsync_aligned_timestamp_ns = 30, .dac = {5, 6}}});
}

TEST_F(CpiNodeTest, AnswersEveryFrame) {
  const auto node = MakeNode();
  ExpectAnswersEveryFrame(node, {Feed(node->request(), [](int64_t frame) { return MakeRequest(frame); }),
                                 Feed(node->ois(), [](int64_t) { return Samples(); }),
                                 Feed(node->actuator_position(), [](int64_t) { return ActuatorPosition(0.5F); }),
                                 Feed(node->exposure_config(), [](int64_t) { return ExposureConfig(); }),
                                 Feed(node->shutter_notification(), [](int64_t) { return MakeShutter(1'000'000); })});
}

TEST_F(CpiNodeTest, IntrinsicsFollowLensAndStabiliser) {
  const auto node = MakeNode();
  FedNode fed(node);
  const auto intrinsics = [&](std::optional<float> lens, std::shared_ptr<OisSamplePacket> ois) {
    fed.Put(node->request(), MakeRequest(1));
    if (lens) fed.Put(node->actuator_position(), ActuatorPosition(*lens));
    if (ois != nullptr) fed.Put(node->ois(), ois);
    fed.Advance();
    return fed.Last<CameraModelData>(node->camera_model_data())->intrinsic_calibration;
  };
  EXPECT_THAT(intrinsics(std::nullopt, nullptr), ElementsAre(2500, 2500, 2000, 1500, 0));
  EXPECT_THAT(intrinsics(0.5F, Samples()), ElementsAre(2562.5F, 2562.5F, 2006, 1504, 0));
  EXPECT_THAT(intrinsics(-1, nullptr), ElementsAre(2500, 2500, 2000, 1500, 0));  // a position that is none
  const auto* const model = fed.Last<CameraModelData>(node->camera_model_data());
  EXPECT_THAT(model->GetMetadata()->GetEntryData<float>(ANDROID_LENS_DISTORTION), ElementsAre(0.1F, 0, 0, 0, 0));
}

TEST_F(CpiNodeTest, ValidationPassesOverFramesWhoseLensPositionIsUnknown) {
  const platform::ScopedProperty validates("vendor.camera.debug.enable_auto_feature_parity_validation", "true");
  const LogCapture log(android::base::WARNING);
  const auto node = MakeNode();
  FedNode fed(node);
  for (const std::optional<float> lens : {std::optional(0.F), std::optional<float>(), std::optional(0.5F)}) {
    fed.Put(node->request(), MakeRequest(1));
    if (lens) fed.Put(node->actuator_position(), ActuatorPosition(*lens));
    fed.Advance();
  }
  EXPECT_EQ(fed.Pattern(node->camera_model_data()), "xxx");
  EXPECT_EQ(log.text(), "");
}

TEST_F(CpiNodeTest, OtherCamerasKeepTheControllersIntrinsics) {
  const auto publish = [&] {
    const auto node = MakeNode();
    FedNode fed(node);
    fed.Put(node->request(), MakeRequest(1)).Put(node->ois(), Samples()).Advance();
    return fed.Last<CameraModelData>(node->camera_model_data())->intrinsic_calibration;
  };
  for (const LensType lens : {LensType::kWide, LensType::kTele, LensType::kNormal}) {
    record_.module_spec.lens_type = lens;
    EXPECT_EQ(publish()[0], 2500);
  }
  calibration_->sensitivity = 0;
  EXPECT_THAT(publish(), ElementsAre(2600, 2600, 1990, 1510, 0));
  calibration_->sensitivity = 100;
  record_.module_spec.position = CameraPosition::kFront;
  EXPECT_THAT(publish(), ElementsAre(2600, 2600, 1990, 1510, 0));
}

TEST_F(CpiNodeTest, GivesAModelForEachSampleOnRequest) {
  const auto node = MakeNode();
  FedNode fed(node);
  for (const uint8_t wanted : {0, 1}) {
    const auto settings = Settings().With(tags::kHighFrequencyCameraModel, wanted);
    fed.Put(node->request(), MakeRequest(1, settings.metadata)).Put(node->ois(), Samples()).Advance();
    const auto metadata = fed.Last<SharedMetadataSource>(node->high_freq_camera_model_data())->GetMetadata();
    EXPECT_THAT(metadata->GetEntryData<int64_t>(tags::kOisTimestamps), ElementsAre(10, 20, 30));
    EXPECT_THAT(metadata->GetEntryData<int32_t>(tags::kOisPositionsX), ElementsAre(1, 3, 5));
    EXPECT_THAT(metadata->GetEntryData<int32_t>(tags::kOisPositionsY), ElementsAre(2, 4, 6));
    EXPECT_EQ(metadata->GetFirst<uint8_t>(tags::kHighFrequencyCameraModel), wanted);
    const auto times = metadata->GetEntryData<int64_t>(tags::kCameraModelTimestamps);
    const auto intrinsics = metadata->GetEntryData<float>(tags::kCameraModelIntrinsics);
    if (wanted == 0) {
      EXPECT_THAT(times, IsEmpty());
      EXPECT_THAT(intrinsics, IsEmpty());
      continue;
    }
    EXPECT_THAT(times, ElementsAre(10, 20, 30));
    EXPECT_THAT(intrinsics,
                ElementsAre(2600, 2600, 1994, 1518, 0, 2600, 2600, 1998, 1510, 0, 2600, 2600, 1990, 1510, 0));
    EXPECT_EQ(metadata->GetEntryData<float>(tags::kCameraModelRotations).size(), 12u);
    EXPECT_EQ(metadata->GetEntryData<float>(tags::kCameraModelTranslations).size(), 9u);
  }
}

TEST_F(CpiNodeTest, AFailingControllerCostsOnlyTheModel) {
  const LogCapture log(android::base::WARNING);
  record_.lens.intrinsic_calibration.clear();
  const auto node = MakeNode();
  FedNode fed(node);
  fed.Put(node->request(), MakeRequest(1)).Advance();
  EXPECT_EQ(fed.Pattern(node->camera_model_data()), "-");
  EXPECT_EQ(fed.Pattern(node->high_freq_camera_model_data()), "x");
  EXPECT_THAT(log.text(), testing::HasSubstr("CPI controller process error on frame 0"));
}

TEST_F(CpiNodeTest, NeedsAController) {
  const DeviceContext device;
  EXPECT_EQ(CpiNode::Make("cpi", {}, device, CameraId(&record_, 0, 0)).status(),
            UnavailableError("CpiController is unavailable"));
}

}  // namespace
}  // namespace rezaz
