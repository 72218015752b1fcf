// Has the pictures of one stream filtered in place, by what is in the scene and what the stream's encoder reports, and
// sends them on. Without the encoder service they pass untouched.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/controllers/eaf/eaf_controller.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/core/data_types/af_frame_data.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/motion_inputs/camera_crops.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class DeviceContext;

struct EafNodeSpec {
  CameraId camera_id;
  int32_t stream_id = -1;
  Size stream_size;
  bool is_video_stream = false;
  Size active_array_size;
  Rect sensor_mode_crop;  // of the active array
  std::array<uint32_t, 2> binning_factor{1, 1};
  std::optional<NormalizedCrop> output_crop;  // what the warp leaves of the picture
  bool has_af_input = false;
  bool has_align_map_input = false;
  bool has_segmentation_input = false;
  bool has_warp_mesh_input = false;
  bool has_face_detection_input = false;
};

class EafNode : public Node {
 public:
  struct Controllers {
    std::shared_ptr<EafController> eaf;
    std::shared_ptr<EcoController> eco;
    std::shared_ptr<MotionSensorController> motion_sensor;
  };

  static StatusOr<std::shared_ptr<EafNode>> Make(std::string_view name, const EafNodeSpec& spec,
                                                 const DeviceContext& device_context,
                                                 std::shared_ptr<Allocator> allocator);
  EafNode(std::string_view name, const EafNodeSpec& spec, Controllers controllers,
          std::shared_ptr<Allocator> allocator);

  // Of the pictures that the alignment maps are about; may stay unassigned.
  Deferrable<Size>& align_map_image_size() { return align_map_image_size_; }

  InputProxy request() { return {this, &request_}; }
  InputProxy shutter_notification() { return {this, &shutter_notification_}; }
  InputProxy yuv_image() { return {this, &yuv_image_}; }
  InputProxy raw_to_yuv_crop() { return {this, &raw_to_yuv_crop_}; }
  InputProxy af_data() { return {this, &af_data_, spec_.has_af_input}; }
  InputProxy focus_type() { return {this, &focus_type_, spec_.has_af_input}; }
  InputProxy warp_mesh() { return {this, &warp_mesh_, spec_.has_warp_mesh_input}; }
  InputProxy face_detection() { return {this, &face_detection_, spec_.has_face_detection_input}; }
  InputProxy align_map() { return {this, &align_map_, spec_.has_align_map_input}; }
  InputProxy segmentation_mask() { return {this, &segmentation_mask_, spec_.has_segmentation_input}; }
  InputProxy image_input() { return {this, &image_input_}; }
  OutputProxy image_output() { return {this, &image_output_}; }

  std::string GetClassName() const override { return "EafNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  // Frames since the start.
  struct Statistics {
    uint64_t total = 0;
    uint64_t images_sent = 0;
    uint64_t eco_active = 0;
    // Those that lacked an input.
    uint64_t request_drops = 0;
    uint64_t align_map_drops = 0;
    uint64_t warp_mesh_drops = 0;
    uint64_t scaled_yuv_drops = 0;
    uint64_t segmentation_drops = 0;
  };

  Status Process(NodeRun& run);
  Status Filter(const NodeRun& run, const RequestPayload& request, const Image& image);
  void AddFocus(const NodeRun& run, EafContextInput& input) const;
  std::optional<int32_t> GetDeviceOrientation() const;
  CameraCrops MakeCrops() const { return {spec_.active_array_size, spec_.sensor_mode_crop}; }

  const EafNodeSpec spec_;
  const Controllers controllers_;
  const bool is_bypassed_;
  Deferrable<Size> align_map_image_size_{"align_map_image_size"};

  // While started. The first two are null when the filter is bypassed, and the second without the encoder service.
  std::unique_ptr<EafContext> eaf_context_;
  std::unique_ptr<EcoContext> eco_context_;
  std::shared_ptr<DeviceOrientationContext> orientation_;  // null without such a sensor

  CameraCrops crops_;
  Statistics statistics_;

  RequestInputPort request_;
  TypedInputPort<ShutterNotification> shutter_notification_{"shutter_notification"};
  TypedInputPort<Image> yuv_image_{"yuv_image"};
  TypedInputPort<NormalizedCrop> raw_to_yuv_crop_{"raw_to_yuv_crop"};
  TypedInputPort<AfFrameData> af_data_{"af_data"};
  TypedInputPort<FocusType> focus_type_{"focus_type"};
  TypedInputPort<WarpMesh> warp_mesh_{"warp_mesh"};
  TypedInputPort<rezaz_api::FaceDetectData> face_detection_{"face_detection"};
  TypedInputPort<AlignmentMap> align_map_{"align_map"};
  TypedInputPort<Image> segmentation_mask_;
  TypedInputPort<Image> image_input_{"image_0", {}, /*mutable_payload_access=*/true};
  TypedOutputPort<Image> image_output_{"image_0", request_};
};

}  // namespace rezaz
