#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "host/test_support/loaded_device.h"
#include "platform/android/metadata/camera_metadata_tags.h"
#include "platform/android/properties.h"
#include "platform/android/services/simulated_services.h"
#include "platform/android/utils.h"
#include "platform/imaging_driver/machine.h"
#include "platform/imaging_driver/models/vsync_sensor.h"
#include "platform/test_support/rounds.h"

namespace host {
namespace {

using testing::HasSubstr;

constexpr uint32_t kLogical = 0, kWide = 2;
constexpr uint32_t kHighFrequencyModel = 0x8300008d;
constexpr uint32_t kModelIntrinsics = 0x8300008e;
constexpr uint32_t kModelTimestamps = 0x83000091;

TEST(CameraModelTest, IntrinsicsFollowTheLensAndTheStabiliser) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.shake=4"});
  const auto session = bench.Open(kWide, {"yuv:320x240"});
  const auto get_intrinsics = [&](const char* diopters) {
    session->Set({"android.control.afMode=0", fmt::format("android.lens.focusDistance={}", diopters)});
    const std::vector<Photo> photos = session->Skip(9);
    const auto values = photos.back().result->Get<float>(ANDROID_LENS_INTRINSIC_CALIBRATION);
    return std::vector(values.begin(), values.end());
  };
  const std::vector<float> far = get_intrinsics("0");
  ASSERT_EQ(far.size(), 5u);
  EXPECT_NEAR(far[0], 2000, 1);  // 4 mm and pixels of 2 um
  EXPECT_GT(get_intrinsics("10")[0], far[0] + 10);

  session->Set({fmt::format("{:#x}=1", kHighFrequencyModel),
                fmt::format("android.lens.opticalStabilizationMode={}", ANDROID_LENS_OPTICAL_STABILIZATION_MODE_ON)});
  float least = far[2], most = far[2];
  for (const Photo& photo : session->Skip(16)) {
    const auto models = photo.result->Get<float>(kModelIntrinsics);
    EXPECT_EQ(models.size(), 5 * photo.result->Get<int64_t>(kModelTimestamps).size());
    for (size_t i = 2; i < models.size(); i += 5) {
      least = std::min(least, models[i]);
      most = std::max(most, models[i]);
    }
  }
  EXPECT_GT(most, least + 4);
}

TEST(CameraModelTest, TheWidesSensorIsLoadedWithItsCorrections) {
  LoadedDevice bench(kBench);
  const auto session = bench.Open(kWide, {"yuv:320x240"});
  session->Skip(1);
  const imaging_driver::RegisterBank& sensor = imaging_driver::Machine::Get().node("sensor-bench-wide").bank(0);
  for (const auto& [address, value] :
       {std::pair(0x33FF, 1), {0x3400, 0x40}, {0x341F, 0x5F}, {0x3500, 2}, {0x3506, 0x20}}) {
    EXPECT_EQ(sensor.Get(address), value) << std::hex << address;
  }
}

// A warning would say that frames and events do not fit together.
TEST(VsyncTest, TheSensorServiceTellsWhenFramesStart) {
  LoadedDevice bench(kBench, {"vendor.camera.bench.vsync_sensors=true"});
  if (platform::kSanitized) bench.warnings().Tolerate("vsync");  // its threads can be 10 ms late
  const auto is_enabled = [] {
    return platform::GetSimulatedSensors()->IsEnabled(imaging_driver::kFirstVsyncHandle + kWide);
  };
  const auto session = bench.Open(kWide, {"yuv:320x240"});
  const std::vector<Photo> photos = session->Skip(12);
  EXPECT_TRUE(is_enabled());
  for (size_t i = 1; i < photos.size(); ++i) EXPECT_GT(photos[i].shutter_ns, photos[i - 1].shutter_ns);
  session->watched().Close();
  imaging_driver::WaitUntilIdle();
  EXPECT_FALSE(is_enabled());
}

TEST(AutocalTest, TheLogicalCamerasFramesCalibrateItsCameras) {
  const std::string path =
      android::base::GetProperty("ro.vendor.camera.root", "") + "/data/vendor/camera/auto_calibration.combined.proto";
  std::remove(path.c_str());
  LoadedDevice bench(kBench);
  bench.warnings().TolerateLostFrames();  // a sensor that joins loses its second frame
  {
    // The physical stream keeps the tele camera beside the wide.
    const auto session = bench.Open(kLogical, {"yuv:320x240", "yuv:320x240@4"});
    session->SetExposure();
    session->Skip(100);
  }
  std::string calibration;
  ASSERT_TRUE(android::base::ReadFileToString(path, &calibration));
  EXPECT_THAT(calibration, HasSubstr("camera 2 luma "));
  EXPECT_THAT(calibration, HasSubstr("\ncamera 4 luma "));
  EXPECT_THAT(calibration, HasSubstr("size 640x480"));
  EXPECT_THAT(calibration, testing::Not(HasSubstr("unknown")));  // both lenses' positions
}

}  // namespace
}  // namespace host
