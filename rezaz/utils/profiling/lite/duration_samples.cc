/*
 * Collects random samples of processing and sensor durations and copies them into the statistics.
 * The Add calls feed the samplers, Fill reads them without emptying them, and Clear begins anew.
 */
#include "rezaz/utils/profiling/lite/duration_samples.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

// The index of a metric here is its index in metric_samples_us, so metric 3 goes to place 1.
constexpr uint8_t kMetricsInReportOrder[] = {1, 3, 2, 4, 5, 6, 7, 8, 9};

}  // namespace

void DurationSamples::AddMetric(const NodeInputGroupKeyView& node_group_key_ref, uint8_t metric, Duration duration) {
  MetricSampler& instance = *metrics_.Get(metric, node_group_key_ref);
  CHECK(node_group_key_ref == instance.key)
      << "Conflicting metrics for " << +metric << ": " << node_group_key_ref << "; expected = " << instance.key;
  instance.durations.Add(duration);
}

void DurationSamples::AddSensorDuration(int64_t frame_number, int64_t duration_ns) {
  // Durations stop at the largest 32-bit value, about 4.29 s in nanoseconds.
  sensor_.Add({SaturatingCast<uint32_t>(static_cast<double>(duration_ns)), static_cast<uint32_t>(frame_number)});
}

void DurationSamples::Fill(CameraSessionStats& stats) {
  metrics_.ForEach([&stats](uint8_t metric, const MetricSampler& sampler) {
    const uint8_t* place = std::ranges::find(kMetricsInReportOrder, metric);
    if (place == std::end(kMetricsInReportOrder)) LOG(FATAL) << "Undefined metric";
    // The samples are appended, so the lists in stats must be empty beforehand.
    for (const Duration duration : sampler.durations.samples())
      stats.metric_samples_us[place - kMetricsInReportOrder].push_back(
          SaturatingCast<uint32_t>(ToDoubleMicroseconds(duration)));
  });
  for (const auto& [duration_ns, frame_number] : sensor_.samples()) stats.sensor_duration = {duration_ns, frame_number};
}

void DurationSamples::Clear() {
  metrics_.Clear();
  sensor_ = SensorSampler(kSensorSamples);
}

}  // namespace rezaz
