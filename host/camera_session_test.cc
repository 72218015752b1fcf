// What the framework tells the camera beside requests.

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <regex>

#include "host/test_support/loaded_device.h"
#include "platform/android/services/simulated_services.h"
#include "platform/android/utils.h"
#include "platform/imaging_driver/machine.h"

namespace host {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr int kLatencyAtom = 100168;
constexpr int kCommandErrorAtom = 100172;

// The names in the report of the closed camera, in their order.
std::vector<std::string> TakeLatencyReport() {
  std::vector<std::string> names;
  const fs::path folder = android::base::GetProperty("ro.vendor.camera.root", "") + "/data/vendor/camera/profiler";
  for (const auto& entry : fs::directory_iterator(folder)) {
    if (!entry.path().filename().string().starts_with("camera-ended")) continue;
    std::string report;
    EXPECT_TRUE(android::base::ReadFileToString(entry.path(), &report));
    const std::regex name("Camera0-[A-Z][a-z]+|ConfigureStream|Overall");
    for (std::sregex_iterator found(report.begin(), report.end(), name), end; found != end; ++found) {
      names.push_back(found->str());
    }
    fs::remove(entry.path());
  }
  return names;
}

TEST(CameraSessionTest, ItsUsersWaitsAreReportedWhenItCloses) {
  LoadedDevice tablet(kTablet, {"vendor.camera.sim.measure_latencies=true",
                                "vendor.camera.debug.camera_performance_analyzer.write_to_disk=true"});
  tablet.warnings().Tolerate("[CLA] detected slow");  // the computer's
  {
    const auto session = tablet.Open(0, {"yuv:640x480"});
    session->Skip(2);
    session->watched().Flush();
    EXPECT_EQ(session->watched().Configure(tablet.MakeStreams(0, {"yuv:320x240"})), android::OK);
    session->Skip(2);
    platform::TakeStatsAtoms();
  }
  EXPECT_THAT(TakeLatencyReport(),
              ElementsAre("Camera0-Open", "ConfigureStream", "Overall", "Camera0-Flush", "Overall",
                          "Camera0-Reconfiguration", "ConfigureStream", "Overall", "Camera0-Close", "Overall"));
  std::vector<int> atoms;
  for (const auto& atom : platform::TakeStatsAtoms()) atoms.push_back(atom.atomId);
  EXPECT_EQ(std::ranges::count(atoms, kLatencyAtom), 1);
  EXPECT_EQ(std::ranges::count(atoms, kCommandErrorAtom), 0);
}

// The preview ends with frame 4, for a photo, and goes on with frame 6.
TEST(CameraSessionTest, APreviewThatGoesOnIsNotSaidToHaveLostTheFramesOfItsPause) {
  LoadedDevice tablet;
  const auto session = tablet.Open(0, {"yuv:640x480"});
  session->Skip(5);
  session->watched().StopRepeating();

  std::vector<std::string> skipped;
  const auto minimum = android::base::SetMinimumLogSeverity(android::base::INFO);
  auto reader = platform::SetLogReader([&](auto, std::string_view message) {
    if (message.find("Skip sensor drop computation") != message.npos) skipped.emplace_back(message);
  });
  session->Skip(5);
  platform::SetLogReader(std::move(reader));
  android::base::SetMinimumLogSeverity(minimum);
  EXPECT_THAT(skipped, ElementsAre(HasSubstr("frame_number=6 on camera 0, skip_reason(s)=ResumedRepeatingRequest")));
}

TEST(CameraServiceTest, ACameraWithoutItsSensorIsNotAvailable) {
  using imaging_driver::Machine;
  LoadedDevice tablet(kTablet, {}, [] {
    Machine::Replace(std::make_unique<Machine>(imaging_driver::MachineOptions{.device = "bench"}));
  });
  for (const uint32_t id : {0, 1}) {
    std::string error;
    EXPECT_EQ(tablet.service().GetCamera(id, &error), nullptr);
    EXPECT_EQ(error, fmt::format("camera {} is not available; the log above says why", id));
  }
  EXPECT_THAT(tablet.warnings().Take(), testing::Contains(HasSubstr("Failed to create sensor device")));
}

}  // namespace
}  // namespace host
