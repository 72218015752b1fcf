#include "rezaz/core/tuning/tuning_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/image/usage.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/utils/scaler/crop_calculator.h"
#include "rezaz_iq/common_tuning_point.h"
#include "rezaz_iq/controller/test_support/tuning_files.h"

namespace rezaz {
namespace {

using rezaz_api::ExposureMode;
using ::testing::HasSubstr;

constexpr int32_t kPreview = 1;
constexpr int32_t kJpeg = 2;

struct Light : AwbFrameData {
  float GetCct() const override { return cct; }
  const rezaz_api::ColorCorrectionTransformParams& GetColorCorrectionTransform() const override { return transform; }

  float cct = 4000;
  rezaz_api::ColorCorrectionTransformParams transform;
};

class TuningNodeTest : public testing::Test {
 protected:
  TuningNodeTest() {
    controller_->StartSignallingThread();
    ae_.led = std::make_shared<AeLedInfluence>(AeLedInfluence{0});
    ae_.tone_mapping = std::make_shared<AeToneMapping>(AeToneMapping{1, 2, 6});
    sensor_.analog_gain = 2;
    sensor_.isp_gain = 1.5;
    sensor_.exposure_time = Milliseconds(10);
  }

  void MakeNode(const TuningNodeSpec& spec) {
    GraphConfiguration streams;
    ASSERT_OK(streams.AddStream(camera_, {.stream_id = kPreview,
                                          .format = HalPixelFormat::YCBCR_420_888,
                                          .width = 640,
                                          .height = 480,
                                          .usage = kUsageGpuTexture}));
    ASSERT_OK(streams.AddStream(camera_,
                                {.stream_id = kJpeg, .format = HalPixelFormat::BLOB, .width = 1600, .height = 1200}));
    node_ =
        std::make_shared<TuningNode>("tuning", controller_, nullptr, streams, spec, camera_, LensDescription(), kJpeg);
    node_->sensor_mode_info().Set({{3200, 2400}, {15, 30}, {15, 30}});
    node_->SetPreScalerCropCalculator(std::make_shared<CropCalculator>(
        camera_, ScalerSpec{.supported_scale_ratio = {0.125f, 1}}, nullptr, std::nullopt, std::nullopt, 3));
  }

  RequestPayload Request(absl::flat_hash_set<int32_t> streams = {kPreview}) const {
    return RequestPayload(std::make_shared<GraphRequestParam>(GraphRequestParam{
        .physical_camera_id = camera_, .requested_output_streams = std::move(streams), .request_settings = settings_}));
  }

  std::shared_ptr<AwbFrameData> Awb() const { return std::make_shared<Light>(light_); }

  FedNode& PutLight(FedNode& fed) {
    return fed.Put(node_->exposure_configs(), exposure_)
        .Put(node_->ae_frame_data(), ae_)
        .Put(node_->awb_frame_data(), Awb())
        .Put(node_->sensor_per_frame_property(), sensor_);
  }

  const CommonTuningPoint& LastPoint(const FedNode& fed) {
    return CommonTuningPoint::From(*fed.Last<TuningPointSet>(node_->tuning_point_set())->GetFirstExposure());
  }

  // So that what was sent is done.
  void Advance(FedNode& fed, int frames = 1, PowerMode mode = PowerMode::kUndefined) {
    fed.Advance(frames, mode);
    WaitForSignals();
    fed.Advance(0);
  }
  void WaitForSignals() {
    controller_->StopSignallingThread();
    controller_->StartSignallingThread();
  }

