// Has the rectiface controller work out the warp of every frame. That goes in two steps: as soon as the frame is
// exposed, the samples of the phone's movement are asked for; and when they, the faces and the small picture are there,
// the controller runs.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/ois/ois_controller.h"
#include "rezaz/controllers/rectiface/rectiface_controller.h"
#include "rezaz/core/data_types/af_frame_data.h"
#include "rezaz/core/data_types/blending_signal.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/motion_inputs/camera_crops.h"
#include "rezaz/core/motion_inputs/lens_queries.h"
#include "rezaz/core/motion_inputs/routed_camera.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class ActuatorController;
class CalibrationDataController;
class DeviceOrientationContext;
class MotionSensorController;

struct RectifaceNodeSpec {
  CameraId camera_id;
  CameraId logical_camera_id;  // the same for a camera that works alone
  Size active_array_size;
  Rect sensor_mode_crop;  // of the active array
  std::array<uint32_t, 2> binning_factor{1, 1};
  double focal_length_mm = 0;
  float sensor_width_mm = 0;
  uint32_t ois_unit = 0;  // of the samples: 0 pixels, 1 degrees
  GraphConfiguration graph_configuration;

  bool is_secure = false;
  bool is_first_party = false;
  bool is_rectiface_only = false;  // the picture is not held still
  std::optional<Size> blending_mask_size = {};
  int32_t lens_position_scale = 1;
  int32_t num_cameras = 1;  // of a logical camera, that have such a node

  bool has_face_detection_input = false;
  bool has_ois_input = false;
  bool has_af_input = false;
  bool has_segmentation_input = false;
  bool has_saliency_input = false;
  bool has_alignment_map_input = false;
  bool zir_roi_tracking_data_enabled = false;     // the subject that the application has tracked
  bool aizoom_roi_tracking_data_enabled = false;  // the one that the tele camera's zoom follows
  bool aizoom_saliency_config_enabled = false;

  // The lead's node gets the frames of both cameras that take part in a request.
  bool multicam_routing_enabled = false;
  bool has_multicam_blending_signal_input = false;
};

// What the follower's node tells the lead's. Its frames come by themselves.
struct RectifaceMulticamData : RoutedCamera {
  bool is_active = false;  // it streams for the picture, not only to be ready
};

// The token by which the nodes of a logical camera's cameras take turns.
struct RectifaceLeadSignal {};

class RectifaceNode : public Node {
 public:
  using TrackingData = FencedPayload<RoiTrackingOutputs>;

  struct Controllers {
    std::shared_ptr<RectifaceController> rectiface;
    std::shared_ptr<CalibrationDataController> calibration_data;
    std::shared_ptr<MotionSensorController> motion_sensor;
    std::shared_ptr<PowerThrottleController> throttle;
    std::shared_ptr<MulticamController> multicam;
    std::shared_ptr<OisController> ois;            // where the spec has the input
    std::shared_ptr<ActuatorController> actuator;  // where the spec has the input
  };

