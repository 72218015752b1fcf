/*
 * Runs the controller and its contexts frame by frame and checks the meshes, crops, blur kernels
 * and dumped records that come out. The fixture derives a frame from its request id alone, so
 * order and timing follow from the ids a test picks. Records in dump_data show what the library
 * was sent, and an empty dump stands for a frame it was not called for. Contexts made from one
 * controller share a session while one of them lives, so tests of several cameras hold on to
 * theirs.
 */
#include "rezaz/controllers/eis/murlane_eis_controller.h"

#include <future>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "platform/android/properties.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/murlane/mur_node_dump.h"

namespace rezaz {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::FloatNear;
using enum EisProcessType;

constexpr uint32_t kLead = 0;
constexpr uint32_t kFollower = 3;
constexpr Rect kArray(0, 0, 4000, 3000);

// Both at() and the cast to a reference throw, so a missing record or one of another type ends the
// test instead of giving an empty list.
std::vector<uint64_t> TagsOf(const CamDataDump& dump, size_t record) {
  const auto& data = dynamic_cast<const MurNodeDataMetadata&>(*dump.tuning_records.at(record).data);
  std::vector<uint64_t> tags;
  for (const MurNodeDataMetadata::Item& item : data.items) tags.push_back(item.tag);
  return tags;
}

class MurlaneEisControllerTest : public testing::Test {
 protected:
  MurlaneEisControllerTest() {
    // Both face the rear, since DescribeCamera gives a library_id to rear cameras alone.
    characteristics_[0].module_spec = {CameraPosition::kRear, LensType::kNormal};
    characteristics_[1].module_spec = {CameraPosition::kRear, LensType::kTele};
  }

  std::unique_ptr<EisContext> MakeContext(uint32_t camera = kLead, int32_t num_cameras = 1) {
    return MakeContext(controller_, camera, num_cameras);
  }
  // Any number but kLead gets the tele camera. More than one camera also turns synchronisation on,
  // which makes the context look for a follower.
  std::unique_ptr<EisContext> MakeContext(EisController& controller, uint32_t camera, int32_t num_cameras) {
    const CameraId id(&characteristics_[camera == kLead ? 0 : 1], camera, camera);
    // These give the numbers the tests expect: 6 mm of focal length on 8 mm of sensor and 4000
    // pixels is 6 / 8 * 4000 = 3000 pixels a radian, and a margin of 0.125 on each side leaves
    // 0.75 of the picture.
    return *controller.CreateContext({.camera_id = id,
                                      .logical_camera_id = id,
                                      .input_frame_size = {1920, 1080},
                                      .active_array_size = {kArray.width(), kArray.height()},
                                      .sensor_mode_crop = kArray,
                                      .focal_length_mm = 6,
                                      .sensor_width_mm = 8,
                                      .crop_margin = 0.125f,
                                      .mesh_size = controller.GetWarpMeshSize(),
                                      .multicam_sync_enabled = num_cameras > 1,
                                      .num_cameras = num_cameras});
  }

  // A frame that turns by a hundredth of a radian more than the one before it.
  EisControllerInput MakeInput(uint32_t request_id, EisProcessType type = kPreview) const {
    // Widened before the product, which would no longer fit 32 bits from request 131 on.
    const int64_t start = int64_t{request_id} * 33'000'000;
    const auto metadata = std::make_shared<CameraMetadataImplementation>();
    UpdateMetadataOrDie(ANDROID_CONTROL_VIDEO_STABILIZATION_MODE, uint8_t{1}, metadata.get());
    UpdateMetadataOrDie(ANDROID_SCALER_CROP_REGION, std::array{0, 0, 4000, 3000}, metadata.get());
    // The two gyro samples hold the same rate and span the 10 ms exposure but for its first
    // nanosecond, so the turn within it is 0.3 * 0.01 = 0.003 radians.
    return {.request_id = request_id,
            .physical_camera_id = kLead,
            .request_metadata = metadata,
            .process_type = type,
            .start_of_exposure = start,
            .exposure_time = Milliseconds(10),
            .gyro_sample_packet = std::make_shared<GyroSamplePacket>(std::vector<BufferedMotionSample>{
                {.timestamp_ns = start + 1, .x = 0.3}, {.timestamp_ns = start + 20'000'000, .x = 0.3}}),
            .scaled_yuv_crop = kArray,
            .raw_to_yuv_crop = kArray,
            .scaler_crop_region = kArray};
  }

  // Builds on MakeInput and copies its metadata into a new object, so that the stabilisation mode
  // and crop region stay beside the added state. The lead is kLead whichever camera the frame is
  // from.
  EisControllerInput MakeMulticamInput(uint32_t camera, uint32_t request_id) const {
    EisControllerInput input = MakeInput(request_id);
    input.physical_camera_id = camera;
    const auto metadata = std::make_shared<CameraMetadataImplementation>();
    EXPECT_OK(CopyAllMetadata(*input.request_metadata, metadata.get()));
    const MulticamState state = {.current_camera_id = camera, .lead_camera_id = kLead, .num_active_cameras = 2};
    UpdateMetadataOrDie(rezaz_vendor_tags::kMulticamState, state.bytes(), metadata.get());
    input.request_metadata = metadata;
    return input;
  }

