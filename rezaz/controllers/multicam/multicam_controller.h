// Knows which physical cameras of a logical camera a session needs, takes the votes of those who want one to stream or
// to lead, and makes the context that settles them for each request. One per device. Thread-safe.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/algo/data_types/activation_vote.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/util/containers.h"
#include "rezaz/controllers/multicam/camera_fov.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/core/data_types/internal_camera_mapper.h"

namespace rezaz {

class CpaHandle;
class MulticamContext;         // selection/multicam_context.h
struct MulticamContextParams;  // the same
struct CameraModelMap;         // geometry/camera_model.h

// Zoom ratios.
enum class SmoothTransitionParam : int32_t {
  kTeleRequired = 0,  // from here on the tele leads, whatever 3A thinks
  kTeleRequiredAtMaxResolution = 1,
  kTeleRequiredAtNight = 2,
  kTeleTransition = 3,  // the tele takes over in good light
  kSmoothTransitionZoom = 4,
};

class MulticamController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kMulticam;
  using CameraSet = absl::flat_hash_set<CameraId>;

  // The cameras between which the zoom switches, and those that stream for other reasons. The parameters may be null;
  // the map may get entries.
  virtual CameraSet GetFovTransitionParticipants(const CameraId& logical_camera, const CameraMetadata* session_params,
                                                 const std::vector<HwlStreamInfo>& streams,
                                                 const std::shared_ptr<InternalCameraIdMap>& internal_cameras) = 0;
  virtual CameraSet GetNonFovTransitionParticipants(const CameraId& logical_camera,
                                                    const CameraMetadata* session_params,
                                                    const std::vector<HwlStreamInfo>& streams,
                                                    const std::shared_ptr<InternalCameraIdMap>& internal_cameras) = 0;

  virtual uint32_t GetMaxActiveSensorCount() const = 0;

  // 1: the ultra-wide is kept streaming beside the tele.
  virtual uint32_t GetSessionMode(const CameraMetadata& /*session_params*/) const { return 0; }

  // One at a time for a logical camera. It must go before the controller.
  virtual StatusOr<std::unique_ptr<MulticamContext>> CreateContext(const MulticamContextParams& params) = 0;

  // A vote holds until its client replaces it with a later request's, withdraws it, or the context goes.
  virtual Status SetActivationVote(const ActivationVote& vote) = 0;
  virtual Status SetActivationVotes(Span<const ActivationVote> votes, const CameraId& logical_camera,
                                    bool check_latest_lead) = 0;
  virtual void RemoveClientVotes(ActivationVoteClientId client) = 0;  // on the rear camera only

  // Fatal for a number that is no physical camera's.
  virtual CameraFov GetCameraFov(uint32_t camera_number) const = 0;

  // Null, with a warning, while the camera has no context.
  virtual std::shared_ptr<const CameraModelMap> GetCameraModelMap(const CameraId& logical_camera) const = 0;

  virtual float GetSmoothTransitionParam(SmoothTransitionParam param) const = 0;

  // How many cameras were open, this one included, when it was opened.
  virtual StatusOr<uint32_t> GetSessionIndex(const CameraId& camera) const = 0;

  virtual void SetPerformanceAnalyzer(const CameraId& logical_camera, CpaHandle analyzer) = 0;
  virtual bool IsTwoStageProcessingEnabled() const = 0;
  virtual bool IsDeferFenceSignalEnabled() const = 0;
};

}  // namespace rezaz
