#include "platform/android/services/sensor_service.h"

#include <pthread.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <limits>
#include <span>
#include <thread>

#include "platform/android/simulated_world.h"
#include "platform/android/utils.h"
#include "platform/thread/mutex.h"

namespace platform {
namespace {

namespace service = aidl::android::frameworks::sensorservice;
using ndk::ScopedAStatus;
using service::Event;
using service::SensorInfo;
using service::SensorType;
using RateLevel = service::ISensors::RateLevel;

struct BuiltInSensor {
  SensorType type;
  const char* name;
  const char* type_name;
  std::optional<Event::Vec3> at_rest;  // motion sensors only
  int32_t flags = at_rest ? SensorInfo::SENSOR_FLAG_BITS_DIRECT_CHANNEL_GRALLOC : 0;
};

constexpr Event::Vec3 kGravity = {0, 0, 9.81f};
constexpr BuiltInSensor kBuiltInSensors[] = {
    {SensorType::ACCELEROMETER, "Accelerometer", "android.sensor.accelerometer", kGravity},
    {SensorType::GYROSCOPE, "Gyroscope", "android.sensor.gyroscope", Event::Vec3{}},
    {SensorType::GRAVITY, "Gravity", "android.sensor.gravity", kGravity},
    {SensorType::DEVICE_ORIENTATION, "Device Orientation", "android.sensor.device_orientation"},
    {SensorType::LIGHT, "Light", "android.sensor.light"},
    {SensorType::PROXIMITY, "Proximity", "android.sensor.proximity"},
    {SensorType::DEVICE_PRIVATE_BASE, "Free Fall", "com.vorivu.sensor.free_fall", std::nullopt,
     SensorInfo::SENSOR_FLAG_BITS_ONE_SHOT_MODE},
};

constexpr int32_t kMinPeriodUs = 1000;
constexpr int64_t kNever = std::numeric_limits<int64_t>::max();
constexpr int64_t kChannelRatesHz[] = {0, 50, 200, 800};  // by RateLevel

std::optional<Event::Vec3> SampleAtRest(SensorType type) {
  const auto found = std::ranges::find(kBuiltInSensors, type, &BuiltInSensor::type);
  return found == std::end(kBuiltInSensors) ? std::nullopt : found->at_rest;
}

// Of a motion sensor. Only the gyroscope feels the hand's shake.
Event::Vec3 SampleAt(SensorType type, int64_t boot_time_ns) {
  if (type != SensorType::GYROSCOPE) return *SampleAtRest(type);
  const Angles rates = ShakeRates(std::chrono::nanoseconds(boot_time_ns));
  return {static_cast<float>(rates.x), static_cast<float>(rates.y), 0};
}

ScopedAStatus NoSuchSensor() {
  return ScopedAStatus::fromExceptionCodeWithMessage(EX_ILLEGAL_ARGUMENT, "No such sensor");
}

// A queue or a channel. `Deliver` is called with the hub's mutex held.
class Receiver {
 public:
  virtual void Deliver(const Event& event) = 0;

 protected:
  ~Receiver() = default;
};

}  // namespace

// The sensors and who listens to each.
class SensorService::Hub {
 public:
  void AddSensor(SensorInfo sensor) {
    platform::MutexLock lock(mutex_);
    std::erase_if(sensors_, [&](const SensorInfo& s) { return s.sensorHandle == sensor.sensorHandle; });
    sensors_.push_back(std::move(sensor));
  }

  std::vector<SensorInfo> Sensors() const {
    platform::MutexLock lock(mutex_);
    return sensors_;
  }

  // A period of 0 ends the subscription. False for an unknown sensor.
  bool Subscribe(Receiver* receiver, int32_t handle, int64_t period_ns) {
    return ChangeSubscriptions([&] {
      mutex_.AssertHeld();
      const auto sensor = std::ranges::find(sensors_, handle, &SensorInfo::sensorHandle);
      if (sensor == sensors_.end()) return false;
      std::erase_if(subscriptions_,
                    [&](const Subscription& s) { return s.receiver == receiver && s.handle == handle; });
      if (period_ns == 0) return true;
      const int64_t due = SampleAtRest(sensor->type) ? systemTime(SYSTEM_TIME_BOOTTIME) + period_ns : kNever;
      subscriptions_.push_back({receiver, handle, sensor->type, period_ns, due});
      return true;
    });
  }

  void Remove(Receiver* receiver) {
    ChangeSubscriptions([&] {
      mutex_.AssertHeld();
      return std::erase_if(subscriptions_, [&](const Subscription& s) { return s.receiver == receiver; }) > 0;
    });
  }

  bool IsOneShot(int32_t handle) const {
    platform::MutexLock lock(mutex_);
    const auto sensor = std::ranges::find(sensors_, handle, &SensorInfo::sensorHandle);
    return sensor != sensors_.end() && (sensor->flags & SensorInfo::SENSOR_FLAG_BITS_ONE_SHOT_MODE) != 0;
  }

