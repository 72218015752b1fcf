// Has the pictures of one stream processed in place, by the operation mode that a debug property chooses. In mode 0,
// the default, and while the phone is too warm, they pass untouched.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/controllers/nibbe_processing/nibbe_processing_controller.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class DeviceContext;

class NibbeProcessingNode : public Node {
 public:
  struct Controllers {
    std::shared_ptr<NibbeProcessingController> nibbe;
    std::shared_ptr<PowerThrottleController> power_throttle;
  };

  // NotFound without one of those controllers.
  static StatusOr<std::shared_ptr<NibbeProcessingNode>> Make(std::string_view name, Size stream_size,
                                                             const DeviceContext& device_context,
                                                             const CameraId& camera_id);
  NibbeProcessingNode(std::string_view name, Size stream_size, Controllers controllers, const CameraId& camera_id);

  InputProxy request() { return {this, &request_}; }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  InputProxy conditional_dpm_mode() { return {this, &conditional_dpm_mode_}; }  // by which the work is throttled
  InputProxy input_image() { return {this, &input_image_}; }
  OutputProxy output_image() { return {this, &output_image_}; }

  std::string GetClassName() const override { return "NibbeProcessingNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status StartImpl() override;
  Status StopImpl() override;

  Status Process(NodeRun& run);

  const Size stream_size_;
  const Controllers controllers_;
  const CameraId camera_id_;
  const int32_t operation_mode_;

  std::unique_ptr<NibbeProcessingContext> context_;  // while started
  EffectivePowerMode power_mode_;

  RequestInputPort request_;
  InputPort dpm_mode_{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id())};
  InputPort conditional_dpm_mode_{"conditional_dpm_mode",
                                  FrameTypePattern::ForControlType(DpmFrame::control_type_id())};
  TypedInputPort<Image> input_image_{"input_image", {}, /*mutable_payload_access=*/true};
  TypedOutputPort<Image> output_image_{"output_image", input_image_};
};

}  // namespace rezaz
