// Focuses one camera: gives the contrast and phase statistics, and what is known of their frames, to the focus
// controller, and sends where the lens is to go and what is to be measured next. It also throttles the ranging sensor.
#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "rezaz/api/algo/data_types/aligned_detection_and_segmentation.h"
#include "rezaz/api/algo/data_types/software_focus_value.h"
#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/profiling/node_input_group_key.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/actuator_statistics.h"
#include "rezaz/core/data_types/af_frame_data.h"
#include "rezaz/core/data_types/focus_payloads.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/data_types/three_a_payloads.h"
#include "rezaz/core/data_types/three_a_requests.h"
#include "rezaz/core/motion_inputs/sampling_window.h"
#include "rezaz/core/node_utils/lead_follower_exchange.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/utils/deferrable.h"
#include "rezaz/utils/three_a/input_utils.h"

namespace rezaz {

class AutoFocusContext;
class AutoFocusController;
class CalibrationDataController;
class DeviceContext;
class EcoContext;
class EcoController;
class ModelSpecificDataController;
class MotionSensorController;
class NodePerformanceAnalyzer;
class PowerThrottleController;
class TofContext;
class TofController;

// A port that it leaves out of the node's groups has a disabled proxy.
struct AutoFocusInputSpec {
  int32_t sensor_pipeline_delay = 1;  // batches; at least 1
  int32_t batch_size = 1;
  bool realtime_scheduling = false;
  bool wake_thread = false;

  // Inputs. Without contrast or sparse phase detection there is nothing to focus by.
  bool enable_hw_pdaf = false;
  bool enable_sw_pdaf = false;
  bool enable_sparse_pdaf = false;
  bool enable_aligned_detection_and_segmentation = false;
  bool enable_saliency = false;
  bool enable_swfv = false;
  bool enable_af_roi_tracking = false;
  bool enable_zir_roi_tracking = false;

  // Outputs.
  bool enable_final_metadata = false;
  bool telemetry_enabled = false;
  bool dodud_pdaf_select_enabled = false;
  bool vavuzad_pdaf_select_enabled = false;
  bool multicam_enabled = false;

  bool enable_gyro_sample_recording = false;  // for the performance analyzer
  bool camera_app_1p_enabled = false;
  Size isp_input_raw_image_size;
  Size eco_input_size;  // of the video

  // No graph of this program sets these.
  bool enable_cdaf = true;
  bool enable_exposure_inputs = true;  // its results, and the statistics of brightness and motion
  bool enable_awb_telemetry = true;
  bool crop_raw_enabled = false;  // not with batches
  std::vector<uint32_t> options;  // only the algorithm knows what they mean
};

class AutoFocusNode : public Node {
 public:
  struct Controllers {
    std::shared_ptr<AutoFocusController> focus;
    std::shared_ptr<ModelSpecificDataController> model_specific_data;
    std::shared_ptr<CalibrationDataController> calibration_data;
    std::shared_ptr<MotionSensorController> motion_sensor;
    std::shared_ptr<PowerThrottleController> power_throttle;
    std::shared_ptr<EcoController> eco;
    std::shared_ptr<TofController> tof;  // may be null
  };

  static constexpr std::string_view kAlgorithmGroup = "algorithm_group";

  // NotFound without one of those controllers.
  static StatusOr<std::shared_ptr<AutoFocusNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                       const AutoFocusInputSpec& input_spec, const CameraId& camera_id);
  AutoFocusNode(std::string_view name, Controllers controllers, const AutoFocusInputSpec& input_spec,
                const ThreeAInputWindowConfig& window, const CameraId& camera_id);
  ~AutoFocusNode() override;

  // Must be assigned before the start.
  Deferrable<rezaz_api::SensorModeInfo>& sensor_mode() { return sensor_mode_; }

