// Has the contrast of a frame measured in its pyramid, as autofocus asks for it: of the first frame of each batch, one
// batch after the other.
#pragma once

#include <memory>
#include <string_view>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/controllers/software_focus_value/software_focus_value_controller.h"
#include "rezaz/core/data_types/af_frame_data.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class DeviceContext;

// Make insists on a positive batch_size; the constructor takes the values as they are.
struct SoftwareFocusValueNodeSpec {
  bool gaussian_pyramid_unavailable = false;  // then there is nothing to measure
  // How far the pyramid and the shutter lag behind the request. It is multiplied by batch_size to
  // get frames: 2 batches of 4 are 8 frames.
  int32_t pipeline_delay = 0;                 // batches
  int32_t batch_size = 1;
};

// A graph should join swfv_ready to last_frame_swfv_ready, since that loop keeps a run from
// starting before the one a batch earlier has finished.
class SoftwareFocusValueNode : public Node {
 public:
  // NotFound without the controller.
  static StatusOr<std::shared_ptr<SoftwareFocusValueNode>> Make(std::string_view name,
                                                                const DeviceContext& device_context,
                                                                const SoftwareFocusValueNodeSpec& spec,
                                                                const CameraId& camera_id);
  SoftwareFocusValueNode(std::string_view name, std::shared_ptr<SoftwareFocusValueController> controller,
                         const SoftwareFocusValueNodeSpec& spec, const CameraId& camera_id);

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy swfv_config() { return ProxyOf(this, swfv_config_); }
  InputProxy gaussian_pyramid_set() { return ProxyOf(this, gaussian_pyramid_set_); }
  InputProxy current_actuator_position() { return ProxyOf(this, current_actuator_position_); }
  InputProxy last_frame_swfv_ready() { return ProxyOf(this, last_frame_swfv_ready_); }
  InputProxy software_focus_value_shutter() { return ProxyOf(this, shutter_); }
  OutputProxy swfv_data() { return ProxyOf(this, swfv_data_); }
  OutputProxy swfv_ready() { return ProxyOf(this, swfv_ready_); }  // for last_frame_swfv_ready()

  std::string GetClassName() const override { return "SoftwareFocusValueNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  // Carries no data: the drop itself is the signal that a run is over.
  struct Ready {};  // only its drops are sent

  Status StartImpl() override;
  Status StopImpl() override;
  // Returns OK also when there is nothing to measure; an error comes only from the context.
  Status Measure(NodeRun& run);

  const std::shared_ptr<SoftwareFocusValueController> controller_;
  const CameraId camera_id_;
  // Both windows are declared ahead of the ports because the ports are built from them, and
  // members are initialized in the order of declaration.
  const WindowParams first_of_batch_;
  // Steps like first_of_batch_, but looks back by the pipeline delay. Pyramid and shutter share it
  // so that both describe the same exposure.
  const WindowParams measured_frame_;

  // Its access list is empty, as Measure takes just the id from the request.
  RequestInputPort request_;
  // Untyped, so the power mode is read from the whole frame and not from a payload.
  InputPort dpm_mode_;
  TypedInputPort<SwfvConfig> swfv_config_{"swfv_config", first_of_batch_};
  TypedInputPort<GaussianPyramidSet> gaussian_pyramid_set_{"gaussian_pyramid_set", measured_frame_};
  TypedInputPort<ActuatorTargetPosition> current_actuator_position_{"current_actuator_position", first_of_batch_};
  // Looks one batch back, at what swfv_ready_ gave for it.
  TypedInputPort<Ready> last_frame_swfv_ready_;
  TypedInputPort<ShutterNotification> shutter_{"software_focus_value_shutter", measured_frame_};
  TypedOutputPort<SwfvData> swfv_data_{"swfv_data", request_};
  TypedOutputPort<Ready> swfv_ready_{"swfv_ready", request_};

  std::unique_ptr<SoftwareFocusValueContext> context_;  // from the start to the stop
  // Whether the context has had its warming call since the last start; cleared at the stop.
  bool primed_ = false;
};

}  // namespace rezaz
