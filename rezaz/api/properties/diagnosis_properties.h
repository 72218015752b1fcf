// Debug properties that make several folders log or dump what they do.
#pragma once

#include "rezaz/api/properties/property.h"

namespace rezaz {

inline constexpr Property<bool> kEnableAutoFeatureParityValidation{
    "vendor.camera.debug.enable_auto_feature_parity_validation", false,
    "logs what two versions are compared by: the features of each graph, and the work of stabilisation, scene "
    "detection, saliency, tone mapping and the lens model"};
inline constexpr Property<bool> kEisDebug{
    "persist.vendor.camera.eis.debug", false,
    "the stabilisation algorithms write debug files, and a request can say that it belongs to a video without a stream "
    "for that"};
inline constexpr Property<bool> kEnableFrontEndEventLog{
    "vendor.camera.debug.enable_front_end_event_log", false,
    "logs every interrupt of the front end, and the formats, crops and lost inputs of its nodes"};
inline constexpr Property<bool> kEnableSensorSettingLog{"vendor.camera.debug.enable_sensor_setting_log", false,
                                                        "logs the sensor's settings of every frame"};
inline constexpr Property<bool> kPdafLogEnabled{"vendor.camera.debug.pdaf_log_enabled", false,
                                                "logs that phase detection gets frames"};
inline constexpr Property<bool> kEnableColorSpaceLogs{
    "vendor.camera.debug.enable_color_space_logs", false,
    "logs the stream mode and colour space of every request, and the data space of every scaler output"};
inline constexpr Property<bool> kEnableFaceDetectionDebuggingLog{
    "vendor.camera.debug.enable_face_detection_debugging_log", false, "the log has all that is known of the faces"};
inline constexpr Property<bool> kEnableRoiTrackingLog{
    "vendor.camera.debug.enable_roi_tracking_log", false,
    "the log follows region tracking, and the subject that stabilisation follows"};
inline constexpr Property<bool> kEnableAutocalLog{
    "vendor.camera.debug.enable_autocal_log", false,
    "the log says why the calibration between cameras uses a frame or not"};

inline constexpr Property<int32_t> kForceCamDataDump{
    "vendor.camera.debug.force_cam_data_dump_on", 0,
    "bit map of what is dumped into files, also with \"persist.\"; bit 4: checksums and registers of the pre-processor "
    "and the image pipe"};
inline constexpr Property<int32_t> kForceCamDataDumpStatic{
    "vendor.camera.debug.force_cam_data_dump_on.static", 0,
    "frames of each recording that are dumped; from 100 on, raw images get more buffers"};
inline constexpr Property<int32_t> kProfilerProcessing{
    "vendor.camera.debug.profiler.processing", 0,
    "how a graph's work is measured, as a sum: 1 logs a summary, 2 writes it to a file, 8 logs frame rates, 32 "
    "measures "
    "nodes only while asked to; unset: 33, without frame rates; negative: not at all"};

}  // namespace rezaz
