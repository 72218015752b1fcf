#include <fmt/format.h>
#include <gtest/gtest.h>

#include "host/test_support/loaded_device.h"

namespace host {
namespace {

constexpr uint32_t kLogical = 0;
constexpr uint32_t kDecision = 0x83000084;          // whether a second camera should stream, ..., faces to sharpen
constexpr uint32_t kHasSecondPicture = 0x83000058;  // the ultra-wide streams beside the wide
constexpr char kWantsAdaptiveStream[] = "0x83000057=1";

std::string Zoom(float ratio) { return fmt::format("android.control.zoomRatio={}", ratio); }

std::unique_ptr<PhotoSession> OpenAdaptive(LoadedDevice& bench) {
  auto session = bench.Open(kLogical, {"yuv:640x480,preview"}, {.settings = {kWantsAdaptiveStream}});
  session->SetExposure();
  return session;
}

// One at a time: of several in flight, a camera that joins loses one.
Photo SkipSingly(PhotoSession& session, int count) {
  for (int i = 1; i < count; ++i) session.Skip(1);
  return std::move(session.Skip(1).front());
}

// Between the cameras, frames are routed to one node; or each camera has a node of its own.
class AdaptiveStream : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(RoutedAndNot, AdaptiveStream, testing::Bool());

TEST_P(AdaptiveStream, AFaceBringsInTheUltraWide) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=portrait"});
  // As each session reads it, whatever it was when the device started.
  bench.SetProperty("vendor.camera.debug.enable_multicam_routing", GetParam() ? "true" : "false");
  const auto session = OpenAdaptive(bench);
  session->Set({Zoom(1.5)});
  const Photo photo = SkipSingly(*session, 20);
  const auto decision = photo.result->Get<int32_t>(kDecision);
  ASSERT_EQ(decision.size(), 3u);
  EXPECT_EQ(decision[0], 1);
  EXPECT_EQ(decision[2], 1) << "face";
  EXPECT_EQ(photo.Get<uint8_t>(kHasSecondPicture), 1);

  session->Set({Zoom(6)});  // the tele leads, whose pictures need no help
  EXPECT_TRUE(SkipSingly(*session, 5).result->Get<int32_t>(kDecision).empty());
}

// Its statistics are wanted for that frame only, so the engine is told to rest while the sensor still starts.
TEST_P(AdaptiveStream, ACameraThatJoinsKeepsTheStatisticsOfItsFirstFrame) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=portrait",
                              fmt::format("vendor.camera.debug.enable_multicam_routing={}", GetParam())});
  const auto session = OpenAdaptive(bench);
  session->Set({Zoom(1.5)});
  EXPECT_EQ(session->Skip(16).back().Get<uint8_t>(kHasSecondPicture), 1);
}

// The ultra-wide joins while requests are in flight, and may have to end before its first frame.
TEST_P(AdaptiveStream, ACameraThatHasJustJoinedHoldsNoFlushOrCloseUp) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=portrait",
                              fmt::format("vendor.camera.debug.enable_multicam_routing={}", GetParam())});
  const auto session = OpenAdaptive(bench);
  bench.warnings().Tolerate("");  // the drivers report the frames that are cut off
  WatchedSession& watched = session->watched();
  for (const auto stop : {&WatchedSession::Flush, &WatchedSession::Reopen, &WatchedSession::Close}) {
    for (int i = 0; i < 8; ++i) {
      ASSERT_EQ(watched.Submit([](hal::CaptureRequest& request) {
        request.settings->Set<float>(ANDROID_CONTROL_ZOOM_RATIO, 1.5f);
      }),
                android::OK);
    }
    (watched.*stop)();
  }
  EXPECT_EQ(watched.counts().ended, watched.counts().accepted);
}

TEST(AlwaysOnStreaming, AfterTheTeleTheUltraWideStreamsOnWhereTheProductSaysSo) {
  for (const bool always_on : {false, true}) {
    SCOPED_TRACE(always_on);
    LoadedDevice bench(kBench, {fmt::format("vendor.camera.bench.always_on={}", always_on),
                                "vendor.camera.debug.maximum_active_sensor=3"});
    const auto session = OpenAdaptive(bench);
    session->Set({Zoom(6)});
    session->Skip(40);
    session->Set({Zoom(3)});
    const Photo photo = SkipSingly(*session, 10);
    EXPECT_EQ(photo.Get<int32_t>(kDecision), 0) << "there is no face";
    EXPECT_EQ(photo.Get<uint8_t>(kHasSecondPicture), always_on);
  }
}

// The sensors run on between single pictures, and nobody has asked for those frames.
TEST(AlwaysOnStreaming, APauseIsNoFault) {
  LoadedDevice bench(kBench, {"vendor.camera.bench.always_on=true", "vendor.camera.debug.maximum_active_sensor=3"});
  WatchedSession session(bench.camera(kLogical), bench.MakeStreams(kLogical, {"yuv:640x480,preview"}),
                         {.settings = {kWantsAdaptiveStream}});
  for (int i = 0; i < 36; ++i) {
    session.Submit([&](hal::CaptureRequest& request) {
      request.settings->Set<float>(ANDROID_CONTROL_ZOOM_RATIO, i < 12 ? 6 : 3);
    });
    session.WaitUntilAllEnded();
  }
  EXPECT_EQ(session.counts().good, 36);
}

}  // namespace
}  // namespace host
