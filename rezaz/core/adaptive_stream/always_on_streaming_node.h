// Has the ultra-wide stream beside a tele that leads, for the time when the zoom comes back. While the tele's frame
// rate is steady, the ultra-wide runs at a fraction of it.
#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/always_on/always_on_utils.h"

namespace rezaz {

class ModelSpecificDataController;
class MulticamController;

class AlwaysOnStreamingNode : public Node {
 public:
  // NotFound without one of the controllers. The camera is that whose requests the node gets.
  static StatusOr<std::shared_ptr<AlwaysOnStreamingNode>> Make(std::string_view name, const CameraId& camera_id,
                                                               AlwaysOnStreamingMode mode,
                                                               const DeviceContext& device_context);
  AlwaysOnStreamingNode(std::string_view name, const CameraId& camera_id, AlwaysOnStreamingMode mode,
                        std::shared_ptr<MulticamController> multicam,
                        std::shared_ptr<ModelSpecificDataController> model_data);

  InputProxy request() { return {this, &request_}; }
  InputProxy sensor_properties() { return {this, &sensor_properties_}; }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }

  std::string GetClassName() const override { return "AlwaysOnStreamingNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  // What is fixed from the start on.
  struct Follower {
    CameraId logical_camera;
    uint32_t physical_camera = 0;
    rezaz_api::Range<float> zoom_range;
    uint32_t fps_decimation_factor = 1;
  };

  Status StartImpl() override;
  Status StopImpl() override;

  Status Process(const NodeRun& run);
  Status Withdraw(uint32_t request_id);
  void AddFrameTime(const NodeRun& run);
  bool NeedsFullRate() const;
  void Forget();

  const uint32_t camera_number_;
  const AlwaysOnStreamingMode mode_;
  const std::shared_ptr<MulticamController> multicam_;
  const std::shared_ptr<ModelSpecificDataController> model_data_;
  const bool debug_;
  Follower follower_;

  std::deque<Duration> frame_times_;  // the latest three
  std::optional<bool> full_rate_;     // as voted last; empty: there is no vote

  RequestInputPort request_;
  TypedInputPort<SensorProperties> sensor_properties_{"sensor_properties"};
  InputPort dpm_mode_{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id())};
};

}  // namespace rezaz
