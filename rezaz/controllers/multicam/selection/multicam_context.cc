/*
 * Settles for each request which physical camera of a logical camera leads and which ones follow.
 * Creation reads the streams, casts the votes that hold for the whole session, and then sets up
 * the zoom, 3A and platform voters. For each request these voters renew their votes in a resolver
 * reached through the shared electorate, and the resolver's outcome is thinned for heat and turned
 * into the result. A snapshot at maximum resolution takes a shorter way with votes of its own. The
 * last ordinary result is kept, because the next request's voters start from it.
 */
#include "rezaz/controllers/multicam/selection/multicam_context.h"

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/utils/camera_mode/guess_camera_mode.h"
#include "rezaz/utils/camera_mode/session_parameters.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using Client = ActivationVoteClientId;
using enum ActivationCameraRole;

// Read once, when the context is constructed, so a change takes effect with the next context.
constexpr Property<bool> kDynamicLock{"vendor.camera.debug.multicam.dynamic_lock_cam_enabled", false,
                                      "lead_cam and follower_cam are read for every request"};
constexpr Property<bool> k3aOverwrite{"vendor.camera.debug.st_3a_overwrite_enable", true,
                                      "whether 3A may choose the camera; unset: wherever the zoom may"};
constexpr Property<std::string> kLeadCamera{"vendor.camera.debug.multicam.lead_cam", "",
                                            "Wide, Tele, Ultrawide...: the camera that always leads"};
constexpr Property<std::string> kFollowerCamera{"vendor.camera.debug.multicam.follower_cam", "",
                                                "with lead_cam: the camera that always follows"};
constexpr Property<int32_t> kAlwaysOnFollowers{"vendor.camera.debug.multicam.always_on.follower_cam", 0,
                                               "bits of the fields of view that get an always-on vote"};

// Added to the largest ratio because a vote's zoom range excludes its end. With a largest ratio of
// 20 the range ends at 20.01, and the vote still holds at 20.
constexpr float kPastLargestZoom = 0.01f;

// Takes the bounds in either order, since a transition ratio can lie on either side of the other
// bound: 5 and 0.5 give 0.5 to 5. The references from std::minmax point to the parameters, so they
// must be copied into the result before this returns.
ZoomRange Between(float a, float b) { return std::minmax(a, b); }

ZoomRange ZoomRangeOf(const CameraId& camera) {
  const Range<float> range = camera.GetCameraCharacteristics()->control.zoom_ratio_range;
  return {range.min, range.max};
}

CameraFov FovOf(const Property<std::string>& property) {
  const std::string name = property.Get();
  return name.empty() ? CameraFov::kUnknown : StringToCameraFov(name);
}

// The reasons are bits and add up: a camera wanted by kToggleZoom and kAlwaysOn gets both. A
// client that is not in the table, such as kSystemProperty, adds nothing, so the sum can be 0.
uint32_t GetVoteClientCategories(const absl::flat_hash_set<Client>& clients) {
  constexpr std::pair<Client, FollowerReason> kReasons[] = {
      {Client::kToggleZoom, kFollowsForTransition},    {Client::k3A, kFollowsForTransition},
      {Client::k3ARestriction, kFollowsForTransition}, {Client::kFovTransition, kFollowsForTransition},
      {Client::kAdaptiveStream, kFollowsForNode},      {Client::kVideoBokeh, kFollowsForNode},
      {Client::kAlwaysOn, kFollowsAlwaysOn},           {Client::kBlending, kFollowsForBlending}};
  uint32_t reasons = 0;
  for (const auto& [client, reason] : kReasons) reasons |= clients.contains(client) ? reason : 0u;
  return reasons;
}

// For a lead that never changes: another camera with its sensor would never deliver.
Status CheckStreamsBesideLead(const CameraId& lead, const Electorate& electorate,
                              const std::vector<HwlStreamInfo>& streams) {
  for (const HwlStreamInfo& stream : streams) {
    // Streams of a group (group_id 0 or more) are passed over, and so are those that name no
    // physical camera.
    if (!stream.is_framework_physical_stream || stream.group_id >= 0) continue;
    const CameraId* const camera = electorate.Find(stream.physical_camera_id);
    if (camera == nullptr || !AreSiblings(*camera, lead)) continue;
    return InvalidArgumentErrorBuilder() << "Stream " << stream.stream_id << " is of camera "
                                         << CameraIdToString(*camera) << ", whose sensor the leading "
                                         << CameraIdToString(lead) << " has";
  }
  return OkStatus();
}

}  // namespace

