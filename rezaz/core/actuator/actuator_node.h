// Moves the lens of one camera where focus wants it, keeps its actuator informed of timing, temperature and power, and
// reports what the lens did.
#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/core/data_types/actuator_statistics.h"
#include "rezaz/core/data_types/af_frame_data.h"
#include "rezaz/core/data_types/focus_payloads.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/data_types/three_a_requests.h"
#include "rezaz/core/motion_inputs/sampling_window.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {

class ActuatorController;
class ActuatorPowerHandle;
class CalibrationDataController;
class DeviceContext;

// The defaults describe a single-frame batch with no optional reports, which is what a test gets
// from Make({}).
struct ActuatorNodeSpec {
  // Becomes the skip of the input windows below. It also decides whether a move may go in steps:
  // with 1 the lens moves at once even if bracket positions came, with 4 they are used.
  int32_t batch_size = 1;
  int32_t sensor_pipeline_delay = 1;          // batches; at least 1
  bool enable_lens_movement_records = false;  // for the performance analyzer
  bool use_realtime_priority = false;

  // Without either there is no `metadata`.
  bool report_lens_temperature = false;
  bool report_ltc_offset = false;
};

// The ports fall into groups, each served by its own process method. That is why an AfRequest
// enters by four ports: the lens move, the power update, the sample report and the statistics each
// take their own copy of the input and can wait for different companions.
class ActuatorNode : public Node {
 public:
  static StatusOr<std::shared_ptr<ActuatorNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                      const ActuatorNodeSpec& spec, const CameraId& camera_id);
  // Takes the controllers ready made, where Make starts from a device context and can fail with a
  // status. Tests use this one to put in a fake lens.
  ActuatorNode(std::string_view name, std::shared_ptr<ActuatorController> actuator,
               std::shared_ptr<CalibrationDataController> calibration, const ActuatorNodeSpec& spec,
               const CameraId& camera_id);
  ~ActuatorNode() override;

  InputProxy actuator_request() { return ProxyOf(this, request_); }
  InputProxy actuator_bracket_input() { return ProxyOf(this, bracket_); }
  InputProxy actuator_lens_position_input() { return ProxyOf(this, lens_position_); }
  InputProxy actuator_previous_shutter_notification() { return ProxyOf(this, previous_shutter_); }
  InputProxy af_algorithm_metadata_af_data() { return ProxyOf(this, af_data_); }
  InputProxy request_for_power_updating() { return ProxyOf(this, power_request_); }
  InputProxy shutter_notification_for_vsync_updating() { return ProxyOf(this, vsync_shutter_); }
  InputProxy sample_report_request() { return ProxyOf(this, report_request_); }
  InputProxy sample_report_shutter_notification() { return ProxyOf(this, report_shutter_); }
  InputProxy sample_report_sensor_properties() { return ProxyOf(this, report_sensor_); }
  InputProxy actuator_statistics_request() { return ProxyOf(this, statistics_request_); }
  InputProxy actuator_statistics_prev_shutter_notification() { return ProxyOf(this, statistics_shutter_); }
  InputProxy actuator_statistics_sensor_properties() { return ProxyOf(this, statistics_sensor_); }
  InputProxy actuator_statistics_roi_stats_set() { return ProxyOf(this, statistics_contrast_); }

  OutputProxy actuator_dac_samples() { return ProxyOf(this, dac_samples_); }
  OutputProxy actuator_statistics() { return ProxyOf(this, statistics_); }
  OutputProxy actuator_target_position() { return ProxyOf(this, target_position_); }
  OutputProxy metadata() { return ProxyOf(this, metadata_); }

  std::string GetClassName() const override { return "ActuatorNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;

 private:
  // Ties some ports to the method that serves them. `process` is a pointer to member, so one
  // dispatch can call any method of the form Status(NodeRun&). `numbering` owns nothing, so its
  // port must outlive the entry.
  struct Group {
    std::string_view name;
    const InputPort* numbering;
    Status (ActuatorNode::*process)(NodeRun&);
  };

  void AddGroup(std::string_view name, Status (ActuatorNode::*process)(NodeRun&), const std::vector<InputPort*>& inputs,
                const std::vector<OutputPort*>& outputs, Priority priority);
  Status StartImpl() override;
  // A stop can itself move the lens to standby: a kWide lens last in normal power at zoom ratio 1
  // gets that call, but not at 0.6, nor if it is on standby already.
  Status StopImpl() override;

  // Steps through a batch if bracket positions came, else sets the focus once. The autofocus mode
  // is passed on only after a move succeeded.
  Status MoveLens(NodeRun& run);
  // Failing here does not end the run: the lens is then sent straight to the same target.
  Status MoveInSteps(const NodeRun& run, const AfRequest& request, float target);
  Status UpdatePower(NodeRun& run);
  Status UpdateVsync(NodeRun& run);
  // Asks the actuator for one frame's span of samples. On standby, or without a request, it
  // neither asks nor sends.
  Status ReportSamples(NodeRun& run);
  // Sends statistics even on standby or without a request, since focus waits for them; `metadata`
  // does need the request.
  Status ReportStatistics(NodeRun& run);
  std::vector<ActuatorSample> ReadRecentSamples(const NodeRun& run) const;
  std::optional<float> UpdateTemperature(const NodeRun& run) const;
  SharedMetadataSource MakeMetadata(const ActuatorStatistics& statistics) const;

  const ActuatorNodeSpec spec_;
  const CameraId camera_id_;
  // Members are initialized in the order they are declared, so this must stay below camera_id_, as
  // first_of_batch_ must stay below spec_ and above the ports that use it.
  const uint32_t camera_number_ = camera_id_.GetVorivuCameraHalIdDeprecated();
  const std::shared_ptr<ActuatorController> actuator_;
  const std::shared_ptr<CalibrationDataController> calibration_;
  const WindowParams first_of_batch_ = {.skip = spec_.batch_size};
  std::vector<Group> groups_;

  TypedInputPort<AfRequest> request_{"actuator_request", first_of_batch_};
  TypedInputPort<LensBracketPositions> bracket_{"actuator_bracket_input", first_of_batch_};
  TypedInputPort<ActuatorPosition> lens_position_{"actuator_lens_position_input", first_of_batch_};
  // Waited for: a request's lens position is that of its own frame, and would spoil the pictures before it.
  TypedInputPort<ShutterNotification> previous_shutter_{"actuator_previous_shutter_notification",
                                                        {.skip = spec_.batch_size, .offset = -1}};
  TypedInputPort<AfFrameData> af_data_{"af_algorithm_metadata_af_data", first_of_batch_};
  TypedInputPort<AfRequest> power_request_{"request_for_power_updating", first_of_batch_};
  TypedInputPort<ShutterNotification> vsync_shutter_{"shutter_notification_for_vsync_updating", first_of_batch_};
  TypedInputPort<AfRequest> report_request_{"sample_report_request", first_of_batch_};
  TypedInputPort<ShutterNotification> report_shutter_{"sample_report_shutter_notification", first_of_batch_};
  TypedInputPort<SensorProperties> report_sensor_{"sample_report_sensor_properties", first_of_batch_};
  TypedInputPort<AfRequest> statistics_request_{"actuator_statistics_request", first_of_batch_};
  // Unlike the ports above, these three get no name or window here and depend on the constructor
  // for both.
  TypedInputPort<ShutterNotification> statistics_shutter_;
  TypedInputPort<SensorProperties> statistics_sensor_;
  TypedInputPort<CdafRoiStatsSet> statistics_contrast_;  // only waited for

  // An output is built on an input port, so the outputs must stay below the inputs. This one
  // follows the shutter, the other three the statistics request.
  TypedOutputPort<ActuatorReadoutPacket> dac_samples_{"actuator_dac_samples", report_shutter_};
  TypedOutputPort<ActuatorStatistics> statistics_{"actuator_statistics", statistics_request_};
  TypedOutputPort<ActuatorTargetPosition> target_position_{"actuator_target_position", statistics_request_};
  TypedOutputPort<SharedMetadataSource> metadata_{"metadata", statistics_request_};

  std::unique_ptr<ActuatorPowerHandle> power_;  // from the start to the stop

  // Each belongs to one group.
  int64_t vsync_offset_ = 0;
  // Remembered for the stop, which has no request to read. While it is kUndefined a stop makes no
  // power call.
  PowerMode last_power_mode_ = PowerMode::kUndefined;
  std::optional<float> zoom_ratio_;
  // Remembers how far samples were asked for, so that neighbouring frames do not report one twice:
  // after a span that ends at 1900 the next begins at 1901. A standby clears that memory.
  SamplingWindow sampling_window_;
};

}  // namespace rezaz
