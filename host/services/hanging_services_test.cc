// The phone's services around the camera may stop answering at any moment.

#include <gtest/gtest.h>

#include "host/test_support/loaded_device.h"
#include "platform/android/services/camera_services.h"
#include "platform/android/services/simulated_services.h"
#include "platform/thread/mutex.h"

namespace host {
namespace {

namespace power = aidl::android::hardware::power;
namespace sensors = aidl::android::frameworks::sensorservice;
namespace stats = aidl::android::frameworks::stats;
namespace suspend = aidl::android::system::suspend;
namespace thermal = aidl::android::hardware::thermal;
namespace config = aidl::com::vorivu::orlex::camera::services::varekconfigprovider;
using aidl::vorivu::hardware::power::extension::orlex::BnPowerExt;
using aidl::vorivu::hardware::power::extension::orlex::IPowerExt;
using ndk::ScopedAStatus;

// Calls wait here while it is closed.
class Gate {
 public:
  void Close(bool closed) {
    const platform::MutexLock lock(mutex_);
    is_closed_ = closed;
    changed_.SignalAll();
  }
  void Pass() {
    const platform::MutexLock lock(mutex_);
    while (is_closed_) changed_.Wait(mutex_);
  }

 private:
  platform::Mutex mutex_;
  platform::CondVar changed_;
  bool is_closed_ ABSL_GUARDED_BY(mutex_) = false;
};

template <typename Service>
class Gated : public Service {
 public:
  Gated(std::shared_ptr<Gate> gate, std::shared_ptr<Service> real) : gate_(std::move(gate)), real_(std::move(real)) {}

 protected:
  template <typename... Parameters, typename... Arguments>
  ScopedAStatus Call(ScopedAStatus (Service::*method)(Parameters...), Arguments&&... arguments) {
    gate_->Pass();
    return (real_.get()->*method)(std::forward<Arguments>(arguments)...);
  }

