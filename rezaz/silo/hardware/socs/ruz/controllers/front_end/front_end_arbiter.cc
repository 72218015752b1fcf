#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/front_end_arbiter.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

constexpr size_t kMaxFramesPerSession = 64;

int GetDeactivations(const PowerModeUpdateInfo& info) { return info.mixed_mode & 7; }
int GetActivations(const PowerModeUpdateInfo& info) { return (info.mixed_mode >> 3) & 7; }
uint32_t GetSession(const PowerModeUpdateInfo& info) { return (info.mixed_mode >> 6) & 3; }

const char* Describe(PowerMode mode) { return mode == PowerMode::kNormal ? "normal mode" : "low power mode"; }

}  // namespace

bool FrontEndArbiter::Camera::AreAllRolesInStandby() const {
  return std::ranges::all_of(role_modes,
                             [](auto role) { return role.value_or(PowerMode::kStandby) == PowerMode::kStandby; });
}

void FrontEndArbiter::Camera::SetAllRoles(PowerMode new_mode) {
  for (std::optional<PowerMode>& role : role_modes) {
    if (role.has_value()) role = new_mode;
  }
  mode = new_mode;
}

FrontEndArbiter::Camera* FrontEndArbiter::Find(const FrontEndUnit& unit) {
  const auto camera = std::ranges::find(cameras_, &unit, &Camera::unit);
  return camera != cameras_.end() ? &*camera : nullptr;
}

// The one that holds hardware, if there are several.
FrontEndArbiter::Camera* FrontEndArbiter::FindSibling(const Camera& camera) {
  Camera* sibling = nullptr;
  for (Camera& other : cameras_) {
    if (&other == &camera || camera.unit->csi_link() == -1 || other.unit->csi_link() != camera.unit->csi_link())
      continue;
    if (sibling == nullptr || other.mode != PowerMode::kStandby) sibling = &other;
  }
  return sibling;
}

int FrontEndArbiter::CountAvailableSlots() const {
  return slots_ - static_cast<int>(std::ranges::count(cameras_, true, &Camera::active));
}

int FrontEndArbiter::GetAvailableSlots() const {
  MutexLock lock(mutex_);
  return CountAvailableSlots();
}

bool FrontEndArbiter::HasRoomFor(const Camera& camera) const {
  const int32_t channel = camera.unit->pdp_channel();
  return CountAvailableSlots() > 0 && std::ranges::none_of(cameras_, [&](const Camera& other) {
           return other.active && channel != -1 && other.unit->pdp_channel() == channel;
         });
}

Status FrontEndArbiter::AddRole(FrontEndUnit& unit, FrontEndRole role, PowerMode initial_mode,
                                absl::FunctionRef<void()> describe) {
  MutexLock lock(mutex_);
  Camera* const known = Find(unit);
  Camera& camera = known != nullptr ? *known : cameras_.emplace_back(&unit);
  describe();
  const PowerMode mode = camera.active ? camera.mode : initial_mode;
  if (mode == PowerMode::kStandby) {
    LOG(INFO) << "dpm: skipping acquire for camera " << unit.source_id();
    if (role == FrontEndRole::kCameraInterface) RETURN_IF_ERROR(unit.BlockSensorStart());
  } else {
    camera.mode = mode;  // also after a failure: it may hold some contexts
    RETURN_IF_ERROR(unit.AcquireDriverContexts());
  }
  camera.role_modes[EnumToValue(role)] = mode;
  if (role == FrontEndRole::kCameraInterface) {
    const Camera* const sibling = FindSibling(camera);
    LOG(INFO) << "dpm: storing context for csi link " << unit.csi_link() << " camera " << unit.source_id()
              << " sibling: " << (sibling != nullptr ? std::to_string(sibling->unit->source_id()) : "null");
  }
  return OkStatus();
}

