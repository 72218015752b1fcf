// The part of exposure that need not keep up with the sensor. It has two independent groups: one adjusts each
// request's local tone mapping, the other runs the learned exposure, whose result the exposure node takes when it is
// there.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/algo/data_types/aligned_detection_and_segmentation.h"
#include "rezaz/api/thread/fenced_optional.h"
#include "rezaz/core/backend_ae/tone_adjustment_dump.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/data_types/three_a_payloads.h"
#include "rezaz/core/data_types/three_a_requests.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"
#include "rezaz/utils/three_a/input_utils.h"

namespace rezaz {

class AeInputParser;
class AutoExposureContext;
class AutoExposureController;
class CalibrationDataController;
class DeviceContext;
class ModelSpecificDataController;
class Z3aParserController;

// At least one of `tone_adjustment_mode`, `enable_tone_adjustment_dump` and `enable_ml_ae` must be on.
struct BackendAutoExposureNodeOptions {
  int32_t decimation = 1;  // the frames of a batch, which share one result

  ToneAdjustmentMode tone_adjustment_mode = ToneAdjustmentMode::kOff;
  float f_number = 0;
  int32_t min_iso = 0;
  bool enable_tone_adjustment_dump = false;  // with the mode off, the tone mapping passes through unchanged

  bool enable_ml_ae = false;
  bool enable_ml_shutter_notification = false;
  bool enable_didoroviz_result = false;
  bool enable_aligned_detection_and_segmentation = false;
  int32_t aligned_detection_and_segmentation_slack = 1;  // batches by which that input may lag
  int32_t stats_delay = 1;                               // batches by which the statistics lie behind; at least 1
  Size stats_image_size;
  bool is_multicam = false;       // a follower runs no learned exposure
  std::vector<uint32_t> options;  // passed through to the algorithm

  // No graph of this program sets these.
  bool use_default_stream_mode = false;
  uint32_t shared_tone_setting = 0;
};

// A port that the options leave out of its group has a disabled proxy.
class BackendAutoExposureNode : public Node {
 public:
  // Null where the options do not need one.
  struct Controllers {
    std::shared_ptr<Z3aParserController> parser;
    std::shared_ptr<ToneAdjustmentController> tone_adjustment;
    std::shared_ptr<PowerThrottleController> power_throttle;
    std::shared_ptr<AutoExposureController> exposure;
    std::shared_ptr<ModelSpecificDataController> model_specific_data;
    std::shared_ptr<CalibrationDataController> calibration_data;
  };

  static StatusOr<std::shared_ptr<BackendAutoExposureNode>> Make(std::string_view name,
                                                                 const DeviceContext& device_context,
                                                                 std::shared_ptr<Allocator> allocator,
                                                                 const CameraId& camera_id,
                                                                 const GraphConfiguration& graph_configuration,
                                                                 const BackendAutoExposureNodeOptions& options);

  BackendAutoExposureNode(std::string_view name, Controllers controllers, std::shared_ptr<Allocator> allocator,
                          const CameraId& camera_id, const GraphConfiguration& graph_configuration,
                          const BackendAutoExposureNodeOptions& options, const ThreeAInputWindowConfig& window);
  ~BackendAutoExposureNode() override;

  // For the learned exposure both must be assigned before the start.
  Deferrable<rezaz_api::SensorModeInfo>& sensor_mode() { return sensor_mode_; }
  Deferrable<rezaz_api::SensorStaticProperties>& sensor_properties() { return sensor_properties_; }

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy exposure_stats() { return ProxyOf(this, exposure_stats_); }
  InputProxy ltm_data_input() { return ProxyOf(this, ltm_data_input_); }
  InputProxy ae_data_input() { return ProxyOf(this, ae_data_input_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy tuning_point_set() { return ProxyOf(this, tuning_point_set_); }
  OutputProxy ltm_data_output() { return ProxyOf(this, ltm_data_output_); }
  OutputProxy ltm_tone_adjustment_dump_data() { return ProxyOf(this, dump_data_); }

  InputProxy ml_request() { return ProxyOf(this, ml_request_); }
  InputProxy ml_dpm_mode() { return ProxyOf(this, ml_dpm_mode_); }
  InputProxy ml_parsed_ae() { return ProxyOf(this, ml_parsed_ae_); }
  InputProxy ml_sensor_properties() { return ProxyOf(this, ml_sensor_properties_); }
  InputProxy ml_shutter_notification() { return ProxyOf(this, ml_shutter_notification_); }
  InputProxy ml_aligned_detection_and_segmentation() { return ProxyOf(this, ml_detection_); }
  InputProxy awb_data_for_last_frame() { return ProxyOf(this, awb_data_); }
  InputProxy white_balance_config_for_last_frame() { return ProxyOf(this, white_balance_config_); }
  InputProxy didoroviz_result() { return ProxyOf(this, didoroviz_result_); }
  OutputProxy ml_ae_result_output() { return ProxyOf(this, ml_ae_result_output_); }

  std::string GetClassName() const override { return "BackendAutoExposureNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  bool adjusts_tone() const { return options_.tone_adjustment_mode != ToneAdjustmentMode::kOff; }
  void AddInputGroups();

  Status StartImpl() override;
  Status StopImpl() override;
  Status ConfigureExposure();

  Status AdjustTone(NodeRun& run);
  ToneAdjustmentInput DescribeFrame(const NodeRun& run, const RequestPayload& request) const;
  void AddStatistics(const NodeRun& run, ToneAdjustmentInput& input) const;

  Status ProcessSynchronizedInputs(NodeRun& run);

  const BackendAutoExposureNodeOptions options_;
  const CameraId camera_id_;
  const GraphConfiguration graph_configuration_;
  const Controllers controllers_;
  Deferrable<rezaz_api::SensorModeInfo> sensor_mode_;
  Deferrable<rezaz_api::SensorStaticProperties> sensor_properties_;

  RequestInputPort request_;
  TypedInputPort<ExposureStats> exposure_stats_;
  TypedInputPort<LocalToneMappingDataV1> ltm_data_input_;
  TypedInputPort<AeFrameData> ae_data_input_;
  InputPort dpm_mode_;
  TypedInputPort<TuningPointSet> tuning_point_set_;
  TypedOutputPort<LocalToneMappingDataV1> ltm_data_output_{"ltm_data_output", request_};
  TypedOutputPort<CamDataDump> dump_data_{"ltm_tone_adjustment_dump_data", request_};

  TypedInputPort<AeRequest> ml_request_;
  InputPort ml_dpm_mode_;
  TypedInputPort<AeAlgoInput> ml_parsed_ae_;
  TypedInputPort<SensorProperties> ml_sensor_properties_;
  TypedInputPort<ShutterNotification> ml_shutter_notification_;
  TypedInputPort<AlignedDetectionAndSegmentation> ml_detection_;
  TypedInputPort<AwbFrameData> awb_data_;
  TypedInputPort<WhiteBalanceConfig> white_balance_config_;
  TypedInputPort<FencedPayload<DidorovizResult>> didoroviz_result_;
  TypedOutputPort<ZovaAeResult> ml_ae_result_output_{"ml_ae_result_output", ml_request_};

  EffectivePowerMode tone_power_mode_;
  EffectivePowerMode ml_power_mode_;

  // While the node runs.
  std::unique_ptr<AeInputParser> ae_input_parser_;
  std::unique_ptr<ToneAdjustmentContext> tone_adjustment_context_;
  AecSyncCalibration multicam_calibration_;
  std::unique_ptr<AutoExposureContext> ae_context_;
};

}  // namespace rezaz
