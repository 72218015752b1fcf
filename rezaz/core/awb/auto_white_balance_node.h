// Decides the white balance of each batch of one camera: gives the parsed grids, and what is known of their frames, to
// the white-balance controller, and sends its gains, colour transform and statistics configuration.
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
#include "rezaz/api/thread/fenced_optional.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/actuator_statistics.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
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

class AutoWhiteBalanceContext;
class AutoWhiteBalanceController;
class CalibrationDataController;
class DeviceContext;
class ModelSpecificDataController;
class NodePerformanceAnalyzer;
class SideSensors;
template <typename Record>
struct GatheredWindow;

// A port that the spec leaves out of the group has a disabled proxy.
class AutoWhiteBalanceNode : public Node {
 public:
  struct InputSpec {
    int32_t sensor_pipeline_delay = 1;  // batches; at least 1
    int32_t batch_size = 1;
    CpuAffinity cpu_affinity = CpuAffinity::kAuto;
    bool realtime_priority = false;

    // Inputs.
    bool enable_dpm_mode = false;
    bool enable_motion_stats = false;
    bool enable_ae_data = false;
    bool enable_ae_exposure_config = false;
    bool enable_shutter_notification = false;
    bool enable_scene_detect_data = false;
    bool enable_aligned_detection_and_segmentation = false;
    bool enable_torch_applied_result = false;
    bool enable_actuator_statistics = false;
    bool enable_saliency_data = false;
    bool enable_sls_dehaze_coefs = false;

    // Outputs.
    bool enable_dump_data = false;
    bool enable_final_metadata = false;
    bool enable_white_balance_config_for_sensor_remosaic = false;

    bool enable_lead_follower_ports = false;

    // For the controller.
    rezaz_api::Range<WhiteBalanceConfig> white_balance_gain_range;  // all 1: no limits
    Size awb_region_size;                                           // of the image that the statistics are measured in

    // No graph of this program sets this.
    std::vector<uint32_t> options;  // only the algorithm knows what they mean
  };

  struct Controllers {
    std::shared_ptr<AutoWhiteBalanceController> white_balance;
    std::shared_ptr<ModelSpecificDataController> model_specific_data;
    std::shared_ptr<CalibrationDataController> calibration_data;
  };

  // NotFound without those controllers or the motion sensors'; InvalidArgument for a reversed range of gains.
  static StatusOr<std::shared_ptr<AutoWhiteBalanceNode>> Make(std::string_view name,
                                                              const DeviceContext& device_context,
                                                              const InputSpec& input_spec, const CameraId& camera_id);

  AutoWhiteBalanceNode(std::string_view name, Controllers controllers, std::unique_ptr<SideSensors> side_sensors,
                       const InputSpec& input_spec, const ThreeAInputWindowConfig& window, const CameraId& camera_id);
  ~AutoWhiteBalanceNode() override;

  // Must be assigned before the start.
  Deferrable<rezaz_api::SensorModeInfo>& sensor_mode() { return sensor_mode_; }

