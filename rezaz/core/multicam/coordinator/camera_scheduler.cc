/*
 * Turns the decision about which cameras are active, and which one leads, into the turns of one
 * request: who gets settings, whose power mode changes and what each camera is told of the others.
 * Plan() first moves each physical camera's condition on, sorts the resulting turns, builds the
 * state they share and then completes each turn with a copy of its own. Conditions, frame
 * references and the last lead persist between calls, so Plan() has to see the requests in order.
 * WriteTo() finally puts a turn into the settings of its camera.
 */
#include "rezaz/core/multicam/coordinator/camera_scheduler.h"

#include <algorithm>

#include "absl/strings/str_format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

constexpr Property<bool> kFrameSync{"persist.vendor.camera.multicam.framesync", true,
                                    "the sensors of a logical camera are brought into step"};
constexpr Property<bool> kLowPowerFollowers{"vendor.camera.debug.multicam.st.lpm", true,
                                            "cameras that only wait to take over may save power"};
constexpr Property<bool> kForceZavav{"vendor.camera.debug.force_zavav_as_participant", false,
                                     "the zavav camera counts as one between which the zoom switches"};

// The constructor compares a camera's whole module description with this one, so a difference in
// any field means that it is not found.
constexpr ModuleSpec kZavavModule = {
    .instance = SensorInstance::kVirtual,
    .capability = {.default_mode = false, .in_sensor_hdr = false, .cropped_fov = true, .multiframe_hdr = true}};

bool IsBehindAFold(const CameraId& camera) {
  const CameraFov fov = GetCameraFov(camera);
  return fov == CameraFov::kFrontInner || fov == CameraFov::kFrontOuter;
}

// Turns without a change of power have no mode and are not counted, even if their camera streams.
uint8_t CountChangesTo(PowerMode mode, const RequestPlan& plan) {
  return std::ranges::count(plan.turns, std::optional(mode), &CameraTurn::power_mode);
}

std::string DescribeReasons(uint32_t reasons) {
  constexpr std::pair<FollowerReason, std::string_view> kNames[] = {{kFollowsForTransition, "ST "},
                                                                    {kFollowsForNode, "NodeOverwrite "},
                                                                    {kFollowsAlwaysOn, "AlwaysOn "},
                                                                    {kFollowsForBlending, "DualBlending "}};
  std::string text;
  for (const auto& [reason, name] : kNames) {
    // Reasons are bits and may be combined; each name brings its own space, as in "ST AlwaysOn ".
    if ((reasons & reason) != 0) text += name;
  }
  return text.empty() ? "None" : text;
}

}  // namespace

void CameraTurn::WriteTo(CameraMetadata& settings) const {
  using namespace rezaz_vendor_tags;
  // Whatever the application has put under these tags must not reach the camera.
  for (const uint32_t tag : {kDpmMode, kVirtualTransition, kDpmMixedMode}) settings.Erase(tag);
  if (power_mode) UpdateMetadataOrDie(kDpmMode, static_cast<int32_t>(*power_mode), &settings);
  if (is_virtual_transition) UpdateMetadataOrDie(kVirtualTransition, uint8_t{*is_virtual_transition}, &settings);
  // Zero is left out. It means that no change was counted and that the session's index is 0; the
  // tag has been erased above.
  if (mixed_mode != 0) UpdateMetadataOrDie(kDpmMixedMode, mixed_mode, &settings);
  // The three tags from here on are written every time, which replaces any older value without an
  // erase.
  UpdateMetadataOrDie(kDpmUpdateRef, update_ref, &settings);
  UpdateMetadataOrDie(kDpmPreviousUpdateRef, previous_update_ref, &settings);
  UpdateMetadataOrDie(kMulticamState, state.bytes(), &settings);
}

CameraScheduler::CameraScheduler(const LogicalCamera& logical, const std::set<CameraId>& fov_transition_participants,
                                 uint32_t session_index)
    : logical_(logical),
      session_index_(session_index),
      enable_framesync_(kFrameSync.Get() && !IsBehindAFold(logical.default_camera())),
      enable_st_lpm_(kLowPowerFollowers.Get()) {
  for (const CameraId& camera : fov_transition_participants) participant_fov_mask_ |= FovBit(GetCameraFov(camera));
  if (!kForceZavav.Get()) return;
  // Runs only when the property forces that camera; a device without it keeps the participants it
  // was given.
  const auto zavav = std::ranges::find(logical.physical_cameras, kZavavModule, &CameraId::GetModuleSpec);
  if (zavav == logical.physical_cameras.end()) {
    LOG(WARNING) << "Failed to get zavav camera for forced participant override: the device has none";
    return;
  }
  forced_participant_ = NumberOf(*zavav);
  participant_fov_mask_ |= FovBit(GetCameraFov(*zavav));
}

