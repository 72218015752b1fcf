/*
 * Samples flicker in windows of fixed length on a worker thread for as long as the consumer count
 * is above 0. Each window enables a session per sensor, waits, disables the sessions and discards
 * what was gathered. Meanwhile OnReport finds the position by session id and adds to its ring, and
 * GetFlickerData copies info and samples out in order of age. The session table and windows share
 * flicker_mutex_, while the consumer count is under the worker's lock.
 */
#include "rezaz/drivers/spectral/flicker_sampler.h"

#include <span>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

constexpr uint32_t kDefaultChannelMask = 32;
constexpr uint32_t kDefaultFallbackChannelMask = 1;
constexpr uint32_t kSessionOption = 24;

}  // namespace

StatusOr<std::vector<FlickerSampler::Sensor>> FlickerSampler::SensorsOf(const SpectralDriverConfig& config) {
  // These default masks are used as they stand, already by places in a report, whereas configured
  // ones are converted below.
  std::vector<Sensor> sensors = {{CameraPosition::kRear, "", kDefaultChannelMask, kDefaultFallbackChannelMask}};
  for (const auto& [position, setting] : config.flicker_settings) {
    ASSIGN_OR_RETURN(const uint32_t mask, ToApiChannelMask(setting.channel_mask),
                     "Incorrect primary channel settings for " << CameraPositionToString(position));
    ASSIGN_OR_RETURN(const uint32_t fallback, ToApiChannelMask(setting.fallback_channel_mask),
                     "Incorrect fallback channel settings for " << CameraPositionToString(position));
    const SpectralChannelOrder order = GetChannelOrder(setting.sensor_name, setting.native_channel_order);
    // Masks are renumbered twice, from product to library to place. For a sensor with the SPCTR6
    // order, product mask 2 is library channel 1, which sits at place 3, so the mask becomes 8.
    const Sensor sensor = {position, setting.sensor_name, ToPhysicalChannelMask(mask, order),
                           ToPhysicalChannelMask(fallback, order)};
    if (position == CameraPosition::kRear) sensors.front() = sensor;
    if (position == CameraPosition::kFront) sensors.push_back(sensor);
  }
  return sensors;
}

void FlickerSampler::Start(vbf::VbfSpectralApi& api) {
  worker_.Start("SpectralFlicker", [this, &api] { RunWindows(api); });
}

void FlickerSampler::AddConsumer() {
  worker_.Change([this] { ++consumers_; });
}

void FlickerSampler::RemoveConsumer() {
  // Each call must match an earlier AddConsumer, as the count has no floor here.
  worker_.Change([this] { --consumers_; });
}

std::shared_ptr<FlickerData> FlickerSampler::GetFlickerData() {
  auto data = std::make_shared<FlickerData>();
  // This tells whether a front sensor is configured, even if the worker found it absent. A
  // position without a report in this window keeps its default info and no samples.
  data->has_front = sensors_.size() > 1;
  const MutexLock lock(flicker_mutex_);
  for (const auto& [position, window] : windows_) {
    const bool rear = position == CameraPosition::kRear;
    FlickerInfo& info = rear ? data->rear_info : data->front_info;
    std::vector<uint32_t>& samples = rear ? data->rear_samples : data->front_samples;
    info = window.info;
    info.sample_count = window.samples.Size();
    // Up to the end of the ring, then from its start.
    const uint32_t* const ring = &window.samples.At(0);
    const uint32_t first = window.samples.first_index().value_or(0);
    // A full ring whose oldest sample is at 70000 gives 2000 samples up to the end and then 70000
    // from the start. With 500 samples from index 0, the first part takes them all and the second
    // is empty.
    const uint32_t until_end = std::min(info.sample_count, kBufferSize - first);
    samples.assign(ring + first, ring + first + until_end);
    samples.insert(samples.end(), ring, ring + (info.sample_count - until_end));
  }
  return data;
}

void FlickerSampler::OnReport(uint32_t session_id, const vbf::FlickerReport& report) {
  const MutexLock lock(flicker_mutex_);
  const auto session = open_sessions_.find(session_id);
  if (session == open_sessions_.end()) {
    if (!opening_) LOG(ERROR) << "Invalid session id passed by flicker callback: " << session_id;
    return;
  }
  Window& window = windows_[session->second];
  // Saturation sticks for the rest of the window once a report has shown it; the other values are
  // those of the latest report.
  window.info = {.saturated = window.info.saturated || report.saturated != 0,
                 .gain_changed = report.gain_changed != 0,
                 .uses_fallback_channel = report.uses_fallback_channel != 0,
                 .gain = report.gain,
                 .channel_mask = report.channel_mask,
                 .min_sample = report.min_sample,
                 .max_sample = report.max_sample,
                 .mean_sample = report.mean_sample,
                 .sampling_hz = report.sampling_hz};
  // A report without samples has still updated the info above.
  if (report.num_samples < 1 || report.samples == nullptr) {
    LOG(WARNING) << "Pushback called with num_entries: " << report.num_samples;
    return;
  }
  for (const int32_t sample : std::span(report.samples, report.num_samples)) window.samples.Push(sample);
}