Status FrontEndArbiter::UpdatePowerMode(FrontEndUnit& unit, FrontEndRole role, PowerMode mode, int64_t frame_number,
                                        const PowerModeUpdateInfo& info, bool incomplete) {
  if (mode < PowerMode::kNormal || mode > PowerMode::kStandby) {
    return InvalidArgumentErrorBuilder() << "Unsupported power mode " << EnumToValue(mode);
  }
  MutexLock lock(mutex_);
  Camera* const camera = Find(unit);
  if (camera == nullptr || !camera->role_modes[EnumToValue(role)].has_value()) {
    return NotFoundError("dpm mode for processing_context not found");
  }
  if (mode == PowerMode::kStandby) return RequestStandby(*camera, role, frame_number, info, incomplete);

  WaitForOtherRoles(*camera, role);
  if (camera->unfinished_standby.has_value())
    RETURN_IF_ERROR(WaitForRecovery(*camera, /*for_standby=*/true, frame_number));
  if (!camera->active || camera->unfinished_standby.has_value()) FinishStandbys(frame_number);
  if (camera->unfinished_standby.has_value()) return DeadlineExceededError("The sensor has not stopped yet");
  // After an activation that failed, the sensor was let go. This one's drivers do not hold it back yet.
  if (!camera->active && camera->refused_frame.has_value() && *camera->refused_frame < frame_number) {
    if (const Status blocked = unit.BlockSensorStart(); !blocked.ok()) LOG(INFO) << blocked;
  }
  Status status =
      camera->active || camera->refused_frame >= frame_number ? OkStatus() : WaitForTurn(*camera, frame_number, info);
  if (camera->refused_frame >= frame_number) return AbortedError("The front end was not activated for this frame");
  if (!camera->active) {  // or another role has been faster
    if (status.ok()) status = Activate(*camera, mode, frame_number, info, incomplete);
    if (!status.ok()) camera->refused_frame = frame_number;
    unit.UnblockSensorStart(status.ok() ? OkStatus() : AbortedError(status.message()));
    return status;
  }
  // The drivers keep the mode in which they were activated.
  camera->role_modes[EnumToValue(role)] = mode;
  LOG(VERBOSE) << "dpm: node type " << EnumToValue(role) << " frontend context " << unit.source_id()
               << " was already activated!";
  if (!incomplete) return OkStatus();
  LOG(INFO) << "dpm: frontend context " << unit.source_id() << " frame " << frame_number
            << " update incomplete request for node type: " << EnumToValue(role);
  return unit.UpdateDriverPowerModes(camera->mode, frame_number, /*incomplete=*/true);
}

Status FrontEndArbiter::Activate(Camera& camera, PowerMode mode, int64_t frame_number, const PowerModeUpdateInfo& info,
                                 bool incomplete) {
  FrontEndUnit& unit = *camera.unit;
  LOG(INFO) << "dpm: frontend context " << unit.source_id() << " updating power mode to " << Describe(mode);
  if (Camera* const sibling = FindSibling(camera); sibling != nullptr && !sibling->active)
    unit.TakeKeptContextsOf(*sibling->unit);
  Status status = unit.AcquireDriverContexts();
  if (status.ok()) status = unit.UpdateDriverPowerModes(mode, frame_number, incomplete);
  if (!status.ok()) {
    if (const Status released = unit.ReleaseDriverContexts(/*all=*/true); !released.ok()) LOG(ERROR) << released;
    camera.SetAllRoles(PowerMode::kStandby);
    return status;
  }
  camera.SetAllRoles(mode);
  camera.active = true;
  camera.zombie_deactivation_pending = true;
  LOG(INFO) << "dpm: frontend context " << unit.source_id() << " power mode changed to " << Describe(mode);
  CountTransition(camera, info, &FrameActivationData::num_activations);
  return OkStatus();
}

