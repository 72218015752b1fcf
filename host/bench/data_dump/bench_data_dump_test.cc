#include <fmt/format.h>
#include <gmock/gmock.h>

#include <filesystem>

#include "host/test_support/loaded_device.h"
#include "platform/android/properties.h"

namespace host {
namespace {

namespace fs = std::filesystem;
using testing::Contains;
using testing::Each;
using testing::HasSubstr;

constexpr char kDump[] = "vendor.camera.debug.force_cam_data_dump_on";

// The names of the files below the folder, which goes.
std::vector<std::string> TakeFiles(const fs::path& folder) {
  std::vector<std::string> names;
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    if (entry.is_regular_file()) names.push_back(entry.path().filename());
  }
  fs::remove_all(folder);
  return names;
}

// A video of the first-party application has the most nodes. The drivers read the property when the camera starts, each
// session reads it again.
TEST(BenchDataDumpTest, EachKindIsDumpedByItself) {
  struct Kind {
    int bit;
    std::vector<const char*> files;  // parts of their names
    const char* software_pd = "true";
  };
  const Kind kinds[] = {
      {16, {"ruz-itp", "ruz-ipp"}},
      {1, {"sensor_raw_output"}},
      {2, {"metadata.binarypb"}},
      {4, {"back_end_core_output"}},
      {8, {"MlAligner_alignment_map"}},
      {32, {"pd"}},
      {64, {"back_end_core_input"}},
      {128, {"isp_register_dump.binarypb"}},
      {32, {"pd"}, "false"},
      {4, {"back_end_core_output"}, "false"},
  };
  LoadedDevice bench(kBench, {fmt::format("{}={}", kDump, kinds[0].bit), fmt::format("{}.dynamic=2", kDump),
                              "vendor.camera.debug.cam_data_dump_path=/data/vendor/camera/dumps"});
  const fs::path folder = android::base::GetProperty("ro.vendor.camera.root", "") + "/data/vendor/camera/dumps";
  for (const Kind& kind : kinds) {
    SCOPED_TRACE(kind.bit);
    bench.SetProperty(kDump, std::to_string(kind.bit));
    bench.SetProperty("vendor.camera.debug.force_software_pd_on", kind.software_pd);
    bench
        .Open(2, {"yuv:1280x720,preview", "yuv:1280x720,video"}, {.settings = {"com.vorivu.rezaz.FirstPartyCamera=1"}})
        ->TakeSeries(4);
    const std::vector<std::string> files = TakeFiles(folder);
    for (const char* const file : kind.files) EXPECT_THAT(files, Contains(HasSubstr(file)));
  }
}

}  // namespace
}  // namespace host
