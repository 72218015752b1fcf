/*
 * Drives light-sensor readers through the simulated sensor service. The fixture resets the
 * services and looks up the light sensor's handle, and Deliver() pushes one event at a time. The
 * tests then look at the samples kept, at the sensor's state once the reader has gone and at the
 * error without a service.
 */
#include "rezaz/utils/sensor_listener/environment_sensor_reader.h"

#include "platform/android/services/simulated_services.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using aidl::android::frameworks::sensorservice::ISensorManager;
using aidl::android::hardware::sensors::Event;
using aidl::android::hardware::sensors::SensorInfo;
using aidl::android::hardware::sensors::SensorType;
using ::testing::ElementsAre;
using ::testing::FieldsAre;
using ::testing::Gt;

const std::string kInstance = std::string(ISensorManager::descriptor) + "/default";

class EnvironmentSensorReaderTest : public testing::Test {
 protected:
  EnvironmentSensorReaderTest() {
    platform::ResetServices();
    ABinderProcess_startThreadPool();
    ISensorManager::fromBinder(ndk::SpAIBinder(AServiceManager_waitForService(kInstance.c_str())))
        ->getDefaultSensor(SensorType::LIGHT, &light_);
  }

  // Without a lux value the payload stays what an Event starts with, which is no scalar. The
  // binder thread is drained before returning, since the samples are read right afterwards.
  void Deliver(int64_t timestamp, std::optional<float> lux, SensorType type = SensorType::LIGHT) {
    Event event = {.timestamp = timestamp, .sensorHandle = light_.sensorHandle, .sensorType = type};
    if (lux) event.payload.set<Event::PayloadTag::scalar>(*lux);
    platform::GetSimulatedSensors()->Push(event);
    platform::DrainBinderThread();
  }

  SensorInfo light_;
};

TEST_F(EnvironmentSensorReaderTest, KeepsTheNewestSamplesForAsLongAsItLives) {
  ASSERT_OK_AND_ASSIGN(auto reader, CreateEnvironmentSensorReader(EnvironmentSensorType::kLight, 100'000, 3));
  EXPECT_FALSE(reader->GetLatestSample());
  for (const int timestamp : {1, 2, 3}) Deliver(timestamp, 100.0f * timestamp);
  Deliver(4, 9, SensorType::ADDITIONAL_INFO);
  Deliver(5, std::nullopt);
  // Event 4 never reaches the queue of 3, while 5 takes a place there and pushes out 1 without
  // counting as a sample, which leaves 2 and 3.
  EXPECT_THAT(reader->GetRecentSamples(9), ElementsAre(FieldsAre(2, 200, Gt(0)), FieldsAre(3, 300, Gt(0))));
  EXPECT_EQ(reader->GetLatestSample()->value, 300);

  reader.reset();
  EXPECT_FALSE(platform::GetSimulatedSensors()->IsEnabled(light_.sensorHandle));
}

TEST_F(EnvironmentSensorReaderTest, FailsWithoutTheService) {
  // Comes after the fixture's constructor, which still needs the service to look up the light
  // sensor.
  platform::RemoveService(kInstance);
  EXPECT_THAT(CreateEnvironmentSensorReader(EnvironmentSensorType::kProximity, 100'000, 1),
              StatusIs(StatusCode::kInternal, "Failed to get sensor manager"));
}

}  // namespace
}  // namespace rezaz