// The steps depend on their order. The static votes look at the placeholder streams that
// ReadStreams collects, and SetUpVoters looks at whether the static votes locked the lead. If a
// step fails, the context is destroyed on return, and its destructor takes the votes cast so far
// out of the resolver.
StatusOr<std::unique_ptr<MulticamContext>> MulticamContext::Create(const MulticamContextParams& params,
                                                                   PlatformSpecificParams platform) {
  auto context = std::make_unique<MulticamContext>(params, std::move(platform));
  const uint32_t number = NumberOf(params.logical_camera_id);
  RETURN_IF_ERROR(context->ReadStreams(params));
  RETURN_IF_ERROR(context->SetContextStaticVotes(params)) << "Failed to set context static votes for camera " << number;
  RETURN_IF_ERROR(context->SetUpVoters(params));
  RETURN_IF_ERROR(context->SetSystemPropertyVotes()) << "Failed to set system property votes for camera " << number;
  const PlatformVoter& voter = *context->platform_voter_;
  LOG(INFO) << "Allocated context: " << context.get()
            << " for logical camera: " << CameraIdToString(params.logical_camera_id)
            << ", enable 3a overwrite: " << context->three_a_voter_.has_value()
            << ", enable FTR: " << context->electorate_.zoom_chooses_lead
            << ", enable device state transition: " << voter.follows_device_state()
            << ", enable tele in pip: " << voter.enable_tele_in_pip()
            << ", max active camera number: " << voter.max_active_cameras();
  return context;
}

// The electorate is filled from platform_, not from the parameter, which has been moved from by
// then. So platform_ must be declared before electorate_ in the class, as members are initialised
// in the order of declaration.
MulticamContext::MulticamContext(const MulticamContextParams& params, PlatformSpecificParams platform)
    : platform_(std::move(platform)),
      multicam_profiler_(params.multicam_profiler),
      dynamic_lock_cam_enabled_(kDynamicLock.Get()),
      zoom_range_(ZoomRangeOf(params.logical_camera_id)),
      electorate_{.logical_camera = params.logical_camera_id,
                  .resolver = platform_.activation_resolver,
                  .power_throttle_controller = params.power_throttle_controller,
                  .enable_debug_logs = platform_.enable_debug_logs,
                  .fov_transition_participants = platform_.fov_transition_participants,
                  .all_participants = platform_.fov_transition_participants} {
  CHECK(electorate_.power_throttle_controller != nullptr);
  for (const CameraId& camera : platform_.fov_transition_participants) {
    LOG(INFO) << "FOV transition participant camera: " << NameAndNumber(camera);
    // Only the transition participants are checked. A camera for maximum resolution may well be
    // among the others, which are added below.
    CHECK(!platform_.max_resolution_snapshot_participants.contains(camera))
        << "Max resolution snapshot participants should not overlap with fov transition participants, found outlier: "
        << NameAndNumber(camera);
  }
  for (const CameraId& camera : platform_.non_fov_transition_participants) {
    LOG(INFO) << "Non FOV transition participant camera: " << NameAndNumber(camera);
    electorate_.all_participants.insert(camera);
  }
  // Must follow the loop above, so that the roles are chosen from both groups of participants.
  electorate_.roles = CameraRoles(electorate_.all_participants);
  // A chip without a ratio for this kind of session says 0, from which on the tele would always lead.
  if (platform_.smooth_transition_zoom_ratio > 0 &&
      !HasFirstPartyFlaggedOutputStream(params.session_params, params.streams)) {
    // Otherwise the ratio stays unset, and SetContextStaticVotes casts no vote for a tele camera.
    electorate_.smooth_transition_zoom_ratio = platform_.smooth_transition_zoom_ratio;
  }
}

