/*
 * Builds the tablet's whole device context on a simulated machine and checks what comes up, what
 * is refused and what is left behind. The fixture starts the machine with programmed EEPROMs; a
 * test then causes its fault by hiding a device node, failing a command, removing an EEPROM image
 * or setting a property, and creates a context afterwards, since the faults and settings take
 * effect during creation. Results are read from the status, the controllers, the camera
 * characteristics and the captured warnings. Contexts have to end within the test body, because
 * the fixture then compares threads and descriptors with its baseline.
 */
#include "rezaz/products/factory/device_context_factory.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <thread>

#include "platform/algorithms/spectral/simulated_spectral_sensors.h"
#include "platform/android/properties.h"
#include "platform/android/services/simulated_services.h"
#include "platform/android/sysfs.h"
#include "platform/imaging_driver/factory_calibration.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/api/util/file.h"
#include "rezaz/controllers/display/display_brightness_controller.h"
#include "rezaz/controllers/eco/eco_controller.h"
#include "rezaz/controllers/external_app_config/ziz_communication_utils.h"
#include "rezaz/controllers/model_specific_data/test_support/consistency_checker.h"
#include "rezaz/controllers/scheduling/scheduling_controller.h"
#include "rezaz/controllers/spectral/flicker_controller.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_sensor_driver.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_tables.h"
#include "rezaz/murlane/mur_node_wrapper.h"
#include "rezaz/products/vistelpro/vistelpro_device_context.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::Not;
using Context = StatusOr<std::unique_ptr<DeviceContext>>;

// Runs as an argument of the fixture's base class, so the images exist before the machine starts,
// and they are programmed anew for each test. A failure to program them ends the process, since
// CHECK is fatal.
imaging_driver::MachineOptions CalibratedMachine() {
  const std::string directory = DevicePath("/eeproms");
  std::filesystem::create_directories(directory);
  CHECK(imaging_driver::ProgramEeproms(directory));
  return {.eeprom_dir = directory};
}

// The kernel keeps one directory for each thread of the process here, the calling thread included.
int CountThreads() { return std::ranges::distance(std::filesystem::directory_iterator("/proc/self/task")); }

// The tablet without one of its device nodes.
Context CreateWithout(std::string node) {
  struct Opener : RealDeviceFactory {
    StatusOr<std::unique_ptr<Device>> Open(const std::string& path, int mode, TelemetryDeviceId id) const override {
      // The changed path goes to the real factory, so the failure is the one that an absent node
      // gives. The error still contains the original path, because the suffix is only appended;
      // tests search for it. The comparison is exact, and other nodes open as usual.
      return RealDeviceFactory::Open(path == missing ? path + "-gone" : path, mode, id);
    }
    std::string missing;
  } opener;
  opener.missing = std::move(node);
  // Goes straight to the product's Create, so no device name is passed or compared. The opener
  // ends with this function while the context lives on, so it can serve only during Create.
  return VistelProDeviceContext::Create(opener);
}

std::shared_ptr<ModelSpecificDataController> ModelData(const DeviceContext& context) {
  // The lookup is dereferenced unchecked, so the context must have this controller.
  return *context.GetController<ModelSpecificDataController>();
}

const CameraCharacteristics& Camera(const DeviceContext& context, CameraPosition position) {
  // The pointer to the controller is dropped on return, so the caller has to keep the context
  // while it uses the reference.
  return *ModelData(context)->GetCameraIdFromModuleSpec({.position = position})->GetCameraCharacteristics();
}

std::set<ControllerId> Ids(const DeviceContext& context) {
  std::set<ControllerId> ids;
  for (const auto& [id, name] : context.GetControllerNames()) ids.insert(id);
  return ids;
}

// However a test's contexts end, they leave no thread and no descriptor.
class DeviceContextFactoryTest : public testing::Test, public SimulatedMachine {
 protected:
  DeviceContextFactoryTest() : SimulatedMachine(CalibratedMachine()) {}

  void SetUp() override {
    ASSERT_OK(CreateDeviceContext("vistelpro"));  // what the process and the machine start once
    // The baseline is taken once the first context is gone, so it holds what stays for the life of
    // the process and nothing that belongs to a context.
    threads_ = CountThreads();
    descriptors_ = CountOpenDescriptors();
  }

