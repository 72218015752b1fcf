// Keeps what every client wants of the physical cameras of each logical camera, and settles it by the clients' ranks
// into one lead and its followers. A vote holds until its client replaces or withdraws it. Thread-safe.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "rezaz/api/algo/data_types/activation_vote.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

struct ClientPriority {
  ActivationVoteClientId client;
  int32_t priority;  // the smaller wins; of equal ones, the earlier in the list
};

using IncompatibleCameras = std::map<uint32_t, std::set<uint32_t>>;  // by number
using LeadMinZoomRatios = std::map<uint32_t, float>;                 // from which ratio on each camera can lead

class MulticamActivationResolver {
 public:
  // Votes of clients without a priority are kept, and decide nothing.
  MulticamActivationResolver(std::vector<ClientPriority> priority_map, IncompatibleCameras incompatible_cameras_map,
                             bool enable_3a_voting_interface);

  // All or none; InvalidArgument. With `check_latest_lead`, a batch that would change the lead is ignored.
  Status SetActivationVotes(Span<const ActivationVote> votes, const CameraId& logical, bool check_latest_lead = false);
  void RemoveClientVotes(const CameraId& logical, ActivationVoteClientId client);
  void RemoveLogicalCamera(const CameraId& logical);

  // For the choice of a lead when 3A's votes leave none.
  void UpdateZoomRatioToPhysicalIdListForCameraSession(const CameraId& logical, const LeadMinZoomRatios& ratios);
  void SetPerformanceAnalyzer(const CameraId& logical, CpaHandle analyzer);

  // Once for each request. Never empty.
  StatusOr<std::vector<ConsolidatedActivation>> ConsolidateVotes(uint32_t framework_request_id, const CameraId& logical,
                                                                 uint32_t max_active_cameras, float zoom_ratio);

  // The zoom has rested so long that the followers kept ready for a transition are off.
  bool IsPowerSaving(const CameraId& logical) const;

 private:
  class Consolidation;

  struct Outcome {
    float zoom_ratio;
    uint32_t max_active_cameras;
    bool is_power_saving;
    std::vector<ConsolidatedActivation> activations;
  };

  struct LogicalCamera {
    ActivationVotes votes;
    std::optional<Outcome> cache;  // until the votes change
    std::optional<uint32_t> latest_lead;
    std::vector<std::pair<float, uint32_t>> lead_zoom_thresholds;  // largest ratio first
    ActivationVotes vote_snapshot;                                 // of the clients that power saving silences
    float last_zoom_ratio = 0;
    uint32_t stable_request_count = 0;
    bool is_power_saving = false;
  };

  void UpdatePowerSaving(LogicalCamera& camera, float zoom_ratio, uint32_t framework_request_id) const;

  std::vector<ClientPriority> priority_map_;  // weakest first
  const IncompatibleCameras incompatible_cameras_map_;
  const bool enable_3a_voting_interface_;
  const uint32_t power_saving_threshold_;
  const bool enable_mar_debug_logging_;
  const bool enable_mar_cpa_;

  mutable Mutex mutex_;
  std::map<CameraId, LogicalCamera> cameras_ ABSL_GUARDED_BY(mutex_);
  std::map<CameraId, CpaHandle> performance_analyzer_map_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