// The resolver keeps one entry for each logical camera, not for each context. A new context for
// the same camera must therefore be created after this one is gone, or its votes would be removed
// as well. The callback comes last, when the entry no longer exists.
MulticamContext::~MulticamContext() {
  LOG(INFO) << "Destroy context " << this << " for logical camera " << CameraIdToString(electorate_.logical_camera);
  electorate_.resolver->RemoveLogicalCamera(electorate_.logical_camera);
  if (platform_.on_destruction) platform_.on_destruction();
}

Status MulticamContext::ReadStreams(const MulticamContextParams& params) {
  const bool has_placeholders = HasPlaceholderStreams(params.session_params, params.streams);
  for (const HwlStreamInfo& stream : params.streams) {
    if (has_placeholders && stream.is_framework_physical_stream) placeholder_streams_.insert(stream.stream_id);
    // One such stream is enough to make ProcessRequest look for a snapshot camera on each request.
    max_resolution_snapshot_enabled_ |= stream.intended_for_max_resolution_mode;
    if (stream.group_id < 0) continue;
    // A group may only name participants, because VoteForMaxResolution casts its votes for
    // participants alone.
    const CameraId* const camera = electorate_.Find(stream.physical_camera_id);
    if (camera == nullptr) {
      return InvalidArgumentErrorBuilder() << "Stream " << stream.stream_id << " of group " << stream.group_id
                                           << " is of camera " << stream.physical_camera_id << ", which takes no part";
    }
    multi_resolution_group_cameras_[stream.group_id].insert(*camera);
  }
  return OkStatus();
}

// Casts the votes that depend on the session only. It also notes for 3A in which zoom ranges a
// camera may lead and in which it may not, and locks the lead where there is no choice.
Status MulticamContext::SetContextStaticVotes(const MulticamContextParams& params) {
  const CameraRoles& roles = electorate_.roles;
  const float cap = zoom_range_.second + kPastLargestZoom;
  std::vector<ActivationVote> votes;
  if (const std::optional<float> from = electorate_.smooth_transition_zoom_ratio; from && roles.tele) {
    // With a smooth transition at 5 and a largest ratio of 20, the tele leads from 5 to 20.01. If
    // there is a virtual tele that takes over at 10, the range ends at 10 instead.
    const ZoomRange range = Between(*from, roles.tele_virtual ? platform_.tele_virtual_transition_zoom_ratio : cap);
    votes.push_back({*roles.tele, Client::kMulticamContext, 0, false, kLead, range});
    // With a smallest ratio of 0.5 and a transition at 5, this gives 0.5 to 5, the part below the
    // tele's own range.
    electorate_.non_lead_zoom_ranges_for_3a[*roles.tele] = Between(*from, zoom_range_.first);
  } else if (from && roles.tele_virtual) {
    votes.push_back({*roles.tele_virtual, Client::kMulticamContext, 0, false, kLead,
                     Between(cap, platform_.tele_virtual_transition_zoom_ratio)});
  }
  // Its start is set when the zoom's table is known.
  if (!votes.empty()) electorate_.lead_zoom_ranges_for_3a[votes[0].camera_id] = *votes[0].zoom_range;
  // Must come after the tele's range has been noted. For Ultrahold this replaces the votes with
  // one that has no zoom range, and reading the range of votes[0] would then be undefined.
  if (roles.ultrawide) AddUltrawideVotes(params, votes);

  const auto is_logical_raw = [](const HwlStreamInfo& stream) {
    return IsRawFormat(stream.format) && !stream.is_framework_physical_stream &&
           stream.stream_type == rezaz_api::StreamType::kOutput;
  };
  std::optional<CameraId> locked;
  // A single participant takes precedence over RAW: it leads even where the default camera is
  // another one.
  if (electorate_.fov_transition_participants.size() == 1) {
    locked = *electorate_.fov_transition_participants.begin();
    LOG(INFO) << "There is only one camera " << CameraIdToString(*locked)
              << " participant, make a static vote for lead role";
  } else if (std::ranges::any_of(params.streams, is_logical_raw)) {
    locked = params.default_camera_id;
    LOG(INFO) << "Lock lead camera to default camera " << CameraIdToString(*locked) << " due to logical raw configured";
  }
  if (locked) {
    // Checked before the vote is cast, so that a session with an unusable stream fails at
    // creation. A session with placeholder streams skips the check.
    if (placeholder_streams_.empty()) RETURN_IF_ERROR(CheckStreamsBesideLead(*locked, electorate_, params.streams));
    // Without a zoom range the vote holds at every ratio. The flag set next keeps SetUpVoters from
    // letting the zoom choose the lead.
    votes.push_back({NumberOf(*locked), Client::kPlatformRestriction, 0, false, kLead});
    electorate_.is_lead_camera_locked = true;
  }
  return electorate_.Replace({}, votes);
}

