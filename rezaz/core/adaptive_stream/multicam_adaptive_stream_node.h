// Has the multi-camera adaptive-stream controller decide for every request of a logical camera whether a second camera
// should stream beside the lead, and tells each camera's subgraph. The routing node gives it the frames of both
// cameras; it is made when their subgraphs are built.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/controllers/adaptive_stream/multicam_adaptive_stream_controller.h"
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"
#include "rezaz/core/adaptive_stream/adaptive_stream_ports.h"
#include "rezaz/core/adaptive_stream/adaptive_stream_result.h"
#include "rezaz/core/adaptive_stream/second_camera_voter.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/fabric/ports/port_proxy.h"

namespace rezaz {

// One physical camera that takes part.
struct MulticamAdaptiveStreamCameraConfig {
  CameraId camera_id;
  Size image_size;  // that of the active array, in whose pixels the crop of its picture is expressed
  AdaptiveStreamSources sources;
  bool attach_fusion_deblur_logs = false;          // to the results
  std::shared_ptr<TimeDomain> output_time_domain;  // of the camera's requests
};

class MulticamAdaptiveStreamNode : public Node {
 public:
  // NotFound without one of the controllers. Of several configurations for a camera the first counts. The allocator is
  // for motion vectors.
  static StatusOr<std::shared_ptr<MulticamAdaptiveStreamNode>> Make(
      std::string_view name, const std::vector<MulticamAdaptiveStreamCameraConfig>& cameras,
      const DeviceContext& device_context, std::shared_ptr<Allocator> allocator);
  MulticamAdaptiveStreamNode(std::string_view name, const std::vector<MulticamAdaptiveStreamCameraConfig>& cameras,
                             std::shared_ptr<MulticamAdaptiveStreamController> controller,
                             const std::shared_ptr<PowerThrottleController>& throttle, SecondCameraVoter voter,
                             std::shared_ptr<Allocator> allocator);

  // Every input comes twice, with the frames of the camera in that role, numbered as the logical camera's requests.
  // Fatal for one that no camera feeds. "dpm_mode", "ae_data", ...
  InputProxy GetInput(std::string_view name, MulticamRole role);

  // Fatal for a camera that takes no part.
  OutputProxy adaptive_stream_result(uint32_t camera) { return {this, &cameras_.at(camera).result}; }
  OutputProxy fusion_deblur_log_data(uint32_t camera) { return {this, &cameras_.at(camera).log}; }

  std::string GetClassName() const override { return "MulticamAdaptiveStreamNode"; }
  bool IsSourceNode() const override { return true; }  // the cameras' outputs are in other time domains
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  struct Camera {
    Camera(const MulticamAdaptiveStreamCameraConfig& camera_config, std::shared_ptr<PowerThrottleController> throttle)
        : config(camera_config),
          power_mode(config.camera_id, std::move(throttle)),
          time_domain(config.output_time_domain) {}

    const MulticamAdaptiveStreamCameraConfig config;
    EffectivePowerMode power_mode;
    TimeDomainHolder time_domain;
    TypedOutputPort<AdaptiveStreamResult> result{"adaptive_stream_result", time_domain};
    TypedOutputPort<FusionDeblurLog> log{"fusion_deblur_log_data", time_domain};
  };

  Status StartImpl() override;
  Status StopImpl() override;

  // By role. Null for a camera that takes no part, and no answer for a camera that gets drops.
  using Cameras = std::array<Camera*, 2>;
  using Answers = std::array<std::optional<AdaptiveStreamOutput>, 2>;

  Camera* FindCamera(uint32_t number);
  Answers Decide(const NodeRun& run, const Cameras& cameras);
  AdaptiveStreamOutput AskController(const NodeRun& run, const Cameras& cameras, const RequestPayload& request);

  const std::shared_ptr<MulticamAdaptiveStreamController> controller_;
  SecondCameraVoter voter_;
  AdaptiveStreamOutput last_output_;  // of the controller

  std::map<uint32_t, Camera> cameras_;     // by number; fixed
  std::deque<AdaptiveStreamPorts> ports_;  // by role
};

}  // namespace rezaz
