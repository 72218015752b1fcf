// The controller over the simulated library, whose calibration says what it was given.
#include "rezaz/controllers/autocal/prebuilt_autocal_controller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <thread>

#include "platform/android/properties.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/memory/make_image.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;

// The numbers of the cameras also give their frames away: MakeInput fills the luma with ten times
// the number, so that the simulated library reports 20.0 for kWide and 40.0 for kTele.
constexpr uint32_t kWide = 2, kTele = 4;
constexpr char kData[] = "/data/vendor/camera/";
constexpr char kPersist[] = "/mnt/vendor/persist/camera/rear/";
constexpr char kFactoryFile[] = "multi_cam_calibration.combined.proto";

// A file that cannot be read counts as "none", so that a test can also expect that a file was not
// written.
std::string Read(const std::string& path) { return ReadFile(DevicePath(path)).value_or("none"); }

// The controller carries its calibration over from one instance to the next through files. Each
// test therefore starts and ends with empty folders, as it would otherwise continue what an
// earlier one had found.
class AutocalControllerTest : public testing::Test {
 protected:
  AutocalControllerTest() {
    for (const char* folder : {kData, kPersist}) {
      std::filesystem::remove_all(DevicePath(folder));
      EXPECT_OK(RecursivelyCreateDir(DevicePath(folder)));
    }
  }
  ~AutocalControllerTest() override {
    for (const char* folder : {kData, kPersist}) std::filesystem::remove_all(DevicePath(folder));
  }

  // The camera state names kWide as the lead whichever camera the frame is from, and two active
  // cameras unless told otherwise. With one active camera the controller refuses the frame.
  static AutocalInputData MakeInput(uint32_t camera, uint32_t request, uint32_t active_cameras = 2) {
    MulticamState state;
    state.current_camera_id = camera;
    state.lead_camera_id = kWide;
    state.num_active_cameras = active_cameras;
    auto settings = std::make_shared<CameraMetadataImplementation>();
    UpdateMetadataOrDie(rezaz_vendor_tags::kMulticamState, state.bytes(), settings.get());
    constexpr Size kSize = {64, 32};
    // A YUV 4:2:0 picture takes one and a half bytes per pixel, here 64 * 32 * 3 / 2 = 3072. The
    // first 2048 of them are the luma, which is the part filled below.
    const auto buffer = std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), kSize.width * kSize.height * 3 / 2,
                                                              BufferCompression::kNone, GetDoneFenceFactory());
    std::fill_n(buffer->data(), kSize.width * kSize.height, 10 * camera);
    return {.framework_request_id = request,
            .camera_id = camera,
            .request_metadata = settings,
            .yuv_image = *MakeYuv420Image(kSize, {}, buffer)};
  }

  // One request with both cameras' frames together. What was calibrated, or empty.
  std::string Calibrate(AutocalContext& context, uint32_t request) {
    // The other camera's frame travels as the follower of the first, so one call brings the whole
    // pair and no second context has to come to the rendezvous.
    AutocalInputData input = MakeInput(kWide, request);
    input.follower = std::make_shared<AutocalInputData>(MakeInput(kTele, request));
    return Calibrate(context, input);
  }
  // The calibration that Process hands out does not prove a run, since it may be one that was kept
  // from before. The library's context file does: its count, such as "runs 3", changes with a run.
  // So the file is compared before and after.
  std::string Calibrate(AutocalContext& context, const AutocalInputData& input) {
    const std::string before = Read(std::string(kData) + "auto_calibration_context.proto");
    std::string calibration;
    context.Process(input, &calibration);
    return Read(std::string(kData) + "auto_calibration_context.proto") != before ? calibration : "";
  }

  static std::unique_ptr<AutocalContext> Acquire(AutocalController& controller, bool require_af = false) {
    return *controller.AcquireContext({.require_af = require_af});
  }
};

