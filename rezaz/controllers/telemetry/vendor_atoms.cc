/*
 * Builds one atom per record by appending values to an AtomBuilder and then taking the atom out of
 * it. The order of the calls is the layout: a value's place is the number of values appended
 * before it. Absent data is therefore filled with an empty list or a fixed number instead of being
 * skipped. Devices, commands, severities, stages and scene modes pass through the ToTelemetry
 * functions on the way, while other integers are only cast.
 */
#include "rezaz/controllers/telemetry/vendor_atoms.h"

#include <map>
#include <utility>
#include <vector>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/ml_bedrock_session_atom.h"
#include "rezaz/controllers/telemetry/telemetry_codes.h"
#include "rezaz/utils/profiling/telemetry_scene_mode.h"

namespace rezaz {
namespace {

enum class AtomId : int32_t {
  kAutoFocus = 100143,
  kCameraSession = 100144,
  kIsp = 100163,
  kLatency = 100168,
  kSessionInfo = 100170,
  kCommandError = 100172,
  kEventError = 100173,
  kAutoExposure = 100234,
  kFmc = 100251,
  kCommandTelemetry = 100273,
  kEventTelemetry = 100274,
  kFmcLogical = 100279,
  kMlSession = 100420,
};

// Sent as a long, although it is the lowest 32-bit number: an error report without a hal_id shows
// -2147483648.
constexpr int64_t kNoHalId = INT32_MIN;
constexpr int32_t kNoFrameNumber = -1;

// Three values rather than a bool, so that a flag that was not set differs from one set to false.
enum FlagCode : int32_t { kFlagUnset = 0, kFlagFalse = 1, kFlagTrue = 2 };

// Each call appends one value per argument. The service has no unsigned types: such values keep their bits.
class AtomBuilder {
 public:
  explicit AtomBuilder(AtomId id) { atom_.atomId = static_cast<int32_t>(id); }

  // The fold over the comma operator runs from left to right, so values land in the order of the
  // arguments. The cast wraps large unsigned values: 4294967295 becomes -1.
  void Int(auto... values) { (Append<Tag::intValue>(static_cast<int32_t>(values)), ...); }
  void Long(auto... values) { (Append<Tag::longValue>(static_cast<int64_t>(values)), ...); }
  void Float(auto... values) { (Append<Tag::floatValue>(values), ...); }
  void Bool(bool value) { Append<Tag::boolValue>(value); }
  // A whole list takes one place, even when it is empty. Its elements are converted one by one, so
  // lists of unsigned numbers fit too.
  void IntList(const auto&... lists) {
    (Append<Tag::repeatedIntValue>(std::vector<int32_t>(lists.begin(), lists.end())), ...);
  }
  void FloatList(const std::vector<float>& list) { Append<Tag::repeatedFloatValue>(list); }
  // Takes one place per element, unlike IntList, so the length of the list is part of the layout:
  // a longer one shifts whatever follows.
  void IntPerElement(const auto& list) {
    for (const auto value : list) Int(value);
  }

  // Moves the atom out, so this must be the last call on a builder.
  VendorAtom Take() { return std::move(atom_); }

 private:
  using Tag = aidl::android::frameworks::stats::VendorAtomValueTag;

  template <Tag tag>
  void Append(auto value) {
    // The tag decides which type is stored, not the argument; that is why Int and Long cast before
    // they come here.
    atom_.values.emplace_back().set<tag>(std::move(value));
  }

