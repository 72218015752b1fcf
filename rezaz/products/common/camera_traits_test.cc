#include "rezaz/products/common/camera_traits.h"

#include <gmock/gmock.h>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/model_specific_data/test_support/consistency_checker.h"
#include "rezaz/metadata/default_request_metadata.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;

struct Module {
  const char* name;
  std::vector<rezaz_api::SensorPictures> pictures;  // the first has the size of the array
  std::vector<Range<int32_t>> frame_rates;          // that are published
  Range<int32_t> preview;                           // of a default request
  Range<int32_t> video;
  int64_t raw_duration;                        // ns
  int64_t preview_duration = raw_duration;     // of 1280x720
  std::vector<Range<int32_t>> announced = {};  // frame rates, by the product; empty: the usual ones
};

// Sensors as a phone maker may bring them.
const Module kModules[] = {
    {"small", {{{3000, 2248}, 30}}, {{15, 15}, {15, 30}, {30, 30}}, {15, 30}, {30, 30}, 33'333'333},
    {"slow", {{{4032, 3024}, 24}, {{4032, 2268}, 24}}, {{15, 24}, {24, 24}, {15, 15}}, {15, 24}, {15, 24}, 41'666'666},
    {"slower than every range", {{{1600, 1200}, 10}}, {{10, 10}}, {10, 10}, {10, 10}, 100'000'000},
    {"fast when binned",
     {{{4000, 3000}, 15}, {{2000, 1500}, 60}, {{1280, 720}, 240}},
     {{15, 15}, {15, 30}, {30, 30}},
     {15, 30},
     {30, 30},
     66'666'666,
     33'333'333},
    {"with a rate that is no whole number",
     {{{4000, 3000}, 29.97f}},
     {{15, 15}, {15, 30}, {30, 30}},
     {15, 30},
     {30, 30},
     33'366'700},
    {"announced as fast when binned",
     {{{4000, 3000}, 30}, {{2000, 1500}, 60}},
     {{15, 30}, {30, 30}, {60, 60}},
     {15, 30},
     {30, 30},
     33'333'333,
     16'666'666,
     {{15, 30}, {30, 30}, {60, 60}}},
};

TEST(CameraTraitsTest, NoCameraPromisesWhatItsSensorDoesNotKeep) {
  for (const Module& module : kModules) {
    SCOPED_TRACE(module.name);
    const Size array = module.pictures.front().size;
    const rezaz_api::SensorStaticProperties sensor = {
        .pixel_array_size = array,
        .settings_range = {.analog_gain = {1, 16}, .digital_gain = {1, 2}, .exposure_time_ns = {20'000, 500'000'000}},
        .physical_size_mm = {array.width * 0.001f, array.height * 0.001f},
        .black_levels = {64, 64, 64, 64},
        .pictures = module.pictures,
    };
    const SensorModuleInfo info = {.lens = {.focal_length = 4, .aperture = 2, .fixed_focus = true}};
    CameraTraits traits = PlainCameraTraits(info, sensor);
    if (!module.announced.empty()) traits.control.target_fps_ranges = module.announced;
    const auto camera = BuildCameraCharacteristics(traits, {}, {});
    ASSERT_OK_AND_ASSIGN(const auto published, BuildStaticCameraMetadata(*camera));
    EXPECT_THAT(FindCharacteristicsInconsistencies(*published), IsEmpty());
    EXPECT_THAT(FindSensorInconsistencies(*published, sensor), IsEmpty());

    EXPECT_THAT(camera->control.ae_available_target_fps_ranges, ElementsAreArray(module.frame_rates));
    const auto rate = [&](RequestTemplate kind) {
      return BuildDefaultRequestSettings(*camera, kind)->control.ae_target_fps_range;
    };
    EXPECT_EQ(rate(RequestTemplate::kPreview), module.preview);
    EXPECT_EQ(rate(RequestTemplate::kVideoRecord), module.video);
    const StreamConfiguration& raw = camera->scaler.available_stream_configurations.front();
    EXPECT_EQ(raw.size, array);
    EXPECT_NEAR(raw.min_frame_duration, module.raw_duration, 100);
    for (const StreamConfiguration& stream : camera->scaler.available_stream_configurations) {
      if (stream.size == Size(1280, 720)) EXPECT_NEAR(stream.min_frame_duration, module.preview_duration, 100);
    }
  }
}

// Any of them may lead, and a lens of fewer pixels fills the large streams too, but no RAW ones.
TEST(CameraTraitsTest, ALogicalCameraPromisesWhatItsSlowestLensKeeps) {
  const rezaz_api::SensorStaticProperties main = {.pixel_array_size = {4000, 3000},
                                                  .physical_size_mm = {4, 3},
                                                  .pictures = {{{2000, 1500}, 60}, {{4000, 3000}, 30}}};
  const rezaz_api::SensorStaticProperties small = {
      .pixel_array_size = {3264, 2448}, .pictures = {{{1632, 1224}, 30}, {{3264, 2448}, 15}, {{3264, 1836}, 24}}};
  CameraTraits traits = PlainCameraTraits({.lens = {.focal_length = 4, .aperture = 2, .fixed_focus = true}}, main);
  traits.control.target_fps_ranges = {{15, 30}, {30, 30}, {60, 60}};
  traits.further_sensors = {small};
  const auto camera = BuildCameraCharacteristics(traits, {}, {});
  EXPECT_THAT(camera->control.ae_available_target_fps_ranges,
              ElementsAre(Range<int32_t>{15, 30}, Range<int32_t>{30, 30}));
  const auto duration_of = [&](HalPixelFormat format, Size size) {
    const auto& streams = camera->scaler.available_stream_configurations;
    const auto found = std::ranges::find_if(
        streams, [&](const StreamConfiguration& stream) { return stream.format == format && stream.size == size; });
    return found == streams.end() ? -1 : std::lround(found->min_frame_duration / 1e6);
  };
  using enum HalPixelFormat;
  EXPECT_EQ(duration_of(YCBCR_420_888, {1280, 720}), 33);
  EXPECT_EQ(duration_of(YCBCR_420_888, {3840, 2160}), 42);
  EXPECT_EQ(duration_of(BLOB, {4000, 3000}), 67);
  EXPECT_EQ(duration_of(RAW10, {4000, 3000}), 33);
}

TEST(CameraTraitsTest, AFlashOfOneCurrentHasOneLevel) {
  const struct {
    float least, most;  // mA
    int32_t levels;
    int32_t strongest;
  } kLeds[] = {{10, 100, 10, 10}, {10, 100, 1, 1}, {100, 100, 10, 1}, {100, 100, 1, 1}};
  for (const auto& [least, most, levels, strongest] : kLeds) {
    const RangeDescription flash = DescribeFlash({.spec = {.min_torch_current = least,
                                                           .max_torch_current = most,
                                                           .min_strobe_current = least,
                                                           .max_strobe_current = most,
                                                           .max_flash_level = levels},
                                                  .default_torch_current = most,
                                                  .default_strobe_current = most});
    CameraCharacteristics camera;
    BuildFlashInfoCharacteristics(flash, &camera);
    EXPECT_TRUE(camera.flash.info.available);
    EXPECT_EQ(camera.flash.info.strength_maximum_level, strongest);
    EXPECT_EQ(camera.flash.info.strength_default_level, strongest);
    EXPECT_EQ(camera.flash.single_strength_max_level, strongest);
  }
}

}  // namespace
}  // namespace rezaz
