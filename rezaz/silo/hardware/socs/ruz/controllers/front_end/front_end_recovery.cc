/*
 * Brings the front end back after a hang or a miscount, on a thread of its own. The state goes
 * from idle to resetting, resuming and back to idle, and a start is accepted only from idle. A run
 * pauses the sensors, flushes the active cameras, resets and reconfigures the four blocks and
 * resumes the sensors, while the arbiter is held between BeginRecovery and EndRecovery.
 * CheckWindow turns away the windows that the reset has made stale.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/front_end_recovery.h"

#include <pthread.h>

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/camera_hardware.h"

namespace rezaz {
namespace {

constexpr int kMaxRecoveriesInARow = 20;
constexpr int64_t kFramesOfAGoodRecovery = 10;
constexpr Duration kMulticamStartDelay = Milliseconds(100);

// The cast is unchecked, so the arbiter that a recovery works with may hold no other kind of unit.
CameraHardware& AsHardware(FrontEndUnit* unit) { return static_cast<CameraHardware&>(*unit); }

}  // namespace

FrontEndRecovery::FrontEndRecovery(const FrontEndDrivers& drivers, FrontEndArbiter& arbiter,
                                   SensorNotificationFunc notify_sensors, bool enabled)
    : drivers_(drivers), arbiter_(arbiter), notify_sensors_(std::move(notify_sensors)), enabled_(enabled) {}

FrontEndRecovery::~FrontEndRecovery() {
  MutexLock lock(mutex_);
  // A run uses the drivers and the arbiter, so both must outlive this join. The run itself must
  // never take the mutex, or the join would not return.
  if (recovery_thread_.joinable()) recovery_thread_.join();
}

void FrontEndRecovery::OnFrontEndHang() {
  if (enabled_) Start();
}

void FrontEndRecovery::OnMiscount() {
  if (Start()) LOG(WARNING) << "[Hang Recovery] A lost interrupt has put the sensor out of step with the front end";
}

bool FrontEndRecovery::Start() {
  // The exchange lets one of several simultaneous reports through. It overwrites its first
  // argument when it fails, hence the local copy.
  if (State idle = State::kIdle; !recovery_state_.compare_exchange_strong(idle, State::kResetting)) {
    LOG(INFO) << "[Hang Recovery] bypass because front-end is doing recovering";
    return false;
  }
  drivers_.ipp->SetFrontEndHang(true);
  LOG(INFO) << "[Hang Recovery] Front end driver hang detected";
  // A run after good streaming leaves the count at 1, since the reset comes before the increment,
  // and each run after poor streaming adds 1. A start at 20 still goes ahead; one at 21 ends the
  // process.
  if (recovery_count_ > kMaxRecoveriesInARow) {
    LOG(FATAL) << "[Hang Recovery] : Exceed max allowed recovery count: " << kMaxRecoveriesInARow;
  }
  MutexLock lock(mutex_);
  // Assigning to a std::thread that is still joinable would end the process, so even a finished
  // run has to be joined.
  if (recovery_thread_.joinable()) recovery_thread_.join();  // it has done its last step
  recovery_thread_ = std::thread([this] { Run(); });
  return true;
}

Status FrontEndRecovery::CheckWindow(const SensorTarget& target) const {
  // During the reset every window is refused. Afterwards a window with a target frame is still
  // refused if its settings are older than the pause, as that frame belongs to the stream before
  // it.
  if (recovery_state_ == State::kResetting || (target.frame_count > 0 && target.settings_time_ns < pause_time_ns_)) {
    return AbortedError("[Hang Recovery]: Front end still recovering, drop this frame.");
  }
  return OkStatus();
}

bool FrontEndRecovery::IsWaitingForWarmUp() const {
  return pause_time_ns_ != 0 && (drivers_.csi->HasRecoveryBlocker() || drivers_.ipp->HasRecoveryBlocker());
}

void FrontEndRecovery::ResetCounts() {
  recovery_count_ = 0;
  total_recovery_count_ = 0;
}

void FrontEndRecovery::Run() {
  pthread_setname_np(pthread_self(), "FrontEndRecover");  // 15 letters at most
  LOG(INFO) << "[Hang Recovery] Front end recovery thread start.";
  LetStartingCamerasStart();

  absl::flat_hash_map<CameraId, std::shared_ptr<Fence>> resume_fences;
  arbiter_.BeginRecovery([&](std::span<FrontEndUnit* const> active) {
    LOG(INFO) << "[Hang Recovery] Front end recovery process start ";
    if (notify_sensors_) notify_sensors_(/*resume_streaming=*/false, /*full_recovery=*/true, nullptr, &resume_fences);
    // Taken after the sensors were told to pause, so that settings made up to then count as old.
    pause_time_ns_ = GetCurrentBootTimeNanos();
    // The state still moves on and the sensors are resumed below, as they have been paused
    // already.
    if (active.empty()) {
      LOG(INFO) << "[Hang Recovery] No front-end context is active, no need to do recovery";
    } else {
      if (FlushCameras(active)) {
        LOG(INFO) << "[Hang Recovery] Reset recovered count";
        recovery_count_ = 0;
      }
      ResetBlocks(active);
      ++recovery_count_;
      ++total_recovery_count_;
    }
    // Windows with new settings have to pass before the sensors resume, but the state is not idle
    // yet, so a new hang cannot start a second run.
    recovery_state_ = State::kResuming;
  });

  if (notify_sensors_)
    notify_sensors_(/*resume_streaming=*/true, /*full_recovery=*/true, recovery_barrier_, &resume_fences);
  LOG(INFO) << "[Hang Recovery] Front end recovery done. total recovery count: " << total_recovery_count_
            << " recovery count since last successful recover event: " << recovery_count_;
  drivers_.ipp->SetFrontEndHang(false);
  arbiter_.EndRecovery();
  // Has to be last. A start accepted earlier could have its hang flag cleared by this run, or meet
  // an arbiter that is still in the old recovery.
  recovery_state_ = State::kIdle;
  LOG(INFO) << "[Hang Recovery] Front end recovery process done";
}

