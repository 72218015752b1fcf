// All of the multi-camera controller that no chip decides: the cameras' fields of view, the ratios at which the lead
// passes between them, the resolver of votes, and the making of contexts.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <variant>
#include <vector>

#include "rezaz/api/controllers/capture_session_observer.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/controllers/multicam/selection/transition_table.h"
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"

namespace rezaz {

// In zoom ratios. Rows of cameras that the device lacks are ignored.
struct TransitionPoint {
  std::variant<CameraFov, ModuleSpec> from, to;
  float switch_point = 0;
  float shutoff_threshold = 0;  // how far beyond it the former lead goes on streaming
};

struct MulticamControllerParams {
  uint32_t maximum_active_sensor = 1;
  std::vector<TransitionPoint> fov_transition_points_map;
  float tele_transition_zoom_ratio = 0;
  float tele_virtual_transition_zoom_ratio = 0;
  bool support_active_mode_camera_switch =
      false;                                 // the strongest stabilisation does not tie the lead to the ultra-wide
  std::vector<ClientPriority> priority_map;  // not empty
  bool enable_3a_voting_interface = false;
  bool defer_fence_signal_enable = false;
  bool scene_mode_3a_overwrite_check = false;
  std::map<ThrottleFeature, std::vector<std::pair<ModuleSpec, ZoomRange>>> thermal_throttle_zoom_ranges;
};

class MulticamControllerBase : public MulticamController, public CaptureSessionObserver {
 public:
  MulticamControllerBase(std::shared_ptr<ModelSpecificDataController> model_data, MulticamControllerParams params);

  std::string GetName() const override { return "multicam-controller"; }

  CameraSet GetNonFovTransitionParticipants(const CameraId& logical_camera, const CameraMetadata* session_params,
                                            const std::vector<HwlStreamInfo>& streams,
                                            const std::shared_ptr<InternalCameraIdMap>& internal_cameras) override;
  uint32_t GetMaxActiveSensorCount() const override;  // each session reads the property anew
  StatusOr<std::unique_ptr<MulticamContext>> CreateContext(const MulticamContextParams& params) override;

  Status SetActivationVote(const ActivationVote& vote) override;
  Status SetActivationVotes(Span<const ActivationVote> votes, const CameraId& logical_camera,
                            bool check_latest_lead) override;
  void RemoveClientVotes(ActivationVoteClientId client) override;

  CameraFov GetCameraFov(uint32_t camera_number) const override;
  std::shared_ptr<const CameraModelMap> GetCameraModelMap(const CameraId& logical_camera) const override;
  StatusOr<uint32_t> GetSessionIndex(const CameraId& camera) const override;
  void SetPerformanceAnalyzer(const CameraId& logical_camera, CpaHandle analyzer) override;
  bool IsTwoStageProcessingEnabled() const override { return enable_two_stage_processing_; }
  bool IsDeferFenceSignalEnabled() const override { return params_.defer_fence_signal_enable; }

  void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) override;
  void NotifyCaptureSessionClose(const CameraId& camera) override;

  // For every ordered pair, with what properties override.
  FovTransitionPoints GetFovTransitionPoints(const std::set<CameraId>& participants, ZoomRange zoom_range) const;

 protected:
  virtual uint32_t GetZoomHistoryMax() const = 0;

  // Cameras that only take pictures at full resolution, and any others that a chip wants beside the zoom's.
  virtual CameraSet GetMaxResolutionSnapshotParticipants(const CameraId& logical_camera,
                                                         const std::vector<HwlStreamInfo>& streams) const {
    return {};
  }
  virtual CameraSet GetExtraParticipants(const CameraMetadata* session_params,
                                         const std::vector<HwlStreamInfo>& streams) const {
    return {};
  }

  // The camera that all streams are of, which may be a logical one.
  std::optional<CameraId> GetCommonCamera(const std::vector<HwlStreamInfo>& streams) const;
  std::optional<CameraId> GetCameraIdByFov(CameraFov fov) const;
  const ModelSpecificDataController& model_data() const { return *model_data_; }

 private:
  SwitchAndOffPoint GetTransitionPoint(const CameraId& from, const CameraId& to, bool zoom_in, ZoomRange range) const;
  CameraSet GetSnapshotOnlyCameras(const CameraId& logical_camera, const std::vector<HwlStreamInfo>& streams) const;

  const std::shared_ptr<ModelSpecificDataController> model_data_;
  MulticamControllerParams params_;  // with what properties override
  const bool enable_two_stage_processing_;
  const bool st_overwrite_enable_debug_logs_;
  const uint32_t receiver_limit_;  // in sensors
  std::set<CameraId> physical_cameras_;
  std::shared_ptr<MulticamActivationResolver> activation_resolver_;

  mutable Mutex mutex_;
  std::map<CameraId, uint32_t> opened_cameras_ ABSL_GUARDED_BY(mutex_);
  std::map<CameraId, std::shared_ptr<const CameraModelMap>> camera_model_maps_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
