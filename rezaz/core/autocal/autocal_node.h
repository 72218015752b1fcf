// Gathers what the calibration between cameras wants to know of a frame: a picture, how the lens and its stabiliser
// stood while the middle of it was exposed, and how far away things are. It sends nothing.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/controllers/autocal/autocal_controller.h"
#include "rezaz/core/data_types/af_frame_data.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class DeviceContext;

struct AutocalNodeSpec {
  CameraId camera_id;
  bool use_ois = false;
  bool use_af = false;
  // The band of rows in the middle of the picture in whose exposure the lens's position counts, as a part of all rows.
  int32_t skew_band_numerator = 1;
  int32_t skew_band_denominator = 1;
  bool multicam = false;  // the node gets the frames of both cameras, and works when its own camera leads
};

class AutocalNode : public Node {
 public:
  static StatusOr<std::shared_ptr<AutocalNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                     const AutocalNodeSpec& spec);
  AutocalNode(std::string_view name, const DeviceContext& device_context, std::shared_ptr<AutocalController> controller,
              const AutocalNodeSpec& spec);

  // With `multicam` of all cameras that may accompany this one, and itself; before the graph is finalised.
  void SetCameraSpecs(const std::vector<AutocalNodeSpec>& specs);
  const AutocalNodeSpec& spec() const { return spec_; }

  // With `multicam` all but the request are multi-camera inputs.
  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy yuv_image() { return ProxyOf(this, yuv_image_); }
  InputProxy ois() { return ProxyOf(this, ois_); }
  InputProxy af() { return ProxyOf(this, af_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }
  InputProxy shutter_notification() { return ProxyOf(this, shutter_notification_); }

  std::string GetClassName() const override { return "AutocalNode"; }
  Status OnGraphFinalize() override;
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  struct Camera {
    AutocalNodeSpec spec;
    std::shared_ptr<ActuatorController> actuator;  // null: where the lens is remains unknown
    int64_t next_lens_sample_ns = 0;               // just after the last one that was taken; 0: none yet
  };

  Status StartImpl() override;
  Status StopImpl() override;

  Status Process(NodeRun& run);
  bool Gather(const NodeRun& run, MulticamRole role, const AutocalNodeSpec& spec, AutocalInputData& data) const;
  Status AddLensPositions(const NodeRun& run, MulticamRole role, Camera& camera, AutocalInputData& data) const;
  void ReportDrop(std::string_view what, const NodeRun& run) const;

  const DeviceContext& device_context_;
  const std::shared_ptr<AutocalController> controller_;
  const AutocalNodeSpec spec_;
  const bool logs_;
  std::map<uint32_t, Camera> cameras_;  // by number

  std::unique_ptr<AutocalContext> context_;  // while the node runs
  std::shared_ptr<TofContext> ranging_;      // while the node runs; null: not wanted, or no such sensor

  RequestInputPort request_;
  InputPort yuv_image_;
  InputPort ois_;
  InputPort af_;
  InputPort sensor_properties_;
  InputPort shutter_notification_;
};

}  // namespace rezaz
