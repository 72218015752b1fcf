// Knows which physical cameras of a logical camera a session needs.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/core/data_types/internal_camera_mapper.h"

namespace rezaz {

class MulticamController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kMulticam;

  // The cameras between which the zoom switches, and those that stream for other reasons. The parameters may be null;
  // the map may get entries.
  virtual absl::flat_hash_set<CameraId> GetFovTransitionParticipants(
      const CameraId& logical_camera, const CameraMetadata* session_params, const std::vector<HwlStreamInfo>& streams,
      const std::shared_ptr<InternalCameraIdMap>& internal_cameras) = 0;
  virtual absl::flat_hash_set<CameraId> GetNonFovTransitionParticipants(
      const CameraId& logical_camera, const CameraMetadata* session_params, const std::vector<HwlStreamInfo>& streams,
      const std::shared_ptr<InternalCameraIdMap>& internal_cameras) = 0;

  virtual uint32_t GetMaxActiveSensorCount() const = 0;
};

}  // namespace rezaz