// Keeps the ultrawide from leading where its crop would be too small, and notes its ranges for 3A.
// In Ultrahold mode it makes the ultrawide the only lead instead.
void MulticamContext::AddUltrawideVotes(const MulticamContextParams& params, std::vector<ActivationVote>& votes) {
  constexpr int32_t kUltraholdMode = 3;
  constexpr int32_t kSmallestCrop = 64;  // pixels
  const uint32_t ultrawide = *electorate_.roles.ultrawide;
  if (!platform_.support_active_mode_camera_switch &&
      GetSessionParameter<int32_t>(params.session_params, tags::kEisMode) == kUltraholdMode) {
    LOG(INFO) << "Lock ultra wide to lead for Ultrahold mode";
    // Assigned, not appended: the tele's vote is of the same client and would compete for the
    // lead.
    votes = {{ultrawide, Client::kMulticamContext, 0, false, kLead}};
    electorate_.is_lead_camera_locked = true;
    return;
  }
  // With fewer than two transition participants there is no other camera for the zoom to change
  // to, so no limit is needed.
  if (electorate_.fov_transition_participants.size() < 2) return;

  const Rect array = electorate_.Find(ultrawide)->GetCameraCharacteristics()->sensor.info.active_array_size;
  // The shorter side of the crop at ratio 1. The whole array is seen at the smallest ratio, so
  // with 0.5 and an array of 4000 by 3000 this is 1500 pixels.
  const auto crop_at_zoom_one = static_cast<int32_t>(zoom_range_.first * std::min(array.width(), array.height()));
  const float cap = zoom_range_.second + kPastLargestZoom;
  float limit = cap;
  // With 1500 pixels at ratio 1 and a largest ratio of 30, 50 pixels would be left, fewer than 64.
  // The integer division then sets the limit to 23, and the ultrawide may not lead from 23 to
  // 30.01. With a largest ratio of 20, 75 pixels are left and the limit stays at the cap.
  if (crop_at_zoom_one / zoom_range_.second < kSmallestCrop) {
    limit = static_cast<float>(crop_at_zoom_one / kSmallestCrop);
    LOG(INFO) << "Restrict UW can't be lead during zoom ratio " << limit << "x ~ " << cap << "x, ACTIVE_ARRAY_SIZE "
              << Size{array.width(), array.height()};
    votes.push_back({ultrawide, Client::kMulticamContext, 0, false, kNonLead, Between(limit, cap)});
    electorate_.lead_zoom_ranges_for_3a[ultrawide] = Between(limit, zoom_range_.first);
  }
  // Noted with or without a restriction: 1 to 23 in the first case above, 1 to 20.01 in the
  // second.
  electorate_.non_lead_zoom_ranges_for_3a[ultrawide] = Between(limit, 1);
}

