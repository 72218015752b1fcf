/*
 * Makes a copy of a set of throttle switches in which a debug property, where one is set, replaces
 * the field it belongs to. The constants tie each property name to a type, a default and a
 * description, and WithPropertyOverrides pairs each of them with its field. The device's own
 * choices live in the object it is called on, so a caller first fills a ThrottleSwitches and then
 * asks it for the overridden copy. No result is kept here: a later call looks the properties up
 * again.
 */
#include "rezaz/controllers/power_throttle/throttle_switches.h"

#include "rezaz/api/properties/property.h"

namespace rezaz {
namespace {

// The defaults of these constants repeat the initializers in ThrottleSwitches, but the overrides
// do not fall back on them: an unset property leaves the field as it was. A new default has to go
// into the struct as well to have an effect there.
constexpr Property<bool> kGlobalFrameRate{"vendor.camera.debug.global_frame_rate_power_throttle_enabled", true,
                                          "a warm device lowers the frame rate"};
constexpr Property<bool> kThreeA{"vendor.camera.debug.3a_low_power_throttle_enabled", true,
                                 "a warm device runs 3A at 15 fps"};
constexpr Property<bool> kFaceDetection{"vendor.camera.debug.face_detection_low_power_throttle_enabled", true,
                                        "face detection may be slowed down"};
constexpr Property<bool> kLocalToneMapping{"vendor.camera.debug.local_tone_mapping_low_power_throttle_enabled", false,
                                           "a warm device skips local tone mapping"};
constexpr Property<bool> kTnr{"vendor.camera.debug.tnr_low_power_throttle_enabled", true,
                              "a warm device skips temporal denoising"};
constexpr Property<bool> kSegmentation{"vendor.camera.debug.segmentation_low_power_throttle_enabled", true,
                                       "a warm device skips segmentation"};
constexpr Property<bool> kDavad{"vendor.camera.debug.davad_low_power_throttle_enabled", true,
                                "a warm device slows dynamic shading correction down"};
constexpr Property<bool> kAdaptiveStream{"vendor.camera.debug.adaptive_stream_low_power_throttle_enabled", true,
                                         "a warm device skips the adaptive stream; off in the chip's own controller"};
// Not a rule of its own but a wider reach for the warm-device rules above.
constexpr Property<bool> kLowFrameRate{"vendor.camera.debug.30fps_low_power_throttle_enabled", false,
                                       "slow sessions are throttled as early as fast ones"};
// Face detection, tone mapping and shading correction each have one switch for a warm device and
// another for deblurring, so turning one off leaves the other in force.
constexpr Property<bool> kAeAwbStatsMotionDeblur{"vendor.camera.debug.throttle.ae_awb_stats.motion_deblur", true,
                                                 "no 3A statistics for a camera that only deblurs"};
constexpr Property<bool> kFaceDetectionMotionDeblur{"vendor.camera.debug.throttle.face_detection.motion_deblur", true,
                                                    "no face detection for a camera that only deblurs"};
constexpr Property<bool> kLocalToneMappingMotionDeblur{"vendor.camera.debug.throttle.local_tone_mapping.motion_deblur",
                                                       true, "no tone mapping for a camera that only deblurs"};
constexpr Property<bool> kDavadMotionDeblur{"vendor.camera.debug.throttle.davad.motion_deblur", true,
                                            "no dynamic shading correction for a camera that only deblurs"};
constexpr Property<bool> kFrontEndPowerSaveMode{"vendor.camera.debug.front_end_power_save_mode_enabled", true,
                                                "the front end of a camera that only deblurs rests"};
// The rate that goes with it is a separate property further down. Setting only the rate leaves
// this switch as the device chose it.
constexpr Property<bool> kDavadFusionFollower{"vendor.camera.debug.davad_fusion_follower_throttle_enabled", true,
                                              "slower dynamic shading correction for a following tele camera"};
constexpr Property<bool> kAeStatsFusionFollower{"vendor.camera.debug.ae_stats_fusion_follower_throttle_enabled", true,
                                                "no exposure statistics for a following tele camera"};
constexpr Property<bool> kAwbStatsFusionFollower{"vendor.camera.debug.awb_stats_fusion_follower_throttle_enabled", true,
                                                 "no white-balance statistics for a following tele camera"};
constexpr Property<bool> kGlobalFrameRateFusionZoom{
    "vendor.camera.debug.global_frame_rate_fusion_zoom_throttle_enabled", true,
    "a lower frame rate while two cameras are fused"};
constexpr Property<bool> kGlobalFrameRateVideoBokeh{
    "vendor.camera.debug.global_frame_rate_video_bokeh_throttle_enabled", false, "a lower frame rate with video bokeh"};
constexpr Property<bool> kSlcUsage{"vendor.camera.debug.slc_usage_throttle_enabled", false,
                                   "video calls stay out of the system-level cache"};
// A float, so that rates below one run per second can be set, such as 0.5 for one run in two
// seconds.
constexpr Property<float> kDavadFusionFollowerFps{"vendor.camera.debug.davad_fusion_follower_throttle_fps", 1,
                                                  "rate of dynamic shading correction for a following tele camera"};
// No gain is below 0, so a threshold of 0 leaves every photo its denoising.
constexpr Property<int32_t> kGainTnrPhotoThreshold{
    "vendor.camera.debug.gain_tnr_photo_throttle_threshold", 0,
    "no temporal denoising of photos below this gain; 16 in the chip's own controller"};
constexpr Property<int32_t> kGainTnrVideoThreshold{"vendor.camera.debug.gain_tnr_video_throttle_threshold", 0,
                                                   "no temporal denoising of video below this gain"};

}  // namespace

ThrottleSwitches ThrottleSwitches::WithPropertyOverrides() const {
  ThrottleSwitches switches = *this;
  // The field is both the target and the fallback. With a threshold of 16 from the device and no
  // property the result is 16, not the 0 above; a property set to 0 gives 0, since a value that is
  // present wins even if it is zero or false.
  const auto read = [](const auto& property, auto& value) { value = property.Find().value_or(value); };
  // Both parameters of the lambda are generic, so a bool property paired with a number would still
  // compile. Each pair has to be matched by eye, and a field without a line here ignores its
  // property.
  read(kGlobalFrameRate, switches.global_frame_rate);
  read(kThreeA, switches.three_a);
  read(kFaceDetection, switches.face_detection);
  read(kLocalToneMapping, switches.local_tone_mapping);
  read(kTnr, switches.tnr);
  read(kSegmentation, switches.segmentation);
  read(kDavad, switches.davad);
  read(kAdaptiveStream, switches.adaptive_stream);
  read(kLowFrameRate, switches.low_frame_rate);
  read(kAeAwbStatsMotionDeblur, switches.ae_awb_stats_motion_deblur);
  read(kFaceDetectionMotionDeblur, switches.face_detection_motion_deblur);
  read(kLocalToneMappingMotionDeblur, switches.local_tone_mapping_motion_deblur);
  read(kDavadMotionDeblur, switches.davad_motion_deblur);
  read(kFrontEndPowerSaveMode, switches.front_end_power_save_mode);
  read(kDavadFusionFollower, switches.davad_fusion_follower);
  read(kAeStatsFusionFollower, switches.ae_stats_fusion_follower);
  read(kAwbStatsFusionFollower, switches.awb_stats_fusion_follower);
  read(kGlobalFrameRateFusionZoom, switches.global_frame_rate_fusion_zoom);
  read(kGlobalFrameRateVideoBokeh, switches.global_frame_rate_video_bokeh);
  read(kSlcUsage, switches.slc_usage);
  read(kDavadFusionFollowerFps, switches.davad_fusion_follower_fps);
  read(kGainTnrPhotoThreshold, switches.gain_tnr_photo_threshold);
  read(kGainTnrVideoThreshold, switches.gain_tnr_video_threshold);
  return switches;
}

}  // namespace rezaz