  const std::shared_ptr<Gate> gate_;
  const std::shared_ptr<Service> real_;
};

class Queue : public Gated<sensors::IEventQueue> {
  using Gated::Gated;
  ScopedAStatus enableSensor(int32_t sensor, int32_t period, int64_t latency) override {
    return Call(&IEventQueue::enableSensor, sensor, period, latency);
  }
  ScopedAStatus disableSensor(int32_t sensor) override { return Call(&IEventQueue::disableSensor, sensor); }
};

class Channel : public Gated<sensors::IDirectReportChannel> {
  using Gated::Gated;
  ScopedAStatus configure(int32_t sensor, sensors::ISensors::RateLevel rate, int32_t* token) override {
    return Call(&IDirectReportChannel::configure, sensor, rate, token);
  }
};

class Sensors : public Gated<sensors::ISensorManager> {
  using Gated::Gated;
  ScopedAStatus getSensorList(std::vector<sensors::SensorInfo>* list) override {
    return Call(&ISensorManager::getSensorList, list);
  }
  ScopedAStatus getDefaultSensor(sensors::SensorType type, sensors::SensorInfo* sensor) override {
    return Call(&ISensorManager::getDefaultSensor, type, sensor);
  }
  ScopedAStatus createEventQueue(const std::shared_ptr<sensors::IEventQueueCallback>& callback,
                                 std::shared_ptr<sensors::IEventQueue>* queue) override {
    ScopedAStatus status = Call(&ISensorManager::createEventQueue, callback, queue);
    if (*queue != nullptr) *queue = make<Queue>(gate_, *queue);
    return status;
  }
  ScopedAStatus createGrallocDirectChannel(const ndk::ScopedFileDescriptor& memory, int64_t size,
                                           std::shared_ptr<sensors::IDirectReportChannel>* channel) override {
    ScopedAStatus status = Call(&ISensorManager::createGrallocDirectChannel, memory, size, channel);
    if (*channel != nullptr) *channel = make<Channel>(gate_, *channel);
    return status;
  }
};

class Thermal : public Gated<thermal::IThermal> {
  using Gated::Gated;
  using Callback = std::shared_ptr<thermal::IThermalChangedCallback>;
  ScopedAStatus getTemperaturesWithType(thermal::TemperatureType type,
                                        std::vector<thermal::Temperature>* temperatures) override {
    return Call(&IThermal::getTemperaturesWithType, type, temperatures);
  }
  ScopedAStatus registerThermalChangedCallbackWithType(const Callback& callback,
                                                       thermal::TemperatureType type) override {
    return Call(&IThermal::registerThermalChangedCallbackWithType, callback, type);
  }
  ScopedAStatus unregisterThermalChangedCallback(const Callback& callback) override {
    return Call(&IThermal::unregisterThermalChangedCallback, callback);
  }
};

class Power : public Gated<IPowerExt> {
  using Gated::Gated;
  ScopedAStatus setMode(const std::string& mode, bool enabled) override {
    return Call(&IPowerExt::setMode, mode, enabled);
  }
  ScopedAStatus isModeSupported(const std::string& mode, bool* supported) override {
    return Call(&IPowerExt::isModeSupported, mode, supported);
  }
  ScopedAStatus setBoost(const std::string& boost, int32_t duration) override {
    return Call(&IPowerExt::setBoost, boost, duration);
  }
  ScopedAStatus isBoostSupported(const std::string& boost, bool* supported) override {
    return Call(&IPowerExt::isBoostSupported, boost, supported);
  }
};

class Stats : public Gated<stats::IStats> {
  using Gated::Gated;
  ScopedAStatus reportVendorAtom(const stats::VendorAtom& atom) override {
    return Call(&IStats::reportVendorAtom, atom);
  }
};

class WakeLock : public Gated<suspend::IWakeLock> {
  using Gated::Gated;
  ScopedAStatus release() override { return Call(&IWakeLock::release); }
};

class Suspend : public Gated<suspend::ISystemSuspend> {
  using Gated::Gated;
  ScopedAStatus acquireWakeLock(suspend::WakeLockType type, const std::string& name,
                                std::shared_ptr<suspend::IWakeLock>* lock) override {
    ScopedAStatus status = Call(&ISystemSuspend::acquireWakeLock, type, name, lock);
    if (*lock != nullptr) *lock = make<WakeLock>(gate_, *lock);
    return status;
  }
};

class Config : public Gated<config::IRezazConfigProvider> {
  using Gated::Gated;
  ScopedAStatus getConfig(const std::string& camera, std::vector<uint8_t>* answer) override {
    return Call(&IRezazConfigProvider::getConfig, camera, answer);
  }
  ScopedAStatus updateConfig(const std::vector<config::ConfigUpdate>& updates) override {
    return Call(&IRezazConfigProvider::updateConfig, updates);
  }
};

template <typename Interface, typename Service>
void Replace(const std::shared_ptr<Gate>& gate) {
  const std::string instance = std::string(Interface::descriptor) + "/default";
  const auto real = Interface::fromBinder(ndk::SpAIBinder(AServiceManager_checkService(instance.c_str())));
  ASSERT_NE(real, nullptr);
  AServiceManager_addService(ndk::SharedRefBase::make<Service>(gate, real)->asBinder().get(), instance.c_str());
}

void ReplacePower(const std::shared_ptr<Gate>& gate) {
  const std::string instance = std::string(power::IPower::descriptor) + "/default";
  const ndk::SpAIBinder service(AServiceManager_checkService(instance.c_str()));
  AIBinder* extension = nullptr;
  AIBinder_getExtension(service.get(), &extension);
  const auto gated = ndk::SharedRefBase::make<Power>(gate, IPowerExt::fromBinder(ndk::SpAIBinder(extension)));
  AIBinder_setExtension(service.get(), gated->asBinder().get());
}

// Whether they hang from the start or beside a camera that streams.
TEST(PhoneServices, AllOfThemHangAndEachCameraDeliversItsPictures) {
  for (const bool from_the_start : {true, false}) {
    SCOPED_TRACE(from_the_start ? "from the start" : "later");
    platform::ResetServices();
    const auto gate = std::make_shared<Gate>();
    Replace<sensors::ISensorManager, Sensors>(gate);
    Replace<thermal::IThermal, Thermal>(gate);
    Replace<stats::IStats, Stats>(gate);
    Replace<suspend::ISystemSuspend, Suspend>(gate);
    Replace<config::IRezazConfigProvider, Config>(gate);
    ReplacePower(gate);
    if (from_the_start) gate->Close(true);
    {
      LoadedDevice tablet;
      tablet.warnings().Tolerate("");  // of the services
      tablet.warnings().Take();
      const auto rear = tablet.Open(0, {"yuv:640x480,preview", "yuv:1280x720,video"});
      rear->TakeSeries(3);
      gate->Close(true);
      tablet.Open(1, {"yuv:640x480,preview"})->TakeSeries(3);
      rear->TakeSeries(3);
    }
    gate->Close(false);
  }
  platform::ResetServices();
}

}  // namespace
}  // namespace host
