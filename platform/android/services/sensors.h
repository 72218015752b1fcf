// The sensor service: motion, light and camera vsync sensors, by event queue or through shared memory.
// Its instance is ISensorManager::descriptor + "/default".
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "platform/android/binder.h"

struct sensors_event_t {  // one slot of a direct channel, 104 bytes
  int32_t version;
  int32_t sensor;
  int32_t type;
  int32_t reserved0;  // counter: 0 never written, then 1, 2, ...; wraps
  int64_t timestamp;
  float data[16];
  uint32_t flags;
  uint32_t reserved1[3];
};

namespace aidl::android::hardware::sensors {

enum class SensorType : int32_t {
  ACCELEROMETER = 1,
  GYROSCOPE = 4,
  LIGHT = 5,
  PROXIMITY = 8,
  GRAVITY = 9,
  DEVICE_ORIENTATION = 27,
  ADDITIONAL_INFO = 33,
  DEVICE_PRIVATE_BASE = 65536
};

struct SensorInfo {
  static constexpr int32_t SENSOR_FLAG_BITS_ONE_SHOT_MODE = 0x4;  // switches itself off with each event
  static constexpr int32_t SENSOR_FLAG_BITS_DIRECT_CHANNEL_GRALLOC = 0x800;
  int32_t sensorHandle = 0;
  std::string name;
  std::string vendor;
  int32_t version = 0;
  SensorType type{};
  std::string typeAsString;
  int32_t minDelayUs = 0;
  int32_t flags = 0;
};

// A vsync sensor ("camera v-sync <id>", type "com.vorivu.sensor.camera_vsync") carries its counter as a little-endian
// 64-bit integer in the bytes of the first two data values.
struct Event {
  struct Vec3 {
    float x;
    float y;
    float z;
  };
  struct Data {
    std::array<float, 16> values;
  };
  enum class PayloadTag : int32_t { vec3 = 0, scalar = 4, data = 10 };
  using EventPayload = ndk::Union<PayloadTag, Vec3, std::monostate, std::monostate, std::monostate, float,
                                  std::monostate, std::monostate, std::monostate, std::monostate, std::monostate, Data>;
  int64_t timestamp = 0;  // boot clock, nanoseconds
  int32_t sensorHandle = 0;
  SensorType sensorType{};
  EventPayload payload;
};

struct ISensors {
  enum class RateLevel : int32_t { STOP = 0, NORMAL = 1, FAST = 2, VERY_FAST = 3 };
};

}  // namespace aidl::android::hardware::sensors

namespace aidl::android::frameworks::sensorservice {

using hardware::sensors::Event;
using hardware::sensors::ISensors;
using hardware::sensors::SensorInfo;
using hardware::sensors::SensorType;

class IEventQueueCallback : public ndk::Interface<IEventQueueCallback> {
 public:
  static constexpr char descriptor[] = "android.frameworks.sensorservice.IEventQueueCallback";

  virtual ndk::ScopedAStatus onEvent(const Event& event) = 0;
};

class IEventQueue : public ndk::Interface<IEventQueue> {
 public:
  static constexpr char descriptor[] = "android.frameworks.sensorservice.IEventQueue";

  virtual ndk::ScopedAStatus enableSensor(int32_t sensorHandle, int32_t samplingPeriodUs,
                                          int64_t maxBatchReportLatencyUs) = 0;
  virtual ndk::ScopedAStatus disableSensor(int32_t sensorHandle) = 0;
};

// A ring of sensors_event_t in memory that the client provides.
class IDirectReportChannel : public ndk::Interface<IDirectReportChannel> {
 public:
  static constexpr char descriptor[] = "android.frameworks.sensorservice.IDirectReportChannel";

  virtual ndk::ScopedAStatus configure(int32_t sensorHandle, ISensors::RateLevel rate, int32_t* token) = 0;
};

class ISensorManager : public ndk::Interface<ISensorManager> {
 public:
  static constexpr char descriptor[] = "android.frameworks.sensorservice.ISensorManager";

  virtual ndk::ScopedAStatus getSensorList(std::vector<SensorInfo>* sensors) = 0;
  virtual ndk::ScopedAStatus getDefaultSensor(SensorType type, SensorInfo* sensor) = 0;
  virtual ndk::ScopedAStatus createEventQueue(const std::shared_ptr<IEventQueueCallback>& callback,
                                              std::shared_ptr<IEventQueue>* queue) = 0;
  virtual ndk::ScopedAStatus createGrallocDirectChannel(const ndk::ScopedFileDescriptor& memory, int64_t size,
                                                        std::shared_ptr<IDirectReportChannel>* channel) = 0;
};

using BnEventQueueCallback = IEventQueueCallback;
using BnEventQueue = IEventQueue;
using BnDirectReportChannel = IDirectReportChannel;
using BnSensorManager = ISensorManager;

}  // namespace aidl::android::frameworks::sensorservice
