#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>

#include "host/test_support/loaded_device.h"
#include "platform/android/utils.h"

namespace host {
namespace {

namespace fs = std::filesystem;

fs::path MakeFolder() {
  const fs::path folder = fs::path(android::base::GetProperty("ro.vendor.camera.root", "")) / "debug_gui";
  fs::remove_all(folder);
  fs::create_directories(folder);
  return folder;
}

// The first whose name has that text; empty without one.
fs::path FindFile(const fs::path& folder, std::string_view text) {
  for (const fs::path& file : fs::directory_iterator(folder)) {
    if (file.filename().string().find(text) != std::string::npos) return file;
  }
  return {};
}

TEST(DebugGuiTest, ItsFolderGetsTheImagesThatAreSwitchedOn) {
  LoadedDevice device(
      kTablet, {"vendor.camera.debug.z3a_network=1", "vendor.camera.debug.z3a_network.isp_output.cam_if_output=true",
                "vendor.camera.debug.z3a_network.isp_output.scaler_output=true",
                "vendor.camera.debug.z3a_network.isp_output.backend_core_output=true"});
  const fs::path folder = MakeFolder();
  device.SetProperty("vendor.camera.sim.debug_gui_dir", folder);
  {
    const auto session = device.Open(0, {"yuv:640x480,preview", "raw10"});
    session->Take();
    session->Skip(2);  // the first frame is shown before the close can flush it
  }
  EXPECT_FALSE(FindFile(folder, "_preview_scaler_yuv-0").empty());
  EXPECT_GE(fs::file_size(FindFile(folder, "37_3280x2464-0")), 3280 * 2464 * 10 / 8);
  std::ifstream processed(FindFile(folder, "_CbCr-0"), std::ios::binary);
  EXPECT_GT(std::set<char>(std::istreambuf_iterator(processed), {}).size(), 100) << "a blank picture";
  fs::remove_all(folder);
}

}  // namespace
}  // namespace host
