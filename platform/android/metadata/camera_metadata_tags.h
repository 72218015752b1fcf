// The platform's metadata tags and the values of those that hold an enumeration. A tag is its section's number in the
// upper 16 bits and an index in the lower ones. A new tag also needs its row in tag_table.cc.

#pragma once

#include <cstdint>

// Gives camera settings, results and characteristics their numeric keys, and names the values that
// some of those keys hold. Nothing runs here: a caller passes a tag to the functions of
// camera_metadata.h, which take the element type from the tag, together with a pointer to
// constants of the matching enumeration. Both numbers end up as plain bytes in a buffer that
// crosses to another process, so a number in use must keep its meaning, and gaps are not to be
// closed. The tags all lie below 0x80000000, where the vendor tags begin.
enum camera_metadata_tag : uint32_t {
  // android.colorCorrection
  ANDROID_COLOR_CORRECTION_MODE = 0x000000,                        // byte
  // A 3x3 matrix, so the count is 9. At 8 bytes for a rational that makes 72 bytes, already a
  // multiple of 8, and the entry takes 72 bytes of the data capacity.
  ANDROID_COLOR_CORRECTION_TRANSFORM = 0x000001,                   // rational
  // Four gains of 4 bytes make 16 bytes of data capacity. A single float would take none, since up
  // to 4 bytes cost nothing.
  ANDROID_COLOR_CORRECTION_GAINS = 0x000002,                       // float
  ANDROID_COLOR_CORRECTION_ABERRATION_MODE = 0x000003,             // byte
  // The count is the number of modes listed. Up to four byte values take no data capacity; a fifth
  // brings the entry to 5 bytes, which round up to 8.
  ANDROID_COLOR_CORRECTION_AVAILABLE_ABERRATION_MODES = 0x000004,  // byte
  ANDROID_COLOR_CORRECTION_COLOR_TEMPERATURE = 0x000005,           // int32
  ANDROID_COLOR_CORRECTION_COLOR_TINT = 0x000006,                  // int32

  // android.control
  ANDROID_CONTROL_AE_ANTIBANDING_MODE = 0x010000,                              // byte
  // Counts steps, not exposure values: the real change is this number times
  // ANDROID_CONTROL_AE_COMPENSATION_STEP. With a step of 1/3, a value of -6 means -2 EV.
  ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION = 0x010001,                         // int32
  ANDROID_CONTROL_AE_LOCK = 0x010002,                                          // byte
  ANDROID_CONTROL_AE_MODE = 0x010003,                                          // byte
  // Five int32 for a region: two corners and a weight. Two regions give a count of 10, not 2, and
  // take 40 bytes of data capacity. The AF and AWB regions have the same layout.
  ANDROID_CONTROL_AE_REGIONS = 0x010004,                                       // int32
  // A minimum and a maximum, so the count is 2 and the entry takes 8 bytes of data capacity.
  ANDROID_CONTROL_AE_TARGET_FPS_RANGE = 0x010005,                              // int32
  ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER = 0x010006,                            // byte
  ANDROID_CONTROL_AF_MODE = 0x010007,                                          // byte
  ANDROID_CONTROL_AF_REGIONS = 0x010008,                                       // int32
  ANDROID_CONTROL_AF_TRIGGER = 0x010009,                                       // byte
  ANDROID_CONTROL_AWB_LOCK = 0x01000a,                                         // byte
  ANDROID_CONTROL_AWB_MODE = 0x01000b,                                         // byte
  ANDROID_CONTROL_AWB_REGIONS = 0x01000c,                                      // int32
  ANDROID_CONTROL_CAPTURE_INTENT = 0x01000d,                                   // byte
  ANDROID_CONTROL_EFFECT_MODE = 0x01000e,                                      // byte
  // Decides which of the other control tags count. A scene mode, for example, has an effect only
  // while this holds ANDROID_CONTROL_MODE_USE_SCENE_MODE.
  ANDROID_CONTROL_MODE = 0x01000f,                                             // byte
  ANDROID_CONTROL_SCENE_MODE = 0x010010,                                       // byte
  ANDROID_CONTROL_VIDEO_STABILIZATION_MODE = 0x010011,                         // byte
  ANDROID_CONTROL_AE_AVAILABLE_ANTIBANDING_MODES = 0x010012,                   // byte
  ANDROID_CONTROL_AE_AVAILABLE_MODES = 0x010013,                               // byte
  // Pairs of minimum and maximum laid end to end, so the number of ranges is half the count. Three
  // ranges are 6 int32, or 24 bytes.
  ANDROID_CONTROL_AE_AVAILABLE_TARGET_FPS_RANGES = 0x010014,                   // int32
  ANDROID_CONTROL_AE_COMPENSATION_RANGE = 0x010015,                            // int32
  // A rational keeps steps such as 1/3 exact, which a float could not.
  ANDROID_CONTROL_AE_COMPENSATION_STEP = 0x010016,                             // rational
  ANDROID_CONTROL_AF_AVAILABLE_MODES = 0x010017,                               // byte
  // Lists values of ANDROID_CONTROL_EFFECT_MODE, though unlike its neighbours the name leaves out
  // the word MODE.
  ANDROID_CONTROL_AVAILABLE_EFFECTS = 0x010018,                                // byte
  ANDROID_CONTROL_AVAILABLE_SCENE_MODES = 0x010019,                            // byte
  ANDROID_CONTROL_AVAILABLE_VIDEO_STABILIZATION_MODES = 0x01001a,              // byte
  ANDROID_CONTROL_AWB_AVAILABLE_MODES = 0x01001b,                              // byte
  // Three limits in the order AE, AWB, AF, which is not the order of the region tags above. Three
  // int32 are 12 bytes, rounded up to 16 of data capacity.
  ANDROID_CONTROL_MAX_REGIONS = 0x01001c,                                      // int32
  // The index jumps from 0x1c to 0x1f. As the values are written out, a gap has no effect on the
  // tags after it; letting them count up by themselves would renumber them.
  ANDROID_CONTROL_AE_STATE = 0x01001f,                                         // byte
  ANDROID_CONTROL_AF_STATE = 0x010020,                                         // byte
  ANDROID_CONTROL_AF_TRIGGER_ID = 0x010021,                                    // int32
  ANDROID_CONTROL_AWB_STATE = 0x010022,                                        // byte
  // Five int32 for a configuration: width, height, lowest and highest frame rate, and batch size.
  // One configuration is 20 bytes and takes 24 after rounding; two are 40 bytes and take exactly
  // 40.
  ANDROID_CONTROL_AVAILABLE_HIGH_SPEED_VIDEO_CONFIGURATIONS = 0x010023,        // int32
  ANDROID_CONTROL_AE_LOCK_AVAILABLE = 0x010024,                                // byte
  ANDROID_CONTROL_AWB_LOCK_AVAILABLE = 0x010025,                               // byte
  ANDROID_CONTROL_AVAILABLE_MODES = 0x010026,                                  // byte
  ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST_RANGE = 0x010027,                 // int32
  ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST = 0x010028,                       // int32
  ANDROID_CONTROL_ENABLE_ZSL = 0x010029,                                       // byte
  ANDROID_CONTROL_AVAILABLE_EXTENDED_SCENE_MODE_MAX_SIZES = 0x01002b,          // int32
  ANDROID_CONTROL_AVAILABLE_EXTENDED_SCENE_MODE_ZOOM_RATIO_RANGES = 0x01002c,  // float
  ANDROID_CONTROL_EXTENDED_SCENE_MODE = 0x01002d,                              // byte
  // Two floats, the smallest and the largest ratio, take 8 bytes of data capacity. The ratio in
  // use, in the next tag, is one float and takes none.
  ANDROID_CONTROL_ZOOM_RATIO_RANGE = 0x01002e,                                 // float
  ANDROID_CONTROL_ZOOM_RATIO = 0x01002f,                                       // float
  ANDROID_CONTROL_SETTINGS_OVERRIDE = 0x010034,                                // int32
  ANDROID_CONTROL_AVAILABLE_SETTINGS_OVERRIDES = 0x010035,                     // int32
  ANDROID_CONTROL_SETTINGS_OVERRIDING_FRAME_NUMBER = 0x010036,                 // int32
  ANDROID_CONTROL_LOW_LIGHT_BOOST_INFO_LUMINANCE_RANGE = 0x01003a,             // float

  // android.edge
  ANDROID_EDGE_MODE = 0x030000,                  // byte
  ANDROID_EDGE_AVAILABLE_EDGE_MODES = 0x030002,  // byte