// Without the property for a higher frequency, runs lie at least 600 requests apart: after the one
// at 90, request 689 is refused and 690 is served.
TEST_F(AutocalControllerTest, RunsNowAndThenAndContinuesAfterARestart) {
  {
    PrebuiltAutocalController controller(0);
    EXPECT_THAT(controller.AcquireContext({.algorithm_type = 2}), StatusIs(StatusCode::kInvalidArgument));
    auto context = Acquire(controller);
    for (const auto& [request, runs] :
         {std::pair(0, false), {89, false}, {90, true}, {91, false}, {689, false}, {690, true}}) {
      EXPECT_EQ(!Calibrate(*context, request).empty(), runs) << request;
    }
    // The old context has to go before the new one is acquired. Only then is the controller
    // without any context for a moment, and the request numbers start afresh: 90 runs again
    // although the last run was at 690.
    context = nullptr;
    context = Acquire(controller);
    EXPECT_THAT(Calibrate(*context, 89), IsEmpty());
    EXPECT_THAT(Calibrate(*context, 90), HasSubstr("camera 2 luma 20.0 size 64x32"));
  }
  EXPECT_THAT(Read(std::string(kData) + "auto_calibration.combined.proto"), HasSubstr("camera 4 luma 40.0"));
  // The three runs are those at 90 and 690 of the first session and at 90 of the second.
  EXPECT_EQ(Read(std::string(kData) + "auto_calibration_context.proto"), "runs 3");

  // The property has to be set before the controller is made, which keeps its interval as a
  // constant. Runs may then be 90 requests apart, as 90 and 180 show below.
  const platform::ScopedProperty often("vendor.camera.debug.enable_autocal_higher_frequency", "true");
  PrebuiltAutocalController restarted(0);
  const auto context = Acquire(restarted);
  std::string calibration;
  // An input without a frame cannot lead to a run, so what comes back here is the calibration that
  // the previous controller left on the disk.
  context->Process({}, &calibration);
  EXPECT_THAT(calibration, HasSubstr("camera 4 luma 40.0"));
  EXPECT_THAT(Calibrate(*context, 90), HasSubstr("camera 2"));
  EXPECT_THAT(Calibrate(*context, 180), HasSubstr("camera 2"));
  // The library's own count goes on over the restart: three runs before it and two after.
  EXPECT_EQ(Read(std::string(kData) + "auto_calibration_context.proto"), "runs 5");
}

TEST_F(AutocalControllerTest, TheFactorysCalibrationIsKeptBeforeItIsReplaced) {
  const std::string factory = std::string(kPersist) + kFactoryFile;
  const std::string backup = std::string(kPersist) + "backup_" + kFactoryFile;
  PrebuiltAutocalController controller(PrebuiltAutocalController::kSourcePersist);
  auto context = Acquire(controller);
  Calibrate(*context, 90);
  EXPECT_EQ(Read(factory), "none");  // without a copy nothing is written

  ASSERT_OK(WriteFileAtomically(DevicePath(factory), "from the factory"));
  // The second round finds a calibration of the controller's own in the factory's file. The backup
  // must still hold the factory's text then, so it is not made anew at each run.
  for (const uint32_t request : {690, 1290}) {
    EXPECT_THAT(Calibrate(*context, request), HasSubstr("camera 2"));
    EXPECT_EQ(Read(backup), "from the factory");
    EXPECT_THAT(Read(factory), HasSubstr("camera 2"));
  }
}

TEST_F(AutocalControllerTest, TheLibraryLearnsHowLensAndStabiliserStandAndHowFarThingsAre) {
  PrebuiltAutocalController controller(0);
  const auto context = Acquire(controller);
  AutocalInputData input = MakeInput(kWide, 1);
  input.raw_lens_positions = {300, 412};
  // Request 1 is too early for a run, but its last lens position, 412, is remembered for the
  // camera. The input for request 90 is made anew and brings no position, so the 412 expected
  // below can only come from here.
  context->Process(input, nullptr);  // the lens rests from now on

  input = MakeInput(kWide, 90);
  input.crop = NormalizedCrop(0.25F, 0.5F, 0.25F, 0.25F);
  input.focus_distance = 2.5F;
  input.sensor_temperature = 31;
  input.ois_samples = OisSamplePacket::MakeReady({{.vsync_aligned_timestamp_ns = 1, .dac = {3, -4}}});
  // The surest target of a zone counts, and the later one of two alike.
  input.ranging = std::make_shared<RangingResults>(
      RangingResults{.multi_target = {.valid = true,
                                      .targets_per_zone = 3,
                                      .zones = {{.target_count = 3}, {.target_count = 0}, {.target_count = 1}},
                                      .targets = {{.distance = 100, .confidence = 0.5F},
                                                  {.distance = 200, .confidence = 0.5F},
                                                  {.distance = 300, .confidence = 0.4F},
                                                  {.distance = 400, .confidence = 1},
                                                  {.distance = 500, .confidence = 1},
                                                  {.distance = 600, .confidence = 1},
                                                  {.distance = 700, .confidence = 1}}}});
  input.follower = std::make_shared<AutocalInputData>(MakeInput(kTele, 90));
  const std::string calibration = Calibrate(*context, input);
  // The targets of all zones lie in one row, three places for each. Zone 0 has 100, 200 and 300
  // with confidences 0.5, 0.5 and 0.4, which gives 200. Zone 1 counts no targets and gives 0,
  // whatever its places hold. Zone 2 starts at place 2 * 3 = 6 and gives 700.
  EXPECT_THAT(calibration, HasSubstr("crop 0.25 0.5 0.25 0.25 focus 2.5 lens 412 ois 3 -4 temperature 31 ranging 200 "
                                     "0 700\n"));
  // Lens positions are kept by camera: the one of kWide must not be taken for kTele, which never
  // reported any.
  EXPECT_THAT(calibration, HasSubstr("lens unknown ois 0 0"));
}

