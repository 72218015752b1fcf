// The controllers of the lens parts, over the bench's drivers and the simulated devices.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>

#include "platform/android/camera_package.h"
#include "platform/android/properties.h"
#include "platform/android/services/simulated_services.h"
#include "platform/imaging_driver/lens_registers.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/controllers/actuator/generic_actuator_controller.h"
#include "rezaz/controllers/amberlyn/amberlyn_controller.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/drivers/amberlyn/emergency_protected_amberlyn_driver.h"
#include "rezaz/drivers/lens/lens_drivers.h"
#include "rezaz/drivers/ois/ois_driver_proxy.h"
#include "rezaz/drivers/tof/tof_driver_proxy.h"
#include "rezaz/products/bench/bench_device_context.h"
#include "rezaz/products/bench/bench_rig_test_util.h"
#include "rezaz/products/factory/device_context_factory.h"

namespace rezaz::bench {
namespace {

namespace actuator = imaging_driver::actuator_registers;
namespace aperture = imaging_driver::aperture_registers;
namespace ois = imaging_driver::ois_registers;
namespace ranging = imaging_driver::ranging_registers;
using testing::HasSubstr;

class BenchLensTest : public testing::Test, public SimulatedMachine {
 protected:
  BenchLensTest() : SimulatedMachine(BenchMachine()) {
    CHECK(platform::InstallCameraPackage(DevicePath("/"), "bench"));
    context_ = *MakeDeviceContext(BenchDeviceContext::Create);
  }

  CameraId Camera(const ModuleSpec& module) const {
    return *(*context_->GetController<ModelSpecificDataController>())->GetCameraIdFromModuleSpec(module);
  }
  template <typename Controller>
  Controller& Of(const ModuleSpec& module) const {
    return **context_->GetController<Controller>(Camera(module));
  }

  // For what a thread of a controller does by the clock.
  bool Reaches(std::string_view device, uint32_t offset, uint32_t value) const {
    for (Duration waited; waited < kTestTimeout; waited += Milliseconds(1), SleepFor(Milliseconds(1))) {
      if (Register(device, 0, offset) == value) return true;
    }
    return false;
  }

