#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <time.h>

#include <map>

#include "host/test_support/measure.h"
#include "host/test_support/steadiness.h"
#include "platform/android/services/simulated_services.h"
#include "platform/test_support/rounds.h"
#include "platform/thread/mutex.h"

namespace host {
namespace {

constexpr uint32_t kStabilizationResult = 0x8300003e;

TEST(EisTest, TheVideoStandsStillAndThePreviewMovesHalf) {
  if (platform::kSanitized) GTEST_SKIP() << "A frame that comes too late under a sanitizer spoils the measure.";
  Wander shaking, steady;
  for (auto& [stabilised, wander] : {std::pair(false, &shaking), std::pair(true, &steady)}) {
    ShakingDevice device(kTablet);
    *wander = MeasureWander(device, 0, stabilised);
  }
  EXPECT_GT(shaking.video, 0.002);
  EXPECT_LT(steady.video, 0.0008);
  EXPECT_GT(steady.preview, 0.35 * shaking.preview);
  EXPECT_LT(steady.preview, 0.65 * shaking.preview);
}

// While no face is found to hold.
TEST(EisTest, TheFrontCamerasVideoStandsStillToo) {
  if (platform::kSanitized) GTEST_SKIP() << "A frame that comes too late under a sanitizer spoils the measure.";
  Wander wander[2];
  for (const bool stabilised : {false, true}) {
    ShakingDevice device(kTablet);
    wander[stabilised] = MeasureWander(device, 1, stabilised);
  }
  EXPECT_LT(wander[true].video, 0.3 * wander[false].video);
}

TEST(EisTest, OnlyAStabilisedVideoGivesUpItsBorder) {
  double whole_view = 0;
  {
    LoadedDevice device(kTablet, {"vendor.camera.sim.scene=spiral"});
    const auto session = device.Open(0, {"yuv:640x480"});
    session->SetExposure();
    whole_view = MeasureZoom(session->TakeSeries(8).back().image());
  }
  for (const bool stabilised : {false, true}) {
    LoadedDevice device(kTablet, {"vendor.camera.sim.scene=spiral"});
    const auto session = OpenVideo(device, 0, stabilised);
    const Photo photo = std::move(session->TakeSeries(8).back());
    const double shown = stabilised ? 0.75 : 1;
    for (const int stream : {kPreviewStream, kVideoStream}) {
      EXPECT_NEAR(MeasureZoom(photo.image(stream)) * shown / whole_view, 1, 0.01) << stream;
    }
    const auto result = photo.result->Get<float>(kStabilizationResult);
    const std::vector<float> values(result.begin(), result.end());
    EXPECT_THAT(values, testing::Pointwise(testing::FloatNear(0.01f), {0.5f, 0.5f, float(shown), float(shown)}));
  }
}

int64_t BootTime() {
  timespec now;
  clock_gettime(CLOCK_BOOTTIME, &now);
  return now.tv_sec * int64_t{1'000'000'000} + now.tv_nsec;
}

TEST(EisTest, TheVideoComesLaterThanThePreviewAndOnlyWhereItIsAskedFor) {
  constexpr int64_t kLookahead = 700'000'000;
  platform::Mutex mutex;
  std::map<std::pair<uint32_t, int32_t>, int64_t> arrivals;  // by frame and stream
  LoadedDevice device;
  const auto session = OpenVideo(device, 0, true, {.on_result = [&](const hal::CaptureResult& result, auto) {
                                   const platform::MutexLock lock(mutex);
                                   for (const auto& buffer : result.output_buffers) {
                                     arrivals[{result.frame_number, buffer.stream_id}] = BootTime();
                                   }
                                 }});
  const auto wants_video = [](int index) { return index % 3 == 0; };
  const auto photos = session->TakeSeries(40, [&](int index, hal::CaptureRequest& request) {
    if (!wants_video(index)) request.output_buffers.resize(1);
  });
  const platform::MutexLock lock(mutex);
  for (int i = 0; i < 40; ++i) {
    const Photo& photo = photos[i];
    const int64_t preview = arrivals.at({photo.number, kPreviewStream});
    ASSERT_EQ(photo.files.contains(kVideoStream), wants_video(i));
    if (!wants_video(i)) continue;
    const int64_t video = arrivals.at({photo.number, kVideoStream});
    EXPECT_GE(video - photo.shutter_ns, kLookahead) << i;
    EXPECT_LT(preview, video) << i;
  }
}

TEST(EisTest, AGyroscopeThatFallsSilentCostsNoFrame) {
  constexpr int kFrames = 12;
  LoadedDevice device(kTablet, {"vendor.camera.sim.timeout_scale=10"});
  {
    const auto session = OpenVideo(device, 0, true);
    session->Skip(kFrames);
    platform::GetSimulatedSensors()->Silence(aidl::android::hardware::sensors::SensorType::GYROSCOPE);
    for (const Photo& photo : session->TakeSeries(kFrames)) EXPECT_TRUE(photo.files.contains(kVideoStream));
  }
  EXPECT_THAT(device.warnings().Take(), testing::Contains(testing::HasSubstr("Failed to get non empty sample packet")));
}

TEST(EisTest, AFailureOfTheLibraryCostsOneFrame) {
  LoadedDevice device(kTablet, {"vendor.camera.sim.library_fault_frame=5"});
  device.warnings().TolerateLostFrames();  // the session's report may come after its close
  {
    const auto session = OpenVideo(device, 0, true);
    for (int i = 0; i < 12; ++i) ASSERT_EQ(session->watched().Submit(), android::OK);
    session->watched().WaitUntilAllEnded();
    EXPECT_EQ(session->watched().counts().good, 11);
  }
  EXPECT_THAT(device.warnings().Take(), testing::Not(testing::IsEmpty()));
}

TEST(EisTest, FramesInTheLookaheadEndWithAFlushOrAClose) {
  LoadedDevice device;
  auto session = OpenVideo(device, 0, true);
  for (int queued = 4; queued <= 24; queued += 10) {
    for (int i = 0; i < queued; ++i) ASSERT_EQ(session->watched().Submit(), android::OK);
    session->watched().Flush();
  }
  EXPECT_EQ(session->TakeSeries(3).size(), 3u);
  for (int i = 0; i < 12; ++i) ASSERT_EQ(session->watched().Submit(), android::OK);
  session->watched().Reopen();
  EXPECT_EQ(session->TakeSeries(3).size(), 3u);
  session.reset();
  device.warnings().Take();  // of frames that were cut off
}

}  // namespace
}  // namespace host