Status FrontEndArbiter::RequestStandby(Camera& camera, FrontEndRole role, int64_t frame_number,
                                       const PowerModeUpdateInfo& info, bool incomplete) {
  FrontEndUnit& unit = *camera.unit;
  if (camera.mode == PowerMode::kStandby) {
    LOG(VERBOSE) << "dpm: node type " << EnumToValue(role) << " frontend context " << unit.source_id()
                 << " was already in deactivate mode";
    if (std::exchange(camera.zombie_deactivation_pending, false) && GetDeactivations(info) > 0) {
      LOG(INFO) << "need to clear this zombie deactivation  frame: " << info.framework_request_id << " camera "
                << unit.source_id();
      CountTransition(camera, info, &FrameActivationData::num_deactivations);
    }
    return OkStatus();
  }
  camera.role_modes[EnumToValue(role)] = PowerMode::kStandby;
  // Until the last role rests, the others still program frames. The sensor must not stop before it has sent them.
  if (const Status recovered = WaitForRecovery(camera, /*for_standby=*/camera.AreAllRolesInStandby(), frame_number);
      !recovered.ok()) {
    if (camera.AreAllRolesInStandby() && camera.mode != PowerMode::kStandby) camera.unfinished_standby = info;
    return recovered;
  }
  RecordFrameActivation(camera, info);
  if (!camera.AreAllRolesInStandby() || camera.mode == PowerMode::kStandby) return OkStatus();
  LOG(INFO) << "dpm: frontend context " << unit.source_id()
            << " updating power mode to standby mode node_type: " << EnumToValue(role);
  return EnterStandby(camera, frame_number, info, incomplete);
}

Status FrontEndArbiter::EnterStandby(Camera& camera, int64_t frame_number, PowerModeUpdateInfo info, bool incomplete) {
  FrontEndUnit& unit = *camera.unit;
  camera.unfinished_standby = info;
  const Status updated = unit.UpdateDriverPowerModes(PowerMode::kStandby, frame_number, incomplete);
  RETURN_IF_ERROR(unit.WaitForSensorStop());
  const Status released = ReleaseHardware(camera);
  LOG(INFO) << "dpm: frontend context (all sub-drivers) " << unit.source_id() << " power mode changed to standy mode";
  CountTransition(camera, info, &FrameActivationData::num_deactivations);
  return updated.ok() ? released : updated;
}

// Completes standbys that had to wait for the sensor. A camera that is off gets no request with which to try again. It
// could never wake, as its drivers rest already, and other cameras wait for the hardware that it holds.
void FrontEndArbiter::FinishStandbys(int64_t frame_number) {
  for (Camera& camera : cameras_) {
    if (!camera.unfinished_standby.has_value() || recovering_) continue;
    const Status status = EnterStandby(camera, frame_number, *camera.unfinished_standby, /*incomplete=*/false);
    if (!status.ok()) LOG(ERROR) << "dpm: context " << camera.unit->source_id() << " is late for standby: " << status;
  }
}

Status FrontEndArbiter::ReleaseHardware(Camera& camera) {
  // First, since the contexts hold the sensor back only until they are gone.
  const Status blocked = camera.unit->BlockSensorStart();
  const Status released = camera.unit->ReleaseDriverContexts(/*all=*/false);
  camera.SetAllRoles(PowerMode::kStandby);
  camera.active = false;
  camera.unfinished_standby.reset();
  changed_.SignalAll();
  return released.ok() ? blocked : released;
}

void FrontEndArbiter::Remove(FrontEndUnit& unit) {
  MutexLock lock(mutex_);
  Camera* const camera = Find(unit);
  if (camera == nullptr) return;
  const auto log = [](const char* what, const Status& status) {
    if (!status.ok()) LOG(ERROR) << what << status;
  };
  log("Error when waiting recovery fence signal: ", WaitForRecovery(*camera, /*for_standby=*/true, -1));
  if (camera->mode != PowerMode::kStandby) {
    log("FrontEnd failed to updated standby mode: ",
        unit.UpdateDriverPowerModes(PowerMode::kStandby, 0, /*incomplete=*/false));
    log("Error when cleaning up context: ", unit.WaitForSensorStop());
  }
  log("Error when cleaning up context: ", unit.ReleaseDriverContexts(/*all=*/true));
  unit.UnblockSensorStart(OkStatus());

  for (auto session = sessions_.begin(); session != sessions_.end();) {
    session->second.cameras.erase(camera);
    if (!session->second.cameras.empty()) {
      ++session;
      continue;
    }
    LOG(INFO) << "ResetActivations: session is now empty. clean activations: context " << unit.source_id();
    session = sessions_.erase(session);
  }
  cameras_.remove_if([&](const Camera& entry) { return &entry == camera; });
  changed_.SignalAll();
}

