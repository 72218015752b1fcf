// Blurs the background of videos and their previews. Each camera of a logical camera has such a node, and that of the
// lead blurs its pictures. The main camera's asks the ultra-wide one to stream too, and works with the frames of both.
//
// As soon as a frame is exposed, the lens's samples of that time are asked for; when they and the picture are there, it
// is blurred.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/controllers/bokeh/video_bokeh_controller.h"
#include "rezaz/controllers/ois/ois_controller.h"
#include "rezaz/core/data_types/af_frame_data.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/motion_inputs/camera_crops.h"
#include "rezaz/core/motion_inputs/routed_camera.h"
#include "rezaz/core/motion_inputs/sampling_window.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class DeviceContext;
class MulticamController;

struct VideoBokehNodeSpec {
  CameraId camera_id;
  BokehCamera camera;
  Rect sensor_mode_crop;  // of the active array
  Size output_size;       // of the video
  int32_t video_stream_id = 0;
  bool is_bypassed = false;  // the pictures go on as they came
  bool has_dual_pd_input = false;
  bool has_af_input = false;
  bool has_ois_input = false;
  bool has_face_detection_input = false;
};

class VideoBokehNode : public Node {
 public:
  static constexpr std::string_view kQueryGroup = "video_bokeh_query_group";
  static constexpr std::string_view kProcessGroup = "video_bokeh_process_group";

  struct Controllers {
    std::shared_ptr<VideoBokehController> bokeh;
    std::shared_ptr<MulticamController> multicam;
    std::shared_ptr<PowerThrottleController> throttle;
    std::shared_ptr<ActuatorController> actuator;  // where the spec has the input
    std::shared_ptr<OisController> ois;            // where the spec has the input
  };

  // NotFound without one of those controllers, and for the main camera without an ultra-wide one.
  static StatusOr<std::shared_ptr<VideoBokehNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                        const VideoBokehNodeSpec& spec,
                                                        std::shared_ptr<Allocator> allocator);
  // The main camera's node needs to know the ultra-wide one.
  VideoBokehNode(std::string_view name, Controllers controllers, const VideoBokehNodeSpec& spec,
                 std::optional<CameraId> ultrawide, std::shared_ptr<Allocator> allocator);

  // The query for samples.
  InputProxy query_request() { return {this, &query_request_}; }
  InputProxy query_sensor_properties() { return {this, &query_sensor_properties_}; }
  InputProxy query_shutter_notification() { return {this, &query_shutter_notification_}; }
  OutputProxy query_actuator_readout_packet() { return ProxyOf(this, query_actuator_readout_packet_); }
  OutputProxy query_ois_sample_packet() { return ProxyOf(this, query_ois_sample_packet_); }
  OutputProxy multicam_data_output() { return {this, &multicam_data_output_}; }

  // The work.
  InputProxy request() { return {this, &request_}; }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  InputProxy sensor_properties() { return {this, &sensor_properties_}; }
  InputProxy shutter_notification() { return {this, &shutter_notification_}; }
  InputProxy pd_raw_buf() { return ProxyOf(this, pd_raw_buf_); }
  InputProxy face_detection() { return ProxyOf(this, face_detection_); }
  InputProxy ois_sample_packet() { return ProxyOf(this, ois_sample_packet_); }
  // Of both cameras.
  InputProxy multicam_yuv_image() { return {this, &multicam_yuv_image_}; }
  InputProxy multicam_af_data() { return {this, &multicam_af_data_}; }
  InputProxy multicam_actuator_readout_packet() { return {this, &multicam_actuator_readout_packet_}; }
  InputProxy multicam_data_input() { return {this, &multicam_data_input_}; }
  OutputProxy yuv_image() { return {this, &yuv_image_}; }

  std::string GetClassName() const override { return "VideoBokehNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status StartImpl() override;
  Status StopImpl() override;

  RoutedCamera DescribeThisCamera() const;
  Status Query(NodeRun& run);
  Status Blur(NodeRun& run);
  Status VoteForUltraWide(bool wanted, int64_t frame_number);
  Status UpdateUltraWide(int64_t frame_number);
  BokehView MakeView(const NodeRun& run, MulticamRole role, const RoutedCamera& camera, const Image& image);
  void AddExposure(const NodeRun& run, BokehContextInput& input) const;

  const VideoBokehNodeSpec spec_;
  const Controllers controllers_;
  const std::optional<CameraId> ultrawide_;  // for the main camera's node

  // From the start to the stop.
  std::unique_ptr<BokehContext> context_;
  std::unique_ptr<OisPowerHandle> ois_context_;

  SamplingWindow ois_window_;  // of the query
  // Of the work.
  EffectivePowerMode power_mode_;
  bool uw_active_ = true;                  // the ultra-wide camera is wanted
  std::map<uint32_t, CameraCrops> crops_;  // by camera

  RequestInputPort query_request_;
  TypedInputPort<SensorProperties> query_sensor_properties_{"query_sensor_properties"};
  TypedInputPort<ShutterNotification> query_shutter_notification_{"query_shutter_notification"};
  TypedOutputPort<ActuatorReadoutPacket> query_actuator_readout_packet_{"query_actuator_readout_packet",
                                                                        query_request_};
  TypedOutputPort<OisSamplePacket> query_ois_sample_packet_{"query_ois_sample_packet", query_request_};
  TypedOutputPort<RoutedCamera> multicam_data_output_{"multicam_data_output", query_request_};

  RequestInputPort request_;
  InputPort dpm_mode_{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id())};
  TypedInputPort<SensorProperties> sensor_properties_{"sensor_properties"};
  TypedInputPort<ShutterNotification> shutter_notification_{"shutter_notification"};
  TypedInputPort<Image> pd_raw_buf_{"pd_raw_buf"};
  TypedInputPort<rezaz_api::FaceDetectData> face_detection_{"face_detection"};
  TypedInputPort<OisSamplePacket> ois_sample_packet_{"ois_sample_packet"};
  InputPort multicam_yuv_image_;
  InputPort multicam_af_data_;
  InputPort multicam_actuator_readout_packet_ =
      MakeMulticamInputPort<ActuatorReadoutPacket>("multicam_actuator_readout_packet");
  InputPort multicam_data_input_ = MakeMulticamInputPort<RoutedCamera>("multicam_data_input");
  TypedOutputPort<Image> yuv_image_;
};

}  // namespace rezaz
