// Has the pictures of the video stream enhanced in place, and sends them on. In the modes that save most power, and
// while the encoder's reports say that it is not worth it, they pass untouched.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "rezaz/controllers/eco/eco_controller.h"
#include "rezaz/controllers/esp/video_esp_controller.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {

class DeviceContext;

struct VideoEspNodeSpec {
  Size stream_size;
  CameraId camera_id;
  CameraId context_camera_id;  // all nodes with the same one share an enhancer: the logical camera, where there is one
};

class VideoEspNode : public Node {
 public:
  // NotFound without one of the two controllers.
  static StatusOr<std::shared_ptr<VideoEspNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                      const VideoEspNodeSpec& spec);
  VideoEspNode(std::string_view name, std::shared_ptr<EcoController> eco, std::shared_ptr<VideoEspController> esp,
               const VideoEspNodeSpec& spec);

  InputProxy request() { return {this, &request_}; }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  InputProxy metadata() { return {this, &metadata_}; }  // the request's results
  InputProxy image_input() { return {this, &image_input_}; }
  OutputProxy image_output() { return {this, &image_output_}; }

  std::string GetClassName() const override { return "VideoEspNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status StartImpl() override;
  Status StopImpl() override;

  bool ShouldEnhance();

  const VideoEspNodeSpec spec_;
  const std::shared_ptr<EcoController> eco_;
  const std::shared_ptr<VideoEspController> esp_;
  const bool asks_encoder_;

  // While started; both may be null.
  std::unique_ptr<EcoContext> eco_context_;
  std::shared_ptr<VideoEspContext> esp_context_;

  EffectivePowerMode power_mode_{spec_.camera_id, /*throttle=*/nullptr};

  RequestInputPort request_{"request", MetadataAccessList()};
  InputPort dpm_mode_{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id())};
  TypedInputPort<SharedMetadataSource> metadata_{"metadata"};
  TypedInputPort<Image> image_input_{"image_input", {}, /*mutable_payload_access=*/true};
  TypedOutputPort<Image> image_output_{"image_output", image_input_};
};

}  // namespace rezaz
