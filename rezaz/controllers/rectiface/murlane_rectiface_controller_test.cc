#include "rezaz/controllers/rectiface/murlane_rectiface_controller.h"

#include <algorithm>
#include <cmath>
#include <future>
#include <iterator>
#include <limits>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "platform/android/properties.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/rectiface/identity_rectiface_controller.h"
#include "rezaz/core/data_types/face_detect_data_impl.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::FloatNear;
namespace tags = rezaz_vendor_tags;

constexpr uint32_t kLead = 0;
constexpr uint32_t kFollower = 3;
constexpr Rect kArray(0, 0, 4000, 3000);
constexpr char kMargin[] = "vendor.camera.sim.preview_margin";
constexpr int kColumns = 33;
constexpr int kMiddleRow = 16 * kColumns;

std::shared_ptr<Image> MakePicture(HeapAllocator& heap, const Status& status = OkStatus()) {
  const auto format = ImageFormat::Make({64, 48}, HalPixelFormat::YCBCR_420_888);
  auto image = *AllocateImage(heap, GetSoftwareFenceFactory(), {}, AllocationSpec(*format, kAllocHeap), {"picture"});
  image->SignalFences(status);
  return image;
}

// Gives heap memory for every use.
class AnyUseAllocator : public HeapAllocator {
 public:
  AnyUseAllocator() : HeapAllocator("masks") {}
  StatusOr<Allocation> Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                SourceLocation location) override {
    return HeapAllocator::Allocate(AllocationSpec(*spec.image_format(), kAllocHeap), metadata, location);
  }
};

class MurlaneRectifaceControllerTest : public testing::Test {
 protected:
  MurlaneRectifaceControllerTest() {
    characteristics_[0].module_spec = {CameraPosition::kRear, LensType::kNormal};
    characteristics_[1].module_spec = {CameraPosition::kRear, LensType::kTele};
  }

  CameraId IdOf(uint32_t camera) const { return {&characteristics_[camera == kLead ? 0 : 1], camera, camera}; }

  RectifaceContextOptions MakeOptions(uint32_t camera = kLead) const {
    return {.camera_id = IdOf(camera),
            .logical_camera_id = IdOf(camera),
            .input_frame_size = {64, 48},
            .active_array_size = {kArray.width(), kArray.height()},
            .sensor_mode_crop = kArray,
            .focal_length_mm = 6,
            .sensor_width_mm = 8,
            .mesh_size = {kColumns, kColumns}};
  }

  // The phone turns by a hundredth of a radian more with each request.
  RectifaceControllerInput MakeInput(uint32_t request_id, uint32_t camera = kLead) {
    const int64_t start = int64_t{request_id} * 33'000'000;
    const auto metadata = std::make_shared<CameraMetadataImplementation>();
    UpdateMetadataOrDie(tags::kMeshWarpMode, int32_t{1}, metadata.get());
    return {.request_id = request_id,
            .camera_id = IdOf(camera),
            .request_metadata = metadata,
            .video_stabilization_mode = 1,
            .start_of_exposure_timestamp = start,
            .exposure_time = Milliseconds(10),
            .scaler_crop_region = kArray,
            .reference_region = kArray,
            .raw_to_yuv_crop = kArray,
            .gyro_sample_packet = std::make_shared<GyroSamplePacket>(std::vector<BufferedMotionSample>{
                {.timestamp_ns = start + 1, .x = 0.3}, {.timestamp_ns = start + 20'000'000, .x = 0.3}}),
            .yuv_image = MakePicture(heap_)};
  }

  // One at the right, a fifth of the picture wide, and perhaps another at the left.
  static std::shared_ptr<rezaz_api::FaceDetectData> MakeFaces(size_t count = 1) {
    std::vector<rezaz_api::DetectedFace> found = {{.id = 1, .rectangle = {3100, 1100, 3900, 1900}},
                                                  {.id = 2, .rectangle = {100, 1100, 900, 1900}}};
    found.resize(count);
    const auto faces = std::make_shared<FaceDetectDataImpl>();
    faces->Complete({.faces = std::move(found)});
    return faces;
  }

  static void MakeMulticam(uint32_t camera, RectifaceControllerInput& input) {
    const auto metadata = std::make_shared<CameraMetadataImplementation>();
    EXPECT_OK(CopyAllMetadata(*input.request_metadata, metadata.get()));
    const MulticamState state = {.current_camera_id = camera,
                                 .lead_camera_id = kLead,
                                 .num_active_cameras = 2,
                                 .num_followers = 1,
                                 .followers = {{{kFollower, 1}}}};
    UpdateMetadataOrDie(tags::kMulticamState, state.bytes(), metadata.get());
    input.request_metadata = metadata;
  }

