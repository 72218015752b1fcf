// The chip's switch points and ranks of voters, and the cameras that it leaves out of some kinds of session.
#pragma once

#include <memory>
#include <vector>

#include "rezaz/controllers/multicam/selection/multicam_controller_base.h"

namespace rezaz {

class RuzProMulticamController : public MulticamControllerBase {
 public:
  // A product may count the votes of clients that the chip ignores.
  explicit RuzProMulticamController(std::shared_ptr<ModelSpecificDataController> model_data,
                                    const std::vector<ClientPriority>& further_clients = {});

  CameraSet GetFovTransitionParticipants(const CameraId& logical_camera, const CameraMetadata* session_params,
                                         const std::vector<HwlStreamInfo>& streams,
                                         const std::shared_ptr<InternalCameraIdMap>& internal_cameras) override;
  float GetSmoothTransitionParam(SmoothTransitionParam param) const override;

 private:
  uint32_t GetZoomHistoryMax() const override;

  const float tele_transition_zoom_ratio_;
};

}  // namespace rezaz
