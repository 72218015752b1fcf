/*
 * Turns the statistics of node groups into a text for engineers. Groups without calls are dropped
 * first, so every count series that is left has at least one sample. The rest feed the aggregate
 * section and are then sorted by cost and written one by one. The range of wake values is gathered
 * before the first group is written, because each group's bar of arrows is drawn relative to it.
 */
#include "rezaz/utils/profiling/full/graph_runner_stats.h"

#include <algorithm>
#include <functional>
#include <string>
#include <string_view>

#include "rezaz/api/strings/strings.h"
#include "rezaz/api/time/time.h"

namespace rezaz {
namespace {

constexpr double kCostOfSwitchMs = 5;

using CountSeries = CountStats NodeGroupStats::*;

double MeanCpuTime(const NodeGroupStats& group) { return group.user_cpu_time.mean() + group.system_cpu_time.mean(); }

// Cost of an average call in ms, not the total over all calls. 4 ms of CPU time without switches
// gives 4; no CPU time and one voluntary switch gives 5 and ranks higher.
double Cost(const NodeGroupStats& group) {
  return MeanCpuTime(group) / 1e6 +
         kCostOfSwitchMs * (group.voluntary_switches.mean() + group.serializations_per_call.mean());
}

std::string TimeText(double ns) { return FormatDuration(Nanoseconds(ns)); }

// Ends with a closing parenthesis that the caller has to open. A latency series can be empty even
// for a group that ran, since a call without a matching ready time adds no sample; it is then
// shown as 0.
std::string RangeText(const MomentStats<int64_t>& series) {
  const bool has_samples = series.count() > 0;
  return StrCat("Max: ", TimeText(has_samples ? series.maximum() : 0),
                " Min: ", TimeText(has_samples ? series.minimum() : 0), ")");
}

std::string SeriesText(const MomentStats<int64_t>& series) {
  return StrCat(TimeText(series.mean()), " (", RangeText(series));
}

std::string SeriesText(const CountStats& series) {
  return StrCat(series.mean(), " (Max: ", series.maximum(), " Min: ", series.minimum(), ")");
}

void WriteAggregates(const std::vector<NodeGroupStats>& groups, size_t holder_count, std::ostream& out) {
  const auto write = [&](std::string_view label, CountSeries series, bool with_range) {
    MomentStats<double> means;
    CountStats extremes;
    // Each group adds its own mean, so one with few calls weighs as much as a busy one: a mean of
    // 0.25 over 4 calls and of 1 over 1 call gives 0.625, not 0.4.
    for (const NodeGroupStats& group : groups) {
      means.Add((group.*series).mean());
      extremes.Add((group.*series).minimum());
      extremes.Add((group.*series).maximum());
    }
    out << "  GraphRunner Aggregate Stats - " << label << means.mean();
    if (with_range) out << " (Max:" << extremes.maximum() << " Min:" << extremes.minimum() << ")";
    out << "\n";
  };
  out << "GraphRunner Aggregate Stats (average per 1 of " << holder_count << " NodeInputGroupHolders):\n";
  write("Serializations: ", &NodeGroupStats::serializations_per_call, true);
  write("Explicit Wakes: ", &NodeGroupStats::waits_per_call, true);
  write("Voluntary Context Switches (During ProcessInput): ", &NodeGroupStats::voluntary_switches, false);
  write("Involuntary Context Switches (During ProcessInput): ", &NodeGroupStats::involuntary_switches, false);
}

void WriteGroup(const NodeGroupStats& group, const MomentStats<uint32_t>& wake_values, std::ostream& out) {
  const double wall_time = group.processing_duration.mean();
  const int64_t active_time = group.last_call_time - group.first_call_time;
  // n calls span n - 1 intervals: 4 calls that start 40 ms apart cover 120 ms, which is 25 Hz.
  // With a single call there is no interval, and the result is -1.
  const double frequency = active_time > 0 ? (group.process_calls() - 1) * 1e9 / active_time : -1;
  const double duty_cycle = active_time > 0 ? frequency * wall_time / 1e9 * 100 : 0;
  // The clamp keeps the share at 0 when the measured CPU time exceeds the wall time.
  const double waiting = wall_time > 0 ? std::max(100 - MeanCpuTime(group) / wall_time * 100, 0.0) : 0;

  // Both lengths are unsigned differences, so the range must include this group's value. For a
  // range of 2 to 5 the bar has three places: all blank at 2, all arrows at 5.
  out << "[" << std::string(group.last_wake_value - wake_values.minimum(), '>')
      << std::string(wake_values.maximum() - group.last_wake_value, ' ') << "] p" << group.last_wake_value << " "
      << group.key.node_name() << ":" << group.key.group_name() << " after " << group.process_calls()
      << " invocations\n";
  out << "  System CPU: " << SeriesText(group.system_cpu_time) << "\n";
  out << "  User CPU: " << SeriesText(group.user_cpu_time) << "\n";
  out << "  Wall Time: " << SeriesText(group.processing_duration) << "\n";
  out << "  Processing frequency " << frequency << "(Hz), Duty cycle: " << duty_cycle << "%\n";
  // The mean delay is that of one reserialization; times the reserializations per call it becomes
  // the share of an average call.
  out << "  Average Graph Runner Scheduling Delay is " << SeriesText(group.queue_latency) << " with "
      << TimeText(group.serialization_delay.mean() * group.serializations_per_call.mean())
      << " of it due to waiting for a particular thread/reserialization\n";
  out << "  Spent " << waiting << "% of each ProcessInput (Mean duration: " << TimeText(wall_time) << " "
      << RangeText(group.processing_duration) << " waiting for something (or on overhead).\n";
  out << "  On average per process call, there were " << SeriesText(group.serializations_per_call) << " "
      << " reserializations into another queue and " << SeriesText(group.waits_per_call) << " wakes and "
      << group.involuntary_switches.mean() << " involuntary and " << group.voluntary_switches.mean()
      << " voluntary context switches (+GraphRunner overhead).\n";
}

}  // namespace

void WriteGraphRunnerStats(std::vector<NodeGroupStats> groups, std::ostream& out) {
  // Counted before the erase, so the heading also covers the groups that never ran.
  const size_t holder_count = groups.size();
  std::erase_if(groups, [](const NodeGroupStats& group) { return group.process_calls() == 0; });
  if (groups.empty()) {
    out << "GraphRunner Aggregate Stats unavailable because invocation count was 0\n";
  } else {
    WriteAggregates(groups, holder_count, out);
  }

  out << "\n" << "Per Node Input Stats:\n";
  MomentStats<uint32_t> wake_values;
  for (const NodeGroupStats& group : groups) wake_values.Add(group.last_wake_value);
  std::ranges::sort(groups, std::greater(), Cost);
  for (const NodeGroupStats& group : groups) WriteGroup(group, wake_values, out);
}

}  // namespace rezaz
