/*
 * Runs the provider manager against a test device whose sensors answer or stay silent as told.
 * Each test sets up the device, creates the manager, which does the whole start-up at once, and
 * then looks at observer calls, properties, logs or the model data. In the test device logical
 * camera 0 stands for 2 and 3, and logical front camera 1 for 4 and 5. Anything that start-up
 * reads has to be set before Create.
 */
#include "rezaz/core/provider_manager/camera_provider_manager_impl.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/camera_device_manager.h"
#include "rezaz/core/camera_device_session_manager.h"
#include "rezaz/core/test_support/test_device.h"
#include "rezaz/drivers/sensors/multisensor/multisensor_controller_impl.h"

namespace rezaz {
namespace {

using rezaz_api::CameraDeviceStatus;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Answers for one key of its own, so that reading this key shows whether the process still goes
// through the proxy.
struct Properties : SystemPropertyProxy {
  std::string Get(const std::string& key) const override {
    return key == "test.proxy" ? "1" : SystemPropertyProxy::Get(key);
  }
};

// Keeps the calls as text in their order: "0 not present" for a camera, "0.3 not present" for
// physical camera 3 within logical camera 0.
struct StatusRecorder : DeviceStatusObserver {
  void OnDeviceStatusChanged(uint32_t camera, CameraDeviceStatus status) override {
    calls.push_back(StrCat(camera, " ", ToString(status)));
  }
  void OnPhysicalDeviceStatusChanged(uint32_t logical, uint32_t physical, CameraDeviceStatus status) override {
    calls.push_back(StrCat(logical, ".", physical, " ", ToString(status)));
  }
  // Empties the list as it returns it, so the next expectation sees only newer calls.
  std::vector<std::string> Take() { return std::exchange(calls, {}); }
  std::vector<std::string> calls;
};

// Good for the probe alone.
struct ProbedSensors : MultiSensorControllerImpl {
  // Opening and powering down succeed, while requests and power-mode updates are refused as
  // unimplemented.
  struct Context : MultiSensorContext {
    Status PowerDown() override { return OkStatus(); }
    Status LoadCalibrationData(const CalibrationDataController&) override { return OkStatus(); }
    void SetPerformanceAnalyzer(CpaHandle) override {}
    StatusOr<SensorResult> ProcessRequest(const SensorRequest&, rezaz_api::SensorPerFrameSettings) override {
      return UnimplementedError("");
    }
    void NotifyRequestDropped(uint32_t, const MulticamState*) override {}
    void CleanupPendingShutter(std::span<const std::shared_ptr<ShutterNotification>>) override {}
    StatusOr<std::shared_ptr<QmisFence>> UpdatePowerMode(PowerMode, int64_t, const PowerModeUpdateInfo&,
                                                         const std::optional<StandbyRequest>&) override {
      return UnimplementedError("");
    }
    bool SkipsStopFence(const PowerModeUpdateInfo&) const override { return false; }
    std::shared_ptr<QmisFence> GetStopFence() override { return nullptr; }
    Status Flush(bool, uint32_t) override { return OkStatus(); }
  };

  ProbedSensors() : MultiSensorControllerImpl({}, nullptr) {}
  StatusOr<std::unique_ptr<MultiSensorContext>> OpenCameraContext(const SensorOpenRequirements& requirements) override {
    // An unset silent_camera equals no ID, so by default every camera opens.
    if (requirements.camera_id->GetInternalId() == silent_camera) return UnavailableError("no answer");
    return std::make_unique<Context>();
  }

  std::optional<uint32_t> silent_camera;
};

class ProviderTest : public testing::Test {
 protected:
  // The device and the test share the sensors, so a test can still silence a camera before it
  // calls Create.
  ProviderTest() { device_->AddController<MultiSensorController>(sensors_); }

  // Both service managers are null, which start-up accepts and logs.
  static std::unique_ptr<CameraProviderManager> Create(std::shared_ptr<DeviceContext> device) {
    return CameraProviderManagerImpl::Create("testbed", std::make_unique<Properties>(), nullptr, nullptr,
                                             std::move(device));
  }