TEST_F(AutocalControllerTest, CamerasWhoseFramesComeApartMeetUnlessOneLacksItsFrame) {
  const platform::ScopedProperty often("vendor.camera.debug.enable_autocal_higher_frequency", "true");
  PrebuiltAutocalController controller(0);
  const auto lead = Acquire(controller);
  const auto follower = Acquire(controller, /*require_af=*/true);
  // Brings the two frames of a request through separate contexts. If the follower goes first, its
  // call has to return before the lead's thread even starts, so it must leave its frame behind
  // without waiting. If the lead goes first, only its thread is started earlier; which frame
  // arrives first is open, and the result must not depend on it.
  const auto meet = [&](uint32_t request, std::optional<float> focus, bool lead_first) {
    AutocalInputData other = MakeInput(kTele, request);
    other.focus_distance = focus;
    std::string calibration;
    if (!lead_first) follower->Process(other, nullptr);
    std::thread thread([&] { calibration = Calibrate(*lead, MakeInput(kWide, request)); });
    if (lead_first) follower->Process(other, nullptr);
    // The thread writes to a local variable through a reference, so it has to end before that is
    // read and goes out of scope.
    thread.join();
    return calibration;
  };
  // The follower's context requires a focus distance, and this frame has none. That costs the pair
  // its run but does not hold up the next request: 91 is served, and 181 is again 90 later.
  EXPECT_THAT(meet(90, std::nullopt, true), IsEmpty());
  EXPECT_THAT(meet(91, 1, true), HasSubstr("camera 2"));
  EXPECT_THAT(meet(181, 1, false), HasSubstr("focus 1 "));
  // A camera that is alone is refused, and so is the pair right after it.
  EXPECT_THAT(Calibrate(*lead, MakeInput(kWide, 300, /*active_cameras=*/1)), IsEmpty());
  // The interval is not the reason for the refusals at 300 and 301, as both are more than 90 after
  // the run at 181. Request 301 fails because it directly follows the one at 300; 302 no longer
  // does.
  EXPECT_THAT(meet(301, 1, false), IsEmpty());
  EXPECT_THAT(meet(302, 1, false), HasSubstr("camera 4"));
}

TEST_F(AutocalControllerTest, ACameraThatNeverComesIsGivenUpAndNotWaitedForSoonAgain) {
  // The durations measured below are in real time, so the timeouts have to run at their full
  // length.
  const platform::ScopedProperty scale("vendor.camera.sim.timeout_scale", "1");
  PrebuiltAutocalController controller(0);
  const auto lead = Acquire(controller);
  // The input speaks of two active cameras but has no follower, and no second context delivers
  // one. The lead can therefore only wait until its time is up.
  const auto time = [&](uint32_t request) {
    const Time start = Now();
    EXPECT_THAT(Calibrate(*lead, MakeInput(kWide, request)), IsEmpty());
    return Now() - start;
  };
  EXPECT_GE(time(90), Milliseconds(360));
  // Request 179 is 89 after the failed wait and is turned away without another. At 180 the
  // distance is 90, and the lead waits again. The 600 between runs play no part, since no run has
  // taken place.
  EXPECT_LT(time(179), Milliseconds(300));
  EXPECT_GE(time(180), Milliseconds(360));
}

TEST_F(AutocalControllerTest, DumpsWhatItLookedAtAndCountsTheAttempts) {
  const platform::ScopedProperty dump("vendor.camera.debug.enable_autocal_data_dump", "true");
  // The count of an earlier session has to be there before the controller starts; the dump of the
  // first attempt is then named by 7, not 0.
  ASSERT_OK(WriteFileAtomically(DevicePath(std::string(kData) + "auto_calibration_attempts_count.txt"), "7"));
  PrebuiltAutocalController controller(0);
  auto context = Acquire(controller);
  Calibrate(*context, 90);
  const std::string prefix = std::string(kData) + "auto_calibration_attempt_7_camera_4";
  // The dump holds the luma without any padding: 64 * 32 bytes, each 10 * 4 = 40.
  EXPECT_EQ(Read(prefix + "_y_image.bin"), std::string(64 * 32, 40));
  EXPECT_THAT(Read(prefix + "_metadata.txt"), HasSubstr("has_vcm: 0\nvcm: 0\ncrop_min_x: 0\n"));
  // The count is read once the context is released. It is then 7 + 1 = 8, so the next session will
  // not write over these dumps.
  context = nullptr;
  EXPECT_EQ(Read(std::string(kData) + "auto_calibration_attempts_count.txt"), "8");
}

}  // namespace
}  // namespace rezaz