  // android.flash
  ANDROID_FLASH_MODE = 0x040002,                           // byte
  ANDROID_FLASH_STATE = 0x040005,                          // byte
  ANDROID_FLASH_STRENGTH_LEVEL = 0x040006,                 // int32
  ANDROID_FLASH_SINGLE_STRENGTH_DEFAULT_LEVEL = 0x040007,  // int32
  ANDROID_FLASH_SINGLE_STRENGTH_MAX_LEVEL = 0x040008,      // int32
  ANDROID_FLASH_TORCH_STRENGTH_DEFAULT_LEVEL = 0x040009,   // int32
  ANDROID_FLASH_TORCH_STRENGTH_MAX_LEVEL = 0x04000a,       // int32

  // android.flash.info
  ANDROID_FLASH_INFO_AVAILABLE = 0x050000,               // byte
  // Section 0x05 is android.flash.info, with a number of its own. Code that picks out the flash
  // tags by comparing the upper 16 bits with 0x04 does not get these, and has to test for both
  // sections. The same holds for the info sections of lens, sensor and statistics.
  ANDROID_FLASH_INFO_STRENGTH_MAXIMUM_LEVEL = 0x050002,  // int32
  ANDROID_FLASH_INFO_STRENGTH_DEFAULT_LEVEL = 0x050003,  // int32

  // android.hotPixel
  ANDROID_HOT_PIXEL_MODE = 0x060000,                       // byte
  ANDROID_HOT_PIXEL_AVAILABLE_HOT_PIXEL_MODES = 0x060001,  // byte

  // android.jpeg
  ANDROID_JPEG_GPS_COORDINATES = 0x070000,            // double
  // Text stored as bytes. The count is a number of bytes, so whether a closing zero belongs to the
  // data depends on the count that the writer passes.
  ANDROID_JPEG_GPS_PROCESSING_METHOD = 0x070001,      // byte
  // One int64 is 8 bytes, over the limit of 4, so even a single value takes data capacity. That is
  // true of all int64, double and rational tags.
  ANDROID_JPEG_GPS_TIMESTAMP = 0x070002,              // int64
  ANDROID_JPEG_ORIENTATION = 0x070003,                // int32
  ANDROID_JPEG_QUALITY = 0x070004,                    // byte
  ANDROID_JPEG_THUMBNAIL_QUALITY = 0x070005,          // byte
  ANDROID_JPEG_THUMBNAIL_SIZE = 0x070006,             // int32
  // Pairs of width and height, so the count is twice the number of sizes. The pair 0, 0 stands for
  // no thumbnail and is a real element of the list.
  ANDROID_JPEG_AVAILABLE_THUMBNAIL_SIZES = 0x070007,  // int32
  ANDROID_JPEG_MAX_SIZE = 0x070008,                   // int32

  // android.lens
  ANDROID_LENS_APERTURE = 0x080000,                                  // float
  ANDROID_LENS_FILTER_DENSITY = 0x080001,                            // float
  ANDROID_LENS_FOCAL_LENGTH = 0x080002,                              // float
  ANDROID_LENS_FOCUS_DISTANCE = 0x080003,                            // float
  ANDROID_LENS_OPTICAL_STABILIZATION_MODE = 0x080004,                // byte
  ANDROID_LENS_FACING = 0x080005,                                    // byte
  ANDROID_LENS_POSE_ROTATION = 0x080006,                             // float
  ANDROID_LENS_POSE_TRANSLATION = 0x080007,                          // float
  ANDROID_LENS_FOCUS_RANGE = 0x080008,                               // float
  ANDROID_LENS_STATE = 0x080009,                                     // byte
  // Five floats are 20 bytes and take 24 of data capacity. Code that adds up raw byte counts to
  // size a buffer would come out 4 bytes short here.
  ANDROID_LENS_INTRINSIC_CALIBRATION = 0x08000a,                     // float
  ANDROID_LENS_POSE_REFERENCE = 0x08000c,                            // byte
  ANDROID_LENS_DISTORTION = 0x08000d,                                // float
  ANDROID_LENS_DISTORTION_MAXIMUM_RESOLUTION = 0x08000e,             // float
  ANDROID_LENS_INTRINSIC_CALIBRATION_MAXIMUM_RESOLUTION = 0x08000f,  // float

  // android.lens.info
  ANDROID_LENS_INFO_AVAILABLE_APERTURES = 0x090000,              // float
  ANDROID_LENS_INFO_AVAILABLE_FILTER_DENSITIES = 0x090001,       // float
  ANDROID_LENS_INFO_AVAILABLE_FOCAL_LENGTHS = 0x090002,          // float
  ANDROID_LENS_INFO_AVAILABLE_OPTICAL_STABILIZATION = 0x090003,  // byte
  ANDROID_LENS_INFO_HYPERFOCAL_DISTANCE = 0x090004,              // float
  ANDROID_LENS_INFO_MINIMUM_FOCUS_DISTANCE = 0x090005,           // float
  // Columns and rows of the shading map. Together they fix the count of
  // ANDROID_STATISTICS_LENS_SHADING_MAP, so the two tags have to agree.
  ANDROID_LENS_INFO_SHADING_MAP_SIZE = 0x090006,                 // int32
  ANDROID_LENS_INFO_FOCUS_DISTANCE_CALIBRATION = 0x090007,       // byte

  // android.noiseReduction
  ANDROID_NOISE_REDUCTION_MODE = 0x0a0000,                             // byte
  ANDROID_NOISE_REDUCTION_AVAILABLE_NOISE_REDUCTION_MODES = 0x0a0002,  // byte

  // android.request
  ANDROID_REQUEST_MAX_NUM_OUTPUT_STREAMS = 0x0c0006,                     // int32
  ANDROID_REQUEST_MAX_NUM_INPUT_STREAMS = 0x0c0008,                      // int32
  ANDROID_REQUEST_PIPELINE_DEPTH = 0x0c0009,                             // byte
  ANDROID_REQUEST_PIPELINE_MAX_DEPTH = 0x0c000a,                         // byte
  ANDROID_REQUEST_PARTIAL_RESULT_COUNT = 0x0c000b,                       // int32
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES = 0x0c000c,                     // byte
  // Holds tags as data. They are stored as int32 while a tag is a uint32_t, so a vendor tag comes
  // out negative: 0x80000000 reads as -2147483648. Cast back to uint32_t before comparing or
  // looking it up. Platform tags stay positive; ANDROID_CONTROL_MODE, for one, reads as 65551. The
  // other lists of keys below work the same way.
  ANDROID_REQUEST_AVAILABLE_REQUEST_KEYS = 0x0c000d,                     // int32
  ANDROID_REQUEST_AVAILABLE_RESULT_KEYS = 0x0c000e,                      // int32
  ANDROID_REQUEST_AVAILABLE_CHARACTERISTICS_KEYS = 0x0c000f,             // int32
  ANDROID_REQUEST_AVAILABLE_SESSION_KEYS = 0x0c0010,                     // int32
  ANDROID_REQUEST_AVAILABLE_PHYSICAL_CAMERA_REQUEST_KEYS = 0x0c0011,     // int32
  ANDROID_REQUEST_AVAILABLE_DYNAMIC_RANGE_PROFILES_MAP = 0x0c0013,       // int64
  ANDROID_REQUEST_RECOMMENDED_TEN_BIT_DYNAMIC_RANGE_PROFILE = 0x0c0014,  // int64

