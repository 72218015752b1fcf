/*
 * Loads the tuning files that ship with each product and checks what a session's frames get from
 * them. For each product the fixture installs its camera package and makes a controller from
 * invented EEPROM calibrations, each carrying a mark for its sensor. One test interpolates and
 * translates the blocks of many frames and reads the mark back from the shading gains. The other
 * looks only at which use case the controller selects for still and video streams.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/camera_package.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz_iq/controller/ruz_tuning_factory.h"
#include "rezaz_iq/controller/test_support/test_frame.h"
#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"
#include "rezaz_iq/z3_shared/protos/lsc_tables.pb.h"
#include "rezaz_iq/z3_shared/provider/usecase_key.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/translate_everything.h"

namespace rezaz {
namespace {

using rezaz_api::ColorSpace;
using rezaz_api::DynamicRangeProfile;
using rezaz_api::StreamMode;

struct Camera {
  TuningSensorState MakeState() const {
    TuningSensorState state = TestFrame().state;
    state.module_spec = module;
    state.lens.apertures = apertures;
    return state;
  }

  ModuleSpec module;
  CameraSensor sensor;
  // Defaults to the sensor itself. A camera that names another one here has no EEPROM of its own
  // in the test and is expected to show the other's mark.
  CameraSensor calibrated = sensor;  // whose shading it has
  std::span<const float> apertures = {};
};

constexpr float kApertures[] = {1.5, 2.4};

struct Product {
  std::string_view name;
  ProductId id;
  std::vector<Camera> cameras;
};

void PrintTo(const Product& product, std::ostream* out) { *out << product.name; }

// Flat but for the first node, whose darkness names the sensor.
ModuleLscCalibration MarkedEeprom(const Camera& camera) {
  // For sensor 78 the first node is 5 * 78 = 390 against 800 elsewhere. A sensor number has to
  // stay below 160, or the first node would no longer be the darkest.
  std::vector<float> mesh(33 * 25, 800);
  mesh[0] = 5.0f * camera.sensor;
  return {"eeprom", camera.module, {33, 25, mesh, mesh, mesh, mesh, {3280, 2464, 3280, 2464, 0, 0}}};
}

// Undoes the marking. Gain runs inversely to brightness, so the flat node at the end of the first
// row, divided by the first node, gives 390 / 800 for sensor 78, and 160 * 390 / 800 is 78 again.
// The factor 160 is 800 / 5, so it has to change together with the mesh values.
float MarkOf(const TuningBundle& bundle) {
  const auto& gains =
      static_cast<const LscTuningBlock&>(*bundle.GetBlock("LscTuning")).GetLscTables().lsc_grid_gain_gr();
  return 160 * gains[32] / gains[0];
}

// Every sensor mode and purpose that the frames of a session can have, and every kind of colour.
std::vector<TestFrame> AllFrames(const Camera& camera) {
  using enum ColorSpace::Standard;
  std::vector<TestFrame> frames;
  for (const auto& [standard, profile] :
       {std::pair(kDciP3, DynamicRangeProfile::kStandard), {kBt2020, DynamicRangeProfile::kHlg10}}) {
    // These two frames vary only the colour; the loops below keep the default colour, which avoids
    // multiplying all cases by it.
    frames.push_back({.color_space = {standard}, .profile = profile, .state = camera.MakeState()});
  }
  for (const int binning : {1, 2}) {
    for (const Size stream : {Size{1440, 1080}, Size{1920, 1080}, Size{1280, 720}}) {
      // Walks the enum by number, so it covers a new mode only if that comes before kProtected.
      for (uint32_t mode = 0; mode <= static_cast<uint32_t>(StreamMode::kProtected); ++mode) {
        for (const bool first_party : {false, true}) {
          TestFrame frame = {.stream_mode = StreamMode{mode}, .first_party = first_party, .state = camera.MakeState()};
          frame.state.sensor_mode.binning_factor = {binning, binning};
          frame.state.stream_size = stream;
          frames.push_back(frame);
        }
      }
    }
  }
  return frames;
}

class ShippedTuningTest : public testing::TestWithParam<Product> {
 protected:
  // The package has to be in place before the controller is made. The log capture is a member and
  // so already runs here, which means that a warning from loading the files also fails the test
  // that expects an empty log.
  void SetUp() override {
    ASSERT_TRUE(platform::InstallCameraPackage(DevicePath("/"), GetParam().name));
    std::vector<ModuleLscCalibration> eeproms;
    for (const Camera& camera : GetParam().cameras) {
      // A second EEPROM for a sensor that borrows its shading would hide whether the borrowing
      // works.
      if (camera.calibrated == camera.sensor) eeproms.push_back(MarkedEeprom(camera));
    }
    controller_ = MakeRuzTuningController(GetParam().id, eeproms);
  }

  LogCapture log_{android::base::WARNING};
  std::shared_ptr<TuningController> controller_;
};

TEST_P(ShippedTuningTest, EveryFrameGetsAllBlocksWithItsOwnShading) {
  for (const Camera& camera : GetParam().cameras) {
    for (TestFrame& frame : AllFrames(camera)) {
      for (const float gain : {1, 4, 64}) {
        // The point is made anew for each gain, because the frame's coordinates go into it.
        frame.coordinates.real_gain = gain;
        const std::shared_ptr<TuningPoint> point = frame.MakePoint(*controller_);
        SCOPED_TRACE(MakeUsecaseKey(*point->GetTuningUsecase()));
        ASSERT_EQ(point->GetTuningUsecase()->camera_sensor(), camera.sensor);
        ASSERT_OK_AND_ASSIGN(const auto bundle,
                             controller_->CreateTuningBundleAndInterpolate(point, SampleBlockNames()));
        ASSERT_OK(TranslateEverything(*bundle));
        // Sensor numbers differ by at least 1, so a tolerance of 0.3 allows for rounding but still
        // tells 78 from 79.
        ASSERT_NEAR(MarkOf(*bundle), camera.calibrated, 0.3);
      }
    }
  }
  EXPECT_EQ(log_.text(), "");
}

TEST_P(ShippedTuningTest, AllRecordingsAndNothingElseGetTheVideoFile) {
  using enum StreamMode;
  for (const Camera& camera : GetParam().cameras) {
    for (const Size stream : {Size{1920, 1080}, Size{1280, 720}, Size{640, 480}, Size{640, 360}, Size{800, 600},
                              Size{1280, 960}, Size{1440, 1080}, Size{2560, 1920}, Size{3264, 1836}}) {
      for (const int binning : {1, 2}) {
        for (const float slowest : {15, 30}) {
          TestFrame frame = {.first_party = false, .state = camera.MakeState()};
          frame.state.stream_size = stream;
          frame.state.sensor_mode.binning_factor = {binning, binning};
          frame.state.sensor_mode.requested_fps_range = {slowest, 30};
          for (const StreamMode mode :
               {kStillPreview, kStillSnapshot, kVideoPreview, kVideoRecording, kVideoLiveshot}) {
            frame.stream_mode = mode;
            zeruzeve::TuningPoint record;
            // The debug record names the selected use case, so no blocks need to be interpolated
            // here.
            controller_->FillTuningPointDebugMetadata(*frame.MakePoint(*controller_), &record);
            // Only the stream mode may decide; size, binning and frame rate must not. The
            // comparison needs the enum to hold the still modes below kVideoPreview and the other
            // video modes above it.
            EXPECT_EQ(record.selected_tuning_usecase().camera_usecase() == zeruzeve::VIDEO_RECORDING,
                      mode >= kVideoPreview)
                << MakeUsecaseKey(record.selected_tuning_usecase());
          }
        }
      }
    }
  }
}

// Each camera lists its module, its sensor, then optionally the sensor whose shading it uses and
// its apertures. On the bench product, 87 and 133 both expect the mark of 78.
INSTANTIATE_TEST_SUITE_P(
    Products, ShippedTuningTest,
    testing::Values(Product{"vistelpro", ProductId::PRODUCT_09, {{{}, 40}, {{.position = CameraPosition::kFront}, 41}}},
                    Product{"bench",
                            ProductId::PRODUCT_18,
                            {{{}, 78},
                             {{.instance = SensorInstance::kVirtual}, 87, 78},
                             {{}, 133, 78, kApertures},
                             {{.lens_type = LensType::kTele}, 79},
                             {{.lens_type = LensType::kWide}, 80},
                             {{.position = CameraPosition::kFront}, 81}}}));

}  // namespace
}  // namespace rezaz
