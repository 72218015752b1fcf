// The records that pass between the nodes and the exposure, white-balance, focus and scene-detection algorithms.
// Pointers without ownership are valid for the call. A null or absent member is an input that was missing, dropped or
// switched off; every algorithm copes with all of them absent.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include <absl/container/flat_hash_map.h>

#include "rezaz/api/algo/data_types/actuator_types.h"
#include "rezaz/api/algo/data_types/common.h"
#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/api/algo/data_types/roi_tracking_types.h"
#include "rezaz/api/algo/data_types/saliency_data.h"
#include "rezaz/api/algo/data_types/segmentation_mask_view.h"
#include "rezaz/api/algo/data_types/statistics_types.h"
#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/image/data_space.h"
#include "rezaz/api/motion/motion_samples.h"
#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/api/sensor/sensor_per_frame.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/api/statistics/cdaf_statistics.h"
#include "rezaz/api/statistics/exposure_statistics.h"
#include "rezaz/api/statistics/stats_config.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

class Image;
class TuningPoint;
struct CameraCharacteristics;

template <typename T>
class ExposureSet;
struct AeAlgoInput;  // parsed_inputs.h
struct AfAlgoInput;
struct AsdAlgoInput;
struct ParsedAwbInput;
struct AlignedDetectionAndSegmentation;  // records of the nodes and drivers
struct CameraModelData;
struct FlickerData;
struct LdafParams;
struct LedFlashWbCalibration;
struct MulticamState;
struct RangingResults;
struct SwfvConfig;
struct SwfvData;

// How far 3A is slowed down to save power.
struct ThrottleControl {
  uint32_t skip_3a = 0;
  uint32_t frame_skip_factor = 1;
  bool ae_awb_stats_throttled = false;
  bool ae_stats_throttled = false;
  bool awb_stats_throttled = false;
  int32_t max_3a_fps = -1;
};

// In active-array pixels, unless a member says otherwise.
struct MeteringRegion {
  RectF rect;
  int32_t weight = 0;
};

struct SaliencyConfig {
  int64_t value = 0;
  uint32_t kind = 0;
};

// MA.
struct RealTimeFlashDeviceState {
  uint32_t state = 0;
  float max_flash_current = 0;
  float max_torch_current = 0;
  float min_flash_current = 0;
};

using FlashDeviceState = RealTimeFlashDeviceState;

// What the torch did while a frame was exposed.
struct TorchAppliedResult {
  enum class State : uint32_t { kOff = 0, kOn = 1, kChanging = 2 };

  State state = State::kOff;
  std::optional<float> torch_current;  // mA
};

// 0..3
struct DeviceOrientationSample {
  int64_t timestamp_ns = 0;
  int32_t orientation = 0;
};

struct AlsSample {
  uint8_t channel_mask = 0;
  std::array<float, 6> channels{};
  float report_value = 0;
  uint64_t report_time = 0;
  float gain = 0;
  int64_t received_ns = 0;
};

struct AmbientLightData {
  std::optional<AlsSample> rear;
  std::optional<AlsSample> front;
};

struct DisplaySample {
  bool display_on = false;
  std::optional<int32_t> brightness;
  int64_t timestamp_ns = 0;
};

struct DisplayData {
  bool has_secondary_display = false;
  std::optional<DisplaySample> primary;
  std::optional<DisplaySample> secondary;
};

template <typename Packet>
// Null when the query failed.
struct MotionSampleResult {
  const Packet* samples = nullptr;
  int64_t frame_number = 0;
  int64_t relative_frame_number = 0;
};

struct EarlyMotionRef {
  const std::vector<BufferedMotionSample>* samples = nullptr;
  int64_t frame_number = 0;
  int64_t relative_frame_number = 0;
};

// The inputs that belong to one earlier frame.
template <typename Input>
struct SynchronizedFrame {
  std::shared_ptr<Input> input;
  int64_t frame_number = 0;
  int64_t relative_frame_number = 0;
};

// Results of scene detection.
// scene id to score
struct SceneDetectData {
  absl::flat_hash_map<int32_t, float> scores;
};

struct StageDetectionResult {
  int32_t stage = 0;
  float probability = 0;
  int32_t kind = 4;
};

