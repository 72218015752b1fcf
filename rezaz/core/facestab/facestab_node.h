// Steadies the face in a front camera's video: has the face-stabilisation controller work out a mesh for each preview
// and each video picture, by which the warp engine then moves it. A frame goes through the node three times:
//
// - Query: as soon as it is exposed, the samples of the phone's movement are asked for.
// - Preview: when they are there, the controller learns of the frame and gives the preview's mesh.
// - Video: a third of a second later it gives the video's.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/motion/motion_sensor_context.h"
#include "rezaz/controllers/facestab/facestab_controller.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/motion_inputs/camera_crops.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class DeviceContext;
class MotionSensorController;

struct FacestabNodeSpec {
  CameraId camera_id;
  Size active_array_size;
  Rect sensor_mode_crop;  // of the active array
  std::array<uint32_t, 2> binning_factor{1, 1};
  double focal_length_mm = 0;
  float sensor_width_mm = 0;
  std::vector<int32_t> video_stream_ids;
  bool has_face_detection_input = false;
};

// Sent when a frame has gone through a group that others wait for.
struct FacestabGroupDone {};

class FacestabNode : public Node {
 public:
  static StatusOr<std::shared_ptr<FacestabNode>> Make(std::string_view name, const FacestabNodeSpec& spec,
                                                      const DeviceContext& device_context);
  FacestabNode(std::string_view name, const FacestabNodeSpec& spec, std::shared_ptr<FacestabController> controller,
               std::shared_ptr<MotionSensorController> motion_sensor_controller);
  ~FacestabNode() override;

  // Of the pictures on the two image inputs; to be assigned before the start.
  Deferrable<Size>& frame_size() { return frame_size_; }

  InputProxy sample_query_request() { return {this, &sample_query_request_}; }
  InputProxy shutter_notification_for_sample_query() { return {this, &shutter_notification_for_sample_query_}; }
  InputProxy sensor_properties_for_sample_query() { return {this, &sensor_properties_for_sample_query_}; }
  InputProxy last_gyro_sample_timestamp_input() { return {this, &last_gyro_sample_timestamp_input_}; }
  OutputProxy gyro_query_result_output() { return {this, &gyro_query_result_output_}; }
  OutputProxy gyro_query_result_lookahead_output() { return ProxyOf(this, gyro_query_result_lookahead_output_); }

  InputProxy preview_request() { return {this, &preview_request_}; }
  InputProxy sensor_properties_for_preview() { return {this, &sensor_properties_for_preview_}; }
  InputProxy shutter_notification_for_preview() { return {this, &shutter_notification_for_preview_}; }
  InputProxy face_detection() { return ProxyOf(this, face_detection_); }
  InputProxy yuv_image_preview_input() { return {this, &yuv_image_preview_input_}; }
  InputProxy raw_to_yuv_crop() { return {this, &raw_to_yuv_crop_}; }
  InputProxy gyro_query_result_input() { return {this, &gyro_query_result_input_}; }
  OutputProxy eis_result() { return {this, &eis_result_}; }
  OutputProxy preview_warp_mesh() { return {this, &preview_warp_mesh_}; }
  OutputProxy request_timestamp_output() { return {this, &request_timestamp_output_}; }
  OutputProxy last_gyro_sample_timestamp_output() { return {this, &last_gyro_sample_timestamp_output_}; }

  InputProxy video_request() { return {this, &video_request_}; }
  InputProxy request_timestamp() { return {this, &request_timestamp_}; }
  InputProxy yuv_image_video_input() { return {this, &yuv_image_video_input_}; }
  InputProxy gyro_query_result_lookahead_input() { return ProxyOf(this, gyro_query_result_lookahead_input_); }
  OutputProxy video_warp_mesh() { return {this, &video_warp_mesh_}; }

  std::string GetClassName() const override { return "FacestabNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  using GyroQueryResult = MotionSensorQueryResult<GyroSamplePacket>;

  Status Query(NodeRun& run);
  Status ProcessPreview(NodeRun& run);
  Status ProcessVideo(NodeRun& run);
  bool WantsVideo(const RequestPayload& request) const;

  const FacestabNodeSpec spec_;
  const std::shared_ptr<FacestabController> controller_;
  const std::shared_ptr<MotionSensorController> motion_sensor_controller_;
  const uint32_t camera_number_;
  const bool logs_progress_;
  std::unique_ptr<FacestabContext> context_;   // while started
  std::shared_ptr<GyroContext> gyro_context_;  // while started
  CameraCrops crops_;                          // of the previews
  bool is_gyro_awake_ = false;                 // it has given samples to a preview

  Deferrable<Size> frame_size_{"frame_size"};

  RequestInputPort sample_query_request_;
  TypedInputPort<ShutterNotification> shutter_notification_for_sample_query_{"shutter_notification_for_sample_query"};
  TypedInputPort<SensorProperties> sensor_properties_for_sample_query_{"sensor_properties_for_sample_query"};
  TypedInputPort<FacestabGroupDone> last_gyro_sample_timestamp_input_{"last_gyro_sample_timestamp_input",
                                                                      {.offset = -1}};
  TypedOutputPort<GyroQueryResult> gyro_query_result_output_{"gyro_query_result_output", sample_query_request_};
  TypedOutputPort<GyroQueryResult> gyro_query_result_lookahead_output_{"gyro_query_result_lookahead_output",
                                                                       sample_query_request_};

  RequestInputPort preview_request_;
  TypedInputPort<SensorProperties> sensor_properties_for_preview_{"sensor_properties_for_preview"};
  TypedInputPort<ShutterNotification> shutter_notification_for_preview_{"shutter_notification_for_preview"};
  TypedInputPort<rezaz_api::FaceDetectData> face_detection_{"face_detection"};
  TypedInputPort<Image> yuv_image_preview_input_{"yuv_image_preview_input"};
  TypedInputPort<NormalizedCrop> raw_to_yuv_crop_{"raw_to_yuv_crop"};
  TypedInputPort<GyroQueryResult> gyro_query_result_input_{"gyro_query_result_input"};
  TypedOutputPort<EisResult> eis_result_{"eis_result", preview_request_};
  TypedOutputPort<WarpMesh> preview_warp_mesh_{"preview_warp_mesh", preview_request_};
  TypedOutputPort<FacestabGroupDone> request_timestamp_output_{"request_timestamp_output", preview_request_};
  TypedOutputPort<FacestabGroupDone> last_gyro_sample_timestamp_output_{"last_gyro_sample_timestamp_output",
                                                                        preview_request_};

  RequestInputPort video_request_;
  TypedInputPort<FacestabGroupDone> request_timestamp_{"request_timestamp"};
  TypedInputPort<Image> yuv_image_video_input_{"yuv_image_video_input"};
  TypedInputPort<GyroQueryResult> gyro_query_result_lookahead_input_{"gyro_query_result_lookahead_input"};
  TypedOutputPort<WarpMesh> video_warp_mesh_{"video_warp_mesh", video_request_};
};

}  // namespace rezaz
