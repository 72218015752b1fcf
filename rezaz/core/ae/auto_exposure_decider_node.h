// Keeps a late exposure node from holding up the sensor. It sends that node's results on as soon as they are there, or
// the newest that there are when the frame's deadline has come.
//
// The group "scheduler" makes a signal for each batch and arms it; the group "decision" runs when that has fired. The
// builder connects `signal_output` to `signal_input`, and `signal_trigger` to the exposure node.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/controllers/exposure_decision_controller.h"
#include "rezaz/core/ae/exposure_decision_signal.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/data_types/three_a_payloads.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {

class DeviceContext;

// A port that the spec leaves out of its group has a disabled proxy.
class AutoExposureDeciderNode : public Node {
 public:
  struct Spec {
    CameraId camera_id;
    int32_t batch_size = 1;
    int32_t sensor_pipeline_delay = 1;  // batches; at least 1
    CpuAffinity cpu_affinity = CpuAffinity::kAuto;
    bool enable_debug_log = false;  // of deadlines, and of decisions that took older results
    bool enable_saliency_config = false;
    bool enable_roi_tracking = false;
    bool enable_final_metadata = false;
    bool enable_ois_angle_limit = false;
    DumpOptions cam_data_dump_switches;
  };

  static StatusOr<std::shared_ptr<AutoExposureDeciderNode>> Make(std::string_view name,
                                                                 const DeviceContext& device_context, const Spec& spec);

  AutoExposureDeciderNode(std::string_view name, const Spec& spec,
                          std::shared_ptr<ExposureDecisionController> decision_controller,
                          std::shared_ptr<PowerThrottleController> power_throttle_controller);

  InputProxy scheduler_request() { return ProxyOf(this, scheduler_request_); }
  InputProxy scheduler_dpm_mode() { return ProxyOf(this, scheduler_dpm_mode_); }
  InputProxy shutter_notification() { return ProxyOf(this, shutter_notification_); }
  InputProxy sensor_per_frame_properties() { return ProxyOf(this, sensor_per_frame_properties_); }
  InputProxy next_sensor_per_frame_properties() { return ProxyOf(this, next_sensor_per_frame_properties_); }
  OutputProxy signal_output() { return ProxyOf(this, signal_output_); }
  OutputProxy signal_trigger() { return ProxyOf(this, signal_trigger_); }

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy signal_input() { return ProxyOf(this, signal_input_); }
  InputProxy exposure_config_input() { return ProxyOf(this, exposure_config_.input); }
  InputProxy stats_config_input() { return ProxyOf(this, stats_config_.input); }
  InputProxy ae_data_input() { return ProxyOf(this, ae_data_.input); }
  InputProxy final_metadata_input() { return ProxyOf(this, final_metadata_.input); }
  InputProxy saliency_config_input() { return ProxyOf(this, saliency_config_.input); }
  InputProxy roi_tracking_config_input() { return ProxyOf(this, roi_tracking_config_.input); }
  InputProxy moon_detection_result_input() { return ProxyOf(this, moon_detection_result_.input); }
  InputProxy ois_angle_limit_input() { return ProxyOf(this, ois_angle_limit_.input); }
  InputProxy cam_data_dump_input() { return ProxyOf(this, cam_data_dump_input_); }

  // Named as the exposure node's, whose place they take.
  OutputProxy exposure_config() { return ProxyOf(this, exposure_config_.output); }
  OutputProxy stats_config() { return ProxyOf(this, stats_config_.output); }
  OutputProxy ae_data() { return ProxyOf(this, ae_data_.output); }
  OutputProxy final_metadata() { return ProxyOf(this, final_metadata_.output); }
  OutputProxy saliency_config() { return ProxyOf(this, saliency_config_.output); }
  OutputProxy roi_tracking_config() { return ProxyOf(this, roi_tracking_config_.output); }
  OutputProxy moon_detection_result() { return ProxyOf(this, moon_detection_result_.output); }
  OutputProxy ois_angle_limit() { return ProxyOf(this, ois_angle_limit_.output); }
  OutputProxy cam_data_dump_output() { return ProxyOf(this, cam_data_dump_output_); }

