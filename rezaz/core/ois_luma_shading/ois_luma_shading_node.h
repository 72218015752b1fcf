// Sends what optical stabilisation leaves of the lens's falloff in each batch of one camera, for local tone mapping.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/controllers/ois_luma_shading/ois_luma_shading_controller.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"

namespace rezaz {

class DeviceContext;

struct OisLumaShadingNodeSpec {
  CameraId camera_id;
  bool enable_cam_data_dump = false;
  // Becomes the skip of each input window. With 2, one run covers frames 0 and 1, and its result
  // goes out on frame 0.
  int32_t batch_size = 1;
  OisLumaShadingRequirements requirements;  // but for the node's name
};

class OisLumaShadingNode : public Node {
 public:
  // NotFound for a camera without such a controller.
  static StatusOr<std::shared_ptr<OisLumaShadingNode>> Make(const OisLumaShadingNodeSpec& spec,
                                                            const DeviceContext& device_context);
  // Public because Make builds the node through std::make_shared; a test can also hand in its own
  // controller this way. The controller is used only to create the context and is not kept.
  OisLumaShadingNode(const OisLumaShadingNodeSpec& spec, OisLumaShadingController& controller);

  InputProxy factored_lsc_residual() { return {this, &factored_lsc_residual_}; }
  InputProxy ois_sample_packet() { return {this, &ois_sample_packet_}; }
  InputProxy scaled_rgb_image() { return {this, &scaled_rgb_image_}; }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  OutputProxy residual_luma_shading() { return {this, &residual_luma_shading_}; }
  // Of use only with enable_cam_data_dump, which is what puts this port into the node's group.
  OutputProxy cam_data_dump() { return ProxyOf(this, cam_data_dump_); }

  std::string GetClassName() const override;
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  // Returns OK without sending when an input is missing, and passes on the context's error when
  // processing fails.
  Status Process(NodeRun& run);

  const OisLumaShadingNodeSpec spec_;
  const std::shared_ptr<OisLumaShadingContext> context_;

  // Has to stay below spec_ and above the ports: members are initialised in the order of
  // declaration, batch_ reads spec_.batch_size, and the input ports read batch_.
  const WindowParams batch_ = {.skip = spec_.batch_size};
  TypedInputPort<FactoredLscResidual> factored_lsc_residual_{"factored_lsc_residual", batch_};
  TypedInputPort<OisSamplePacket> ois_sample_packet_{"ois_sample_packet", batch_};
  TypedInputPort<Image> scaled_rgb_image_{"scaled_rgb_image", batch_};
  InputPort dpm_mode_{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), batch_};
  // Both outputs are tied to the port of the residual, which must therefore be declared before
  // them.
  TypedOutputPort<ResidualLumaShading> residual_luma_shading_{"residual_luma_shading", factored_lsc_residual_};
  TypedOutputPort<CamDataDump> cam_data_dump_{"cam_data_dump", factored_lsc_residual_};
};

}  // namespace rezaz