  // android.scaler
  ANDROID_SCALER_CROP_REGION = 0x0d0000,                                             // int32
  ANDROID_SCALER_AVAILABLE_MAX_DIGITAL_ZOOM = 0x0d0004,                              // float
  // Records of varying length: an input format, the number of its output formats, then those
  // formats. A reader has to walk it from the start, and check each number against what is left of
  // the count.
  ANDROID_SCALER_AVAILABLE_INPUT_OUTPUT_FORMATS_MAP = 0x0d0009,                      // int32
  // Four int32 for a configuration: format, width, height and direction. The direction is a value
  // of camera_metadata_enum_android_scaler_available_stream_configurations. Ten configurations
  // give a count of 40 and take 160 bytes.
  ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS = 0x0d000a,                         // int32
  // Four int64 for a record: format, width, height and nanoseconds. The first three match a
  // configuration in the tag above but are widened here, since an entry has a single element type.
  // A record takes 32 bytes, twice the size of a configuration.
  ANDROID_SCALER_AVAILABLE_MIN_FRAME_DURATIONS = 0x0d000b,                           // int64
  ANDROID_SCALER_AVAILABLE_STALL_DURATIONS = 0x0d000c,                               // int64
  ANDROID_SCALER_CROPPING_TYPE = 0x0d000d,                                           // byte
  ANDROID_SCALER_AVAILABLE_RECOMMENDED_STREAM_CONFIGURATIONS = 0x0d000e,             // int32
  ANDROID_SCALER_AVAILABLE_ROTATE_AND_CROP_MODES = 0x0d0010,                         // byte
  ANDROID_SCALER_ROTATE_AND_CROP = 0x0d0011,                                         // byte
  ANDROID_SCALER_DEFAULT_SECURE_IMAGE_SIZE = 0x0d0012,                               // int32
  ANDROID_SCALER_PHYSICAL_CAMERA_MULTI_RESOLUTION_STREAM_CONFIGURATIONS = 0x0d0013,  // int32
  // Same layout as the tag without the suffix, for streams that are used while
  // ANDROID_SENSOR_PIXEL_MODE asks for maximum resolution. The two lists are separate entries, so
  // a lookup must choose by pixel mode.
  ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS_MAXIMUM_RESOLUTION = 0x0d0014,      // int32
  ANDROID_SCALER_AVAILABLE_MIN_FRAME_DURATIONS_MAXIMUM_RESOLUTION = 0x0d0015,        // int64
  ANDROID_SCALER_AVAILABLE_STALL_DURATIONS_MAXIMUM_RESOLUTION = 0x0d0016,            // int64
  ANDROID_SCALER_MULTI_RESOLUTION_STREAM_SUPPORTED = 0x0d0018,                       // byte
  ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES = 0x0d001a,                              // int64
  ANDROID_SCALER_RAW_CROP_REGION = 0x0d001b,                                         // int32
  ANDROID_SCALER_TAG1C = 0x0d001c,                                                   // int32

  // android.sensor
  ANDROID_SENSOR_EXPOSURE_TIME = 0x0e0000,                 // int64
  ANDROID_SENSOR_FRAME_DURATION = 0x0e0001,                // int64
  ANDROID_SENSOR_SENSITIVITY = 0x0e0002,                   // int32
  ANDROID_SENSOR_REFERENCE_ILLUMINANT1 = 0x0e0003,         // byte
  ANDROID_SENSOR_REFERENCE_ILLUMINANT2 = 0x0e0004,         // byte
  // The first of six 3x3 matrices of rationals. Each has a count of 9 and takes 72 bytes, so a
  // buffer with all six needs 432 bytes of data capacity for them. The digit at the end of a name
  // ties a matrix to the reference illuminant with that digit.
  ANDROID_SENSOR_CALIBRATION_TRANSFORM1 = 0x0e0005,        // rational
  ANDROID_SENSOR_CALIBRATION_TRANSFORM2 = 0x0e0006,        // rational
  ANDROID_SENSOR_COLOR_TRANSFORM1 = 0x0e0007,              // rational
  ANDROID_SENSOR_COLOR_TRANSFORM2 = 0x0e0008,              // rational
  ANDROID_SENSOR_FORWARD_MATRIX1 = 0x0e0009,               // rational
  ANDROID_SENSOR_FORWARD_MATRIX2 = 0x0e000a,               // rational
  // Four int32, one for each position in the 2x2 block of the colour filter, in reading order: 16
  // bytes.
  ANDROID_SENSOR_BLACK_LEVEL_PATTERN = 0x0e000c,           // int32
  ANDROID_SENSOR_MAX_ANALOG_SENSITIVITY = 0x0e000d,        // int32
  ANDROID_SENSOR_ORIENTATION = 0x0e000e,                   // int32
  // Nanoseconds in the clock that ANDROID_SENSOR_INFO_TIMESTAMP_SOURCE names. Without that tag it
  // can't be told whether the value may be compared with the time of other sensors.
  ANDROID_SENSOR_TIMESTAMP = 0x0e0010,                     // int64
  ANDROID_SENSOR_NEUTRAL_COLOR_POINT = 0x0e0012,           // rational
  // Two doubles for a colour channel, a scale and an offset. Four channels give a count of 8 and
  // take 64 bytes.
  ANDROID_SENSOR_NOISE_PROFILE = 0x0e0013,                 // double
  ANDROID_SENSOR_GREEN_SPLIT = 0x0e0016,                   // float
  // Four int32, one for each colour channel. They matter only in the test pattern mode
  // ANDROID_SENSOR_TEST_PATTERN_MODE_SOLID_COLOR.
  ANDROID_SENSOR_TEST_PATTERN_DATA = 0x0e0017,             // int32
  ANDROID_SENSOR_TEST_PATTERN_MODE = 0x0e0018,             // int32
  ANDROID_SENSOR_AVAILABLE_TEST_PATTERN_MODES = 0x0e0019,  // int32
  ANDROID_SENSOR_ROLLING_SHUTTER_SKEW = 0x0e001a,          // int64
  ANDROID_SENSOR_DYNAMIC_BLACK_LEVEL = 0x0e001c,           // float
  ANDROID_SENSOR_DYNAMIC_WHITE_LEVEL = 0x0e001d,           // int32
  ANDROID_SENSOR_PIXEL_MODE = 0x0e0020,                    // byte
  // Not a time, despite the name: a byte that tells whether readout timestamps are supported, with
  // the values of camera_metadata_enum_android_sensor_readout_timestamp. Reading it through the
  // int64 pointer of an entry would go past its single byte.
  ANDROID_SENSOR_READOUT_TIMESTAMP = 0x0e0022,             // byte

  // android.sensor.info
  ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE = 0x0f0000,                                    // int32
  ANDROID_SENSOR_INFO_SENSITIVITY_RANGE = 0x0f0001,                                    // int32
  ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT = 0x0f0002,                             // byte
  // The shortest and the longest time, two int64, so 16 bytes of data capacity. The sensitivity
  // range has the same form in int32 and takes 8.
  ANDROID_SENSOR_INFO_EXPOSURE_TIME_RANGE = 0x0f0003,                                  // int64
  ANDROID_SENSOR_INFO_MAX_FRAME_DURATION = 0x0f0004,                                   // int64
  ANDROID_SENSOR_INFO_PHYSICAL_SIZE = 0x0f0005,                                        // float
  ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE = 0x0f0006,                                     // int32
  ANDROID_SENSOR_INFO_WHITE_LEVEL = 0x0f0007,                                          // int32
  ANDROID_SENSOR_INFO_TIMESTAMP_SOURCE = 0x0f0008,                                     // byte
  ANDROID_SENSOR_INFO_LENS_SHADING_APPLIED = 0x0f0009,                                 // byte
  ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE = 0x0f000a,                     // int32
  ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE_MAXIMUM_RESOLUTION = 0x0f000b,                 // int32
  ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE_MAXIMUM_RESOLUTION = 0x0f000c,                  // int32
  ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE_MAXIMUM_RESOLUTION = 0x0f000d,  // int32
  ANDROID_SENSOR_INFO_BINNING_FACTOR = 0x0f000e,                                       // int32

  // android.shading
  ANDROID_SHADING_MODE = 0x100000,             // byte
  ANDROID_SHADING_AVAILABLE_MODES = 0x100002,  // byte

  // android.statistics
  ANDROID_STATISTICS_FACE_DETECT_MODE = 0x110000,       // byte
  ANDROID_STATISTICS_HOT_PIXEL_MAP_MODE = 0x110003,     // byte
  // Ids, landmarks, rectangles and scores run in parallel: face n is at place n in all four. Their
  // strides differ, with 1 id, 6 landmark coordinates, 4 rectangle coordinates and 1 score for a
  // face. Three faces give counts of 3, 18, 12 and 3, and take 16, 72, 48 and 0 bytes of data
  // capacity.
  ANDROID_STATISTICS_FACE_IDS = 0x110004,               // int32
  ANDROID_STATISTICS_FACE_LANDMARKS = 0x110005,         // int32
  ANDROID_STATISTICS_FACE_RECTANGLES = 0x110006,        // int32
  ANDROID_STATISTICS_FACE_SCORES = 0x110007,            // byte
  // Four floats, one for each colour channel, for every cell of the map. A map of 17 by 13 cells
  // has 221 cells, hence a count of 884 and 3536 bytes, which makes this one of the larger entries
  // to plan capacity for.
  ANDROID_STATISTICS_LENS_SHADING_MAP = 0x11000b,       // float
  ANDROID_STATISTICS_SCENE_FLICKER = 0x11000e,          // byte
  ANDROID_STATISTICS_HOT_PIXEL_MAP = 0x11000f,          // int32
  ANDROID_STATISTICS_LENS_SHADING_MAP_MODE = 0x110010,  // byte
  ANDROID_STATISTICS_OIS_DATA_MODE = 0x110011,          // byte
  // Goes with the x and y shifts below: sample n is at place n in all three, so their counts
  // should be equal. The sizes are not, since a timestamp has 8 bytes and a shift 4. Five samples
  // take 40 bytes here and 24 for each shift tag, where 20 is rounded up.
  ANDROID_STATISTICS_OIS_TIMESTAMPS = 0x110012,         // int64
  ANDROID_STATISTICS_OIS_X_SHIFTS = 0x110013,           // float
  ANDROID_STATISTICS_OIS_Y_SHIFTS = 0x110014,           // float

