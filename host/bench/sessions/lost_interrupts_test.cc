// An interrupt that gets lost with a session's last picture, which no later one shows to be missing. Whatever the
// session was for, every request ends and the next session works. CAMERA_FAULTS=1000 tries them all, in half an hour.

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <functional>
#include <string>
#include <vector>

#include "host/test_support/child_process.h"
#include "host/test_support/loaded_device.h"
#include "platform/imaging_driver/event_table.h"
#include "platform/imaging_driver/machine.h"

namespace host {
namespace {

using android::OK;
using imaging_driver::Machine;

struct Use {
  const char* name;
  uint32_t camera;
  std::vector<std::string> streams;
  bool is_high_speed = false;
  float zoom = 1;
};

const Use kUses[] = {
    {"preview", 0, {"yuv:640x480,preview"}},
    {"several videos", 2, {"yuv:640x480,preview", "yuv:1280x720,video", "yuv:640x480,video"}},
    {"JPEG", 0, {"yuv:640x480,preview", "jpeg:1280x960"}},
    {"UltraHDR", 2, {"yuv:640x480,preview", "jpeg_r:1280x960"}},
    {"RAW", 2, {"raw10"}},
    {"high speed", 2, {"yuv:1280x720,video"}, true},
    {"another lens", 0, {"yuv:640x480,preview", "jpeg:1280x960"}, false, 0.6},
};

constexpr const char* kBlocks[] = {"csi",        "pdp",  "ipp",  "z3aa", "itp", "ztnr-align",
                                   "ztnr-merge", "mcsc", "scsc", "gdc0", "gdc1"};

struct Loss {
  size_t use = 0;
  std::string block;
  uint32_t code = 0;

  std::string Describe() const { return fmt::format("{}: {} 0x{:x}", kUses[use].name, block, code); }
};

void RunUse(LoadedDevice& bench, const Use& use, const std::function<void()>& before_last) {
  SessionOptions options = {.settings = {fmt::format("android.control.zoomRatio={}", use.zoom)}};
  if (use.is_high_speed) {
    options.mode = hal::StreamConfigurationMode::kConstrainedHighSpeed;
    options.settings.push_back("android.control.aeTargetFpsRange=120,120");
  }
  WatchedSession session(bench.camera(use.camera), bench.MakeStreams(use.camera, use.streams), options);
  const auto submit = [&] { EXPECT_EQ(use.is_high_speed ? session.SubmitBatch(4) : session.Submit(), OK); };
  for (int i = 0; i < 5; ++i) submit();
  session.WaitUntilAllEnded();
  before_last();
  submit();
  session.WaitUntilAllEnded();
}

// Each interrupt that comes in such a session.
std::vector<Loss> FindLosses(size_t use) {
  const std::string path = testing::TempDir() + "lost_interrupts";
  EXPECT_TRUE(RunInChild([&] {
    LoadedDevice bench(kBench);
    bench.warnings().Tolerate("");
    RunUse(bench, kUses[use], [&] {
      std::ofstream file(path);
      imaging_driver::EventTable& events = Machine::Get().events();
      for (const char* const block : kBlocks) {
        const uint32_t id = Machine::Get().node(block).description().id;
        for (uint32_t code = 0; code < 0x2000; ++code) {
          if (events.Latest(qmis_event_id(QMIS_EVENT_HW, id, code)).count > 0) file << block << " " << code << "\n";
        }
      }
    });
  }));
  std::vector<Loss> losses;
  std::ifstream file(path);
  for (Loss loss{use}; file >> loss.block >> loss.code;) losses.push_back(loss);
  EXPECT_FALSE(losses.empty()) << kUses[use].name;
  return losses;
}

TEST(LostInterruptsTest, OneOfTheLastPictureCostsNothingElse) {
  std::vector<Loss> losses = {{1, "itp", 0xA1}, {3, "ztnr-merge", 0x01}, {5, "csi", 0x404}, {6, "mcsc", 0x01}};
  for (size_t use = 0; use < std::min(std::size(kUses), CountCases(1)); ++use) {
    for (Loss& loss : TakeSample(FindLosses(use), 1)) losses.push_back(std::move(loss));
  }
  std::vector<std::string> names;
  for (const Loss& loss : losses) names.push_back(loss.Describe());
  RunCases(names, [&](const NextCase& next) {
    LoadedDevice bench(kBench, {"vendor.camera.sim.timeout_scale=10"});
    bench.warnings().Tolerate("");
    while (const std::optional<size_t> index = next()) {
      const Loss& loss = losses[*index];
      SCOPED_TRACE(names[*index]);
      RunUse(bench, kUses[loss.use], [&] { Machine::Get().HoldEvent(loss.block, loss.code); });
      Machine::Get().node(loss.block).faults().HoldEvent(loss.code, 0);
      bench.Open(kUses[loss.use].camera, {"yuv:640x480"})->Take();
    }
  });
}

}  // namespace
}  // namespace host