struct DidorovizResult {
  struct Entry {
    std::array<float, 4> values{};
    int32_t id = 0;
    int32_t index = -1;
    float score = -1;
    uint32_t flags = 0;
    std::array<float, 3> further{-1, 1, -1};
  };

  int32_t status = 0;
  uint32_t count = 0;  // meaningful entries
  std::array<Entry, 4> entries{};
  uint64_t reserved = 0;
};

struct CorvaneResult {
  std::array<float, 4> values{};
  int32_t status = 0;
};

// Opaque: handed from one algorithm to another or to a telemeter.
struct AfSharedInfo {};
struct AwbSharedInfo {};
struct AwbTelemetry {};
struct TelemetryData {};
using AlgorithmTelemetry = TelemetryData;
struct AfSessionState {};
struct AfSyncOutput {};

struct AfSyncData {
  virtual ~AfSyncData() = default;
};

// 50 or 60
struct FlickerDetectionResult {
  std::optional<int32_t> mains_hz;
};

// Begins every 3A input.
struct ThreeAInputHead {
  ThrottleControl throttle_control;
  uint32_t camera_id = 0;  // numeric id of the physical camera
  int64_t frame_number = 0;
  uint32_t request_id = 0;
  uint32_t stream_mode = 0;
  const CameraMetadata* settings_view = nullptr;  // request settings, may be null
  const MulticamState* multicam_state = nullptr;  // null: none
  std::optional<rezaz_api::Range<int32_t>> throttled_fps_range;
};

// What auto-exposure tells other algorithms.
struct AlgoResult {
  float second_ae_value = -1;   // to phase detection
  bool zova_ae_status = true;   // to tone mapping
  bool ae_result_flag = false;  // a face drove the exposure
};

// Total exposures for tone mapping. A TET is the exposure time in ms times all gains.
struct ZovaAeOutput {
  int64_t frame_number = 0;
  int64_t timestamp_ns = 0;
  float final_short_tet = -1;
  float final_long_tet = -1;
  float log_scene_brightness = -999;
  float final_portrait_tet = -1;
  float ideal_portrait_tet = -1;
  float safe_underexposure = 1;
  float viewfinder_portrait_tet = -1;
  float viewfinder_short_tet = 1;
  float viewfinder_long_tet = 1;
  float viewfinder_post_ltm_gain_tet = 1;
  std::array<uint32_t, 7> further{};
  float viewfinder_aux_tet = -1;
};
static_assert(sizeof(ZovaAeOutput) == 88);

// Per colour channel.
struct ChannelNoiseProfile {
  std::array<float, 4> scale{};
  std::array<float, 4> offset{};
};

struct AeSynchronizedInput {
  std::shared_ptr<ExposureSet<int64_t>> soe_timestamp_set;  // start of exposure, ns
  std::shared_ptr<rezaz_api::SensorPerFrameProperties> sensor_properties;
  std::optional<ChannelNoiseProfile> noise_profile;  // filled by the AE context
  std::vector<float> cam_motion_status;
  int64_t eis_frame_number = 0;
  const void* lsc_tuning = nullptr;                          // lens-shading tuning payload
  std::shared_ptr<WhiteBalanceConfig> white_balance_config;  // of the last frame
  std::optional<rezaz_api::ColorCorrectionTransformParams> awb_data;
  std::shared_ptr<WhiteBalanceConfig> white_balance_config_for_stats_frame;
  std::optional<rezaz_api::ColorCorrectionTransformParams> awb_data_for_stats_frame;
  std::optional<StageDetectionResult> stage_detection_result;
  std::shared_ptr<SaliencyData> saliency_data;
  std::optional<DidorovizResult> didoroviz_result;
  std::optional<CorvaneResult> nerith_result;
  std::shared_ptr<FlickerDetectionResult> flicker_detection;
  std::optional<int64_t> soe_timestamp;  // ns
  std::optional<int64_t> sof_timestamp;  // ns
  std::optional<TorchAppliedResult> torch_applied_result;
  std::shared_ptr<SceneDetectData> scene_detect_data;
  const Image* isp_be_yuv_image = nullptr;
  std::shared_ptr<RoiTrackingOutputs> roi_tracking_data;
  std::shared_ptr<AlignedDetectionAndSegmentation> aligned_detection_and_segmentation;
  std::shared_ptr<AfSharedInfo> af_shared_info;
  std::shared_ptr<AwbSharedInfo> awb_shared_info;
};