  void TearDown() override {
    EXPECT_EQ(CountOpenDescriptors(), descriptors_);
    // The kernel lists a thread a little longer than it takes to join it.
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (CountThreads() > threads_ && std::chrono::steady_clock::now() < deadline) std::this_thread::yield();
    // At most, not exactly: the baseline was itself taken right after a context ended and may
    // include a thread that the kernel had not yet dropped from its list.
    EXPECT_LE(CountThreads(), threads_);
  }

 private:
  int threads_ = 0;
  int descriptors_ = 0;
};

TEST_F(DeviceContextFactoryTest, ThePhonesOtherSensorsAndServicesServeASessionAndAreOffAfterIt) {
  constexpr int32_t kGyroscope = 2;
  ASSERT_TRUE(platform::CreateSysfsNodes(DevicePath("/")));
  LogCapture log(android::base::WARNING);
  ASSERT_OK_AND_ASSIGN(auto context, CreateDeviceContext("vistelpro"));
  const CameraId camera = ModelData(*context)->GetCameraIds().front();
  // Opens the session in the first pass and closes it in the second; each expectation compares
  // with open, so the same lines check both states.
  for (const bool open : {true, false}) {
    ASSERT_OK(open ? context->NotifyCaptureSessionOpen(camera, 0) : context->NotifyCaptureSessionClose(camera));
    // The modes change some time after the notification returns, so this waits: for a list with
    // entries after opening and for an empty one after closing.
    EXPECT_TRUE(platform::WaitForSpectralState([&](const auto& state) { return state.als_modes.empty() != open; }));
    // The gyroscope is read only when the machine has no work left; an earlier look could still
    // find the previous state.
    ASSERT_TRUE(imaging_driver::WaitUntilIdle());
    EXPECT_EQ(platform::GetSimulatedSensors()->IsEnabled(kGyroscope), open);
  }
  EXPECT_OK(UpdateExternalAppConfig(*context, camera));
  EXPECT_OK((*context->GetController<EcoController>())->CreateContext({camera, {1920, 1080}}));
  EXPECT_OK((*context->GetController<DisplayBrightnessController>())->GetContext());
  EXPECT_OK((*context->GetController<FlickerController>())->AcquireFlickerContext());
  // The context ends before the log is read, so a warning given while it shuts down fails the test
  // too.
  context.reset();
  EXPECT_EQ(log.text(), "");
}

TEST_F(DeviceContextFactoryTest, BuildsBothCamerasFromTheirPartsWithoutAComplaint) {
  LogCapture log(android::base::WARNING);
  ASSERT_OK_AND_ASSIGN(auto context, CreateDeviceContext("vistelpro"));
  ASSERT_OK_AND_ASSIGN(auto sensors, context->GetController<MultiSensorController>());
  EXPECT_THAT(FindInconsistencies(*ModelData(*context), sensors.get()), IsEmpty());
  // Gives up this test's share, which would otherwise keep the controller alive beyond
  // context.reset() below.
  sensors.reset();
  ASSERT_EQ(ModelData(*context)->GetCameraIds().size(), 2u);
  for (const CameraId& camera : ModelData(*context)->GetCameraIds()) {
    const CameraCharacteristics& characteristics = *camera.GetCameraCharacteristics();
    EXPECT_EQ(characteristics.sensor.info.pixel_array_size, Size(3280, 2464));
    ASSERT_OK_AND_ASSIGN(auto calibration, context->GetController<CalibrationDataController>(camera));
    ASSERT_OK_AND_ASSIGN(auto white_balance, calibration->GetWhiteBalanceCalibration());
    // An entry count above 0 shows that the EEPROM was read, as an uncalibrated camera has 0. The
    // gains are then compared with the calibration controller of the same camera, so mixing up
    // front and rear would show if their calibrations differ.
    EXPECT_GT(characteristics.vendor.white_balance_entry_count, 0);
    EXPECT_EQ(characteristics.vendor.white_balance_gains1, GetWhiteBalanceFirstGains(white_balance));
  }
  // Creation reads the EEPROMs and talks to the sensor but has to switch them off again, as no
  // session is open yet.
  EXPECT_FALSE(IsPowered("eeprom-fyrax-rear") || IsPowered("eeprom-fyrax-front") || IsPowered("sensor-gorlan-rear"));

  using enum ControllerId;
  // A subset check, so a further controller does not break this test while the loss of a listed
  // one does.
  EXPECT_THAT(Ids(*context),
              IsSupersetOf({kAutoExposure, kAutoFocus, kAutoSceneDetection, kAutoWhiteBalance, kBufferManagement,
                            kExternalTask, kFdEventRelay, kFlickerProcessing, kZ3aParser, kGraphCachedData,
                            kJpegCompressor, kSessionTelemetry, kTelemetry, kThreadPool}));
  ASSERT_OK_AND_ASSIGN(auto scheduling, context->GetController<SchedulingController>());
  EXPECT_TRUE(scheduling->GetSchedulingFlags().require_retiming_node_shutter_notification_to_realtime);
  EXPECT_TRUE(scheduling->GetSchedulingFlags().require_push_to_queue_mode_wake_thread_tnr_align_node);
  context.reset();
  EXPECT_EQ(log.text(), "");
}