  // Fresh objects for each call, so that a fence or a mesh left by one frame cannot pass for the
  // result of another.
  EisControllerOutput MakeOutput() const {
    return {.warp_mesh = std::make_shared<WarpMesh>(controller_.GetWarpMeshSize()),
            .eis_result = std::make_shared<EisResult>(),
            .video_gmv = std::make_shared<TnrAlignStats>(),
            .dump_data = std::make_shared<CamDataDump>()};
  }

  HeapAllocator heap_{"heap"};
  std::array<CameraCharacteristics, 2> characteristics_;
  // Default settings, so no test here sends records of how the cameras map to one another.
  MurlaneEisController controller_{{}};
};

TEST_F(MurlaneEisControllerTest, ThePreviewsCallGivesTheCropAndTheVideosTheKernels) {
  const auto context = MakeContext();
  const EisControllerOutput output = MakeOutput();
  ASSERT_OK(context->Process(heap_, MakeInput(7), output));
  EXPECT_TRUE(output.warp_mesh->IsDone());
  EXPECT_THAT(output.eis_result->result_values,
              ElementsAre(0.5f, 0.5f, FloatNear(0.75f, 1e-5f), FloatNear(0.75f, 1e-5f)));
  const auto crop = output.eis_result->GetCropRoi();
  ASSERT_OK(crop);
  // An eighth off each side: 4000 * 0.125 = 500 and 3000 * 0.125 = 375, which leaves 500 to 3500
  // and 375 to 2625.
  EXPECT_EQ(crop->crop_window, RectF(500, 375, 3500, 2625));
  EXPECT_EQ(crop->margin, RectF(0, 0, 4000, 3000));
  EXPECT_FALSE(output.eis_result->GetBlurKernel().ok());

  EisControllerOutput video = MakeOutput();
  // Both calls of a frame share one result: the preview's fills in the crop, and the video's adds
  // the kernel to the same object.
  video.eis_result = output.eis_result;
  ASSERT_OK(context->Process(heap_, MakeInput(7, kVideo), video));
  EXPECT_TRUE(video.warp_mesh->IsDone() && video.video_gmv->IsDone());
  // 0.3 rad/s for 10 ms, 3000 pixels a radian.
  EXPECT_THAT(*output.eis_result->GetBlurKernel(), ElementsAre(FloatNear(9, 0.01f), 0));
}

TEST_F(MurlaneEisControllerTest, AFrameOutOfOrderRepeatsTheLastMesh) {
  const auto context = MakeContext();
  for (const uint32_t request_id : {1, 2, 3}) {
    ASSERT_OK(context->Process(heap_, MakeInput(request_id), MakeOutput()));
  }
  const EisControllerOutput newest = MakeOutput();
  ASSERT_OK(context->Process(heap_, MakeInput(4), newest));
  // Without this the comparison below could hold between two meshes of zeros and prove nothing.
  EXPECT_NE(newest.warp_mesh->mesh()[0], 0);

  const EisControllerOutput late = MakeOutput();
  ASSERT_OK(context->Process(heap_, MakeInput(2), late));
  EXPECT_EQ(late.warp_mesh->mesh(), newest.warp_mesh->mesh());
  EXPECT_TRUE(late.eis_result->result_fence.IsSignaled());
  EisControllerInput dropped = MakeInput(3);
  dropped.is_frame_dropped = true;
  // The output is empty, so a dropped frame must return before anything is written to it.
  EXPECT_OK(context->Process(heap_, dropped, {}));
}

TEST_F(MurlaneEisControllerTest, AFailureOfTheLibraryFailsThatFrameAlone) {
  // The 1 counts the frames from zero and is not a request id: the second frame, request 6, is the
  // one that fails.
  const platform::ScopedProperty fault("vendor.camera.sim.library_fault_frame", "1");
  const auto context = MakeContext();
  ASSERT_OK(context->Process(heap_, MakeInput(5), MakeOutput()));
  const EisControllerOutput failed = MakeOutput();
  EXPECT_THAT(context->Process(heap_, MakeInput(6), failed), StatusIs(StatusCode::kInternal));
  // Neither fence is signalled on failure, so a caller has to go by the status and not wait for
  // them.
  EXPECT_FALSE(failed.warp_mesh->IsDone() || failed.eis_result->result_fence.IsSignaled());
  EXPECT_OK(context->Process(heap_, MakeInput(7), MakeOutput()));
}

TEST_F(MurlaneEisControllerTest, TheLeadSendsTheFollowersDataAndTheFollowerStaysAsItIs) {
  const auto lead = MakeContext(kLead, 2);
  const auto follower = MakeContext(kFollower, 2);
  const EisControllerOutput lead_output = MakeOutput();
  const EisControllerOutput follower_output = MakeOutput();
  // The follower runs on a thread of its own because the lead's call may wait for its input.
  // Should the lead's assertion return early, the future's destructor still waits for the thread,
  // before the objects it refers to are gone.
  auto waiting = std::async(std::launch::async,
                            [&] { return follower->Process(heap_, MakeMulticamInput(kFollower, 1), follower_output); });
  ASSERT_OK(lead->Process(heap_, MakeMulticamInput(kLead, 1), lead_output));
  ASSERT_OK(waiting.get());
  EXPECT_THAT(TagsOf(*lead_output.dump_data, 0),
              testing::IsSupersetOf({mur_tags::kCameraIdFollower.id(), mur_tags::kSensorCropInfoSecondary.id()}));
  // A mesh of zeros moves nothing. The follower's frame still gets a crop, checked below.
  EXPECT_THAT(follower_output.warp_mesh->mesh(), Each(0));
  EXPECT_TRUE(follower_output.dump_data->tuning_records.empty());
  EXPECT_EQ(follower_output.eis_result->GetCropRoi()->crop_window, RectF(500, 375, 3500, 2625));
}

TEST_F(MurlaneEisControllerTest, ARoutedRecordWaitsForNobody) {
  const platform::ScopedProperty nominal_time("vendor.camera.sim.timeout_scale", "1");
  const LogCapture log(android::base::WARNING);  // of a wait that ended in vain
  const auto context = MakeContext(kLead, 2);
  EisControllerInput input = MakeMulticamInput(kLead, 1);
  // Marked as routed but without a follower's input: the frame goes on alone at once instead of
  // waiting.
  input.is_multicam = true;
  EXPECT_OK(context->Process(heap_, input, MakeOutput()));
  input = MakeMulticamInput(kLead, 2);
  input.is_multicam = true;
  input.follower_input = std::make_shared<EisControllerInput>(MakeMulticamInput(kFollower, 2));
  const EisControllerOutput output = MakeOutput();
  ASSERT_OK(context->Process(heap_, input, output));
  EXPECT_THAT(TagsOf(*output.dump_data, 0), testing::Contains(mur_tags::kScalerCropRegionSecondary.id()));
  EXPECT_EQ(log.text(), "");

  // The first context still holds the session, so a repeated id could be taken for a frame out of
  // order.
  input.request_id = 3;
  const EisControllerOutput alone = MakeOutput();
  ASSERT_OK(MakeContext(kLead, 1)->Process(heap_, input, alone));  // does not synchronise
  EXPECT_THAT(TagsOf(*alone.dump_data, 0), testing::Not(testing::Contains(mur_tags::kScalerCropRegionSecondary.id())));
}

TEST_F(MurlaneEisControllerTest, BypassedItLeavesTheMiddleOfThePictureAsItIs) {
  // Has to be set before the controller is made, since the constructor reads it once; the
  // fixture's controller is already too old for it.
  const platform::ScopedProperty bypass("vendor.camera.debug.bypass_eis", "1");
  MurlaneEisController bypassed({});
  const auto context = MakeContext(bypassed, kLead, 1);
  const EisControllerOutput output = MakeOutput();
  ASSERT_OK(context->Process(heap_, MakeInput(1), output));
  EXPECT_THAT(output.warp_mesh->mesh(), Each(0));
  EXPECT_TRUE(output.dump_data->tuning_records.empty());
}

TEST_F(MurlaneEisControllerTest, ANewSessionBeginsAnew) {
  // The context is a temporary and the sole owner of its session, so both end with this statement.
  // Had the session lived on, request 1 would come after request 100 and just repeat its mesh.
  MakeContext()->Process(heap_, MakeInput(100), MakeOutput()).ok();
  const auto context = MakeContext();
  const EisControllerOutput output = MakeOutput();
  ASSERT_OK(context->Process(heap_, MakeInput(1), output));
  EXPECT_FALSE(output.dump_data->tuning_records.empty());  // not taken for one out of order
}

TEST_F(MurlaneEisControllerTest, OnlyA4kStreamGetsNoPixelsAroundIt) {
  // One row short of 4K, to pin the limit exactly; the width is the same in both sizes.
  const EisStaticInfo small = *controller_.GetStaticInfo({3840, 2159}, 0);
  const EisStaticInfo large = *controller_.GetStaticInfo({3840, 2160}, 0);
  EXPECT_EQ(small.pre_crop_margin, small.post_crop_margin);
  EXPECT_EQ(large.pre_crop_margin, 0);
  EXPECT_EQ(large.post_crop_margin, small.post_crop_margin);
}

}  // namespace
}  // namespace rezaz
