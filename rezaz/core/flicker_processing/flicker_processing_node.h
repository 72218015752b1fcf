// Gathers, once for each request, what tells of a flickering light: the statistics' rows, the spectral sensor's
// samples and the device's motion. The controller finds the mains frequency in them, which goes to exposure.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "platform/algorithms/z3a/parsed_inputs.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/flicker_processing_controller.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/data_types/three_a_requests.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"

namespace rezaz {

class DeviceContext;
class SideSensors;

class FlickerProcessingNode : public Node {
 public:
  struct Spec {
    int32_t batch_size = 1;
    int32_t pipeline_delay = 1;  // batches by which shutters, exposures and images lie behind the request
    bool parsed_flicker_input_enabled = false;
    bool frame_inputs_enabled = false;  // exposures and images
    bool ldaf_controller_enabled = false;

    // No graph of this program sets this.
    int32_t window_size = 2;  // frames that are looked at
  };

  static StatusOr<std::shared_ptr<FlickerProcessingNode>> Make(std::string_view name,
                                                               const DeviceContext& device_context, const Spec& spec,
                                                               const CameraId& camera_id);
  FlickerProcessingNode(std::string_view name, std::shared_ptr<FlickerProcessingController> controller,
                        std::unique_ptr<SideSensors> side_sensors, const Spec& spec, const CameraId& camera_id);
  ~FlickerProcessingNode() override;

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy ae_exposure_config() { return ProxyOf(this, ae_exposure_config_); }
  InputProxy shutter_notification() { return ProxyOf(this, shutter_notification_); }
  InputProxy yuv_image() { return ProxyOf(this, yuv_image_); }
  InputProxy parsed_flicker_input() { return ProxyOf(this, parsed_flicker_input_); }
  OutputProxy flicker_detection_result() { return ProxyOf(this, flicker_detection_result_); }

  std::string GetClassName() const override { return "FlickerProcessingNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;

 private:
  Status StartImpl() override;
  Status StopImpl() override;

  Status Detect(NodeRun& run);
  void AddFrames(const NodeRun& run, FlickerProcessingInput& input) const;
  void AddMotion(const NodeRun& run, FlickerProcessingInput& input);

  const Spec spec_;
  const uint32_t camera_id_;
  const CameraPosition camera_position_;
  const std::shared_ptr<FlickerProcessingController> controller_;
  const std::unique_ptr<SideSensors> side_sensors_;

  TypedInputPort<FlickerProcessingRequest> request_;
  TypedInputPort<ExposureConfig> ae_exposure_config_;
  TypedInputPort<ShutterNotification> shutter_notification_;
  TypedInputPort<Image> yuv_image_;
  TypedInputPort<ParsedFlickerInput> parsed_flicker_input_;
  TypedOutputPort<FlickerDetectionResult> flicker_detection_result_{"flicker_detection_result", request_};

  int64_t last_motion_query_end_ns_ = 0;
};

}  // namespace rezaz
