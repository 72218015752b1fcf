#include "rezaz/controllers/face_detection/ensemble_face_detection_controller.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <latch>
#include <vector>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "platform/algorithms/face/ensemble_detector.h"
#include "platform/android/properties.h"
#include "platform/test_support/rounds.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/external_task/external_task_controller_impl.h"
#include "rezaz/controllers/face_detection/face_detection_engine.h"
#include "rezaz/controllers/face_detection/test_support/face_image.h"

namespace rezaz {
namespace {

constexpr Size kImageSize = {640, 480};
constexpr FaceBox kFace = {240, 120, 152, 208};

FaceDetectionContextOptions SessionOf(CameraPosition position = CameraPosition::kRear) {
  return {.specification = {.image_size = {4000, 3000},
                            .position = position,
                            .focal_length = 4,
                            .sensor_size = {6.4f, 4.8f}},
          .frame_rate = {30, 30}};
}

// The ways in which a detection can be run.
struct Way {
  const char* name;
  bool use_thread_pool;
  bool external_tasks;
  const char* worker_thread;
};
constexpr Way kWays[] = {{"pool on external tasks", true, true, "true"},
                         {"pool with threads", true, false, "true"},
                         {"worker thread", false, true, "true"},
                         {"inline", false, true, "false"}};

EnsembleFaceDetectionController::Options OptionsOf(const Way& way) {
  return {.external_tasks = way.external_tasks ? std::make_shared<ExternalTaskControllerImpl>(2) : nullptr,
          .use_thread_pool = way.use_thread_pool};
}

TEST(EnsembleFaceDetectionControllerTest, FindsTheFaceInEveryWay) {
  for (const Way& way : kWays) {
    SCOPED_TRACE(way.name);
    const platform::ScopedProperty worker("vendor.camera.debug.enable_face_detection_worker_thread", way.worker_thread);
    EnsembleFaceDetectionController controller(OptionsOf(way));
    for (const bool has_face : {true, false}) {
      const auto context = *controller.AcquireContext(SessionOf());
      const auto image = MakeFaceImage(kImageSize, has_face ? std::optional(kFace) : std::nullopt);
      for (int64_t frame = 0; frame < 3; ++frame) {
        const auto found = *context->Process({.frame_number = frame, .image = image});
        EXPECT_FALSE(found->reused);
        ASSERT_EQ(found->faces.size(), has_face);
        if (!has_face) continue;
        const rezaz_api::DetectedFace& face = found->faces[0];
        EXPECT_EQ(face.id, 1);
        EXPECT_GT(face.score, 60);
        EXPECT_NEAR(face.rectangle.left(), kFace.left, 8);
        EXPECT_NEAR(face.rectangle.right(), kFace.left + kFace.width, 8);
        EXPECT_EQ(face.uncovered_rectangle, face.rectangle);
        EXPECT_EQ(face.landmarks.size(), 6u);
      }
    }
  }
}

// The search is spread over images.
TEST(EnsembleFaceDetectionControllerTest, FindsAFaceOfAnySizeAnywhereInHalfASecond) {
  const platform::ScopedProperty never_late("vendor.camera.debug.enable_face_detection_worker_thread", "false");
  EnsembleFaceDetectionController controller({.use_thread_pool = false});
  for (const int width : {40, 60, 85, 130, 200, 300}) {
    const int height = width * 4 / 3;
    const int hair = width / 8;
    for (const auto& [across, down] : {std::pair(0.f, 0.f), {1.f, 0.f}, {0.5f, 0.4f}, {0.f, 1.f}, {1.f, 1.f}}) {
      const FaceBox face = {static_cast<int>(std::lerp(hair, kImageSize.width - width - hair, across)),
                            static_cast<int>(std::lerp(hair, kImageSize.height - height - hair, down)), width, height};
      SCOPED_TRACE(testing::Message() << width << " pixels wide, at " << face.left << ", " << face.top);
      const auto context = *controller.AcquireContext(SessionOf());
      const auto image = MakeFaceImage(kImageSize, face);
      std::vector<rezaz_api::DetectedFace> faces;
      for (int64_t frame = 0; frame < 18 && faces.empty(); ++frame) {
        faces = (*context->Process({.frame_number = frame, .image = image}))->faces;
      }
      ASSERT_EQ(faces.size(), 1u);
      EXPECT_NEAR(faces[0].rectangle.width(), width, 0.2 * width);
      EXPECT_NEAR((faces[0].rectangle.left() + faces[0].rectangle.right()) / 2, face.left + width / 2., 0.1 * width);
    }
  }
}

// `get_luma` says what is at a place in the box, as fractions of it.
void Draw(const FaceBox& box, std::optional<uint8_t> get_luma(float across, float down), std::vector<uint8_t>& luma) {
  for (int y = 0; y < box.height; ++y) {
    for (int x = 0; x < box.width; ++x) {
      const auto drawn = get_luma((x + 0.5f) / box.width, (y + 0.5f) / box.height);
      if (drawn) luma[(box.top + y) * kImageSize.width + box.left + x] = *drawn;
    }
  }
}

// All of them would hold up the frames.
TEST(EnsembleDetectorTest, OfACrowdTheLargestFacesCountAlsoWhenTheyComeLast) {
  constexpr int kPerRow = 7, kRows = 4;
  constexpr FaceBox kNear = {250, 150, 135, 180};
  std::vector<uint8_t> luma(kImageSize.area(), 60);
  const auto detector = zova::face::driver::EnsembleDetector::CreateEnsembleDetector();
  const auto look = [&] {
    zova::face::driver::DetectorOutput output;
    for (int i = 0; i < 36; ++i) output = detector->Detect({.luma = luma.data(), .luma_stride = kImageSize.width}, {});
    return output.faces;
  };
  for (int i = 0; i < kPerRow * kRows; ++i) {
    Draw({20 + i % kPerRow * 90, 20 + i / kPerRow * 115, 60, 80}, GetFaceLuma, luma);
  }
  EXPECT_EQ(look().size(), 10u);
  Draw(kNear, GetFaceLuma, luma);
  const auto faces = look();
  EXPECT_LE(faces.size(), 10u);
  EXPECT_TRUE(std::ranges::any_of(faces, [&](const auto& face) { return face.x1 - face.x0 > kNear.width; }));
}

std::optional<uint8_t> GetSmileyLuma(float across, float down) {
  if (std::hypot(2 * across - 1, 2 * down - 1) > 1) return std::nullopt;
  const float aside = std::abs(across - 0.5f);
  const bool is_eye = std::hypot(aside - 0.2f, down - 0.36f) < 0.1f;
  const bool is_mouth = aside < 0.2f && std::abs(down - 0.72f) < 0.04f;
  return is_eye || is_mouth ? 30 : 200;
}

// There is no time to look closely at all of them, and in a still picture the same ones look most like faces each time.
TEST(EnsembleDetectorTest, FindsThePersonAmongSmileysThatLookMoreLikeFaces) {
  constexpr int kPerRow = 10, kRows = 6;
  constexpr FaceBox kPerson = {130, 10, 48, 48};
  std::vector<uint8_t> luma(kImageSize.area(), 60);
  for (int i = 0; i < kPerRow * kRows; ++i) {
    const FaceBox smiley = {10 + i % kPerRow * 60, 10 + i / kPerRow * 76, 48, 64};
    if (smiley.left != kPerson.left || smiley.top != kPerson.top) Draw(smiley, GetSmileyLuma, luma);
  }
  Draw(kPerson, GetFaceLuma, luma);
  const auto detector = zova::face::driver::EnsembleDetector::CreateEnsembleDetector();
  std::vector<zova::face::driver::Track> faces;
  for (int i = 0; i < 90 && faces.empty(); ++i) {
    faces = detector->Detect({.luma = luma.data(), .luma_stride = kImageSize.width}, {}).faces;
  }
  ASSERT_EQ(faces.size(), 1u);
  EXPECT_NEAR((faces[0].x0 + faces[0].x1) / 2, kPerson.left + kPerson.width / 2, 8);
  EXPECT_NEAR((faces[0].y0 + faces[0].y1) / 2, kPerson.top + kPerson.height / 2, 8);
}

// Reports one face for each image, whose id is the frame's number, once the gate is open.
class GatedEngine final : public FaceDetectionEngine {
 public:
  explicit GatedEngine(SoftwareFence& gate) : gate_(gate) {}
  StatusOr<FaceDetections> Process(const FaceDetectionContextInput& input) override {
    RETURN_IF_ERROR(Fence::WaitWithTimeout(&gate_, InfiniteDuration()));
    return FaceDetections{.faces = {{.id = static_cast<int32_t>(input.frame_number)}}};
  }