  std::shared_ptr<TestDevice> device_ = std::make_shared<TestDevice>();
  std::shared_ptr<ProbedSensors> sensors_ = std::make_shared<ProbedSensors>();
  StatusRecorder observer_;
};

TEST_F(ProviderTest, TakesItsPropertyProxyBackAlsoAfterAFailedStart) {
  auto provider = Create(device_);
  EXPECT_TRUE(GetBoolProperty("test.proxy", false));
  provider.reset();
  EXPECT_FALSE(GetBoolProperty("test.proxy", false));

  LogCapture log;
  // A bare context has no model data, so start-up fails after the proxy is installed and the
  // priority raised. Both must be undone, as the checks below confirm.
  EXPECT_EQ(Create(std::make_shared<DeviceContext>()), nullptr);
  EXPECT_FALSE(GetBoolProperty("test.proxy", false));
  EXPECT_THAT(log.text(), HasSubstr("Failed to get ModelSpecificDataController for testbed"));
  EXPECT_THAT(log.text(), HasSubstr("Restored thread scheduling priority"));
}

TEST_F(ProviderTest, ReportsTheCameraWhoseSensorDoesNotAnswer) {
  sensors_->silent_camera = 3;
  // Has to be set before Create, because the probe status is written during start-up and only in
  // factory-test mode.
  const platform::ScopedProperty factory_test("persist.vendor.camera.fatp.enable", "true");
  const auto provider = Create(device_);
  ASSERT_OK(provider->SetObserver(&observer_));

  provider->TriggerDeferredCallbacks();
  EXPECT_THAT(observer_.Take(), ElementsAre("0.3 not present", "0 not present"));
  // Of the four physical cameras three answer, hence three bits, 97 in all.
  EXPECT_EQ(GetIntProperty("vendor.camera.fatp.1", 0), 1 + 32 + 64);
  EXPECT_THAT(CaptureDump([&](int fd) { provider->DumpState(fd); }), HasSubstr("hal id: 3, status: not present"));
}

TEST_F(ProviderTest, FoldingSwapsTheFrontCameras) {
  const auto provider = Create(device_);
  ASSERT_OK(provider->SetObserver(&observer_));
  provider->NotifyDeviceStateChange(4);
  EXPECT_THAT(observer_.Take(), ElementsAre("1.5 present", "1.4 not present"));
  // 5 contains the bit of 4 but is not equal to it, so it counts as unfolded.
  provider->NotifyDeviceStateChange(5);
  EXPECT_THAT(observer_.Take(), ElementsAre("1.4 present", "1.5 not present"));
}

TEST_F(ProviderTest, CamerasStreamTogetherWithinTheCostAndWithoutAConflict) {
  const auto provider = Create(device_);
  EXPECT_THAT(provider->GetConcurrentCameraIdSets(), ElementsAre(ElementsAre(0, 1)));
  // Together with the cost of camera 1 this passes the limit of 102.
  device_->model->cost(0).resource_cost = 52;
  EXPECT_THAT(provider->GetConcurrentCameraIdSets(), IsEmpty());
  // The cost is now low, so the conflict alone must refuse the pair. Only camera 0 names the
  // other, which tests one direction.
  device_->model->cost(0) = {.resource_cost = 1, .conflicting_devices = {1}};
  EXPECT_THAT(provider->GetConcurrentCameraIdSets(), IsEmpty());
}

TEST_F(ProviderTest, RemoteCamerasMayComeAndGoAfterTheManagerAndTheDevice) {
  struct Remote : ProxyCameraController {
    Remote() : ProxyCameraController(nullptr) {}
    std::string GetName() const override { return "Remote"; }
    StatusOr<std::vector<ProxyCameraId>> GetProxyCameraIds() override { return std::vector<ProxyCameraId>{100}; }
    StatusOr<std::unique_ptr<CameraCharacteristics>> GetCameraCharacteristics(ProxyCameraId) override {
      return std::make_unique<CameraCharacteristics>();
    }
    // Keeps the callback beyond the manager's life, as a remote service may.
    Status SetOnDeviceStatusChangeCallback(DeviceStatusCallback on_change) override {
      callback = std::move(on_change);
      return OkStatus();
    }
    DeviceStatusCallback callback;
  };
  const auto remote = std::make_shared<Remote>();
  device_->AddController<ProxyCameraController>(remote);
  auto provider = Create(device_);
  ASSERT_OK(provider->SetObserver(&observer_));
  // Camera 100 was never announced through the callback; it is found because the trigger asks the
  // controller for its list.
  provider->TriggerDeferredCallbacks();
  EXPECT_THAT(device_->model->proxy_cameras, ElementsAre(100));

  // The device still holds the model data and the controller, so announcements go on working
  // without the manager.
  provider.reset();
  remote->callback(100, CameraDeviceStatus::kNotPresent);
  remote->callback(101, CameraDeviceStatus::kPresent);
  EXPECT_THAT(device_->model->proxy_cameras, ElementsAre(101));

  const std::weak_ptr<TestModel> model = device_->model;
  device_.reset();
  // The sensors were handed the clock provider, which was made with the model data, so they have
  // to go as well.
  sensors_.reset();
  // Shows that the stored callback does not keep the model data alive; the call after it must find
  // nothing and do nothing.
  EXPECT_TRUE(model.expired());
  remote->callback(102, CameraDeviceStatus::kPresent);
}

TEST_F(ProviderTest, DevicesAndTheirSessionsDescribeTheirOwnCamerasOnly) {
  // A single key, so that the default settings checked below hold exactly one entry.
  device_->model->record(0).request.available_request_keys = {ANDROID_CONTROL_AE_MODE};
  const auto provider = Create(device_);
  // Camera 2 exists only behind logical camera 0 and cannot be opened as a device of its own.
  EXPECT_EQ(provider->CreateCameraDeviceManager(2), nullptr);
  auto rear = provider->CreateCameraDeviceManager(0);
  ASSERT_NE(rear, nullptr);
  // Used for the device manager and for its session, which must give the same answers. Camera 4
  // belongs to the front camera, and 99 is not among the cameras of 0.
  const auto expect_rear_camera = [](const auto& manager) {
    EXPECT_THAT(manager.GetPhysicalCameraIds(), ElementsAre(2, 3));
    EXPECT_NE(manager.GetPhysicalCameraCharacteristics(3), nullptr);
    EXPECT_EQ(manager.GetPhysicalCameraCharacteristics(4), nullptr);
    EXPECT_FALSE(manager.ArePhysicalCamerasCompatible(2, 99));
    EXPECT_EQ(manager.ConstructDefaultRequestSettings(RequestTemplate::kPreview)->GetEntryCount(), 1u);
  };
  expect_rear_camera(*rear);
  const auto session = rear->CreateSession(nullptr, true);
  // The session has to describe its cameras without the device manager that made it.
  rear.reset();
  expect_rear_camera(*session);
}

}  // namespace
}  // namespace rezaz