TEST_F(DeviceContextFactoryTest, ComesAndGoesManyTimesWithSessionsOnBothCamerasAtOnce) {
  for (int round = 0; round < 10; ++round) {
    ASSERT_OK_AND_ASSIGN(const auto context, CreateDeviceContext("vistelpro"));
    // Declared after the context and so destroyed before it: the destructors of the jthreads join,
    // and no session can outlast the context that it uses.
    std::vector<std::jthread> sessions;
    for (const CameraId& camera : ModelData(*context)->GetCameraIds()) {
      // The camera is copied because the thread may run on after the loop variable is gone. EXPECT
      // rather than ASSERT lets the close follow even when the open has failed.
      sessions.emplace_back([&context, camera] {
        EXPECT_OK(context->NotifyCaptureSessionOpen(camera, 0));
        EXPECT_OK(context->NotifyCaptureSessionClose(camera));
      });
    }
  }
}

TEST_F(DeviceContextFactoryTest, RefusesAnotherDevice) {
  // The name has to match exactly: an empty one, one in other case and one with a trailing space
  // are all refused, and the message repeats the name unaltered.
  for (const std::string name : {"", "VistelPro", "vistelpro "}) {
    EXPECT_THAT(
        CreateDeviceContext(name).status(),
        StatusIs(StatusCode::kFailedPrecondition, "VistelProDeviceContext does not support current device " + name));
  }
}

TEST_F(DeviceContextFactoryTest, FailsByNameWithoutABlock) {
  // Without any one of these nodes there is no context at all, unlike a missing sensor or EEPROM
  // node, which costs only its own camera something.
  for (const std::string node : {"/dev/qmis-dpm", "/dev/qmis-slc", "/dev/qmis-votf", "/dev/qmis-top"}) {
    EXPECT_THAT(CreateWithout(node).status(), StatusIs(Not(StatusCode::kOk), HasSubstr(node)));
  }
}

TEST_F(DeviceContextFactoryTest, FailsByNameWhenADeviceRefusesToIntroduceItself) {
  // Here the node opens but the first question to the device fails. That ends creation even for a
  // sensor or an EEPROM, whose absence would be tolerated. The prefix in the expected text ties
  // the message to the node's name, as a bare "top" could turn up by chance.
  for (const std::string device : {"dpm", "slc", "votf", "eeprom-fyrax-front", "sensor-gorlan-front", "top"}) {
    machine().FailCommand(device, QMIS_CMD_ID_DEVICE_INFO, -EIO);
    EXPECT_THAT(CreateDeviceContext("vistelpro").status(), StatusIs(Not(StatusCode::kOk), HasSubstr("qmis-" + device)));
  }
}

TEST_F(DeviceContextFactoryTest, AMissingSensorLeavesTheOtherCameraAsItIs) {
  LogCapture log(android::base::WARNING);
  ASSERT_OK_AND_ASSIGN(const auto context, CreateWithout("/dev/qmis-sensor-gorlan-rear"));
  EXPECT_THAT(log.text(), testing::ContainsRegex("Failed to create sensor device, .*sensor-gorlan-rear"));
  // The rear camera is still listed and has characteristics, but without its sensor the array size
  // stays at the default Size().
  EXPECT_EQ(Camera(*context, CameraPosition::kRear).sensor.info.pixel_array_size, Size());
  EXPECT_EQ(Camera(*context, CameraPosition::kFront).sensor.info.pixel_array_size, Size(3280, 2464));
}

// 16:9, as anyone would write it.
class OddModeContext : public ProductDeviceContext<OddModeContext> {
 public:
  static constexpr char kDeviceName[] = "vistelpro";
  static constexpr uint32_t kDeviceIdentifier = VistelProDeviceContext::kDeviceIdentifier;