  // android.statistics.info
  ANDROID_STATISTICS_INFO_AVAILABLE_FACE_DETECT_MODES = 0x120000,       // byte
  ANDROID_STATISTICS_INFO_MAX_FACE_COUNT = 0x120002,                    // int32
  ANDROID_STATISTICS_INFO_AVAILABLE_HOT_PIXEL_MAP_MODES = 0x120006,     // byte
  ANDROID_STATISTICS_INFO_AVAILABLE_LENS_SHADING_MAP_MODES = 0x120007,  // byte
  ANDROID_STATISTICS_INFO_AVAILABLE_OIS_DATA_MODES = 0x120008,          // byte

  // android.tonemap
  ANDROID_TONEMAP_CURVE_BLUE = 0x130000,                // float
  // Points as pairs of input and output, so the count is twice the number of points. A curve of 64
  // points has a count of 128 and takes 512 bytes; red, green and blue together take 1536.
  ANDROID_TONEMAP_CURVE_GREEN = 0x130001,               // float
  ANDROID_TONEMAP_CURVE_RED = 0x130002,                 // float
  ANDROID_TONEMAP_MODE = 0x130003,                      // byte
  // Counts points, not floats. Compare it with half the count of a curve.
  ANDROID_TONEMAP_MAX_CURVE_POINTS = 0x130004,          // int32
  ANDROID_TONEMAP_AVAILABLE_TONE_MAP_MODES = 0x130005,  // byte

  // android.info
  ANDROID_INFO_SUPPORTED_HARDWARE_LEVEL = 0x150000,             // byte
  ANDROID_INFO_SUPPORTED_BUFFER_MANAGEMENT_VERSION = 0x150002,  // byte
  // Pairs of a device state and the sensor orientation in it, so the count is even and a pair
  // takes 16 bytes.
  ANDROID_INFO_DEVICE_STATE_ORIENTATIONS = 0x150003,            // int64
  ANDROID_INFO_REMOTE_CAMERA = 0x150006,                        // byte

  // android.blackLevel
  ANDROID_BLACK_LEVEL_LOCK = 0x160000,  // byte

  // android.sync
  ANDROID_SYNC_MAX_LATENCY = 0x170001,  // int32

  // android.reprocess
  ANDROID_REPROCESS_EFFECTIVE_EXPOSURE_FACTOR = 0x180000,  // float
  ANDROID_REPROCESS_MAX_CAPTURE_STALL = 0x180001,          // int32

  // android.depth
  ANDROID_DEPTH_AVAILABLE_DEPTH_STREAM_CONFIGURATIONS = 0x190001,  // int32
  ANDROID_DEPTH_AVAILABLE_DEPTH_MIN_FRAME_DURATIONS = 0x190002,    // int64
  ANDROID_DEPTH_AVAILABLE_DEPTH_STALL_DURATIONS = 0x190003,        // int64
  ANDROID_DEPTH_DEPTH_IS_EXCLUSIVE = 0x190004,                     // byte

  // android.logicalMultiCamera
  ANDROID_LOGICAL_MULTI_CAMERA_PHYSICAL_IDS = 0x1a0000,        // byte
  ANDROID_LOGICAL_MULTI_CAMERA_SENSOR_SYNC_TYPE = 0x1a0001,    // byte
  // The id as text, not as a number, since camera ids are strings. A short id of up to 4 bytes,
  // closing zero included, takes no data capacity.
  ANDROID_LOGICAL_MULTI_CAMERA_ACTIVE_PHYSICAL_ID = 0x1a0002,  // byte
  ANDROID_LOGICAL_MULTI_CAMERA_ADDITIONAL_RESULTS = 0x1a0004,  // byte

  // android.distortionCorrection
  ANDROID_DISTORTION_CORRECTION_MODE = 0x1b0000,             // byte
  ANDROID_DISTORTION_CORRECTION_AVAILABLE_MODES = 0x1b0001,  // byte

  // android.automotive
  ANDROID_AUTOMOTIVE_LOCATION = 0x1e0000,  // byte

  // android.automotive.lens
  ANDROID_AUTOMOTIVE_LENS_FACING = 0x1f0000,  // byte

  // android.extension
  ANDROID_EXTENSION_NIGHT_MODE_INDICATOR = 0x200002,  // int32

  // android.jpegr
  ANDROID_JPEGR_AVAILABLE_JPEG_R_STREAM_CONFIGURATIONS = 0x210000,                     // int32
  // The three kinds of list, for configurations, minimum frame durations and stall durations, are
  // laid out like those of android.scaler: four int32 for a configuration and four int64 for a
  // duration.
  ANDROID_JPEGR_AVAILABLE_JPEG_R_MIN_FRAME_DURATIONS = 0x210001,                       // int64
  ANDROID_JPEGR_AVAILABLE_JPEG_R_STALL_DURATIONS = 0x210002,                           // int64
  ANDROID_JPEGR_AVAILABLE_JPEG_R_STREAM_CONFIGURATIONS_MAXIMUM_RESOLUTION = 0x210003,  // int32
  ANDROID_JPEGR_AVAILABLE_JPEG_R_MIN_FRAME_DURATIONS_MAXIMUM_RESOLUTION = 0x210004,    // int64
  ANDROID_JPEGR_AVAILABLE_JPEG_R_STALL_DURATIONS_MAXIMUM_RESOLUTION = 0x210005,        // int64
};

// Each enumeration has the element type of its tag, so that a constant can be written as it is. Tags that list what is
// available use the values of the tag that they list.

enum camera_metadata_enum_android_color_correction_mode : uint8_t {
  // With no values written, the constants count from 0: this one is 0, FAST is 1 and HIGH_QUALITY
  // is 2. Here and in the lists below, a new name goes after the last counted one. Put in the
  // middle, it would shift the numbers behind it, and bytes already written would change their
  // meaning.
  ANDROID_COLOR_CORRECTION_MODE_TRANSFORM_MATRIX,
  ANDROID_COLOR_CORRECTION_MODE_FAST,
  ANDROID_COLOR_CORRECTION_MODE_HIGH_QUALITY,
};
using camera_metadata_enum_android_color_correction_mode_t = camera_metadata_enum_android_color_correction_mode;

// FAST and HIGH_QUALITY are 1 and 2 as in the mode above, but 0 is off here and a transform matrix
// there, so the two types can't stand in for each other.
enum camera_metadata_enum_android_color_correction_aberration_mode : uint8_t {
  ANDROID_COLOR_CORRECTION_ABERRATION_MODE_OFF,
  ANDROID_COLOR_CORRECTION_ABERRATION_MODE_FAST,
  ANDROID_COLOR_CORRECTION_ABERRATION_MODE_HIGH_QUALITY,
};
using camera_metadata_enum_android_color_correction_aberration_mode_t =
    camera_metadata_enum_android_color_correction_aberration_mode;

// 50 Hz is 1 and 60 Hz is 2, the same numbers as in
// camera_metadata_enum_android_statistics_scene_flicker. AUTO, which is 3, has no counterpart
// there.
enum camera_metadata_enum_android_control_ae_antibanding_mode : uint8_t {
  ANDROID_CONTROL_AE_ANTIBANDING_MODE_OFF,
  ANDROID_CONTROL_AE_ANTIBANDING_MODE_50HZ,
  ANDROID_CONTROL_AE_ANTIBANDING_MODE_60HZ,
  ANDROID_CONTROL_AE_ANTIBANDING_MODE_AUTO,
};
using camera_metadata_enum_android_control_ae_antibanding_mode_t =
    camera_metadata_enum_android_control_ae_antibanding_mode;

enum camera_metadata_enum_android_control_ae_lock : uint8_t {
  ANDROID_CONTROL_AE_LOCK_OFF,
  ANDROID_CONTROL_AE_LOCK_ON,
};
using camera_metadata_enum_android_control_ae_lock_t = camera_metadata_enum_android_control_ae_lock;

