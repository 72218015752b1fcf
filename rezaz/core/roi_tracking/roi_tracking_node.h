// Follows a region from frame to frame, for one who asks: the application, by its requests' metadata, or focus,
// exposure or zoom, by a configuration. The outputs are sent before the tracker has run.
//
// A camera has up to four of these nodes, chained in that order by their processed flags, since they share a tracker:
// once one of them has tracked in a frame, the others leave it alone.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/controllers/roi_tracking/roi_tracking_controller.h"
#include "rezaz/core/data_types/scaler_crop.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/core/roi_tracking/application_regions.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class SaliencyData;

// The delays say how far an input lies behind the frame for which the node runs:
//
//   config_delay          batches  the configuration
//   picture_delay         batches  the latest picture and its crop, so that 3A need not wait for them
//   processed_flag_delay  batches  the flag of the node before, from when that looked at the same pictures
//   saliency_delay        batches  what is salient, for the self test that follows it
//   isp_pipeline_delay    frames   the latest warp mesh, which comes later than its picture
struct RoiTrackingNodeSpec {
  CameraId camera_id;
  std::optional<CameraId> logical_camera_id;
  // Who asks. kZirAf stands for the application, whatever it wants tracked.
  rezaz_api::RoiTrackingInitiator initiator = rezaz_api::RoiTrackingInitiator::kUnknown;
  int32_t batch_size = 1;
  int32_t number_of_frame_inputs = 10;  // pictures among which the application may choose
  RoiTrackingOperationMode operation_mode = RoiTrackingOperationMode::kNormalOperation;
  int32_t config_delay = 0;
  int32_t picture_delay = 0;
  int32_t processed_flag_delay = 0;
  bool use_scaler_crop = false;
  float focal_length = 0;  // mm
  float sensor_width = 0;  // mm

  // Of the application's node.
  bool takes_requests = false;             // otherwise the application tracks by itself
  bool use_eis_crop_roi = false;           // something stabilises the picture,
  bool apply_eis_crop_conversion = false;  // by cropping,
  bool use_preview_warp_mesh = false;      // or by a mesh
  bool use_raw_to_yuv_crop = false;
  int32_t isp_pipeline_delay = 5;
  int32_t saliency_delay = 0;
};

// Whether somebody has taken care of what is to be tracked in a frame.
struct TrackerProcessedFlag {
  bool value = false;
};

class RoiTrackingNode : public Node {
 public:
  struct Controllers {
    std::shared_ptr<RoiTrackingController> tracking;
    std::shared_ptr<MotionSensorController> motion;
    std::shared_ptr<PowerThrottleController> throttle;
    std::shared_ptr<MulticamController> multicam;  // null: no region survives a change of the lens
  };