Status MulticamContext::SetUpVoters(const MulticamContextParams& params) {
  PlatformVoter::Options platform_votes = platform_.platform_votes;
  platform_votes.adaptive_stream_source = params.adaptive_stream_source;
  // Created before anything else here, because the next step asks it whether the device state
  // decides.
  platform_voter_.emplace(electorate_, std::move(platform_votes));

  // The zoom chooses only if nothing else does: neither the device state nor a lock, with at least
  // two cameras to choose from. If this is false, fov_transition_resolver_ stays null, and
  // ProcessRequest tests for that.
  electorate_.zoom_chooses_lead = !platform_voter_->follows_device_state() && !electorate_.is_lead_camera_locked &&
                                  params.roi_transformation_type == RoiTransformationType::kFov &&
                                  electorate_.fov_transition_participants.size() > 1;
  if (electorate_.zoom_chooses_lead) {
    CHECK(!platform_.fov_transition_points_map.empty()) << "Fov transition points map cannot be empty";
    ASSIGN_OR_RETURN(
        fov_transition_resolver_,
        FovTransitionResolver::Create({platform_.fov_transition_participants, platform_.non_fov_transition_participants,
                                       platform_.fov_transition_points_map, zoom_range_, platform_.zoom_history_max}));
    electorate_.lead_min_zoom_ratios = fov_transition_resolver_->lead_min_zoom_ratios();
    // The resolver falls back on these ratios when 3A's votes leave no lead.
    electorate_.resolver->UpdateZoomRatioToPhysicalIdListForCameraSession(electorate_.logical_camera,
                                                                          electorate_.lead_min_zoom_ratios);
    for (const auto& [camera, from] : electorate_.lead_min_zoom_ratios) {
      auto& ranges = electorate_.lead_zoom_ranges_for_3a;
      // A camera that already has a range keeps its end and gets a new start: a tele noted with 5
      // to 10 whose table says 4.8 gets 4.8 to 10. A camera without one gets a range up to the
      // cap.
      ranges.try_emplace(camera, from, zoom_range_.second + kPastLargestZoom).first->second.first = from;
    }
  }

  const CameraMetadata* const session = params.session_params;
  const bool scene_mode_forbids = IsPortraitSceneMode(session) || IsContinuousBokehMode(session) ||
                                  (platform_.scene_mode_3a_overwrite_check && IsFirstPartyCustomSceneMode(session));
  // A forbidding scene mode outweighs the property. Otherwise the property, if set, decides in
  // both directions, and can let 3A vote even where the zoom does not choose the lead.
  if (!scene_mode_forbids && k3aOverwrite.Find().value_or(electorate_.zoom_chooses_lead)) {
    three_a_voter_.emplace(electorate_,
                           ThreeAVoter::Options{params.three_a_source, platform_.enable_3a_voting_interface,
                                                GetAppInfo(session) == AppType::kFirstPartyCamera});
  }
  return OkStatus();
}

// Runs at creation and, with the dynamic lock, again at the start of each request. It must
// therefore be able to replace its own earlier votes.
Status MulticamContext::SetSystemPropertyVotes() {
  const CameraFov lead = FovOf(kLeadCamera);
  const uint32_t decimation = GetFollowerDecimation();
  const auto& cameras = electorate_.all_participants;
  std::vector<ActivationVote> votes;
  // A name that fits no participant is treated like an unset property and leads to the always-on
  // votes.
  if (std::ranges::any_of(cameras, [&](const CameraId& camera) { return GetCameraFov(camera) == lead; })) {
    const CameraFov follower = FovOf(kFollowerCamera);
    for (const CameraId& camera : cameras) {
      // Each participant starts as off, so a locked lead silences the cameras that are neither
      // lead nor follower. The reference is valid only until the next emplace_back, which is why
      // it is used within one pass.
      ActivationVote& vote =
          votes.emplace_back(ActivationVote{NumberOf(camera), Client::kSystemProperty, 0, false, kOff});
      // The lead is tested first, so if both properties name the same field of view, its camera
      // leads.
      if (GetCameraFov(camera) == lead) {
        LOG(INFO) << "Lock lead camera to: " << lead;
        vote.role = kLead;
      } else if (GetCameraFov(camera) == follower) {
        LOG(INFO) << "Lock follower camera to: " << follower << ", with fps decimation: " << decimation;
        vote.role = kFollower;
        vote.fps_decimation_factor = decimation;
      }
    }
  } else {
    LOG(INFO) << "Lead camera is not locked. System property value: " << kLeadCamera.Get();
    const uint32_t always_on = kAlwaysOnFollowers.Get();
    for (const CameraId& camera : cameras) {
      if ((always_on & FovBit(GetCameraFov(camera))) == 0) continue;
      LOG(INFO) << "Force vote " << CameraIdToString(camera) << " as always on follower with fps decimation "
                << decimation;
      votes.push_back({NumberOf(camera), Client::kAlwaysOn, 0, false, kFollower, std::nullopt, decimation});
    }
  }
  // Both clients are named whichever branch ran, so that votes from the other branch do not
  // outlive a change of the properties between two requests.
  return electorate_.Replace({Client::kSystemProperty, Client::kAlwaysOn}, votes);
}