// With OFF, exposure time and sensitivity come from the request. The values 1 to 6 all leave auto
// exposure running and differ mainly in what they do with the flash, so a test for running auto
// exposure is "not OFF", not "equal to ON".
enum camera_metadata_enum_android_control_ae_mode : uint8_t {
  ANDROID_CONTROL_AE_MODE_OFF,
  ANDROID_CONTROL_AE_MODE_ON,
  ANDROID_CONTROL_AE_MODE_ON_AUTO_FLASH,
  ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH,
  ANDROID_CONTROL_AE_MODE_ON_AUTO_FLASH_REDEYE,
  ANDROID_CONTROL_AE_MODE_ON_EXTERNAL_FLASH,
  ANDROID_CONTROL_AE_MODE_ON_LOW_LIGHT_BOOST_BRIGHTNESS_PRIORITY,
};
using camera_metadata_enum_android_control_ae_mode_t = camera_metadata_enum_android_control_ae_mode;

// CANCEL is 2 and is a request of its own. Code that takes a value other than IDLE for a start
// would begin a metering sequence where one is to be ended.
enum camera_metadata_enum_android_control_ae_precapture_trigger : uint8_t {
  ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_IDLE,
  ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START,
  ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_CANCEL,
};
using camera_metadata_enum_android_control_ae_precapture_trigger_t =
    camera_metadata_enum_android_control_ae_precapture_trigger;

// The two continuous modes, 3 and 4, focus by themselves; AUTO and MACRO scan when
// ANDROID_CONTROL_AF_TRIGGER says so. AUTO is therefore not the mode that keeps focusing.
enum camera_metadata_enum_android_control_af_mode : uint8_t {
  ANDROID_CONTROL_AF_MODE_OFF,
  ANDROID_CONTROL_AF_MODE_AUTO,
  ANDROID_CONTROL_AF_MODE_MACRO,
  ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO,
  ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE,
  ANDROID_CONTROL_AF_MODE_EDOF,
};
using camera_metadata_enum_android_control_af_mode_t = camera_metadata_enum_android_control_af_mode;

enum camera_metadata_enum_android_control_af_trigger : uint8_t {
  ANDROID_CONTROL_AF_TRIGGER_IDLE,
  ANDROID_CONTROL_AF_TRIGGER_START,
  ANDROID_CONTROL_AF_TRIGGER_CANCEL,
};
using camera_metadata_enum_android_control_af_trigger_t = camera_metadata_enum_android_control_af_trigger;

enum camera_metadata_enum_android_control_awb_lock : uint8_t {
  ANDROID_CONTROL_AWB_LOCK_OFF,
  ANDROID_CONTROL_AWB_LOCK_ON,
};
using camera_metadata_enum_android_control_awb_lock_t = camera_metadata_enum_android_control_awb_lock;

// OFF is 0 and AUTO is 1. The values 2 to 8 are fixed light sources, under which white balance
// does not adapt.
enum camera_metadata_enum_android_control_awb_mode : uint8_t {
  ANDROID_CONTROL_AWB_MODE_OFF,
  ANDROID_CONTROL_AWB_MODE_AUTO,
  ANDROID_CONTROL_AWB_MODE_INCANDESCENT,
  ANDROID_CONTROL_AWB_MODE_FLUORESCENT,
  ANDROID_CONTROL_AWB_MODE_WARM_FLUORESCENT,
  ANDROID_CONTROL_AWB_MODE_DAYLIGHT,
  ANDROID_CONTROL_AWB_MODE_CLOUDY_DAYLIGHT,
  ANDROID_CONTROL_AWB_MODE_TWILIGHT,
  ANDROID_CONTROL_AWB_MODE_SHADE,
};
using camera_metadata_enum_android_control_awb_mode_t = camera_metadata_enum_android_control_awb_mode;

// CUSTOM is 0, so a zero byte is a valid intent and not the same as an entry that is absent.
enum camera_metadata_enum_android_control_capture_intent : uint8_t {
  ANDROID_CONTROL_CAPTURE_INTENT_CUSTOM,
  ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW,
  ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE,
  ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_RECORD,
  ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_SNAPSHOT,
  ANDROID_CONTROL_CAPTURE_INTENT_ZERO_SHUTTER_LAG,
  ANDROID_CONTROL_CAPTURE_INTENT_MANUAL,
  ANDROID_CONTROL_CAPTURE_INTENT_MOTION_TRACKING,
};
using camera_metadata_enum_android_control_capture_intent_t = camera_metadata_enum_android_control_capture_intent;

enum camera_metadata_enum_android_control_effect_mode : uint8_t {
  ANDROID_CONTROL_EFFECT_MODE_OFF,
  ANDROID_CONTROL_EFFECT_MODE_MONO,
  ANDROID_CONTROL_EFFECT_MODE_NEGATIVE,
  ANDROID_CONTROL_EFFECT_MODE_SOLARIZE,
  ANDROID_CONTROL_EFFECT_MODE_SEPIA,
  ANDROID_CONTROL_EFFECT_MODE_POSTERIZE,
  ANDROID_CONTROL_EFFECT_MODE_WHITEBOARD,
  ANDROID_CONTROL_EFFECT_MODE_BLACKBOARD,
  ANDROID_CONTROL_EFFECT_MODE_AQUA,
};
using camera_metadata_enum_android_control_effect_mode_t = camera_metadata_enum_android_control_effect_mode;

// OFF is 0 and OFF_KEEP_STATE is 3, so a test for automatic control has to exclude both. The
// values 2 and 4 hand over to ANDROID_CONTROL_SCENE_MODE and ANDROID_CONTROL_EXTENDED_SCENE_MODE.
enum camera_metadata_enum_android_control_mode : uint8_t {
  ANDROID_CONTROL_MODE_OFF,
  ANDROID_CONTROL_MODE_AUTO,
  ANDROID_CONTROL_MODE_USE_SCENE_MODE,
  ANDROID_CONTROL_MODE_OFF_KEEP_STATE,
  ANDROID_CONTROL_MODE_USE_EXTENDED_SCENE_MODE,
};
using camera_metadata_enum_android_control_mode_t = camera_metadata_enum_android_control_mode;

// Counts from 0 to 6, then jumps to a range for the device's own modes. START and END are both
// part of it, which makes 28 values from 100 to 127. A new common mode goes after NIGHT_PORTRAIT,
// as 7; behind END it would be 128.
enum camera_metadata_enum_android_control_scene_mode : uint8_t {
  ANDROID_CONTROL_SCENE_MODE_DISABLED,
  ANDROID_CONTROL_SCENE_MODE_FACE_PRIORITY,
  ANDROID_CONTROL_SCENE_MODE_ACTION,
  ANDROID_CONTROL_SCENE_MODE_PORTRAIT,
  ANDROID_CONTROL_SCENE_MODE_LANDSCAPE,
  ANDROID_CONTROL_SCENE_MODE_NIGHT,
  ANDROID_CONTROL_SCENE_MODE_NIGHT_PORTRAIT,
  ANDROID_CONTROL_SCENE_MODE_DEVICE_CUSTOM_START = 100,
  ANDROID_CONTROL_SCENE_MODE_DEVICE_CUSTOM_END = 127,
};
using camera_metadata_enum_android_control_scene_mode_t = camera_metadata_enum_android_control_scene_mode;

enum camera_metadata_enum_android_control_video_stabilization_mode : uint8_t {
  ANDROID_CONTROL_VIDEO_STABILIZATION_MODE_OFF,
  ANDROID_CONTROL_VIDEO_STABILIZATION_MODE_ON,
  ANDROID_CONTROL_VIDEO_STABILIZATION_MODE_PREVIEW_STABILIZATION,
};
using camera_metadata_enum_android_control_video_stabilization_mode_t =
    camera_metadata_enum_android_control_video_stabilization_mode;

// Values 0 to 3 mean the same as in the white balance states; 4 and 5 exist for exposure only.
// FLASH_REQUIRED is also an end state, in which metering has settled but the scene is too dark
// without flash, so code that waits for CONVERGED alone can wait for ever.
enum camera_metadata_enum_android_control_ae_state : uint8_t {
  ANDROID_CONTROL_AE_STATE_INACTIVE,
  ANDROID_CONTROL_AE_STATE_SEARCHING,
  ANDROID_CONTROL_AE_STATE_CONVERGED,
  ANDROID_CONTROL_AE_STATE_LOCKED,
  ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED,
  ANDROID_CONTROL_AE_STATE_PRECAPTURE,
};
using camera_metadata_enum_android_control_ae_state_t = camera_metadata_enum_android_control_ae_state;