// The order of the steps matters: the shared state needs the sorted turns and the old lead, and
// the turns need the frame references from before this request.
RequestPlan CameraScheduler::Plan(const MulticamConsolidatedResult& decision, int64_t index) {
  RequestPlan plan;
  for (const CameraId& camera : logical_.physical_cameras) {
    if (std::optional<CameraTurn> turn = Advance(camera, decision, index)) plan.turns.push_back(*std::move(turn));
  }
  // False sorts before true: the lead comes first, then cameras going to standby, then streaming
  // followers. With lead 2, streaming 3 and departing 4 the order is 2, 4, 3. Equal ones keep the
  // order of the physical cameras.
  std::ranges::stable_sort(plan.turns, {}, [&](const CameraTurn& turn) {
    return std::pair(NumberOf(turn.camera) != decision.lead_camera_id, turn.streams());
  });
  // A decision must name a lead that gets a turn in this very request: one that is missing from
  // the active cameras, or rests in this frame, ends the process here.
  CHECK(!plan.turns.empty() && NumberOf(plan.lead().camera) == decision.lead_camera_id);
  // Before the first request there is no previous lead, which also counts as a new one;
  // `is_lead_camera_switch` tells the two apart.
  plan.has_new_lead = previous_lead_ != plan.lead().camera;

  MulticamState shared = MakeSharedState(plan, decision, index);
  FindVirtualTransitions(plan, shared);
  for (CameraTurn& turn : plan.turns) CompleteTurn(turn, plan, shared, decision.framework_request_id);
  // A separate loop, because twins share one sensor's record: updating it while turns are still
  // being completed would show the second twin the references of the first.
  for (const CameraTurn& turn : plan.turns) {
    if (turn.power_mode != PowerMode::kNormal) continue;
    Camera& sensor = SensorOf(turn.camera);
    // With 40 as the last reference and 12 before it, waking at frame 90 leaves 90 and 40.
    sensor.previous_normal_frame_number = std::exchange(sensor.last_normal_frame_number, turn.update_ref);
  }
  if (plan.has_new_lead) {
    // Must not move up, since MakeSharedState() has read the former lead from here.
    previous_lead_ = plan.lead().camera;
    LOG(INFO) << absl::StrFormat(
        "******************** new lead: camera: %u(%s), frame number: %u, zoom ratio: %.2f *******************",
        decision.lead_camera_id, CameraIdToString(*previous_lead_), decision.framework_request_id, decision.zoom_ratio);
  }
  LogChanges(plan, decision);
  return plan;
}

// Who takes part from now on, and why.
void CameraScheduler::LogChanges(const RequestPlan& plan, const MulticamConsolidatedResult& decision) {
  bool changed = false;
  for (const CameraTurn& turn : plan.turns) {
    const uint32_t reasons = turn.activity.follower_reasons;
    // The exchange stands on the left of the `||` so that the reasons are stored for each turn,
    // also when the power mode alone would decide.
    changed |= std::exchange(cameras_[turn.camera].logged_reasons, reasons) != reasons || turn.power_mode.has_value();
  }
  if (!changed) return;
  LOG(INFO) << absl::StrFormat("====== Multicam status update ====== Frame number: %u, Lead cam: %u, Zoom ratio: %.2f",
                               decision.framework_request_id, decision.lead_camera_id, decision.zoom_ratio);
  for (const CameraTurn& turn : plan.turns) {
    LOG(INFO) << "cam: " << NumberOf(turn.camera)
              << ", dpm_mode: " << PowerModeToString(turn.streams() ? PowerMode::kNormal : PowerMode::kStandby)
              << ", activation_flags: " << DescribeReasons(turn.activity.follower_reasons);
  }
}

