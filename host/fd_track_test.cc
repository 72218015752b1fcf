// The camera library opens libfdtrack.so at run time, so its list of descriptors can be tried only once it is loaded.

#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <thread>

#include "host/camera_service.h"
#include "host/device_root.h"
#include "platform/android/properties.h"
#include "platform/android/utils.h"

namespace host {
namespace {

using testing::HasSubstr;
using testing::Not;

constexpr int kDumpSignal = 50;

// The file appears whole.
std::string RequestDump() {
  const std::string path = android::base::GetProperty("ro.vendor.camera.root", "") + "/data/vendor/camera/fdtrack_dump";
  std::filesystem::remove(path);
  raise(kDumpSignal);
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
  std::string dump;
  while (!android::base::ReadFileToString(path, &dump) && std::chrono::steady_clock::now() < deadline) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return dump;
}

TEST(FdTrack, EachSignalListsTheDescriptorsThatAreOpenThen) {
  const platform::ScopedProperty enabled("vendor.camera.debug.enable_fdtrack", "true");
  std::string error;
  ASSERT_TRUE(SetUpDeviceRoot("", &error)) << error;
  ASSERT_NE(CameraService::Start("librezaz_hwl.so", &error), nullptr) << error;

  const int leaked = fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, 500);
  const std::string entry = fmt::format("fd {}:\n\n", leaked);
  EXPECT_THAT(RequestDump(), HasSubstr(entry));
  close(leaked);
  EXPECT_THAT(RequestDump(), testing::AllOf(HasSubstr("fd 2:\n"), Not(HasSubstr(entry))));
}

}  // namespace
}  // namespace host
