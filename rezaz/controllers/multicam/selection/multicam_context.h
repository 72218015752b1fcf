// Decides, request by request, which physical cameras of one session stream and which of them leads: it lets zoom, 3A
// and the platform vote, and has the resolver settle it. Made by the MulticamController. One request at a time.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "rezaz/controllers/multicam/geometry/camera_model.h"
#include "rezaz/controllers/multicam/geometry/roi_transformer.h"
#include "rezaz/controllers/multicam/selection/electorate.h"
#include "rezaz/controllers/multicam/selection/fov_transition_resolver.h"
#include "rezaz/controllers/multicam/selection/multicam_profiler.h"
#include "rezaz/controllers/multicam/selection/platform_voter.h"
#include "rezaz/controllers/multicam/selection/three_a_voter.h"
#include "rezaz/core/data_types/hwl_types.h"

namespace rezaz {

// What the session gives.
struct MulticamContextParams {
  CameraId logical_camera_id;
  CameraId default_camera_id;
  const CameraMetadata* session_params = nullptr;
  std::vector<HwlStreamInfo> streams;  // of the physical cameras; one without any takes no part
  std::function<MulticamVotes(uint32_t logical_camera)> three_a_source;
  AdaptiveStreamSource adaptive_stream_source;  // may be empty
  std::shared_ptr<PowerThrottleController> power_throttle_controller;
  std::shared_ptr<MulticamProfiler> multicam_profiler;  // may be null
  RoiTransformationType roi_transformation_type = RoiTransformationType::kFov;
  std::shared_ptr<const CameraModelMap> camera_model_map;
};

// What the controller adds.
struct PlatformSpecificParams {
  std::shared_ptr<MulticamActivationResolver> activation_resolver;
  std::set<CameraId> fov_transition_participants;
  std::set<CameraId> non_fov_transition_participants;
  std::set<CameraId> max_resolution_snapshot_participants;
  FovTransitionPoints fov_transition_points_map;
  float smooth_transition_zoom_ratio = 0;  // from which the tele must lead
  float tele_transition_zoom_ratio = 0;
  float tele_virtual_transition_zoom_ratio = 0;
  uint32_t zoom_history_max = 0;
  bool support_active_mode_camera_switch = false;
  bool enable_3a_voting_interface = false;
  bool scene_mode_3a_overwrite_check = false;
  bool enable_debug_logs = false;
  PlatformVoter::Options platform_votes;
  std::function<void()> on_destruction;
};

class MulticamContext {
 public:
  // InvalidArgument for streams that the cameras cannot serve together.
  static StatusOr<std::unique_ptr<MulticamContext>> Create(const MulticamContextParams& params,
                                                           PlatformSpecificParams platform);
  ~MulticamContext();

  // In the order of the requests.
  StatusOr<MulticamConsolidatedResult> ProcessRequest(const MulticamContextRequest& request);

  // Whether the stream is a placeholder, which the application configures and no camera fills.
  bool ContainsStream(int32_t stream_id) const { return placeholder_streams_.contains(stream_id); }

  const std::set<CameraId>& fov_transition_participants() const { return electorate_.fov_transition_participants; }

  void SetPerformanceAnalyzer(CpaHandle analyzer) { performance_analyzer_ = analyzer; }

  MulticamContext(const MulticamContextParams& params, PlatformSpecificParams platform);  // for Create

 private:
  using Activations = std::vector<ConsolidatedActivation>;

  Status ReadStreams(const MulticamContextParams& params);
  Status SetContextStaticVotes(const MulticamContextParams& params);
  void AddUltrawideVotes(const MulticamContextParams& params, std::vector<ActivationVote>& votes);
  Status SetUpVoters(const MulticamContextParams& params);
  Status SetSystemPropertyVotes();

  std::optional<CameraId> ChooseMaxResolutionCamera(const MulticamContextRequest& request) const;
  Status VoteForMaxResolution(const CameraId& camera, const MulticamContextRequest& request);
  Status VoteForZoom(const MulticamContextRequest& request);
  void Throttle(const MulticamContextRequest& request, Activations& activations) const;
  void FillResult(const MulticamContextRequest& request, const Activations& activations, St3aOverwrite raw_overwrite,
                  MulticamConsolidatedResult& result) const;
  void Profile(const MulticamConsolidatedResult& result, const Activations& activations);

  const PlatformSpecificParams platform_;
  const std::shared_ptr<MulticamProfiler> multicam_profiler_;
  const bool dynamic_lock_cam_enabled_;
  const ZoomRange zoom_range_;
  Electorate electorate_;
  std::set<int32_t> placeholder_streams_;
  std::map<int32_t, std::set<CameraId>> multi_resolution_group_cameras_;
  bool max_resolution_snapshot_enabled_ = false;
  std::unique_ptr<FovTransitionResolver> fov_transition_resolver_;  // null unless the zoom chooses the lead
  std::optional<ThreeAVoter> three_a_voter_;
  std::optional<PlatformVoter> platform_voter_;
  CpaHandle performance_analyzer_;

  bool is_requesting_capture_ = false;
  std::vector<ActivationVote> last_fov_transition_votes_;
  std::optional<MulticamConsolidatedResult> last_consolidated_result_;
  std::optional<uint32_t> tele_restricted_start_frame_;
  float tele_restricted_max_zoom_ = 0;
};

}  // namespace rezaz
