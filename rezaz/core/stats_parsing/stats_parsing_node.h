// Hands the statistics that the hardware measured, with the request and what else is known of their frame, to the
// chip's parsers, and sends the results to the white-balance, exposure and flicker nodes. Each of the three has a group
// and a parser of its own, and they may run at the same time.
#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <string>
#include <string_view>

#include "platform/algorithms/z3a/parsed_inputs.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/data_types/three_a_payloads.h"
#include "rezaz/core/data_types/three_a_requests.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/utils/deferrable.h"
#include "rezaz/utils/three_a/input_utils.h"

namespace rezaz {

class AeInputParser;
class AwbInputParser;
class DeviceContext;
class FlickerInputParser;
class Z3aParserController;

struct StatsParsingNodeOptions {
  int32_t decimation = 1;   // the frames of a batch, which share one result
  int32_t stats_delay = 1;  // batches by which the statistics lie behind the request; at least 1
  // The session's face_auth_mode. In modes 1 and 2 no frame is skipped, and touch regions count for white balance.
  uint8_t parse_mode = 0;
  Size stats_image_size;
  bool enable_face_detection = false;
  bool enable_awb_exposure_stats = true;
  bool enable_ae_data_for_awb = false;
  bool awb_realtime = false;
  bool ae_realtime = false;
  bool enable_ae_exposure_stats = true;
  bool enable_motion_stats = false;
  bool enable_ae_shutter_notification = false;
  bool enable_flicker = false;
  float cap_ae_crop_window_at_high_zoom_level = std::numeric_limits<float>::max();

  // No graph of this program sets these.
  CpuAffinity cpu_affinity = CpuAffinity::kAuto;
  bool awb_parse_flag = false;          // white balance gets the long exposure too
  int32_t flicker_parser_value = 0;     // comes back in the parsed record
  bool ae_data_for_awb_strict = false;  // white balance waits for the exposure of its own request
};

// A port that the options leave out of its group has a disabled proxy.
class StatsParsingNode : public Node {
 public:
  // The grids of white balance come from `allocator`.
  static StatusOr<std::shared_ptr<StatsParsingNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                          std::shared_ptr<Allocator> allocator,
                                                          const StatsParsingNodeOptions& options,
                                                          const CameraId& camera_id);

  StatsParsingNode(std::string_view name, std::shared_ptr<Allocator> allocator, const StatsParsingNodeOptions& options,
                   const ThreeAInputWindowConfig& ae_window, std::shared_ptr<Z3aParserController> parser_controller,
                   const CameraId& camera_id);
  ~StatsParsingNode() override;

  // Must be assigned before the start.
  Deferrable<rezaz_api::SensorModeInfo>& sensor_mode() { return sensor_mode_; }

  InputProxy awb_request() { return ProxyOf(this, awb_request_); }
  InputProxy awb_throttle_control() { return ProxyOf(this, awb_throttle_control_); }
  InputProxy awb_exposure_stats() { return ProxyOf(this, awb_exposure_stats_); }
  InputProxy awb_face_detection() { return ProxyOf(this, awb_face_detection_); }
  InputProxy ae_data_for_awb() { return ProxyOf(this, ae_data_for_awb_); }
  InputProxy awb_parsing_param_input() { return ProxyOf(this, awb_parsing_param_input_); }
  OutputProxy awb_parsed_output() { return ProxyOf(this, awb_parsed_output_); }

  InputProxy ae_request() { return ProxyOf(this, ae_request_); }
  InputProxy ae_throttle_control() { return ProxyOf(this, ae_throttle_control_); }
  InputProxy ae_exposure_stats() { return ProxyOf(this, ae_exposure_stats_); }
  InputProxy motion_stats() { return ProxyOf(this, motion_stats_); }
  InputProxy ae_sensor_properties() { return ProxyOf(this, ae_sensor_properties_); }
  InputProxy ae_shutter_notification() { return ProxyOf(this, ae_shutter_notification_); }
  InputProxy ae_face_detection() { return ProxyOf(this, ae_face_detection_); }
  InputProxy crop_roi() { return ProxyOf(this, crop_roi_); }
  InputProxy crop_roi_tracked() { return ProxyOf(this, crop_roi_tracked_); }
  InputProxy parsed_ae_feedback_input() { return ProxyOf(this, parsed_ae_feedback_input_); }
  InputProxy eis_crop_roi_with_margin() { return ProxyOf(this, eis_crop_roi_with_margin_); }
  OutputProxy ae_parsed_output() { return ProxyOf(this, ae_parsed_output_); }

