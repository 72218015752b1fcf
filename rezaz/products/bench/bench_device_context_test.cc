#include "rezaz/products/bench/bench_device_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/camera_package.h"
#include "platform/android/sysfs.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/controllers/model_specific_data/test_support/consistency_checker.h"
#include "rezaz/drivers/sensors/multisensor_context.h"
#include "rezaz/drivers/sensors/multisensor_controller.h"
#include "rezaz/metadata/camera_characteristics_utils.h"
#include "rezaz/products/bench/bench_rig_test_util.h"

namespace rezaz::bench {
namespace {

using testing::IsEmpty;

struct OpenerWithout : RealDeviceFactory {
  explicit OpenerWithout(std::string node) : missing(std::move(node)) {}
  StatusOr<std::unique_ptr<Device>> Open(const std::string& path, int mode, TelemetryDeviceId id) const override {
    return RealDeviceFactory::Open(path == missing ? path + "-gone" : path, mode, id);
  }
  std::string missing;
};

class BenchDeviceContextTest : public testing::Test, public SimulatedMachine {
 protected:
  BenchDeviceContextTest() : SimulatedMachine(BenchMachine()) {
    CHECK(platform::InstallCameraPackage(DevicePath("/"), "bench") && platform::CreateSysfsNodes(DevicePath("/")));
  }

  LogCapture log_{android::base::WARNING};
};

TEST_F(BenchDeviceContextTest, ItsCamerasAreConsistentAndAgreeWithTheirCalibration) {
  ASSERT_OK_AND_ASSIGN(const auto context, MakeDeviceContext(BenchDeviceContext::Create));
  const auto model_data = *context->GetController<ModelSpecificDataController>();
  EXPECT_THAT(FindInconsistencies(*model_data, context->GetController<MultiSensorController>()->get()), IsEmpty());

  const struct {
    uint32_t number;
    ModuleSpec module;
    float focal_pixels;
    float calibrated_focal_pixels;
  } kCameras[] = {{1, kFront, 2000, 2000},
                  {2, kWide, 2000, 2000},
                  {3, kUltraWide, 800, 800},
                  {4, kTele, 8000, 8000},
                  {5, kTwin, 4000, 2000}};
  for (const auto& expected : kCameras) {
    SCOPED_TRACE(expected.number);
    ASSERT_OK_AND_ASSIGN(const CameraId camera, model_data->GetCameraIdFromModuleSpec(expected.module));
    EXPECT_EQ(camera.GetFrameworkId(), expected.number);
    const CameraCharacteristics& record = *camera.GetCameraCharacteristics();
    ASSERT_OK_AND_ASSIGN(const auto published, BuildStaticCameraMetadata(record));
    EXPECT_THAT(FindCharacteristicsInconsistencies(*published), IsEmpty());
    EXPECT_FLOAT_EQ(record.lens.intrinsic_calibration[0], expected.focal_pixels);

    ASSERT_OK_AND_ASSIGN(const auto calibration, context->GetController<CalibrationDataController>(camera));
    ASSERT_OK_AND_ASSIGN(const auto distortion, calibration->GetLensDistortionCalibration());
    EXPECT_FLOAT_EQ(distortion.at(0).normalization.x, expected.calibrated_focal_pixels);
  }
  EXPECT_EQ(log_.text(), "");
}

TEST_F(BenchDeviceContextTest, AMissingSensorIsLoggedOnceAndTheOthersStillOpen) {
  ASSERT_OK_AND_ASSIGN(const auto context, BenchDeviceContext::Create(OpenerWithout("/dev/qmis-sensor-bench-tele")));
  EXPECT_THAT(log_.text(), testing::MatchesRegex("Failed to create sensor device, [^\n]*sensor-bench-tele[^\n]*\n"));
  const auto model_data = *context->GetController<ModelSpecificDataController>();
  const auto sensors = *context->GetController<MultiSensorController>();
  for (const Module& module : kModules) {
    const CameraId camera = *model_data->GetCameraIdFromModuleSpec(module.spec);
    const auto sensor = sensors->OpenCameraContext({.camera_id = camera, .power_up_only = true});
    EXPECT_EQ(sensor.ok(), module.spec != kTele) << module.spec;
    if (sensor.ok()) EXPECT_OK((*sensor)->PowerDown());
  }
}

TEST(BenchMachine, SharesNoModuleWithTheTablet) {
  for (const std::string device : {"bench", "vistelpro"}) {
    const SimulatedMachine simulated({.device = device});
    EXPECT_EQ(simulated.machine().Find("sensor-bench-wide") != nullptr, device == "bench");
    EXPECT_EQ(simulated.machine().Find("sensor-gorlan-rear") == nullptr, device == "bench");
  }
}

}  // namespace
}  // namespace rezaz::bench