 private:
  SoftwareFence& gate_;
};

TEST(EnsembleFaceDetectionControllerTest, ALateFrameGetsTheLastFacesAndTheEndWaitsForTheDetector) {
  const platform::ScopedProperty impatient("vendor.camera.sim.timeout_scale", "1");
  for (const Way& way : kWays) {
    if (way.worker_thread == std::string_view("false")) continue;  // never late
    SCOPED_TRACE(way.name);
    SoftwareFence gate;
    auto options = OptionsOf(way);
    options.engine_factory = [&] { return std::make_unique<GatedEngine>(gate); };
    EnsembleFaceDetectionController controller(options);
    auto context = *controller.AcquireContext(SessionOf());
    const auto image = MakeFaceImage(kImageSize, kFace);
    const auto detect = [&](int64_t frame) { return *context->Process({.frame_number = frame, .image = image}); };
    std::atomic<bool> returned = false;
    const auto return_slowly = [&](Image*) {
      SleepFor(Milliseconds(20));
      returned = true;
    };

    const auto none = detect(1);  // nothing was found before
    EXPECT_TRUE(none->reused);
    EXPECT_TRUE(none->faces.empty());
    gate.Signal(OkStatus());
    std::shared_ptr<const FaceDetections> found;
    for (int64_t frame = 2; found == nullptr || found->reused; ++frame) found = detect(frame);
    const int32_t last_id = found->faces.at(0).id;

    gate.ResetFence();
    const auto reused =
        *context->Process({.frame_number = 1000, .image = std::shared_ptr<Image>(image.get(), return_slowly)});
    EXPECT_TRUE(reused->reused);
    EXPECT_EQ(reused->faces.at(0).id, last_id);
    EXPECT_FALSE(found->reused) << "a result that was handed out has changed";

    std::thread opener([&] {
      SleepFor(Milliseconds(5));  // the end is most likely waiting by then; either order must be clean
      gate.Signal(OkStatus());
    });
    context.reset();
    EXPECT_TRUE(returned) << "the image outlives the session, and may outlive its allocator";
    opener.join();
  }
}

TEST(EnsembleFaceDetectionControllerTest, EveryDetectorComesBack) {
  EnsembleFaceDetectionController controller({.detector_count = 1});
  for (int i = 0; i < 50; ++i) {
    auto context = controller.AcquireContext(SessionOf());
    ASSERT_THAT(context, IsOk());
    EXPECT_EQ(controller.AcquireContext(SessionOf()).status().code(), StatusCode::kResourceExhausted);
    context->reset();
    EXPECT_EQ(controller.AcquireContext(SessionOf(CameraPosition::kRemote)).status().code(),
              StatusCode::kInvalidArgument);
  }
  const platform::ScopedProperty own("vendor.camera.debug.session_bound_face_detection_detector", "true");
  const auto first = controller.AcquireContext(SessionOf());
  EXPECT_THAT(controller.AcquireContext(SessionOf()), IsOk());
}

TEST(EnsembleFaceDetectionControllerTest, WantsImagesOfTheNearerShape) {
  const EnsembleFaceDetectionController controller({});
  EXPECT_EQ(controller.GetExpectedScaledImageSize({4000, 3000}), Size(640, 480));
  EXPECT_EQ(controller.GetExpectedScaledImageSize({1920, 1080}), Size(640, 360));
}

}  // namespace
}  // namespace rezaz
