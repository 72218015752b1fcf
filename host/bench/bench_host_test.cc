// The bench as the user of camera_host meets it.

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <cstring>

#include "host/device_root.h"
#include "host/test_support/camera_host_fixture.h"
#include "host/test_support/image.h"
#include "host/test_support/measure.h"
#include "platform/android/utils.h"

namespace host {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;

using BenchHost = CameraHostTest;

TEST_F(BenchHost, ListsThreeCamerasWithoutAWarning) {
  EXPECT_EQ(Run("--device=bench"), 0);
  EXPECT_THAT(output_, MatchesRegex("camera 0: back, [^\n]* zoom 0.5-16\n[^\n]*\n"
                                    "  physical cameras 2 .4 mm., 3 .1.6 mm., 4 .16 mm., 5 .4 mm.\n"
                                    "camera 1: front, [^\n]*\n[^\n]*\ncamera 2: back, [^\n]*\n[^\n]*\n"));
  EXPECT_EQ(errors_, "");
}

TEST_F(BenchHost, EachLibraryRefusesTheOtherDevice) {
  EXPECT_EQ(Run("--device=bench --library=librezaz_hwl.so"), 1);
  EXPECT_THAT(errors_, HasSubstr("VistelProDeviceContext does not support current device bench"));
  EXPECT_EQ(Run("--library=librezaz_hwl_bench.so"), 1);
  EXPECT_THAT(errors_, HasSubstr("BenchDeviceContext does not support current device vistelpro"));
}

TEST_F(BenchHost, NeitherLibraryHoldsTheOtherProduct) {
  for (const Device* const device : {kTablet, kBench}) {
    std::string content;
    ASSERT_TRUE(android::base::ReadFileToString(ProgramDirectory() / device->Library(), &content));
    const auto holds = [&](std::string_view name) {
      return memmem(content.data(), content.size(), name.data(), name.size()) != nullptr;
    };
    EXPECT_EQ(holds("VistelProDeviceContext"), device == kTablet) << device->Library();
    EXPECT_EQ(holds("BenchDeviceContext"), device == kBench) << device->Library();
    EXPECT_EQ(holds("N5rezaz5bench"), device == kBench) << device->Library();  // the namespace, in any symbol
  }
}

TEST_F(BenchHost, EndsWhatTheCameraCannotDoWithOneLineAndNoFile) {
  ASSERT_TRUE(android::base::WriteStringToFile("P6 8 8 255\nshort", directory_ / "damaged.ppm"));
  for (const auto& [options, line] : {
           std::pair{"-c2 --zoom=0.5", "camera 2 zooms from 1 to 16, not to 0.5"},
           {"-c0 --zoom=0.5:17", "camera 0 zooms from 0.5 to 16, not to 17"},
           {"-c0 -s yuv@1", "camera 0 has no physical camera 1"},
           {"-c2 -s yuv@2", "camera 2 has no physical camera 2"},
           {"-c3", "there is no camera 3; there are 0, 1, 2"},
           {"-c0 -s raw10:2560x1920 --reprocess", "camera 0 takes raw10 frames back only at 1280x960"},
           {"-c2 --scene=absent.jpg", "cannot show absent.jpg: No such file or directory"},
           {"-c2 --scene=../damaged.ppm", "cannot show ../damaged.ppm: its pixels are cut short"},
       }) {
    EXPECT_EQ(Run(fmt::format("--device=bench {}", options)), 1) << options;
    EXPECT_EQ(errors_, fmt::format("camera_host: {}\n", line));
    EXPECT_THAT(Files(), IsEmpty()) << options;
  }
}

TEST_F(BenchHost, BothSingleCamerasDrawTheTestPatternAndWriteItsResult) {
  for (const int camera : {1, 2}) {
    ASSERT_EQ(Run(fmt::format("--device=bench -c{} -s raw10:1280x960 --results "
                              "--property=persist.vendor.camera.request_specific_graph=TestPatternGraph",
                              camera)),
              0)
        << errors_;
    EXPECT_EQ(errors_, "");
    EXPECT_THAT(Files(), ElementsAre("frame-0000-raw10.pgm", "frame-0000.txt"));
    EXPECT_THAT(Read("frame-0000.txt"), testing::ContainsRegex("android.sensor.timestamp=[0-9]+\n"));
  }
}

// Their requests are for the logical camera, which a graph for one camera does not know.
TEST_F(BenchHost, NoTestGraphTakesALensOfTheLogicalCamera) {
  for (const char* const options :
       {"-s yuv:640x480@2 --property=persist.vendor.camera.request_specific_graph=TestSensorGraph",
        "-s raw10@2 --property=persist.vendor.camera.request_specific_graph=TestPatternGraph"}) {
    EXPECT_EQ(Run(fmt::format("--device=bench -c0 {}", options)), 0) << errors_;
  }
}

TEST_F(BenchHost, TheTextureThatTheLensFocusesByIsTooFaintToSee) {
  ASSERT_EQ(Run("--device=bench -c2 -s yuv:2560x1920 --skip=8"), 0) << errors_;
  const Image picture = ReadImage(directory_ / "out/frame-0008-yuv.ppm");
  EXPECT_LT(MeasureSharpness(picture, ChartPatchArea(kWhitePatch + 2)), 0.01);
}

}  // namespace
}  // namespace host