  static ProductSetup MakeSetup() {
    ProductSetup setup = VistelProDeviceContext::MakeSetup();
    // Replaces the factory of one module in a copy of the tablet's setup; the other modules and
    // the rest of the setup stay as they are.
    setup.sensor_modules[1].factory = [](auto client, const auto& info, const auto& options, auto) {
      // 3280 x 9 / 16 = 1845, and the next even height is 1846; 3200 x 1800 is exactly 16:9. The
      // array is static, so it stays valid for tables that refer to it after the factory has
      // returned.
      static constexpr GorlanVariant::Mode kModes[] = {
          {{3280, 2464}, 1, 30, {115, 2564}}, {{3200, 1800}, 1, 30, {115, 2564}}, {{3280, 1846}, 1, 30, {115, 2564}}};
      SensorTables tables = MakeGorlanTables({"odd", {3280, 2464}, 1, {3280, 1846}, 3672, kModes}, info);
      return std::make_unique<GorlanSensorDriver>(std::move(client), std::move(tables), info, options);
    };
    return setup;
  }
};

TEST_F(DeviceContextFactoryTest, RefusesASensorModeThatTheChipCannotScale) {
  // One unsuitable mode fails the creation as a whole instead of being dropped, and the message
  // names the sensor and the mode: 3280x1846, not 3200x1800.
  EXPECT_THAT(MakeDeviceContext(OddModeContext::Create).status(),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("GORLAN has a mode of 3280x1846")));
}

TEST_F(DeviceContextFactoryTest, ACameraWhoseEepromCannotBeReadIsUncalibrated) {
  // Maps the expected complaint to a way of causing it. The contexts are made by functions so that
  // creation happens inside the loop, once the log is being captured.
  const std::map<std::string, std::function<Context()>> cases = {
      {"Failed to create EEPROM device, ", [] { return CreateWithout("/dev/qmis-eeprom-fyrax-rear"); }},
      {"Failed to power up EEPROM driver M24C64-eeprom",
       [&] {
         // One failure would not do, because the second try would succeed and the camera would be
         // calibrated.
         machine().FailCommand("eeprom-fyrax-rear", QMIS_CMD_ID_DEVICE_ENABLE, -EIO, /*times=*/2);  // it is tried twice
         return CreateDeviceContext("vistelpro");
       }},
  };
  for (const auto& [complaint, create] : cases) {
    SCOPED_TRACE(complaint);
    LogCapture log(android::base::WARNING);
    // The context has to come up all the same; only the rear camera goes without its white balance
    // entries.
    ASSERT_OK_AND_ASSIGN(const auto context, create());
    EXPECT_THAT(log.text(), HasSubstr(complaint));
    EXPECT_THAT(log.text(), HasSubstr("fyrax"));
    EXPECT_THAT(FindInconsistencies(*ModelData(*context)), IsEmpty());
    EXPECT_EQ(Camera(*context, CameraPosition::kRear).vendor.white_balance_entry_count, 0);
    EXPECT_GT(Camera(*context, CameraPosition::kFront).vendor.white_balance_entry_count, 0);
    // A failed power-up must not leave the EEPROM switched on.
    EXPECT_FALSE(IsPowered("eeprom-fyrax-rear"));
  }
}

TEST_F(DeviceContextFactoryTest, ABlankEepromIsNamedAndItsCameraStillAgreesWithItself) {
  // The node stays and can be read, unlike in the test above; only its contents are gone. SetUp
  // has already made a context with the image in place, so this relies on the next creation
  // reading the EEPROM again.
  ASSERT_TRUE(std::filesystem::remove(machine().options().eeprom_dir + "/eeprom-fyrax-rear.bin"));
  LogCapture log(android::base::WARNING);
  ASSERT_OK_AND_ASSIGN(const auto context, CreateDeviceContext("vistelpro"));
  EXPECT_THAT(log.text(), HasSubstr("/dev/qmis-eeprom-fyrax-rear is blank"));
  EXPECT_THAT(log.text(), Not(HasSubstr("front")));
  EXPECT_THAT(FindInconsistencies(*ModelData(*context)), IsEmpty());
}

