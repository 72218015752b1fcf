// Finds the faces in every frame, for exposure, focus, white balance and the other nodes that steer by them, and for
// the request's result. The output is sent before the detection, so its readers wait no longer than they must.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/face_detection/face_detection_controller.h"
#include "rezaz/core/data_types/af_frame_data.h"
#include "rezaz/core/data_types/face_detect_data_impl.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/graph/stream_info.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

// What makes the detector's states worth recording, where a property turns that on.
enum class FaceStateTracking : uint8_t { kNever, kPhoto, kVideo };

struct FaceDetectionNodeSpec {
  CameraId camera_id;
  double focal_length = 0;  // mm
  SizeF sensor_size;        // mm
  rezaz_api::Range<float> frame_rate;
  int32_t batch_size = 1;             // one detection serves so many frames
  std::optional<Size> aspect_ratio;   // of the output; what it does not show has no faces
  std::vector<StreamInfo> streams;    // of the session
  uint32_t engine_cache_size = 0;     // elements that the detector caches
  bool produce_fake_results = false;  // answers without faces, and never detects
  bool enable_dump_output = false;
  bool use_ae_frame_data = false;  // the detector knows of the exposure
  bool fd_inference = false;       // the detector reads file descriptors
  FaceStateTracking state_tracking = FaceStateTracking::kNever;

  // No graph of this program sets these.
  bool use_af_frame_data = false;  // needed for state tracking
  bool detect_pets = false;        // the results have heads, cats and dogs too
};

class FaceDetectionNode : public Node {
 public:
  static StatusOr<std::shared_ptr<FaceDetectionNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                           FaceDetectionNodeSpec spec);
  FaceDetectionNode(std::string_view name, std::shared_ptr<FaceDetectionController> controller,
                    std::shared_ptr<PowerThrottleController> throttle, FaceDetectionNodeSpec spec);
  ~FaceDetectionNode() override;

  // To be assigned before the start: the size of the pictures, and that of the array whose pixels the results are in.
  Deferrable<Size>& output_size() { return output_size_; }
  Deferrable<Size>& active_array_size() { return active_array_size_; }

  // How large the node wants its images. No graph asks: faces are found in a picture that other nodes share.
  Deferrable<Size>& expected_scaled_image_size() { return expected_scaled_image_size_; }

  InputProxy request() { return {this, &request_}; }
  InputProxy shutter() { return {this, &shutter_}; }
  InputProxy image() { return {this, &image_}; }
  InputProxy ae_frame_data() { return ProxyOf(this, ae_frame_data_); }
  InputProxy af_frame_data() { return ProxyOf(this, af_frame_data_); }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  OutputProxy face_detect_data() { return {this, &face_detect_data_}; }
  OutputProxy dump_data() { return ProxyOf(this, dump_data_); }

  std::string GetClassName() const override { return "FaceDetectionNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  Status Detect(NodeRun& run);
  FaceDetectionContextInput MakeContextInput(const NodeRun& run, const RequestPayload& request);
  void TrackStates(const NodeRun& run, const RequestPayload& request, FaceDetectionContextInput& input);
  void Send(NodeRun& run, const std::shared_ptr<FaceDetectDataImpl>& result);
  void SendFakeResults(NodeRun& run, const RequestPayload& request);

  const FaceDetectionNodeSpec spec_;
  const absl::flat_hash_set<int32_t> video_stream_ids_;
  const bool debug_logging_;
  const bool tracks_states_;
  const std::shared_ptr<FaceDetectionController> controller_;

  EffectivePowerMode power_mode_;
  std::unique_ptr<FaceDetectionContext> context_;    // while started
  std::shared_ptr<FaceDetectDataImpl> last_result_;  // for frames that cannot have one of their own; null: none yet
  uint8_t last_capture_state_ = 0;

  Deferrable<Size> output_size_{"output_size"};
  Deferrable<Size> active_array_size_{"active_array_size"};
  Deferrable<Size> expected_scaled_image_size_{"expected_scaled_image_size"};

  RequestInputPort request_;
  TypedInputPort<ShutterNotification> shutter_;
  TypedInputPort<Image> image_;
  TypedInputPort<AeFrameData> ae_frame_data_;
  TypedInputPort<AfFrameData> af_frame_data_;
  InputPort dpm_mode_;
  TypedOutputPort<rezaz_api::FaceDetectData> face_detect_data_{"face_detect_data", request_};
  TypedOutputPort<CamDataDump> dump_data_{"dump_data", request_};
};

}  // namespace rezaz