  InputProxy actuator_statistics() { return ProxyOf(this, actuator_statistics_); }
  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy throttle_control() { return ProxyOf(this, throttle_control_); }
  InputProxy motion_stats() { return ProxyOf(this, motion_stats_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }
  InputProxy parsed_awb() { return ProxyOf(this, parsed_awb_); }
  InputProxy ae_data() { return ProxyOf(this, ae_data_); }
  InputProxy ae_exposure_config() { return ProxyOf(this, ae_exposure_config_); }
  InputProxy crop_roi() { return ProxyOf(this, crop_roi_); }
  InputProxy shutter_notification() { return ProxyOf(this, shutter_notification_); }
  InputProxy scene_detect_data() { return ProxyOf(this, scene_detect_data_); }
  InputProxy torch_applied_result() { return ProxyOf(this, torch_applied_result_); }
  InputProxy aligned_detection_and_segmentation() { return ProxyOf(this, aligned_detection_and_segmentation_); }
  InputProxy saliency_data() { return ProxyOf(this, saliency_data_); }
  InputProxy sls_dehaze_coefs() { return ProxyOf(this, sls_dehaze_coefs_); }
  InputProxy awb_input_from_follower_to_lead() { return ProxyOf(this, exchange_.input_from_follower_to_lead); }
  InputProxy awb_input_from_lead_to_follower() { return ProxyOf(this, exchange_.input_from_lead_to_follower); }
  InputProxy awb_input_from_lead_to_lead() { return ProxyOf(this, exchange_.input_from_lead_to_lead); }

  OutputProxy white_balance_config() { return ProxyOf(this, white_balance_config_); }
  OutputProxy white_balance_config_for_sensor_remosaic() { return ProxyOf(this, remosaic_config_); }
  OutputProxy stats_config() { return ProxyOf(this, stats_config_); }
  OutputProxy awb_data() { return ProxyOf(this, awb_data_); }
  OutputProxy awb_parsing_params() { return ProxyOf(this, awb_parsing_params_); }
  OutputProxy awb_telemetry() { return ProxyOf(this, awb_telemetry_); }
  OutputProxy response() { return ProxyOf(this, response_); }
  OutputProxy final_metadata() { return ProxyOf(this, final_metadata_); }
  OutputProxy dump_data() { return ProxyOf(this, dump_data_); }
  OutputProxy awb_bgstats_pack() { return ProxyOf(this, awb_bgstats_pack_); }
  OutputProxy awb_shared_info() { return ProxyOf(this, awb_shared_info_); }
  OutputProxy awb_output_from_follower_to_lead() { return ProxyOf(this, exchange_.output_from_follower_to_lead); }
  OutputProxy awb_output_from_lead_to_follower() { return ProxyOf(this, exchange_.output_from_lead_to_follower); }
  OutputProxy awb_output_from_lead_to_lead() { return ProxyOf(this, exchange_.output_from_lead_to_lead); }

  std::string GetClassName() const override { return "AutoWhiteBalanceNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;

 private:
  std::vector<InputPort*> GetEnabledInputs();
  std::vector<OutputPort*> GetEnabledOutputs();

  Status StartImpl() override;
  Status StopImpl() override;
  Status ConfigureController();

  Status ProcessRequest(NodeRun& run);
  AwbControllerInput AssembleInput(const NodeRun& run, const AwbRequest& request);
  GatheredWindow<AwbSynchronizedInput> GatherInputs(const NodeRun& run);
  StatusOr<std::vector<AwbControllerResult>> RunController(const AwbControllerInput& input,
                                                           std::span<CameraMetadata* const> metadata,
                                                           const NodePerformanceAnalyzer& performance);
  void Publish(NodeRun& run, int32_t index, const AwbControllerResult& result,
               const std::shared_ptr<CameraMetadata>& metadata, const ThrottleControl& throttle);

  const InputSpec input_spec_;
  const ThreeAInputWindowConfig window_params_;
  const CameraId camera_id_;
  const Controllers controllers_;
  const std::unique_ptr<SideSensors> side_sensors_;
  const bool parse_awb_output_arguments_;
  Deferrable<rezaz_api::SensorModeInfo> sensor_mode_;

  TypedInputPort<ActuatorStatistics> actuator_statistics_;
  TypedInputPort<AwbRequest> request_;
  InputPort dpm_mode_;
  TypedInputPort<ThrottleControl> throttle_control_;
  TypedInputPort<rezaz_api::MotionMeteringStats> motion_stats_;
  TypedInputPort<SensorProperties> sensor_properties_;
  TypedInputPort<ParsedAwbInput> parsed_awb_;
  TypedInputPort<AeFrameData> ae_data_;
  TypedInputPort<ExposureConfig> ae_exposure_config_;
  TypedInputPort<CropRoi> crop_roi_;
  TypedInputPort<ShutterNotification> shutter_notification_;
  TypedInputPort<FencedPayload<SceneDetectData>> scene_detect_data_;
  TypedInputPort<TorchAppliedResult> torch_applied_result_;
  TypedInputPort<AlignedDetectionAndSegmentation> aligned_detection_and_segmentation_;
  TypedInputPort<SaliencyData> saliency_data_;
  TypedInputPort<SlsDehazeCoefficients> sls_dehaze_coefs_;

  TypedOutputPort<WhiteBalanceConfig> white_balance_config_{"white_balance_config", request_};
  TypedOutputPort<WhiteBalanceConfig> remosaic_config_{"white_balance_config_for_sensor_remosaic", request_};
  TypedOutputPort<AwbStatsConfig> stats_config_{"stats_config", request_};
  TypedOutputPort<AwbFrameData> awb_data_{"awb_data", request_};
  TypedOutputPort<AwbParsingParams> awb_parsing_params_{"awb_parsing_params", request_};
  TypedOutputPort<AwbTelemetry> awb_telemetry_{"awb_telemetry", request_};
  TypedOutputPort<SharedMetadataSource> response_{"response", request_};
  TypedOutputPort<SharedMetadataSource> final_metadata_{"final_metadata", request_};
  TypedOutputPort<CamDataDump> dump_data_{"dump_data", request_};
  TypedOutputPort<AwbBgStatsPack> awb_bgstats_pack_{"awb_bgstats_pack", request_};
  TypedOutputPort<AwbSharedInfo> awb_shared_info_{"awb_shared_info", request_};
  LeadFollowerExchange<AwbMulticamSyncData> exchange_;

  EffectivePowerMode power_mode_;
  uint64_t total_frame_count_ = 0;
  uint64_t late_scene_detection_input_count_ = 0;

  Mutex mutex_;  // a flush comes from another thread
  std::unique_ptr<AutoWhiteBalanceContext> awb_context_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
