// Decides when a camera's front end may take hardware and when it gives it back. There are fewer slots than cameras;
// two cameras may need the same channel; a virtual camera and its sibling use the same link; and the changes that one
// request asks for must be over before those of the next begin. It knows no driver.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <list>
#include <map>
#include <optional>
#include <set>
#include <span>

#include "absl/functional/function_ref.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/power_mode.h"

namespace rezaz {

enum class FrontEndRole { kStatistics = 0, kRawPreprocessor = 1, kCameraInterface = 2 };

// One camera's share of the hardware. All calls come under the arbiter's mutex.
class FrontEndUnit {
 public:
  virtual ~FrontEndUnit() = default;

  virtual uint32_t source_id() const = 0;
  virtual int32_t pdp_channel() const = 0;  // -1: any
  virtual int32_t csi_link() const = 0;     // -1: any

  // For every role that has come and does not hold them yet.
  virtual Status AcquireDriverContexts() = 0;
  virtual Status UpdateDriverPowerModes(PowerMode mode, int64_t frame_number, bool incomplete) = 0;
  virtual Status WaitForSensorStop() = 0;
  // They are gone also when this fails. A unit may keep what is costly to get, unless it is asked for `all`.
  virtual Status ReleaseDriverContexts(bool all) = 0;
  virtual void TakeKeptContextsOf(FrontEndUnit& sibling) = 0;

  // While the unit holds no contexts, which would do that themselves. Aborted: the sensor is not to start.
  virtual Status BlockSensorStart() = 0;
  virtual void UnblockSensorStart(const Status& outcome) = 0;
};

// Thread-safe. Its mutex is the front end's main one: transitions, acquisitions and a recovery's resets run one at a
// time.
class FrontEndArbiter {
 public:
  static constexpr int kSlots = 3;

  // `slots`: how many cameras may stream at once. `patience`: for each wait for another camera or for a recovery.
  explicit FrontEndArbiter(int slots = kSlots, Duration patience = Seconds(3)) : slots_(slots), patience_(patience) {}

  // `describe` tells the unit what the role needs. A role that begins in standby takes no hardware yet.
  Status AddRole(FrontEndUnit& unit, FrontEndRole role, PowerMode initial_mode, absl::FunctionRef<void()> describe);

  // NotFound for a role that was not added. A camera that cannot be activated stays in standby, and one whose sensor
  // does not stop stays active; the same request may then be repeated. Any camera's next activation repeats
  // such a standby, too.
  Status UpdatePowerMode(FrontEndUnit& unit, FrontEndRole role, PowerMode mode, int64_t frame_number,
                         const PowerModeUpdateInfo& info, bool incomplete);

  // Takes back all that the unit holds, whatever fails.
  void Remove(FrontEndUnit& unit);

  // Nothing changes while `visit` runs.
  using Visitor = absl::FunctionRef<void(std::span<FrontEndUnit* const> active)>;
  void VisitActiveUnits(Visitor visit);

  // The same; afterwards transitions wait for the end.
  void BeginRecovery(Visitor reset);
  void EndRecovery();

  int GetAvailableSlots() const;

 private:
  // What the fields say together:
  //
  //                                     mode       active  role_modes     unfinished_standby
  //   resting                           standby    false   all standby    none
  //   holds hardware, but no slot: its  other      false   those added    none
  //   graph did not begin in standby
  //   active                            other      true    some may rest  none
  //   late to rest: the drivers do, but other      true    all standby    set
  //   the sensor has not stopped
  //
  // Frames up to `refused_frame` are refused, also when a later one has woken the camera.
  struct Camera {
    bool AreAllRolesInStandby() const;
    void SetAllRoles(PowerMode mode);

    FrontEndUnit* unit;
    std::array<std::optional<PowerMode>, 3> role_modes = {};  // of those that were added
    PowerMode mode = PowerMode::kStandby;                     // of the drivers; anything else holds hardware
    bool active = false;                                      // and a slot: it streams
    bool zombie_deactivation_pending = true;                  // a standby that changes nothing still counts, once
    std::optional<int64_t> refused_frame = {};  // its activation failed, so the sensor does not start for it
    std::optional<PowerModeUpdateInfo> unfinished_standby = {};  // the drivers rest, but the sensor was late to stop
  };

  // The transitions that one request has announced and that have not happened yet.
  struct FrameActivationData {
    bool IsConcluded() const { return num_activations == 0 && num_deactivations == 0; }

    int num_activations = 0;
    int num_deactivations = 0;
  };

  struct Session {
    std::set<const Camera*> cameras;
    std::map<uint32_t, FrameActivationData> frames;  // the latest, by request
  };

  Camera* Find(const FrontEndUnit& unit) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Camera* FindSibling(const Camera& camera) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  int CountAvailableSlots() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool HasRoomFor(const Camera& camera) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  // Null for a request that announces no transition. Valid until the next wait.
  FrameActivationData* RecordFrameActivation(const Camera& camera, const PowerModeUpdateInfo& info)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void CountTransition(const Camera& camera, const PowerModeUpdateInfo& info, int FrameActivationData::* counter)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  Status Activate(Camera& camera, PowerMode mode, int64_t frame_number, const PowerModeUpdateInfo& info,
                  bool incomplete) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status RequestStandby(Camera& camera, FrontEndRole role, int64_t frame_number, const PowerModeUpdateInfo& info,
                        bool incomplete) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status EnterStandby(Camera& camera, int64_t frame_number, PowerModeUpdateInfo info, bool incomplete)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void FinishStandbys(int64_t frame_number) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status ReleaseHardware(Camera& camera) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  // These let go of the mutex while they wait.
  Status WaitForRecovery(Camera& camera, bool for_standby, int64_t frame_number) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WaitForOtherRoles(const Camera& camera, FrontEndRole role) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status WaitForTurn(Camera& camera, int64_t frame_number, const PowerModeUpdateInfo& info)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WaitForEarlierRequest(const Camera& camera, const PowerModeUpdateInfo& info)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status WaitForSibling(const Camera& camera) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status WaitForSlot(const Camera& camera) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const int slots_;
  const Duration patience_;

  mutable Mutex mutex_;
  CondVar changed_;  // a transition, a removal, or the end of a recovery
  std::list<Camera> cameras_ ABSL_GUARDED_BY(mutex_);
  std::map<uint32_t, Session> sessions_ ABSL_GUARDED_BY(mutex_);
  std::deque<const Camera*> context_wait_queue_ ABSL_GUARDED_BY(mutex_);  // once for each role that waits
  bool recovering_ ABSL_GUARDED_BY(mutex_) = false;
};

}  // namespace rezaz
