// What the contexts of all stabilised cameras share: the node of the capture-pipeline library, and what must be
// remembered of earlier frames. It is made for the first context, and ends with the last.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>

#include "rezaz/api/memory/ring_buffer.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/eis/eis_controller.h"
#include "rezaz/murlane/multicam_rendezvous.h"
#include "rezaz/murlane/mur_node_wrapper.h"
#include "rezaz/murlane/utils/mur_frame_conversion.h"

namespace rezaz {

// What is fixed about a camera.
struct EisCamera {
  uint32_t library_id = AmurControllerUtils::kUnknownCameraId;
  StaticPropertyData properties;
  std::optional<MurLensDistortionData> lens_distortion;
  int32_t position_scale = 1;
};

struct EisSession {
  // The library goes on using the motion vectors of a frame while it looks at later ones.
  static constexpr uint32_t kMotionVectorFrames = 60;

  EisSession(const EisContextOptions& options, bool is_bypassed, bool log_modes)
      : crop_margin(options.crop_margin),
        has_accelerometer(options.has_accelerometer),
        bypassed(is_bypassed),
        logs_modes(log_modes) {}

  const float crop_margin;
  const bool has_accelerometer;
  const bool bypassed;  // then there is no node
  const bool logs_modes;
  MulticamRendezvous<const EisContext*, EisControllerInput> rendezvous;
  AmurControllerUtils utils;  // needs the mutex, but for the query windows

  Mutex mutex;  // also held for every call of the node
  std::unique_ptr<MurNodeWrapper> node ABSL_GUARDED_BY(mutex);
  std::optional<uint32_t> first_request_id ABSL_GUARDED_BY(mutex);       // the library counts frames from it
  std::array<int64_t, 2> last_frames ABSL_GUARDED_BY(mutex) = {-1, -1};  // by EisProcessType
  FixedRingBuffer<HeldMurFrame, kMotionVectorFrames> motion_vectors ABSL_GUARDED_BY(mutex);
  std::map<uint32_t, EisCamera> cameras ABSL_GUARDED_BY(mutex);  // every one that has had a context, by its number
  CameraFovRecords fov_records ABSL_GUARDED_BY(mutex);
};

}  // namespace rezaz