  std::shared_ptr<DeviceContext> context_;
};

TEST_F(BenchLensTest, TheTwinSharesTheWidesLensWhosePowerIsCountedAndMayOutlastItsUsers) {
  constexpr char kDevice[] = "actuator-bench-wide";
  auto& lens = Of<GenericActuatorController>(kWide);
  EXPECT_EQ(&Of<GenericActuatorController>(kTwin), &lens);
  EXPECT_EQ(&Of<AmberlynController>(kTwin), &Of<AmberlynController>(kWide));

  machine().FailCommand(kDevice, QMIS_CMD_ID_REGISTER_IO, -EIO);
  EXPECT_THAT(lens.PowerUp(false).status().ToString(), HasSubstr(kDevice));
  EXPECT_FALSE(IsPowered(kDevice));

  {
    const LogCapture log(android::base::WARNING);
    EXPECT_FALSE(lens.ReadPosition().has_value());
    EXPECT_EQ(log.text(), "") << "a lens that nobody moves has no position, which is no fault";
  }

  auto first = *lens.PowerUp(/*defer_power_down=*/false);
  EXPECT_TRUE(lens.ReadPosition().has_value());
  auto last = *lens.PowerUp(/*defer_power_down=*/true);
  first.reset();
  EXPECT_OK(lens.PowerDownIfIdle());
  last.reset();
  EXPECT_TRUE(IsPowered(kDevice));
  lens.NotifyCaptureSessionClose(Camera(kWide));
  EXPECT_FALSE(IsPowered(kDevice));
}

TEST_F(BenchLensTest, ALensStandsByOnlyWhileItsSensorDoes) {
  auto& lens = Of<GenericActuatorController>(kUltraWide);
  const auto power = *lens.PowerUp(false);
  const auto standby = [&] { return Register("actuator-bench-ultrawide", 0, actuator::kStandby); };
  lens.OnSensorEvent(SensorEvent::kStreamStarting);
  EXPECT_OK(lens.UpdatePowerMode(PowerMode::kStandby));
  EXPECT_EQ(standby(), 0);
  lens.OnSensorEvent(SensorEvent::kStreamStopped);
  EXPECT_EQ(standby(), 1);
  const int64_t now = GetCurrentBootTimeNanos();
  EXPECT_TRUE((*lens.QueryPositionSamples(now, 2 * now))->fence->IsDone());
  lens.OnSensorEvent(SensorEvent::kStreamStarting);
  EXPECT_EQ(standby(), 0);

  EXPECT_OK(lens.UpdateTemperature(Camera(kUltraWide), 41.7F));
  EXPECT_EQ(Register("actuator-bench-ultrawide", 0, actuator::kSensorTemperature), 41);
}

TEST_F(BenchLensTest, CompensationShiftsCodesBothWaysWithinTheRange) {
  auto& lens = Of<ActuatorController>(kWide);
  const auto power = *lens.PowerUp(false);
  EXPECT_OK(lens.UpdateTemperature(Camera(kWide), 54));
  ASSERT_EQ(lens.GetAppliedLtcOffset(), 12);
  // Not told otherwise, the conversion takes the whole range.
  EXPECT_EQ(lens.ConvertFocusRequest({.position = 1})->code, 12);
  EXPECT_EQ(lens.ConvertFocusRequest({.position = 0})->code, 1023);
  EXPECT_EQ(lens.ConvertFocusRequest({.code = 12, .unit = kFocusUnitRaw})->position, 1);
}

TEST_F(BenchLensTest, CompensationGoesOnWhenASensorStartsWithoutHavingStopped) {
  auto& lens = Of<GenericActuatorController>(kTele);
  const auto power = *lens.PowerUp(false);
  for (const Duration streamed : {Milliseconds(50), ZeroDuration()}) {
    lens.OnSensorEvent(SensorEvent::kStreamStarting);
    SleepFor(streamed);
    EXPECT_OK(lens.UpdateTemperature(Camera(kTele), 40));
  }
}

TEST_F(BenchLensTest, ABracketedMoveGoesInStepsAndTheHistoryIsBounded) {
  auto& lens = Of<ActuatorController>(kWide);
  const auto power = *lens.PowerUp(false);
  lens.EnableBracketLensPositionThread(true);
  EXPECT_FALSE(lens.BracketLensPosition({}, Seconds(1), 4, 2, 0.5F).ok());
  for (int i = 0; i < 25; ++i) EXPECT_OK(lens.SetFocus(2, 0));
  EXPECT_FALSE(lens.BracketLensPosition({}, Seconds(1), 4, 2, 0.03F).ok());

  platform::ScopedProperty patient("vendor.camera.sim.timeout_scale", "10000");
  EXPECT_OK(lens.BracketLensPosition({}, Milliseconds(33), 4, 2, 1));
  ASSERT_TRUE(Reaches("actuator-bench-wide", actuator::kCode, 0));
  lens.EnableBracketLensPositionThread(false);
  std::vector<float> steps;
  for (const auto& move : lens.GetRecentSetFocusRecords(0, 5)) steps.push_back(move.target_position);
  EXPECT_THAT(steps, testing::ElementsAre(0, 0.25F, 0.5F, 0.75F, 1));
  EXPECT_EQ(lens.GetSetFocusRecords(0, 0)->size(), 20);
}

TEST_F(BenchLensTest, AJumpEndsTheMoveBeforeIt) {
  platform::ScopedProperty patient("vendor.camera.sim.timeout_scale", "10000");
  auto& lens = Of<ActuatorController>(kWide);
  const auto power = *lens.PowerUp(false);
  lens.EnableBracketLensPositionThread(true);
  const auto arrives_at = [&](float position) {
    for (Duration waited; waited < kTestTimeout; waited += Milliseconds(1), SleepFor(Milliseconds(1))) {
      if (lens.GetRecentSetFocusRecords(0, 1)[0].target_position == position) return true;
    }
    return false;
  };
  EXPECT_OK(lens.SetFocus(2, 0));
  EXPECT_OK(lens.BracketLensPosition({}, Seconds(2), 2, 2, 1));
  ASSERT_TRUE(arrives_at(0.5F));
  EXPECT_OK(lens.SetFocus(2, 0.25F));
  EXPECT_OK(lens.BracketLensPosition({}, Milliseconds(4), 2, 2, 0.75F));
  ASSERT_TRUE(arrives_at(0.75F));
  lens.EnableBracketLensPositionThread(false);
  std::vector<float> moves;
  for (const auto& move : lens.GetRecentSetFocusRecords(0, 3)) moves.push_back(move.target_position);
  EXPECT_THAT(moves, testing::ElementsAre(0.25F, 0.5F, 0.75F));
}

TEST_F(BenchLensTest, TheMasterOfTheGyroscopeKeepsItsPowerForItsMonitor) {
  auto wide = *Of<OisController>(kWide).PowerUp({.camera_id = Camera(kWide)});
  auto tele = *Of<OisController>(kTele).PowerUp({.camera_id = Camera(kTele)});
  EXPECT_EQ(Register("ois-bench-tele", 0, ois::kImuRole), 2);
  wide.reset();
  EXPECT_TRUE(IsPowered("ois-bench-wide"));
  tele.reset();
  EXPECT_FALSE(IsPowered("ois-bench-wide"));
  EXPECT_FALSE(IsPowered("ois-bench-tele"));
}

TEST_F(BenchLensTest, AStabiliserChecksItsLimitAndStandsByOnlyWhileItsSensorDoes) {
  auto& tele = Of<OisDriverProxy>(kTele);
  const auto power = *tele.PowerUp({.camera_id = Camera(kTele)});
  EXPECT_FALSE(tele.SetMode({OisMode::kMovie}).ok());
  EXPECT_FALSE(tele.SetMode({OisMode::kStill, MovieAngleLimit::kSmall}).ok());
  const OisModeConfig movie = {OisMode::kMovie, MovieAngleLimit::kMedium};
  EXPECT_EQ(*tele.SetMode(movie), movie);
  tele.OnSensorEvent(SensorEvent::kStreamStarting);
  EXPECT_EQ(*tele.SetMode({OisMode::kStandby}), movie);
  tele.OnSensorEvent(SensorEvent::kStreamStopped);
  EXPECT_TRUE(Reaches("ois-bench-tele", ois::kMode, 3));
  tele.OnSensorEvent(SensorEvent::kStreamStarting);
  EXPECT_EQ(Register("ois-bench-tele", 0, ois::kMode), 1);
  EXPECT_EQ(Register("ois-bench-tele", 0, ois::kAngleLimit), 2);
}

TEST_F(BenchLensTest, AStabiliserForgetsASensorThatNeverStarted) {
  auto& tele = Of<OisDriverProxy>(kTele);
  auto power = *tele.PowerUp({.camera_id = Camera(kTele)});
  tele.OnSensorEvent(SensorEvent::kStreamStarting);
  power.reset();
  power = *tele.PowerUp({.camera_id = Camera(kTele)});
  EXPECT_EQ(*tele.SetMode({OisMode::kStandby}), OisModeConfig{OisMode::kStandby});
}

TEST_F(BenchLensTest, RangingRunsWhileSomebodyWantsItAndNobodyPausesIt) {
  auto& tof = Of<TofDriverProxy>(kWide);
  const auto ranges = [&] { return Register("ranging-bench-rear", 0, ranging::kRanging) == 1; };
  tof.NotifyCaptureSessionOpen(Camera(kFront), 0);
  EXPECT_FALSE(tof.AcquireContext({}).ok());

  // The close of a session whose opening failed leaves the other's sensor alone.
  machine().FailCommand("ranging-bench-rear", QMIS_CMD_ID_DEVICE_ENABLE, -EIO);
  tof.NotifyCaptureSessionOpen(Camera(kTele), 0);
  tof.NotifyCaptureSessionOpen(Camera(kWide), 0);
  tof.NotifyCaptureSessionClose(Camera(kTele));
  ASSERT_OK_AND_ASSIGN(auto reader, tof.AcquireContext({}));
  EXPECT_TRUE(ranges());

  ASSERT_OK_AND_ASSIGN(auto owner, tof.AcquireContext({.is_configuration_owner = true}));
  EXPECT_FALSE(reader->SetTofConfig({.pause_ranging = true}).ok());
  EXPECT_FALSE(owner->SetTofConfig({}).ok());
  EXPECT_OK(owner->SetTofConfig({.pause_ranging = true}));
  EXPECT_FALSE(ranges());
  owner.reset();
  EXPECT_TRUE(ranges());
  reader.reset();
  EXPECT_FALSE(ranges());

  // Two sessions of one camera are two users.
  tof.NotifyCaptureSessionOpen(Camera(kWide), 0);
  tof.NotifyCaptureSessionClose(Camera(kWide));
  EXPECT_OK(tof.AcquireContext({}));
  tof.NotifyCaptureSessionClose(Camera(kWide));
  EXPECT_FALSE(tof.AcquireContext({}).ok());
  EXPECT_FALSE(IsPowered("ranging-bench-rear"));
}

TEST_F(BenchLensTest, TheApertureTakesTheCalibratedCodeOfItsDirection) {
  auto context = *Of<AmberlynController>(kWide).CreateContext();
  const auto code = [&] { return Register("aperture-bench-wide", 0, aperture::kCode); };
  EXPECT_EQ(context->SetValue(4)->settling_duration, Milliseconds(30));
  EXPECT_EQ(code(), aperture::kStops[2].closing_code);
  EXPECT_FALSE(context->SetValue(2).ok());

  const auto frame = std::make_shared<SoftwareFence>();
  ASSERT_OK_AND_ASSIGN(const AmberlynSetValueResult move, context->SetValueWithFence(frame, 2.8F));
  EXPECT_FALSE(move.completion->IsDone());
  frame->Signal(OkStatus());
  EXPECT_EQ(code(), aperture::kStops[1].opening_code);
  EXPECT_EQ(machine().module("sensor-bench-wide").lens().f_number, 2.8F);

  EXPECT_OK(context->UpdatePowerMode(PowerMode::kNormal));
  const int64_t now = GetCurrentBootTimeNanos();
  const auto packet = *context->QuerySamples(0, now + 50'000'000);
  ASSERT_OK(Fence::WaitWithTimeout(&packet->fence, kTestTimeout));
  for (const AmberlynSample& sample : packet->samples) EXPECT_EQ(sample.value, 2.8F);
  context.reset();
  EXPECT_FALSE(IsPowered("aperture-bench-wide"));
}

TEST_F(BenchLensTest, TheApertureOfAModuleWithABlankEepromMovesToo) {
  context_.reset();
  ASSERT_TRUE(std::filesystem::remove(machine().options().eeprom_dir + "/eeprom-bench-wide.bin"));
  context_ = *MakeDeviceContext(BenchDeviceContext::Create);
  const auto context = *Of<AmberlynController>(kWide).CreateContext();
  for (const float f_number : {4.F, 2.8F, 1.7F}) {
    EXPECT_OK(context->SetValue(f_number));
    EXPECT_EQ(machine().module("sensor-bench-wide").lens().f_number, f_number);
  }
}

TEST_F(BenchLensTest, ThePhonesFreeFallSensorParksTheApertureThatIsInUse) {
  constexpr int32_t kFreeFall = 7;
  aidl::android::hardware::sensors::Event fall = {.sensorHandle = kFreeFall};
  fall.payload.set<aidl::android::hardware::sensors::Event::PayloadTag::scalar>(1);
  const auto sensors = platform::GetSimulatedSensors();
  const auto context = *Of<AmberlynController>(kWide).CreateContext();
  const auto parks = [&] { return Register("aperture-bench-wide", 0, aperture::kCode) == aperture::kParkCode; };
  EXPECT_FALSE(parks());
  // The sensor comes up in the background.
  for (Duration waited; !parks() && waited < kTestTimeout; waited += Milliseconds(1), SleepFor(Milliseconds(1))) {
    sensors->Push(fall);
  }
  EXPECT_TRUE(parks());
}

TEST_F(BenchLensTest, EachFallParksTheApertureAndTheNewestValueComesBack) {
  constexpr char kDevice[] = "aperture-bench-wide";
  constexpr std::pair<float, uint32_t> kStops[] = {{1.7F, 100}, {2.8F, 500}, {4, 900}};
  context_.reset();
  EmergencyProtectedAmberlynDriver driver(
      MakeApertureDriver(OpenClient(kDevice), *MakeDiscreteValueMapper(AmberlynValueMapperType::kFixed, kStops, {})),
      Seconds(1));
  EXPECT_OK(driver.TriggerEmergencyPark());
  ASSERT_OK(driver.PowerUp());
  EXPECT_OK(driver.SetValue(2.8F, nullptr));
  for (const bool moved : {false, true}) {
    EXPECT_OK(driver.TriggerEmergencyPark());
    if (moved) EXPECT_OK(driver.SetValue(4, nullptr));
    EXPECT_EQ(Register(kDevice, 0, aperture::kCode), aperture::kParkCode);
    EXPECT_TRUE(Reaches(kDevice, aperture::kCode, moved ? 900 : 500));
  }
}

}  // namespace
}  // namespace rezaz::bench