  HeapAllocator heap_{"heap"};
  std::array<CameraCharacteristics, 2> characteristics_;
};

TEST_F(MurlaneRectifaceControllerTest, AFaceAtTheSideIsDrawnNarrowerLittleByLittleAndTheRestAsItIs) {
  constexpr uint32_t kFirstFace = 7, kSecondFace = 17, kBypassed = 20;  // where that costs too much power
  MurlaneRectifaceController controller({});
  const auto context = *controller.CreateContext(MakeOptions());
  for (uint32_t request = 5; request <= kBypassed; ++request) {
    RectifaceControllerInput input = MakeInput(request);
    input.video_stabilization_mode = 0;
    if (request >= kFirstFace) input.face_detection = MakeFaces(request >= kSecondFace ? 2 : 1);
    input.rectiface_mesh_bypassed = request == kBypassed;
    const auto output = context->Process(input);
    ASSERT_OK(output);
    ASSERT_TRUE(output->warp_mesh->IsDone());
    const std::vector<float>& mesh = output->warp_mesh->mesh();
    const auto strength_since = [&](uint32_t first) {
      return request == kBypassed || request < first ? 0 : std::min((request + 1 - first) * 33 / 250., 1.);
    };
    // Two columns from a face's middle are a sixteenth of the width. There the lens draws out by 1 / cos.
    const double shift = (std::hypot(1, 0.5) - 1) * 8192 / 16;
    EXPECT_NEAR(mesh[kMiddleRow + 26], strength_since(kFirstFace) * -shift, 0.1) << request;
    EXPECT_NEAR(mesh[kMiddleRow + 6], strength_since(kSecondFace) * shift, 0.1) << request;
    for (const int column : {0, 16, 32}) EXPECT_NEAR(mesh[kMiddleRow + column], 0, 0.01) << request;
    EXPECT_THAT(std::span(mesh).subspan(mesh.size() / 2), Each(FloatNear(0, 0.01f)));
  }
}

TEST_F(MurlaneRectifaceControllerTest, ThePictureStaysStillWhenAFaceIsMissedInAFewFrames) {
  constexpr uint32_t kMissed[] = {12, 15, 16, 17}, kGone = 20, kForgotten = 36;
  MurlaneRectifaceController controller({});
  const auto context = *controller.CreateContext(MakeOptions());
  std::vector<float> with_face;
  for (uint32_t request = 1; request <= kForgotten; ++request) {
    RectifaceControllerInput input = MakeInput(request);
    input.video_stabilization_mode = 0;
    if (request < kGone && std::ranges::find(kMissed, request) == std::end(kMissed)) input.face_detection = MakeFaces();
    const auto output = context->Process(input);
    ASSERT_OK(output);
    const std::vector<float>& mesh = output->warp_mesh->mesh();
    if (request == kMissed[0] - 1) with_face = mesh;
    if (request >= kMissed[0] && request < kGone) EXPECT_EQ(mesh, with_face) << request;
    if (request == kForgotten) EXPECT_NEAR(mesh[kMiddleRow + 26], 0, 0.01);
  }
  EXPECT_LT(with_face[kMiddleRow + 26], -50);
}

TEST_F(MurlaneRectifaceControllerTest, StabilisationMovesTheWindowAndTellsTheApplication) {
  const platform::ScopedProperty margin(kMargin, "0.0625");
  MurlaneRectifaceController controller({});
  EXPECT_EQ(controller.GetEisCropRatio(false), 0.0625f);
  const auto context = *controller.CreateContext(MakeOptions());
  ASSERT_OK(context->Process(MakeInput(1)));
  const auto moved = context->Process(MakeInput(2));
  ASSERT_OK(moved);
  const float shift = moved->warp_mesh->mesh()[0] / 8192;
  EXPECT_GT(shift, 0.005f);
  EXPECT_THAT(moved->warp_mesh_metadata->GetEntryData<float>(tags::kStabilizationResult),
              ElementsAre(testing::Gt(0.5f), 0.5f, FloatNear(0.875f, 1e-4f), FloatNear(0.875f, 1e-4f)));
  const auto crop = moved->eis_result->GetCropRoi();
  ASSERT_OK(crop);
  EXPECT_GT(crop->crop_window.left(), 250);
  EXPECT_NEAR(crop->crop_window.width(), 3500, 0.1);
  EXPECT_EQ(crop->margin, RectF(0, 0, 4000, 3000));
  // x and y of each vertex in turn, in pixels.
  const auto published = moved->warp_mesh_metadata->GetEntryData<float>(tags::kMeshWarpData);
  ASSERT_EQ(published.size(), 2u * kColumns * kColumns);
  EXPECT_NEAR(published[0], shift * 4000, 0.01);
  EXPECT_NEAR(published[1], 0, 0.01);

  RectifaceControllerInput off = MakeInput(3);
  off.video_stabilization_mode = 0;
  const auto whole_view = context->Process(off);
  ASSERT_OK(whole_view);
  EXPECT_NEAR(whole_view->warp_mesh->mesh()[0], -8192 / 2. * (1 / 0.875 - 1), 0.1);
}

