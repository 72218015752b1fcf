// Names and types of tags: the platform's own from a table, a vendor's through the installed lookup.

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <iterator>

#include "platform/android/metadata/camera_metadata.h"

namespace {

// A section is the upper half of a tag number. The full name of a tag comes from two tables: for
// ANDROID_CONTROL_MODE the row here gives "android.control" and the row in kTags gives "mode".
struct Section {
  // Compared with SectionOf of a tag. The numbers have gaps, such as 0x02 and 0x0b, so the
  // position of a row in the array is not its number and cannot be used as one.
  uint32_t number;
  // A string literal that get_camera_metadata_section_name hands out as it is, so callers must not
  // free it.
  const char* name;
};

// Keep the rows in ascending order, or at least the highest number last, because kSectionCount is
// read from the last row. Each section that has tags in kTags needs a row here: without one its
// tags would still have a name and a type, but the search for their section name would find
// nothing.
constexpr Section kSections[] = {
    {0x00, "android.colorCorrection"},
    {0x01, "android.control"},
    {0x03, "android.edge"},
    {0x04, "android.flash"},
    {0x05, "android.flash.info"},
    {0x06, "android.hotPixel"},
    {0x07, "android.jpeg"},
    {0x08, "android.lens"},
    {0x09, "android.lens.info"},
    {0x0a, "android.noiseReduction"},
    {0x0c, "android.request"},
    {0x0d, "android.scaler"},
    {0x0e, "android.sensor"},
    {0x0f, "android.sensor.info"},
    {0x10, "android.shading"},
    {0x11, "android.statistics"},
    {0x12, "android.statistics.info"},
    {0x13, "android.tonemap"},
    {0x15, "android.info"},
    {0x16, "android.blackLevel"},
    {0x17, "android.sync"},
    {0x18, "android.reprocess"},
    {0x19, "android.depth"},
    {0x1a, "android.logicalMultiCamera"},
    {0x1b, "android.distortionCorrection"},
    {0x1e, "android.automotive"},
    {0x1f, "android.automotive.lens"},
    {0x20, "android.extension"},
    {0x21, "android.jpegr"},
};

// What is known about one platform tag. The rows live in static storage and the index below points
// straight at them, so a lookup copies nothing and its result stays valid for the whole run.
struct Tag {
  // The whole 32-bit number, section and index together. Both halves are taken from it when the
  // index is built, so the section is not stored a second time.
  uint32_t tag;
  // The name without its section. It is not unique by itself: "mode" appears under
  // android.control, android.edge, android.flash and others, so a caller that needs to tell tags
  // apart by text must add the section name.
  const char* name;
  // One of the TYPE_ constants, which sets the width of an element and with it the number of bytes
  // a value takes. It is kept in a byte and widened to int when returned, so it can never collide
  // with the -1 that means unknown.
  uint8_t type;
};

// The order of the rows is free, since each one is filed under its own number; the grouping by
// section only helps the reader. A number must not appear twice, because the later row would
// silently replace the earlier one. Changing a type changes how many bytes the same count of
// values occupies: four values of cropRegion are 16 bytes as TYPE_INT32 but would be 32 as
// TYPE_INT64.
constexpr Tag kTags[] = {
    {ANDROID_COLOR_CORRECTION_MODE, "mode", TYPE_BYTE},
    {ANDROID_COLOR_CORRECTION_TRANSFORM, "transform", TYPE_RATIONAL},
    {ANDROID_COLOR_CORRECTION_GAINS, "gains", TYPE_FLOAT},
    {ANDROID_COLOR_CORRECTION_ABERRATION_MODE, "aberrationMode", TYPE_BYTE},
    {ANDROID_COLOR_CORRECTION_AVAILABLE_ABERRATION_MODES, "availableAberrationModes", TYPE_BYTE},
    {ANDROID_COLOR_CORRECTION_COLOR_TEMPERATURE, "colorTemperature", TYPE_INT32},
    {ANDROID_COLOR_CORRECTION_COLOR_TINT, "colorTint", TYPE_INT32},

    {ANDROID_CONTROL_AE_ANTIBANDING_MODE, "aeAntibandingMode", TYPE_BYTE},
    {ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, "aeExposureCompensation", TYPE_INT32},
    {ANDROID_CONTROL_AE_LOCK, "aeLock", TYPE_BYTE},
    {ANDROID_CONTROL_AE_MODE, "aeMode", TYPE_BYTE},
    {ANDROID_CONTROL_AE_REGIONS, "aeRegions", TYPE_INT32},
    {ANDROID_CONTROL_AE_TARGET_FPS_RANGE, "aeTargetFpsRange", TYPE_INT32},
    {ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, "aePrecaptureTrigger", TYPE_BYTE},
    {ANDROID_CONTROL_AF_MODE, "afMode", TYPE_BYTE},
    {ANDROID_CONTROL_AF_REGIONS, "afRegions", TYPE_INT32},
    {ANDROID_CONTROL_AF_TRIGGER, "afTrigger", TYPE_BYTE},
    {ANDROID_CONTROL_AWB_LOCK, "awbLock", TYPE_BYTE},
    {ANDROID_CONTROL_AWB_MODE, "awbMode", TYPE_BYTE},
    {ANDROID_CONTROL_AWB_REGIONS, "awbRegions", TYPE_INT32},
    {ANDROID_CONTROL_CAPTURE_INTENT, "captureIntent", TYPE_BYTE},
    {ANDROID_CONTROL_EFFECT_MODE, "effectMode", TYPE_BYTE},
    {ANDROID_CONTROL_MODE, "mode", TYPE_BYTE},
    {ANDROID_CONTROL_SCENE_MODE, "sceneMode", TYPE_BYTE},
    {ANDROID_CONTROL_VIDEO_STABILIZATION_MODE, "videoStabilizationMode", TYPE_BYTE},
    {ANDROID_CONTROL_AE_AVAILABLE_ANTIBANDING_MODES, "aeAvailableAntibandingModes", TYPE_BYTE},
    {ANDROID_CONTROL_AE_AVAILABLE_MODES, "aeAvailableModes", TYPE_BYTE},
    {ANDROID_CONTROL_AE_AVAILABLE_TARGET_FPS_RANGES, "aeAvailableTargetFpsRanges", TYPE_INT32},
    {ANDROID_CONTROL_AE_COMPENSATION_RANGE, "aeCompensationRange", TYPE_INT32},
    {ANDROID_CONTROL_AE_COMPENSATION_STEP, "aeCompensationStep", TYPE_RATIONAL},
    {ANDROID_CONTROL_AF_AVAILABLE_MODES, "afAvailableModes", TYPE_BYTE},
    {ANDROID_CONTROL_AVAILABLE_EFFECTS, "availableEffects", TYPE_BYTE},
    {ANDROID_CONTROL_AVAILABLE_SCENE_MODES, "availableSceneModes", TYPE_BYTE},
    {ANDROID_CONTROL_AVAILABLE_VIDEO_STABILIZATION_MODES, "availableVideoStabilizationModes", TYPE_BYTE},
    {ANDROID_CONTROL_AWB_AVAILABLE_MODES, "awbAvailableModes", TYPE_BYTE},
    {ANDROID_CONTROL_MAX_REGIONS, "maxRegions", TYPE_INT32},
    {ANDROID_CONTROL_AE_STATE, "aeState", TYPE_BYTE},
    {ANDROID_CONTROL_AF_STATE, "afState", TYPE_BYTE},
    {ANDROID_CONTROL_AF_TRIGGER_ID, "afTriggerId", TYPE_INT32},
    {ANDROID_CONTROL_AWB_STATE, "awbState", TYPE_BYTE},
    {ANDROID_CONTROL_AVAILABLE_HIGH_SPEED_VIDEO_CONFIGURATIONS, "availableHighSpeedVideoConfigurations", TYPE_INT32},
    {ANDROID_CONTROL_AE_LOCK_AVAILABLE, "aeLockAvailable", TYPE_BYTE},
    {ANDROID_CONTROL_AWB_LOCK_AVAILABLE, "awbLockAvailable", TYPE_BYTE},
    {ANDROID_CONTROL_AVAILABLE_MODES, "availableModes", TYPE_BYTE},
    {ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST_RANGE, "postRawSensitivityBoostRange", TYPE_INT32},
    {ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, "postRawSensitivityBoost", TYPE_INT32},
    {ANDROID_CONTROL_ENABLE_ZSL, "enableZsl", TYPE_BYTE},
    {ANDROID_CONTROL_AVAILABLE_EXTENDED_SCENE_MODE_MAX_SIZES, "availableExtendedSceneModeMaxSizes", TYPE_INT32},
    {ANDROID_CONTROL_AVAILABLE_EXTENDED_SCENE_MODE_ZOOM_RATIO_RANGES, "availableExtendedSceneModeZoomRatioRanges",
     TYPE_FLOAT},
    {ANDROID_CONTROL_EXTENDED_SCENE_MODE, "extendedSceneMode", TYPE_BYTE},
    {ANDROID_CONTROL_ZOOM_RATIO_RANGE, "zoomRatioRange", TYPE_FLOAT},
    {ANDROID_CONTROL_ZOOM_RATIO, "zoomRatio", TYPE_FLOAT},
    {ANDROID_CONTROL_SETTINGS_OVERRIDE, "settingsOverride", TYPE_INT32},
    {ANDROID_CONTROL_AVAILABLE_SETTINGS_OVERRIDES, "availableSettingsOverrides", TYPE_INT32},
    {ANDROID_CONTROL_SETTINGS_OVERRIDING_FRAME_NUMBER, "settingsOverridingFrameNumber", TYPE_INT32},
    {ANDROID_CONTROL_LOW_LIGHT_BOOST_INFO_LUMINANCE_RANGE, "lowLightBoostInfoLuminanceRange", TYPE_FLOAT},

    {ANDROID_EDGE_MODE, "mode", TYPE_BYTE},
    {ANDROID_EDGE_AVAILABLE_EDGE_MODES, "availableEdgeModes", TYPE_BYTE},

    {ANDROID_FLASH_MODE, "mode", TYPE_BYTE},
    {ANDROID_FLASH_STATE, "state", TYPE_BYTE},
    {ANDROID_FLASH_STRENGTH_LEVEL, "strengthLevel", TYPE_INT32},
    {ANDROID_FLASH_SINGLE_STRENGTH_DEFAULT_LEVEL, "singleStrengthDefaultLevel", TYPE_INT32},
    {ANDROID_FLASH_SINGLE_STRENGTH_MAX_LEVEL, "singleStrengthMaxLevel", TYPE_INT32},
    {ANDROID_FLASH_TORCH_STRENGTH_DEFAULT_LEVEL, "torchStrengthDefaultLevel", TYPE_INT32},
    {ANDROID_FLASH_TORCH_STRENGTH_MAX_LEVEL, "torchStrengthMaxLevel", TYPE_INT32},

    {ANDROID_FLASH_INFO_AVAILABLE, "available", TYPE_BYTE},
    {ANDROID_FLASH_INFO_STRENGTH_MAXIMUM_LEVEL, "strengthMaximumLevel", TYPE_INT32},
    {ANDROID_FLASH_INFO_STRENGTH_DEFAULT_LEVEL, "strengthDefaultLevel", TYPE_INT32},

    {ANDROID_HOT_PIXEL_MODE, "mode", TYPE_BYTE},
    {ANDROID_HOT_PIXEL_AVAILABLE_HOT_PIXEL_MODES, "availableHotPixelModes", TYPE_BYTE},

    {ANDROID_JPEG_GPS_COORDINATES, "gpsCoordinates", TYPE_DOUBLE},
    {ANDROID_JPEG_GPS_PROCESSING_METHOD, "gpsProcessingMethod", TYPE_BYTE},
    {ANDROID_JPEG_GPS_TIMESTAMP, "gpsTimestamp", TYPE_INT64},
    {ANDROID_JPEG_ORIENTATION, "orientation", TYPE_INT32},
    {ANDROID_JPEG_QUALITY, "quality", TYPE_BYTE},
    {ANDROID_JPEG_THUMBNAIL_QUALITY, "thumbnailQuality", TYPE_BYTE},
    {ANDROID_JPEG_THUMBNAIL_SIZE, "thumbnailSize", TYPE_INT32},
    {ANDROID_JPEG_AVAILABLE_THUMBNAIL_SIZES, "availableThumbnailSizes", TYPE_INT32},
    {ANDROID_JPEG_MAX_SIZE, "maxSize", TYPE_INT32},

    {ANDROID_LENS_APERTURE, "aperture", TYPE_FLOAT},
    {ANDROID_LENS_FILTER_DENSITY, "filterDensity", TYPE_FLOAT},
    {ANDROID_LENS_FOCAL_LENGTH, "focalLength", TYPE_FLOAT},
    {ANDROID_LENS_FOCUS_DISTANCE, "focusDistance", TYPE_FLOAT},
    {ANDROID_LENS_OPTICAL_STABILIZATION_MODE, "opticalStabilizationMode", TYPE_BYTE},
    {ANDROID_LENS_FACING, "facing", TYPE_BYTE},
    {ANDROID_LENS_POSE_ROTATION, "poseRotation", TYPE_FLOAT},
    {ANDROID_LENS_POSE_TRANSLATION, "poseTranslation", TYPE_FLOAT},
    {ANDROID_LENS_FOCUS_RANGE, "focusRange", TYPE_FLOAT},
    {ANDROID_LENS_STATE, "state", TYPE_BYTE},
    {ANDROID_LENS_INTRINSIC_CALIBRATION, "intrinsicCalibration", TYPE_FLOAT},
    {ANDROID_LENS_POSE_REFERENCE, "poseReference", TYPE_BYTE},
    {ANDROID_LENS_DISTORTION, "distortion", TYPE_FLOAT},
    {ANDROID_LENS_DISTORTION_MAXIMUM_RESOLUTION, "distortionMaximumResolution", TYPE_FLOAT},
    {ANDROID_LENS_INTRINSIC_CALIBRATION_MAXIMUM_RESOLUTION, "intrinsicCalibrationMaximumResolution", TYPE_FLOAT},

    {ANDROID_LENS_INFO_AVAILABLE_APERTURES, "availableApertures", TYPE_FLOAT},
    {ANDROID_LENS_INFO_AVAILABLE_FILTER_DENSITIES, "availableFilterDensities", TYPE_FLOAT},
    {ANDROID_LENS_INFO_AVAILABLE_FOCAL_LENGTHS, "availableFocalLengths", TYPE_FLOAT},
    {ANDROID_LENS_INFO_AVAILABLE_OPTICAL_STABILIZATION, "availableOpticalStabilization", TYPE_BYTE},
    {ANDROID_LENS_INFO_HYPERFOCAL_DISTANCE, "hyperfocalDistance", TYPE_FLOAT},
    {ANDROID_LENS_INFO_MINIMUM_FOCUS_DISTANCE, "minimumFocusDistance", TYPE_FLOAT},
    {ANDROID_LENS_INFO_SHADING_MAP_SIZE, "shadingMapSize", TYPE_INT32},
    {ANDROID_LENS_INFO_FOCUS_DISTANCE_CALIBRATION, "focusDistanceCalibration", TYPE_BYTE},

    {ANDROID_NOISE_REDUCTION_MODE, "mode", TYPE_BYTE},
    {ANDROID_NOISE_REDUCTION_AVAILABLE_NOISE_REDUCTION_MODES, "availableNoiseReductionModes", TYPE_BYTE},

    {ANDROID_REQUEST_MAX_NUM_OUTPUT_STREAMS, "maxNumOutputStreams", TYPE_INT32},
    {ANDROID_REQUEST_MAX_NUM_INPUT_STREAMS, "maxNumInputStreams", TYPE_INT32},
    {ANDROID_REQUEST_PIPELINE_DEPTH, "pipelineDepth", TYPE_BYTE},
    {ANDROID_REQUEST_PIPELINE_MAX_DEPTH, "pipelineMaxDepth", TYPE_BYTE},
    {ANDROID_REQUEST_PARTIAL_RESULT_COUNT, "partialResultCount", TYPE_INT32},
    {ANDROID_REQUEST_AVAILABLE_CAPABILITIES, "availableCapabilities", TYPE_BYTE},
    {ANDROID_REQUEST_AVAILABLE_REQUEST_KEYS, "availableRequestKeys", TYPE_INT32},
    {ANDROID_REQUEST_AVAILABLE_RESULT_KEYS, "availableResultKeys", TYPE_INT32},
    {ANDROID_REQUEST_AVAILABLE_CHARACTERISTICS_KEYS, "availableCharacteristicsKeys", TYPE_INT32},
    {ANDROID_REQUEST_AVAILABLE_SESSION_KEYS, "availableSessionKeys", TYPE_INT32},
    {ANDROID_REQUEST_AVAILABLE_PHYSICAL_CAMERA_REQUEST_KEYS, "availablePhysicalCameraRequestKeys", TYPE_INT32},
    {ANDROID_REQUEST_AVAILABLE_DYNAMIC_RANGE_PROFILES_MAP, "availableDynamicRangeProfilesMap", TYPE_INT64},
    {ANDROID_REQUEST_RECOMMENDED_TEN_BIT_DYNAMIC_RANGE_PROFILE, "recommendedTenBitDynamicRangeProfile", TYPE_INT64},

    {ANDROID_SCALER_CROP_REGION, "cropRegion", TYPE_INT32},
    {ANDROID_SCALER_AVAILABLE_MAX_DIGITAL_ZOOM, "availableMaxDigitalZoom", TYPE_FLOAT},
    {ANDROID_SCALER_AVAILABLE_INPUT_OUTPUT_FORMATS_MAP, "availableInputOutputFormatsMap", TYPE_INT32},
    {ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS, "availableStreamConfigurations", TYPE_INT32},
    {ANDROID_SCALER_AVAILABLE_MIN_FRAME_DURATIONS, "availableMinFrameDurations", TYPE_INT64},
    {ANDROID_SCALER_AVAILABLE_STALL_DURATIONS, "availableStallDurations", TYPE_INT64},
    {ANDROID_SCALER_CROPPING_TYPE, "croppingType", TYPE_BYTE},
    {ANDROID_SCALER_AVAILABLE_RECOMMENDED_STREAM_CONFIGURATIONS, "availableRecommendedStreamConfigurations",
     TYPE_INT32},
    {ANDROID_SCALER_AVAILABLE_ROTATE_AND_CROP_MODES, "availableRotateAndCropModes", TYPE_BYTE},
    {ANDROID_SCALER_ROTATE_AND_CROP, "rotateAndCrop", TYPE_BYTE},
    {ANDROID_SCALER_DEFAULT_SECURE_IMAGE_SIZE, "defaultSecureImageSize", TYPE_INT32},
    {ANDROID_SCALER_PHYSICAL_CAMERA_MULTI_RESOLUTION_STREAM_CONFIGURATIONS,
     "physicalCameraMultiResolutionStreamConfigurations", TYPE_INT32},
    {ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS_MAXIMUM_RESOLUTION,
     "availableStreamConfigurationsMaximumResolution", TYPE_INT32},
    {ANDROID_SCALER_AVAILABLE_MIN_FRAME_DURATIONS_MAXIMUM_RESOLUTION, "availableMinFrameDurationsMaximumResolution",
     TYPE_INT64},
    {ANDROID_SCALER_AVAILABLE_STALL_DURATIONS_MAXIMUM_RESOLUTION, "availableStallDurationsMaximumResolution",
     TYPE_INT64},
    {ANDROID_SCALER_MULTI_RESOLUTION_STREAM_SUPPORTED, "multiResolutionStreamSupported", TYPE_BYTE},
    {ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES, "availableStreamUseCases", TYPE_INT64},
    {ANDROID_SCALER_RAW_CROP_REGION, "rawCropRegion", TYPE_INT32},
    {ANDROID_SCALER_TAG1C, "tag1c", TYPE_INT32},

    {ANDROID_SENSOR_EXPOSURE_TIME, "exposureTime", TYPE_INT64},
    {ANDROID_SENSOR_FRAME_DURATION, "frameDuration", TYPE_INT64},
    {ANDROID_SENSOR_SENSITIVITY, "sensitivity", TYPE_INT32},
    {ANDROID_SENSOR_REFERENCE_ILLUMINANT1, "referenceIlluminant1", TYPE_BYTE},
    {ANDROID_SENSOR_REFERENCE_ILLUMINANT2, "referenceIlluminant2", TYPE_BYTE},
    {ANDROID_SENSOR_CALIBRATION_TRANSFORM1, "calibrationTransform1", TYPE_RATIONAL},
    {ANDROID_SENSOR_CALIBRATION_TRANSFORM2, "calibrationTransform2", TYPE_RATIONAL},
    {ANDROID_SENSOR_COLOR_TRANSFORM1, "colorTransform1", TYPE_RATIONAL},
    {ANDROID_SENSOR_COLOR_TRANSFORM2, "colorTransform2", TYPE_RATIONAL},
    {ANDROID_SENSOR_FORWARD_MATRIX1, "forwardMatrix1", TYPE_RATIONAL},
    {ANDROID_SENSOR_FORWARD_MATRIX2, "forwardMatrix2", TYPE_RATIONAL},
    {ANDROID_SENSOR_BLACK_LEVEL_PATTERN, "blackLevelPattern", TYPE_INT32},
    {ANDROID_SENSOR_MAX_ANALOG_SENSITIVITY, "maxAnalogSensitivity", TYPE_INT32},
    {ANDROID_SENSOR_ORIENTATION, "orientation", TYPE_INT32},
    {ANDROID_SENSOR_TIMESTAMP, "timestamp", TYPE_INT64},
    {ANDROID_SENSOR_NEUTRAL_COLOR_POINT, "neutralColorPoint", TYPE_RATIONAL},
    {ANDROID_SENSOR_NOISE_PROFILE, "noiseProfile", TYPE_DOUBLE},
    {ANDROID_SENSOR_GREEN_SPLIT, "greenSplit", TYPE_FLOAT},
    {ANDROID_SENSOR_TEST_PATTERN_DATA, "testPatternData", TYPE_INT32},
    {ANDROID_SENSOR_TEST_PATTERN_MODE, "testPatternMode", TYPE_INT32},
    {ANDROID_SENSOR_AVAILABLE_TEST_PATTERN_MODES, "availableTestPatternModes", TYPE_INT32},
    {ANDROID_SENSOR_ROLLING_SHUTTER_SKEW, "rollingShutterSkew", TYPE_INT64},
    {ANDROID_SENSOR_DYNAMIC_BLACK_LEVEL, "dynamicBlackLevel", TYPE_FLOAT},
    {ANDROID_SENSOR_DYNAMIC_WHITE_LEVEL, "dynamicWhiteLevel", TYPE_INT32},
    {ANDROID_SENSOR_PIXEL_MODE, "pixelMode", TYPE_BYTE},
    {ANDROID_SENSOR_READOUT_TIMESTAMP, "readoutTimestamp", TYPE_BYTE},

    {ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE, "activeArraySize", TYPE_INT32},
    {ANDROID_SENSOR_INFO_SENSITIVITY_RANGE, "sensitivityRange", TYPE_INT32},
    {ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT, "colorFilterArrangement", TYPE_BYTE},
    {ANDROID_SENSOR_INFO_EXPOSURE_TIME_RANGE, "exposureTimeRange", TYPE_INT64},
    {ANDROID_SENSOR_INFO_MAX_FRAME_DURATION, "maxFrameDuration", TYPE_INT64},
    {ANDROID_SENSOR_INFO_PHYSICAL_SIZE, "physicalSize", TYPE_FLOAT},
    {ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE, "pixelArraySize", TYPE_INT32},
    {ANDROID_SENSOR_INFO_WHITE_LEVEL, "whiteLevel", TYPE_INT32},
    {ANDROID_SENSOR_INFO_TIMESTAMP_SOURCE, "timestampSource", TYPE_BYTE},
    {ANDROID_SENSOR_INFO_LENS_SHADING_APPLIED, "lensShadingApplied", TYPE_BYTE},
    {ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE, "preCorrectionActiveArraySize", TYPE_INT32},
    {ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE_MAXIMUM_RESOLUTION, "activeArraySizeMaximumResolution", TYPE_INT32},
    {ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE_MAXIMUM_RESOLUTION, "pixelArraySizeMaximumResolution", TYPE_INT32},
    {ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE_MAXIMUM_RESOLUTION,
     "preCorrectionActiveArraySizeMaximumResolution", TYPE_INT32},
    {ANDROID_SENSOR_INFO_BINNING_FACTOR, "binningFactor", TYPE_INT32},

    {ANDROID_SHADING_MODE, "mode", TYPE_BYTE},
    {ANDROID_SHADING_AVAILABLE_MODES, "availableModes", TYPE_BYTE},

    {ANDROID_STATISTICS_FACE_DETECT_MODE, "faceDetectMode", TYPE_BYTE},
    {ANDROID_STATISTICS_HOT_PIXEL_MAP_MODE, "hotPixelMapMode", TYPE_BYTE},
    {ANDROID_STATISTICS_FACE_IDS, "faceIds", TYPE_INT32},
    {ANDROID_STATISTICS_FACE_LANDMARKS, "faceLandmarks", TYPE_INT32},
    {ANDROID_STATISTICS_FACE_RECTANGLES, "faceRectangles", TYPE_INT32},
    {ANDROID_STATISTICS_FACE_SCORES, "faceScores", TYPE_BYTE},
    {ANDROID_STATISTICS_LENS_SHADING_MAP, "lensShadingMap", TYPE_FLOAT},
    {ANDROID_STATISTICS_SCENE_FLICKER, "sceneFlicker", TYPE_BYTE},
    {ANDROID_STATISTICS_HOT_PIXEL_MAP, "hotPixelMap", TYPE_INT32},
    {ANDROID_STATISTICS_LENS_SHADING_MAP_MODE, "lensShadingMapMode", TYPE_BYTE},
    {ANDROID_STATISTICS_OIS_DATA_MODE, "oisDataMode", TYPE_BYTE},
    {ANDROID_STATISTICS_OIS_TIMESTAMPS, "oisTimestamps", TYPE_INT64},
    {ANDROID_STATISTICS_OIS_X_SHIFTS, "oisXShifts", TYPE_FLOAT},
    {ANDROID_STATISTICS_OIS_Y_SHIFTS, "oisYShifts", TYPE_FLOAT},

    {ANDROID_STATISTICS_INFO_AVAILABLE_FACE_DETECT_MODES, "availableFaceDetectModes", TYPE_BYTE},
    {ANDROID_STATISTICS_INFO_MAX_FACE_COUNT, "maxFaceCount", TYPE_INT32},
    {ANDROID_STATISTICS_INFO_AVAILABLE_HOT_PIXEL_MAP_MODES, "availableHotPixelMapModes", TYPE_BYTE},
    {ANDROID_STATISTICS_INFO_AVAILABLE_LENS_SHADING_MAP_MODES, "availableLensShadingMapModes", TYPE_BYTE},
    {ANDROID_STATISTICS_INFO_AVAILABLE_OIS_DATA_MODES, "availableOisDataModes", TYPE_BYTE},

    {ANDROID_TONEMAP_CURVE_BLUE, "curveBlue", TYPE_FLOAT},
    {ANDROID_TONEMAP_CURVE_GREEN, "curveGreen", TYPE_FLOAT},
    {ANDROID_TONEMAP_CURVE_RED, "curveRed", TYPE_FLOAT},
    {ANDROID_TONEMAP_MODE, "mode", TYPE_BYTE},
    {ANDROID_TONEMAP_MAX_CURVE_POINTS, "maxCurvePoints", TYPE_INT32},
    {ANDROID_TONEMAP_AVAILABLE_TONE_MAP_MODES, "availableToneMapModes", TYPE_BYTE},

    {ANDROID_INFO_SUPPORTED_HARDWARE_LEVEL, "supportedHardwareLevel", TYPE_BYTE},
    {ANDROID_INFO_SUPPORTED_BUFFER_MANAGEMENT_VERSION, "supportedBufferManagementVersion", TYPE_BYTE},
    {ANDROID_INFO_DEVICE_STATE_ORIENTATIONS, "deviceStateOrientations", TYPE_INT64},
    {ANDROID_INFO_REMOTE_CAMERA, "remoteCamera", TYPE_BYTE},

    {ANDROID_BLACK_LEVEL_LOCK, "lock", TYPE_BYTE},

    {ANDROID_SYNC_MAX_LATENCY, "maxLatency", TYPE_INT32},

    {ANDROID_REPROCESS_EFFECTIVE_EXPOSURE_FACTOR, "effectiveExposureFactor", TYPE_FLOAT},
    {ANDROID_REPROCESS_MAX_CAPTURE_STALL, "maxCaptureStall", TYPE_INT32},

    {ANDROID_DEPTH_AVAILABLE_DEPTH_STREAM_CONFIGURATIONS, "availableDepthStreamConfigurations", TYPE_INT32},
    {ANDROID_DEPTH_AVAILABLE_DEPTH_MIN_FRAME_DURATIONS, "availableDepthMinFrameDurations", TYPE_INT64},
    {ANDROID_DEPTH_AVAILABLE_DEPTH_STALL_DURATIONS, "availableDepthStallDurations", TYPE_INT64},
    {ANDROID_DEPTH_DEPTH_IS_EXCLUSIVE, "depthIsExclusive", TYPE_BYTE},

    {ANDROID_LOGICAL_MULTI_CAMERA_PHYSICAL_IDS, "physicalIds", TYPE_BYTE},
    {ANDROID_LOGICAL_MULTI_CAMERA_SENSOR_SYNC_TYPE, "sensorSyncType", TYPE_BYTE},
    {ANDROID_LOGICAL_MULTI_CAMERA_ACTIVE_PHYSICAL_ID, "activePhysicalId", TYPE_BYTE},
    {ANDROID_LOGICAL_MULTI_CAMERA_ADDITIONAL_RESULTS, "additionalResults", TYPE_BYTE},

    {ANDROID_DISTORTION_CORRECTION_MODE, "mode", TYPE_BYTE},
    {ANDROID_DISTORTION_CORRECTION_AVAILABLE_MODES, "availableModes", TYPE_BYTE},

    {ANDROID_AUTOMOTIVE_LOCATION, "location", TYPE_BYTE},

    {ANDROID_AUTOMOTIVE_LENS_FACING, "facing", TYPE_BYTE},

    {ANDROID_EXTENSION_NIGHT_MODE_INDICATOR, "nightModeIndicator", TYPE_INT32},

    {ANDROID_JPEGR_AVAILABLE_JPEG_R_STREAM_CONFIGURATIONS, "availableJpegRStreamConfigurations", TYPE_INT32},
    {ANDROID_JPEGR_AVAILABLE_JPEG_R_MIN_FRAME_DURATIONS, "availableJpegRMinFrameDurations", TYPE_INT64},
    {ANDROID_JPEGR_AVAILABLE_JPEG_R_STALL_DURATIONS, "availableJpegRStallDurations", TYPE_INT64},
    {ANDROID_JPEGR_AVAILABLE_JPEG_R_STREAM_CONFIGURATIONS_MAXIMUM_RESOLUTION,
     "availableJpegRStreamConfigurationsMaximumResolution", TYPE_INT32},
    {ANDROID_JPEGR_AVAILABLE_JPEG_R_MIN_FRAME_DURATIONS_MAXIMUM_RESOLUTION,
     "availableJpegRMinFrameDurationsMaximumResolution", TYPE_INT64},
    {ANDROID_JPEGR_AVAILABLE_JPEG_R_STALL_DURATIONS_MAXIMUM_RESOLUTION, "availableJpegRStallDurationsMaximumResolution",
     TYPE_INT64},
};

// The upper 16 bits. For 0x1001d this gives 1, the section android.control.
constexpr uint32_t SectionOf(uint32_t tag) { return tag >> 16; }
// The lower 16 bits, the position of the tag within its section. For 0x1001d this gives 0x1d,
// which is 29.
constexpr uint32_t IndexOf(uint32_t tag) { return tag & 0xffff; }

// One more than the highest section number, not the number of rows: the last row is 0x21, so this
// is 34, and the gaps in the numbering count too. A higher number placed before the last row would
// leave its section outside the index.
constexpr size_t kSectionCount = std::end(kSections)[-1].number + 1;
// The exclusive limit for the index half of a platform tag, so 0 to 63 can be used. Raising it
// adds one pointer for each of the 34 sections per step, since each section gets a full row
// whether it uses it or not.
constexpr size_t kMaxTagsPerSection = 64;

// Every write asks for the type of its tag, so the answer takes no search.
constexpr auto kTagsBySectionAndIndex = [] {
  // The braces set each slot to null, and a slot that no row of kTags fills stays that way. That
  // null is how a gap, be it an unused index or a whole unused section number, is later recognised
  // as an unknown tag.
  std::array<std::array<const Tag*, kMaxTagsPerSection>, kSectionCount> tags{};
  // This runs during compilation, where an index outside the array is an error. A new row whose
  // section is 34 or more, or whose index is 64 or more, therefore stops the build instead of
  // writing out of bounds.
  for (const Tag& tag : kTags) tags[SectionOf(tag.tag)][IndexOf(tag.tag)] = &tag;
  return tags;
}();

// Null means that no vendor lookup is installed. Constant initialization puts the null in place
// before any code runs, so a lookup installed from the constructor of another static object is not
// overwritten later, whatever the order in which files are initialized. It is atomic because one
// thread may install a lookup while others ask about tags.
constinit std::atomic<platform::VendorTagLookup> vendor_tag_lookup{nullptr};

// Finds a platform tag with two comparisons and one array access, however many rows kTags has. The
// result is null for a number that the table does not list, including a gap inside a known
// section.
const Tag* FindPlatformTag(uint32_t tag) {
  // The array access below does no checking of its own, so both halves must be tested first.
  // 0x1ffff passes the first test with section 1 and fails the second with index 65535, while
  // 0x7fff0000 already fails the first.
  if (SectionOf(tag) >= kSectionCount || IndexOf(tag) >= kMaxTagsPerSection) return nullptr;
  // May still be null, for a slot that no row filled.
  return kTagsBySectionAndIndex[SectionOf(tag)][IndexOf(tag)];
}

// Asks the installed lookup about a tag in the vendor range. Null covers three cases that callers
// treat alike: the number is below the range, no lookup is installed, or the lookup does not know
// the tag.
const platform::VendorTagText* FindVendorTag(uint32_t tag) {
  // Keeps the lookup from ever being asked about a lower number, so it need not handle those, and
  // it cannot give a meaning to a platform number that kTags leaves unlisted.
  if (tag < platform::kFirstVendorTag) return nullptr;
  // Loaded once into a local, so that the pointer tested for null is the one that gets called.
  // Reading the atomic twice would let another thread clear it between the test and the call. The
  // acquire pairs with the release in SetVendorTagLookup, so whatever the installing thread
  // prepared beforehand is visible to the lookup when it runs here.
  const platform::VendorTagLookup lookup = vendor_tag_lookup.load(std::memory_order_acquire);
  // The lookup runs on the calling thread with no lock held here, so it may be entered by several
  // threads at once. The text it returns is passed on by pointer, and so it has to outlive this
  // call.
  return lookup != nullptr ? lookup(tag) : nullptr;
}

}  // namespace

