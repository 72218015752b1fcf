// Publishes the camera model of every frame, for applications that measure with the camera: intrinsics, distortion and
// pose, and on request a model for each sample of the stabiliser.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/algo/data_types/common.h"
#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/controllers/cpi/cpi_controller.h"
#include "rezaz/core/data_types/focus_payloads.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {

class CalibrationDataController;
class DeviceContext;

struct CpiNodeSpec {
  bool has_af_input = false;
  bool has_ois_input = false;
  double focal_length_mm = 0;  // at the calibrated infinity
  float sensor_width_mm = 0;
  Size pixel_array_size;  // to which the model's pixels refer
  bool max_resolution_photo = false;
};

class CpiNode : public Node {
 public:
  struct Controllers {
    std::shared_ptr<CpiController> cpi;
    std::shared_ptr<FocusConverter> actuator;                     // may be null
    std::shared_ptr<CalibrationDataController> calibration_data;  // may be null; only looked at while the node is made
  };

  // Unavailable without a CpiController.
  static StatusOr<std::shared_ptr<CpiNode>> Make(std::string_view name, const CpiNodeSpec& spec,
                                                 const DeviceContext& device_context, const CameraId& camera_id);
  CpiNode(std::string_view name, const CpiNodeSpec& spec, const Controllers& controllers, const CameraId& camera_id);

  InputProxy actuator_position() { return ProxyOf(this, actuator_position_); }
  InputProxy ois() { return ProxyOf(this, ois_); }
  InputProxy exposure_config() { return ProxyOf(this, exposure_config_); }
  InputProxy shutter_notification() { return ProxyOf(this, shutter_notification_); }
  InputProxy request() { return ProxyOf(this, request_); }
  OutputProxy camera_model_data() { return ProxyOf(this, camera_model_data_); }
  OutputProxy high_freq_camera_model_data() { return ProxyOf(this, high_freq_camera_model_data_); }

  std::string GetClassName() const override { return "CpiNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status Publish(NodeRun& run);
  StatusOr<CpiControllerInput> GatherInput(const NodeRun& run) const;
  int32_t GetLensDac(const NodeRun& run) const;
  void FollowLens(const CpiControllerInput& input, CameraModelData& model) const;
  std::shared_ptr<const CameraMetadata> MakeHighFrequencyMetadata(const CpiControllerInput& input,
                                                                  bool with_models) const;

  const CpiNodeSpec spec_;
  const std::shared_ptr<CpiController> controller_;
  const std::shared_ptr<FocusConverter> actuator_;
  const CameraId camera_id_;
  int32_t af_sensitivity_ = 0;  // 0 without a calibration
  int32_t reference_dac_ = 0;   // 0 without a calibration
  bool follows_lens_ = false;   // the intrinsics come from the lens's sensitivity
  const bool validates_parity_;

  TypedInputPort<ActuatorPosition> actuator_position_{"actuator_position"};
  TypedInputPort<OisSamplePacket> ois_{"ois"};
  TypedInputPort<ExposureConfig> exposure_config_{"exposure_config"};
  TypedInputPort<ShutterNotification> shutter_notification_{"shutter_notification"};
  RequestInputPort request_;
  TypedOutputPort<CameraModelData> camera_model_data_{"camera_model_data", request_};
  TypedOutputPort<SharedMetadataSource> high_freq_camera_model_data_{"high_freq_camera_model_data", request_};
};

}  // namespace rezaz