StatusOr<MulticamConsolidatedResult> MulticamContext::ProcessRequest(const MulticamContextRequest& request) {
  if (dynamic_lock_cam_enabled_) RETURN_IF_ERROR(SetSystemPropertyVotes());
  if (request.metadata == nullptr) return UnavailableError("Request metadata is nullptr");
  // Logs the changes only, not each request of a capture.
  if (const bool requesting = IsRequestingCapture(*request.metadata); requesting != is_requesting_capture_) {
    LOG(INFO) << (requesting ? "Begin" : "End") << " requesting capture image, frame " << request.framework_request_id;
    is_requesting_capture_ = requesting;
  }
  // A lambda, so that the limit of active cameras is read when the votes of the path taken are in,
  // not before.
  const auto consolidate = [&] {
    return electorate_.resolver->ConsolidateVotes(request.framework_request_id, electorate_.logical_camera,
                                                  platform_voter_->max_active_cameras(), request.zoom_ratio);
  };

  MulticamConsolidatedResult result;
  St3aOverwrite raw_overwrite = St3aOverwrite::kNone;
  if (max_resolution_snapshot_enabled_) {
    // Votes for a snapshot turn off other participants and would hold until withdrawn, so the
    // previous request's must go even if this one takes no such picture.
    electorate_.Withdraw({Client::kMaxResolution});
    if (const std::optional<CameraId> camera = ChooseMaxResolutionCamera(request)) {
      RETURN_IF_ERROR(VoteForMaxResolution(*camera, request));
      ASSIGN_OR_RETURN(const Activations activations, consolidate());
      FillResult(request, activations, raw_overwrite, result);
      // Leaves last_consolidated_result_ as it was, so the voters of the next request continue
      // from the last ordinary result and not from the snapshot's cameras. Zoom, 3A, platform
      // votes and throttling are skipped as well.
      return result;
    }
  }

  // The zoom votes before 3A, because 3A is told whether a toggle zoom is in progress, and this
  // call can start or end one.
  if (fov_transition_resolver_ != nullptr) RETURN_IF_ERROR(VoteForZoom(request));
  if (three_a_voter_) {
    const ThreeAVoter::Situation situation = {
        is_requesting_capture_,
        fov_transition_resolver_ != nullptr && fov_transition_resolver_->IsToggleZoomInProgress(),
        last_consolidated_result_ ? &*last_consolidated_result_ : nullptr};
    ASSIGN_OR_RETURN(raw_overwrite, three_a_voter_->Vote(request, situation));
  }
  RETURN_IF_ERROR(platform_voter_->Vote(request, is_requesting_capture_, result));

  ASSIGN_OR_RETURN(Activations activations, consolidate());
  // Throttling changes the outcome and leaves the votes alone, so a camera can return as soon as
  // the heat allows it, without a new vote.
  Throttle(request, activations);
  if (fov_transition_resolver_ != nullptr && fov_transition_resolver_->IsLastResultReused()) {
    for (ConsolidatedActivation& entry : activations) {
      // If the zoom's result was only reused, a camera that others want as well is not reported as
      // following for a transition on the zoom's account. A sole client stays, or the entry would
      // have no reason left.
      if (entry.clients.size() > 1) entry.clients.erase(Client::kFovTransition);
    }
  }
  FillResult(request, activations, raw_overwrite, result);
  // Profile compares the new result with the previous one, so it must run before
  // last_consolidated_result_ is overwritten.
  if (multicam_profiler_ != nullptr) Profile(result, activations);
  last_consolidated_result_ = result;
  return result;
}

