/*
 * Checks the reader against simulated sensor services, each test once with the binder streamer and
 * once with the direct channel. The fixture renews the services, adds a sensor that is silent
 * until a test pushes events, and prepares options that a test may change before it makes its
 * reader. With the silent sensor the times are exact and an answer can be held back at will; the
 * gyroscope's tests run against the boot clock instead.
 */
#include "rezaz/utils/motion_sensor_reader/motion_sensor_reader.h"

#include <future>
#include <numbers>

#include "platform/android/properties.h"
#include "platform/android/services/simulated_services.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using aidl::android::frameworks::sensorservice::ISensorManager;
using aidl::android::hardware::sensors::Event;
using aidl::android::hardware::sensors::SensorInfo;
using aidl::android::hardware::sensors::SensorType;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Samples = MotionSensorReader::Samples;
using enum MotionSensorDataStreamerType;

constexpr int64_t kMs = 1'000'000;
constexpr SensorType kSilentType{77};  // has no samples but those that the test pushes
constexpr int32_t kSilentHandle = 100;

std::vector<int64_t> TimesInMs(const Samples& samples) {
  std::vector<int64_t> times;
  for (const BufferedMotionSample& sample : samples) times.push_back(sample.timestamp_ns / kMs);
  return times;
}

class MotionSensorReaderTest : public testing::TestWithParam<MotionSensorDataStreamerType> {
 protected:
  MotionSensorReaderTest() {
    platform::ResetServices();
    ABinderProcess_startThreadPool();
    platform::GetSimulatedSensors()->AddSensor({.sensorHandle = kSilentHandle,
                                                .type = kSilentType,
                                                .flags = SensorInfo::SENSOR_FLAG_BITS_DIRECT_CHANNEL_GRALLOC});
  }

  static void Push(std::initializer_list<int> milliseconds) {
    for (const int time : milliseconds) {
      platform::GetSimulatedSensors()->Push(
          {.timestamp = time * kMs, .sensorHandle = kSilentHandle, .sensorType = kSilentType});
    }
    // Lets the binder thread finish, so that what a test asks next does not race with events still
    // on their way.
    platform::DrainBinderThread();
  }

  static std::future<Samples> Query(MotionSensorReader& reader, int64_t start_ns, int64_t end_ns) {
    // Shared because std::function needs a callable that can be copied, which a promise cannot.
    const auto answer = std::make_shared<std::promise<Samples>>();
    std::future<Samples> future = answer->get_future();
    EXPECT_OK(
        reader.QuerySamples(start_ns, end_ns, [answer](Samples samples) { answer->set_value(std::move(samples)); }));
    return future;
  }

  static bool IsReady(const std::future<Samples>& answer) {
    return answer.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  }

  MotionSensorDataStreamerOptions options_ = {.streamer_type = GetParam(),
                                              .task_pool = std::make_shared<TimeTriggeredTaskPool>(),
                                              .sampling_period = Milliseconds(5),
                                              .async_query_timeout = Milliseconds(5),
                                              .event_queue_size = MotionSensorReader::kBufferSize};
};
INSTANTIATE_TEST_SUITE_P(Streamers, MotionSensorReaderTest, testing::Values(kBinder, kDirectChannel));

TEST_P(MotionSensorReaderTest, AnIntervalLeavesOutItsStart) {
  ASSERT_OK_AND_ASSIGN(auto reader, MotionSensorReader::Make(kSilentType, options_));
  EXPECT_THAT(reader->FetchLastSamples(3), IsEmpty());
  Push({10, 15, 20, 25});
  EXPECT_THAT(TimesInMs(reader->FetchSamples(10 * kMs, 20 * kMs)), ElementsAre(15, 20));
  EXPECT_THAT(TimesInMs(reader->FetchSamples(15 * kMs, 15 * kMs)), ElementsAre(15));
  Push({30});
  EXPECT_THAT(TimesInMs(reader->FetchLastSamples(2)), ElementsAre(25, 30));
  EXPECT_EQ(reader->FetchLastSamples(SIZE_MAX).size(), 5);
  // Adds 794 samples to the five before, 799 in all and so fewer than the 1000 that the reader
  // keeps: the early ones must still be found.
  for (int time = 35; time <= 4000; time += 5) Push({time});
  EXPECT_THAT(TimesInMs(reader->FetchSamples(25 * kMs, 35 * kMs)), ElementsAre(30, 35)) << "of a frame long ago";

  reader.reset();
  EXPECT_FALSE(platform::GetSimulatedSensors()->IsEnabled(kSilentHandle));
}

TEST_P(MotionSensorReaderTest, AQueryWaitsUntilNoFurtherSampleIsDue) {
  options_.task_pool = nullptr;  // so that nothing expires
  ASSERT_OK_AND_ASSIGN(auto reader, MotionSensorReader::Make(kSilentType, options_));
  Push({10, 15});
  // After 15 ms the next sample is due at 20, beyond the end at 19, so the answer comes at once.
  EXPECT_TRUE(IsReady(Query(*reader, 0, 19 * kMs)));
  // Sample 20 will settle this query, as the next is due at 25, after its end at 22. The query
  // below would need samples up to 95.
  std::future<Samples> soon = Query(*reader, 10 * kMs, 22 * kMs);
  std::future<Samples> never = Query(*reader, 15 * kMs, 99 * kMs);
  EXPECT_FALSE(IsReady(soon));
  Push({20});
  // Asks for no samples and is called for its side effect: with no task pool nothing reads a
  // direct channel by itself, so a fetch has to bring in sample 20 and serve the query.
  reader->FetchLastSamples(0);
  EXPECT_THAT(TimesInMs(soon.get()), ElementsAre(15, 20));
  EXPECT_FALSE(IsReady(never));
  EXPECT_THAT(reader->QuerySamples(2, 1, nullptr), StatusIs(StatusCode::kFailedPrecondition));
  reader.reset();
  EXPECT_THAT(TimesInMs(never.get()), ElementsAre(20));
}

