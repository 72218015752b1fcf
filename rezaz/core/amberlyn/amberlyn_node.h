// Moves the variable aperture of one camera to what each request, or else the exposure, asks for. It tells the sensor
// how long the blades need, and the result the f-number that the frame is taken with.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/api/algo/data_types/common.h"
#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/controllers/amberlyn/amberlyn_controller.h"
#include "rezaz/core/data_types/sensor_payloads.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class DeviceContext;

// The f-number of a frame, from the group that moves the aperture to the one that reports it. The fence is a member
// like any other, so that nobody waits for it on the way.
struct AmberlynSettlingFence {
  std::shared_ptr<Fence> fence;  // the move has been made; null: there was none to wait for
  std::optional<float> value;    // none: not known
};

struct AmberlynNodeSpec {
  int32_t batch_size = 1;
  bool report_settlement_time = true;
};

class AmberlynNode : public Node {
 public:
  // NotFound for a camera without a variable aperture.
  static StatusOr<std::shared_ptr<AmberlynNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                      const CameraId& camera_id, const AmberlynNodeSpec& spec);
  AmberlynNode(std::string_view name, std::shared_ptr<AmberlynController> controller, const CameraId& camera_id,
               const AmberlynNodeSpec& spec);

  // The two inputs of sensor properties are not read: they only hold a run back until the sensor has sent them.
  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy exposure_config() { return ProxyOf(this, exposure_config_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }
  InputProxy previous_shutter_notification() { return ProxyOf(this, previous_shutter_); }
  OutputProxy settling_duration() { return ProxyOf(this, settling_duration_); }
  OutputProxy amberlyn_settling_fence_output() { return ProxyOf(this, settling_fence_output_); }

  InputProxy sensor_properties_metadata() { return ProxyOf(this, sensor_properties_metadata_); }
  InputProxy request_metadata() { return ProxyOf(this, request_metadata_); }
  InputProxy shutter_notification_metadata() { return ProxyOf(this, shutter_notification_metadata_); }
  InputProxy amberlyn_settling_fence_input() { return ProxyOf(this, settling_fence_input_); }
  OutputProxy aperture_metadata() { return ProxyOf(this, aperture_metadata_); }

  InputProxy shutter_notification_vsync() { return ProxyOf(this, shutter_notification_vsync_); }

  std::string GetClassName() const override { return "AmberlynNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status StartImpl() override;
  Status StopImpl() override;

  Status ProcessRequest(NodeRun& run);
  std::optional<float> ChooseValue(const RequestPayload& request, const ExposureConfig& exposure) const;
  StatusOr<AmberlynSetValueResult> UpdateValue(uint32_t request_id, float value);
  Status ReportValue(NodeRun& run);
  Status UpdateVsync(NodeRun& run);

  const AmberlynNodeSpec spec_;
  const std::shared_ptr<AmberlynController> controller_;
  const std::optional<float> forced_value_;
  const WindowParams first_of_batch_ = {.skip = spec_.batch_size};

  RequestInputPort request_;
  TypedInputPort<ExposureConfig> exposure_config_{"exposure_config", first_of_batch_};
  InputPort dpm_mode_{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), first_of_batch_};
  TypedInputPort<SensorProperties> sensor_properties_;
  // Not waited for, since the sensor needs the duration of the move long before the frame.
  TypedInputPort<ShutterNotification> previous_shutter_{"previous_shutter_notification",
                                                        {.skip = spec_.batch_size, .offset = -1, .asynchronous = true}};
  TypedOutputPort<LensSettlingDuration> settling_duration_{"settling_duration", request_};
  TypedOutputPort<AmberlynSettlingFence> settling_fence_output_{"amberlyn_settling_fence_output", request_};

  TypedInputPort<SensorProperties> sensor_properties_metadata_{"sensor_properties_metadata", first_of_batch_};
  RequestInputPort request_metadata_;
  TypedInputPort<ShutterNotification> shutter_notification_metadata_{"shutter_notification_metadata", first_of_batch_};
  TypedInputPort<AmberlynSettlingFence> settling_fence_input_{"amberlyn_settling_fence_input", first_of_batch_};
  TypedOutputPort<AmberlynMetadataPayload> aperture_metadata_{"aperture_metadata", request_metadata_};

  TypedInputPort<ShutterNotification> shutter_notification_vsync_{"shutter_notification_vsync", first_of_batch_};

  // While started, for the group that moves the aperture.
  std::unique_ptr<AmberlynContext> context_;
  EffectivePowerMode power_mode_;
  std::shared_ptr<ShutterNotification> last_shutter_;  // of the newest frame before the request's

  int64_t exposure_start_offset_ = 0;  // from the start of frame; for the group that stamps the samples
};

}  // namespace rezaz