// The numbers are no scale of progress. A triggered scan ends in 4 or in 5, and 5 is a failure, so
// "at least FOCUSED_LOCKED" is a wrong test for sharp focus. The passive states come from the
// continuous modes, and 6 is their counterpart of a failed scan. LOCKED in the other two state
// lists is 3, which here is ACTIVE_SCAN.
enum camera_metadata_enum_android_control_af_state : uint8_t {
  ANDROID_CONTROL_AF_STATE_INACTIVE,
  ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN,
  ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED,
  ANDROID_CONTROL_AF_STATE_ACTIVE_SCAN,
  ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED,
  ANDROID_CONTROL_AF_STATE_NOT_FOCUSED_LOCKED,
  ANDROID_CONTROL_AF_STATE_PASSIVE_UNFOCUSED,
};
using camera_metadata_enum_android_control_af_state_t = camera_metadata_enum_android_control_af_state;

// The same four numbers as the first four exposure states, but a type of its own, since the two
// routines settle independently and are reported in separate tags.
enum camera_metadata_enum_android_control_awb_state : uint8_t {
  ANDROID_CONTROL_AWB_STATE_INACTIVE,
  ANDROID_CONTROL_AWB_STATE_SEARCHING,
  ANDROID_CONTROL_AWB_STATE_CONVERGED,
  ANDROID_CONTROL_AWB_STATE_LOCKED,
};
using camera_metadata_enum_android_control_awb_state_t = camera_metadata_enum_android_control_awb_state;

// Tells whether the lock can be used at all; whether it is on is the matter of
// ANDROID_CONTROL_AE_LOCK. Both are bytes of 0 or 1, so a mix-up of the two tags would not show in
// the data.
enum camera_metadata_enum_android_control_ae_lock_available : uint8_t {
  ANDROID_CONTROL_AE_LOCK_AVAILABLE_FALSE,
  ANDROID_CONTROL_AE_LOCK_AVAILABLE_TRUE,
};
using camera_metadata_enum_android_control_ae_lock_available_t = camera_metadata_enum_android_control_ae_lock_available;

enum camera_metadata_enum_android_control_awb_lock_available : uint8_t {
  ANDROID_CONTROL_AWB_LOCK_AVAILABLE_FALSE,
  ANDROID_CONTROL_AWB_LOCK_AVAILABLE_TRUE,
};
using camera_metadata_enum_android_control_awb_lock_available_t =
    camera_metadata_enum_android_control_awb_lock_available;

enum camera_metadata_enum_android_control_enable_zsl : uint8_t {
  ANDROID_CONTROL_ENABLE_ZSL_FALSE,
  ANDROID_CONTROL_ENABLE_ZSL_TRUE,
};
using camera_metadata_enum_android_control_enable_zsl_t = camera_metadata_enum_android_control_enable_zsl;

// Common modes are 0 to 2 and vendor modes start at 64, which leaves 3 to 63 for more common ones.
// START names just the first value; the upper end is that of the byte, 255.
enum camera_metadata_enum_android_control_extended_scene_mode : uint8_t {
  ANDROID_CONTROL_EXTENDED_SCENE_MODE_DISABLED,
  ANDROID_CONTROL_EXTENDED_SCENE_MODE_BOKEH_STILL_CAPTURE,
  ANDROID_CONTROL_EXTENDED_SCENE_MODE_BOKEH_CONTINUOUS,
  ANDROID_CONTROL_EXTENDED_SCENE_MODE_VENDOR_START = 64,
};
using camera_metadata_enum_android_control_extended_scene_mode_t =
    camera_metadata_enum_android_control_extended_scene_mode;

// Four bytes wide, as its tag is int32. An entry is filled from a pointer and a count of elements,
// so with a one-byte constant and a count of 1 the copy would read 3 bytes beyond it.
enum camera_metadata_enum_android_control_settings_override : int32_t {
  ANDROID_CONTROL_SETTINGS_OVERRIDE_OFF,
  ANDROID_CONTROL_SETTINGS_OVERRIDE_ZOOM,
};
using camera_metadata_enum_android_control_settings_override_t = camera_metadata_enum_android_control_settings_override;

// ZERO_SHUTTER_LAG is 3 here but 4 in noise reduction, where MINIMAL comes before it. The two
// modes are often set together, and a number must not be carried from one to the other.
enum camera_metadata_enum_android_edge_mode : uint8_t {
  ANDROID_EDGE_MODE_OFF,
  ANDROID_EDGE_MODE_FAST,
  ANDROID_EDGE_MODE_HIGH_QUALITY,
  ANDROID_EDGE_MODE_ZERO_SHUTTER_LAG,
};
using camera_metadata_enum_android_edge_mode_t = camera_metadata_enum_android_edge_mode;

enum camera_metadata_enum_android_flash_mode : uint8_t {
  ANDROID_FLASH_MODE_OFF,
  ANDROID_FLASH_MODE_SINGLE,
  ANDROID_FLASH_MODE_TORCH,
};
using camera_metadata_enum_android_flash_mode_t = camera_metadata_enum_android_flash_mode;

// FIRED is 3 and PARTIAL is 4: both mean that light reached the frame, in the second case for part
// of it. READY only says that the flash could fire.
enum camera_metadata_enum_android_flash_state : uint8_t {
  ANDROID_FLASH_STATE_UNAVAILABLE,
  ANDROID_FLASH_STATE_CHARGING,
  ANDROID_FLASH_STATE_READY,
  ANDROID_FLASH_STATE_FIRED,
  ANDROID_FLASH_STATE_PARTIAL,
};
using camera_metadata_enum_android_flash_state_t = camera_metadata_enum_android_flash_state;

enum camera_metadata_enum_android_flash_info_available : uint8_t {
  ANDROID_FLASH_INFO_AVAILABLE_FALSE,
  ANDROID_FLASH_INFO_AVAILABLE_TRUE,
};
using camera_metadata_enum_android_flash_info_available_t = camera_metadata_enum_android_flash_info_available;

enum camera_metadata_enum_android_hot_pixel_mode : uint8_t {
  ANDROID_HOT_PIXEL_MODE_OFF,
  ANDROID_HOT_PIXEL_MODE_FAST,
  ANDROID_HOT_PIXEL_MODE_HIGH_QUALITY,
};
using camera_metadata_enum_android_hot_pixel_mode_t = camera_metadata_enum_android_hot_pixel_mode;

enum camera_metadata_enum_android_lens_optical_stabilization_mode : uint8_t {
  ANDROID_LENS_OPTICAL_STABILIZATION_MODE_OFF,
  ANDROID_LENS_OPTICAL_STABILIZATION_MODE_ON,
};
using camera_metadata_enum_android_lens_optical_stabilization_mode_t =
    camera_metadata_enum_android_lens_optical_stabilization_mode;

// Front is 0 and back is 1, the reverse of the older android.hardware.Camera, so numbers from
// there need converting. A zero byte means front and not "unset".
enum camera_metadata_enum_android_lens_facing : uint8_t {
  ANDROID_LENS_FACING_FRONT,
  ANDROID_LENS_FACING_BACK,
  ANDROID_LENS_FACING_EXTERNAL,
};
using camera_metadata_enum_android_lens_facing_t = camera_metadata_enum_android_lens_facing;

enum camera_metadata_enum_android_lens_state : uint8_t {
  ANDROID_LENS_STATE_STATIONARY,
  ANDROID_LENS_STATE_MOVING,
};
using camera_metadata_enum_android_lens_state_t = camera_metadata_enum_android_lens_state;

// UNDEFINED is 2, in the middle of the list, so it can't be tested for as zero or as the last
// value. Zero means that the pose is relative to the primary camera.
enum camera_metadata_enum_android_lens_pose_reference : uint8_t {
  ANDROID_LENS_POSE_REFERENCE_PRIMARY_CAMERA,
  ANDROID_LENS_POSE_REFERENCE_GYROSCOPE,
  ANDROID_LENS_POSE_REFERENCE_UNDEFINED,
  ANDROID_LENS_POSE_REFERENCE_AUTOMOTIVE,
};
using camera_metadata_enum_android_lens_pose_reference_t = camera_metadata_enum_android_lens_pose_reference;

// Ordered from the least to the most exact. From APPROXIMATE up, focus distances are in dioptres;
// with UNCALIBRATED they are no physical unit.
enum camera_metadata_enum_android_lens_info_focus_distance_calibration : uint8_t {
  ANDROID_LENS_INFO_FOCUS_DISTANCE_CALIBRATION_UNCALIBRATED,
  ANDROID_LENS_INFO_FOCUS_DISTANCE_CALIBRATION_APPROXIMATE,
  ANDROID_LENS_INFO_FOCUS_DISTANCE_CALIBRATION_CALIBRATED,
};
using camera_metadata_enum_android_lens_info_focus_distance_calibration_t =
    camera_metadata_enum_android_lens_info_focus_distance_calibration;

