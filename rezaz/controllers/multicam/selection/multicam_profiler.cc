/*
 * Turns the frame timings of single requests into running statistics on how smoothly a session
 * changes cameras. A request is first entered with its camera state, and the later results for its
 * lead and follower are matched to it by id. An accepted result may complete a measurement against
 * an earlier request, which is then folded into totals per pair of cameras. Those totals are
 * logged on destruction and can be handed to an analyzer before that. One mutex guards the
 * remembered requests, the totals and the follower measurement under way.
 */
#include "rezaz/controllers/multicam/selection/multicam_profiler.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kLatencyThreshold{"vendor.camera.debug.multicam.multicam_profiler_latency_threshold",
                                              5'000'000, "ns by which a change of lead may miss the frame rate"};
constexpr Property<bool> kDebugLog{"vendor.camera.debug.multicam.multicam_profiler_debug_log_enabled", false,
                                   "logs every change of lead and every follower that falls into step"};

constexpr size_t kRequestsKept = 32;  // more than can be in flight
constexpr size_t kMostZoomEpisodes = 127;
// The widest gap between the SOFs of lead and follower that counts as in step; a gap of exactly
// this size still does.
constexpr int64_t kInStepNs = 5'000'000;

}  // namespace

void MulticamProfiler::RunningMoments::Add(double sample) {
  minimum = std::min(minimum, sample);
  maximum = std::max(maximum, sample);
  // Welford's method, which needs no stored samples: `delta` is taken from the old mean, the
  // second factor from the new one, so the order of these lines matters. For samples 2 and 4 the
  // mean goes 2, 3 and `squares` 0, 2, which gives a variance of 2 / 2 = 1.
  const double delta = sample - mean;
  mean += delta / ++count;
  squares += delta * (sample - mean);
}

std::shared_ptr<MulticamProfiler> MulticamProfiler::Create(uint32_t mode) {
  if (mode != 0) return std::make_shared<MulticamProfiler>(mode);
  LOG(INFO) << "MulticamProfiler is disabled";
  return nullptr;
}

MulticamProfiler::MulticamProfiler(uint32_t mode)
    : mode_(mode), latency_threshold_(Nanoseconds(kLatencyThreshold.Get())), debug_log_(kDebugLog.Get()) {
  LOG(INFO) << "Created multicam profiler with profiling mode: " << mode
            << ", latency threshold: " << latency_threshold_;
}

MulticamProfiler::~MulticamProfiler() {
  // The divisions by `count` cannot meet a zero, since an entry is created only where a sample is
  // added to it at once.
  for (const auto& [cameras, stats] : transitions_) {
    const RunningMoments& ns = stats.latency_ns;
    LOG(INFO) << "Transition from camera " << cameras.first << " -> camera " << cameras.second
              << ", total occurrence count: " << ns.count << ", long latency count( > " << latency_threshold_
              << "): " << stats.long_latency_count
              << ", long latency rate: " << static_cast<float>(stats.long_latency_count) / ns.count
              << ", avg: " << Nanoseconds(ns.mean) << ", max: " << Nanoseconds(ns.maximum)
              << ", min: " << Nanoseconds(ns.minimum) << ", stddev: " << Nanoseconds(std::sqrt(ns.variance()));
  }
  for (const auto& [cameras, stats] : syncs_) {
    const auto& [frames, ns] = stats;
    LOG(INFO) << "Lead camera " << cameras.first << ", follower camera " << cameras.second
              << ", total concurrent count: " << frames.count << ", sof sync soak frame -- avg: " << frames.mean << "("
              << Nanoseconds(ns.mean) << "), max: " << frames.maximum << "(" << Nanoseconds(ns.maximum)
              << "), min: " << frames.minimum << "(" << Nanoseconds(ns.minimum)
              << "), stddev: " << std::sqrt(frames.variance()) << "(" << Nanoseconds(std::sqrt(ns.variance())) << ")";
  }
}

Status MulticamProfiler::TrackRequest(int64_t request_id, const MulticamState& state) {
  MutexLock lock(mutex_);
  // A duplicate id leaves the first record as it was.
  if (!requests_.try_emplace(request_id, RequestRecord{state}).second) {
    return InvalidArgumentErrorBuilder() << "request id " << request_id << " already in track";
  }
  // Drops the lowest id, not the earliest insertion, so ids are expected to rise. A result for a
  // dropped request is refused as not found.
  if (requests_.size() > kRequestsKept) requests_.erase(requests_.begin());
  return OkStatus();
}

Status MulticamProfiler::UpdateCaptureResult(int64_t request_id, const CaptureResultUpdate& update) {
  MutexLock lock(mutex_);
  const auto current = requests_.find(request_id);
  if (current == requests_.end()) return InvalidArgumentErrorBuilder() << "Request id " << request_id << " not found";
  RequestRecord& record = current->second;
  std::optional<CaptureResultUpdate>& timing = update.is_lead ? record.lead : record.follower;
  if (timing) return InvalidArgumentErrorBuilder() << "Request id " << request_id << " SOF already updated";
  // Stored before the profiling below, which reads both timings from the record.
  timing = update;

  if ((mode_ & kLeadTransitions) != 0 && update.is_lead && !update.drop && record.state.is_lead_camera_switch) {
    // Not the very first request, whose camera is only starting.
    const auto previous = std::find_if(std::make_reverse_iterator(current), requests_.rend(), [](const auto& entry) {
      // Passes over requests whose lead frame was dropped, but stops at one whose lead result is
      // still due, and then nothing is measured. If 9 changes the lead and 8 was dropped, 9 is
      // compared with 7; if 8 has not reported, this change goes uncounted.
      return entry.first > 0 && (!entry.second.lead || !entry.second.lead->drop);
    });
    if (previous != requests_.rend() && previous->second.lead) ProfileLeadTransition(previous->second, record);
  }
  if ((mode_ & kSofSync) != 0) {
    TrackSofSync(current == requests_.begin() ? MulticamState() : std::prev(current)->second.state, record);
  }
  return OkStatus();
}