  const CameraCharacteristics characteristics_;
  const CameraId camera_{&characteristics_, 0, 0};
  const std::shared_ptr<TuningController> controller_ = TuningFiles().MakeController();
  const std::shared_ptr<CameraMetadataImplementation> settings_ = std::make_shared<CameraMetadataImplementation>();
  ExposureConfig exposure_;
  AeFrameData ae_;
  Light light_;
  SensorProperties sensor_;
  std::shared_ptr<TuningNode> node_;
};

TEST_F(TuningNodeTest, AnswersEveryFrame) {
  MakeNode({.dump_flags = {.proto = true}});
  const LogCapture quiet;
  ExpectAnswersEveryFrame(node_,
                          {Feed(node_->request(), [&](int64_t) { return Request(); }),
                           Feed(node_->exposure_configs(), [&](int64_t) { return exposure_; }),
                           Feed(node_->ae_frame_data(), [&](int64_t) { return ae_; }),
                           Feed(node_->awb_frame_data(), [&](int64_t) { return Awb(); }),
                           Feed(node_->sensor_per_frame_property(), [&](int64_t) { return sensor_; })},
                          [&] { WaitForSignals(); });
}

TEST_F(TuningNodeTest, CoordinatesFollowTheFrameAndOutlastAGap) {
  MakeNode({.has_actuator_position = true});
  FedNode fed(node_);
  exposure_.exposure_control_mode = 1;
  UpdateMetadataOrDie(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, 200, settings_.get());
  Advance(PutLight(fed).Put(node_->request(), Request()).Put(node_->actuator_position(), ActuatorPosition(0.25f)));
  TuningCoordinates expected = {.cct = 4000,
                                .real_gain = 6,
                                .exp_ratio = 1,
                                .mired_cct = 250,
                                .scaler_ratio = 1,
                                .pre_scaler_ratio = 1,
                                .frame_count = 1,
                                .exposure_time_msecs = 10,
                                .drc_gain = 2,
                                .dark_boost = 3,
                                .portrait_gain = 1,
                                .ltm_digital_gain = 1,
                                .lens_position = 0.5f,
                                .zavav_ratio = 1,
                                .inv_scaler_ratio = 1,
                                .inv_pre_scaler_ratio = 1};
  EXPECT_EQ(LastPoint(fed).GetCoordinates(), expected);

  const LogCapture log;
  Advance(fed.Put(node_->request(), Request()));
  expected.frame_count = 2;
  EXPECT_EQ(LastPoint(fed).GetCoordinates(), expected);

  Advance(fed, 1, PowerMode::kStandby);
  Advance(PutLight(fed).Put(node_->request(), Request()), 1, PowerMode::kNormal);
  expected.frame_count = 1;
  expected.lens_position = 0.25f;
  EXPECT_EQ(LastPoint(fed).GetCoordinates(), expected);
}

// The first frame may lack its white balance, and lens shading has no table for an aperture of 0.
TEST_F(TuningNodeTest, TheApertureIsKnownBeforeTheLight) {
  MakeNode({.amberlyn_value = 1.7f});
  FedNode fed(node_);
  const LogCapture log;
  Advance(fed.Put(node_->request(), Request()));
  EXPECT_EQ(LastPoint(fed).GetCoordinates().amberlyn_value, 1.7f);
}

TEST_F(TuningNodeTest, TheScalersSayWhichStreamIsTunedFor) {
  MakeNode({.has_preview_scaler_request = true, .has_pre_scaler_request = true});
  FedNode fed(node_);
  const NormalizedCrop zoom(0.125f, 0.125f, 0.75f, 0.75f);
  const ScalerRequest pre = {{ScalerOutputSpec{.size = {1600, 1200}}}, zoom};
  const ScalerRequest main = {{ScalerOutputSpec{.size = {640, 480}, .stream_id = kPreview},
                               ScalerOutputSpec{.size = {1600, 1200}, .jpeg_input = true}},
                              zoom};
  const auto run = [&](absl::flat_hash_set<int32_t> streams) -> const CommonTuningPoint& {
    Advance(PutLight(fed)
                .Put(node_->request(), Request(streams))
                .Put(node_->pre_scaler_request(), pre)
                .Put(node_->preview_scaler_request(), main));
    return LastPoint(fed);
  };
  const CommonTuningPoint& preview = run({kPreview});
  EXPECT_EQ(preview.use_case().stream_mode(), rezaz_api::StreamMode::kStillPreview);
  EXPECT_NEAR(preview.GetCoordinates().pre_scaler_ratio, 1.5, 0.01);
  EXPECT_NEAR(preview.GetCoordinates().scaler_ratio, 2.5, 0.01);
  EXPECT_EQ(run({kPreview, kJpeg}).use_case().stream_mode(), rezaz_api::StreamMode::kStillSnapshot);
}

TEST_F(TuningNodeTest, BadLightOrCropDropsTheFrame) {
  MakeNode({.has_pre_scaler_request = true});
  FedNode fed(node_);
  const LogCapture log;
  for (const auto& [cct, crop_width] : {std::pair(0.5f, 1.0f), {1.0f, 0.0f}, {1.0f, 1.0f}}) {
    light_.cct = cct;
    const ScalerRequest pre = {{ScalerOutputSpec{.size = {1600, 1200}}}, {0, 0, crop_width, 1}};
    Advance(PutLight(fed).Put(node_->request(), Request()).Put(node_->pre_scaler_request(), pre));
  }
  EXPECT_EQ(fed.Pattern(node_->tuning_point_set()), "--x");
  EXPECT_EQ(fed.Pattern(node_->response_metadata()), "--x");
  EXPECT_THAT(log.text(), HasSubstr("CCT value 0.5 smaller than min 1"));
}

TEST_F(TuningNodeTest, ABatchSharesOneSetAllOfWhosePointsAreSignalled) {
  MakeNode({.window_skip = 2, .dump_flags = {.proto = true}, .output_exposure_mode = ExposureMode::kDualExposure});
  FedNode fed(node_);
  sensor_.exposure_set.emplace().exposures = ExposureSetBase<SensorRegisterExposure>(ExposureMode::kDualExposure);
  sensor_.long_analog_gain = 5;
  sensor_.long_exposure_time = Milliseconds(20);
  Advance(PutLight(fed).Put(node_->request(), Request()), 2);
  ASSERT_EQ(fed.Pattern(node_->tuning_point_set()), "xx");
  EXPECT_EQ(fed.Pattern(node_->response_metadata()), "x-");
  const TuningPointSet& points = *fed.Last<TuningPointSet>(node_->tuning_point_set());
  EXPECT_OK(Fence::GetStatus(*points.GetFence()));
  EXPECT_EQ(points.GetLastExposure()->GetCoordinates().real_gain, 5);
  EXPECT_EQ(points.GetLastExposure()->GetZavavRatio(), 5);
  EXPECT_EQ(fed.Last<CamDataDump>(node_->cam_data_dump())->metadata.at(1)->exposure_type, 2);
}

}  // namespace
}  // namespace rezaz