// Empty for a camera that gets no request.
std::optional<CameraTurn> CameraScheduler::Advance(const CameraId& id, const MulticamConsolidatedResult& decision,
                                                   int64_t index) {
  Camera& camera = cameras_[id];
  // A resting camera counts as on, so it is not powered up again after each pause.
  const bool was_on = camera.condition != Condition::kOff;
  const auto active = decision.active_cameras.find(NumberOf(id));
  CameraTurn turn = {.camera = id};
  if (active == decision.active_cameras.end()) {
    // A camera that leaves gets one last turn, with standby; after that it is off and ends here.
    if (!was_on) return std::nullopt;
    camera.condition = Condition::kOff;
    // Back to 1, so that a camera returning with another factor restarts its count and streams in
    // its first frame.
    camera.fps_decimation_factor = 1;
    turn.power_mode = PowerMode::kStandby;
  } else {
    turn.activity = active->second;
    if (const uint32_t factor = turn.activity.fps_decimation_factor; factor != camera.fps_decimation_factor) {
      LOG(INFO) << "Camera " << NumberOf(id) << " fps decimation factor changed from " << camera.fps_decimation_factor
                << " to " << factor;
      camera.fps_decimation_factor = factor;
      // The count starts anew at the change: factor 3 from index 10 on streams at 10, 13 and 16
      // and rests in between.
      camera.start_request_index = index;
    }
    const bool rests = (index - camera.start_request_index) % camera.fps_decimation_factor != 0;
    camera.condition = rests ? Condition::kResting : Condition::kStreaming;
    if (rests) return std::nullopt;
    // Only on the way from off; a camera that was streaming or resting keeps its power mode unset.
    if (!was_on) turn.power_mode = PowerMode::kNormal;
  }
  if (turn.power_mode) {
    LOG(INFO) << absl::StrFormat(
        "********************dpm: put camera: %u on %s, frame number: %u, zoom ratio: %.2f ********************",
        NumberOf(id), turn.streams() ? "NORMAL" : "STANDBY", decision.framework_request_id, decision.zoom_ratio);
  }
  return turn;
}

// A virtual camera is run by the sensor of its real sibling, so both use that one's record for
// frame references. Any other camera, or a virtual one without such a sibling, has its own.
CameraScheduler::Camera& CameraScheduler::SensorOf(const CameraId& id) {
  for (const CameraId& real : logical_.physical_cameras) {
    if (IsVirtual(id) && !IsVirtual(real) && AreSiblings(id, real)) return cameras_[real];
  }
  return cameras_[id];
}

MulticamState CameraScheduler::MakeSharedState(const RequestPlan& plan, const MulticamConsolidatedResult& decision,
                                               int64_t index) const {
  // The previous lead's number is 0 when there is none, so readers have to look at
  // `has_previous_lead_camera` first.
  MulticamState state = {.lead_camera_fov = static_cast<int32_t>(GetCameraFov(plan.lead().camera)),
                         .lead_camera_id = decision.lead_camera_id,
                         .previous_lead_camera_id = previous_lead_ ? NumberOf(*previous_lead_) : 0,
                         .has_previous_lead_camera = previous_lead_.has_value(),
                         .logical_camera_id = NumberOf(logical_.id),
                         .zoom_ratio = decision.zoom_ratio,
                         .adaptive_stream_flag = decision.adaptive_stream_flag,
                         .enable_st_lpm = enable_st_lpm_,
                         .participant_fov_mask = participant_fov_mask_,
                         .is_lead_camera_switch = previous_lead_ && plan.has_new_lead,
                         .multicam_frame_number = static_cast<uint32_t>(index)};
  for (size_t i = 0; i < plan.turns.size(); ++i) {
    const CameraTurn& turn = plan.turns[i];
    const uint32_t number = NumberOf(turn.camera);
    // Turns beyond the array are left out without a word; the lead, at index 0, comes first.
    if (i < state.requested_camera_ids.size()) state.requested_camera_ids[i] = number;
    state.num_active_cameras += turn.streams();
    // The lead is no follower of itself, and a camera on its way to standby no longer follows.
    if (i == 0 || !turn.streams()) continue;
    // A follower that finds no slot is missing from the list but has already been counted as
    // active above.
    if (state.num_followers == state.followers.size()) {
      LOG_EVERY_N_SEC(WARNING, 5) << "Add follower failed: Exceed max follower(" << state.num_followers << ")";
    } else {
      state.followers[state.num_followers++] = {number, turn.activity.follower_reasons};
    }
  }
  // There is nothing to bring into step with fewer than two streaming cameras.
  state.enable_framesync = enable_framesync_ && state.num_active_cameras >= 2;
  for (const auto& [id, camera] : cameras_) {
    // Resting cameras have no turn and show up only in this mask: numbers 3 and 5 give 8 + 32 =
    // 40. Numbers from 64 on would shift past its width.
    if (camera.condition == Condition::kResting && NumberOf(id) < 64) state.decimated_cameras |= 1ull << NumberOf(id);
  }
  return state;
}

