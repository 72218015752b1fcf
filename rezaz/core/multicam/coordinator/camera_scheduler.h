// Follows the cameras from request to request: who streams, who rests for a lower frame rate, who wakes and who goes to
// standby, and tells each of them so in its settings. Not thread-safe.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "rezaz/controllers/multicam/selection/selection_records.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/multicam/coordinator/logical_camera.h"

namespace rezaz {

// One camera's share of a request.
struct CameraTurn {
  bool streams() const { return power_mode != PowerMode::kStandby; }

  // Writes all of the below.
  void WriteTo(CameraMetadata& settings) const;

  CameraId camera;
  ActiveCameraInfo activity;
  std::optional<PowerMode> power_mode;        // when it changes
  std::optional<bool> is_virtual_transition;  // with a change, for a camera that shares its sensor
  int32_t update_ref = -1, previous_update_ref = -1;
  uint8_t mixed_mode = 0;
  MulticamState state;
};

struct RequestPlan {
  const CameraTurn& lead() const { return turns.front(); }

  std::vector<CameraTurn> turns;  // the lead, then those that go to standby, then the followers
  bool has_new_lead = false;
};

class CameraScheduler {
 public:
  // For one run of the graph; every camera begins in standby.
  CameraScheduler(const LogicalCamera& logical, const std::set<CameraId>& fov_transition_participants,
                  uint32_t session_index);

  // `index` counts the requests from 0. The decision names physical cameras of the logical one.
  RequestPlan Plan(const MulticamConsolidatedResult& decision, int64_t index);

 private:
  enum class Condition { kOff, kResting, kStreaming };

  struct Camera {
    Condition condition = Condition::kOff;
    uint32_t fps_decimation_factor = 1;
    int64_t start_request_index = 0;  // of that factor
    uint32_t logged_reasons = 0;      // why it follows

    // The requests in which its sensor woke last, and before; kept by the real camera for its twin too.
    int32_t last_normal_frame_number = -1, previous_normal_frame_number = -1;
  };

  std::optional<CameraTurn> Advance(const CameraId& id, const MulticamConsolidatedResult& decision, int64_t index);
  Camera& SensorOf(const CameraId& id);
  MulticamState MakeSharedState(const RequestPlan& plan, const MulticamConsolidatedResult& decision,
                                int64_t index) const;
  void FindVirtualTransitions(RequestPlan& plan, MulticamState& shared) const;
  void CompleteTurn(CameraTurn& turn, const RequestPlan& plan, const MulticamState& shared, uint32_t frame_number);
  void LogChanges(const RequestPlan& plan, const MulticamConsolidatedResult& decision);

  const LogicalCamera& logical_;
  const uint32_t session_index_;
  const bool enable_framesync_;
  const bool enable_st_lpm_;
  uint32_t participant_fov_mask_ = 0;
  std::optional<uint32_t> forced_participant_;

  std::map<CameraId, Camera> cameras_;
  std::optional<CameraId> previous_lead_;
};

}  // namespace rezaz
