// Deblurs the frames of a video that the camera's motion has blurred, by the last sharp frame. One group finds how that
// one must be warped to lie over the picture. An image processor warps it, and the other group deblurs the picture in
// place. Both happen for a small part of the frames only.
//
// It belongs into the video path of a camera's graph. None has it yet, since no device has an MLDeblurController.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/controllers/blur_refinement/ml_deblur_controller.h"
#include "rezaz/core/blur_refinement/rolling_window_throttler.h"
#include "rezaz/core/data_types/eis_result.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class DeviceContext;

struct MlDeblurNodeSpec {
  CameraId camera_id;
  Size input_image_size;
  float max_frame_rate_fps = 30;
  bool use_10bit_pipeline = false;
};

struct MlDeblurResult {
  bool deblurred = false;
};

class MlDeblurNode : public Node {
 public:
  // The allocator is for copies of sharp frames.
  static StatusOr<std::shared_ptr<MlDeblurNode>> Make(std::string_view name, const MlDeblurNodeSpec& spec,
                                                      const DeviceContext& device_context,
                                                      std::shared_ptr<Allocator> allocator);
  MlDeblurNode(std::string_view name, const MlDeblurNodeSpec& spec, std::shared_ptr<MLDeblurController> controller,
               std::shared_ptr<PowerThrottleController> throttle, std::shared_ptr<Allocator> allocator);

  // Frame alignment.
  InputProxy request() { return {this, &request_}; }
  InputProxy eis_result() { return {this, &eis_result_}; }
  InputProxy next_eis_result_input() { return {this, &next_eis_result_}; }  // the same output
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  InputProxy full_image_align() { return {this, &full_image_align_}; }
  InputProxy scaled_image_align() { return {this, &scaled_image_align_}; }
  OutputProxy warp_mesh() { return {this, &warp_mesh_}; }
  OutputProxy prev_sharp_scaled_yuv() { return {this, &prev_sharp_yuv_}; }  // to be warped by that mesh

  // Deblurring.
  InputProxy deblur_request() { return {this, &deblur_request_}; }
  InputProxy full_image_deblur() { return {this, &full_image_deblur_}; }
  InputProxy scaled_image_deblur() { return {this, &scaled_image_deblur_}; }
  InputProxy warped_full_image_deblur() { return {this, &warped_full_image_}; }
  InputProxy warped_scaled_image_deblur() { return {this, &warped_scaled_image_}; }
  OutputProxy deblurred_image() { return {this, &deblurred_image_}; }
  OutputProxy ml_deblur_result() { return {this, &ml_deblur_result_}; }

  std::string GetClassName() const override { return "MlDeblurNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  struct SharpFrame {
    uint32_t request_id;
    std::shared_ptr<Image> full;  // a copy: the original is changed in place further on
    std::shared_ptr<Image> scaled;
  };

  // Both say whether the frame was aligned.
  StatusOr<bool> Align(NodeRun& run);
  StatusOr<bool> AlignToSharpFrame(NodeRun& run, const RequestPayload& request, const Image& scaled);

  bool IsSharp(const NodeRun& run, const InputPort& eis_result, int64_t frame_number) const;
  Status KeepSharpFrame(const RequestPayload& request, const Image& full, std::shared_ptr<Image> scaled);
  void CountAlignment(int64_t frame_number, bool aligned);
  Status Deblur(NodeRun& run);

  const MlDeblurNodeSpec spec_;
  const std::shared_ptr<MLDeblurController> controller_;
  const int32_t max_sharp_frame_age_;  // requests
  const int32_t sharp_frame_period_;   // 0: stabilisation says which frames are sharp
  const bool drops_mesh_;
  const bool is_bypassed_;

  // While started.
  std::unique_ptr<MLDeblurContext> frame_alignment_context_;  // null: the mesh leaves the picture as it is
  std::unique_ptr<MLDeblurContext> deblur_context_;           // null: pictures pass as they are

  // Of frame alignment.
  EffectivePowerMode power_mode_;
  std::optional<SharpFrame> sharp_frame_;
  RollingWindowThrottler throttler_;
  uint64_t stats_ = 0;  // bit n: of the last 64 frames, the one with the number n modulo 64 was aligned

  RequestInputPort request_;
  TypedInputPort<EisResult> eis_result_{"eis_result"};
  TypedInputPort<EisResult> next_eis_result_;
  InputPort dpm_mode_{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id())};
  TypedInputPort<Image> full_image_align_{"full_image_align"};
  TypedInputPort<Image> scaled_image_align_{"scaled_image_align"};
  TypedOutputPort<WarpMesh> warp_mesh_{"warp_mesh", request_};
  TypedOutputPort<Image> prev_sharp_yuv_{"prev_sharp_scaled_yuv", request_};

  RequestInputPort deblur_request_;
  TypedInputPort<Image> full_image_deblur_{"full_image_deblur", {}, /*mutable_payload_access=*/true};
  TypedInputPort<Image> scaled_image_deblur_{"scaled_image_deblur"};
  TypedInputPort<Image> warped_full_image_{"warped_full_image_deblur"};
  TypedInputPort<Image> warped_scaled_image_{"warped_scaled_image_deblur"};
  TypedOutputPort<Image> deblurred_image_{"deblurred_image", deblur_request_};
  TypedOutputPort<MlDeblurResult> ml_deblur_result_{"ml_deblur_result", deblur_request_};
};

}  // namespace rezaz