// The step from 2 to 3 is not one of rising quality: MINIMAL does less than FAST. Choose by name
// and not by the largest number available.
enum camera_metadata_enum_android_noise_reduction_mode : uint8_t {
  ANDROID_NOISE_REDUCTION_MODE_OFF,
  ANDROID_NOISE_REDUCTION_MODE_FAST,
  ANDROID_NOISE_REDUCTION_MODE_HIGH_QUALITY,
  ANDROID_NOISE_REDUCTION_MODE_MINIMAL,
  ANDROID_NOISE_REDUCTION_MODE_ZERO_SHUTTER_LAG,
};
using camera_metadata_enum_android_noise_reduction_mode_t = camera_metadata_enum_android_noise_reduction_mode;

// The tag holds a list, so the whole count has to be searched for a value. The constants are
// numbers from 0 to 20 and no bit flags: 3 is RAW, not MANUAL_SENSOR together with
// MANUAL_POST_PROCESSING. BACKWARD_COMPATIBLE is 0, so a zero in the list is a capability and not
// padding.
enum camera_metadata_enum_android_request_available_capabilities : uint8_t {
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_BACKWARD_COMPATIBLE,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_MANUAL_SENSOR,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_MANUAL_POST_PROCESSING,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_RAW,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_PRIVATE_REPROCESSING,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_READ_SENSOR_SETTINGS,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_BURST_CAPTURE,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_YUV_REPROCESSING,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_DEPTH_OUTPUT,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_CONSTRAINED_HIGH_SPEED_VIDEO,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_MOTION_TRACKING,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_LOGICAL_MULTI_CAMERA,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_MONOCHROME,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_SECURE_IMAGE_DATA,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_SYSTEM_CAMERA,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_OFFLINE_PROCESSING,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_ULTRA_HIGH_RESOLUTION_SENSOR,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_REMOSAIC_REPROCESSING,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_DYNAMIC_RANGE_TEN_BIT,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_STREAM_USE_CASE,
  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_COLOR_SPACE_PROFILES,
};
using camera_metadata_enum_android_request_available_capabilities_t =
    camera_metadata_enum_android_request_available_capabilities;

// Used for the fourth int32 of a configuration and not for the whole entry. It is 4 bytes wide
// because the format, width and height beside it are int32. A format that works both ways is
// listed twice, once with 0 and once with 1.
enum camera_metadata_enum_android_scaler_available_stream_configurations : int32_t {
  ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS_OUTPUT,
  ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS_INPUT,
};
using camera_metadata_enum_android_scaler_available_stream_configurations_t =
    camera_metadata_enum_android_scaler_available_stream_configurations;

enum camera_metadata_enum_android_scaler_cropping_type : uint8_t {
  ANDROID_SCALER_CROPPING_TYPE_CENTER_ONLY,
  ANDROID_SCALER_CROPPING_TYPE_FREEFORM,
};
using camera_metadata_enum_android_scaler_cropping_type_t = camera_metadata_enum_android_scaler_cropping_type;

// The first four values are quarter turns, so value times 90 gives degrees: 3 gives 270. AUTO is 4
// and has to be sorted out first, or the same sum gives 360.
enum camera_metadata_enum_android_scaler_rotate_and_crop : uint8_t {
  ANDROID_SCALER_ROTATE_AND_CROP_NONE,
  ANDROID_SCALER_ROTATE_AND_CROP_90,
  ANDROID_SCALER_ROTATE_AND_CROP_180,
  ANDROID_SCALER_ROTATE_AND_CROP_270,
  ANDROID_SCALER_ROTATE_AND_CROP_AUTO,
};
using camera_metadata_enum_android_scaler_rotate_and_crop_t = camera_metadata_enum_android_scaler_rotate_and_crop;

// Eight bytes wide like its int64 tag, which also lets vendor values go far beyond 65536, or
// 0x10000. Common use cases count from 0 to 6, and a new one goes before VENDOR_START.
enum camera_metadata_enum_android_scaler_available_stream_use_cases : int64_t {
  ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES_DEFAULT,
  ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES_PREVIEW,
  ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES_STILL_CAPTURE,
  ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES_VIDEO_RECORD,
  ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES_PREVIEW_VIDEO_STILL,
  ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES_VIDEO_CALL,
  ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES_CROPPED_RAW,
  ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES_VENDOR_START = 65536,
};
using camera_metadata_enum_android_scaler_available_stream_use_cases_t =
    camera_metadata_enum_android_scaler_available_stream_use_cases;

enum camera_metadata_enum_android_scaler_multi_resolution_stream_supported : uint8_t {
  ANDROID_SCALER_MULTI_RESOLUTION_STREAM_SUPPORTED_FALSE,
  ANDROID_SCALER_MULTI_RESOLUTION_STREAM_SUPPORTED_TRUE,
};
using camera_metadata_enum_android_scaler_multi_resolution_stream_supported_t =
    camera_metadata_enum_android_scaler_multi_resolution_stream_supported;

// The numbers are those of the EXIF light source, so they begin at 1 and have gaps: FLUORESCENT,
// TUNGSTEN and FLASH count on as 2, 3 and 4, then come 17 and 21. Zero is none of these constants.
// ANDROID_SENSOR_REFERENCE_ILLUMINANT2 is a byte on the same scale.
enum camera_metadata_enum_android_sensor_reference_illuminant1 : uint8_t {
  ANDROID_SENSOR_REFERENCE_ILLUMINANT1_DAYLIGHT = 1,
  ANDROID_SENSOR_REFERENCE_ILLUMINANT1_FLUORESCENT,
  ANDROID_SENSOR_REFERENCE_ILLUMINANT1_TUNGSTEN,
  ANDROID_SENSOR_REFERENCE_ILLUMINANT1_FLASH,
  ANDROID_SENSOR_REFERENCE_ILLUMINANT1_STANDARD_A = 17,
  ANDROID_SENSOR_REFERENCE_ILLUMINANT1_D65 = 21,
};
using camera_metadata_enum_android_sensor_reference_illuminant1_t =
    camera_metadata_enum_android_sensor_reference_illuminant1;

// An int32, unlike most modes here, so a variable for it has to be 4 bytes wide. SOLID_COLOR is
// the one that reads ANDROID_SENSOR_TEST_PATTERN_DATA.
enum camera_metadata_enum_android_sensor_test_pattern_mode : int32_t {
  ANDROID_SENSOR_TEST_PATTERN_MODE_OFF,
  ANDROID_SENSOR_TEST_PATTERN_MODE_SOLID_COLOR,
  ANDROID_SENSOR_TEST_PATTERN_MODE_COLOR_BARS,
  ANDROID_SENSOR_TEST_PATTERN_MODE_COLOR_BARS_FADE_TO_GRAY,
  ANDROID_SENSOR_TEST_PATTERN_MODE_PN9,
};
using camera_metadata_enum_android_sensor_test_pattern_mode_t = camera_metadata_enum_android_sensor_test_pattern_mode;

enum camera_metadata_enum_android_sensor_pixel_mode : uint8_t {
  ANDROID_SENSOR_PIXEL_MODE_DEFAULT,
  ANDROID_SENSOR_PIXEL_MODE_MAXIMUM_RESOLUTION,
};
using camera_metadata_enum_android_sensor_pixel_mode_t = camera_metadata_enum_android_sensor_pixel_mode;

enum camera_metadata_enum_android_sensor_readout_timestamp : uint8_t {
  ANDROID_SENSOR_READOUT_TIMESTAMP_NOT_SUPPORTED,
  ANDROID_SENSOR_READOUT_TIMESTAMP_HARDWARE,
};
using camera_metadata_enum_android_sensor_readout_timestamp_t = camera_metadata_enum_android_sensor_readout_timestamp;

// The first four names give the 2x2 block in reading order: GRBG has green and red in the upper
// row, blue and green in the lower. So values below 4 are Bayer patterns. RGB, MONO and NIR have
// no such block, and code that picks a colour by pixel position must turn them away.
enum camera_metadata_enum_android_sensor_info_color_filter_arrangement : uint8_t {
  ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_RGGB,
  ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_GRBG,
  ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_GBRG,
  ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_BGGR,
  ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_RGB,
  ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_MONO,
  ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_NIR,
};
using camera_metadata_enum_android_sensor_info_color_filter_arrangement_t =
    camera_metadata_enum_android_sensor_info_color_filter_arrangement;

// REALTIME is the clock that also runs while the device sleeps, as in elapsedRealtimeNanos. With
// UNKNOWN, timestamps may be compared with each other but not with those of other sources.
enum camera_metadata_enum_android_sensor_info_timestamp_source : uint8_t {
  ANDROID_SENSOR_INFO_TIMESTAMP_SOURCE_UNKNOWN,
  ANDROID_SENSOR_INFO_TIMESTAMP_SOURCE_REALTIME,
};
using camera_metadata_enum_android_sensor_info_timestamp_source_t =
    camera_metadata_enum_android_sensor_info_timestamp_source;