TEST_F(MurlaneRectifaceControllerTest, TheTrackedPointIsTurnedWithATelePictureOfTheSpecificAspectRatio) {
  const platform::ScopedProperty margin(kMargin, "0.0625");
  struct Case {
    const char* aspect_ratio;
    uint32_t camera;
    bool is_turned;
  };
  for (const auto& [aspect_ratio, camera, is_turned] :
       {Case{"1.3333", kFollower, true}, Case{"1.7778", kFollower, false}, Case{"1.3333", kLead, false}}) {
    const platform::ScopedProperty property("vendor.camera.support_specific_stream_aspect_ratio", aspect_ratio);
    MurlaneRectifaceController controller({});
    const auto context = *controller.CreateContext(MakeOptions(camera));
    ASSERT_OK(context->Process(MakeInput(1, camera)));
    const auto moved = context->Process(MakeInput(2, camera));
    ASSERT_OK(moved);
    const auto result = moved->warp_mesh_metadata->GetEntryData<float>(tags::kStabilizationResult);
    ASSERT_EQ(result.size(), 4u);
    EXPECT_GT(result[is_turned ? 1 : 0], 0.501f) << aspect_ratio << " " << camera;
    EXPECT_EQ(result[is_turned ? 0 : 1], 0.5f) << aspect_ratio << " " << camera;
  }
}

TEST_F(MurlaneRectifaceControllerTest, ACameraThatComesBackBringsItsNewSensorMode) {
  MurlaneRectifaceController controller({});
  const auto companion = *controller.CreateContext(MakeOptions(kFollower));  // goes on
  ASSERT_OK(controller.CreateContext(MakeOptions()));
  RectifaceContextOptions options = MakeOptions();
  options.sensor_mode_crop = Rect(0, 750, 4000, 2250);
  const auto context = *controller.CreateContext(options);
  const auto window = context->GetGyroQueryInterval(
      {.start_of_exposure = 1000, .exposure_time = {}, .rolling_shutter_skew = Milliseconds(10)}, std::nullopt);
  EXPECT_EQ(window, (SampleQueryWindow{1000, 1000 + 7'500'000}));
}

TEST_F(MurlaneRectifaceControllerTest, AFrameThatTheLibraryCannotHaveRepeatsTheLastMesh) {
  MurlaneRectifaceController controller({});
  const auto context = *controller.CreateContext(MakeOptions());
  for (const uint32_t request : {1, 2}) ASSERT_OK(context->Process(MakeInput(request)));
  const auto last = context->Process(MakeInput(3));
  ASSERT_OK(last);
  ASSERT_NE(last->warp_mesh->mesh()[0], 0);
  const LogCapture log(android::base::WARNING);
  std::vector<RectifaceControllerInput> inputs = {MakeInput(4), MakeInput(5), MakeInput(2)};
  inputs[0].yuv_image = nullptr;
  inputs[1].yuv_image = MakePicture(heap_, InternalError("lost"));
  for (const RectifaceControllerInput& input : inputs) {
    const auto output = context->Process(input);
    ASSERT_OK(output);
    EXPECT_EQ(output->warp_mesh->mesh(), last->warp_mesh->mesh()) << input.request_id;
  }
  EXPECT_THAT(log.text(), testing::HasSubstr("out-of-order"));
  EXPECT_EQ(context->Process({.is_frame_dropped = true}).status().code(), StatusCode::kAborted);
  EXPECT_OK(context->Process(MakeInput(6)));
}