auto FrontEndArbiter::RecordFrameActivation(const Camera& camera, const PowerModeUpdateInfo& info)
    -> FrameActivationData* {
  if (GetActivations(info) == 0 && GetDeactivations(info) == 0) return nullptr;
  Session& session = sessions_[GetSession(info)];
  session.cameras.insert(&camera);
  if (!session.frames.contains(info.framework_request_id) && session.frames.size() == kMaxFramesPerSession) {
    session.frames.erase(session.frames.begin());
  }
  return &session.frames.try_emplace(info.framework_request_id, GetActivations(info), GetDeactivations(info))
              .first->second;
}

// The counts come with the request, so they may be wrong.
void FrontEndArbiter::CountTransition(const Camera& camera, const PowerModeUpdateInfo& info,
                                      int FrameActivationData::* counter) {
  changed_.SignalAll();
  FrameActivationData* const frame = RecordFrameActivation(camera, info);
  if (frame == nullptr) return;
  if (frame->*counter > 0) {
    --(frame->*counter);
    return;
  }
  LOG(WARNING) << (counter == &FrameActivationData::num_activations
                       ? "This context activation seems to be a re-activation. "
                       : "This context deactivation was not announced. ")
               << " source " << camera.unit->source_id() << " num_activations: " << frame->num_activations
               << " num_deactivations " << frame->num_deactivations;
}

// The recovery in turn waits for the next frames of the active cameras, unless their drivers hear that none will come.
Status FrontEndArbiter::WaitForRecovery(Camera& camera, bool for_standby, int64_t frame_number) {
  if (!recovering_) return OkStatus();
  const uint32_t id = camera.unit->source_id();
  LOG(INFO) << "[Hang Recovery] Update power is waiting on recovery done, CamId: " << id
            << " , frame: " << frame_number;
  if (for_standby && camera.mode != PowerMode::kStandby) {
    LOG(INFO) << "[Hang Recovery] Update power mode standby to driver. CamId: " << id << " , frame: " << frame_number;
    RETURN_IF_ERROR(camera.unit->UpdateDriverPowerModes(PowerMode::kStandby, frame_number, /*incomplete=*/false));
  }
  const bool recovered = changed_.WaitFor(mutex_, patience_, [this] {
    mutex_.AssertHeld();
    return !recovering_;
  });
  return recovered ? OkStatus() : DeadlineExceededError(" timeout wait for front-end recovery ready");
}

// A role that has gone to standby may be ahead of the others by a whole rest of the camera. If it woke now, they would
// never all be in standby, and a sibling would wait for that in vain.
void FrontEndArbiter::WaitForOtherRoles(const Camera& camera, FrontEndRole role) {
  const auto is_done = [&] {
    mutex_.AssertHeld();
    return !camera.active || camera.role_modes[EnumToValue(role)] != PowerMode::kStandby ||
           camera.AreAllRolesInStandby();  // which has failed
  };
  if (changed_.WaitFor(mutex_, patience_, is_done)) return;
  LOG(ERROR) << "dpm: context " << camera.unit->source_id() << " wakes before all of its roles were in standby";
}

