#include "rezaz/drivers/sensors/multisensor/request_order.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/drivers/sensors/held_since.h"

namespace rezaz {
namespace {

constexpr Duration kOldLeadTimeout = Seconds(120);    // its exposures can be long, and its own start held back
constexpr Duration kLeastDistance = Milliseconds(5);  // of two predicted frame starts

bool HasBegun(const RequestOrder::Shutter& shutter) {
  return shutter->GetFence()->WaitForDone(ZeroDuration()).has_value();
}

// A frame that never starts is stamped as well.
void AwaitFrame(const RequestOrder::Shutter& shutter) {
  const Status begun = Fence::WaitWithTimeout(shutter->GetFence(), kOldLeadTimeout);
  if (IsDeadlineExceeded(begun)) LOG(WARNING) << "The frame of request " << shutter->request_id() << " never started";
}

}  // namespace

bool RequestOrder::Camera::HasFrames() const {
  return std::ranges::any_of(shutters, [&](const Shutter& s) { return s->request_id() >= woke_with && HasBegun(s); });
}

std::deque<RequestOrder::Shutter> RequestOrder::Camera::PendingBefore(uint32_t request_id) const {
  std::deque<Shutter> pending = shutters;
  std::erase_if(pending, [&](const Shutter& s) { return s->request_id() >= request_id || HasBegun(s); });
  return pending;
}

void RequestOrder::NoteApplied(const CameraId& camera, uint32_t request_id, int64_t sensor_frame_count,
                               const SensorDriver& driver, Shutter shutter) {
  MutexLock lock(mutex_);
  Camera& own = Find(camera);
  own.passed = request_id;
  passed_.SignalAll();
  if (std::exchange(own.is_resting, false)) own.woke_with = request_id;
  while (own.shutters.size() > 1 && HasBegun(own.shutters[1])) own.shutters.pop_front();
  own.shutters.push_back(std::move(shutter));
  own.last = {camera,
              request_id,
              &driver,
              driver.GetFrameTimeReference(),
              driver.GetFrameTime(0, /*use_given_frame=*/false),
              sensor_frame_count == 1,
              SensorNow()};
  for (const auto& [number, other] : cameras_) {
    if (!other.last || other.last->id <= request_id) continue;
    if (other.last->camera.GetModuleSpec().position != camera.GetModuleSpec().position) continue;
    // No warning: the sensor nodes of a logical camera run side by side, and either may be ahead.
    LOG(INFO) << "out-of-order: " << CameraIdToString(camera) << "(" << camera.GetVorivuCameraHalIdDeprecated() << ")"
              << " current request " << request_id << " is older than " << CameraIdToString(other.last->camera) << "("
              << number << ")" << " last request " << other.last->id;
  }
}

void RequestOrder::NoteDropped(const CameraId& camera, uint32_t request_id) {
  MutexLock lock(mutex_);
  Find(camera).passed = request_id;
  passed_.SignalAll();
}

void RequestOrder::NoteStandby(const CameraId& camera, uint32_t request_id) {
  MutexLock lock(mutex_);
  Camera& own = Find(camera);
  own.passed = request_id;
  own.is_resting = true;
  passed_.SignalAll();
}

void RequestOrder::NoteStopped(const CameraId& camera) {
  MutexLock lock(mutex_);
  Camera& own = Find(camera);
  own = {.last = std::move(own.last), .stops = own.stops + 1};
  passed_.SignalAll();
}

void RequestOrder::AwaitOldLead(const CameraId& camera, uint32_t old_lead, uint32_t request_id, Duration exposure_time,
                                SensorDriver& driver) {
  Shutter last;
  {
    MutexLock lock(mutex_);
    const Camera& old = cameras_[old_lead];
    const uint32_t stops = old.stops;
    const auto has_passed = [&] { return old.stops != stops || (old.passed && *old.passed + 1ull >= request_id); };
    if (!passed_.WaitFor(mutex_, kOldLeadTimeout, has_passed)) {
      LOG(WARNING) << CameraIdToString(camera) << " leads from request " << request_id << " on, but camera " << old_lead
                   << " timed out with those before";
    }
    const std::deque<Shutter> pending = old.PendingBefore(request_id);
    if (pending.empty()) return;
    last = pending.back();
    if (!driver.IsStreaming()) {
      Find(camera).awaited = std::move(last);
      return;
    }
    if (ComesAfter(old, request_id, exposure_time, driver)) return;
  }
  LOG(INFO) << CameraIdToString(camera) << " is ahead of camera " << old_lead << " and waits for its request "
            << last->request_id();
  AwaitFrame(last);
  // Sensors that are nearly in step begin their frames together, which would leave the front end no time for this
  // one's.
  driver.SetSyncSettings({.offset_frames = 1});
}

// Whether the frame of that request is exposed after those of the old lead, as both sensors run now.
bool RequestOrder::ComesAfter(const Camera& old, uint32_t request_id, Duration exposure_time,
                              const SensorDriver& driver) const {
  if (!old.last) return false;
  const Request& last = *old.last;
  if (last.driver == &driver) return true;  // both are cameras of one sensor
  const std::optional<Time> old_sof = last.driver->GetLastSofTime();
  // Nobody knows when a sensor's first frame for a camera comes.
  if (!old.HasFrames() || !old_sof || !last.frame_time_reference || !driver.GetLastSofTime()) return false;

  const std::deque<Shutter> pending = old.PendingBefore(request_id);
  if (pending.empty()) return true;
  const auto newer_requests = static_cast<int32_t>(last.id - pending.back()->request_id());
  const Time old_start =
      std::max(*last.frame_time_reference + HeldSince(last.noted) - last.frame_duration * newer_requests,
               *old_sof + HeldSince(*old_sof) + last.frame_duration * std::ssize(pending));
  const Time start = driver.EstimateSettingsApplyTiming(/*period=*/1).start_of_frame +
                     driver.GetFrameTime(0, /*use_given_frame=*/false) * driver.GetSettingsLatency();
  // Neither the frames nor their exposures may begin in the wrong order.
  const Duration longer_exposure = exposure_time - pending.back()->exposure_set().GetFirstExposure();
  return start - std::max(longer_exposure, ZeroDuration()) > old_start + kLeastDistance;
}

void RequestOrder::AwaitTurnToStart(const CameraId& camera) {
  Shutter awaited;
  {
    MutexLock lock(mutex_);
    awaited = std::exchange(Find(camera).awaited, nullptr);
  }
  if (awaited != nullptr) AwaitFrame(awaited);
}

const RequestOrder::Request* RequestOrder::FindNewestBefore(const CameraId& camera, uint32_t request_id) const {
  const Request* newest = nullptr;
  for (const auto& [number, other] : cameras_) {
    const auto& last = other.last;
    if (!last || last->camera == camera) continue;
    if (last->camera.GetModuleSpec().position != camera.GetModuleSpec().position) continue;
    if (last->id < request_id && (newest == nullptr || last->id > newest->id)) newest = &*last;
  }
  return newest;
}

void RequestOrder::AlignStart(const CameraId& camera, uint32_t request_id, Duration exposure_time,
                              SensorDriver& driver) const {
  MutexLock lock(mutex_);
  if (const Request* const last = FindNewestBefore(camera, request_id))
    DelayStart(*last, request_id, exposure_time, driver);
}

void RequestOrder::CorrectStart(const CameraId& camera, uint32_t request_id, SensorDriver& driver) const {
  MutexLock lock(mutex_);
  const Request* const last = FindNewestBefore(camera, request_id);
  // Sensors that start together have been aligned with one another.
  if (last != nullptr && last->driver->IsStreaming())
    DelayStart(*last, request_id, driver.GetSensorProperties().exposure_time, driver);
}

void RequestOrder::DelayStart(const Request& last, uint32_t request_id, Duration exposure_time, SensorDriver& driver) {
  if (!last.frame_time_reference.has_value()) return;
  const auto requests_ahead = static_cast<int32_t>(request_id - last.id);
  const int32_t frames_ahead = requests_ahead + (last.opens_stream && requests_ahead > 1);
  const Time now = SensorNow();
  const Duration remaining =
      *last.frame_time_reference + last.frame_duration * frames_ahead + HeldSince(last.noted) - now;
  if (remaining <= ZeroDuration()) return;
  driver.SetSyncSettings(
      {.stream_on_delay = remaining - driver.GetStreamOnLatency() - exposure_time, .reference_time = now});
}

void RequestOrder::Reset() {
  MutexLock lock(mutex_);
  for (auto& [number, camera] : cameras_) camera.last.reset();
}

}  // namespace rezaz
