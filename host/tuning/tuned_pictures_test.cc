#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <cmath>
#include <filesystem>

#include <fmt/format.h>
#include <google/protobuf/descriptor.h>

#include "host/device_root.h"
#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "platform/android/utils.h"
#include "platform/imaging_driver/chart.h"

namespace host {
namespace {

namespace fs = std::filesystem;
using Rgb = std::array<double, 3>;
using Texts = std::vector<std::string>;
using ::testing::DoubleNear;
using ::testing::Each;

constexpr uint32_t kTuningUseCase = 0x830000B7;
constexpr int kVideoRecording = 10;

// The picture as the tuning alone makes it, of a scene without fine texture.
Texts Plain(Texts more = {}) {
  more.insert(more.end(), {"vendor.camera.sim.texture=0", "vendor.camera.debug.enable_tuning_block_control=true",
                           "vendor.camera.debug.tuning_block_control_force_disable=LtmTuning"});
  return more;
}
Texts GreyWall(Texts more = {}) {
  more.push_back("vendor.camera.sim.scene=grey");
  return Plain(std::move(more));
}

fs::path DataPath(std::string_view name) {
  return fs::path(android::base::GetProperty("ro.vendor.camera.root", "")) / "data/vendor/camera" / name;
}

double ToLinear(double code) { return code <= 10.3 ? code / 255 / 12.92 : std::pow((code / 255 + 0.055) / 1.055, 2.4); }
double ToCode(double linear) {
  return 255 * (linear <= 0.0031308 ? 12.92 * linear : 1.055 * std::pow(linear, 1 / 2.4) - 0.055);
}

Rgb Codes(const Image& image, const Area& area) {
  const Patch patch = MeasurePatch(image, area);
  return {patch.red, patch.green, patch.blue};
}

// The linear light of one colour in each corner, over that in the centre.
std::array<double, 4> Corners(const Image& image, int colour) {
  constexpr double kSide = 0.025;
  const double centre = ToLinear(Codes(image, {0.45, 0.45, 0.1, 0.1})[colour]);
  std::array<double, 4> corners;
  for (int i = 0; i < 4; ++i) {
    corners[i] = ToLinear(Codes(image, {i % 2 * (1 - kSide), i / 2 * (1 - kSide), kSide, kSide})[colour]) / centre;
  }
  return corners;
}

Image TakeExposed(LoadedDevice& device, const Texts& settings = {}) {
  const auto session = device.Open(0, {"yuv:640x480"});
  session->SetExposure();
  session->Set(settings);
  return session->TakeSeries(2).back().image();
}

class TunedPicturesTest : public testing::TestWithParam<std::tuple<uint32_t, bool, int>> {
 protected:
  static Image TakeSettled(Texts properties) {
    const auto [camera, binned, kelvin] = GetParam();
    properties.push_back(fmt::format("vendor.camera.debug.request_sensor_binning={}", binned));
    properties.push_back(fmt::format("vendor.camera.sim.color_temperature={}", kelvin));
    LoadedDevice device(kTablet, properties);
    const auto session = device.Open(camera, {binned ? "yuv:640x480" : "yuv:2048x1536"});
    EXPECT_TRUE(session->Settle());
    const Photo photo = session->Take();
    EXPECT_EQ(photo.Get<int32_t>(kTuningUseCase), 40 + camera);
    EXPECT_EQ(photo.result->Get<int32_t>(kTuningUseCase)[1], binned ? 10 : 1);
    return photo.image();
  }
};

TEST(TuningSchemaTest, MessagesThatNothingUsesAreFoundByName) {
  const LoadedDevice tablet(kTablet);
  const auto* const pool = google::protobuf::DescriptorPool::generated_pool();
  for (const std::string name : {"BlcTuningTree", "DitherCreTuningTree", "TuningTreeBase"}) {
    EXPECT_NE(pool->FindMessageTypeByName("zeruzeve." + name), nullptr) << name;
  }
}

TEST_P(TunedPicturesTest, TheChartHasItsColours) {
  const Image image = TakeSettled(Plain());
  const double exposure = ToLinear(Codes(image, ChartPatchArea(kMidGreyPatch))[1]) / 0.18;
  for (int patch = 0; patch < imaging_driver::kNumChartPatches; ++patch) {
    const auto reflectance = imaging_driver::GetChartPatch(patch).reflectance;
    if (exposure * std::ranges::max(reflectance) > 1) continue;
    Rgb expected;
    std::ranges::transform(reflectance, expected.begin(), [&](float value) { return ToCode(exposure * value); });
    EXPECT_THAT(Codes(image, ChartPatchArea(patch)), testing::Pointwise(DoubleNear(15), expected)) << "patch " << patch;
  }
}

TEST_P(TunedPicturesTest, AGreyWallIsEven) {
  const Image image = TakeSettled(GreyWall());
  for (int colour = 0; colour < 3; ++colour) EXPECT_THAT(Corners(image, colour), Each(DoubleNear(1, 0.05))) << colour;
}

// Each value of camera, binning and light with each value of the others.
INSTANTIATE_TEST_SUITE_P(Cameras, TunedPicturesTest,
                         testing::Values(std::tuple(0, false, 3000), std::tuple(0, true, 5000),
                                         std::tuple(1, false, 5000), std::tuple(1, true, 3000)));

TEST(TuningStagesTest, WithoutShadingCorrectionTheCornersHaveHalfTheLight) {
  LoadedDevice device(kTablet, GreyWall());
  EXPECT_THAT(Corners(TakeExposed(device, {"android.shading.mode=0"}), 1), Each(DoubleNear(0.5, 0.05)));
}

TEST(TuningStagesTest, WithoutTheEepromTheyLackATenth) {
  LoadedDevice device(kTablet, GreyWall({"vendor.camera.debug.disable_lsc_eeprom_calibration=true"}));
  EXPECT_THAT(Corners(TakeExposed(device), 1), Each(DoubleNear(0.9, 0.04)));
}

TEST(TuningStagesTest, AHigherBlackLevelInRedirectedFilesDarkensBlack) {
  const auto raise_black_level = [] {
    fs::copy(ProgramDirectory() / "tuning/vistelpro", DataPath("etc"),
             fs::copy_options::recursive | fs::copy_options::overwrite_existing);
    const auto four = [](float level) {
      const std::array levels = {level, level, level, level};
      return std::string(reinterpret_cast<const char*>(levels.data()), sizeof(levels));
    };
    std::string file;
    ASSERT_TRUE(android::base::ReadFileToString(DataPath("etc/sensor40.binarypb"), &file));
    for (size_t at; (at = file.find(four(64))) != file.npos;) file.replace(at, four(96).size(), four(96));
    ASSERT_TRUE(android::base::WriteStringToFile(file, DataPath("etc/sensor40.binarypb")));
  };
  const auto black = [&](std::string_view redirect) {
    LoadedDevice device(kTablet, Plain({fmt::format("vendor.camera.debug.redirect_tuning_binary={}", redirect)}),
                        raise_black_level);
    return MeasurePatch(TakeExposed(device), ChartPatchArea(kBlackPatch)).luma;
  };
  EXPECT_LT(black("true"), black("false") - 15);
}

TEST(TuningStagesTest, ARequestReplacesCurveAndMatrix) {
  LoadedDevice device(kTablet, Plain());
  const Image inverted =
      TakeExposed(device, {"android.tonemap.mode=0", "android.tonemap.curveRed=0,1,1,0",
                           "android.tonemap.curveGreen=0,1,1,0", "android.tonemap.curveBlue=0,1,1,0"});
  EXPECT_GT(MeasurePatch(inverted, ChartPatchArea(kBlackPatch)).luma,
            MeasurePatch(inverted, ChartPatchArea(kWhitePatch)).luma + 100);

  const Image swapped = TakeExposed(
      device, {"android.control.awbMode=0", "android.colorCorrection.mode=0", "android.colorCorrection.gains=2,1,1,1.6",
               "android.colorCorrection.transform=0,0,1,0,1,0,1,0,0"});
  const Patch red = MeasurePatch(swapped, ChartPatchArea(kRedPatch));
  EXPECT_GT(red.blue, red.red + 50);
}

TEST(TuningStagesTest, EdgesAreSharpenedUnlessTheRequestSaysOtherwise) {
  LoadedDevice device(kTablet, Plain());
  const auto session = device.Open(0, {"yuv:2048x1536"});
  session->SetExposure();
  const auto take = [&](int mode) {
    session->Set({fmt::format("android.edge.mode={}", mode)});
    return session->TakeSeries(4).back().image();
  };
  const Image plain = take(0), sharpened = take(1);
  EXPECT_GT(MeasureWhiteEdgeRise(sharpened), 1.02 * MeasureWhiteEdgeRise(plain));
  const auto noise = [](const Image& image) { return MeasurePatch(image, ChartPatchArea(kMidGreyPatch)).noise; };
  EXPECT_LT(noise(sharpened), 1.2 * noise(plain));
}

TEST(DynamicShadingTest, EachVersionTakesATintOut) {
  for (const std::string_view parameters :
       {"davad_version: DAVAD_RUZ", "davad_version: DAVAD_RUZ_PRO", "davad_version: DAVAD_V3", "enable_davad: false"}) {
    LoadedDevice device(kTablet, GreyWall({"vendor.camera.sim.tint=0.1", "vendor.camera.debug.davad.debug_enable=true",
                                           "vendor.camera.debug.davad.debug_latch=1"}));
    ASSERT_TRUE(android::base::WriteStringToFile(
        fmt::format("duration_frames: 1 debug_parameters {{ {} }}", parameters), DataPath("debug_config.txt")));
    const std::array<double, 4> red = Corners(device.Open(0, {"yuv:1024x768"})->TakeSeries(8).back().image(), 0);
    if (parameters.starts_with("davad_version")) {
      EXPECT_THAT(red, Each(DoubleNear(1, 0.045))) << parameters;
    } else {
      EXPECT_THAT(red, Each(testing::Lt(0.92)));
    }
  }
}

// Blue, and pale towards the sea: each of the scene's rows has one colour.
TEST(DynamicShadingTest, ASkyIsNotTakenForATint) {
  constexpr int kWidth = 64, kHeight = 48, kHorizon = 24;
  std::string scene = fmt::format("P6 {} {} 255\n", kWidth, kHeight);
  for (int y = 0; y < kHeight; ++y) {
    const std::string sky = {static_cast<char>(80 + 5 * y), static_cast<char>(130 + 4 * y), static_cast<char>(200 + y)};
    for (int x = 0; x < kWidth; ++x) scene += y < kHorizon ? sky : "\x30\x60\x70";
  }
  const std::string path = testing::TempDir() + "sky.ppm";
  ASSERT_TRUE(android::base::WriteStringToFile(scene, path));

  LoadedDevice device(kTablet, Plain({"vendor.camera.sim.scene=" + path}));
  const Image image = device.Open(0, {"yuv:640x480"})->TakeSeries(8).back().image();
  const auto red_over_blue = [&](double left) {
    const Rgb codes = Codes(image, {left, 0.35, 0.05, 0.1});
    return ToLinear(codes[0]) / ToLinear(codes[2]);
  };
  EXPECT_NEAR(red_over_blue(0) / red_over_blue(0.475), 1, 0.06);
  EXPECT_NEAR(red_over_blue(0.95) / red_over_blue(0.475), 1, 0.06);
}

TEST(TuningSelectionTest, TwoOpenCamerasEachHaveTheirOwnAndARecordingHasTheVideoFile) {
  LoadedDevice device;
  const auto rear = device.Open(0, {"yuv:1920x1080"}, {.request_template = hal::RequestTemplate::kVideoRecord});
  const auto front = device.Open(1, {"yuv:640x480"});
  for (int turn = 0; turn < 2; ++turn) {
    EXPECT_THAT(rear->Skip(1)[0].result->Get<int32_t>(kTuningUseCase), testing::ElementsAre(40, 3, kVideoRecording));
    EXPECT_EQ(front->Skip(1)[0].Get<int32_t>(kTuningUseCase), 41);
  }
}

TEST(TuningSelectionTest, ASteadySceneIsNotInterpolatedAgainUntilTheGainChanges) {
  LoadedDevice device(kTablet, GreyWall({"vendor.camera.debug.enable_tuning_cache_miss_log=true",
                                         "vendor.camera.debug.request_sensor_binning=true"}));
  const auto session = device.Open(0, {"yuv:640x480"});
  session->Skip(31);  // the first frames are tuned by their number

  std::atomic<int> misses = 0;
  const auto minimum = android::base::SetMinimumLogSeverity(android::base::INFO);
  auto reader = platform::SetLogReader(
      [&](auto, std::string_view message) { misses += message.find("is beyond its threshold") != message.npos; });
  session->Skip(3);
  const int steady_misses = misses;
  session->SetExposure(10'000'000, 400);
  session->Skip(1);
  platform::SetLogReader(std::move(reader));
  android::base::SetMinimumLogSeverity(minimum);
  EXPECT_EQ(steady_misses, 0);
  EXPECT_GT(misses, 0);
}

}  // namespace
}  // namespace host
