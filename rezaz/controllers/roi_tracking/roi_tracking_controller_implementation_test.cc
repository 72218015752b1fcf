#include "rezaz/controllers/roi_tracking/roi_tracking_controller_implementation.h"

#include <filesystem>

#include "gtest/gtest.h"
#include "platform/android/properties.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/controllers/face_detection/test_support/face_image.h"
#include "rezaz/controllers/multicam/geometry/camera_model.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/controllers/multicam/selection/multicam_context.h"

namespace rezaz {
namespace {

using Request = rezaz_api::RoiTrackingRequest;
using Initiator = rezaz_api::RoiTrackingInitiator;

constexpr Size kArray = {1280, 960};
constexpr Size kImageSize = {320, 240};  // of an image that shows the middle of the array
const NormalizedCrop kMiddle = {0.25f, 0.25f, 0.5f, 0.5f};

// Knows how the cameras of the one logical camera map to one another, and nothing else.
struct KnownLenses : MulticamController {
  std::string GetName() const override { return "KnownLenses"; }
  std::shared_ptr<const CameraModelMap> GetCameraModelMap(const CameraId&) const override { return models; }

  CameraSet GetFovTransitionParticipants(const CameraId&, const CameraMetadata*, const std::vector<HwlStreamInfo>&,
                                         const std::shared_ptr<InternalCameraIdMap>&) override {
    return {};
  }
  CameraSet GetNonFovTransitionParticipants(const CameraId&, const CameraMetadata*, const std::vector<HwlStreamInfo>&,
                                            const std::shared_ptr<InternalCameraIdMap>&) override {
    return {};
  }
  uint32_t GetMaxActiveSensorCount() const override { return 2; }
  StatusOr<std::unique_ptr<MulticamContext>> CreateContext(const MulticamContextParams&) override {
    return UnimplementedError("");
  }
  Status SetActivationVote(const ActivationVote&) override { return OkStatus(); }
  Status SetActivationVotes(Span<const ActivationVote>, const CameraId&, bool) override { return OkStatus(); }
  void RemoveClientVotes(ActivationVoteClientId) override {}
  CameraFov GetCameraFov(uint32_t) const override { return CameraFov::kWide; }
  float GetSmoothTransitionParam(SmoothTransitionParam) const override { return 0; }
  StatusOr<uint32_t> GetSessionIndex(const CameraId&) const override { return 1; }
  void SetPerformanceAnalyzer(const CameraId&, CpaHandle) override {}
  bool IsTwoStageProcessingEnabled() const override { return false; }
  bool IsDeferFenceSignalEnabled() const override { return false; }

  const std::shared_ptr<CameraModelMap> models = std::make_shared<CameraModelMap>();
};

class RoiTrackingControllerTest : public testing::Test {
 protected:
  RoiTrackingContextOptions OptionsOf(uint32_t camera) const {
    return {.camera = CameraId(&record_, camera, camera), .active_array_size = kArray};
  }

  // An image whose subject has its centre there, in active-array pixels.
  static std::shared_ptr<Image> MakeImage(int x, int y) {
    return MakeFaceImage(kImageSize, FaceBox{(x - 320) / 2 - 30, (y - 240) / 2 - 40, 60, 80}, {.crop_region = kMiddle});
  }

  Status Run(RoiTrackingContext& context, Request request, Initiator initiator, std::shared_ptr<Image> image,
             std::optional<RectF> roi = std::nullopt) {
    RoiTrackingConfig config = {.tracking_request = request};
    if (roi) config.tracking_roi = {{.id = 7, .roi = roi}};
    outputs_.clear();
    return context.Process({.config = &config, .initiator = initiator, .image = std::move(image)}, outputs_);
  }

  static RectF BoxAt(int x, int y) { return RectF(x - 60, y - 80, x + 60, y + 80); }