TEST_F(MurlaneRectifaceControllerTest, AFailureOfTheLibraryFailsThatFrameAlone) {
  const platform::ScopedProperty fault("vendor.camera.sim.library_fault_frame", "1");
  MurlaneRectifaceController controller({});
  const auto context = *controller.CreateContext(MakeOptions());
  EXPECT_OK(context->Process(MakeInput(5)));
  EXPECT_EQ(context->Process(MakeInput(6)).status().code(), StatusCode::kInternal);
  EXPECT_OK(context->Process(MakeInput(7)));
}

TEST_F(MurlaneRectifaceControllerTest, TheLeadWaitsForItsFollowerAndARoutedRecordForNobody) {
  const platform::ScopedProperty nominal_time("vendor.camera.sim.timeout_scale", "1");
  const LogCapture log(android::base::WARNING);  // of a wait that ended in vain
  MurlaneRectifaceController controller({});
  const auto lead = *controller.CreateContext(MakeOptions(kLead));
  const auto follower = *controller.CreateContext(MakeOptions(kFollower));
  RectifaceControllerInput lead_input = MakeInput(1);
  RectifaceControllerInput follower_input = MakeInput(1, kFollower);
  MakeMulticam(kLead, lead_input);
  MakeMulticam(kFollower, follower_input);
  auto waiting = std::async(std::launch::async, [&] { return follower->Process(follower_input); });
  EXPECT_OK(lead->Process(lead_input));
  const auto output = waiting.get();
  ASSERT_OK(output);
  EXPECT_THAT(output->warp_mesh->mesh(), Each(0));
  EXPECT_EQ(output->eis_result, nullptr);

  lead_input = MakeInput(2);
  MakeMulticam(kLead, lead_input);
  lead_input.multicam_sync_enabled = true;
  EXPECT_OK(lead->Process(lead_input));
  EXPECT_EQ(log.text(), "");
}

TEST_F(MurlaneRectifaceControllerTest, TheBlendingMaskIsCompleteWhenItIsGiven) {
  MurlaneRectifaceController controller({});
  RectifaceContextOptions options = MakeOptions();
  options.is_first_party = true;  // so the first frame is rectified too
  options.blending_mask_size = {64, 48};
  options.allocator = std::make_shared<AnyUseAllocator>();
  const auto context = *controller.CreateContext(options);
  const auto output = context->Process(MakeInput(1));
  ASSERT_OK(output);
  ASSERT_NE(output->blending_mask, nullptr);
  EXPECT_TRUE(output->blending_mask->IsDone());
  const auto mapped = Image::MappedImage::Make(*output->blending_mask, BufferAccessMode::kRead);
  ASSERT_OK(mapped);
  EXPECT_EQ((*mapped)->GetPointer(0)[0], 128);
}

TEST_F(MurlaneRectifaceControllerTest, BypassedAndAsIdentityItLeavesThePictureAsItIs) {
  const platform::ScopedProperty bypass("vendor.camera.debug.bypass_rectiface", "1");
  MurlaneRectifaceController bypassed({});
  IdentityRectifaceController identity;
  for (RectifaceController* const controller : std::initializer_list<RectifaceController*>{&bypassed, &identity}) {
    RectifaceContextOptions options = MakeOptions();
    options.mesh_size = controller->GetWarpMeshSize();
    const auto context = *controller->CreateContext(options);
    RectifaceControllerInput input = MakeInput(1);
    input.face_detection = MakeFaces();
    const auto output = context->Process(input);
    ASSERT_OK(output);
    EXPECT_EQ(output->warp_mesh->size(), controller->GetWarpMeshSize());
    EXPECT_THAT(output->warp_mesh->mesh(), Each(0));
    EXPECT_TRUE(output->warp_mesh->IsDone());
  }
}

TEST_F(MurlaneRectifaceControllerTest, OnlyAVirtualTeleLimitsTheCrop) {
  MurlaneRectifaceController controller({});
  EXPECT_EQ(controller.GetTeleMinCropRange(IdOf(kFollower), true), std::nullopt);
  characteristics_[1].module_spec.instance = SensorInstance::kVirtual;
  EXPECT_EQ(controller.GetTeleMinCropRange(IdOf(kFollower), false), std::nullopt);
  EXPECT_EQ(controller.GetTeleMinCropRange(IdOf(kFollower), true),
            std::pair(0.8066667f, std::numeric_limits<float>::infinity()));
}

}  // namespace
}  // namespace rezaz