using AeSynchronizedFrame = SynchronizedFrame<AeSynchronizedInput>;

struct AeControllerInput : ThreeAInputHead {
  const std::vector<MeteringRegion>* regions_view = nullptr;
  std::optional<DataSpace> reference_data_space;
  bool fps_range_changed = false;
  RealTimeFlashDeviceState flash_device_state;
  std::vector<AeSynchronizedFrame> synchronized_input;  // oldest first
  std::shared_ptr<AeAlgoInput> parsed_ae;               // null: not usable
  // AutoExposure goes by the picture. Of what the sensors beside the camera say, it reads the ambient light alone.
  std::vector<MotionSampleResult<GyroSamplePacket>> gyro_samples;
  std::vector<MotionSampleResult<GravitySamplePacket>> gravity_samples;
  std::vector<MotionSampleResult<AccelerometerSamplePacket>> accelerometer_samples;
  std::optional<DeviceOrientationSample> device_orientation;
  AmbientLightData ambient_light;
  std::shared_ptr<FlickerData> flicker_data;
  uint8_t eco_status = 0;
  std::optional<DisplayData> display_data;
  uint32_t throttled_features = 0;  // bits
  std::shared_ptr<RangingResults> ranging_results;
  bool stream_on_second_frame = false;
  std::optional<ZovaAeOutput> zova_ae_result;
  std::shared_ptr<ExposureSet<std::shared_ptr<TuningPoint>>> tuning_point_set;
};

struct AeMlInput : ThreeAInputHead {
  std::vector<AeSynchronizedFrame> synchronized_input;
  std::shared_ptr<AeAlgoInput> parsed_ae;
};

struct AeControllerResult {
  uint32_t reused = 0;  // 1: a cached result
  std::shared_ptr<AeLedInfluence> led;
  std::shared_ptr<ExposureConfig> exposure_config;
  std::shared_ptr<AeBrightness> brightness;
  std::shared_ptr<AlgoResult> algo_result;
  std::shared_ptr<AeToneMapping> tone_mapping;
  std::shared_ptr<AeFlashResult> flash_result;
  std::shared_ptr<ZovaAeOutput> zova;
  std::shared_ptr<AeLtmExposure> ltm_exposure;
  std::shared_ptr<AeStatsConfig> stats_config;
  std::shared_ptr<const z3a::ShotLog> shots;
  std::optional<SaliencyConfig> saliency_config;
  std::shared_ptr<RoiTrackingConfigList> roi_tracking_config;
  bool moon_detected = false;
  std::optional<int32_t> throttle_hint;
  std::optional<std::string> simulator_metadata;
  std::optional<uint8_t> ois_angle_limit;  // present when the session asks for it
  std::shared_ptr<TelemetryData> telemetry;
};

// What auto-exposure is told at the start of a session.
struct AeRequirements {
  uint32_t camera_id = 0;
  int32_t sensor_pipeline_delay = 1;
  int32_t batch_size = 1;
  const rezaz_api::SensorStaticProperties* sensor_properties = nullptr;
  const rezaz_api::SensorModeInfo* sensor_mode = nullptr;
  const CameraCharacteristics* camera_characteristics = nullptr;
  const AecSyncCalibration* multicam_calibration = nullptr;
  Size region_size;       // of the image that the statistics are measured in
  MeteringRegion region;  // of the grid over it, in sensor-output pixels
  bool enable_ois_angle_limit = false;
  bool enable_zova_ae_result = false;
  bool skip_processing_when_strobe_off = false;  // the sensor fires its strobe on every other frame
  std::vector<uint32_t> options;                 // passed through from the node's options
};

