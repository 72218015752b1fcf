/*
 * Drives the simulated services as a client would, through interfaces looked up by name, and
 * checks the outcome through the control functions or the client's own callbacks. The fixture
 * calls ResetServices before each test, so that records and settings of an earlier one don't show.
 * Where a result arrives on the binder thread, DrainBinderThread or a semaphore comes before the
 * check; without it the test would read too early.
 */
#include "platform/android/services/simulated_services.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <semaphore>

#include "platform/android/dma_buffer.h"
#include "platform/android/services/radio_ext.h"

namespace platform {
namespace {

namespace sensors = aidl::android::frameworks::sensorservice;
namespace suspend = aidl::android::system::suspend;
namespace thermal = aidl::android::hardware::thermal;
using ndk::ScopedAStatus;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

template <typename I>
std::shared_ptr<I> Service() {
  // The SpAIBinder takes over the reference that the lookup returns, so nothing leaks.
  return I::fromBinder(
      ndk::SpAIBinder(AServiceManager_waitForService((I::descriptor + std::string("/default")).c_str())));
}

class SimulatedServices : public testing::Test {
 protected:
  SimulatedServices() { ResetServices(); }

  static int32_t HandleOf(sensors::SensorType type) {
    sensors::SensorInfo sensor;
    // EXPECT rather than ASSERT, which can't be used in a function that returns a value.
    EXPECT_TRUE(Service<sensors::ISensorManager>()->getDefaultSensor(type, &sensor).isOk());
    return sensor.sensorHandle;
  }
};

struct EventCollector : sensors::BnEventQueueCallback {
  ScopedAStatus onEvent(const sensors::Event& event) override {
    events.push_back(event);
    // Comes after push_back, so a test that has acquired it twice can read two events.
    arrived.release();
    return ScopedAStatus::ok();
  }
  std::vector<sensors::Event> events;
  std::counting_semaphore<> arrived{0};
};

TEST_F(SimulatedServices, APhoneLiesStillForAsLongAsItsQueueLives) {
  const int32_t handle = HandleOf(sensors::SensorType::ACCELEROMETER);
  const auto collector = std::make_shared<EventCollector>();
  std::shared_ptr<sensors::IEventQueue> queue;
  ASSERT_TRUE(Service<sensors::ISensorManager>()->createEventQueue(collector, &queue).isOk());
  EXPECT_FALSE(queue->enableSensor(99, 2000, 0).isOk());
  ASSERT_TRUE(queue->enableSensor(handle, 2000, 0).isOk());
  collector->arrived.acquire();
  collector->arrived.acquire();
  // The sensor is not disabled by hand: dropping the queue has to do it.
  queue.reset();
  DrainBinderThread();

  EXPECT_FALSE(GetSimulatedSensors()->IsEnabled(handle));
  // Lets deliveries still under way finish, so that `events` no longer grows while it is read.
  DrainBinderThread();
  // The period of 2000 was in microseconds, the timestamps are in nanoseconds: 2000 * 1000.
  EXPECT_EQ(collector->events[1].timestamp - collector->events[0].timestamp, 2'000'000);
  EXPECT_FLOAT_EQ(collector->events[0].payload.get<sensors::Event::PayloadTag::vec3>().z, 9.81f);
}

TEST_F(SimulatedServices, ADirectChannelIsARingWithCounters) {
  const int32_t handle = HandleOf(sensors::SensorType::LIGHT);
  sensors_event_t slots[2];
  const ndk::ScopedFileDescriptor memory(AllocateDmaBuffer("channel", sizeof(slots)));
  std::shared_ptr<sensors::IDirectReportChannel> channel;
  // 1 << 20 bytes are more than the buffer was made for, so the channel is refused.
  EXPECT_FALSE(Service<sensors::ISensorManager>()->createGrallocDirectChannel(memory, 1 << 20, &channel).isOk());
  ASSERT_TRUE(Service<sensors::ISensorManager>()->createGrallocDirectChannel(memory, sizeof(slots), &channel).isOk());
  int32_t token = 0;
  ASSERT_TRUE(channel->configure(handle, sensors::ISensors::RateLevel::NORMAL, &token).isOk());

  for (const float lux : {10.f, 20.f, 30.f}) {
    sensors::Event event = {.sensorHandle = handle};
    event.payload.set<sensors::Event::PayloadTag::scalar>(lux);
    GetSimulatedSensors()->Push(event);
  }
  // No drain is needed, as Push writes to direct channels on this thread.
  ASSERT_EQ(pread(memory.get(), slots, sizeof(slots), 0), sizeof(slots));
  // Three events went into two slots: the third wrapped round to slot 0 and replaced the first,
  // with counter 3, while slot 1 keeps counter 2. The field `sensor` holds the token from
  // configure, not the handle.
  EXPECT_EQ(std::tuple(slots[0].reserved0, slots[0].data[0], slots[0].sensor), std::tuple(3, 30.f, token));
  EXPECT_EQ(std::tuple(slots[1].reserved0, slots[1].data[0], slots[1].sensor), std::tuple(2, 20.f, token));
}

TEST_F(SimulatedServices, HeatReachesRegisteredCallbacksOnly) {
  struct Callback : thermal::BnThermalChangedCallback {
    ScopedAStatus notifyThrottling(const thermal::Temperature& temperature) override {
      seen.push_back(temperature.value);
      return ScopedAStatus::ok();
    }
    std::vector<float> seen;
  };
  const auto callback = std::make_shared<Callback>();
  Service<thermal::IThermal>()->registerThermalChangedCallbackWithType(callback, thermal::TemperatureType::SKIN);
  for (const float celsius : {45, 50}) {
    GetSimulatedThermal()->SetSkin(celsius, thermal::ThrottlingSeverity::SEVERE);
    // Has to come before the unregistering: delivery checks the registration again, so 45 could
    // otherwise be lost.
    DrainBinderThread();
    Service<thermal::IThermal>()->unregisterThermalChangedCallback(callback);
  }
  // The 50 of the second round found no callback.
  EXPECT_THAT(callback->seen, ElementsAre(45));
}

TEST_F(SimulatedServices, ThePowerExtensionRefusesUnsupportedModes) {
  AIBinder* binder = nullptr;
  AIBinder_getExtension(Service<aidl::android::hardware::power::IPower>()->asBinder().get(), &binder);
  const auto power = aidl::vorivu::hardware::power::extension::orlex::IPowerExt::fromBinder(ndk::SpAIBinder(binder));
  GetSimulatedPower()->SetUnsupported({"TURBO"});
  EXPECT_EQ(power->setMode("TURBO", true).getExceptionCode(), EX_UNSUPPORTED_OPERATION);
  EXPECT_TRUE(power->setMode("STREAMING", true).isOk());
  // The refused TURBO left no entry.
  EXPECT_THAT(GetSimulatedPower()->Modes(), ElementsAre(Pair("STREAMING", true)));
}

TEST_F(SimulatedServices, AWakeLockEndsWithItsReleaseOrItsObject) {
  std::shared_ptr<suspend::IWakeLock> first, second;
  Service<suspend::ISystemSuspend>()->acquireWakeLock(suspend::WakeLockType::PARTIAL, "first", &first);
  Service<suspend::ISystemSuspend>()->acquireWakeLock(suspend::WakeLockType::PARTIAL, "second", &second);
  // Ends the lock while its object lives on in `first`; the reset of `second` below tries the
  // other way.
  first->release();
  EXPECT_THAT(HeldWakeLocks(), ElementsAre("second"));
  second.reset();
  EXPECT_THAT(HeldWakeLocks(), IsEmpty());
}

TEST_F(SimulatedServices, RadioClientsHearOfPresentAndLaterServices) {
  namespace radio = vendor::vorivu::radioext;
  using android::hardware::Return;
  // Offers version 1.3 but not 1.5, which the cast near the end must notice.
  struct OldRadio : radio::V1_3::IRadioExt {
    Return<void> getPreferredCameraFreq(int32_t, radio::FrequencyCallback) override { return {}; }
  };
  struct Listener : android::hidl::manager::V1_0::IServiceNotification {
    Return<void> onRegistration(const std::string&, const std::string& name, bool preexisting) override {
      seen.emplace_back(name, preexisting);
      return {};
    }
    std::vector<std::pair<std::string, bool>> seen;
  };
  const auto listener = android::sp<Listener>::make();
  RegisterHidlService({radio::V1_5::IRadioExt::descriptor}, "default", nullptr);
  RegisterHidlService({OldRadio::descriptor}, "default", android::sp<OldRadio>::make());
  radio::V1_3::IRadioExt::registerForNotifications("", listener);
  radio::V1_5::IRadioExt::registerForNotifications("", listener);
  RegisterHidlService({OldRadio::descriptor}, "second", android::sp<OldRadio>::make());
  DrainBinderThread();

  // One entry per service, although the listener is registered twice: the 1.5 registration hears
  // nothing of a 1.3 service. The flag tells "default", there beforehand, from "second", which
  // came later.
  EXPECT_THAT(listener->seen, ElementsAre(Pair("default", true), Pair("second", false)));
  const auto service = radio::V1_3::IRadioExt::getService();
  ASSERT_TRUE(service);
  EXPECT_FALSE(android::sp<radio::V1_5::IRadioExt>(radio::V1_5::IRadioExt::castFrom(service)));
  // Null takes a registration away, so neither radio is left behind for other tests in the
  // process.
  for (const char* instance : {"default", "second"}) RegisterHidlService({OldRadio::descriptor}, instance, nullptr);
}

}  // namespace
}  // namespace platform