  static StatusOr<std::shared_ptr<RoiTrackingNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                         const RoiTrackingNodeSpec& spec);
  RoiTrackingNode(std::string_view name, Controllers controllers, const RoiTrackingNodeSpec& spec);
  ~RoiTrackingNode() override;

  // To be assigned before the start; the last only with a mesh.
  Deferrable<rezaz_api::SensorModeInfo>& sensor_mode() { return sensor_mode_; }
  Deferrable<Size>& pre_warp_image_size() { return pre_warp_image_size_; }

  InputProxy roi_tracking_request() { return {this, &request_}; }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  InputProxy roi_tracking_config() { return ProxyOf(this, config_); }
  InputProxy yuv_image() { return {this, &yuv_image_}; }
  InputProxy tracker_processed_flag_in() { return ProxyOf(this, processed_flag_in_); }
  InputProxy scaler_crop() { return ProxyOf(this, scaler_crop_); }
  InputProxy saliency_data() { return ProxyOf(this, saliency_data_); }
  InputProxy sensor_frame_properties() { return ProxyOf(this, sensor_frame_properties_); }
  InputProxy shutter_notification() { return ProxyOf(this, shutter_notification_); }
  InputProxy eis_crop_roi() { return ProxyOf(this, eis_crop_roi_); }
  InputProxy raw_to_yuv_crop() { return ProxyOf(this, raw_to_yuv_crop_); }
  InputProxy roi_tracking_warp_mesh() { return ProxyOf(this, warp_mesh_); }
  OutputProxy roi_tracking_data() { return {this, &tracking_data_}; }
  OutputProxy tracker_processed_flag_out() { return {this, &processed_flag_out_}; }

  // What the application is told, in a group of its own.
  InputProxy metadata_result_request() { return ProxyOf(this, result_request_); }
  InputProxy touch_roi_tracking_data() { return ProxyOf(this, touch_tracking_data_); }
  InputProxy current_frame_eis_crop_roi() { return ProxyOf(this, current_eis_crop_roi_); }
  InputProxy preview_warp_mesh() { return ProxyOf(this, preview_warp_mesh_); }
  InputProxy current_frame_raw_to_yuv_crop() { return ProxyOf(this, current_raw_to_yuv_crop_); }
  OutputProxy metadata_result_response_metadata() { return ProxyOf(this, response_metadata_); }

  std::string GetClassName() const override { return "RoiTrackingNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  using TrackingData = FencedPayload<RoiTrackingOutputs>;

  // A picture that can be tracked.
  struct Picture {
    std::shared_ptr<Image> image;
    int64_t frame_number;
  };

  bool serves_application() const { return IsApplicationInitiator(spec_.initiator); }
  Status Track(NodeRun& run);
  std::optional<RoiTrackingDrop> FindReasonToSkip(const NodeRun& run);
  StatusOr<RoiTrackingConfig> FindConfig(const NodeRun& run, const CameraMetadata& settings,
                                         RoiTrackingDrop& reason) const;
  std::optional<RoiTrackingConfig> MakeSelfTestConfig(const NodeRun& run) const;
  std::vector<Picture> GetPictures(const NodeRun& run) const;
  static const Picture& ChoosePicture(const std::vector<Picture>& pictures, const RoiTrackingConfig& config);
  const WarpMesh* FindMesh(const NodeRun& run, int64_t frame_number) const;
  int32_t GetDeviceOrientation() const;
  Size GetViewSize() const;
  PictureGeometry MakeGeometry(const CameraMetadata& settings, const EisResult* stabilisation, const WarpMesh* mesh,
                               const NormalizedCrop* raw_to_yuv_crop) const;
  void MapRegionsToPicture(const NodeRun& run, const CameraMetadata& settings, int64_t picture_frame,
                           RoiTrackingConfig& config) const;
  RoiTrackingInput MakeInput(const NodeRun& run, const CameraMetadata& settings, const std::vector<Picture>& pictures,
                             RoiTrackingConfig& config);
  void Skip(NodeRun& run, RoiTrackingDrop reason);
  void TellApplication(NodeRun& run);

  const RoiTrackingNodeSpec spec_;
  const bool log_;
  const bool digital_zoom_;  // requests and results are in coordinates of the zoomed picture
  const int32_t self_test_fps_;
  const Controllers controllers_;

  EffectivePowerMode power_mode_;
  rezaz_api::RoiTrackingInitiator initiator_;              // of the latest request
  std::unique_ptr<RoiTrackingContext> context_;            // while started
  std::shared_ptr<DeviceOrientationContext> orientation_;  // while started; may be null

  Deferrable<rezaz_api::SensorModeInfo> sensor_mode_{"sensor_mode"};
  Deferrable<Size> pre_warp_image_size_{"pre_warp_image_size"};

  RequestInputPort request_;
  InputPort dpm_mode_;
  TypedInputPort<RoiTrackingConfigList> config_;
  TypedInputPort<Image> yuv_image_;
  TypedInputPort<TrackerProcessedFlag> processed_flag_in_;
  TypedInputPort<PixelCropRect> scaler_crop_;
  TypedInputPort<SaliencyData> saliency_data_;
  TypedInputPort<SensorProperties> sensor_frame_properties_;
  TypedInputPort<ShutterNotification> shutter_notification_;
  TypedInputPort<EisResult> eis_crop_roi_;
  TypedInputPort<NormalizedCrop> raw_to_yuv_crop_;
  TypedInputPort<WarpMesh> warp_mesh_;
  TypedOutputPort<TrackingData> tracking_data_{"roi_tracking_data", request_};
  TypedOutputPort<TrackerProcessedFlag> processed_flag_out_{"tracker_processed_flag_out", request_};

  RequestInputPort result_request_;
  TypedInputPort<TrackingData> touch_tracking_data_;
  TypedInputPort<EisResult> current_eis_crop_roi_;
  TypedInputPort<WarpMesh> preview_warp_mesh_;
  TypedInputPort<NormalizedCrop> current_raw_to_yuv_crop_;
  TypedOutputPort<SharedMetadataSource> response_metadata_{"metadata_result_response_metadata", result_request_};
};

}  // namespace rezaz
