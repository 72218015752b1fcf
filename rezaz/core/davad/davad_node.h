// Sends the lens-shading tables of each batch of one camera, as the dynamic correction makes them from the batch's
// tuning and the newest statistics. It never waits for those.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/controllers/davad/davad_controller.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class DeviceContext;

class DavadNode : public Node {
 public:
  struct Spec {
    bool use_tuning_point_set = true;  // without it the camera keeps the tables that it had last
    int32_t window_size = 1;           // frames that share one set of tables
    bool enable_dump = false;
    bool realtime_priority = false;
  };

  static StatusOr<std::shared_ptr<DavadNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                   const Spec& spec, const CameraId& camera_id);

  DavadNode(std::string_view name, std::shared_ptr<DavadController> controller,
            std::shared_ptr<PowerThrottleController> throttle, const Spec& spec, const CameraId& camera_id);

  // What the frames show of the sensor's output; must be assigned before the start.
  Deferrable<RegionOfInterest>& sensor_roi() { return sensor_roi_; }

  // Where that output lies in the active array, if the tables span more than it.
  void set_pixel_array_roi(const RegionOfInterest& roi) { pixel_array_roi_ = roi; }

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy power_mode() { return ProxyOf(this, power_mode_); }
  InputProxy lsc_stats() { return ProxyOf(this, lsc_stats_); }
  InputProxy tuning_point_set() { return ProxyOf(this, tuning_point_set_); }

  OutputProxy lsc_tuning() { return ProxyOf(this, lsc_tuning_); }
  OutputProxy factored_lsc_tuning() { return ProxyOf(this, factored_lsc_tuning_); }
  OutputProxy factored_lsc_residual() { return ProxyOf(this, factored_lsc_residual_); }
  OutputProxy davad_node_dump_data() { return ProxyOf(this, dump_data_); }

  std::string GetClassName() const override { return "DavadNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status StartImpl() override;
  Status StopImpl() override;

  Status ProcessRequest(NodeRun& run);
  DavadControllerInput AssembleInput(const NodeRun& run);
  std::shared_ptr<CamDataDump> MakeDump(const DavadControllerOutput& output) const;

  const std::shared_ptr<DavadController> controller_;
  const Spec spec_;
  const std::string camera_name_;
  Deferrable<RegionOfInterest> sensor_roi_;
  std::optional<RegionOfInterest> pixel_array_roi_;

  RequestInputPort request_;
  InputPort power_mode_;
  TypedInputPort<LscStats> lsc_stats_;
  TypedInputPort<TuningPointSet> tuning_point_set_;
  TypedOutputPort<DavadLscTuning> lsc_tuning_{"lsc_tuning", request_};
  TypedOutputPort<DavadLscTuning> factored_lsc_tuning_{"factored_lsc_tuning", request_};
  TypedOutputPort<FactoredLscResidual> factored_lsc_residual_{"factored_lsc_residual", request_};
  TypedOutputPort<CamDataDump> dump_data_{"davad_node_dump_data", request_};

  EffectivePowerMode current_power_mode_;
  std::shared_ptr<DavadContext> context_;  // from start to stop
};

}  // namespace rezaz
