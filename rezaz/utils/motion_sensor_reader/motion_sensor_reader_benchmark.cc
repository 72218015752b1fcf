/*
 * Measures how long a reader on a direct channel takes to fetch seven samples that were pushed
 * just before. The stopwatch starts after the pushes, so that they do not count, and the mean is
 * given as a multiple of the time it takes to wake a thread.
 */
#include <benchmark/benchmark.h>

#include "platform/android/services/simulated_services.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/utils/motion_sensor_reader/motion_sensor_reader.h"

namespace rezaz {
namespace {

// Seven new samples wait in the channel each time.
void FetchOneFramesSamples(benchmark::State& state) {
  using aidl::android::hardware::sensors::SensorInfo;
  constexpr MotionSensorReader::SensorType kPushedType{77};
  constexpr int32_t kHandle = 100;
  constexpr int64_t kPeriodNs = 5'000'000;
  ABinderProcess_startThreadPool();
  platform::ResetServices();
  const auto sensors = platform::GetSimulatedSensors();
  sensors->AddSensor(
      {.sensorHandle = kHandle, .type = kPushedType, .flags = SensorInfo::SENSOR_FLAG_BITS_DIRECT_CHANNEL_GRALLOC});
  const auto reader =
      *MotionSensorReader::Make(kPushedType, {.streamer_type = MotionSensorDataStreamerType::kDirectChannel,
                                              .sampling_period = Nanoseconds(kPeriodNs),
                                              .event_queue_size = 100});
  int64_t time = 0;
  double seconds = 0;
  for (auto _ : state) {
    // An interval leaves out its start, so the last sample of one round is not fetched again in
    // the next: the first round covers 5 to 35 ms, the second 40 to 70.
    const int64_t start = time;
    for (int i = 0; i < 7; ++i) sensors->Push({.timestamp = time += kPeriodNs, .sensorHandle = kHandle});
    const Stopwatch stopwatch;
    benchmark::DoNotOptimize(reader->FetchSamples(start, time));
    seconds += stopwatch.Seconds();
  }
  state.counters["thread_wakes"] = seconds / state.iterations() / SecondsToWakeThread();
}
BENCHMARK(FetchOneFramesSamples)->Iterations(10'000);

}  // namespace
}  // namespace rezaz