// Where a camera and its twin change together, their sensor goes on running.
void CameraScheduler::FindVirtualTransitions(RequestPlan& plan, MulticamState& shared) const {
  size_t count = 0;
  for (CameraTurn& turn : plan.turns) {
    const auto is_sibling = [&](const CameraId& other) { return AreSiblings(other, turn.camera); };
    // Without a change of power, or without a sibling in this logical camera, the flag stays unset
    // and no tag is written; false is for a camera that changes while its sibling does not.
    if (!turn.power_mode || std::ranges::none_of(logical_.physical_cameras, is_sibling)) continue;
    const auto partner = std::ranges::find_if(
        plan.turns, [&](const CameraTurn& other) { return other.power_mode && is_sibling(other.camera); });
    turn.is_virtual_transition = partner != plan.turns.end();
    // Only the streaming side records the pair, sibling first: when 2 hands over to 7, the entry
    // is {2, 7} and appears once. A full list still leaves the flag set.
    if (partner == plan.turns.end() || !turn.streams() || count == shared.virtual_transitions.size()) continue;
    shared.virtual_transitions[count++] = {static_cast<int32_t>(NumberOf(partner->camera)),
                                           static_cast<int32_t>(NumberOf(turn.camera))};
  }
}

void CameraScheduler::CompleteTurn(CameraTurn& turn, const RequestPlan& plan, const MulticamState& shared,
                                   uint32_t frame_number) {
  const bool wakes = turn.power_mode == PowerMode::kNormal;
  const uint8_t waking = CountChangesTo(PowerMode::kNormal, plan);
  const Camera& sensor = SensorOf(turn.camera);
  // A waking camera refers to this frame and, as its previous one, to the last time its sensor
  // woke. Others repeat the stored pair, so the references stay the same until the next power-up.
  turn.update_ref = wakes ? static_cast<int32_t>(frame_number) : sensor.last_normal_frame_number;
  turn.previous_update_ref = wakes ? sensor.last_normal_frame_number : sensor.previous_normal_frame_number;
  // Three bits for cameras going to standby, three for those waking, and the session above them:
  // 1, 2 and session 1 give 1 + 16 + 64 = 81. The masks keep a larger count out of its neighbour's
  // bits.
  turn.mixed_mode = (CountChangesTo(PowerMode::kStandby, plan) & 7) | (waking & 7) << 3 | session_index_ << 6;

  // A copy, so what follows concerns this camera alone and the shared state stays as it is for the
  // next turn.
  MulticamState& state = turn.state = shared;
  state.current_camera_fov = static_cast<int32_t>(GetCameraFov(turn.camera));
  state.current_camera_id = NumberOf(turn.camera);
  state.is_current_camera_active = turn.streams();
  // Cameras that wake with the very first request, index 0, are starting up and not switching.
  state.is_switching = wakes && shared.multicam_frame_number != 0;
  state.is_other_camera_switching = waking != 0 && !wakes;
  // The default camera's model needs an entry for each camera that gets a turn, since at() does
  // not tolerate a missing one.
  state.default_to_current = logical_.ModelOf(logical_.default_camera()).camera_fov_mapping_to_others.at(turn.camera);
  state.fps_decimation_factor = turn.activity.fps_decimation_factor;
  for (MulticamState::Follower& follower : state.followers) {
    // Clears the reasons in the lead's copy only; the followers' copies keep them. The forced
    // participant comes afterwards, so its transition reason is present in the lead's copy too.
    if (state.current_camera_id == state.lead_camera_id) follower.reasons = 0;
    if (follower.camera_id == forced_participant_) follower.reasons |= kFollowsForTransition;
  }
}

}  // namespace rezaz
