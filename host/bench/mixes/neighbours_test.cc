// Two applications that use a camera each, and come and go at random. Neither notices the other: every picture comes
// but those that a flush or a close has cut off. Where the cameras share a sensor, whoever comes second is refused.
//
// A failure names the seed. CAMERA_FAULTS=5000 tries so many, CAMERA_SEED=17 only that one, and CAMERA_SEED=17-400 all
// of those.

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "host/test_support/child_process.h"
#include "host/test_support/loaded_device.h"

namespace host {
namespace {

using android::OK;

class Application {
 public:
  Application(LoadedDevice& device, uint32_t camera, bool may_be_refused, uint32_t seed)
      : device_(device), camera_(device.camera(camera)), may_be_refused_(may_be_refused), random_(seed) {}

  void Run() {
    for (int served = 0; served < 3; served += UseCamera()) {
      if (may_be_refused_) std::this_thread::sleep_for(std::chrono::milliseconds(10));  // before it asks again
    }
  }

 private:
  static int CountLost(const WatchedSession& session) {
    const WatchedSession::Counts counts = session.counts();
    return counts.ended - counts.good;
  }

  // False when the camera is refused.
  bool UseCamera() {
    WatchedSession session(camera_, PickStreams(), {.may_be_refused = may_be_refused_});
    if (session.Submit() != OK) {
      EXPECT_TRUE(may_be_refused_) << text_;
      return false;
    }
    int lost = 0;
    for (uint32_t step = Pick(5); step > 0; --step) {
      for (uint32_t frames = Pick(12); frames > 0; --frames) EXPECT_EQ(session.Submit(), OK);
      if (Pick(4) == 0) {
        session.Flush();
        lost = CountLost(session);
      } else if (Pick(3) == 0) {
        session.WaitUntilAllEnded();
        EXPECT_EQ(CountLost(session), lost) << text_;
        if (Pick(2) == 0) EXPECT_EQ(session.Configure(PickStreams()), OK) << text_;
      }
    }
    if (Pick(2) == 0) return true;
    session.WaitUntilAllEnded();
    EXPECT_EQ(CountLost(session), lost) << text_;
    return true;
  }

  uint32_t Pick(uint32_t count) { return random_() % count; }

  // As a viewfinder, a camcorder, a photo and a professional application ask for them.
  std::vector<hal::Stream> PickStreams() {
    constexpr std::array<std::array<const char*, 2>, 6> kUses = {{{"yuv:640x480,preview", nullptr},
                                                                  {"yuv:1280x720,preview", "yuv:1280x720,video"},
                                                                  {"yuv:640x480,preview", "jpeg:640x480"},
                                                                  {"yuv:640x480,preview", "raw10"},
                                                                  {"yuv:1920x1080", nullptr},
                                                                  {"yuv:640x480,preview", "jpeg"}}};
    std::vector<std::string> streams;
    for (const char* const stream : kUses[Pick(kUses.size())]) {
      if (stream != nullptr) streams.push_back(stream);
    }
    text_ = fmt::format("camera {}: {}", camera_.id(), fmt::join(streams, " "));
    return device_.MakeStreams(camera_.id(), streams);
  }

  LoadedDevice& device_;
  const Camera& camera_;
  const bool may_be_refused_;
  std::mt19937 random_;
  std::string text_;
};

bool Conflict(LoadedDevice& device, uint32_t camera, uint32_t other) {
  hal::CameraResourceCost cost;
  EXPECT_EQ(device.camera(camera).device().GetResourceCost(&cost), OK);
  return std::ranges::count(cost.conflicting_devices, other) > 0;
}

void RunPairs(const Device* product) {
  const std::vector<std::string> seeds = PickSeeds(4);
  RunCases(seeds, [&](const NextCase& next) {
    LoadedDevice device(product);
    device.warnings().TolerateLostFrames();
    device.warnings().Tolerate("workload can not be finished successfully in time");  // on a busy computer
    for (const char* const refusal : {"or one that shares its sensors, is open already", "resource busy", "in stage 2"})
      device.warnings().Tolerate(refusal);
    while (const std::optional<size_t> index = next()) {
      const uint32_t seed = std::stoul(seeds[*index]);
      SCOPED_TRACE(fmt::format("CAMERA_SEED={}", seed));
      std::vector<uint32_t> cameras = device.service().camera_ids();
      std::ranges::shuffle(cameras, std::mt19937(seed));
      const bool conflict = Conflict(device, cameras[0], cameras[1]);
      SCOPED_TRACE(fmt::format("cameras {} and {}", cameras[0], cameras[1]));
      std::thread other([&] { Application(device, cameras[1], conflict, 2 * seed + 1).Run(); });
      Application(device, cameras[0], conflict, 2 * seed).Run();
      other.join();
      for (const uint32_t camera : cameras) device.Open(camera, {"yuv:640x480"})->Take();
    }
  });
}

TEST(NeighboursTest, TwoCamerasOfTheTabletLeaveEachOtherAlone) { RunPairs(kTablet); }
TEST(NeighboursTest, TwoCamerasOfTheBenchLeaveEachOtherAlone) { RunPairs(kBench); }

}  // namespace
}  // namespace host