  // NotFound without one of those controllers. The allocator is for the blending mask and for motion vectors; without
  // either it may be null.
  static StatusOr<std::shared_ptr<RectifaceNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                       const RectifaceNodeSpec& spec,
                                                       std::shared_ptr<Allocator> allocator);
  RectifaceNode(std::string_view name, Controllers controllers, const RectifaceNodeSpec& spec,
                std::shared_ptr<Allocator> allocator);
  ~RectifaceNode() override;

  // Of the small picture and of the one that is warped. To be assigned before the start.
  Deferrable<Size>& frame_size() { return frame_size_; }
  Deferrable<Size>& pre_warp_image_size() { return pre_warp_image_size_; }

  // The query for samples.
  InputProxy query_request() { return {this, &query_request_}; }
  InputProxy dpm_mode_query() { return {this, &dpm_mode_query_}; }
  InputProxy sensor_properties_query() { return {this, &sensor_properties_query_}; }
  InputProxy shutter_notification_query() { return {this, &shutter_notification_query_}; }
  InputProxy last_gyro_sample_timestamp_input() { return {this, &last_gyro_timestamp_input_}; }
  InputProxy rectiface_input_from_lead_to_lead() { return ProxyOf(this, input_from_lead_to_lead_); }
  OutputProxy gyro_query_feedback_output() { return {this, &gyro_query_output_}; }
  OutputProxy ois_sample_packet_output() { return ProxyOf(this, ois_output_); }
  OutputProxy actuator_readout_packet_output() { return ProxyOf(this, actuator_output_); }
  OutputProxy multicam_data_output() { return ProxyOf(this, multicam_data_output_); }

  // The work.
  InputProxy process_request() { return {this, &process_request_}; }
  InputProxy dpm_mode_process() { return {this, &dpm_mode_process_}; }
  InputProxy sensor_properties_process() { return {this, &sensor_properties_process_}; }
  InputProxy shutter_notification_process() { return {this, &shutter_notification_process_}; }
  InputProxy gyro_query_feedback_input() { return {this, &gyro_query_input_}; }
  InputProxy face_detection() { return ProxyOf(this, face_detection_); }
  InputProxy segmentation_mask() { return ProxyOf(this, segmentation_mask_); }
  InputProxy saliency_data() { return ProxyOf(this, saliency_data_); }
  InputProxy alignment_map() { return ProxyOf(this, alignment_map_); }
  InputProxy zir_roi_tracking_data() { return ProxyOf(this, zir_tracking_data_); }
  InputProxy aizoom_roi_tracking_data() { return ProxyOf(this, aizoom_tracking_data_); }
  // These are multi-camera inputs where the node is routed.
  InputProxy yuv_image() { return {this, &yuv_image_}; }
  InputProxy raw_to_yuv_crop_input() { return {this, &raw_to_yuv_crop_}; }
  InputProxy af_data() { return ProxyOf(this, af_data_); }
  InputProxy actuator_readout_packet_input() { return ProxyOf(this, actuator_input_); }
  InputProxy ois_sample_packet_input() { return ProxyOf(this, ois_input_); }
  InputProxy multicam_data_input() { return ProxyOf(this, multicam_data_input_); }
  InputProxy multicam_blending_signal_input() { return ProxyOf(this, blending_signal_); }

  OutputProxy warp_mesh() { return {this, &warp_mesh_}; }
  OutputProxy warp_mesh_metadata() { return {this, &warp_mesh_metadata_}; }
  OutputProxy blending_mask() { return {this, &blending_mask_}; }
  OutputProxy eis_result() { return {this, &eis_result_}; }
  OutputProxy aizoom_saliency_config() { return ProxyOf(this, saliency_config_); }
  OutputProxy last_gyro_sample_timestamp_output() { return {this, &last_gyro_timestamp_output_}; }
  OutputProxy rectiface_output_from_lead_to_lead() { return ProxyOf(this, output_from_lead_to_lead_); }

  std::string GetClassName() const override { return "RectifaceNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  RectifaceMulticamData DescribeThisCamera() const;
  Status Query(NodeRun& run);
  void QueryLens(NodeRun& run, int64_t start_of_exposure, const SensorProperties& sensor);
  Status Process(NodeRun& run);

  RectifaceControllerInput MakeInput(const NodeRun& run, const RequestPayload& request, bool is_lead) const;
  void AddScene(const NodeRun& run, RectifaceControllerInput& input);
  void AddCamera(const NodeRun& run, MulticamRole role, const RectifaceMulticamData& camera,
                 RectifaceControllerInput& input);
  void AddFollower(const NodeRun& run, RectifaceControllerInput& input);
  Rect FitToWarp(const Rect& crop) const;
  void AddMeanLensPosition(const RectifaceControllerInput& input, CameraMetadata& metadata) const;

  const RectifaceNodeSpec spec_;
  const Controllers controllers_;
  const uint32_t camera_number_;
  const bool uses_query_interval_;
  const bool logs_processing_;
  const bool is_debugged_;

  Deferrable<Size> frame_size_{"frame_size"};
  Deferrable<Size> pre_warp_image_size_{"pre_warp_image_size"};

  // From the start to the stop.
  std::unique_ptr<RectifaceContext> context_;
  std::shared_ptr<GyroContext> gyro_context_;
  std::shared_ptr<DeviceOrientationContext> orientation_context_;  // may be null
  std::unique_ptr<OisPowerHandle> ois_context_;

  // Of the query.
  EffectivePowerMode query_power_mode_;
  LensQueries lens_queries_{*this};

  // Of the work.
  EffectivePowerMode power_mode_;
  bool is_gyro_awake_ = false;             // it has given samples
  std::map<uint32_t, CameraCrops> crops_;  // by camera

  RequestInputPort query_request_;
  InputPort dpm_mode_query_{"dpm_mode_query", FrameTypePattern::ForControlType(DpmFrame::control_type_id())};
  TypedInputPort<SensorProperties> sensor_properties_query_{"sensor_properties_query"};
  TypedInputPort<ShutterNotification> shutter_notification_query_{"shutter_notification_query"};
  // Nobody reads the time: it holds the query back until the frame before is done.
  TypedInputPort<Time> last_gyro_timestamp_input_{"last_gyro_sample_timestamp_input", {.offset = -1}};
  TypedInputPort<RectifaceLeadSignal> input_from_lead_to_lead_{"rectiface_input_from_lead_to_lead"};
  TypedOutputPort<GyroQueryResult> gyro_query_output_{"gyro_query_feedback_output", query_request_};
  TypedOutputPort<OisSamplePacket> ois_output_{"ois_sample_packet_output", query_request_};
  TypedOutputPort<ActuatorReadoutPacket> actuator_output_{"actuator_readout_packet_output", query_request_};
  TypedOutputPort<RectifaceMulticamData> multicam_data_output_{"multicam_data_output", query_request_};

  RequestInputPort process_request_;
  InputPort dpm_mode_process_{"dpm_mode_process", FrameTypePattern::ForControlType(DpmFrame::control_type_id())};
  TypedInputPort<SensorProperties> sensor_properties_process_{"sensor_properties_process"};
  TypedInputPort<ShutterNotification> shutter_notification_process_{"shutter_notification_process"};
  TypedInputPort<GyroQueryResult> gyro_query_input_{"gyro_query_feedback_input"};
  TypedInputPort<rezaz_api::FaceDetectData> face_detection_{"face_detection"};
  TypedInputPort<Image> segmentation_mask_{"segmentation_mask"};
  TypedInputPort<SaliencyData> saliency_data_{"saliency_data"};
  TypedInputPort<AlignmentMap> alignment_map_{"alignment_map"};
  TypedInputPort<TrackingData> zir_tracking_data_{"zir_roi_tracking_data"};
  TypedInputPort<TrackingData> aizoom_tracking_data_{"aizoom_roi_tracking_data"};
  InputPort yuv_image_;
  InputPort raw_to_yuv_crop_;
  InputPort af_data_;
  InputPort actuator_input_;
  InputPort ois_input_;
  InputPort multicam_data_input_;
  InputPort blending_signal_;
  TypedOutputPort<WarpMesh> warp_mesh_{"warp_mesh", process_request_};
  TypedOutputPort<SharedMetadataSource> warp_mesh_metadata_{"warp_mesh_metadata", process_request_};
  TypedOutputPort<Image> blending_mask_{"blending_mask", process_request_,
                                        FrameTypePattern::ForImage({{HalPixelFormat::YCBCR_420_888}})};
  TypedOutputPort<EisResult> eis_result_{"eis_result", process_request_};
  TypedOutputPort<SaliencyConfig> saliency_config_{"aizoom_saliency_config", process_request_};
  TypedOutputPort<Time> last_gyro_timestamp_output_{"last_gyro_sample_timestamp_output", process_request_};
  TypedOutputPort<RectifaceLeadSignal> output_from_lead_to_lead_{"rectiface_output_from_lead_to_lead",
                                                                 process_request_};
};

}  // namespace rezaz
