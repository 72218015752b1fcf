/*
 * Takes one reader from creation to release on the simulated sensor service: which sensor it
 * accepts, which counters reach the processor, which event is found for a given time, and that the
 * sensor is off once the reader has gone.
 */
#include "rezaz/utils/sensor_listener/sensor_vsync_reader.h"

#include <cstring>

#include "platform/android/services/simulated_services.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using aidl::android::hardware::sensors::Event;

constexpr int64_t kMs = 1'000'000;

TEST(SensorVsyncReader, FindsItsCamerasSensorAndTheEventNearestToAFrameStart) {
  platform::ResetServices();
  ABinderProcess_startThreadPool();
  const auto sensors = platform::GetSimulatedSensors();
  sensors->AddSensor({.sensorHandle = 50, .name = "camera v-sync 3", .typeAsString = "another"});
  // The name fits camera 3 but the type does not.
  EXPECT_THAT(CreateBinderSensorVsyncReader(3, 5), StatusIs(StatusCode::kNotFound));
  sensors->AddSensor({.sensorHandle = 51, .name = "Camera V-Sync 3", .typeAsString = "com.vorivu.sensor.camera_vsync"});
  ASSERT_OK_AND_ASSIGN(auto reader, CreateBinderSensorVsyncReader(3, 5));
  std::vector<uint64_t> counters;
  ASSERT_OK(reader->SetEventProcessor([&](const SensorVsyncEvent& event) { counters.push_back(event.counter); }));

  // The second counter does not fit into 32 bits, so it shows that both halves are copied.
  for (const auto [time, counter] : {std::pair<int, uint64_t>{96, 7}, {104, 0x1'0000'0008}}) {
    Event event = {.timestamp = time * kMs, .sensorHandle = 51};
    event.payload.set<Event::PayloadTag::data>();
    std::memcpy(event.payload.get<Event::PayloadTag::data>().values.data(), &counter, sizeof(counter));
    sensors->Push(event);
  }
  // Were it taken for a vsync, it would be the exact match for the first search below.
  sensors->Push({.timestamp = 100 * kMs, .sensorHandle = 51});  // with a vector for a payload
  platform::DrainBinderThread();

  EXPECT_THAT(counters, testing::ElementsAre(7, 0x1'0000'0008));
  EXPECT_EQ(reader->FindClosestEvent(100 * kMs)->timestamp_ns, 96 * kMs);
  // One nanosecond short of 10 ms from the event at 104 still matches; the full 10 ms does not.
  EXPECT_EQ(reader->FindClosestEvent(114 * kMs - 1)->timestamp_ns, 104 * kMs);
  EXPECT_FALSE(reader->FindClosestEvent(114 * kMs));
  reader.reset();
  EXPECT_FALSE(sensors->IsEnabled(51));
}

}  // namespace
}  // namespace rezaz