// A candidate that the request names outright wins. Without named cameras, a still capture for a
// stream group gets the candidate that shares the last lead's sensor, unless one of the two
// session switches is on. No value means that the request is handled in the ordinary way.
std::optional<CameraId> MulticamContext::ChooseMaxResolutionCamera(const MulticamContextRequest& request) const {
  const std::set<CameraId>& candidates = platform_.max_resolution_snapshot_participants;
  for (const CameraId& camera : request.requested_physical_cameras) {
    if (candidates.contains(camera)) return camera;
  }
  const CameraMetadata& settings = *request.metadata;
  if (!request.requested_physical_cameras.empty() || !request.requested_stream_group_id || !last_consolidated_result_ ||
      IsSessionSwitchOn(&settings, tags::kUltraHighModeCaptureResolution) ||
      IsSessionSwitchOn(&settings, tags::kCalbrimVeskerLightFallback) ||
      settings.GetFirst<uint8_t>(ANDROID_CONTROL_CAPTURE_INTENT) != ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE) {
    return std::nullopt;
  }
  const CameraId* const lead = electorate_.Find(last_consolidated_result_->lead_camera_id);
  for (const CameraId& camera : candidates) {
    if (lead != nullptr && AreSiblings(camera, *lead)) return camera;
  }
  return std::nullopt;
}

Status MulticamContext::VoteForMaxResolution(const CameraId& chosen, const MulticamContextRequest& request) {
  const std::set<CameraId>& requested = request.requested_physical_cameras;
  // A request without a group looks for -1, which is never found, since ReadStreams stores ids
  // from 0 up only.
  const auto group = multi_resolution_group_cameras_.find(request.requested_stream_group_id.value_or(-1));
  const bool has_stream =
      requested.contains(chosen) || (group != multi_resolution_group_cameras_.end() && group->second.contains(chosen));
  if (!has_stream) {
    LOG(WARNING) << " Unexpected result lead camera (" << CameraIdToString(chosen)
                 << ") in max resolution mode with multiresolution streams";
  }
  std::vector<ActivationVote> votes;
  for (const CameraId& camera : electorate_.all_participants) {
    // The chosen camera leads only if it has a stream to deliver to. Other requested cameras are
    // on, and the remaining participants are turned off for this request.
    const ActivationCameraRole role = camera == chosen && has_stream ? kLead : requested.contains(camera) ? kOn : kOff;
    votes.push_back({NumberOf(camera), Client::kMaxResolution, request.framework_request_id, false, role});
    if (role != kOff) votes.back().fps_decimation_factor = 1;
  }
  return electorate_.Replace({}, votes);
}

Status MulticamContext::VoteForZoom(const MulticamContextRequest& request) {
  // Taken before the votes are computed, as GetActivationVotes can change the state that the log
  // compares.
  const bool was_toggling = fov_transition_resolver_->IsToggleZoomInProgress();
  ASSIGN_OR_RETURN(std::vector<ActivationVote> votes,
                   fov_transition_resolver_->GetActivationVotes(
                       {last_consolidated_result_ ? &*last_consolidated_result_ : nullptr, request.zoom_ratio,
                        request.framework_request_id, GetToggleZoomRequest(*request.metadata)}));
  if (electorate_.enable_debug_logs && was_toggling != fov_transition_resolver_->IsToggleZoomInProgress()) {
    LOG(INFO) << (was_toggling ? "Exit toggle zoom progress on request " : "Start toggle zoom progress on request ")
              << request.framework_request_id << " zoom ratio " << request.zoom_ratio;
  }
  // Unchanged votes are not cast again, which lets the resolver keep the outcome it caches until
  // votes change.
  if (votes == last_fov_transition_votes_) return OkStatus();
  RETURN_IF_ERROR(electorate_.Replace({Client::kFovTransition, Client::kToggleZoom}, votes));
  // Stored only after the resolver has accepted the votes. After a failure the next request thus
  // finds a difference and tries again.
  last_fov_transition_votes_ = std::move(votes);
  return OkStatus();
}