enum camera_metadata_enum_android_sensor_info_lens_shading_applied : uint8_t {
  ANDROID_SENSOR_INFO_LENS_SHADING_APPLIED_FALSE,
  ANDROID_SENSOR_INFO_LENS_SHADING_APPLIED_TRUE,
};
using camera_metadata_enum_android_sensor_info_lens_shading_applied_t =
    camera_metadata_enum_android_sensor_info_lens_shading_applied;

enum camera_metadata_enum_android_shading_mode : uint8_t {
  ANDROID_SHADING_MODE_OFF,
  ANDROID_SHADING_MODE_FAST,
  ANDROID_SHADING_MODE_HIGH_QUALITY,
};
using camera_metadata_enum_android_shading_mode_t = camera_metadata_enum_android_shading_mode;

// FULL adds ids and landmarks to the rectangles and scores of SIMPLE, so a reader must expect the
// first two to be absent or empty in SIMPLE mode.
enum camera_metadata_enum_android_statistics_face_detect_mode : uint8_t {
  ANDROID_STATISTICS_FACE_DETECT_MODE_OFF,
  ANDROID_STATISTICS_FACE_DETECT_MODE_SIMPLE,
  ANDROID_STATISTICS_FACE_DETECT_MODE_FULL,
};
using camera_metadata_enum_android_statistics_face_detect_mode_t =
    camera_metadata_enum_android_statistics_face_detect_mode;

enum camera_metadata_enum_android_statistics_hot_pixel_map_mode : uint8_t {
  ANDROID_STATISTICS_HOT_PIXEL_MAP_MODE_OFF,
  ANDROID_STATISTICS_HOT_PIXEL_MAP_MODE_ON,
};
using camera_metadata_enum_android_statistics_hot_pixel_map_mode_t =
    camera_metadata_enum_android_statistics_hot_pixel_map_mode;

// What was detected, while the antibanding mode is what was asked for. NONE is 0, as is OFF there,
// but it says that no flicker was seen.
enum camera_metadata_enum_android_statistics_scene_flicker : uint8_t {
  ANDROID_STATISTICS_SCENE_FLICKER_NONE,
  ANDROID_STATISTICS_SCENE_FLICKER_50HZ,
  ANDROID_STATISTICS_SCENE_FLICKER_60HZ,
};
using camera_metadata_enum_android_statistics_scene_flicker_t = camera_metadata_enum_android_statistics_scene_flicker;

enum camera_metadata_enum_android_statistics_lens_shading_map_mode : uint8_t {
  ANDROID_STATISTICS_LENS_SHADING_MAP_MODE_OFF,
  ANDROID_STATISTICS_LENS_SHADING_MAP_MODE_ON,
};
using camera_metadata_enum_android_statistics_lens_shading_map_mode_t =
    camera_metadata_enum_android_statistics_lens_shading_map_mode;

enum camera_metadata_enum_android_statistics_ois_data_mode : uint8_t {
  ANDROID_STATISTICS_OIS_DATA_MODE_OFF,
  ANDROID_STATISTICS_OIS_DATA_MODE_ON,
};
using camera_metadata_enum_android_statistics_ois_data_mode_t = camera_metadata_enum_android_statistics_ois_data_mode;

// No value means off. CONTRAST_CURVE, the zero, applies the three curve tags, so it needs them to
// be set; FAST and HIGH_QUALITY leave the curve to the device.
enum camera_metadata_enum_android_tonemap_mode : uint8_t {
  ANDROID_TONEMAP_MODE_CONTRAST_CURVE,
  ANDROID_TONEMAP_MODE_FAST,
  ANDROID_TONEMAP_MODE_HIGH_QUALITY,
  ANDROID_TONEMAP_MODE_GAMMA_VALUE,
  ANDROID_TONEMAP_MODE_PRESET_CURVE,
};
using camera_metadata_enum_android_tonemap_mode_t = camera_metadata_enum_android_tonemap_mode;

// The numbers do not rank the levels. LEGACY is 2 and yet offers less than LIMITED, which is 0, so
// a test such as "at least FULL" would let LEGACY devices through. Compare through an explicit
// order, with LEGACY below LIMITED, FULL and 3.
enum camera_metadata_enum_android_info_supported_hardware_level : uint8_t {
  ANDROID_INFO_SUPPORTED_HARDWARE_LEVEL_LIMITED,
  ANDROID_INFO_SUPPORTED_HARDWARE_LEVEL_FULL,
  ANDROID_INFO_SUPPORTED_HARDWARE_LEVEL_LEGACY,
  ANDROID_INFO_SUPPORTED_HARDWARE_LEVEL_3,
  ANDROID_INFO_SUPPORTED_HARDWARE_LEVEL_EXTERNAL,
};
using camera_metadata_enum_android_info_supported_hardware_level_t =
    camera_metadata_enum_android_info_supported_hardware_level;

// The version is in the name and not in the number, which is just 1.
enum camera_metadata_enum_android_info_supported_buffer_management_version : uint8_t {
  ANDROID_INFO_SUPPORTED_BUFFER_MANAGEMENT_VERSION_NONE,
  ANDROID_INFO_SUPPORTED_BUFFER_MANAGEMENT_VERSION_HIDL_DEVICE_3_5,
};
using camera_metadata_enum_android_info_supported_buffer_management_version_t =
    camera_metadata_enum_android_info_supported_buffer_management_version;

enum camera_metadata_enum_android_black_level_lock : uint8_t {
  ANDROID_BLACK_LEVEL_LOCK_OFF,
  ANDROID_BLACK_LEVEL_LOCK_ON,
};
using camera_metadata_enum_android_black_level_lock_t = camera_metadata_enum_android_black_level_lock;

// Signed, because UNKNOWN is -1; read as unsigned it would become 4294967295 and look like a huge
// latency. Positive values are allowed though they have no names: they are the number of frames
// after which a setting has taken effect.
enum camera_metadata_enum_android_sync_max_latency : int32_t {
  ANDROID_SYNC_MAX_LATENCY_UNKNOWN = -1,
  ANDROID_SYNC_MAX_LATENCY_PER_FRAME_CONTROL = 0,
};
using camera_metadata_enum_android_sync_max_latency_t = camera_metadata_enum_android_sync_max_latency;

// TRUE means that depth and colour streams can't run in the same request. Here the 1 is a
// restriction and not an added ability.
enum camera_metadata_enum_android_depth_depth_is_exclusive : uint8_t {
  ANDROID_DEPTH_DEPTH_IS_EXCLUSIVE_FALSE,
  ANDROID_DEPTH_DEPTH_IS_EXCLUSIVE_TRUE,
};
using camera_metadata_enum_android_depth_depth_is_exclusive_t = camera_metadata_enum_android_depth_depth_is_exclusive;

// APPROXIMATE, the zero, means that the physical cameras' timestamps may be some way off from one
// another, so frames can't be paired by equal time.
enum camera_metadata_enum_android_logical_multi_camera_sensor_sync_type : uint8_t {
  ANDROID_LOGICAL_MULTI_CAMERA_SENSOR_SYNC_TYPE_APPROXIMATE,
  ANDROID_LOGICAL_MULTI_CAMERA_SENSOR_SYNC_TYPE_CALIBRATED,
};
using camera_metadata_enum_android_logical_multi_camera_sensor_sync_type_t =
    camera_metadata_enum_android_logical_multi_camera_sensor_sync_type;

enum camera_metadata_enum_android_logical_multi_camera_additional_results : uint8_t {
  ANDROID_LOGICAL_MULTI_CAMERA_ADDITIONAL_RESULTS_OFF,
  ANDROID_LOGICAL_MULTI_CAMERA_ADDITIONAL_RESULTS_ON,
};
using camera_metadata_enum_android_logical_multi_camera_additional_results_t =
    camera_metadata_enum_android_logical_multi_camera_additional_results;

// Like the other processing modes, FAST is 1 and HIGH_QUALITY is 2. While it is not OFF, regions
// and crops are given in the corrected active array; with OFF they are in the one before
// correction.
enum camera_metadata_enum_android_distortion_correction_mode : uint8_t {
  ANDROID_DISTORTION_CORRECTION_MODE_OFF,
  ANDROID_DISTORTION_CORRECTION_MODE_FAST,
  ANDROID_DISTORTION_CORRECTION_MODE_HIGH_QUALITY,
};
using camera_metadata_enum_android_distortion_correction_mode_t =
    camera_metadata_enum_android_distortion_correction_mode;