// A sensor that is just starting beside another cannot be paused yet.
void FrontEndRecovery::LetStartingCamerasStart() {
  bool starting = false;
  arbiter_.VisitActiveUnits([&](std::span<FrontEndUnit* const> active) {
    // Counts of 40 and 0 frames lead to the delay, a lone camera with 0 does not. The callback
    // only notes the result, and the sleep follows outside it.
    starting = active.size() > 1 &&
               std::ranges::any_of(active, [](FrontEndUnit* unit) { return AsHardware(unit).GetSofCount() == 0; });
  });
  if (!starting) return;
  LOG(INFO) << "[Hang Recovery]: Delay(" << kMulticamStartDelay
            << ") the recovery process for multicam start streaming.";
  SleepFor(kMulticamStartDelay);
}

// Whether all of them had been streaming for a while.
bool FrontEndRecovery::FlushCameras(std::span<FrontEndUnit* const> active) {
  bool all_streamed = true;
  for (FrontEndUnit* unit : active) {
    CameraHardware& hardware = AsHardware(unit);
    const auto is_waiting = [&](const auto& barrier) {
      return barrier != nullptr && barrier->IsWaiting(hardware.camera());
    };
    LOG(INFO) << "[Hang Recovery] Active camera : " << unit->source_id()
              << ", is waiting on: sensor_start_barrier_: " << is_waiting(drivers_.sensor_start_barrier)
              << ", sensor_stop_barrier_:" << is_waiting(drivers_.sensor_stop_barrier);
    const int64_t frames = hardware.GetSofCount();
    // The use is a temporary that ends with this statement; one that lasted longer would make the
    // later wait for unused hardware wait for this very thread.
    CHECK_EQ(hardware.FlushReceiverAndPreprocessor(CameraHardware::Use(hardware), /*long_exposure=*/false), OkStatus());
    // Ten frames are enough and nine are not. One camera below that makes the result false, but
    // the others are flushed all the same.
    if (frames >= kFramesOfAGoodRecovery) continue;
    LOG(INFO) << "[Hang Recovery] Active camera : " << unit->source_id()
              << " seems not recovery correctly. Sof count: " << frames;
    all_streamed = false;
  }
  return all_streamed;
}

void FrontEndRecovery::ResetBlocks(std::span<FrontEndUnit* const> active) {
  CHECK_EQ(drivers_.csi->Reset(), OkStatus()) << "CSI reset failed.";
  CHECK_EQ(drivers_.pdp->Reset(), OkStatus()) << "PDP reset failed.";
  CHECK_EQ(drivers_.ipp->ResetHw(), OkStatus()) << "IPP reset failed.";
  CHECK_EQ(drivers_.z3aa->ResetHw(), OkStatus()) << "Z3AA reset failed.";
  // A window that passed its check before the hang must not reach a block that counts anew. The resets have woken it.
  for (FrontEndUnit* unit : active) AsHardware(unit).WaitUntilUnused();
  // The blocks come back in the reverse order of their reset, so the receiver, where the frames
  // enter, is configured only when those behind it are ready. A failure ends the process.
  CHECK_EQ(drivers_.z3aa->ReconfigHw(), OkStatus()) << "Z3AA reconfig failed.";
  CHECK_EQ(drivers_.ipp->ReconfigHw(recovery_barrier_), OkStatus()) << "IPP reconfig failed.";
  CHECK_EQ(drivers_.pdp->Reconfig(), OkStatus()) << "PDP reconfig failed.";
  CHECK_EQ(drivers_.csi->Reconfig(recovery_barrier_), OkStatus()) << "CSI reconfig failed.";
  LOG(INFO) << "[Hang Recovery] Front end successfully reconfig hw, ready to process frame.";
}

}  // namespace rezaz
