#include "rezaz/controllers/face_detection/face_ssd_engine.h"

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "platform/android/properties.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/face_detection/test_support/face_image.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;
using zova::face::driver::DetectorFrameInfo;
using zova::face::driver::DetectorImage;
using zova::face::driver::DetectorOutput;
using zova::face::driver::DetectorStaticMetadata;
using zova::face::driver::Track;

class ScriptedDetector final : public zova::face::driver::EnsembleDetector {
 public:
  void SetMode(int32_t) override {}
  void InitializeAsync(const DetectorStaticMetadata&) override {}
  void Initialize(const DetectorStaticMetadata&) override {}
  bool UpdateStaticMetadata(const DetectorStaticMetadata& metadata) override {
    updates.push_back(metadata);
    return true;
  }
  bool Reset() override { return true; }
  DetectorOutput Detect(const DetectorImage&, const DetectorFrameInfo&) override { return output; }
  void SetDebugLogging(bool) override {}
  void ReportStatistics() override {}
  void ReleaseResources() override {}

  DetectorOutput output;
  std::vector<DetectorStaticMetadata> updates;
};

constexpr FaceDetectionSpecification kFront = {.image_size = {4000, 3000},
                                               .position = CameraPosition::kFrontOuter,
                                               .focal_length = 4,
                                               .sensor_size = {6.4f, 4.8f}};

class FaceSsdEngineTest : public testing::Test {
 protected:
  FaceDetections Detect(const ThrottleDecision& throttle = ThrottleDecision::NoThrottle()) {
    return *engine_->Process({.image = image_, .throttle = throttle});
  }

  ScriptedDetector detector_;
  const std::unique_ptr<FaceDetectionEngineFaceSsd> engine_ = *FaceDetectionEngineFaceSsd::Create(kFront, &detector_);
  const std::shared_ptr<Image> image_ = MakeFaceImage({64, 48}, std::nullopt);
};

TEST_F(FaceSsdEngineTest, TurnsTracksIntoFaces) {
  const Track face = {.score = 870, .x0 = 100, .y0 = 100, .x1 = 200, .y1 = 300, .attributes = {{0, 1, 30}, {2, 1, 0}}};
  const auto pet = [](int32_t id, float kind) { return Track{.id = id, .attributes = {{0, 1, 5}, {1, 1, kind}}}; };
  detector_.output = {.faces = {face},
                      .heads = {face, {.id = 7}},
                      .uncovered = {face},
                      .pets = {pet(1, 0.9f), pet(2, 1.7f), pet(3, 2), {.id = 4}}};
  const FaceDetections found = Detect();
  ASSERT_EQ(found.faces.size(), 1u);
  const rezaz_api::DetectedFace& first = found.faces[0];
  EXPECT_EQ(first.id, 1);
  EXPECT_EQ(first.score, 87);
  EXPECT_EQ(first.rectangle, RectF(120, 140, 180, 260));
  EXPECT_EQ(first.attributes.at(1).type, rezaz_api::FaceAttributeType::kNonHuman);
  ASSERT_EQ(found.heads.size(), 2u);
  EXPECT_EQ(found.heads[0].uncovered_rectangle, first.rectangle);
  EXPECT_FALSE(found.heads[1].uncovered_rectangle);
  EXPECT_THAT(found.cats, ElementsAre(Field(&rezaz_api::DetectedFace::id, 2)));
  EXPECT_THAT(found.dogs, ElementsAre(Field(&rezaz_api::DetectedFace::id, 3)));

  detector_.output.uncovered.push_back(face);
  EXPECT_THAT(Detect().faces, IsEmpty());
}

TEST_F(FaceSsdEngineTest, TellsTheDetectorOfTheCameraAndTheFrameRate) {
  EXPECT_NEAR(detector_.updates.at(0).field_of_view, 90, 0.01);
  EXPECT_EQ(detector_.updates[0].camera_position, DetectorStaticMetadata::kFrontCamera);
  EXPECT_EQ(detector_.updates[0].frame_rate_cap, 30);
  for (int i = 0; i < 2; ++i) Detect(ThrottleDecision::FrameRateLimit(10));
  ASSERT_EQ(detector_.updates.size(), 2u) << "once for each change";
  EXPECT_EQ(detector_.updates[1].frame_rate_cap, 10);
}

TEST_F(FaceSsdEngineTest, AHigherLimitOfThePowerDoesNotLiftThatOfTheProperty) {
  const platform::ScopedProperty slow("vendor.camera.debug.enable_30fps_facessd", "false");
  ScriptedDetector detector;
  const auto engine = *FaceDetectionEngineFaceSsd::Create(kFront, &detector);
  for (const float fps : {30.0f, 10.0f, 30.0f}) {
    EXPECT_OK(engine->Process({.image = image_, .throttle = ThrottleDecision::FrameRateLimit(fps)}));
  }
  std::vector<float> caps;
  for (const DetectorStaticMetadata& update : detector.updates) caps.push_back(update.frame_rate_cap);
  EXPECT_THAT(caps, ElementsAre(15, 10, 15));
}

TEST_F(FaceSsdEngineTest, RefusesWhatItCannotUse) {
  FaceDetectionSpecification blind = kFront;
  blind.sensor_size = {};
  EXPECT_EQ(FaceDetectionEngineFaceSsd::Create(blind, &detector_).status().code(), StatusCode::kInvalidArgument);
  EXPECT_EQ(engine_->Process({}).status().code(), StatusCode::kFailedPrecondition);
}

}  // namespace
}  // namespace rezaz
