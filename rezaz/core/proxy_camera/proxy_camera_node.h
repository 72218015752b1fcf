// Stands where a camera of this device has its sensor and its image processor: has a remote camera take one picture for
// each request, and tells the scalers what to show of it.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/memory/image.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/proxy_camera/proxy_camera_controller.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/core/data_types/scaler_crop.h"
#include "rezaz/core/data_types/scaler_request.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {

struct ProxyCameraNodeConfig {
  CameraId camera;  // the remote one
  ProxyStreamConfig stream;
  Size active_array_size;  // of the remote camera: the scalers' crops count in its pixels
  // The camera as which the session was opened. The requests' crops, and those of the results, count in its pixels, and
  // the pictures lie as its own would.
  Size session_active_array_size;
  int32_t session_sensor_orientation = 0;  // degrees
  bool is_mirrored = false;                // the pictures, before they are turned
  int32_t num_scaler_requests = 0;
  Duration capture_timeout = Milliseconds(900);
};

// The remote camera is open while the node is started. A frame that it does not deliver is dropped.
class ProxyCameraNode : public Node {
 public:
  // FailedPrecondition unless the camera is a remote one. The pictures lie in the allocator's memory.
  static StatusOr<std::shared_ptr<ProxyCameraNode>> Make(std::string_view name, std::shared_ptr<Allocator> allocator,
                                                         const DeviceContext& device_context,
                                                         const ProxyCameraNodeConfig& config);
  ProxyCameraNode(std::string_view name, std::shared_ptr<Allocator> allocator,
                  std::shared_ptr<ProxyCameraController> controller, const ProxyCameraNodeConfig& config);

  InputProxy request() { return {this, &request_}; }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  InputProxy scaler_request_input(size_t scaler) { return {this, &scalers_.at(scaler).input}; }

  OutputProxy metadata() { return {this, &metadata_}; }
  // The crop region and the zoom ratio, which the framework needs in one result, the final one.
  OutputProxy geometry() { return {this, &geometry_}; }
  OutputProxy image() { return {this, &image_}; }
  OutputProxy dpm_mode_output() { return {this, &dpm_mode_output_}; }
  OutputProxy scaler_crop() { return {this, &scaler_crop_}; }
  // The request that came in, with the crop and the rotation that the picture needs.
  OutputProxy scaler_request(size_t scaler) { return {this, &scalers_.at(scaler).output}; }

  std::string GetClassName() const override { return "ProxyCameraNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  struct Scaler {
    Scaler(int32_t index, InputPort& request);

    TypedInputPort<ScalerRequest> input;
    TypedOutputPort<ScalerRequest> output;
  };

  void ForwardPowerMode(const NodeRun& run);
  Status Capture(NodeRun& run, const CameraMetadata& settings);
  std::shared_ptr<CameraMetadata> MergeResult(const CameraMetadata* remote) const;
  StatusOr<uint32_t> TakeRotation(CameraMetadata& result) const;

  const ProxyCameraNodeConfig config_;
  const std::string camera_name_;
  const std::shared_ptr<ProxyCameraController> controller_;
  const std::shared_ptr<const CameraMetadata> default_metadata_;

  RequestInputPort request_;
  InputPort dpm_mode_{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id())};
  TypedOutputPort<SharedMetadataSource> metadata_{"metadata", request_};
  TypedOutputPort<SharedMetadataSource> geometry_{"geometry", request_};
  TypedOutputPort<Image> image_{"image", request_};
  OutputPort dpm_mode_output_{"dpm_mode", dpm_mode_.frame_type_pattern(), request_};
  TypedOutputPort<PixelCropRect> scaler_crop_{"scaler_crop", request_};
  std::deque<Scaler> scalers_;

  PowerMode power_mode_ = PowerMode::kUndefined;

  // Written by start and stop, under the mutex, which only Flush needs for reading.
  Mutex context_mutex_;
  std::shared_ptr<ProxyCameraContext> context_;  // while started
};

}  // namespace rezaz