TEST_P(MotionSensorReaderTest, TheGyroscopeReportsTheShakeAt200Hz) {
  const platform::ScopedProperty shake("vendor.camera.sim.shake", "20");
  const platform::ScopedProperty patience("vendor.camera.sim.timeout_scale", "4000");
  options_.event_queue_size = 10'000;
  ASSERT_OK_AND_ASSIGN(auto reader, MotionSensorReader::Make(SensorType::GYROSCOPE, options_));
  // Starts in the future, so that the query has to wait; 30 ms at a period of 5 ms hold six
  // samples.
  const int64_t start = GetCurrentBootTimeNanos() + 5 * kMs;
  const Samples samples = Query(*reader, start, start + 30 * kMs).get();
  if (GetCurrentBootTimeNanos() - start < 4000 * kMs) EXPECT_EQ(samples.size(), 6);  // else the ring has moved on
  for (const BufferedMotionSample& sample : samples) {
    const double turns = 2 * std::numbers::pi * sample.timestamp_ns / 1e9;
    // The expected rates are the derivatives of swings of 0.02 sin(2 * turns) and 0.02 sin(3 *
    // turns), so they peak at about 0.25 and 0.38.
    EXPECT_NEAR(sample.x, 0.02 * 4 * std::numbers::pi * std::cos(2 * turns), 1e-5);
    EXPECT_NEAR(sample.y, 0.02 * 6 * std::numbers::pi * std::cos(3 * turns), 1e-5);
    EXPECT_GE(sample.arrival_time_ns, sample.timestamp_ns);
  }
}

TEST_P(MotionSensorReaderTest, ALongTimeoutHoldsUpNoSamplesThatAreThere) {
  ASSERT_OK_AND_ASSIGN(auto reader, MotionSensorReader::Make(SensorType::GYROSCOPE, options_));
  reader->SetAsyncQueryTimeout(Seconds(1000));
  const int64_t start = GetCurrentBootTimeNanos() + 5 * kMs;
  // One minute is far less than the time-out of 1000 seconds, so only the arrival of samples can
  // make the answer ready in time.
  EXPECT_EQ(Query(*reader, start, start + 30 * kMs).wait_for(std::chrono::minutes(1)), std::future_status::ready);
}

TEST_P(MotionSensorReaderTest, ASilentDirectChannelAnswersAfterTheTimeoutAndAStrangeEventIsSkipped) {
  const LogCapture log;
  ASSERT_OK_AND_ASSIGN(auto reader, MotionSensorReader::Make(kSilentType, options_));
  Push({10});
  if (GetParam() == kDirectChannel) {
    // By the sampling period further samples were due long before this end, so only the time-out
    // of 5 ms can bring the answer.
    EXPECT_THAT(TimesInMs(Query(*reader, 0, GetCurrentBootTimeNanos()).get()), ElementsAre(10));
    reader.reset();
    EXPECT_THAT(log.text(), HasSubstr("1 of pending retrievals have been flushed"));
    return;
  }
  Event strange = {.timestamp = 15 * kMs, .sensorHandle = kSilentHandle, .sensorType = kSilentType};
  // A single scalar cannot fill the axes of a sample. The sample at 20 then shows that the skipped
  // event does not hold up later ones.
  strange.payload.set<Event::PayloadTag::scalar>(1.f);
  platform::GetSimulatedSensors()->Push(strange);
  Push({20});
  EXPECT_THAT(TimesInMs(reader->FetchLastSamples(9)), ElementsAre(10, 20));
}

TEST_P(MotionSensorReaderTest, SaysWhyItCannotBeMade) {
  EXPECT_THAT(MotionSensorReader::Make(SensorType{2}, options_), StatusIs(StatusCode::kNotFound, HasSubstr("unknown")));
  if (GetParam() == kDirectChannel) {
    EXPECT_THAT(MotionSensorReader::Make(SensorType::LIGHT, options_),
                StatusIs(StatusCode::kUnavailable, HasSubstr("Direct channel not supported.")));
  }
  // With the service gone, a period of 2,500,000 ns gets as far as the missing service, while
  // 2,499,999 ns is refused as an argument before that.
  platform::RemoveService(std::string(ISensorManager::descriptor) + "/default");
  options_.sampling_period = Microseconds(2500);
  EXPECT_THAT(MotionSensorReader::Make(SensorType::GRAVITY, options_), StatusIs(StatusCode::kInternal));
  options_.sampling_period -= Nanoseconds(1);
  EXPECT_THAT(MotionSensorReader::Make(SensorType::GRAVITY, options_), StatusIs(StatusCode::kInvalidArgument));
}

}  // namespace
}  // namespace rezaz