// Auto-white-balance.
struct AwbSynchronizedInput {
  std::optional<float> actuator_value;  // latest target of the lens
  std::optional<int64_t> soe_timestamp;
  std::shared_ptr<rezaz_api::SensorPerFrameProperties> sensor_properties;
  std::shared_ptr<rezaz_api::MotionMeteringStats> motion_stats;
  std::shared_ptr<AeLedInfluence> led;
  std::shared_ptr<AlgoResult> algo_result;
  std::shared_ptr<AeBrightness> brightness;
  std::shared_ptr<ExposureConfig> exposure_config;
  std::shared_ptr<AeToneMapping> tone_mapping;
  std::shared_ptr<AeFlashResult> flash_result;
  std::shared_ptr<SceneDetectData> scene_detect_data;
  int64_t scene_detect_frame_number = 0;
  std::optional<RectF> crop_roi;  // active-array pixels
  std::shared_ptr<const z3a::ShotLog> shots;
  std::optional<TorchAppliedResult> torch_applied_result;
  std::shared_ptr<AlignedDetectionAndSegmentation> aligned_detection_and_segmentation;
  const SaliencyData* saliency_data = nullptr;
  std::optional<std::array<float, 3>> sls_dehaze_coefs;
};

using AwbSynchronizedFrame = SynchronizedFrame<AwbSynchronizedInput>;

struct AwbControllerInput : ThreeAInputHead {
  std::optional<DataSpace> reference_data_space;
  std::vector<AwbSynchronizedFrame> synchronized_input;
  std::vector<std::shared_ptr<ParsedAwbInput>> parsed_stats;  // null: dropped
  std::vector<MotionSampleResult<GyroSamplePacket>> gyro_samples;
  std::vector<MotionSampleResult<GravitySamplePacket>> gravity_samples;
  std::optional<DeviceOrientationSample> device_orientation;
  AmbientLightData ambient_light;
  std::optional<DisplayData> display_data;
};

using AwbParsingPeriods = std::array<int32_t, 3>;  // 1, 1, 1
using AwbParsingParams = AwbParsingPeriods;        // as a payload

struct AwbBgStats {
  std::shared_ptr<ExposureSet<std::string>> data;
  std::array<uint32_t, 4> description{};
};

struct AwbControllerResult {
  uint64_t reused = 0;
  std::shared_ptr<WhiteBalanceConfig> white_balance_config;
  std::shared_ptr<AwbStatsConfig> stats_config;
  std::shared_ptr<AwbFrameData> frame_data;
  std::shared_ptr<WhiteBalanceConfig> white_balance_config_for_sensor_remosaic;
  std::shared_ptr<AwbTelemetry> telemetry;
  std::string debug_blob;
  AwbBgStats bg_stats;
  std::vector<AwbBgStats> further_bg_stats;
  AwbParsingPeriods parsing_params{1, 1, 1};
  std::shared_ptr<AwbSharedInfo> awb_shared_info;
};

// What white balance is told at the start of a session.
struct AwbRequirements {
  uint32_t camera_id = 0;
  int32_t sensor_pipeline_delay = 1;
  int32_t batch_size = 1;
  const CameraCharacteristics* camera_characteristics = nullptr;
  const rezaz_api::SensorModeInfo* sensor_mode = nullptr;
  const WhiteBalanceConfig* max_gains = nullptr;  // both all 1: no limits
  const WhiteBalanceConfig* min_gains = nullptr;
  const std::vector<WhiteBalanceCalibration>* white_balance_calibration = nullptr;  // for the call only
  const LedFlashWbCalibration* flash_calibration = nullptr;
  Size region_size;       // of the image that the statistics are measured in
  MeteringRegion region;  // of the grid over it, in sensor-output pixels
  bool enable_sensor_remosaic = false;
  std::pair<int64_t, int32_t> controller_41_value{0, 4};
  std::vector<uint32_t> options;  // passed through from the node's options
};

// Auto-focus.
struct AfSynchronizedInput {
  std::optional<int64_t> vsync_offset;  // ns
  std::shared_ptr<rezaz_api::SensorPerFrameProperties> sensor_properties;
  std::optional<RectF> crop_roi;  // active-array pixels
  std::shared_ptr<ExposureSet<std::shared_ptr<rezaz_api::CdafCommonStatistics>>> cdaf_window_stats;
  std::shared_ptr<ExposureSet<std::shared_ptr<rezaz_api::CdafCommonStatistics>>> cdaf_roi_stats;
  std::shared_ptr<rezaz_api::PdafStatsResults> hw_pdaf_stats;
  std::shared_ptr<rezaz_api::PdafStatsResults> sw_pdaf_stats;
  std::shared_ptr<rezaz_api::PdafStatsResults> sparse_pdaf_stats;
  std::shared_ptr<ExposureSet<std::shared_ptr<rezaz_api::ExposureStatistics>>> exposure_stats;
  std::shared_ptr<rezaz_api::MotionMeteringStats> motion_stats;
  std::shared_ptr<AeBrightness> brightness;
  std::shared_ptr<AlgoResult> algo_result;
  std::shared_ptr<AeLtmExposure> ltm_exposure;
  std::shared_ptr<AeLedInfluence> led;
  std::shared_ptr<ExposureConfig> ae_exposure_config;
  std::shared_ptr<uint8_t> moon_detection_result;
  std::shared_ptr<SaliencyData> saliency_data;
  int64_t saliency_frame_number = 0;
  std::shared_ptr<RoiTrackingOutputs> roi_tracking_data;
  std::shared_ptr<SwfvData> swfv_data;
  std::optional<int64_t> soe_timestamp;
  std::shared_ptr<AeToneMapping> tone_mapping;
};

