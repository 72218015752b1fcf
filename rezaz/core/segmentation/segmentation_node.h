// Marks the people in a camera's pictures, for tone mapping, exposure and the nodes that treat them differently from
// their surroundings. The mask is sent before it is filled.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/controllers/segmentation/segmentation_controller.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/segmentation/segmentation_steps.h"
#include "rezaz/fabric/graph/scheduling_params.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class DeviceContext;

struct SegmentationNodeOptions {
  bool use_face_detection = false;  // faces help to find people
  SegmentationLimits limits;
  bool print_masks = false;
  int32_t window_skip = 1;  // frames that share one mask; the others have none
  CpuAffinity cpu_affinity = CpuAffinity::kBigCore;
};

class SegmentationNode : public Node {
 public:
  struct Controllers {
    std::shared_ptr<SegmentationController> segmentation;
    std::shared_ptr<MotionSensorController> motion_sensor;
    std::shared_ptr<PowerThrottleController> power_throttle;
  };

  static constexpr Size kMaskSize = {32, 32};

  static StatusOr<std::shared_ptr<SegmentationNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                          std::shared_ptr<Allocator> allocator,
                                                          const SegmentationNodeOptions& options,
                                                          const CameraId& camera_id);
  SegmentationNode(std::string_view name, Controllers controllers, std::shared_ptr<Allocator> allocator,
                   const SegmentationNodeOptions& options, const CameraId& camera_id);
  ~SegmentationNode() override;

  // To be assigned before the start.
  Deferrable<Size>& active_array_size() { return active_array_size_; }

  InputProxy request() { return {this, &request_}; }
  InputProxy face_detection_for_segmentation() {
    return {this, &face_detection_for_segmentation_, options_.use_face_detection};
  }
  InputProxy yuv_image() { return {this, &yuv_image_}; }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  OutputProxy segmentation_mask() { return {this, &segmentation_mask_}; }
  OutputProxy segmentation_metadata() { return {this, &segmentation_metadata_}; }

  std::string GetClassName() const override { return "SegmentationNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  Status Segment(NodeRun& run);
  std::optional<int32_t> GetDeviceOrientation() const;

  const SegmentationNodeOptions options_;
  const CameraId camera_id_;
  const Controllers controllers_;

  EffectivePowerMode power_mode_;
  std::shared_ptr<SegmentationContext> context_;           // while started
  std::shared_ptr<DeviceOrientationContext> orientation_;  // while started; null without such a sensor

  Deferrable<Size> active_array_size_{"active_array_size"};

  RequestInputPort request_;
  TypedInputPort<rezaz_api::FaceDetectData> face_detection_for_segmentation_;
  TypedInputPort<Image> yuv_image_;
  InputPort dpm_mode_;
  TypedOutputPort<Image> segmentation_mask_;
  TypedOutputPort<SharedMetadataSource> segmentation_metadata_{"segmentation_metadata", request_};
};

}  // namespace rezaz