const char* get_camera_metadata_section_name(uint32_t tag) {
  if (FindPlatformTag(tag) != nullptr) {
    // A linear search over the few rows of kSections. Unlike the type of a tag, the section name
    // is not held in the index, so this is the one platform query that has to search.
    for (const Section& section : kSections) {
      if (section.number == SectionOf(tag)) return section.name;
    }
  }
  // Reached for tags that the platform table does not list, and also if a listed tag has no row
  // for its section.
  const platform::VendorTagText* text = FindVendorTag(tag);
  // The string belongs to the vendor's side, which decides how long it stays valid; platform names
  // are literals and last for the whole run.
  return text != nullptr ? text->section : nullptr;
}

// Tries the platform table first, so the vendor lookup is consulted only when that has no answer.
// The result lacks the section, which get_camera_metadata_section_name supplies, and is null for
// an unknown tag.
const char* get_camera_metadata_tag_name(uint32_t tag) {
  if (const Tag* known = FindPlatformTag(tag)) return known->name;
  const platform::VendorTagText* text = FindVendorTag(tag);
  return text != nullptr ? text->name : nullptr;
}

// Uses the same order of sources as the name query, but an unknown tag gives -1 because zero and
// above are left for types. Test for -1 before using the result as an index into
// camera_metadata_type_size, where it would read before the first element.
int get_camera_metadata_tag_type(uint32_t tag) {
  if (const Tag* known = FindPlatformTag(tag)) return known->type;
  const platform::VendorTagText* text = FindVendorTag(tag);
  // The vendor's type is returned as the lookup reports it, without being compared with the known
  // TYPE_ constants here.
  return text != nullptr ? text->type : -1;
}

// Replaces the lookup for the whole process, and passing null goes back to platform tags alone.
// Nothing waits for calls already in progress: a thread that has loaded the old pointer may still
// call it after this returns, so the old function and its texts must remain usable.
void platform::SetVendorTagLookup(VendorTagLookup lookup) {
  // Release order publishes what this thread wrote before installing the lookup, such as the
  // tables it reads, to any thread whose acquire load sees the new pointer. With a relaxed store,
  // another thread could call the lookup and find those tables half filled.
  vendor_tag_lookup.store(lookup, std::memory_order_release);
}