  // A null receiver stands for any.
  bool IsSubscribed(const Receiver* receiver, int32_t handle) const {
    platform::MutexLock lock(mutex_);
    return std::ranges::any_of(subscriptions_, [&](const Subscription& s) {
      return s.handle == handle && (receiver == nullptr || s.receiver == receiver);
    });
  }

  void Silence(SensorType type) {
    ChangeSubscriptions([&] {
      mutex_.AssertHeld();
      for (Subscription& subscription : subscriptions_) {
        if (subscription.type == type) subscription.due = kNever;
      }
      return true;
    });
  }

  void Push(const Event& event) {
    platform::MutexLock lock(mutex_);
    for (const Subscription& subscription : subscriptions_) {
      if (subscription.handle == event.sensorHandle) subscription.receiver->Deliver(event);
    }
  }

 private:
  struct Subscription {
    Receiver* receiver;
    int32_t handle;
    SensorType type;
    int64_t period_ns;
    int64_t due;  // of the next sample
  };

  // Afterwards the sampling thread runs exactly if a motion sensor is in use.
  bool ChangeSubscriptions(const std::function<bool()>& change) {
    std::jthread finished;  // is joined outside the lock
    platform::MutexLock lock(mutex_);
    const bool result = change();
    if (NextDue() == kNever) {
      finished = std::move(sampler_);
    } else if (!sampler_.joinable()) {
      sampler_ = std::jthread([this](std::stop_token stop) { Sample(stop); });
    }
    changed_.notify_all();
    return result;
  }

  int64_t NextDue() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    int64_t due = kNever;
    for (const Subscription& subscription : subscriptions_) due = std::min(due, subscription.due);
    return due;
  }

  void Sample(const std::stop_token& stop) {
    constexpr int64_t kLongestWaitNs = 1'000'000'000;
    pthread_setname_np(pthread_self(), "motion_sensors");
    platform::MutexLock lock(mutex_);
    while (!stop.stop_requested()) {
      const int64_t now = systemTime(SYSTEM_TIME_BOOTTIME);
      for (Subscription& s : subscriptions_) {
        for (; s.due <= now; s.due += s.period_ns) {
          Event event = {.timestamp = s.due, .sensorHandle = s.handle, .sensorType = s.type};
          event.payload.set<Event::PayloadTag::vec3>(SampleAt(s.type, s.due));
          s.receiver->Deliver(event);
        }
      }
      const int64_t due = NextDue();
      const std::chrono::nanoseconds wait(std::min(due - now, kLongestWaitNs));
      changed_.wait_for(mutex_, stop, wait, [&] {
        mutex_.AssertHeld();
        return NextDue() < due;
      });
    }
  }

  mutable platform::Mutex mutex_;
  std::condition_variable_any changed_;  // which a stop ends too
  std::vector<SensorInfo> sensors_ ABSL_GUARDED_BY(mutex_);
  std::vector<Subscription> subscriptions_ ABSL_GUARDED_BY(mutex_);
  std::jthread sampler_ ABSL_GUARDED_BY(mutex_);
};

class SensorService::EventQueue final : public service::BnEventQueue, Receiver {
 public:
  EventQueue(std::shared_ptr<Hub> hub, std::shared_ptr<IEventQueueCallback> callback)
      : hub_(std::move(hub)), callback_(std::move(callback)) {}
  ~EventQueue() override { hub_->Remove(this); }

  ScopedAStatus enableSensor(int32_t sensorHandle, int32_t samplingPeriodUs,
                             int64_t /*maxBatchReportLatencyUs*/) override {
    const int64_t period_ns = int64_t{std::max(samplingPeriodUs, kMinPeriodUs)} * 1000;
    return hub_->Subscribe(this, sensorHandle, period_ns) ? ScopedAStatus::ok() : NoSuchSensor();
  }

  ScopedAStatus disableSensor(int32_t sensorHandle) override {
    return hub_->Subscribe(this, sensorHandle, 0) ? ScopedAStatus::ok() : NoSuchSensor();
  }

 private:
  void Deliver(const Event& event) override {
    RunOnBinderThread([weak = weak_from_this(), event] {
      const auto self = std::static_pointer_cast<EventQueue>(weak.lock());
      if (self == nullptr || !self->hub_->IsSubscribed(self.get(), event.sensorHandle)) return;
      if (self->hub_->IsOneShot(event.sensorHandle)) self->disableSensor(event.sensorHandle);
      self->callback_->onEvent(event);
    });
  }

  const std::shared_ptr<Hub> hub_;
  const std::shared_ptr<IEventQueueCallback> callback_;
};

// A sensor's token is its handle.
class SensorService::DirectChannel final : public service::BnDirectReportChannel, Receiver {
 public:
  // Takes the mapping over.
  DirectChannel(std::shared_ptr<Hub> hub, std::span<sensors_event_t> slots) : hub_(std::move(hub)), slots_(slots) {}
  ~DirectChannel() override {
    hub_->Remove(this);
    munmap(slots_.data(), slots_.size_bytes());
  }

