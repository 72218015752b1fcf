// Has one camera's pictures of a stream blended with those of the other cameras of a logical camera, in place. It also
// decides which frames of a camera that does not lead are blended, and keeps the old lead camera streaming for some
// frames after a change of lens.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/controllers/blending/blending_controller.h"
#include "rezaz/core/data_types/blending_signal.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class DeviceContext;
class ImageProcessingCoordinator;
class MulticamController;

struct BlendingNodeSpec {
  Size stream_size;
  bool dual_stream_blending = false;  // the old lead camera is asked to go on streaming
  bool uses_next_request = false;

  // No graph of this program sets this.
  bool has_metadata_input = false;
};

class BlendingNode : public Node {
 public:
  struct Controllers {
    std::shared_ptr<BlendingController> blending;
    std::shared_ptr<PowerThrottleController> power_throttle;
    std::shared_ptr<MulticamController> multicam;
    std::shared_ptr<ImageProcessingCoordinator> image_processing;  // for the context alone
  };

  // NotFound without one of those controllers.
  static StatusOr<std::shared_ptr<BlendingNode>> Make(std::string_view name, const BlendingNodeSpec& spec,
                                                      const DeviceContext& device_context, const CameraId& camera_id,
                                                      std::shared_ptr<Allocator> allocator);
  BlendingNode(std::string_view name, const BlendingNodeSpec& spec, Controllers controllers, const CameraId& camera_id,
               std::shared_ptr<Allocator> allocator);

  // The decision.
  InputProxy signal_request() { return {this, &signal_request_}; }
  OutputProxy blending_signal_output() { return {this, &blending_signal_output_}; }

  // The work.
  InputProxy process_request() { return {this, &process_request_}; }
  InputProxy process_next_request() { return ProxyOf(this, process_next_request_); }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  InputProxy conditional_dpm_mode() { return {this, &conditional_dpm_mode_}; }  // by which blending is throttled
  InputProxy blending_metadata() { return ProxyOf(this, blending_metadata_); }
  InputProxy blending_mask() { return {this, &blending_mask_}; }
  InputProxy blending_signal() { return {this, &blending_signal_}; }
  InputProxy yuv_image() { return {this, &yuv_image_}; }
  OutputProxy yuv_image_output() { return {this, &yuv_image_output_}; }

  std::string GetClassName() const override { return "BlendingNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status StartImpl() override;
  Status StopImpl() override;

  Status Decide(NodeRun& run);
  StatusOr<bool> ShouldBlend(const RequestPayload& request);
  Status Blend(NodeRun& run);
  bool ChangesLensNext(const NodeRun& run, uint32_t request_id) const;
  Status DumpInputs(const NodeRun& run) const;

  const BlendingNodeSpec spec_;
  const Controllers controllers_;
  const CameraId camera_id_;
  const int32_t num_blending_frames_;
  const bool blends_all_followers_;
  const bool dumps_inputs_;

  std::unique_ptr<BlendingContext> context_;           // while started
  EffectivePowerMode power_mode_;                      // of the work
  std::atomic<int32_t> remaining_blending_frames_{0};  // the decision counts it down, the work clears it in standby

  RequestInputPort signal_request_;
  TypedOutputPort<BlendingSignal> blending_signal_output_{"blending_signal", signal_request_};

  RequestInputPort process_next_request_;
  RequestInputPort process_request_;
  InputPort dpm_mode_{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id())};
  InputPort conditional_dpm_mode_{"conditional_dpm_mode",
                                  FrameTypePattern::ForControlType(DpmFrame::control_type_id())};
  TypedInputPort<BlendingMetadata> blending_metadata_{"blending_metadata"};
  TypedInputPort<Image> blending_mask_;
  TypedInputPort<BlendingSignal> blending_signal_{"blending_signal"};
  TypedInputPort<Image> yuv_image_{"yuv_image", {}, /*mutable_payload_access=*/true};
  TypedOutputPort<Image> yuv_image_output_{"yuv_image", yuv_image_};
};

}  // namespace rezaz