using AfSynchronizedFrame = SynchronizedFrame<AfSynchronizedInput>;

enum AfStatsSource : uint32_t {
  kAfStatsCdaf = 1,
  kAfStatsHwPdaf = 2,
  kAfStatsSwPdaf = 4,
  kAfStatsSparsePdaf = 8,
};

enum class AfProcessingMode : uint32_t {
  kBookkeeping = 0,
  kEarly = 1,
  kStandby = 2,
};

struct AfInput : ThreeAInputHead {
  const std::vector<MeteringRegion>* regions_view = nullptr;
  int32_t power_mode = -1;  // PowerMode
  bool power_mode_changed = false;
  std::vector<AfSynchronizedFrame> synchronized_input;  // oldest first
  std::shared_ptr<AfAlgoInput> parsed_af;               // filled by the AF input parser
  std::vector<EarlyMotionRef> early_gyro;
  std::vector<EarlyMotionRef> early_gravity;
  AfProcessingMode processing_mode = AfProcessingMode::kBookkeeping;
  std::shared_ptr<CameraModelData> camera_model;  // null: none
  std::shared_ptr<RangingResults> ldaf_data;
  uint8_t eco_status = 0;
  std::shared_ptr<AwbTelemetry> awb_telemetry;
  std::shared_ptr<AlignedDetectionAndSegmentation> aligned_detection_and_segmentation;
  std::optional<float> lens_position;  // latest target of `actuator_statistics`
  uint32_t throttled_features = 0;     // 1 phase detection, 2 LDAF, 4 ROI tracker, 8 3A
  std::shared_ptr<AfSessionState> session_state;
  std::unique_ptr<AfSyncData> sync_data;
  uint32_t stats_sources = 0;  // AfStatsSource bits
};

// Image line, raw code.
struct ElpEntry {
  uint32_t key = 0;
  uint32_t actuator_position = 0;
};

using ElpSummary = std::vector<ElpEntry>;

struct ZavavPdafExposureSelect {
  uint32_t exposure = 0;
};

using ZavavPdConfig = ZavavPdafExposureSelect;

struct FaceDeblur {
  int64_t value = 0;
  std::vector<float> depth;
  std::vector<float> confidence;
  std::vector<int32_t> ids;
};

struct AutoFocusResult {
  std::optional<float> lens_position;  // logical position, see ExternalActuatorInterface
  uint32_t focus_type = 0;
  std::optional<float> target_position;
  std::optional<uint32_t> optional_value_1;
  std::optional<uint32_t> optional_value_2;
  std::shared_ptr<CdafStatsConfigV1> cdaf_settings;
  std::shared_ptr<rezaz_api::PdafStatsConfig> hw_pdaf_settings;
  std::shared_ptr<rezaz_api::SwPdafSettings> sw_pdaf_settings;
  std::shared_ptr<rezaz_api::SparsePdafSettings> sparse_pdaf_settings;
  std::shared_ptr<ElpSummary> elp_summary;
  std::optional<SaliencyConfig> saliency_config;
  std::vector<float> lens_bracket_positions;
  std::shared_ptr<RoiTrackingConfigList> roi_tracking_config;
  std::optional<int32_t> aux_camera_signal;
  std::shared_ptr<ZavavPdafExposureSelect> zavav_pdaf_exposure_select;
  std::shared_ptr<LdafParams> tof_config;
  std::shared_ptr<SwfvConfig> swfv_config;
  uint8_t dodud_pdaf_select = 0;
  uint8_t vavuzad_pdaf_select = 0;
  std::optional<FaceDeblur> face_deblur;
  std::optional<Rect> bayer_wdma_crop_rect;  // sensor-output pixels
  std::shared_ptr<TelemetryData> telemetry;
  std::vector<MeteringRegion> metering_rois;
  std::shared_ptr<AfSharedInfo> af_shared_info;
  uint8_t state_flag = 0;
  std::shared_ptr<AfSessionState> session_state;
  std::shared_ptr<AfSyncOutput> sync_output;
};