  InputProxy request_for_mode_updating() { return ProxyOf(this, request_for_mode_updating_); }
  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy throttle_control() { return ProxyOf(this, throttle_control_); }
  InputProxy actuator_statistics() { return ProxyOf(this, actuator_statistics_); }
  InputProxy cdaf_roi_stats_set() { return ProxyOf(this, cdaf_roi_stats_set_); }
  InputProxy cdaf_window_stats_set() { return ProxyOf(this, cdaf_window_stats_set_); }
  InputProxy hw_pdaf_stats() { return ProxyOf(this, hw_pdaf_stats_); }
  InputProxy sw_pdaf_stats() { return ProxyOf(this, sw_pdaf_stats_); }
  InputProxy sparse_pdaf_stats() { return ProxyOf(this, sparse_pdaf_stats_); }
  InputProxy exposure_stats_set() { return ProxyOf(this, exposure_stats_set_); }
  InputProxy motion_stats() { return ProxyOf(this, motion_stats_); }
  InputProxy ae_frame_data() { return ProxyOf(this, ae_frame_data_); }
  InputProxy ae_exposure_config() { return ProxyOf(this, ae_exposure_config_); }
  InputProxy moon_detection_result() { return ProxyOf(this, moon_detection_result_); }
  InputProxy awb_telemetry() { return ProxyOf(this, awb_telemetry_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }
  InputProxy shutter_notification() { return ProxyOf(this, shutter_notification_); }
  InputProxy crop_roi() { return ProxyOf(this, crop_roi_); }
  InputProxy saliency_data() { return ProxyOf(this, saliency_data_); }
  InputProxy af_roi_tracking_data() { return ProxyOf(this, af_roi_tracking_data_); }
  InputProxy zir_roi_tracking_data() { return ProxyOf(this, zir_roi_tracking_data_); }
  InputProxy swfv_data() { return ProxyOf(this, swfv_data_); }
  InputProxy aligned_detection_and_segmentation_input() { return ProxyOf(this, aligned_input_); }
  InputProxy af_input_from_follower_to_lead() { return ProxyOf(this, exchange_.input_from_follower_to_lead); }
  InputProxy af_input_from_lead_to_follower() { return ProxyOf(this, exchange_.input_from_lead_to_follower); }
  InputProxy af_input_from_lead_to_lead() { return ProxyOf(this, exchange_.input_from_lead_to_lead); }

  OutputProxy lens_position() { return ProxyOf(this, lens_position_); }
  OutputProxy lens_bracket_position() { return ProxyOf(this, lens_bracket_position_); }
  OutputProxy bayer_wdma_crop_rect() { return ProxyOf(this, bayer_wdma_crop_rect_); }
  OutputProxy cdaf_settings() { return ProxyOf(this, cdaf_settings_); }
  OutputProxy hw_pdaf_settings() { return ProxyOf(this, hw_pdaf_settings_); }
  OutputProxy hw_pdaf_settings_always_valid() { return ProxyOf(this, hw_pdaf_settings_always_valid_); }
  OutputProxy sw_pdaf_settings() { return ProxyOf(this, sw_pdaf_settings_); }
  OutputProxy sparse_pdaf_settings() { return ProxyOf(this, sparse_pdaf_settings_); }
  OutputProxy zavav_pdaf_exposure_select() { return ProxyOf(this, zavav_pdaf_exposure_select_); }
  OutputProxy dodud_pdaf_select() { return ProxyOf(this, dodud_pdaf_select_); }
  OutputProxy vavuzad_pdaf_select() { return ProxyOf(this, vavuzad_pdaf_select_); }
  OutputProxy af_data() { return ProxyOf(this, af_data_); }
  OutputProxy final_metadata() { return ProxyOf(this, final_metadata_); }
  OutputProxy focus_type() { return ProxyOf(this, focus_type_); }
  OutputProxy target_position() { return ProxyOf(this, target_position_); }
  OutputProxy elp_summary() { return ProxyOf(this, elp_summary_); }
  OutputProxy saliency_config() { return ProxyOf(this, saliency_config_); }
  OutputProxy roi_tracking_config() { return ProxyOf(this, roi_tracking_config_); }
  OutputProxy swfv_config() { return ProxyOf(this, swfv_config_); }
  OutputProxy aux_camera_signal() { return ProxyOf(this, aux_camera_signal_); }
  OutputProxy aligned_detection_and_segmentation() { return ProxyOf(this, aligned_output_); }
  OutputProxy telemetry() { return ProxyOf(this, telemetry_); }
  OutputProxy af_shared_info() { return ProxyOf(this, af_shared_info_); }
  OutputProxy debug_metadata() { return ProxyOf(this, debug_metadata_); }
  OutputProxy af_output_from_follower_to_lead() { return ProxyOf(this, exchange_.output_from_follower_to_lead); }
  OutputProxy af_output_from_lead_to_follower() { return ProxyOf(this, exchange_.output_from_lead_to_follower); }
  OutputProxy af_output_from_lead_to_lead() { return ProxyOf(this, exchange_.output_from_lead_to_lead); }

  std::string GetClassName() const override { return "AutoFocusNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;

 private:
  std::vector<InputPort*> GetEnabledInputs();
  std::vector<OutputPort*> GetEnabledOutputs();
  Status StartImpl() override;
  Status StopImpl() override;
  Status ConfigureController();
  void AcquireSideInputs();

  Status ThrottleRanging(const AfRequest& request);
  Status ProcessAlgorithmGroup(NodeRun& run);
  void StandBy(NodeRun& run, const AfRequest& request);
  void RepeatPdafSettings(NodeRun& run);
  Status RecordGyroSamples(const NodeRun& run);
  AfInput BeginInput(const NodeRun& run, const AfRequest& request) const;
  AfInput GetControllerInputs(const NodeRun& run, const AfRequest& request, const NodePerformanceAnalyzer& performance);
  uint32_t GetThrottledFeatures(const AfRequest& request) const;
  std::vector<AfSynchronizedFrame> GetSynchronizedInputs(const NodeRun& run) const;
  StatusOr<std::vector<AutoFocusResult>> RunController(AfInput& input, std::span<CameraMetadata* const> metadata);
  void ProduceLensOutputs(NodeRun& run, const AutoFocusResult& result);
  void ProduceIspSensorOutputs(NodeRun& run, int32_t index, const AutoFocusResult& result, bool pdaf_throttled);
  void ProduceRemainingOutputs(NodeRun& run, int32_t index, const AutoFocusResult& result,
                               const std::shared_ptr<CameraMetadata>& metadata);
  void ProduceDebugMetadataOutput(NodeRun& run);

  const AutoFocusInputSpec input_spec_;
  const CameraId camera_id_;
  const Controllers controllers_;
  const bool enable_af_timing_debug_logs_;
  Deferrable<rezaz_api::SensorModeInfo> sensor_mode_;

  TypedInputPort<AfRequest> request_for_mode_updating_;
  TypedInputPort<AfRequest> request_;
  TypedInputPort<ThrottleControl> throttle_control_;
  TypedInputPort<ActuatorStatistics> actuator_statistics_;
  TypedInputPort<CdafRoiStatsSet> cdaf_roi_stats_set_;
  TypedInputPort<CdafWindowStatsSet> cdaf_window_stats_set_;
  TypedInputPort<PdafStatsPayload> hw_pdaf_stats_;
  TypedInputPort<PdafStatsPayload> sw_pdaf_stats_;
  TypedInputPort<PdafStatsPayload> sparse_pdaf_stats_;
  TypedInputPort<ExposureStats> exposure_stats_set_;
  TypedInputPort<rezaz_api::MotionMeteringStats> motion_stats_;
  TypedInputPort<AeFrameData> ae_frame_data_;
  TypedInputPort<ExposureConfig> ae_exposure_config_;
  TypedInputPort<MoonDetectionResult> moon_detection_result_;
  TypedInputPort<AwbTelemetry> awb_telemetry_;
  TypedInputPort<SensorProperties> sensor_properties_;
  TypedInputPort<ShutterNotification> shutter_notification_;
  TypedInputPort<CropRoi> crop_roi_;
  TypedInputPort<SaliencyData> saliency_data_;
  TypedInputPort<FencedPayload<RoiTrackingOutputs>> af_roi_tracking_data_;
  TypedInputPort<FencedPayload<RoiTrackingOutputs>> zir_roi_tracking_data_;
  TypedInputPort<SwfvData> swfv_data_;
  TypedInputPort<AlignedDetectionAndSegmentation> aligned_input_;

  TypedOutputPort<ActuatorPosition> lens_position_{"lens_position", request_};
  TypedOutputPort<LensBracketPositions> lens_bracket_position_{"lens_bracket_position", request_};
  TypedOutputPort<Rect> bayer_wdma_crop_rect_{"bayer_wdma_crop_rect", request_};
  TypedOutputPort<CdafStatsConfigV1> cdaf_settings_{"cdaf_settings", request_};
  TypedOutputPort<rezaz_api::PdafStatsConfig> hw_pdaf_settings_{"hw_pdaf_settings", request_};
  TypedOutputPort<rezaz_api::PdafStatsConfig> hw_pdaf_settings_always_valid_{"hw_pdaf_settings_always_valid", request_};
  TypedOutputPort<rezaz_api::SwPdafSettings> sw_pdaf_settings_{"sw_pdaf_settings", request_};
  TypedOutputPort<rezaz_api::SparsePdafSettings> sparse_pdaf_settings_{"sparse_pdaf_settings", request_};
  TypedOutputPort<ZavavPdafExposureSelect> zavav_pdaf_exposure_select_{"zavav_pdaf_exposure_select", request_};
  TypedOutputPort<DodudPdafSelect> dodud_pdaf_select_{"dodud_pdaf_select", request_};
  TypedOutputPort<VavuzadPdafSelect> vavuzad_pdaf_select_{"vavuzad_pdaf_select", request_};
  TypedOutputPort<AfFrameData> af_data_{"af_data", request_};
  TypedOutputPort<AfFrameData> final_metadata_{"final_metadata", request_};
  TypedOutputPort<FocusType> focus_type_{"focus_type", request_};
  TypedOutputPort<TargetPosition> target_position_{"target_position", request_};
  TypedOutputPort<ElpSummary> elp_summary_{"elp_summary", request_};
  TypedOutputPort<SaliencyConfig> saliency_config_{"saliency_config", request_};
  TypedOutputPort<RoiTrackingConfigList> roi_tracking_config_{"roi_tracking_config", request_};
  TypedOutputPort<SwfvConfig> swfv_config_{"swfv_config", request_};
  TypedOutputPort<AuxCameraSignal> aux_camera_signal_{"aux_camera_signal", request_};
  TypedOutputPort<AlignedDetectionAndSegmentation> aligned_output_{"aligned_detection_and_segmentation", request_};
  TypedOutputPort<TelemetryData> telemetry_{"telemetry", request_};
  TypedOutputPort<AfSharedInfo> af_shared_info_{"af_shared_info", request_};
  TypedOutputPort<AfDebugMetadata> debug_metadata_{"debug_metadata", request_};
  LeadFollowerExchange<AfSyncSignal> exchange_;

  // From the start to the stop; any may be null.
  std::unique_ptr<EcoContext> eco_context_;
  std::shared_ptr<TofContext> tof_context_;
  std::shared_ptr<GyroContext> gyro_context_;
  std::shared_ptr<GravityContext> gravity_context_;

  // Of the algorithm's group.
  bool force_default_pdaf_config_ = false;
  std::shared_ptr<rezaz_api::PdafStatsConfig> latest_hw_pdaf_settings_;
  SamplingWindow gyro_window_;

  // The focus context points to these.
  AecSyncCalibration multicam_calibration_;
  std::optional<NodeInputGroupKey> performance_key_;

  Mutex mutex_;  // a flush comes from another thread
  std::unique_ptr<AutoFocusContext> af_context_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
