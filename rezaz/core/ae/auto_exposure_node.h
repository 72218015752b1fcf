// Decides the exposure of each batch of one camera. It gathers what is known of the frames whose statistics have just
// been parsed, which lie the sensor's delay behind the request, gives that to the exposure controller, and sends what
// the sensor, the statistics engine and the result are to get.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/algorithms/z3a/parsed_inputs.h"
#include "rezaz/api/algo/data_types/aligned_detection_and_segmentation.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/thread/fenced_optional.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/ae/exposure_decision_signal.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/data_types/eis_result.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/data_types/three_a_payloads.h"
#include "rezaz/core/data_types/three_a_requests.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/lead_follower_exchange.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/metadata/shared_metadata_source.h"
#include "rezaz/utils/deferrable.h"
#include "rezaz/utils/three_a/input_utils.h"

namespace rezaz {

class AutoExposureContext;
class AutoExposureController;
class CalibrationDataController;
class DeviceContext;
class EcoContext;
class EcoController;
class ModelSpecificDataController;
class NodePerformanceAnalyzer;
class SideSensors;
template <typename Record>
struct GatheredWindow;

// A port that the spec leaves out of the group has a disabled proxy.
class AutoExposureNode : public Node {
 public:
  struct InputSpec {
    int32_t sensor_pipeline_delay = 1;  // batches; at least 1
    int32_t batch_size = 1;
    CpuAffinity cpu_affinity = CpuAffinity::kAuto;
    bool realtime_priority = false;
    bool relaxed_input_timing = false;  // stabilisation may lag one batch more, and no worker is woken for the node
    int32_t zova_ae_to_ae_slack_offset = 1;  // batches that `zova_ae_result` may lag

    // Inputs.
    bool enable_dpm_mode = false;
    bool enable_shutter_notification = false;
    bool enable_lsc_tuning = false;
    bool enable_awb_inputs = false;  // frame data and gains, each of the last frame and of the statistics' frame
    bool enable_eis_result = false;
    bool enable_stage_detection_result = false;
    bool enable_flash_device_state = false;
    bool enable_aligned_detection_and_segmentation = false;
    bool enable_saliency_data = false;
    bool enable_didoroviz_result = false;
    bool enable_torch_applied_result = false;
    bool enable_scene_detect_data = false;
    bool enable_flicker_detection = false;
    bool enable_isp_be_yuv_image = false;
    bool enable_af_roi_tracking_data = false;
    bool enable_zir_roi_tracking_data = false;
    bool enable_ae_decider_node = false;  // `decider_node_signal_trigger`
    bool enable_zova_ae_result = false;
    bool enable_af_shared_info = false;
    bool enable_awb_shared_info = false;

    // Outputs.
    bool enable_saliency_config = false;
    bool enable_final_metadata = false;
    bool enable_ois_angle_limit = false;
    bool enable_moon_detection_best_effort_metadata = false;
    bool enable_telemetry = false;
    DumpOptions cam_data_dump_switches;

    // Both.
    bool enable_roi_tracking = false;                     // `ae_roi_tracking_data` and `roi_tracking_config`
    bool ae_lock_stream_on_second_frame_enabled = false;  // the streaming status history
    bool enable_lead_follower_ports = false;

    // For the controllers.
    bool enable_ldaf_input_at_ae = false;  // a rear camera reads the ranging sensor
    bool strobe_controlled_flash_enabled = false;
    Size ae_region_size;  // of the image that the statistics are measured in
    Size eco_input_size;  // of the stream that the encoder's statistics are asked for

    // No graph of this program sets these.
    uint32_t roi_delay_frames = 0;  // batches that saliency and tracked regions may look ahead; at most 2
    bool enable_nerith_result = false;
    bool enable_tuning_point_set = false;
    std::vector<uint32_t> options;  // only the algorithm knows what they mean
  };

  struct Controllers {
    std::shared_ptr<AutoExposureController> exposure;
    std::shared_ptr<ModelSpecificDataController> model_specific_data;
    std::shared_ptr<CalibrationDataController> calibration_data;
    std::shared_ptr<EcoController> eco;
    std::shared_ptr<PowerThrottleController> power_throttle;
  };

