// Stabilises a camera's video and its preview: has the stabilisation controller work out a mesh for each, by which the
// warp engine then moves the picture. A frame goes through the node three times:
//
// - Query: as soon as it is exposed, the samples of the phone's and the lens's movement are asked for.
// - Preview: when they are there, the controller makes the preview's mesh.
// - Video: over half a second later, when it is known how the movement went on, it makes the video's.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/eis/eis_controller.h"
#include "rezaz/controllers/ois/ois_controller.h"
#include "rezaz/core/data_types/af_frame_data.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/motion_inputs/camera_crops.h"
#include "rezaz/core/motion_inputs/lens_queries.h"
#include "rezaz/core/motion_inputs/routed_camera.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class CalibrationDataController;
class MotionSensorController;

struct EisNodeSpec {
  CameraId camera_id;
  CameraId logical_camera_id;  // the same for a camera that works alone
  Size active_array_size;
  Rect sensor_mode_crop;  // of the active array
  std::array<uint32_t, 2> binning_factor{1, 1};
  double focal_length_mm = 0;
  float sensor_width_mm = 0;
  uint32_t ois_unit = 0;  // of the samples: 0 pixels, 1 degrees
  int32_t lens_position_scale = 1;
  int32_t num_cameras = 1;  // of a logical camera, that have such a node

  uint32_t eis_mode = 0;  // of the session
  float crop_margin = 0;  // that is cut off on each side after the warp
  rezaz_api::Range<float> frame_rate{30, 30};
  // Without a video stream there are only preview meshes.
  std::optional<int32_t> video_stream_id;
  std::optional<Size> video_size;

  bool result_metadata_enabled = false;
  bool af_result_metadata_enabled = false;
  bool data_dump_enabled = false;

  bool has_ois_input = false;
  bool has_af_input = false;
  bool has_align_map_input = false;
  bool has_align_stats_input = false;
  bool has_segmentation_input = false;
  bool enable_foreground_mask = false;  // needs the segmentation

  bool multicam_sync_enabled = false;     // without routing, the controller brings the cameras together
  bool multicam_routing_enabled = false;  // the lead's node gets the frames of both cameras of a request

  // No graph of this program sets this.
  bool has_hdr_weight_map_input = false;
};

// Says that the preview of a frame is done, so that the samples of the next can be asked for.
struct EisPreviewDone {};

class EisNode : public Node {
 public:
  struct Controllers {
    std::shared_ptr<EisController> eis;
    std::shared_ptr<CalibrationDataController> calibration_data;
    std::shared_ptr<MotionSensorController> motion_sensor;
    std::shared_ptr<PowerThrottleController> throttle;
    std::shared_ptr<MulticamController> multicam;
    std::shared_ptr<OisController> ois;            // where the spec has the input
    std::shared_ptr<ActuatorController> actuator;  // null: the lens's position stays unknown
  };