  ScopedAStatus configure(int32_t sensorHandle, RateLevel rate, int32_t* token) override {
    const auto level = static_cast<size_t>(rate);
    if (level >= std::size(kChannelRatesHz)) return ScopedAStatus::fromExceptionCode(EX_ILLEGAL_ARGUMENT);
    const bool stop = rate == RateLevel::STOP;
    if (!hub_->Subscribe(this, sensorHandle, stop ? 0 : 1'000'000'000 / kChannelRatesHz[level])) return NoSuchSensor();
    *token = stop ? 0 : sensorHandle;
    return ScopedAStatus::ok();
  }

 private:
  void Deliver(const Event& event) override {
    sensors_event_t& slot = slots_[next_slot_];
    next_slot_ = (next_slot_ + 1) % slots_.size();
    slot.version = sizeof(slot);
    slot.sensor = event.sensorHandle;
    slot.type = static_cast<int32_t>(event.sensorType);
    slot.timestamp = event.timestamp;
    std::ranges::copy(Values(event.payload), slot.data);
    if (++counter_ == 0) counter_ = 1;
    std::atomic_ref(slot.reserved0).store(static_cast<int32_t>(counter_), std::memory_order_release);
  }

  static std::array<float, 16> Values(const Event::EventPayload& payload) {
    using Tag = Event::PayloadTag;
    if (payload.getTag() == Tag::data) return payload.get<Tag::data>().values;
    if (payload.getTag() == Tag::scalar) return {payload.get<Tag::scalar>()};
    const Event::Vec3& vector = payload.get<Tag::vec3>();
    return {vector.x, vector.y, vector.z};
  }

  const std::shared_ptr<Hub> hub_;
  const std::span<sensors_event_t> slots_;
  size_t next_slot_ = 0;
  uint32_t counter_ = 0;
};

SensorService::SensorService() : hub_(std::make_shared<Hub>()) {
  int32_t handle = 0;
  for (const BuiltInSensor& sensor : kBuiltInSensors) {
    hub_->AddSensor({.sensorHandle = ++handle,
                     .name = sensor.name,
                     .vendor = "Simulated",
                     .version = 1,
                     .type = sensor.type,
                     .typeAsString = sensor.type_name,
                     .minDelayUs = sensor.at_rest ? kMinPeriodUs : 0,
                     .flags = sensor.flags});
  }
}

SensorService::~SensorService() = default;

void SensorService::AddSensor(SensorInfo sensor) { hub_->AddSensor(std::move(sensor)); }

void SensorService::Push(const Event& event) { hub_->Push(event); }

bool SensorService::IsEnabled(int32_t sensor_handle) const { return hub_->IsSubscribed(nullptr, sensor_handle); }

void SensorService::Silence(SensorType type) { hub_->Silence(type); }

ScopedAStatus SensorService::getSensorList(std::vector<SensorInfo>* sensors) {
  *sensors = hub_->Sensors();
  return ScopedAStatus::ok();
}

ScopedAStatus SensorService::getDefaultSensor(SensorType type, SensorInfo* sensor) {
  const std::vector<SensorInfo> sensors = hub_->Sensors();
  const auto found = std::ranges::find(sensors, type, &SensorInfo::type);
  if (found == sensors.end()) return NoSuchSensor();
  *sensor = *found;
  return ScopedAStatus::ok();
}

ScopedAStatus SensorService::createEventQueue(const std::shared_ptr<IEventQueueCallback>& callback,
                                              std::shared_ptr<IEventQueue>* queue) {
  if (callback == nullptr) return ScopedAStatus::fromExceptionCode(EX_NULL_POINTER);
  *queue = make<EventQueue>(hub_, callback);
  return ScopedAStatus::ok();
}

ScopedAStatus SensorService::createGrallocDirectChannel(const ndk::ScopedFileDescriptor& memory, int64_t size,
                                                        std::shared_ptr<IDirectReportChannel>* channel) {
  struct stat file = {};
  if (size < int64_t{sizeof(sensors_event_t)} || fstat(memory.get(), &file) != 0 || file.st_size < size) {
    return ScopedAStatus::fromExceptionCodeWithMessage(EX_ILLEGAL_ARGUMENT, "The memory does not have this size");
  }
  const size_t count = size / sizeof(sensors_event_t);
  void* slots = mmap(nullptr, count * sizeof(sensors_event_t), PROT_READ | PROT_WRITE, MAP_SHARED, memory.get(), 0);
  if (slots == MAP_FAILED) return ScopedAStatus::fromStatus(STATUS_NO_MEMORY);
  *channel = make<DirectChannel>(hub_, std::span(static_cast<sensors_event_t*>(slots), count));
  return ScopedAStatus::ok();
}

}  // namespace platform