void MulticamProfiler::ProfileLeadTransition(const RequestRecord& previous, const RequestRecord& current) {
  const MulticamState &from = previous.state, &to = current.state;
  const int64_t actual = current.lead->sof - previous.lead->sof, expected = previous.lead->frame_duration;
  // Too early counts as much as too late. With a frame duration of 33.3 ms and the default
  // threshold of 5 ms, gaps of 40 ms and of 25 ms are both long, being 6.7 and 8.3 ms off.
  const bool is_long = Nanoseconds(std::abs(std::abs(actual) - expected)) > latency_threshold_;
  TransitionStats& stats = transitions_[{from.lead_camera_id, to.lead_camera_id}];
  stats.latency_ns.Add(actual);
  stats.long_latency_count += is_long;
  if (!is_long && !debug_log_) return;
  LOG(INFO) << "Lead camera transition latency from frame " << from.multicam_frame_number << " to "
            << to.multicam_frame_number << ", zoom ratio: " << from.zoom_ratio << " -> " << to.zoom_ratio
            << ", lead camera: " << from.lead_camera_id << " -> " << to.lead_camera_id
            << ", follower camera: " << from.first_follower() << " -> " << to.first_follower()
            << ", expected latency: " << Nanoseconds(expected) << ", actual latency: " << Nanoseconds(actual)
            << ", allow tolerance " << latency_threshold_ << ", is_long_latency_detected: " << is_long;
}

void MulticamProfiler::TrackSofSync(const MulticamState& previous, const RequestRecord& current) {
  const MulticamState& state = current.state;
  std::optional<RequestRecord>& start = sensor_sof_sync_tracking_start_;
  // A follower that is merely decimated keeps the measurement alive; only a state with neither
  // followers nor decimated cameras ends it here.
  if (state.num_followers == 0 && state.decimated_cameras == 0) start.reset();
  if (state.num_followers == 0 || !current.lead || !current.follower) return;

  const uint32_t follower = state.first_follower();
  // A follower that was decimated in the previous request is returning from a rest, not newly
  // started, so it must not restart the clock. The bound keeps the shift within 64 bits.
  const bool rested = follower < 64 && (previous.decimated_cameras >> follower & 1) != 0;
  const bool dropped = current.lead->drop || current.follower->drop;
  // Holds a copy, so the start survives the eviction of its request. If either first frame was
  // dropped, there is no start and this run of the follower is not measured.
  if (previous.first_follower() != follower && !rested) start = dropped ? std::nullopt : std::optional(current);
  if (start && (start->state.lead_camera_id != state.lead_camera_id || start->state.first_follower() != follower)) {
    start.reset();
  }
  // Not in step yet: the start stays, and a later request tries again.
  if (!start || dropped || std::abs(current.lead->sof - current.follower->sof) > kInStepNs) return;

  // Counts both ends: a start at frame 10 and step at frame 14 make 5 frames, while being in step
  // at once makes 1 frame and 0 ns.
  const uint32_t frames = state.multicam_frame_number - start->state.multicam_frame_number + 1;
  const int64_t elapsed = current.lead->sof - start->lead->sof;
  if (debug_log_) {
    LOG(INFO) << "Lead cam " << state.lead_camera_id << " follower cam " << follower << " synced. Take " << frames
              << " frame (" << Nanoseconds(elapsed) << ")";
  }
  SofSyncStats& stats = syncs_[{state.lead_camera_id, follower}];
  stats.frames.Add(frames);
  stats.time_ns.Add(elapsed);
  start.reset();
}

void MulticamProfiler::RecordZoomEpisode(uint32_t frames, float peak_zoom_ratio) {
  MutexLock lock(mutex_);
  if (frames == 0 || peak_zoom_ratio <= 0 || zoom_episode_frames_.size() >= kMostZoomEpisodes) return;
  // The two lists grow together, so that equal indexes describe the same episode.
  zoom_episode_frames_.push_back(frames);
  zoom_episode_peak_zoom_ratios_.push_back(peak_zoom_ratio);
}

void MulticamProfiler::CountMacroSwitch() {
  MutexLock lock(mutex_);
  ++macro_lead_vote_count_;
}

void MulticamProfiler::ReportToAnalyzer(CpaHandle analyzer) {
  MutexLock lock(mutex_);
  for (const auto& [cameras, stats] : transitions_) {
    const RunningMoments& ns = stats.latency_ns;
    const double mean_us = ns.mean / 1e3;
    // The mean can be negative because the gaps are added with their sign. It must be checked
    // before the cast below, as converting a double outside the range of the integer is undefined.
    if (mean_us < 0 || mean_us > INT32_MAX) {
      LOG(WARNING) << "Drop transition stats from camera " << cameras.first << " to camera " << cameras.second
                   << ", due to invalid avg latency: " << Nanoseconds(ns.mean);
      continue;
    }
    // The variance is in square nanoseconds, hence 1e6 where the mean takes 1e3: a deviation of
    // 2,000 ns is 4e6 ns², or 4 µs².
    analyzer.RecordLeadTransitionStats(cameras.first, cameras.second, ns.count, static_cast<uint32_t>(mean_us),
                                       static_cast<float>(ns.variance() / 1e6));
  }
  // Nothing is cleared, so a second report would repeat these totals.
  analyzer.RecordMulticamProfilerSummary(macro_lead_vote_count_, zoom_episode_frames_, zoom_episode_peak_zoom_ratios_);
}

}  // namespace rezaz
