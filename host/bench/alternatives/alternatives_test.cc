#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"

namespace host {
namespace {

struct Alternative {
  const char* name;
  std::vector<std::string> switches;  // below "vendor.camera.debug."
  bool warns = false;                 // and rightly so
};

class AlternativesTest : public testing::TestWithParam<Alternative> {};

TEST_P(AlternativesTest, TakesThePicturesOfALogicalCamera) {
  std::vector<std::string> properties;
  for (const std::string& name : GetParam().switches) properties.push_back("vendor.camera.debug." + name);
  LoadedDevice bench(kBench, properties);
  const auto session = bench.Open(0, {"yuv:640x480,preview", "jpeg:1280x960"});
  const std::vector<Photo> photos = session->TakeSeries(12);
  EXPECT_GT(MeasurePatch(photos.back().image(), {0.4, 0.4, 0.2, 0.2}).green, 20);
  if (GetParam().warns) EXPECT_THAT(bench.warnings().Take(), testing::Not(testing::IsEmpty()));
}

INSTANTIATE_TEST_SUITE_P(
    , AlternativesTest,
    testing::Values(
        Alternative{"built_in_3a",
                    {"force_simple_ae=true", "force_simple_af=true", "force_simple_awb=true", "force_simple_asd=true"}},
        Alternative{"uncalibrated_modules", {"enable_simulated_calibration_data=true"}, true},
        Alternative{"cameras_chosen_by_3a", {"enable_multicam_3a_controller=true"}},
        Alternative{"no_small_pictures", {"enabled_fe_scaled_yuv=false"}},
        Alternative{"no_tuning", {"force_tuning_on=false"}},
        Alternative{"plain_work_queue", {"enable_graph_runner_deferring_work_queue=false"}, true},
        Alternative{"ranked_work_queue",
                    {"enable_ranked_graph_runner_deferring_work_queue=true", "enable_request_translator=true"}}),
    [](const auto& info) { return info.param.name; });

// They decide which controllers the device has when the process starts. Sessions do with those that are there.
TEST(SwitchesTest, MayChangeWhileTheProcessRuns) {
  const std::vector<std::string> on_by_default = {"enable_face_detection", "force_eaf_on", "force_blur_refinement_on",
                                                  "enable_multicam_routing", "enable_flicker_processing"};
  const std::string prefix = "vendor.camera.debug.";
  std::vector<std::string> properties;
  for (const std::string& name : on_by_default) properties.push_back(prefix + name + "=false");
  LoadedDevice bench(kBench, properties);
  for (const std::string& name : on_by_default) bench.SetProperty(prefix + name, "true");
  for (const char* name : {"enable_ae_decider_node", "enable_multicam_3a_controller"}) {
    bench.SetProperty(prefix + name, "true");
  }
  bench.Open(0, {"yuv:640x480,preview", "jpeg:1280x960"}, {.settings = {"com.vorivu.rezaz.AdaptiveStreamRequest=1"}})
      ->TakeSeries(2);
}

class OtherSensorsTest : public testing::TestWithParam<const char*> {};

TEST_P(OtherSensorsTest, TakeOverFromEachOtherWithoutALoss) {
  LoadedDevice bench(kBench, {std::string("vendor.camera.debug.") + GetParam()});
  auto session = bench.Open(0, {"yuv:640x480,preview"});
  for (const char* zoom : {"1.5", "0.6", "6", "1.5"}) {
    session->Set({std::string("android.control.zoomRatio=") + zoom});
    session->Skip(8);
  }
  session.reset();
  for (const std::string& warning : bench.warnings().Take())
    EXPECT_THAT(warning, testing::Not(testing::ContainsRegex("drops frame|DEADLINE|time ?out")));
}

INSTANTIATE_TEST_SUITE_P(, OtherSensorsTest,
                         testing::Values("maximum_active_sensor=1", "ebuf_max_num_cameras=1", "sensorless_mode=true"));

TEST(BuiltInFocusTest, FindsTheSubject) {
  LoadedDevice bench(kBench, {"vendor.camera.debug.force_simple_af=true", "vendor.camera.sim.subject_diopters=4"});
  const auto session = bench.Open(2, {"yuv:1280x960"});
  session->Set({"android.control.afMode=4"});
  const double blurred = MeasureSharpness(session->Take().image());
  ASSERT_TRUE(session->SkipUntil(
      [](const Photo& photo) {
        return photo.Get<uint8_t>(ANDROID_CONTROL_AF_STATE) == ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED;
      },
      200));  // 21 positions, each of which takes the lens and the statistics some frames
  session->Skip(5);
  const Photo sharp = session->Take();
  EXPECT_GT(MeasureSharpness(sharp.image()), 1.5 * blurred);
  EXPECT_NEAR(sharp.Get<float>(ANDROID_LENS_FOCUS_DISTANCE), 4, 0.5);  // the search goes in steps of half a dioptre
}

}  // namespace
}  // namespace host
