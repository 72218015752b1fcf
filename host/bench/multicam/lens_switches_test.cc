#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <iterator>
#include <string>
#include <utility>

#include "host/test_support/loaded_device.h"
#include "platform/test_support/rounds.h"

namespace host {
namespace {

using testing::ContainsRegex;
using testing::Not;

// A camera that takes over waits for the last frames of the one before, and what it waits for is always given back: a
// wait that ran out would be reported.
TEST(LensSwitchesTest, NoneOfManyLosesARequestOrWaitsInVain) {
  // For the three lenses and the wide's twin, which has the same sensor; from each of them to each other.
  constexpr float kUltraWide = 0.6, kWide = 1.5, kTwin = 2.5, kTele = 6;
  constexpr float kZooms[] = {kWide, kTwin,      kTele, kUltraWide, kWide,      kTele,
                              kTwin, kUltraWide, kTwin, kWide,      kUltraWide, kTele};
  const int rounds = platform::Rounds(50);
  // The lead follows each zoom, however often that turns.
  LoadedDevice bench(kBench, {"vendor.camera.debug.ftr_params.state_change_filter_enable=false"});
  int switches = 0;
  uint8_t lead = 0;
  const auto count_switches = [&](const hal::CaptureResult& result, auto) {
    if (result.result_metadata == nullptr) return;
    const auto active = result.result_metadata->Get<uint8_t>(ANDROID_LOGICAL_MULTI_CAMERA_ACTIVE_PHYSICAL_ID);
    if (!active.empty()) switches += active[0] != std::exchange(lead, active[0]);
  };
  WatchedSession session(bench.camera(0), bench.MakeStreams(0, {"yuv:1280x960"}), {.on_result = count_switches});
  for (int i = 0; i < 2 * rounds; ++i) {
    session.Submit([&](hal::CaptureRequest& request) {
      request.settings->Set(ANDROID_CONTROL_ZOOM_RATIO, kZooms[i / 2 % std::size(kZooms)]);
    });
  }
  session.WaitUntilAllEnded();
  session.Close();
  EXPECT_EQ(session.counts().good, 2 * rounds);
  EXPECT_EQ(switches, rounds);
  bench.warnings().TolerateLostFrames();  // Another thread sums them up, maybe now, and once more when the device goes.
  for (const std::string& warning : bench.warnings().Take())
    EXPECT_THAT(warning, Not(ContainsRegex("[Tt]ime(d )?[ -]?out|DEADLINE")));
}

// The lens that rests has frames then which its sensor no longer sends. Nobody is to wait for them, and while the front
// camera keeps the statistics engine on, their buffers must go with the session all the same.
TEST(LensSwitchesTest, AStopRightAfterOneWaitsForNoFrameAndKeepsNone) {
  LoadedDevice bench(kBench);
  const auto front = bench.Open(1, {"yuv:320x240"});
  front->Skip(2);
  for (const auto stop : {&WatchedSession::Flush, &WatchedSession::Close}) {
    for (const auto& [from, to] : {std::pair{1.5f, 0.6f}, {0.6f, 1.5f}}) {
      WatchedSession session(bench.camera(0), bench.MakeStreams(0, {"yuv:640x480"}));
      for (int i = 0; i <= 10; ++i) {
        session.Submit([&, zoom = i < 10 ? from : to](hal::CaptureRequest& request) {
          request.settings->Set(ANDROID_CONTROL_ZOOM_RATIO, zoom);
        });
      }
      (session.*stop)();
    }
  }
  for (const std::string& warning : bench.warnings().Take())
    EXPECT_THAT(warning, Not(ContainsRegex("Timed out waiting for the pipeline|sensor stop taking")));
  bench.warnings().Tolerate("");  // the drivers report the frames that are cut off
}

}  // namespace
}  // namespace host