  const CameraCharacteristics record_;
  RoiTrackingControllerImplementation controller_;
  RoiTrackingOutputs outputs_;
};

TEST_F(RoiTrackingControllerTest, FollowsARegionOfTheActiveArray) {
  const auto context = controller_.ConfigureForSession(OptionsOf(0));
  EXPECT_EQ(Run(*context, Request::kUpdate, Initiator::kAf, MakeImage(600, 480)).code(), StatusCode::kInternal);
  ASSERT_THAT(Run(*context, Request::kStart, Initiator::kAf, MakeImage(600, 480), BoxAt(600, 480)), IsOk());
  ASSERT_THAT(Run(*context, Request::kUpdate, Initiator::kAf, MakeImage(640, 500)), IsOk());
  ASSERT_EQ(outputs_.size(), 1u);
  const RoiTrackingResult result = outputs_[0]->results.at(0);
  EXPECT_EQ(result.id, 7u);
  ASSERT_TRUE(result.roi);
  EXPECT_NEAR(result.roi->left(), 580, 6);
  EXPECT_NEAR(result.roi->bottom(), 580, 6);
  EXPECT_EQ(outputs_[0]->previous_results.at(0).request, Request::kStart);

  ASSERT_THAT(Run(*context, Request::kHold, Initiator::kAf, MakeImage(0, 0)), IsOk());
  EXPECT_EQ(outputs_.at(0)->results.at(0).roi, result.roi);
  ASSERT_THAT(Run(*context, Request::kUpdate, Initiator::kAf, MakeImage(-900, 0)), IsOk());
  EXPECT_FALSE(outputs_.at(0)->results.at(0).roi) << "nothing is left to follow";

  ASSERT_THAT(Run(*context, Request::kStop, Initiator::kAf, MakeImage(0, 0)), IsOk());
  EXPECT_EQ(Run(*context, Request::kHold, Initiator::kAf, MakeImage(0, 0)).code(), StatusCode::kInternal);
}

TEST_F(RoiTrackingControllerTest, TheApplicationGoesFirst) {
  const auto image = MakeImage(600, 480);
  const auto context = controller_.ConfigureForSession(OptionsOf(0));
  const auto other_camera = controller_.ConfigureForSession(OptionsOf(1));
  const struct {
    RoiTrackingContext& context;
    Request request;
    Initiator initiator;
    bool may;
  } kSteps[] = {
      {*context, Request::kStart, Initiator::kAf, true},
      {*context, Request::kStart, Initiator::kAe, false},
      {*other_camera, Request::kUpdate, Initiator::kAf, false},
      {*other_camera, Request::kStart, Initiator::kAe, true},
      {*context, Request::kStart, Initiator::kZirAf, true},
      {*other_camera, Request::kStart, Initiator::kAe, false},
      {*other_camera, Request::kUpdate, Initiator::kZirAf, true},  // the zoom has switched cameras
      {*context, Request::kStart, Initiator::kAf, false},
      {*other_camera, Request::kStop, Initiator::kZirAf, true},
      {*context, Request::kStart, Initiator::kAf, true},
  };
  for (int step = 0; const auto& [who, request, initiator, may] : kSteps) {
    EXPECT_EQ(Run(who, request, initiator, image, BoxAt(600, 480)).ok(), may) << "step " << step;
    ++step;
  }
}

TEST_F(RoiTrackingControllerTest, ARegionIsCarriedOverToANewLensAlsoWhenItWasJustLost) {
  const CameraCharacteristics tele_record = {{CameraPosition::kRear, LensType::kTele}};
  RoiTrackingContextOptions wide = OptionsOf(0), tele = OptionsOf(1);
  tele.camera = CameraId(&tele_record, 1, 1);
  const auto lenses = std::make_shared<KnownLenses>();
  (*lenses->models)[wide.camera] = {
      .camera_id = wide.camera,
      .camera_fov_mapping_to_others = {{tele.camera, {.scale = {2, 2}, .offset = {-640, -480}}}}};
  (*lenses->models)[tele.camera] = {.camera_id = tele.camera};
  for (RoiTrackingContextOptions* const options : {&wide, &tele}) {
    options->multicam = lenses;
    options->logical_camera = wide.camera;
  }
  const auto wide_context = controller_.ConfigureForSession(wide);
  const auto tele_context = controller_.ConfigureForSession(tele);
  for (const bool is_lost : {false, true}) {
    SCOPED_TRACE(is_lost);
    ASSERT_THAT(Run(*wide_context, Request::kStart, Initiator::kZirAf, MakeImage(600, 480), BoxAt(600, 480)), IsOk());
    if (is_lost) ASSERT_THAT(Run(*wide_context, Request::kUpdate, Initiator::kZirAf, MakeImage(-900, 0)), IsOk());
    ASSERT_THAT(Run(*tele_context, Request::kUpdate, Initiator::kZirAf, MakeImage(560, 480)), IsOk());
    const RoiTrackingResult result = outputs_.at(0)->results.at(0);
    EXPECT_EQ(result.request, Request::kStart);
    EXPECT_EQ(result.id, 7u);
    ASSERT_TRUE(result.roi);
    EXPECT_NEAR(result.roi->left(), 440, 1);
    EXPECT_NEAR(result.roi->bottom(), 640, 1);
  }
  ASSERT_THAT(Run(*wide_context, Request::kStart, Initiator::kZirAf, MakeImage(600, 480), BoxAt(200, 200)), IsOk());
  for (int frame = 0; frame < 2; ++frame) {
    ASSERT_THAT(Run(*tele_context, Request::kUpdate, Initiator::kZirAf, MakeImage(560, 480)), IsOk());
    EXPECT_FALSE(outputs_.at(0)->results.at(0).roi) << "the new lens does not see it";
  }
}

TEST_F(RoiTrackingControllerTest, AStartOnAnOlderImageSavesTheNewestToo) {
  const platform::ScopedProperty dumps("vendor.camera.debug.roi_tracking_dump_image", "true");
  ASSERT_THAT(RecursivelyCreateDir(DevicePath("/data/vendor/camera")), IsOk());
  RoiTrackingControllerImplementation controller;
  const auto context = controller.ConfigureForSession(OptionsOf(0));
  RoiTrackingConfig config = {.tracking_request = Request::kStart, .tracking_roi = {{.id = 7, .roi = BoxAt(600, 480)}}};
  ASSERT_THAT(context->Process({.config = &config,
                                .initiator = Initiator::kZirAf,
                                .image = MakeImage(600, 480),
                                .frame_number = 5,
                                .current_image = MakeImage(620, 480),
                                .current_frame_number = 8},
                               outputs_),
              IsOk());
  const auto is_saved = [](const char* name) {
    return std::filesystem::exists(DevicePath(StrCat("/data/vendor/camera/FN_", name, "_320_240_YCBCR_420_888.yuv")));
  };
  EXPECT_TRUE(is_saved("5_START_TRACKING"));
  EXPECT_TRUE(is_saved("8_UPDATE_ROI"));
}

TEST_F(RoiTrackingControllerTest, ATrackerThatNobodyUsesBecomesFree) {
  const auto image = MakeImage(600, 480);
  const auto start = [&](RoiTrackingContext& context, Initiator initiator) {
    return Run(context, Request::kStart, initiator, image, BoxAt(600, 480)).ok();
  };
  const auto context = controller_.ConfigureForSession(OptionsOf(0));
  ASSERT_TRUE(start(*context, Initiator::kAf));
  for (int drop = 0; drop < 4; ++drop) {
    EXPECT_FALSE(start(*context, Initiator::kAe)) << drop;
    controller_.NotifyFrameDrop(OptionsOf(0).camera, Initiator::kAf, RoiTrackingDrop::kNoRequest, drop);
    controller_.NotifyFrameDrop(OptionsOf(1).camera, Initiator::kAf, RoiTrackingDrop::kNoRequest, drop);
  }
  EXPECT_TRUE(start(*context, Initiator::kAe));

  auto application = controller_.ConfigureForSession(OptionsOf(1));
  ASSERT_TRUE(start(*application, Initiator::kZirAf));
  controller_.ConfigureForSession(OptionsOf(0)).reset();  // another camera's end changes nothing
  EXPECT_FALSE(start(*context, Initiator::kAe));
  application.reset();
  EXPECT_TRUE(start(*context, Initiator::kAe));
}

}  // namespace
}  // namespace rezaz