  std::string GetClassName() const override { return "AutoExposureDeciderNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;

 private:
  // One of the exposure node's results, which is never waited for, and what is decided of it.
  template <typename T>
  struct ResultPorts {
    ResultPorts(const char* name, const WindowParams& window, InputPort& request)
        : input(name, window), output(name, request) {}

    TypedInputPort<T> input;
    TypedOutputPort<T> output;
  };

  void AddInputGroups();

  Status StartImpl() override;
  Status StopImpl() override;

  Status ProcessScheduler(NodeRun& run);
  std::shared_ptr<DeciderNodeExecutionSignal> MakeSignal(const NodeRun& run, const RequestPayload& request);
  std::shared_ptr<DeciderNodeExecutionSignal> MakeDeadlineSignal(const NodeRun& run, const RequestPayload& request);

  Status ProcessDecision(NodeRun& run);
  void LogDrift(const NodeRun& run, const DeciderNodeExecutionSignal& signal) const;
  StatusOr<ExposureDecisionInput> FetchBrightnessAnalysisInputs(const NodeRun& run) const;
  void Publish(NodeRun& run, int32_t index, const ExposureDecision& decision);

  const Spec spec_;
  const Duration deadline_margin_;  // after the measured frame's readout: for the front end, and for exposure
  const WindowParams result_window_;
  const std::shared_ptr<ExposureDecisionController> decision_controller_;
  TimeTriggeredTaskPool task_pool_;

  RequestInputPort scheduler_request_;
  InputPort scheduler_dpm_mode_;
  TypedInputPort<ShutterNotification> shutter_notification_;
  TypedInputPort<SensorProperties> sensor_per_frame_properties_;
  TypedInputPort<SensorProperties> next_sensor_per_frame_properties_;
  TypedOutputPort<DeciderNodeExecutionSignal> signal_output_{"signal", scheduler_request_};
  TypedOutputPort<DeciderSignalTrigger> signal_trigger_{"signal_trigger", scheduler_request_};

  RequestInputPort request_;
  InputPort dpm_mode_;
  TypedInputPort<DeciderNodeExecutionSignal> signal_input_;
  ResultPorts<ExposureConfig> exposure_config_{"exposure_config", result_window_, request_};
  ResultPorts<AeStatsConfig> stats_config_{"stats_config", result_window_, request_};
  ResultPorts<AeFrameData> ae_data_{"ae_data", result_window_, request_};
  ResultPorts<SharedMetadataSource> final_metadata_{"final_metadata", result_window_, request_};
  ResultPorts<SaliencyConfig> saliency_config_{"saliency_config", result_window_, request_};
  ResultPorts<RoiTrackingConfigList> roi_tracking_config_{"roi_tracking_config", result_window_, request_};
  ResultPorts<MoonDetectionResult> moon_detection_result_{"moon_detection_result", result_window_, request_};
  ResultPorts<OisAngleLimit> ois_angle_limit_{"ois_angle_limit", result_window_, request_};
  TypedInputPort<CamDataDump> cam_data_dump_input_{"cam_data_dump_input", result_window_};
  TypedOutputPort<CamDataDump> cam_data_dump_output_{"cam_data_dump_output", request_};

  // Of the scheduler.
  PowerMode scheduler_power_mode_ = PowerMode::kUndefined;
  // Whether a deadline has results to fall back on: not at first, nor after a standby, a flush or a dropped request.
  std::atomic<bool> has_first_frame_ = false;
  int64_t first_frame_number_ = 0;  // since then

  // Of the decision.
  EffectivePowerMode decision_power_mode_;
  std::unique_ptr<ExposureDecisionContext> decision_context_;
};

}  // namespace rezaz
