#include "rezaz/drivers/sensors/multisensor/multisensor_coordinator.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/drivers/sensors/multisensor/sensor_alignment.h"

namespace rezaz {
namespace {

using rezaz_api::CameraSyncMode;
using rezaz_api::SensorSyncRole;

constexpr size_t kKeptRequests = 16;
constexpr uint32_t kLargestJointStart = 2;                  // cameras
constexpr Duration kDifferentFrameTimes = Milliseconds(2);  // from this far apart

CameraPosition SideOf(const CameraId& camera) { return camera.GetModuleSpec().position; }

}  // namespace

const MultisensorCoordinator::SettingsRecord* MultisensorCoordinator::RequestSyncEntry::Find(
    SensorSyncRole role) const {
  const auto record = std::ranges::find(settings, role, &SettingsRecord::sync_role);
  return record != settings.end() ? &*record : nullptr;
}

MultisensorCoordinator::RequestSyncEntry* MultisensorCoordinator::FindRequest(const CameraId& camera,
                                                                              uint32_t request_id) {
  const auto request = std::ranges::find_if(pending_requests_, [&](const RequestSyncEntry& entry) {
    return entry.side == SideOf(camera) && entry.request_id == request_id;
  });
  return request != pending_requests_.end() ? &*request : nullptr;
}

MultisensorCoordinator::RequestSyncEntry& MultisensorCoordinator::AddRequest(RequestSyncEntry entry) {
  if (pending_requests_.size() == kKeptRequests) pending_requests_.pop_front();
  return pending_requests_.emplace_back(std::move(entry));
}

StatusOr<std::shared_ptr<Fence>> MultisensorCoordinator::CollectSettings(const CameraId& camera, SensorDriver& driver,
                                                                         uint32_t request_id, bool synchronize,
                                                                         uint32_t expected,
                                                                         rezaz_api::SensorPerFrameSettings& settings) {
  MutexLock lock(mutex_);
  RequestSyncEntry* request = FindRequest(camera, request_id);
  if (request == nullptr) {
    request = &AddRequest({.side = SideOf(camera),
                           .request_id = request_id,
                           .expected = expected,
                           .settings_ready_fence = std::make_shared<SoftwareFence>()});
  }
  if (request->settings_ready_fence == nullptr) return std::shared_ptr<Fence>();

  if (synchronize && !request->settings.empty()) MatchFrameTime(request->settings.front(), settings);
  request->settings.push_back({camera, &driver, settings.sync_role, settings.frame_duration, settings.exposure_time,
                               settings.decimation_factor, settings.thermally_throttled});
  if (++request->received == 1) return std::shared_ptr<Fence>(request->settings_ready_fence);
  if (request->received == request->expected) {
    const Status status = synchronize ? HandleCameraSync(*request) : OkStatus();
    request->settings_ready_fence->Signal(OkStatus());
    RETURN_IF_ERROR(status);
  }
  return std::shared_ptr<Fence>();
}

void MultisensorCoordinator::MatchFrameTime(const SettingsRecord& peer, rezaz_api::SensorPerFrameSettings& settings) {
  hw_sync_compatible_ = absl::AbsDuration(peer.frame_duration - settings.frame_duration) < kDifferentFrameTimes &&
                        peer.decimation_factor == settings.decimation_factor;
  if (hw_sync_compatible_) settings.frame_duration = peer.frame_duration;
}

Status MultisensorCoordinator::HandleCameraSync(const RequestSyncEntry& request) {
  const uint32_t id = request.request_id;
  const SettingsRecord* const lead = request.Find(SensorSyncRole::kLead);
  const SettingsRecord* const follower = request.Find(SensorSyncRole::kFollower);
  if (lead == nullptr || follower == nullptr) {
    // No warning: the first to hand in its settings may have gone to standby meanwhile.
    LOG(INFO) << "sensor_generic driver is null. request " << id << " not received in all drivers.";
    return OkStatus();
  }
  SensorDriver& lead_driver = *lead->driver;
  SensorDriver& follower_driver = *follower->driver;

  const int streaming = lead_driver.IsStreaming() + follower_driver.IsStreaming();
  if (streaming == 0) {
    AlignJointStart({lead_driver, lead->exposure_time}, {follower_driver, follower->exposure_time});
    if (request.expected <= kLargestJointStart) {
      joint_stream_on_.Plan(id, {lead->camera, &lead_driver}, {follower->camera, &follower_driver});
    }
  } else if (streaming == 1) {
    AlignLateStart(id, {lead_driver, lead->exposure_time}, {follower_driver, follower->exposure_time});
  }
  RETURN_IF_ERROR(
      ChooseSyncMode(lead_driver, follower_driver, lead->thermally_throttled || follower->thermally_throttled));

  if (!lead_driver.GetLastSofTime().has_value() || !follower_driver.GetLastSofTime().has_value()) return OkStatus();
  SyncReport report = {id, CorrectDrift(id, lead_driver, follower_driver, request.settings.front().frame_duration)};
  if (lead->exposure_time != ZeroDuration() && follower->exposure_time != ZeroDuration()) {
    report.exposure_diff = absl::AbsDuration(lead->exposure_time - follower->exposure_time);
  }
  sync_reports_[lead->camera] = report;
  sync_reports_[follower->camera] = report;
  return OkStatus();
}

Status MultisensorCoordinator::ChooseSyncMode(SensorDriver& lead, SensorDriver& follower, bool thermally_throttled) {
  CameraSyncMode lead_mode = CameraSyncMode::kLead;
  CameraSyncMode follower_mode = CameraSyncMode::kFollower;
  if (follower.GetProperties().is_sync_master) std::swap(lead_mode, follower_mode);
  if (!thermally_throttled && lead.GetSyncMode() == lead_mode && follower.GetSyncMode() == follower_mode) {
    return OkStatus();
  }

  use_sw_sync_ = thermally_throttled || !hw_sync_compatible_ || lead.IsStreaming() || follower.IsStreaming() ||
                 !lead.GetProperties().supports_hw_sync || !follower.GetProperties().supports_hw_sync;
  if (use_sw_sync_) {
    lead_mode = follower_mode = CameraSyncMode::kNoSync;
    if (lead.GetSyncMode() == lead_mode && follower.GetSyncMode() == follower_mode) return OkStatus();
  }
  if (!lead.IsStreaming()) RETURN_IF_ERROR(lead.SetSyncMode(lead_mode));
  if (!follower.IsStreaming()) RETURN_IF_ERROR(follower.SetSyncMode(follower_mode));
  return OkStatus();
}

void MultisensorCoordinator::CancelRequest(const CameraId& camera, uint32_t request_id) {
  MutexLock lock(mutex_);
  const RequestSyncEntry* const request = FindRequest(camera, request_id);
  if (request == nullptr) {
    AddRequest({.side = SideOf(camera), .request_id = request_id});
  } else if (request->settings_ready_fence != nullptr) {
    request->settings_ready_fence->Signal(OkStatus());
  }
}

void MultisensorCoordinator::ReleaseLatestRequest(const CameraId& camera) {
  MutexLock lock(mutex_);
  // The last entry may be of an older request whose drop came late.
  for (const RequestSyncEntry& request : pending_requests_) {
    if (request.side == SideOf(camera) && request.settings_ready_fence != nullptr)
      request.settings_ready_fence->Signal(OkStatus());
  }
}

bool MultisensorCoordinator::UsesSoftwareSync() const {
  MutexLock lock(mutex_);
  return use_sw_sync_;
}

std::optional<MultisensorCoordinator::SyncReport> MultisensorCoordinator::GetSyncReport(const CameraId& camera,
                                                                                        uint32_t request_id) const {
  MutexLock lock(mutex_);
  const auto report = sync_reports_.find(camera);
  if (report == sync_reports_.end() || report->second.request_id != request_id) return std::nullopt;
  return report->second;
}

void MultisensorCoordinator::RemoveCamera(const CameraId& camera) {
  MutexLock lock(mutex_);
  for (RequestSyncEntry& request : pending_requests_) {
    std::erase_if(request.settings, [&](const SettingsRecord& record) { return record.camera == camera; });
  }
  sync_reports_.erase(camera);
  joint_stream_on_.Withdraw(camera);
}

void MultisensorCoordinator::Reset() {
  MutexLock lock(mutex_);
  pending_requests_.clear();
  sync_reports_.clear();
  use_sw_sync_ = false;
  hw_sync_compatible_ = true;
  joint_stream_on_.Reset();
}

}  // namespace rezaz