  // NotFound without one of the first five controllers, or the OIS's where it is needed. The allocators are for motion
  // vectors and for foreground masks.
  static StatusOr<std::shared_ptr<EisNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                 const EisNodeSpec& spec, std::shared_ptr<Allocator> allocator,
                                                 std::shared_ptr<Allocator> foreground_mask_allocator);
  EisNode(std::string_view name, Controllers controllers, const EisNodeSpec& spec, std::shared_ptr<Allocator> allocator,
          std::shared_ptr<Allocator> foreground_mask_allocator);
  ~EisNode() override;

  // Of the small picture. To be assigned before the start.
  Deferrable<Size>& frame_size() { return frame_size_; }

  // Query.
  InputProxy sample_query_request() { return {this, &sample_query_request_}; }
  InputProxy dpm_mode_for_sample_query() { return {this, &dpm_mode_for_sample_query_}; }
  InputProxy sensor_properties_for_sample_query() { return {this, &sensor_properties_for_sample_query_}; }
  InputProxy shutter_notification_for_sample_query() { return {this, &shutter_notification_for_sample_query_}; }
  InputProxy last_sample_timestamp_ns_input() { return {this, &last_sample_timestamp_input_}; }
  InputProxy input_from_lead_to_lead() { return ProxyOf(this, input_from_lead_to_lead_); }
  OutputProxy gyro_query_result_output() { return {this, &gyro_output_}; }
  OutputProxy gyro_query_result_lookahead_output() { return {this, &gyro_lookahead_output_}; }
  OutputProxy accel_query_result_output() { return ProxyOf(this, accel_output_); }
  OutputProxy ois_sample_packet_output() { return ProxyOf(this, ois_output_); }
  OutputProxy actuator_readout_packet_output() { return ProxyOf(this, actuator_output_); }
  OutputProxy multicam_data_output() { return ProxyOf(this, multicam_data_output_); }

  // Preview.
  InputProxy preview_request() { return {this, &preview_request_}; }
  InputProxy dpm_mode_for_preview() { return {this, &dpm_mode_for_preview_}; }
  InputProxy sensor_properties_for_preview() { return {this, &sensor_properties_for_preview_}; }
  InputProxy shutter_notification_for_preview() { return {this, &shutter_notification_for_preview_}; }
  InputProxy gyro_query_result_input() { return {this, &gyro_input_}; }
  InputProxy accel_query_result_input() { return ProxyOf(this, accel_input_); }
  InputProxy elp_summary() { return ProxyOf(this, elp_summary_); }
  InputProxy align_map() { return ProxyOf(this, align_map_); }
  InputProxy segmentation_mask() { return ProxyOf(this, segmentation_mask_); }
  InputProxy hdr_weight_map() { return ProxyOf(this, hdr_weight_map_); }
  // These are multi-camera inputs where the node is routed.
  InputProxy scaled_yuv_image() { return {this, &scaled_yuv_image_}; }
  InputProxy raw_to_yuv_crop() { return {this, &raw_to_yuv_crop_}; }
  InputProxy af_data() { return ProxyOf(this, af_data_); }
  InputProxy actuator_readout_packet_input() { return ProxyOf(this, actuator_input_); }
  InputProxy ois_sample_packet_input() { return ProxyOf(this, ois_input_); }
  InputProxy multicam_data_input() { return ProxyOf(this, multicam_data_input_); }
  OutputProxy preview_warp_mesh() { return {this, &preview_warp_mesh_}; }
  OutputProxy eis_result() { return {this, &eis_result_output_}; }
  OutputProxy foreground_mask_semifinished_output() { return ProxyOf(this, semifinished_mask_output_); }
  OutputProxy preview_dump_data() { return ProxyOf(this, preview_dump_data_); }
  OutputProxy last_sample_timestamp_ns_output() { return {this, &last_sample_timestamp_output_}; }
  OutputProxy output_from_lead_to_lead() { return ProxyOf(this, output_from_lead_to_lead_); }

  // Video.
  InputProxy video_request() { return {this, &video_request_}; }
  InputProxy gyro_query_result_lookahead_input() { return {this, &gyro_lookahead_input_}; }
  InputProxy eis_result_input() { return {this, &eis_result_input_}; }
  InputProxy align_stats() { return ProxyOf(this, align_stats_); }
  InputProxy foreground_mask_semifinished_input() { return ProxyOf(this, semifinished_mask_input_); }
  OutputProxy video_warp_mesh() { return {this, &video_warp_mesh_}; }
  OutputProxy video_gmv() { return ProxyOf(this, video_gmv_); }  // the statistics, once the mesh is there
  OutputProxy foreground_mask_final_output() { return ProxyOf(this, final_mask_output_); }
  OutputProxy video_dump_data() { return ProxyOf(this, video_dump_data_); }

  std::string GetClassName() const override { return "EisNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  RoutedCamera DescribeThisCamera(const RequestPayload& request) const;

  Status Query(NodeRun& run);
  void QueryLens(NodeRun& run, int64_t start_of_exposure, const SensorProperties& sensor);
  void QueryPhone(NodeRun& run, int64_t start_of_exposure, const SensorProperties& sensor);

  Status ProcessPreview(NodeRun& run);
  void AddPicture(const NodeRun& run, MulticamRole role, const RoutedCamera& camera, EisControllerInput& input);
  Status AddFocus(const NodeRun& run, MulticamRole role, const RoutedCamera& camera, EisControllerInput& input) const;
  void AddFollower(const NodeRun& run, EisControllerInput& input);
  void AddScene(const NodeRun& run, EisControllerInput& input);
  Status AddElpSummary(const NodeRun& run, EisControllerInput& input) const;
  Status RunPreview(NodeRun& run, const EisControllerInput& input);
  std::shared_ptr<EisResult> MakeResult(const NodeRun& run, const EisControllerInput& input) const;
  std::shared_ptr<Image> AllocateForegroundMask(const EisControllerInput& input) const;
  void KeepResult(int64_t frame_number, std::shared_ptr<EisResult> result);

  Status ProcessVideo(NodeRun& run);
  std::shared_ptr<EisResult> TakeResult(int64_t frame_number);

  const EisNodeSpec spec_;
  const Controllers controllers_;
  const std::shared_ptr<Allocator> foreground_mask_allocator_;
  const uint32_t camera_number_;
  const bool has_accelerometer_;
  const Duration lookahead_;  // zero without a video
  const Size mesh_size_;
  const std::optional<AllocationSpec> foreground_mask_spec_;  // none: there is no mask
  Deferrable<Size> frame_size_{"frame_size"};

  // From the start to the stop.
  std::unique_ptr<EisContext> context_;
  std::shared_ptr<GyroContext> gyro_context_;
  std::shared_ptr<AccelerometerContext> accelerometer_context_;
  std::unique_ptr<OisPowerHandle> ois_context_;

  // Of the query.
  EffectivePowerMode query_power_mode_;
  LensQueries lens_queries_{*this};

  // Of the preview.
  EffectivePowerMode preview_power_mode_;
  bool is_gyro_awake_ = false;             // it has given samples
  bool is_accelerometer_awake_ = false;    // it has given samples
  std::map<uint32_t, CameraCrops> crops_;  // by camera

  // By frame, from its preview until its video, which also comes for frames that were dropped meanwhile.
  Mutex mutex_;
  std::map<int64_t, std::shared_ptr<EisResult>> eis_results_ ABSL_GUARDED_BY(mutex_);

  RequestInputPort sample_query_request_;
  InputPort dpm_mode_for_sample_query_{"dpm_mode_for_sample_query",
                                       FrameTypePattern::ForControlType(DpmFrame::control_type_id())};
  TypedInputPort<SensorProperties> sensor_properties_for_sample_query_{"sensor_properties_for_sample_query"};
  TypedInputPort<ShutterNotification> shutter_notification_for_sample_query_{"shutter_notification_for_sample_query"};
  // Carries no time, whatever its name says: it holds the query back until the preview before is done.
  TypedInputPort<EisPreviewDone> last_sample_timestamp_input_{"last_sample_timestamp_ns_input", {.offset = -1}};
  TypedInputPort<EisPreviewDone> input_from_lead_to_lead_{"input_from_lead_to_lead"};
  TypedOutputPort<GyroQueryResult> gyro_output_{"gyro_query_result_output", sample_query_request_};
  TypedOutputPort<GyroQueryResult> gyro_lookahead_output_{"gyro_query_result_lookahead_output", sample_query_request_};
  TypedOutputPort<AccelQueryResult> accel_output_{"accel_query_result_output", sample_query_request_};
  TypedOutputPort<OisSamplePacket> ois_output_{"ois_sample_packet_output", sample_query_request_};
  TypedOutputPort<ActuatorReadoutPacket> actuator_output_{"actuator_readout_packet_output", sample_query_request_};
  TypedOutputPort<RoutedCamera> multicam_data_output_{"multicam_data_output", sample_query_request_};

  RequestInputPort preview_request_;
  InputPort dpm_mode_for_preview_{"dpm_mode_for_preview",
                                  FrameTypePattern::ForControlType(DpmFrame::control_type_id())};
  TypedInputPort<SensorProperties> sensor_properties_for_preview_{"sensor_properties_for_preview"};
  TypedInputPort<ShutterNotification> shutter_notification_for_preview_{"shutter_notification_for_preview"};
  TypedInputPort<GyroQueryResult> gyro_input_{"gyro_query_result_input"};
  TypedInputPort<AccelQueryResult> accel_input_{"accel_query_result_input"};
  TypedInputPort<ElpSummary> elp_summary_{"elp_summary"};
  TypedInputPort<AlignmentMap> align_map_{"align_map"};
  TypedInputPort<Image> segmentation_mask_{"segmentation_mask"};
  TypedInputPort<HdrWeightMap> hdr_weight_map_{"hdr_weight_map"};
  InputPort scaled_yuv_image_;
  InputPort raw_to_yuv_crop_;
  InputPort af_data_;
  InputPort actuator_input_;
  InputPort ois_input_;
  InputPort multicam_data_input_;
  TypedOutputPort<WarpMesh> preview_warp_mesh_{"preview_warp_mesh", preview_request_};
  TypedOutputPort<EisResult> eis_result_output_{"eis_result", preview_request_};
  TypedOutputPort<Image> semifinished_mask_output_{"foreground_mask_semifinished_output", preview_request_,
                                                   FrameTypePattern::ForImage({{HalPixelFormat::Y8}})};
  TypedOutputPort<CamDataDump> preview_dump_data_{"eis_node_preview_dump_data", preview_request_};
  TypedOutputPort<EisPreviewDone> last_sample_timestamp_output_{"last_sample_timestamp_ns_output", preview_request_};
  TypedOutputPort<EisPreviewDone> output_from_lead_to_lead_{"output_from_lead_to_lead", preview_request_};

  RequestInputPort video_request_;
  TypedInputPort<GyroQueryResult> gyro_lookahead_input_{"gyro_query_result_lookahead_input"};
  TypedInputPort<EisResult> eis_result_input_{"eis_result_input"};
  TypedInputPort<TnrAlignStats> align_stats_{"align_stats"};
  TypedInputPort<Image> semifinished_mask_input_{"foreground_mask_semifinished_input", {}, true};
  TypedOutputPort<WarpMesh> video_warp_mesh_{"video_warp_mesh", video_request_};
  TypedOutputPort<TnrAlignStats> video_gmv_{"video_gmv", video_request_};
  TypedOutputPort<Image> final_mask_output_{"foreground_mask_final_output", video_request_,
                                            FrameTypePattern::ForImage({{HalPixelFormat::Y8}})};
  TypedOutputPort<CamDataDump> video_dump_data_{"eis_node_video_dump_data", video_request_};
};

}  // namespace rezaz
