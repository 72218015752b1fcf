// What the contexts of all cameras on one side of the phone share: two nodes of the capture-pipeline library, the first
// of which rectifies and the second stabilises what that gave, and what must be remembered of earlier frames.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/rectiface/rectiface_controller.h"
#include "rezaz/murlane/multicam_rendezvous.h"
#include "rezaz/murlane/mur_node_wrapper.h"
#include "rezaz/murlane/shared_mur_node.h"

namespace rezaz {

// Of the stabilising node: whether it treats the picture as that of a tele lens.
inline constexpr char kForceTeleProperty[] = "persist.vendor.camera.eis.force_tele";
Status SetTeleStabilization(bool enabled, MurNodeWrapper& eis_node);

struct RectifaceCamera {
  CameraId id;
  CameraId logical_id;
  uint32_t library_id = AmurControllerUtils::kUnknownCameraId;
  uint32_t rectifying_library_id = AmurControllerUtils::kUnknownCameraId;  // the same for all front cameras
  StaticPropertyData properties;
  std::optional<MurLensDistortionData> lens_distortion;
  float crop_ratio = 0;  // that stabilisation uses up on each side
  bool is_first_party = false;
  int32_t position_scale = 1;

  std::shared_ptr<const WarpMesh> mesh;  // the latest; MakeUncroppingMesh() before the first
  int64_t last_saliency_id = -1;
};

struct RectifaceSession {
  RectifaceSession(const RectifaceContextOptions& options, bool log_tracking, bool may_synchronise, bool no_lookahead,
                   float turned_aspect)
      : mesh_size(options.mesh_size),
        is_secure(options.is_secure),
        blending_mask_size(options.blending_mask_size),
        allocator(options.allocator),
        always_stabilises(no_lookahead),
        turned_aspect_ratio(turned_aspect),
        logs_tracking(log_tracking),
        synchronises(may_synchronise) {}

  const Size mesh_size;
  const bool is_secure;
  const std::optional<Size> blending_mask_size;
  const std::shared_ptr<Allocator> allocator;  // may be null
  const bool always_stabilises;                // whatever the requests say
  const float turned_aspect_ratio;             // of tele pictures that are shown turned; 0: none are
  const bool logs_tracking;

  MulticamRendezvous<const RectifaceContext*, RectifaceControllerInput> rendezvous;
  AmurControllerUtils utils;  // needs the mutex, but for the query windows

  Mutex mutex;                                                            // also held for every call of the nodes
  std::unique_ptr<MurNodeWrapper> rectiface_node ABSL_GUARDED_BY(mutex);  // null when bypassed
  std::unique_ptr<MurNodeWrapper> eis_node ABSL_GUARDED_BY(mutex);        // null when bypassed
  std::map<uint32_t, RectifaceCamera> cameras ABSL_GUARDED_BY(mutex);     // as their latest contexts described them
  std::optional<uint32_t> first_request_id ABSL_GUARDED_BY(mutex);        // the library counts frames from it
  int64_t last_frame ABSL_GUARDED_BY(mutex) = -1;
  bool synchronises ABSL_GUARDED_BY(mutex);  // until some camera turns out to be alone

  // The tele camera of the first-party application.
  bool photo_tele_active ABSL_GUARDED_BY(mutex) = false;
  bool photo_tele_requested ABSL_GUARDED_BY(mutex) = false;  // by some camera
  bool photo_tele_throttled ABSL_GUARDED_BY(mutex) = false;

  // How the cameras of a logical camera map to one another, which is known by the first frame; then both are cleared.
  CameraFovRecords fov_records ABSL_GUARDED_BY(mutex);
  std::shared_ptr<MulticamController> multicam_controller ABSL_GUARDED_BY(mutex);  // null: there is nothing to tell

  AsyncInitialization initialization;  // stays the last member, so that it ends before the others go
};

}  // namespace rezaz
