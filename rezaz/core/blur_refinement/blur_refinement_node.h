// Takes the blur of the camera's motion out of a stabilised video's pictures, in place, and sends them on.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/controllers/blur_refinement/blur_refinement_controller.h"
#include "rezaz/core/data_types/eis_result.h"
#include "rezaz/core/motion_inputs/camera_crops.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class DeviceContext;

struct BlurRefinementNodeSpec {
  CameraId camera_id;
  Size input_image_size;
  Size active_array_size;
  Rect sensor_mode_crop;       // of the active array
  float post_crop_margin = 0;  // that stabilisation leaves on every side, as a fraction
  float max_frame_rate_fps = 30;
  bool has_foreground_mask = false;
  bool use_10bit_pipeline = false;
};

class BlurRefinementNode : public Node {
 public:
  static StatusOr<std::shared_ptr<BlurRefinementNode>> Make(std::string_view name, const BlurRefinementNodeSpec& spec,
                                                            const DeviceContext& device_context);
  BlurRefinementNode(std::string_view name, const BlurRefinementNodeSpec& spec,
                     std::shared_ptr<BlurRefinementController> controller,
                     std::shared_ptr<PowerThrottleController> throttle);

  InputProxy request() { return {this, &request_}; }
  InputProxy eis_result() { return {this, &eis_result_}; }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  InputProxy foreground_mask() { return {this, &foreground_mask_, spec_.has_foreground_mask}; }
  InputProxy image_input() { return {this, &image_input_}; }
  OutputProxy image_output() { return {this, &image_output_}; }

  std::string GetClassName() const override { return "BlurRefinementNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  Status Process(NodeRun& run);
  Status Refine(const NodeRun& run, const RequestPayload& request, const Image& image);

  const BlurRefinementNodeSpec spec_;
  const std::shared_ptr<BlurRefinementController> controller_;
  std::unique_ptr<BlurRefinementContext> context_;  // while started
  EffectivePowerMode power_mode_;
  CameraCrops crops_;

  RequestInputPort request_;
  TypedInputPort<EisResult> eis_result_{"eis_result"};
  InputPort dpm_mode_{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id())};
  TypedInputPort<Image> foreground_mask_;
  TypedInputPort<Image> image_input_{"image_0", {}, /*mutable_payload_access=*/true};
  TypedOutputPort<Image> image_output_{"image_0", request_};
};

}  // namespace rezaz