  InputProxy flicker_request() { return ProxyOf(this, flicker_request_); }
  InputProxy flicker_exposure_stats() { return ProxyOf(this, flicker_exposure_stats_); }
  InputProxy flicker_sensor_properties() { return ProxyOf(this, flicker_sensor_properties_); }
  InputProxy flicker_shutter_notification() { return ProxyOf(this, flicker_shutter_notification_); }
  OutputProxy flicker_parsed_output() { return ProxyOf(this, flicker_parsed_output_); }

  std::string GetClassName() const override { return "StatsParsingNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  void AddInputGroups();

  Status StartImpl() override;
  Status StopImpl() override;

  Status ParseForAwb(NodeRun& run);
  Status ParseForAe(NodeRun& run);
  Status ParseForFlicker(NodeRun& run);

  const StatsParsingNodeOptions options_;
  const ThreeAInputWindowConfig frame_window_;  // of one frame
  const uint32_t camera_id_;
  const std::shared_ptr<Z3aParserController> z3a_parser_controller_;
  Deferrable<rezaz_api::SensorModeInfo> sensor_mode_;

  TypedInputPort<AwbRequest> awb_request_;
  TypedInputPort<ThrottleControl> awb_throttle_control_;
  TypedInputPort<ExposureStats> awb_exposure_stats_;
  TypedInputPort<rezaz_api::FaceDetectData> awb_face_detection_;
  TypedInputPort<AeFrameData> ae_data_for_awb_;  // only paces its group
  TypedInputPort<AwbParsingParams> awb_parsing_param_input_;
  TypedOutputPort<ParsedAwbInput> awb_parsed_output_{"awb_parsed_output", awb_request_};

  TypedInputPort<AeRequest> ae_request_;
  TypedInputPort<ThrottleControl> ae_throttle_control_;
  TypedInputPort<ExposureStats> ae_exposure_stats_;
  TypedInputPort<rezaz_api::MotionMeteringStats> motion_stats_;
  TypedInputPort<SensorProperties> ae_sensor_properties_;
  TypedInputPort<ShutterNotification> ae_shutter_notification_;
  TypedInputPort<rezaz_api::FaceDetectData> ae_face_detection_;
  TypedInputPort<CropRoi> crop_roi_;
  TypedInputPort<CropRoi> crop_roi_tracked_;                   // only paces the group
  TypedInputPort<ParsedAeFeedback> parsed_ae_feedback_input_;  // only paces the group
  TypedInputPort<CropRoi> eis_crop_roi_with_margin_;
  TypedOutputPort<AeAlgoInput> ae_parsed_output_{"ae_parsed_output", ae_request_};

  TypedInputPort<FlickerProcessingRequest> flicker_request_;
  TypedInputPort<ExposureStats> flicker_exposure_stats_;
  TypedInputPort<SensorProperties> flicker_sensor_properties_;
  TypedInputPort<ShutterNotification> flicker_shutter_notification_;
  TypedOutputPort<ParsedFlickerInput> flicker_parsed_output_{"flicker_parsed_output", flicker_request_};

  const std::unique_ptr<AeStatsWorkRecord> ae_work_buffer_;  // the grids of the parsed results lie in it

  // While the node runs.
  std::unique_ptr<AwbInputParser> awb_input_parser_;
  std::unique_ptr<AeInputParser> ae_input_parser_;
  std::unique_ptr<FlickerInputParser> flicker_input_parser_;
};

}  // namespace rezaz
