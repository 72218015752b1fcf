// Debug properties about features of the picture that several folders read. A reader whose own default differs asks
// `Find().value_or(...)`, and the text tells of it.
#pragma once

#include "rezaz/api/properties/property.h"

namespace rezaz {

inline constexpr Property<bool> kForceTuningOn{"vendor.camera.debug.force_tuning_on", true,
                                               "the tuning node; local tone mapping needs it"};
inline constexpr Property<bool> kForceEisOn{"vendor.camera.debug.force_eis_on", true, "electronic stabilisation"};
inline constexpr Property<bool> kForceFacestabOn{"vendor.camera.debug.force_facestab_on", true, "face stabilisation"};
inline constexpr Property<bool> kForceEafOn{"vendor.camera.debug.force_eaf_on", true, "encoder-aware filtering"};
inline constexpr Property<bool> kForceBlurRefinementOn{"vendor.camera.debug.force_blur_refinement_on", true,
                                                       "blur refinement"};
inline constexpr Property<bool> kForceMeshWarpOn{"vendor.camera.debug.force_mesh_warp_on", true, "the warp engine"};
inline constexpr Property<int32_t> kGyroSampleArrivalDelayMs{
    "vendor.camera.debug.gyro_sample_arrival_delay_ms", 0,
    "how long after a frame its gyroscope samples may arrive; 0: as long as usual"};
inline constexpr Property<bool> kForceUltraWideBokehEisOn{"vendor.camera.debug.video_bokeh.force_uw_eis_on", false,
                                                          "the ultra-wide camera is stabilised in video bokeh"};

inline constexpr Property<bool> kEnableFaceDetection{"vendor.camera.debug.enable_face_detection", true,
                                                     "face detection; false: no camera offers it either"};
inline constexpr Property<uint32_t> kFaceDetectionEngineCacheSize{
    "vendor.camera.debug.face_detection_engine_cache_size", 0, "elements that the face detector caches"};
inline constexpr Property<int32_t> kRoiTrackingOperationMode{"vendor.camera.debug.roi_tracking_operation_mode", 0,
                                                             "self tests of region tracking"};
inline constexpr Property<bool> kEnableVideoSwDenoise{
    "vendor.camera.debug.enable_video_sw_denoise", true,
    "the preview beside a snapshot is denoised in software, on cameras that announce it; unset: they announce it where "
    "the product does"};
inline constexpr Property<bool> kProduceFakeMlResults{
    "vendor.camera.debug.produce_fake_ml_results", false,
    "features that rest on machine learning are bypassed or invent their results; no learned aligner"};
inline constexpr Property<int32_t> kNibbeProcessingOperationMode{
    "vendor.camera.debug.nibbe_processing_operation_mode", 0, "what nibbe processing does with pictures; 0: nothing"};

inline constexpr Property<bool> kBypassTnrMergeTuning{
    "vendor.camera.debug.bypass_tnr_merge_tuning", false,
    "the merge block keeps its default settings, and nobody warns of missing tuning"};

inline constexpr Property<bool> kEnableRequestOverride{"vendor.camera.debug.enable_request_override", true,
                                                       "a request's zoom may take effect a request earlier; unset: not "
                                                       "on proxy cameras, and on logical cameras only where "
                                                       "they offer it"};
inline constexpr Property<bool> kRawToYuvPostScalerDigitalZoom{
    "vendor.camera.debug.raw_to_yuv_post_scaler_digital_zoom", true,
    "the image pipe and the realtime scalers crop for the zoom"};
inline constexpr Property<bool> kEnableSimpleFrontEndGraph{
    "vendor.camera.debug.enable_simple_fe_graph", false,
    "the graph of the front end alone; the sensor has its own default"};
inline constexpr Property<bool> kEnableFrontEndYuvFrameworkOutput{
    "vendor.camera.debug.enable_fe_yuv_framework_output", false,
    "cameras offer a small YUV stream of the front end, and take such a stream from there unless the session says"};
inline constexpr Property<bool> kEnableVuzivaz64SeparateBackendPath{
    "vendor.camera.debug.enable_vuzivaz64_separate_backend_path", true,
    "from revision 13 on the vuzivaz64 video has a back end of its own"};
inline constexpr Property<float> kSupportSpecificStreamAspectRatio{
    "vendor.camera.support_specific_stream_aspect_ratio", 0,
    "a video of this aspect ratio has a sensor mode of its own"};
inline constexpr Property<bool> kEnableMulticamRouting{"vendor.camera.debug.enable_multicam_routing", true,
                                                       "frames are routed between the cameras of a logical camera"};
inline constexpr Property<bool> kEnableProxyCameras{"persist.vendor.camera.debug.glimwick_enabled", true,
                                                    "cameras of another device can be used"};

}  // namespace rezaz