// What focus carries over from one session of a camera to the next.
struct AfSessionInfo {
  std::shared_ptr<AfSessionState> session_state;
  std::optional<float> lens_position;
};

// What auto-focus is told at the start of a session.
struct AfConfigData {
  uint32_t camera_id = 0;
  uint32_t pipeline_delay = 0;
  uint32_t batch_size = 1;
  bool enable_cdaf = false;
  bool enable_sw_pdaf = false;
  const CameraCharacteristics* camera_characteristics = nullptr;
  const rezaz_api::SensorModeInfo* sensor_mode = nullptr;
  const AecSyncCalibration* multicam_calibration = nullptr;
  std::map<PdafDccDistance, PdafDccData> dcc;
  Size isp_input_raw_image_size;
  bool telemetry_enabled = false;
  std::optional<AutoFocusCalibration> calibration;
  std::vector<uint32_t> options;  // passed through from the node's options
};

// The inputs of scene detection that belong to one frame.
struct AsdFrameInputs {
  struct Mask {
    std::shared_ptr<SegmentationMaskView> mask;
    int64_t frame_number = 0;
  };

  std::shared_ptr<rezaz_api::SensorPerFrameProperties> sensor_properties;
  std::shared_ptr<ExposureSet<std::shared_ptr<rezaz_api::ExposureStatistics>>> stats;
  std::shared_ptr<AeLedInfluence> led;
  std::shared_ptr<AlgoResult> algo_result;
  std::shared_ptr<AeBrightness> brightness;
  std::shared_ptr<rezaz_api::FaceDetectData> face_detection;
  std::shared_ptr<Image> yuv_image;
  std::shared_ptr<Image> be_yuv_image;
  std::shared_ptr<Image> rgb_image;
  std::shared_ptr<rezaz_api::ExposureStatistics> primary_stats;
  std::optional<int64_t> start_of_exposure;
  std::optional<RectF> crop_roi;  // active-array pixels
  Mask class_mask;
  Mask class_probability_mask;
  Mask person_probability_mask;
  std::optional<float> stage_probability;
  int64_t stage_probability_frame_number = 0;
};

struct AsdControllerInput : ThreeAInputHead {
  std::vector<SynchronizedFrame<AsdFrameInputs>> synchronized_input;
  std::shared_ptr<AsdAlgoInput> parsed_statistics;
  std::vector<MotionSampleResult<GyroSamplePacket>> gyro_samples;
  std::vector<MotionSampleResult<GravitySamplePacket>> gravity_samples;
  std::optional<DeviceOrientationSample> device_orientation;
  AmbientLightData ambient_light;
  std::optional<int32_t> tag_db;
  std::optional<int32_t> tag_dd;
  std::optional<std::pair<int64_t, int64_t>> tag_dc;
  std::optional<int64_t> tag_de;
  Time process_time;
};

struct AsdResult {
  uint16_t flags = 0;
  std::shared_ptr<SceneDetectData> scene_detect_data;
  std::shared_ptr<StageDetectionResult> stage_detection_result;
  std::shared_ptr<DidorovizResult> didoroviz_result;
  std::shared_ptr<CorvaneResult> corvane_result;
  uint32_t scene_value = 1;  // frame divisor of the next AsdInputParser::Parse
};

struct AsdConfigData {
  uint32_t camera_id = 0;
  Size scaled_yuv_image_size;
  std::optional<Size> scaled_rgb_image_size;
  const CameraCharacteristics* camera_characteristics = nullptr;
  const rezaz_api::SensorModeInfo* sensor_mode = nullptr;
  const std::vector<WhiteBalanceCalibration>* white_balance_calibration = nullptr;  // for the call only
};

}  // namespace rezaz
