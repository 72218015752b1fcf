// Composes the focus part of each result, once the frame is exposed: what the algorithm said for that request, where
// it sent the lens for it, the lens's measured positions and the debug data.
#pragma once

#include <memory>
#include <string_view>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/core/af_meta/af_state_history.h"
#include "rezaz/core/data_types/af_frame_data.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class ActuatorController;
class DeviceContext;

class AutoFocusMetadataNode : public Node {
 public:
  struct Spec {
    int32_t batch_size = 1;
    int32_t sensor_pipeline_delay = 1;  // frames
    bool enable_lens_performance_analyzer = false;
    bool enable_pd_debug_blob = false;
    bool enable_hw_pdaf = false;
    bool enable_sw_pdaf = false;

    // No graph of this program sets this.
    bool video_metadata_mode_enabled = false;  // the request chooses among the video's tags for that blob
  };

  static StatusOr<std::shared_ptr<AutoFocusMetadataNode>> Make(std::string_view name,
                                                               const DeviceContext& device_context, const Spec& spec,
                                                               const CameraId& camera_id);
  AutoFocusMetadataNode(std::string_view name, std::shared_ptr<ActuatorController> actuator, const Spec& spec,
                        const CameraId& camera_id);

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy shutter_notification() { return ProxyOf(this, shutter_notification_); }
  InputProxy af_algorithm_early_metadata() { return ProxyOf(this, algorithm_); }
  InputProxy lens_movement_early_metadata() { return ProxyOf(this, lens_movement_); }
  InputProxy af_metering_early_metadata() { return ProxyOf(this, metering_); }
  InputProxy synced_generic_af_actuator_dac_samples() { return ProxyOf(this, dac_samples_); }
  InputProxy sw_pdaf() { return ProxyOf(this, sw_pdaf_); }
  InputProxy hw_pdaf() { return ProxyOf(this, hw_pdaf_); }
  InputProxy debug_metadata() { return ProxyOf(this, debug_metadata_); }
  InputProxy debug_ui() { return ProxyOf(this, debug_ui_); }
  OutputProxy response_metadata() { return ProxyOf(this, response_metadata_); }

  std::string GetClassName() const override { return "AutoFocusMetadataNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status StartImpl() override;
  void AddRequestedData(const NodeRun& run, const CameraMetadata* settings, const AfFrameData& algorithm,
                        CameraMetadata& response) const;
  AfFrameData Compose(const NodeRun& run, const AfFrameData& algorithm,
                      const std::shared_ptr<CameraMetadata>& response);
  void AddPdDebugBlob(const NodeRun& run, const CameraMetadata& settings, CameraMetadata& response) const;
  void AddDacSamples(const ActuatorReadoutPacket& packet, CameraMetadata& response) const;
  void ReconcileState(const NodeRun& run, const AfFrameData& algorithm, CameraMetadata& response);

  const std::shared_ptr<ActuatorController> actuator_;
  const Spec spec_;
  const uint32_t camera_number_;

  RequestInputPort request_;
  InputPort dpm_mode_;
  TypedInputPort<ShutterNotification> shutter_notification_;  // only waited for
  TypedInputPort<AfFrameData> algorithm_;
  TypedInputPort<AfFrameData> lens_movement_;
  TypedInputPort<AfFrameData> metering_;
  TypedInputPort<ActuatorReadoutPacket> dac_samples_;
  TypedInputPort<PdafStatsPayload> sw_pdaf_;
  TypedInputPort<PdafStatsPayload> hw_pdaf_;
  TypedInputPort<AfDebugMetadata> debug_metadata_;
  TypedInputPort<AfDebugMetadata> debug_ui_;
  TypedOutputPort<AfFrameData> response_metadata_{"response_metadata", request_};

  EffectivePowerMode power_mode_;
  AfStateHistory history_;
};

}  // namespace rezaz