TEST_F(DeviceContextFactoryTest, SensorlessModeNeedsNeitherSensorNorEeprom) {
  for (const char* value : {"true", "2"}) {
    const platform::ScopedProperty sensorless("vendor.camera.debug.sensorless_mode", value);
    // SetUp has already opened the sensor in the usual mode, so the count does not start at 0 and
    // only its growth matters.
    const int opened = machine().CommandCount("sensor-gorlan-front", QMIS_CMD_ID_DEVICE_INFO);
    // The rear EEPROM's node is hidden as well, and creation still has to succeed.
    ASSERT_OK_AND_ASSIGN(const auto context, CreateWithout("/dev/qmis-eeprom-fyrax-rear"));
    EXPECT_EQ(machine().CommandCount("sensor-gorlan-front", QMIS_CMD_ID_DEVICE_INFO), opened);
    EXPECT_THAT(FindInconsistencies(*ModelData(*context)), IsEmpty());
    for (const CameraId& camera : ModelData(*context)->GetCameraIds()) {
      ASSERT_OK_AND_ASSIGN(auto calibration, context->GetController<CalibrationDataController>(camera));
      // Both cameras are listed, and both get the simulated controller, the front one too,
      // although its EEPROM is there.
      EXPECT_EQ(calibration->GetName(), "SimulatedCalibrationDataController");
    }
  }
}

TEST_F(DeviceContextFactoryTest, PropertiesChooseTheControllers) {
  using enum ControllerId;
  // Pairs a property with the one controller that it may change. A new switch belongs here, as the
  // loops below then test it against all the others.
  const std::pair<std::string, ControllerId> kSwitches[] = {
      {"force_simple_ae", kAutoExposure},
      {"force_simple_af", kAutoFocus},
      {"force_simple_awb", kAutoWhiteBalance},
      {"force_simple_asd", kAutoSceneDetection},
      {"enable_saliency", kSaliency},
      {"enable_multicam_3a_controller", kMulticam3a},
      {"enable_ae_decider_node", kExposureDecision},
      {"enable_request_translator", kRequestTranslator},
  };
  ASSERT_OK_AND_ASSIGN(const auto usual, CreateDeviceContext("vistelpro"));
  // A controller that the context does not have counts as "", so one that is added or left out
  // shows as a change just like one that is replaced.
  const auto name = [](const DeviceContext& context, ControllerId id) {
    const auto controller = context.GetController(id);
    return controller.ok() ? (*controller)->GetName() : "";
  };
  for (const auto& [property, changed] : kSwitches) {
    // Ends with this pass of the loop, so one switch is on at a time, while the usual context was
    // made before any was set.
    const platform::ScopedProperty on("vendor.camera.debug." + property, "true");
    ASSERT_OK_AND_ASSIGN(const auto context, CreateDeviceContext("vistelpro"));
    // Looks at the controllers of all eight switches, not just the changed one: with
    // force_simple_ae on, kAutoExposure must have another name and the other seven must keep
    // theirs.
    for (const auto& [other, id] : kSwitches) {
      EXPECT_EQ(name(*context, id) != name(*usual, id), id == changed) << property << " and " << other;
    }
    EXPECT_THAT(FindInconsistencies(*ModelData(*context)), IsEmpty()) << property;
  }
}

TEST_F(DeviceContextFactoryTest, ThePipelineLibraryLearnsWhetherItMayUseTheDsp) {
  for (const auto& [property, expected] : {std::pair{"false", false}, {"", true}}) {
    const platform::ScopedProperty dsp("persist.vendor.camera.vqp.enable", property);
    // The context is gone at the end of this line; the setting belongs to the library and is read
    // back without one.
    ASSERT_OK(CreateDeviceContext("vistelpro"));
    // Starts with the opposite of the expected value, so a call that reports success without
    // writing anything is caught.
    bool enabled = !expected;
    ASSERT_OK(MurNodeWrapper::GetStaticProperty(MurNodeType::kNone, "enable_dsp", MetadataType::Bool, 1, &enabled));
    EXPECT_EQ(enabled, expected);
  }
}

TEST_F(DeviceContextFactoryTest, AnOlderChipStartsOnlyWithoutTheDsp) {
  // Set here and not earlier because SetUp makes a context with the DSP in its usual setting,
  // which this revision refuses. The creation below has to use the value as it stands.
  kChipRevision = ChipRevision::kRuzB1;
  EXPECT_THAT(CreateDeviceContext("vistelpro").status(),
              StatusIs(StatusCode::kFailedPrecondition, "DSP cannot be enabled on chip: RuzB1"));
  // The revision is still the older one, so switching off the DSP is all that makes the
  // difference.
  const platform::ScopedProperty dsp("persist.vendor.camera.vqp.enable", "false");
  EXPECT_OK(CreateDeviceContext("vistelpro"));
}

}  // namespace
}  // namespace rezaz
