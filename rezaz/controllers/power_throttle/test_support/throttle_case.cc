/*
 * Plays a whole session for one question: it builds session parameters and a request from the
 * situation, configures the controller, asks once and returns the decision as printed by its
 * stream operator. The order matters, because the decision uses the session stored just before.
 */
#include "rezaz/controllers/power_throttle/test_support/throttle_case.h"

#include <array>
#include <sstream>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {

std::string Ask(PowerThrottleController& controller, ThrottleFeature feature, const ThrottleSituation& situation) {
  constexpr uint32_t kCamera = 3;
  const CameraCharacteristics characteristics{.module_spec = {.lens_type = situation.lens}};
  const CameraId camera(&characteristics, kCamera, kCamera);

  CameraMetadataImplementation session;
  // Written for false as well, so the tag is always present; the bokeh mode is left out instead.
  UpdateMetadataOrDie(rezaz_vendor_tags::kFirstPartyCamera, uint8_t{situation.first_party}, &session);
  if (situation.bokeh) {
    UpdateMetadataOrDie(ANDROID_CONTROL_EXTENDED_SCENE_MODE,
                        uint8_t{ANDROID_CONTROL_EXTENDED_SCENE_MODE_BOKEH_CONTINUOUS}, &session);
  }
  controller.UpdateConfig(camera,
                          {.min_fps = static_cast<float>(situation.fps.first),
                           .max_fps = static_cast<float>(situation.fps.second),
                           .has_preview_stream_only = situation.preview_only,
                           .video_conferencing_mode = situation.conferencing},
                          &session);

  CameraMetadataImplementation request;
  // The request asks for the same range as the session, so a row cannot set them apart.
  UpdateMetadataOrDie(ANDROID_CONTROL_AE_TARGET_FPS_RANGE, std::array{situation.fps.first, situation.fps.second},
                      &request);
  UpdateMetadataOrDie(rezaz_vendor_tags::kAdaptiveStreamRequest, uint8_t{situation.deblur}, &request);
  UpdateMetadataOrDie(rezaz_vendor_tags::kCaptureState, situation.capture_state, &request);
  // Without this the request has no multicam state, and rules that need one do not apply.
  if (situation.follows) {
    MulticamState state{.zoom_ratio = situation.zoom,
                        .num_active_cameras = 2,
                        .num_followers = 1,
                        .fps_decimation_factor = situation.decimation};
    // Must match the id given to the camera above, for IsMotionDeblurFollower searches the
    // followers for it.
    state.followers[0].camera_id = kCamera;
    UpdateMetadataOrDie(rezaz_vendor_tags::kMulticamState, state.bytes(), &request);
  }
  const ExposureConfig exposure{.total_gain = situation.gain.value_or(0)};
  std::ostringstream text;
  // Exposure data is passed only if the row names a gain; the 0 filled in above therefore never
  // reaches a rule.
  text << controller.GetThrottleDecision(
      {camera, feature, situation.mode, 0, &request, situation.gain.has_value() ? &exposure : nullptr});
  return text.str();
}

}  // namespace rezaz