void FlickerSampler::RunWindows(vbf::VbfSpectralApi& api) {
  std::vector<Sensor> present = sensors_;
  // The list holds the rear sensor first and at most a front one after it, so the last of two is
  // the front.
  if (present.size() > 1 && !IsSpectralSensorPresent(api, present.back().name)) present.pop_back();

  while (worker_.Await([this] { return consumers_ > 0; })) {
    LOG(INFO) << "Flicker sampling has been enabled.";
    for (bool wanted = true; wanted;) {
      RunWindow(api, present);
      // With no time to wait, this just looks at the count between windows. The predicate leaves
      // its answer in `wanted`; a false result of Await ends the thread instead.
      if (!worker_.Await([&] { return wanted = consumers_ > 0; }, ZeroDuration())) return;
    }
    LOG(INFO) << "Flicker sampling has been disabled.";
  }
}

void FlickerSampler::RunWindow(vbf::VbfSpectralApi& api, const std::vector<Sensor>& sensors) {
  std::vector<uint32_t> sessions;
  for (const Sensor& sensor : sensors) {
    if (const StatusOr<uint32_t> id = EnableFlickerSession(api, sensor); id.ok()) {
      sessions.push_back(*id);
    } else {
      // The other sensor still gets its window. The pause keeps a failing sensor from being tried
      // again at once in the next one.
      worker_.PauseAfterFailure();
    }
  }
  worker_.Pause(window_);
  for (const uint32_t id : sessions) {
    if (!DisableFlickerSession(api, id).ok()) worker_.PauseAfterFailure();
  }
  const MutexLock lock(flicker_mutex_);
  // Clearing comes after the sessions are disabled, so the next window starts with empty rings and
  // no saturation carried over.
  windows_.clear();
}

StatusOr<uint32_t> FlickerSampler::EnableFlickerSession(vbf::VbfSpectralApi& api, const Sensor& sensor) {
  const std::string_view position = CameraPositionToString(sensor.position);
  // A failure here is logged and sampling goes on regardless.
  if (const int32_t code =
          api.SetFlickerChannel(sensor.name.c_str(), sensor.channel_mask, sensor.fallback_channel_mask)) {
    LOG(ERROR) << "[SpectralApi] Failed to set flicker channel: " << sensor.channel_mask
               << " fallback channel: " << sensor.fallback_channel_mask << " position: " << position
               << " with error code: " << code;
  }
  {
    const MutexLock lock(flicker_mutex_);
    opening_ = true;
  }
  uint32_t id = 0;
  // The size is in elements, not bytes, and both sensors are given the same buffer. Samples are
  // taken from the reports, not read from here.
  const int32_t code =
      api.EnableFlicker(sensor.name.c_str(), lent_buffer_.data(), lent_buffer_.size(), kSessionOption, &id);
  // One hold of the lock covers both clearing `opening_` and entering the id; otherwise a report
  // in between would be logged as having an invalid id.
  const MutexLock lock(flicker_mutex_);
  opening_ = false;
  if (code != 0) {
    LOG(ERROR) << "Failed to enable flicker sensor for position: " << position << " with code: " << code
               << ". Active flicker ids: " << open_sessions_.size();
    return InternalError("Failed to enable flicker sensor.");
  }
  open_sessions_[id] = sensor.position;
  return id;
}

Status FlickerSampler::DisableFlickerSession(vbf::VbfSpectralApi& api, uint32_t id) {
  const int32_t code = api.DisableFlicker(id);
  const MutexLock lock(flicker_mutex_);
  // The id stays in the table after a failure, so reports that still come for it are accepted.
  if (code != 0) {
    LOG(ERROR) << "Failed to disable FlickerSensor with session id: " << id << " with error code: " << code
               << ". Active flicker ids: " << open_sessions_.size();
    return InternalError("Failed to disable flicker sensor.");
  }
  open_sessions_.erase(id);
  return OkStatus();
}

}  // namespace rezaz
