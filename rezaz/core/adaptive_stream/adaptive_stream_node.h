// Has the adaptive-stream controller decide for every frame of one camera whether a second camera should stream beside
// it, and publishes that. For a logical camera between whose cameras no frames are routed; else
// MulticamAdaptiveStreamNode.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "rezaz/controllers/adaptive_stream/adaptive_stream_controller.h"
#include "rezaz/core/adaptive_stream/adaptive_stream_ports.h"
#include "rezaz/core/adaptive_stream/adaptive_stream_result.h"
#include "rezaz/core/adaptive_stream/second_camera_voter.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"

namespace rezaz {

// The node keeps a const copy, so the choice of sources holds for its whole life. GetEnabled and
// Read both go by those sources and have to be given the same ones, or Read would look at a port
// that was not asked for.
struct AdaptiveStreamNodeSpec {
  CameraId camera_id;
  Size active_array_size;
  AdaptiveStreamSources sources;
  // Without it AdaptiveStreamResult stores an empty log, and the results then carry no log tag at
  // all.
  bool attach_log = false;  // to the results
};

class AdaptiveStreamNode : public Node {
 public:
  // NotFound without one of the controllers. The allocator is for motion vectors.
  static StatusOr<std::shared_ptr<AdaptiveStreamNode>> Make(std::string_view name, const AdaptiveStreamNodeSpec& spec,
                                                            const DeviceContext& device_context,
                                                            std::shared_ptr<Allocator> allocator);
  AdaptiveStreamNode(std::string_view name, const AdaptiveStreamNodeSpec& spec,
                     std::shared_ptr<AdaptiveStreamController> controller,
                     std::shared_ptr<PowerThrottleController> throttle, SecondCameraVoter voter,
                     std::shared_ptr<Allocator> allocator);

  // These four ports are asked for whatever the sources are. The five after them go through
  // ProxyOf, because they take part only where the spec's sources say so.
  InputProxy request() { return {this, &ports_.request}; }
  InputProxy dpm_mode() { return {this, &ports_.dpm_mode}; }
  InputProxy ae_data() { return {this, &ports_.ae_data}; }
  InputProxy sensor_properties() { return {this, &ports_.sensor_properties}; }
  InputProxy yuv_image() { return ProxyOf(this, ports_.yuv_image); }
  InputProxy align_map() { return ProxyOf(this, ports_.align_map); }
  InputProxy face_detection() { return ProxyOf(this, ports_.face_detection); }
  InputProxy segmentation_mask() { return ProxyOf(this, ports_.segmentation_mask); }
  InputProxy aux_camera_signal() { return ProxyOf(this, ports_.aux_camera_signal); }
  OutputProxy adaptive_stream_result() { return {this, &result_}; }
  OutputProxy fusion_deblur_log_data() { return {this, &log_}; }

  std::string GetClassName() const override { return "AdaptiveStreamNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status StartImpl() override;
  Status StopImpl() override;

  Status Process(NodeRun& run);
  void Publish(AdaptiveStreamOutput output, NodeRun& run);

  const AdaptiveStreamNodeSpec spec_;
  const std::shared_ptr<AdaptiveStreamController> controller_;
  SecondCameraVoter voter_;
  EffectivePowerMode power_mode_;
  std::unique_ptr<AdaptiveStreamContext> context_;  // while started
  // Sent again when the controller fails: after decision 2, a frame on which it returns an error
  // is answered with 2 once more. The default result that a request can ask for does not come from
  // here.
  AdaptiveStreamOutput last_output_;                // of the controller

  // Has to stay above the two outputs, which are built from ports_.request. Members are
  // initialised in the order of their declaration, so below them it would not exist yet when they
  // take it.
  AdaptiveStreamPorts ports_;
  TypedOutputPort<AdaptiveStreamResult> result_{"adaptive_stream_result", ports_.request};
  TypedOutputPort<FusionDeblurLog> log_{"fusion_deblur_log_data", ports_.request};
};

}  // namespace rezaz