  VendorAtom atom_;
};

// Shared by command and event errors, whose reports differ in what failed. The caller passes that
// number ready for sending, since a command is translated first and an event is not.
VendorAtom MakeErrorAtom(AtomId id, const auto& report, int32_t what_failed) {
  AtomBuilder atom(id);
  atom.Long(report.hal_id.value_or(kNoHalId));
  atom.Int(ToTelemetryDevice(report.device), what_failed, report.error);
  atom.Bool(report.last_report);
  atom.Int(ToTelemetryCameraStage(report.camera_stage));
  return atom.Take();
}

// Field `a` stands among the lists.
VendorAtom MakeAlgorithmAtom(AtomId id, const AlgorithmStatsRecord& stats, uint64_t session_id, size_t list_count,
                             size_t lists_before_a) {
  AtomBuilder atom(id);
  atom.Long(session_id);
  atom.Int(stats.b);
  atom.Long(stats.c);
  atom.Int(stats.d);
  // Four values precede the lists. AF has lists_before_a = 28, which puts a at place 4 + 28 = 32;
  // for AE it is 4 + 2 = 6. lists_before_a must be less than list_count, or a is never sent.
  for (size_t i = 0; i < list_count; ++i) {
    if (i == lists_before_a) atom.Long(stats.a);
    // The number of values does not depend on the record: missing lists are sent empty, and lists
    // beyond list_count are dropped.
    atom.IntList(i < stats.lists.size() ? std::span(stats.lists[i]) : std::span<const int32_t>());
  }
  return atom.Take();
}

}  // namespace

VendorAtom MakeCameraSessionAtom(const CameraSessionStats& stats) {
  AtomBuilder atom(AtomId::kCameraSession);
  atom.Int(stats.camera_id, ToTelemetrySceneMode(stats.scene_mode));
  atom.Int(stats.frames, stats.expected_frames, stats.delivered_frames, stats.average_frame_duration_ms);
  // The reserved values are sent even when unset, because they keep the latency and the later
  // fields at their places.
  atom.IntPerElement(stats.reserved_before_latency);
  atom.Int(stats.mean_request_to_response_ms);
  atom.IntPerElement(stats.reserved_after_latency);
  atom.Long(stats.session_id);
  atom.Int(stats.mean_sof_to_preview_ms, stats.stddev_sof_to_preview_ms);
  atom.Int(stats.mean_request_to_preview_ms, stats.stddev_request_to_preview_ms);
  atom.Int(ToTelemetryThrottlingSeverity(stats.first_throttling_severity));
  atom.Int(ToTelemetryThrottlingSeverity(stats.last_throttling_severity));
  atom.IntPerElement(stats.frames_by_throttling_severity);
  atom.Long(stats.session_random_id);
  atom.Int(stats.start_window_frames, stats.tail_window_frames, stats.start_window_drops, stats.tail_window_drops);
  atom.Int(!stats.camera_flag.has_value() ? kFlagUnset : *stats.camera_flag ? kFlagTrue : kFlagFalse);
  atom.Float(stats.first_temperature, stats.last_temperature);
  atom.Int(stats.request_to_response_count, stats.sof_to_preview_count, stats.request_to_preview_count);
  // One list per metric. A metric without samples still takes its place.
  for (const std::vector<uint32_t>& samples : stats.metric_samples_us) atom.IntList(samples);
  atom.Int(stats.warm_up_frames, stats.rolling_frames, stats.warm_up_drops, stats.rolling_drops);
  // Both branches append two values, so the atom keeps its length. The frame number -1 tells a
  // missing duration from a measured one of 0.
  if (stats.sensor_duration.has_value()) {
    atom.Int(stats.sensor_duration->duration_ns, stats.sensor_duration->frame_number);
  } else {
    atom.Int(0, kNoFrameNumber);
  }
  return atom.Take();
}

VendorAtom MakeIspAtom(const IspStats& stats) {
  AtomBuilder atom(AtomId::kIsp);
  atom.Int(stats.camera_id);
  atom.Long(stats.session_id);
  atom.Bool(stats.overflow_seen);
  atom.Long(stats.min_crc_error, stats.max_crc_error);
  atom.Int(stats.hang_recoveries);
  atom.Long(stats.session_random_id, stats.phy_link_errors, stats.overflow_errors);
  atom.Int(stats.hang_recoveries_after_overflow, stats.multi_camera_overflows);
  atom.IntList(stats.backend_hang_recovery_codes, stats.backend_hang_recovery_counts);
  atom.IntList(stats.dynamic_boost_codes, stats.dynamic_boost_counts);
  return atom.Take();
}

VendorAtom MakeFmcAtom(const FmcStats& stats) {
  AtomBuilder atom(AtomId::kFmc);
  // Here the random id comes first, whereas the camera session and ISP atoms send session_id
  // before it. Both are longs, so the compiler would not notice a swap.
  atom.Long(stats.session_random_id, stats.session_id);
  atom.Int(stats.camera_id, stats.processed_blur_refinements, stats.blur_refinements);
  atom.Int(stats.dropped_segmentations, stats.segmentations, stats.first_blur_option);
  return atom.Take();
}

VendorAtom MakeFmcLogicalAtom(const FmcLogicalStats& stats, uint32_t node_flag) {
  AtomBuilder atom(AtomId::kFmcLogical);
  atom.Long(stats.session_random_id, stats.session_id);
  atom.IntPerElement(stats.exact_zoom_counts);
  atom.IntList(stats.zoom_bins);
  atom.IntList(stats.transition_from, stats.transition_to, stats.transition_counts, stats.transition_mean_latencies_us);
  atom.FloatList(stats.transition_latency_variances);
  atom.Int(stats.profiler_value);
  atom.IntList(stats.profiler_integers);
  atom.FloatList(stats.profiler_floats);
  atom.Int(ToTelemetrySceneMode(stats.scene_mode), node_flag);
  // Stays at place 18, away from zoom_bins at place 7; moving it up would shift the values in
  // between.
  atom.IntList(stats.half_step_bins);
  return atom.Take();
}

VendorAtom MakeLatencyAtom(const CameraLatencyAtom& latency, uint64_t session_id, uint32_t node_flag) {
  AtomBuilder atom(AtomId::kLatency);
  // The reserved 0 keeps the two latencies at places 2 and 3.
  atom.Long(session_id, /*reserved*/ 0);
  atom.Float(latency.open_latency, latency.close_latency);
  atom.FloatList(latency.reconfiguration_latencies);
  atom.Int(latency.configure_stream_count, node_flag);
  return atom.Take();
}

VendorAtom MakeSessionInfoAtom(const SessionInfo& session_info) {
  // Unlike the error atoms, this one has no fallback for a missing hal_id: the process ends here,
  // before the value is read.
  CHECK(session_info.hal_id.has_value());
  AtomBuilder atom(AtomId::kSessionInfo);
  atom.Long(*session_info.hal_id);
  atom.Int(ToTelemetrySceneMode(session_info.camera_mode));
  atom.Long(session_info.session_id);
  atom.Int(session_info.framework_camera_id);
  return atom.Take();
}

VendorAtom MakeCommandTelemetryAtom(int64_t hal_id, std::span<const CommandStat> stats) {
  // The key holds codes and not raw commands, so commands that share a code are added together,
  // and so are a device's commands without a code, under 0. The map also sorts the pairs by device
  // and then by command, whatever the order of the input.
  std::map<std::pair<int32_t, int32_t>, uint32_t> sums;
  for (const CommandStat& stat : stats)
    sums[{ToTelemetryDevice(stat.device), ToTelemetryCommand(stat.command)}] += stat.count;

  std::vector<int32_t> devices, commands, counts;
  for (const auto& [key, sum] : sums) {
    // The same index in the three lists belongs to one pair, so they must grow together.
    devices.push_back(key.first);
    commands.push_back(key.second);
    counts.push_back(sum);
  }
  AtomBuilder atom(AtomId::kCommandTelemetry);
  atom.Long(hal_id);
  // The empty list fills the place of the error counts, which gives this atom the same five values
  // as the one for events.
  atom.IntList(devices, commands, counts, /*error counts, not sent*/ std::vector<int32_t>());
  return atom.Take();
}

VendorAtom MakeEventTelemetryAtom(int64_t hal_id, std::span<const EventStat> stats) {
  std::vector<int32_t> devices, events, counts, error_counts;
  // Entries are neither merged nor sorted, and the event number goes out untranslated. Two entries
  // for the same device and event stay two.
  for (const EventStat& stat : stats) {
    devices.push_back(ToTelemetryDevice(stat.device));
    events.push_back(stat.event);
    counts.push_back(stat.count);
    error_counts.push_back(stat.error_count);
  }
  AtomBuilder atom(AtomId::kEventTelemetry);
  atom.Long(hal_id);
  atom.IntList(devices, events, counts, error_counts);
  return atom.Take();
}

VendorAtom MakeCommandErrorAtom(const CommandErrorReport& report) {
  return MakeErrorAtom(AtomId::kCommandError, report, ToTelemetryCommand(report.command));
}

VendorAtom MakeEventErrorAtom(const EventErrorReport& report) {
  return MakeErrorAtom(AtomId::kEventError, report, report.event);
}

VendorAtom MakeAfAtom(const AfStatsRecord& stats, uint64_t session_id) {
  // This gives 4 + 30 + 1 = 35 values, with two lists behind a.
  return MakeAlgorithmAtom(AtomId::kAutoFocus, stats, session_id, /*list_count=*/30, /*lists_before_a=*/28);
}

VendorAtom MakeAeAtom(const AeStatsRecord& stats, uint64_t session_id) {
  return MakeAlgorithmAtom(AtomId::kAutoExposure, stats, session_id, /*list_count=*/3, /*lists_before_a=*/2);
}

VendorAtom MakeMlSessionAtom(const MLBedrockSessionAtom& stats) {
  AtomBuilder atom(AtomId::kMlSession);
  atom.Long(stats.session_random_id, stats.session_id);
  atom.Int(stats.camera_id);
  atom.IntList(stats.human_face_counts, stats.non_human_face_counts);
  atom.IntList(stats.human_subject_counts, stats.non_human_subject_counts);
  atom.IntList(stats.head_speeds, stats.human_face_sizes, stats.non_human_face_sizes);
  // The poses fill places 10 to 19 one by one, whereas the seven lists before them take one place
  // each.
  atom.IntPerElement(stats.head_poses);
  atom.Int(stats.occluded_heads, stats.reappeared_heads, stats.new_heads);
  atom.Int(stats.occluded_subjects, stats.reappeared_subjects, stats.new_subjects);
  // This list and face_body_iom, at places 26 and 32, stand between single numbers. Grouping them
  // with the other lists would shift the counts around them.
  atom.IntList(stats.head_iou);
  atom.Int(stats.human_subjects, stats.face_only_subjects, stats.body_only_subjects);
  atom.Int(stats.switched_heads, stats.switched_subjects);
  atom.IntList(stats.face_body_iom);
  atom.Float(stats.mean_head_crowding, stats.mean_subject_crowding);
  return atom.Take();
}

}  // namespace rezaz