  // NotFound without those controllers or the motion sensors', and for ambient light without a flicker controller.
  static StatusOr<std::shared_ptr<AutoExposureNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                          const InputSpec& spec, const CameraId& camera_id);

  AutoExposureNode(std::string_view name, Controllers controllers, std::unique_ptr<SideSensors> side_sensors,
                   const InputSpec& spec, const ThreeAInputWindowConfig& window, const CameraId& camera_id);
  ~AutoExposureNode() override;

  // Both must be assigned before the start.
  Deferrable<rezaz_api::SensorModeInfo>& sensor_mode() { return sensor_mode_; }
  Deferrable<rezaz_api::SensorStaticProperties>& sensor_static_properties() { return sensor_static_properties_; }

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy throttle_control() { return ProxyOf(this, throttle_control_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }
  InputProxy shutter_notification() { return ProxyOf(this, shutter_notification_); }
  InputProxy lsc_tuning() { return ProxyOf(this, lsc_tuning_); }
  InputProxy awb_data_for_stats_frame() { return ProxyOf(this, awb_data_for_stats_frame_); }
  InputProxy white_balance_config_for_stats_frame() { return ProxyOf(this, white_balance_config_for_stats_frame_); }
  InputProxy awb_data_for_last_frame() { return ProxyOf(this, awb_data_for_last_frame_); }
  InputProxy white_balance_config_for_last_frame() { return ProxyOf(this, white_balance_config_for_last_frame_); }
  InputProxy eis_result() { return ProxyOf(this, eis_result_); }
  InputProxy flash_device_state() { return ProxyOf(this, flash_device_state_); }
  InputProxy stage_detection_result() { return ProxyOf(this, stage_detection_result_); }
  InputProxy saliency_data() { return ProxyOf(this, saliency_data_); }
  InputProxy ae_roi_tracking_data() { return ProxyOf(this, ae_roi_tracking_data_); }
  InputProxy af_roi_tracking_data() { return ProxyOf(this, af_roi_tracking_data_); }
  InputProxy zir_roi_tracking_data() { return ProxyOf(this, zir_roi_tracking_data_); }
  InputProxy didoroviz_result() { return ProxyOf(this, didoroviz_result_); }
  InputProxy nerith_result() { return ProxyOf(this, nerith_result_); }
  InputProxy torch_applied_result() { return ProxyOf(this, torch_applied_result_); }
  InputProxy scene_detect_data() { return ProxyOf(this, scene_detect_data_); }
  InputProxy flicker_detection() { return ProxyOf(this, flicker_detection_); }
  InputProxy isp_be_yuv_image() { return ProxyOf(this, isp_be_yuv_image_); }
  InputProxy parsed_ae() { return ProxyOf(this, parsed_ae_); }
  InputProxy ae_throttle_hint() { return ProxyOf(this, ae_throttle_hint_); }
  InputProxy multicam_streaming_status_history() { return ProxyOf(this, status_history_); }
  InputProxy decider_node_signal_trigger() { return ProxyOf(this, decider_node_signal_trigger_); }
  InputProxy aligned_detection_and_segmentation() { return ProxyOf(this, aligned_detection_and_segmentation_); }
  InputProxy zova_ae_result() { return ProxyOf(this, zova_ae_result_); }
  InputProxy tuning_point_set() { return ProxyOf(this, tuning_point_set_); }
  InputProxy af_shared_info() { return ProxyOf(this, af_shared_info_); }
  InputProxy awb_shared_info() { return ProxyOf(this, awb_shared_info_); }
  InputProxy ae_input_from_lead_to_follower() { return ProxyOf(this, exchange_.input_from_lead_to_follower); }
  InputProxy ae_input_from_lead_to_lead() { return ProxyOf(this, exchange_.input_from_lead_to_lead); }

  OutputProxy exposure_config() { return ProxyOf(this, exposure_config_); }
  OutputProxy stats_config() { return ProxyOf(this, stats_config_); }
  OutputProxy ae_data() { return ProxyOf(this, ae_data_); }
  OutputProxy final_metadata() { return ProxyOf(this, final_metadata_); }
  OutputProxy moon_detection_best_effort_metadata() { return ProxyOf(this, moon_metadata_); }
  OutputProxy saliency_config() { return ProxyOf(this, saliency_config_); }
  OutputProxy roi_tracking_config() { return ProxyOf(this, roi_tracking_config_); }
  OutputProxy moon_detection_result() { return ProxyOf(this, moon_detection_result_); }
  OutputProxy ois_angle_limit() { return ProxyOf(this, ois_angle_limit_); }
  OutputProxy parsed_ae_feedback_output() { return ProxyOf(this, parsed_ae_feedback_output_); }
  OutputProxy ae_throttle_hint_output() { return ProxyOf(this, ae_throttle_hint_output_); }
  OutputProxy cam_data_dump_output() { return ProxyOf(this, cam_data_dump_output_); }
  OutputProxy multicam_streaming_status_history_output() { return ProxyOf(this, status_history_output_); }
  OutputProxy telemetry() { return ProxyOf(this, telemetry_); }
  OutputProxy ae_output_from_lead_to_follower() { return ProxyOf(this, exchange_.output_from_lead_to_follower); }
  OutputProxy ae_output_from_lead_to_lead() { return ProxyOf(this, exchange_.output_from_lead_to_lead); }

  std::string GetClassName() const override { return "AutoExposureNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;

 private:
  struct Windows;

  // Runs since the start or the last flush.
  struct InputStatistics {
    void Count(const AeControllerInput& input);
    std::string ToString() const;

    uint32_t process_input_count = 0;
    uint32_t dropped_requests = 0;
    uint32_t stats_not_ready_count = 0;
    uint32_t valid_flash_state = 0;
    uint32_t valid_exposure_timestamp = 0;
    uint32_t valid_sensor_properties = 0;
    uint32_t valid_wb_config = 0;
    uint32_t valid_color_correction = 0;
  };

  AutoExposureNode(std::string_view name, Controllers controllers, std::unique_ptr<SideSensors> side_sensors,
                   const InputSpec& spec, const Windows& windows, const CameraId& camera_id);
  std::vector<InputPort*> GetEnabledInputs();
  std::vector<OutputPort*> GetEnabledOutputs();

  Status StartImpl() override;
  Status StopImpl() override;
  Status ConfigureController();

  Status ProcessRequest(NodeRun& run);
  AeControllerInput AssembleInput(const NodeRun& run, const AeRequest& request,
                                  const NodePerformanceAnalyzer& performance);
  GatheredWindow<AeSynchronizedInput> GatherInputs(const NodeRun& run) const;
  uint32_t GetThrottledFeatures(const NodeRun& run, const AeRequest& request, const ThrottleControl& throttle) const;
  StatusOr<std::vector<AeControllerResult>> RunController(const AeControllerInput& input,
                                                          std::span<CameraMetadata* const> metadata,
                                                          const NodePerformanceAnalyzer& performance);
  void Publish(NodeRun& run, int32_t index, const AeControllerResult& result,
               const std::shared_ptr<CameraMetadata>& metadata, const ThrottleControl& throttle);
  void PublishMetadata(NodeRun& run, int32_t index, CameraMetadata& metadata);
  void TriggerDecider(const NodeRun& run) const;

  const InputSpec input_spec_;
  const CameraId camera_id_;
  const Controllers controllers_;
  const std::unique_ptr<SideSensors> side_sensors_;
  const bool parse_ae_output_arguments_;
  Deferrable<rezaz_api::SensorModeInfo> sensor_mode_;
  Deferrable<rezaz_api::SensorStaticProperties> sensor_static_properties_;

  TypedInputPort<AeRequest> request_;
  InputPort dpm_mode_;
  TypedInputPort<ThrottleControl> throttle_control_;
  TypedInputPort<SensorProperties> sensor_properties_;
  TypedInputPort<ShutterNotification> shutter_notification_;
  TypedInputPort<DavadLscTuning> lsc_tuning_;
  TypedInputPort<AwbFrameData> awb_data_for_stats_frame_;
  TypedInputPort<WhiteBalanceConfig> white_balance_config_for_stats_frame_;
  TypedInputPort<AwbFrameData> awb_data_for_last_frame_;
  TypedInputPort<WhiteBalanceConfig> white_balance_config_for_last_frame_;
  TypedInputPort<EisResult> eis_result_;
  TypedInputPort<FlashDeviceState> flash_device_state_;
  TypedInputPort<FencedPayload<StageDetectionResult>> stage_detection_result_;
  TypedInputPort<SaliencyData> saliency_data_;
  TypedInputPort<FencedPayload<RoiTrackingOutputs>> ae_roi_tracking_data_;
  TypedInputPort<FencedPayload<RoiTrackingOutputs>> af_roi_tracking_data_;
  TypedInputPort<FencedPayload<RoiTrackingOutputs>> zir_roi_tracking_data_;
  TypedInputPort<FencedPayload<DidorovizResult>> didoroviz_result_;
  // What scene detection sends as corvane_result. No graph connects the two.
  TypedInputPort<FencedPayload<CorvaneResult>> nerith_result_;
  TypedInputPort<TorchAppliedResult> torch_applied_result_;
  TypedInputPort<FencedPayload<SceneDetectData>> scene_detect_data_;
  TypedInputPort<FlickerDetectionResult> flicker_detection_;
  TypedInputPort<Image> isp_be_yuv_image_;
  TypedInputPort<AeAlgoInput> parsed_ae_;
  TypedInputPort<AeThrottleHint> ae_throttle_hint_;
  TypedInputPort<StreamingStatusHistory> status_history_;
  TypedInputPort<DeciderSignalTrigger> decider_node_signal_trigger_;
  TypedInputPort<AlignedDetectionAndSegmentation> aligned_detection_and_segmentation_;
  TypedInputPort<ZovaAeResult> zova_ae_result_;
  TypedInputPort<TuningPointSet> tuning_point_set_;
  TypedInputPort<AfSharedInfo> af_shared_info_;
  TypedInputPort<AwbSharedInfo> awb_shared_info_;

  TypedOutputPort<ExposureConfig> exposure_config_{"exposure_config", request_};
  TypedOutputPort<AeStatsConfig> stats_config_{"stats_config", request_};
  TypedOutputPort<AeFrameData> ae_data_{"ae_data", request_};
  TypedOutputPort<SharedMetadataSource> final_metadata_{"final_metadata", request_};
  TypedOutputPort<SharedMetadataSource> moon_metadata_{"moon_detection_best_effort_metadata", request_};
  TypedOutputPort<SaliencyConfig> saliency_config_{"saliency_config", request_};
  TypedOutputPort<RoiTrackingConfigList> roi_tracking_config_{"roi_tracking_config", request_};
  TypedOutputPort<MoonDetectionResult> moon_detection_result_{"moon_detection_result", request_};
  TypedOutputPort<OisAngleLimit> ois_angle_limit_{"ois_angle_limit", request_};
  TypedOutputPort<ParsedAeFeedback> parsed_ae_feedback_output_{"parsed_ae_feedback_output", request_};
  TypedOutputPort<AeThrottleHint> ae_throttle_hint_output_{"ae_throttle_hint_output", request_};
  TypedOutputPort<CamDataDump> cam_data_dump_output_{"cam_data_dump_output", request_};
  TypedOutputPort<StreamingStatusHistory> status_history_output_{"multicam_streaming_status_history_output", request_};
  TypedOutputPort<TelemetryData> telemetry_{"telemetry", request_};
  LeadFollowerExchange<AeMulticamSyncData> exchange_;

  AecSyncCalibration multicam_calibration_;  // the exposure context points to it
  std::unique_ptr<EcoContext> eco_context_;  // may be null
  EffectivePowerMode power_mode_;

  Mutex mutex_;  // a flush comes from another thread
  InputStatistics statistics_ ABSL_GUARDED_BY(mutex_);
  int64_t last_flushed_frame_number_ ABSL_GUARDED_BY(mutex_) = -1;
  std::unique_ptr<AutoExposureContext> ae_context_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