void MulticamContext::Throttle(const MulticamContextRequest& request, Activations& activations) const {
  for (const ConsolidatedActivation& entry : activations) {
    // One entry wanted by the system property exempts the whole outcome, so a camera locked by
    // hand is neither dropped nor exchanged.
    if (entry.clients.contains(Client::kSystemProperty)) return;
  }
  std::erase_if(activations, [&](const ConsolidatedActivation& entry) {
    const CameraId* const camera = electorate_.Find(entry.camera_id);
    // The lead is never dropped, so at least one camera remains. A follower whose number the
    // electorate does not know goes too.
    return entry.is_follower &&
           (camera == nullptr || electorate_.IsFeatureThrottled(request, *camera, ThrottleFeature::kMulticam));
  });
  // The exchange below is for rear cameras under remosaic throttling, and is left out where the
  // platform voter already votes on heat.
  if (platform_voter_->votes_on_heat() || !electorate_.IsRear() ||
      !electorate_.IsFeatureThrottled(request, electorate_.logical_camera, ThrottleFeature::kRemosaic)) {
    return;
  }
  const std::set<CameraId>& zooming = electorate_.fov_transition_participants;
  for (ConsolidatedActivation& entry : activations) {
    const auto twin = std::ranges::find(zooming, entry.camera_id, NumberOf);
    if (twin == zooming.end() || !IsVirtual(*twin)) continue;
    const auto real = std::ranges::find_if(
        zooming, [&](const CameraId& camera) { return AreSiblings(camera, *twin) && !IsVirtual(camera); });
    // Only the number changes; the role, clients and decimation stay with the entry. A virtual
    // camera without a real sibling among the transition participants stays active.
    if (real != zooming.end()) entry.camera_id = NumberOf(*real);
  }
}

void MulticamContext::FillResult(const MulticamContextRequest& request, const Activations& activations,
                                 St3aOverwrite raw_overwrite, MulticamConsolidatedResult& result) const {
  result.framework_request_id = request.framework_request_id;
  result.zoom_ratio = request.zoom_ratio;
  for (const ConsolidatedActivation& entry : activations) {
    if (entry.is_follower) {
      // If a number comes twice, the lead's entry prevails in either order: try_emplace does not
      // touch an existing entry, while the assignment for the lead overwrites a follower's.
      result.active_cameras.try_emplace(
          entry.camera_id, ActiveCameraInfo{entry.fps_decimation_factor, GetVoteClientCategories(entry.clients),
                                            entry.clients.contains(Client::kFrameworkRequest)});
    } else {
      result.lead_camera_id = entry.camera_id;
      result.active_cameras[entry.camera_id] = {};
    }
  }
  performance_analyzer_.RecordMulticamData(
      NumberOf(electorate_.logical_camera), request.framework_request_id, {}, nullptr, activations,
      MulticamZoomSample{request.framework_request_id, request.zoom_ratio, static_cast<uint32_t>(raw_overwrite),
                         request.original_zoom_ratio});
}

// Measures how long 3A keeps the main lens leading at ratios where the tele would be expected, and
// counts the switches to the ultrawide for macro.
void MulticamContext::Profile(const MulticamConsolidatedResult& result, const Activations& activations) {
  const auto has_main_lens = [&](uint32_t number) {
    const CameraId* const camera = electorate_.Find(number);
    return camera != nullptr && camera->GetModuleSpec().lens_type == LensType::kNormal;
  };
  if (result.zoom_ratio > platform_.tele_transition_zoom_ratio && has_main_lens(result.lead_camera_id) &&
      three_a_voter_ && three_a_voter_->KeepsTeleFromLeading()) {
    // Set at the first request of an episode only, while the largest ratio is updated at each one.
    if (!tele_restricted_start_frame_) tele_restricted_start_frame_ = result.framework_request_id;
    // An episode that starts at request 100 and is over at request 160 is recorded with length 60
    // and its largest ratio. Both exchanges clear the state, so the requests after it record
    // nothing.
    tele_restricted_max_zoom_ = std::max(tele_restricted_max_zoom_, result.zoom_ratio);
  } else if (const std::optional<uint32_t> start = std::exchange(tele_restricted_start_frame_, std::nullopt)) {
    multicam_profiler_->RecordZoomEpisode(result.framework_request_id - *start,
                                          std::exchange(tele_restricted_max_zoom_, 0));
  }
  // Can be dereferenced without a check against the end because Throttle removes followers only.
  const auto lead = std::ranges::find(activations, false, &ConsolidatedActivation::is_follower);
  // Counted once for each switch: at the next request the last lead is the ultrawide itself, which
  // has no main lens. If there is no ultrawide, the empty optional equals no number.
  if (lead->camera_id == electorate_.roles.ultrawide && lead->clients.contains(Client::kMacroMode) &&
      last_consolidated_result_ && has_main_lens(last_consolidated_result_->lead_camera_id)) {
    multicam_profiler_->CountMacroSwitch();
  }
}

}  // namespace rezaz
