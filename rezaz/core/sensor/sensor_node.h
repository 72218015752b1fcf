// Drives one camera's image sensor: turns each request and its exposure into sensor settings, sends what the sensor
// will do for that frame, and starts and stops the sensor as the power mode says.
//
//   ASSIGN_OR_RETURN(auto sensor, SensorNode::Make("sensor", device_context, requirements, config));
//   graph.AddNode(sensor);
//   PortProxy::ConnectOrDie(sensor->config(), auto_exposure->exposure_config());
//   SensorNode::GetView(sensor)->sensor_properties.AddInput(camera_interface->sensor_properties());
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/focus_payloads.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/data_types/sensor_payloads.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/core/sensor/sensor_frame_describer.h"
#include "rezaz/core/sensor/sensor_node_config.h"
#include "rezaz/core/sensor/sensor_node_view.h"
#include "rezaz/core/sensor/sensor_settings_builder.h"
#include "rezaz/core/sensor/xtc_lens_position.h"
#include "rezaz/drivers/sensors/sensor_open_requirements.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {

class DeviceContext;
class MultiSensorContext;
class MultiSensorController;
class NodeRun;

// A run sends first and then waits until the front end, which needs what was sent, lets the sensor start or stop.
class SensorNode : public Node {
 public:
  // Opens the sensor and sets its mode. Fatal when `config` contradicts that mode.
  static StatusOr<std::shared_ptr<SensorNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                    const SensorOpenRequirements& requirements,
                                                    const SensorNodeConfig& config);
  struct OpenedSensor;  // what Make has gathered
  SensorNode(std::string_view name, OpenedSensor sensor, const SensorOpenRequirements& requirements,
             const SensorNodeConfig& config);
  ~SensorNode() override;

  // Keeps the node alive.
  static std::shared_ptr<SensorNodeView> GetView(const std::shared_ptr<SensorNode>& sensor_node);

  InputProxy request() { return {this, &request_}; }
  InputProxy config() { return {this, &exposure_config_}; }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  InputProxy frontend_nodes_ready_to_process() { return {this, &frontend_nodes_ready_to_process_}; }

  // These are disabled where the configuration or the sensor has no use for them.
  InputProxy white_balance_gains() { return Proxy(white_balance_gains_); }
  InputProxy remosaic_white_balance_gains() { return Proxy(remosaic_white_balance_gains_); }
  InputProxy sparse_pd_config() { return Proxy(sparse_pd_config_); }
  InputProxy zavav_pd_config() { return Proxy(zavav_pd_config_); }
  InputProxy dodud_pd_config() { return Proxy(dodud_pd_config_); }
  InputProxy vavuzad_pd_config() { return Proxy(vavuzad_pd_config_); }
  InputProxy fe_sensor_sync_info() { return Proxy(fe_sensor_sync_info_); }
  InputProxy lens_settlement_time() { return Proxy(lens_settlement_time_); }
  InputProxy GetActuatorPositionInput();  // fatal without an autofocus node

  // For front ends that hand the sensor its settings themselves, which this chip's does not, so no graph connects them.
  // With setting_effective_frame_override_enabled: the front end feeds the first two, the output below the third.
  InputProxy setting_effective_frame_override() { return Proxy(setting_effective_frame_override_); }
  InputProxy previous_setting_effective_frame_override() { return Proxy(previous_setting_effective_frame_override_); }
  InputProxy previous_shutter_notification_updated() { return Proxy(previous_shutter_notification_updated_); }
  OutputProxy shutter_notification_updated() { return Proxy(shutter_notification_updated_); }

  // The view has these too, for consumers in other subgraphs.
  OutputProxy shutter_notification() { return {this, &shutter_notification_}; }
  OutputProxy properties() { return {this, &properties_}; }
  OutputProxy raw_otf_set() { return {this, &raw_otf_set_}; }
  OutputProxy sensor_start_fence() { return Proxy(sensor_start_fence_); }
  OutputProxy sensor_stop_fence() { return Proxy(sensor_stop_fence_); }
  OutputProxy dump_data() { return Proxy(dump_data_); }
  OutputProxy metadata() { return Proxy(metadata_); }

  std::string GetClassName() const override { return "SensorNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;

 private:
  struct PendingSensorResult {
    int64_t frame_number = 0;
    std::shared_ptr<SensorProperties> properties;
    absl::InlinedVector<std::shared_ptr<ShutterNotification>, 1> shutter_notifications;  // one for each frame
  };

  // What a stop forgets.
  struct StreamState {
    uint32_t request_id = 0;
    std::optional<MulticamState> multicam_state;  // of the latest request that had one
    std::optional<int64_t> last_long_frame;
    std::deque<PendingSensorResult> pending_sensor_results;  // ascending
  };

  void DeclareGroups(const OpenedSensor& sensor);
  void ConfigureView(const OpenedSensor& sensor);
  Status StartImpl() override;
  Status StopImpl() override;
  Status AcquireContext();
  void ReleaseContext();

  void StandBy(NodeRun& run, const DpmFrame& dpm);
  Status ServeRequest(NodeRun& run, const DpmFrame& dpm);
  void NoteMulticamState(const CameraMetadata* request);
  bool IsFlushed(int64_t frame_number);
  SensorSideInputs GatherSideInputs(const NodeRun& run, const CameraMetadata* request, const DpmFrame& dpm) const;
  Status ApplySettings(const NodeRun& run, const ExposureConfig& exposure, const SensorSideInputs& side,
                       const DpmFrame& dpm);
  // The latest that is not after that frame; null: none.
  const PendingSensorResult* FindResult(int64_t frame_number) const;
  void ForgetResultsBefore(int64_t frame_number);
  Status PublishFrameOutputs(NodeRun& run, const PendingSensorResult* result);
  void RequestStreamOn(NodeRun& run, const DpmFrame& dpm);
  void UpdateShutterNotifications(NodeRun& run);

  InputProxy Proxy(InputPort& port) { return ProxyOf(this, port); }
  OutputProxy Proxy(OutputPort& port) { return ProxyOf(this, port); }

  const SensorNodeConfig config_;
  const SensorOpenRequirements requirements_;
  const std::shared_ptr<MultiSensorController> sensor_controller_;
  const std::shared_ptr<CalibrationDataController> calibration_data_controller_;
  const rezaz_api::SensorModeInfo sensor_mode_;
  const rezaz_api::SensorStaticProperties static_properties_;
  const bool enable_sensor_setting_log_;

  RequestInputPort request_;
  TypedInputPort<ExposureConfig> exposure_config_;
  TypedInputPort<WhiteBalanceConfig> white_balance_gains_;
  TypedInputPort<WhiteBalanceConfig> remosaic_white_balance_gains_;
  InputPort dpm_mode_;
  TypedInputPort<ReadySignal> frontend_nodes_ready_to_process_;
  TypedInputPort<rezaz_api::SparsePdafSettings> sparse_pd_config_;
  TypedInputPort<ZavavPdafExposureSelect> zavav_pd_config_;
  TypedInputPort<DodudPdafSelect> dodud_pd_config_;
  TypedInputPort<VavuzadPdafSelect> vavuzad_pd_config_;
  TypedInputPort<SettingEffectiveFrameOverride> previous_setting_effective_frame_override_;
  TypedInputPort<FeSensorSyncInfo> fe_sensor_sync_info_;
  TypedInputPort<ReadySignal> previous_shutter_notification_updated_;
  TypedInputPort<ActuatorPosition> actuator_position_;
  TypedInputPort<LensSettlingDuration> lens_settlement_time_;
  TypedInputPort<SettingEffectiveFrameOverride> setting_effective_frame_override_;

  TypedOutputPort<ShutterNotification> shutter_notification_;
  TypedOutputPort<SensorProperties> properties_;
  TypedOutputPort<SensorStreamFence> sensor_start_fence_;
  TypedOutputPort<SensorStreamFence> sensor_stop_fence_;
  TypedOutputPort<RawImageSet> raw_otf_set_;
  TypedOutputPort<NodeDumpData> dump_data_;
  TypedOutputPort<SharedMetadataSource> metadata_;
  TypedOutputPort<ReadySignal> shutter_notification_updated_;
  SensorNodeView view_;

  // Of the runs, and of start and stop, which no run overlaps.
  EffectivePowerMode power_mode_;
  SensorSettingsBuilder settings_builder_;
  SensorFrameDescriber describer_;
  std::optional<XtcLensPosition> xtc_lens_position_;  // for a sensor that wants it
  StreamState stream_;

  // Shared with Flush. The context is changed under its mutex, and so runs read it without.
  std::atomic<int64_t> flush_mark_frame_number_ = -1;
  std::atomic<bool> recent_long_frame_ = false;
  Mutex context_mutex_;
  std::unique_ptr<MultiSensorContext> sensor_context_;  // may be null while the node is stopped
};

}  // namespace rezaz