Status FrontEndArbiter::WaitForTurn(Camera& camera, int64_t frame_number, const PowerModeUpdateInfo& info) {
  RETURN_IF_ERROR(WaitForRecovery(camera, /*for_standby=*/false, frame_number));
  if (RecordFrameActivation(camera, info) != nullptr) WaitForEarlierRequest(camera, info);
  RETURN_IF_ERROR(WaitForSibling(camera));
  return WaitForSlot(camera);
}

void FrontEndArbiter::WaitForEarlierRequest(const Camera& camera, const PowerModeUpdateInfo& info) {
  const auto is_concluded = [&] {
    mutex_.AssertHeld();
    const auto& frames = sessions_[GetSession(info)].frames;
    const auto own = frames.lower_bound(info.framework_request_id);
    return camera.active || own == frames.begin() || std::prev(own)->second.IsConcluded();
  };
  if (changed_.WaitFor(mutex_, patience_, is_concluded)) return;
  LOG(ERROR) << "dpm: cross-frame transition: context " << camera.unit->source_id()
             << " wait for previous frame's activations timeout! frame " << info.framework_request_id;
}

Status FrontEndArbiter::WaitForSibling(const Camera& camera) {
  const auto is_done = [&] {
    mutex_.AssertHeld();
    const Camera* const sibling = FindSibling(camera);
    return camera.active || sibling == nullptr || !sibling->active;
  };
  if (!is_done()) {
    LOG(INFO) << "dpm: need to wait for sibling context " << FindSibling(camera)->unit->source_id() << " to standby.";
    if (changed_.WaitFor(mutex_, patience_, is_done)) {
      LOG(INFO) << "dpm: sibling context done.";
    } else {
      LOG(ERROR) << "dpm: virtual transition: wait for sibling done time out!";
    }
  }
  Camera* const sibling = FindSibling(camera);
  if (camera.active || sibling == nullptr || sibling->active || sibling->mode == PowerMode::kStandby) return OkStatus();
  LOG(INFO) << "dpm: sibling context " << sibling->unit->source_id()
            << " is in Normal but not active (streaming). release its resources and put it in standby.";
  return ReleaseHardware(*sibling);
}

// First come, first served, among those for which there is room.
Status FrontEndArbiter::WaitForSlot(const Camera& camera) {
  const auto may_go = [&] {
    mutex_.AssertHeld();
    const auto first = std::ranges::find_if(context_wait_queue_, [this](const Camera* waiting) {
      mutex_.AssertHeld();
      return !waiting->active && HasRoomFor(*waiting);
    });
    return camera.active || (first != context_wait_queue_.end() && *first == &camera);
  };
  context_wait_queue_.push_back(&camera);
  if (!may_go()) {
    LOG(INFO) << "dpm: need to wait for context availability camera  " << camera.unit->source_id()
              << " available_contexts_: " << CountAvailableSlots() << " target isp channel "
              << camera.unit->pdp_channel();
  }
  const bool got_turn = changed_.WaitFor(mutex_, patience_, may_go);
  context_wait_queue_.erase(std::ranges::find(context_wait_queue_, &camera));
  changed_.SignalAll();
  if (got_turn) return OkStatus();
  return DeadlineExceededErrorBuilder().Log(android::base::ERROR)
         << "dpm: waiting for available context timeout: context " << camera.unit->source_id()
         << " wait for other context de-activation time out!";
}

void FrontEndArbiter::VisitActiveUnits(Visitor visit) {
  MutexLock lock(mutex_);
  std::vector<FrontEndUnit*> active;
  for (const Camera& camera : cameras_) {
    if (camera.active) active.push_back(camera.unit);
  }
  visit(active);
}

void FrontEndArbiter::BeginRecovery(Visitor reset) {
  VisitActiveUnits([&](std::span<FrontEndUnit* const> active) {
    mutex_.AssertHeld();
    recovering_ = true;
    reset(active);
  });
}

void FrontEndArbiter::EndRecovery() {
  MutexLock lock(mutex_);
  recovering_ = false;
  changed_.SignalAll();
}

}  // namespace rezaz
