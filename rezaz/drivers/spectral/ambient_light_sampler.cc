/*
 * Turns counts of consumers into one reporting mode and brings the library's sessions to it on a
 * worker thread. Consumers change the counts under the worker's lock; FollowRequests works out the
 * mode and opens, changes or closes a session for each sensor. Reports come in through OnReport,
 * which finds the sensor by session id and stores a normalised sample for GetAmbientLight. The
 * session table and the samples have their own lock, which is not held during calls to the
 * library.
 */
#include "rezaz/drivers/spectral/ambient_light_sampler.h"

#include <algorithm>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

using enum AlsReportingMode;

// In a session this mode also means that none is open, and that its id has no meaning.
constexpr AlsReportingMode kOff = kSensorReportInvalid;
constexpr uint32_t kDefaultRearApiMask = 30;

std::string_view ToString(AlsReportingMode mode) {
  return mode == kOff ? "Off" : mode == kSensorReportContinuous ? "Continuous" : "On-change";
}

}  // namespace

// There is a rear sensor even if the configuration has none: the default entry stands until a
// configured one replaces it. Positions other than rear and front get no sensor, but a bad mask
// there still fails the whole call.
StatusOr<std::vector<AmbientLightSampler::Sensor>> AmbientLightSampler::SensorsOf(const SpectralDriverConfig& config) {
  std::vector<Sensor> sensors = {{CameraPosition::kRear, "", kDefaultRearApiMask, GetChannelOrder("", true)}};
  for (const auto& [position, setting] : config.ambient_settings) {
    ASSIGN_OR_RETURN(const uint32_t mask, ToApiChannelMask(setting.channel_mask),
                     "Incorrect channel setting for " << CameraPositionToString(position));
    const Sensor sensor = {position, setting.sensor_name, mask,
                           GetChannelOrder(setting.sensor_name, setting.native_channel_order)};
    if (position == CameraPosition::kRear) sensors.front() = sensor;
    if (position == CameraPosition::kFront) sensors.push_back(sensor);
  }
  return sensors;
}

void AmbientLightSampler::Start(vbf::VbfSpectralApi& api) {
  worker_.Start("SpectralAmbient", [this, &api] { FollowRequests(api); });
}

void AmbientLightSampler::AddConsumer(AlsReportingMode mode) {
  worker_.Change([&] { ++consumers_[mode]; });
}

void AmbientLightSampler::RemoveConsumer(AlsReportingMode mode) {
  worker_.Change([&] {
    // Stopping at 0 keeps a surplus removal from cancelling a later consumer: a removal and then
    // an addition give 1, not 0.
    if (consumers_[mode] > 0) {
      --consumers_[mode];
    } else {
      LOG(WARNING) << "Stream consumer count already 0. This is likely a programming error.";
    }
  });
}

AmbientLightData AmbientLightSampler::GetAmbientLight() {
  const MutexLock lock(als_mutex_);
  return latest_;
}

void AmbientLightSampler::OnReport(uint32_t session_id, const vbf::AlsReport& report) {
  const MutexLock lock(als_mutex_);
  const auto session = open_sessions_.find(session_id);
  if (session == open_sessions_.end()) {
    // An id enters the table after the library's call has returned, so an unknown one is no error
    // while that call runs. The report is dropped in both cases.
    if (!opening_) LOG(ERROR) << "Invalid session id passed by als callback: " << session_id;
    return;
  }
  const Sensor& sensor = *session->second;
  // Without values the count is taken as 0, which gives a sample with no measured channel.
  LatestOf(sensor) =
      NormaliseAlsReport({report.values, report.values != nullptr ? report.count : 0}, sensor.api_mask, sensor.order);
}

void AmbientLightSampler::OnDisconnected() {
  const MutexLock lock(als_mutex_);
  latest_ = {};
}

AlsReportingMode AmbientLightSampler::RequestedMode() {
  // One continuous consumer outweighs any number of on-change ones; when it leaves, the others
  // bring the mode down to on-change.
  if (consumers_[kSensorReportContinuous] > 0) return kSensorReportContinuous;
  return consumers_[kSensorReportOnChange] > 0 ? kSensorReportOnChange : kOff;
}

void AmbientLightSampler::FollowRequests(vbf::VbfSpectralApi& api) {
  std::vector<AlsSession> sessions;
  for (const Sensor& sensor : sensors_) {
    // The presence of a front sensor is asked once, when the thread starts. The rear one gets a
    // session without being asked for.
    if (sensor.position == CameraPosition::kRear || IsSpectralSensorPresent(api, sensor.name))
      sessions.push_back({&sensor});
  }
  AlsReportingMode wanted = kOff;
  const auto differs = [&](const AlsSession& session) { return session.mode != wanted; };
  // The predicate refreshes `wanted` as it compares, so the loop body works with the mode that
  // woke it. A session that failed is still off, differs again, and is thus retried on the next
  // round.
  while (worker_.Await([&] {
    wanted = RequestedMode();
    return std::ranges::any_of(sessions, differs);
  })) {
    for (AlsSession& session : sessions) {
      if (differs(session)) wanted == kOff ? DisableAls(api, session) : ChangeAlsMode(api, session, wanted);
    }
  }
}

void AmbientLightSampler::ChangeAlsMode(vbf::VbfSpectralApi& api, AlsSession& session, AlsReportingMode mode) {
  const uint32_t report_mode = mode == kSensorReportContinuous ? vbf::kAlsContinuous : vbf::kAlsOnChange;
  {
    const MutexLock lock(als_mutex_);
    // The lock is released before the library is called, because a report that arrives during the
    // call needs it in OnReport.
    opening_ = true;
  }
  const int32_t code = session.mode == kOff ? api.OpenAls(session.sensor->name.c_str(), &session.id, report_mode)
                                            : api.ChangeAlsReportMode(session.id, report_mode);
  {
    const MutexLock lock(als_mutex_);
    opening_ = false;
    if (code == 0) open_sessions_[session.id] = session.sensor;
  }
  const std::string change = fmt::format("als mode from {} to {} for sensor: {}", ToString(session.mode),
                                         ToString(mode), CameraPositionToString(session.sensor->position));
  if (code == 0) {
    LOG(INFO) << "Changed " << change << " with new id: " << session.id;
    session.mode = mode;
    return;
  }
  LOG(ERROR) << "Failed to change " << change << " with session id: " << session.id << " with err code: " << code
             << ". Assuming that the session is gone.";
  // The session becomes off, so the next round opens a new one instead of changing the old: a
  // failed step from continuous to on-change is followed by OpenAls with on-change.
  Forget(session);
  worker_.PauseAfterFailure();
}

void AmbientLightSampler::DisableAls(vbf::VbfSpectralApi& api, AlsSession& session) {
  if (api.CloseAls(session.id) != 0) {
    LOG(ERROR) << "Failed to disable ambient light session: " << session.id;
    worker_.PauseAfterFailure();
  }
  LOG(INFO) << "Ambient light sampling has been disabled for session ID: " << session.id;
  // This happens after a failed close too, so the close is not repeated and later reports with
  // this id find no sensor.
  Forget(session);
}

void AmbientLightSampler::Forget(AlsSession& session) {
  const MutexLock lock(als_mutex_);
  // While the mode is off the id was not entered by this session; erasing it could remove the
  // entry of the other sensor.
  if (session.mode != kOff) open_sessions_.erase(session.id);
  LatestOf(*session.sensor).reset();
  session = {session.sensor};
}

}  // namespace rezaz
