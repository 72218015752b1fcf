#include "rezaz/controllers/multicam/selection/platform_voter.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/multicam/selection/st_3a_overwrite_convertor.h"
#include "rezaz/utils/active_camera_count.h"

namespace rezaz {
namespace {

using Client = ActivationVoteClientId;
using enum ActivationCameraRole;

constexpr Property<bool> kTeleInPip{"vendor.camera.debug.multicam.enable_tele_in_pip", false,
                                    "the tele may lead while a second camera is open"};

// The narrowest of the cameras that covers the zoom; none when all are too narrow.
std::optional<uint32_t> FindLeadByZoom(const std::set<CameraId>& cameras, float zoom_ratio,
                                       const LeadMinZoomRatios& zoom_min_map) {
  std::optional<uint32_t> lead;
  for (const CameraId& camera : cameras) {
    const auto from = zoom_min_map.find(NumberOf(camera));
    if (from == zoom_min_map.end() || from->second > zoom_ratio) continue;
    if (!lead || from->second > zoom_min_map.at(*lead)) lead = from->first;
  }
  return lead;
}

}  // namespace

PlatformVoter::PlatformVoter(const Electorate& electorate, Options options)
    : electorate_(electorate),
      options_(std::move(options)),
      enable_tele_in_pip_(kTeleInPip.Get()),
      runs_one_camera_(electorate.logical_camera.GetModuleSpec().position == CameraPosition::kFront &&
                       !options_.front_runs_several_cameras),
      max_active_cameras_(runs_one_camera_ ? 1 : options_.max_active_cameras) {}

Status PlatformVoter::Vote(const MulticamContextRequest& request, bool is_requesting_capture,
                           MulticamConsolidatedResult& result) {
  RETURN_IF_ERROR(SetDeviceStateVotes(request));
  SetAdaptiveStreamVote(request, result);
  RETURN_IF_ERROR(SetFrameworkRequestVotes(request));
  RETURN_IF_ERROR(RestrictTeleForPip(request));
  return votes_on_heat() && !is_requesting_capture ? SetThermalThrottlingVotes(request) : OkStatus();
}

Status PlatformVoter::SetDeviceStateVotes(const MulticamContextRequest& request) {
  constexpr uint64_t kUnfolded = 0, kFolded = 4;
  if (!follows_device_state() || last_device_state_ == request.device_state) return OkStatus();
  std::vector<ActivationVote> votes;
  if (request.device_state == kUnfolded || request.device_state == kFolded) {
    const CameraRoles& roles = electorate_.roles;
    votes.push_back({request.device_state == kFolded ? *roles.front_outer : *roles.front_inner, Client::kDeviceState,
                     request.framework_request_id, false, kLead, std::nullopt, 1});
  }
  RETURN_IF_ERROR(electorate_.Replace({Client::kDeviceState}, votes));
  last_device_state_ = request.device_state;
  return OkStatus();
}

void PlatformVoter::SetAdaptiveStreamVote(const MulticamContextRequest& request, MulticamConsolidatedResult& result) {
  if (!electorate_.roles.ultrawide || !options_.adaptive_stream_source) return;
  const AdaptiveStreamWish wish = options_.adaptive_stream_source();
  const bool on =
      wish.active && GetAdaptiveStreamRequest(*request.metadata) == 1 &&
      GetToggleZoomRequest(*request.metadata).enable == 0 &&
      !electorate_.IsFeatureThrottled(request, electorate_.logical_camera, ThrottleFeature::kAdaptiveStream);
  if (on) result.adaptive_stream_flag = wish.flag;
  // The adaptive-stream node votes as the same client, so that only an own vote is withdrawn here.
  if (!on && !keeps_ultrawide_) return;
  const ActivationVote votes[] = {
      {*electorate_.roles.ultrawide, Client::kAdaptiveStream, request.framework_request_id, !on, kOn, std::nullopt, 1}};
  if (const Status status = electorate_.Replace({}, votes); status.ok()) {
    keeps_ultrawide_ = on;
  } else {  // the node's has another frame number
    LOG_EVERY_N_SEC(WARNING, 5) << "The adaptive stream's vote was refused: " << status;
  }
}

Status PlatformVoter::SetFrameworkRequestVotes(const MulticamContextRequest& request) {
  std::set<CameraId> cameras = request.requested_physical_cameras;
  std::optional<uint32_t> lead;
  if (!electorate_.zoom_chooses_lead && cameras.size() == 1) lead = NumberOf(*cameras.begin());
  if (GetAdaptiveStreamRequest(*request.metadata) != 0) {
    std::erase_if(cameras, [&](const CameraId& camera) { return NumberOf(camera) == electorate_.roles.ultrawide; });
  }
  if (electorate_.zoom_chooses_lead) {  // for when there is no room for the one that it chooses
    lead = FindLeadByZoom(cameras, request.zoom_ratio, electorate_.lead_min_zoom_ratios);
  }
  if (cameras == last_requested_cameras_ && lead == last_requested_lead_) return OkStatus();
  std::vector<ActivationVote> votes;
  for (const CameraId& camera : cameras) {
    votes.push_back({NumberOf(camera), Client::kFrameworkRequest, request.framework_request_id, false,
                     NumberOf(camera) == lead ? kLead : kOn, std::nullopt, 1});
  }
  RETURN_IF_ERROR(electorate_.Replace({Client::kFrameworkRequest}, votes));
  last_requested_cameras_ = std::move(cameras);
  last_requested_lead_ = lead;
  return OkStatus();
}

Status PlatformVoter::RestrictTeleForPip(const MulticamContextRequest& request) {
  if (electorate_.is_lead_camera_locked) {
    LOG_EVERY_N_SEC(INFO, 5) << "Lead camera is locked, skip PIP processing";
    return OkStatus();
  }
  const bool front = electorate_.logical_camera.GetModuleSpec().position == CameraPosition::kFront;
  if (runs_one_camera_ || !(front || electorate_.IsRear())) return OkStatus();
  const bool pip = active_camera_count >= 2;
  max_active_cameras_ =
      pip && options_.max_active_cameras > 1 ? options_.max_active_cameras - 1 : options_.max_active_cameras;
  const CameraRoles& roles = electorate_.roles;
  if (front || enable_tele_in_pip_ || !roles.tele) return OkStatus();

  std::vector<ActivationVote> votes;
  if (pip && electorate_.zoom_chooses_lead) {  // or else the application names its cameras
    const std::optional<uint32_t> lead =
        GetCameraIdByZoomRatio(request.zoom_ratio, electorate_.lead_min_zoom_ratios, {roles.wide, roles.ultrawide});
    if (lead) {
      votes.push_back({*lead, Client::kPlatformRestriction, request.framework_request_id, false, kLead});
    } else {
      LOG_EVERY_N_SEC(WARNING, 5) << "Restrict tele for PIP usecase failed. No camera other than tele can be used.";
    }
  }
  return electorate_.Replace({Client::kPlatformRestriction}, votes);
}

Status PlatformVoter::SetThermalThrottlingVotes(const MulticamContextRequest& request) {
  std::vector<ThrottleFeature> throttled;
  for (const ThrottleFeature feature : {ThrottleFeature::kRemosaic, ThrottleFeature::kHighPowerSensorMode}) {
    if (electorate_.IsRear() && electorate_.IsFeatureThrottled(request, electorate_.logical_camera, feature)) {
      throttled.push_back(feature);
    }
  }
  if (throttled == last_throttled_features_) return OkStatus();
  electorate_.Withdraw({Client::kThermalThrottling});
  std::map<uint32_t, ZoomRange> ranges;
  for (const ThrottleFeature feature : throttled) RETURN_IF_ERROR(MergeThermalZoomRanges(ranges, feature));
  std::vector<ActivationVote> votes;
  for (const auto& [camera, range] : ranges)
    votes.push_back({camera, Client::kThermalThrottling, 0, false, kLead, range});
  RETURN_IF_ERROR(electorate_.Replace({}, votes));
  last_throttled_features_ = std::move(throttled);
  return OkStatus();
}

Status PlatformVoter::MergeThermalZoomRanges(std::map<uint32_t, ZoomRange>& ranges, ThrottleFeature feature) const {
  const auto leads = options_.thermal_throttle_zoom_ranges.find(feature);
  if (leads == options_.thermal_throttle_zoom_ranges.end()) return OkStatus();
  for (const auto& [camera, range] : leads->second) {
    const ZoomRange& held = ranges.try_emplace(camera, range).first->second;
    if (held == range) continue;
    return AlreadyExistsErrorBuilder() << "[" << ThrottleFeatureToString(feature) << "]Range conflict for camera "
                                       << camera << ": exist zoom range [" << held.first << ", " << held.second
                                       << "),  new range [" << range.first << ", " << range.second << ")";
  }
  return OkStatus();
}

}  // namespace rezaz
