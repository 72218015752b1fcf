/*
 * Sends three events to the free-fall reader through the simulated sensor service and checks that
 * the latest fall is kept, and that there is none before the first.
 */
#include "rezaz/utils/sensor_listener/one_shot_sensor_reader.h"

#include "platform/android/services/simulated_services.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using aidl::android::hardware::sensors::Event;

constexpr int kFreeFall = 7;

TEST(OneShotSensorReaderTest, KnowsTheLatestFall) {
  platform::ResetServices();
  ABinderProcess_startThreadPool();
  ASSERT_OK_AND_ASSIGN(const auto reader, CreateBinderOneShotSensorReader());
  EXPECT_FALSE(reader->GetLatestEvent());
  for (const int timestamp : {1, 2, 3}) {
    Event event = {.timestamp = timestamp, .sensorHandle = kFreeFall};
    if (timestamp < 3) event.payload.set<Event::PayloadTag::scalar>(timestamp * 10.0f);  // the last is no fall
    platform::GetSimulatedSensors()->Push(event);
    platform::DrainBinderThread();
  }
  // Event 3 came last but holds no scalar, so event 2 with its value of 2 * 10 stays the latest.
  ASSERT_TRUE(reader->GetLatestEvent());
  EXPECT_EQ(reader->GetLatestEvent()->timestamp_ns, 2);
  EXPECT_EQ(reader->GetLatestEvent()->value, 20);
}

}  // namespace
}  // namespace rezaz
