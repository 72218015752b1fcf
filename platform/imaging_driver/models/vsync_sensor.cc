#include "platform/imaging_driver/models/vsync_sensor.h"

#include <fmt/format.h>

#include <cstring>

#include "platform/android/services/simulated_services.h"

namespace imaging_driver {

using aidl::android::hardware::sensors::Event;

void InstallVsyncSensor(int id) {
  platform::GetSimulatedSensors()->AddSensor({.sensorHandle = kFirstVsyncHandle + id,
                                              .name = fmt::format("camera v-sync {}", id),
                                              .typeAsString = "com.vorivu.sensor.camera_vsync"});
}

void ReportVsync(int id, uint64_t counter, std::chrono::nanoseconds boot_time) {
  Event event = {.timestamp = boot_time.count(), .sensorHandle = kFirstVsyncHandle + id};
  event.payload.set<Event::PayloadTag::data>();
  std::memcpy(event.payload.get<Event::PayloadTag::data>().values.data(), &counter, sizeof(counter));
  platform::GetSimulatedSensors()->Push(event);
}

}  // namespace imaging_driver
