// Runs the optical stabiliser of one camera: sets the mode that each request asks for and reports the one in effect,
// tells it what it needs of each frame, and sends the samples of each frame's exposure, every sample once.
#pragma once

#include <memory>
#include <string_view>

#include "rezaz/api/algo/data_types/common.h"
#include "rezaz/controllers/ois/ois_controller.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/data_types/three_a_payloads.h"
#include "rezaz/core/motion_inputs/sampling_window.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {

class ActuatorController;
class CalibrationDataController;
class DeviceContext;
class DeviceOrientationContext;
class MotionSensorController;

// By which the stabiliser is to shift the picture beyond its own correction, in pixels.
struct OisAdditionalOffset {
  PointF offset;
};

struct OisNodeSpec {
  // How far the stabiliser may swing in a video. kOff exactly for one that takes no limit.
  enum class MovieAngleLimitMode : uint8_t { kOff = 0, kLarge = 1, kMedium = 2, kSmall = 3, kFromExposure = 4 };

  int32_t batch_size = 1;
  Duration rolling_shutter_skew;  // of the sensor's mode
  bool enable_periodic_sampling = true;
  bool enable_lens_performance_analyzer = false;
  bool critical_node_priority_enabled = false;
  bool enable_fast_centering_with_eis = false;
  MovieAngleLimitMode movie_angle_limit_mode = MovieAngleLimitMode::kOff;
  bool enable_async_stream_on = false;

  // No graph of this program sets these.
  bool enable_additional_offset = false;  // only for a stabiliser that supports it
  uint8_t orientation_sensitivity_profile = 0;
};

class OisNode : public Node {
 public:
  struct Controllers {
    std::shared_ptr<OisController> ois;
    std::shared_ptr<ActuatorController> actuator;
    std::shared_ptr<MotionSensorController> motion_sensor;
    std::shared_ptr<CalibrationDataController> calibration_data;
  };

  // NotFound without one of those controllers.
  static StatusOr<std::shared_ptr<OisNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                 const CameraId& camera_id, const OisNodeSpec& spec);
  OisNode(std::string_view name, Controllers controllers, const CameraId& camera_id, const OisNodeSpec& spec);

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy movie_angle_limit() { return ProxyOf(this, movie_angle_limit_); }
  InputProxy request_update_group() { return ProxyOf(this, request_update_group_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }
  InputProxy shutter() { return ProxyOf(this, shutter_); }
  InputProxy ois_additional_offset() { return ProxyOf(this, ois_additional_offset_); }
  InputProxy synced_generic_ois_samples() { return ProxyOf(this, synced_samples_); }
  OutputProxy metadata() { return ProxyOf(this, metadata_); }
  OutputProxy generic_samples() { return ProxyOf(this, generic_samples_); }  // with the first frame of a batch

  std::string GetClassName() const override { return "OisNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks&) override { controllers_.ois->CancelPendingSampleQueries(); }

 private:
  Status StartImpl() override;
  Status StopImpl() override;

  Status ProcessRequest(NodeRun& run);
  void UpdateOrientation();
  OisModeConfig ChooseMode(const NodeRun& run, const RequestPayload& request) const;
  std::optional<MovieAngleLimit> ChooseAngleLimit(const NodeRun& run) const;
  Status ProcessFrame(NodeRun& run);
  OisUpdateRequest MakeUpdate(const NodeRun& run, const RequestPayload& request) const;
  std::optional<int64_t> UpdateVsync(const NodeRun& run);

  const OisNodeSpec spec_;
  const Controllers controllers_;
  const CameraId camera_id_;
  const uint32_t camera_number_ = camera_id_.GetVorivuCameraHalIdDeprecated();
  const bool force_jitter_;
  const bool force_fast_centering_;
  const WindowParams first_of_batch_ = {.skip = spec_.batch_size};

  RequestInputPort request_;
  InputPort dpm_mode_{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), first_of_batch_};
  TypedInputPort<OisAngleLimit> movie_angle_limit_;
  RequestInputPort request_update_group_;
  TypedInputPort<SensorProperties> sensor_properties_{"sensor_properties", first_of_batch_};
  TypedInputPort<ShutterNotification> shutter_{"shutter", first_of_batch_};
  TypedInputPort<OisAdditionalOffset> ois_additional_offset_;
  TypedInputPort<OisSamplePacket> synced_samples_{"synced_generic_ois_samples", first_of_batch_};
  TypedOutputPort<SharedMetadataSource> metadata_{"metadata", request_};
  TypedOutputPort<OisSamplePacket> generic_samples_{"generic_samples", request_update_group_};

  // From the start to the stop.
  std::unique_ptr<OisPowerHandle> ois_context_;
  std::shared_ptr<DeviceOrientationContext> orientation_;  // may be null

  EffectivePowerMode power_mode_{camera_id_, /*throttle=*/nullptr};  // of the requests' group
  SamplingWindow sampling_window_;                                   // of the frames' group
  int64_t vsync_offset_ = 0;                                         // of the frames' group
};

}  // namespace rezaz
