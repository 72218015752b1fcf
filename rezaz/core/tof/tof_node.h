// Puts the ranging sensor's latest distances into each result, and sets up the sensor's zones as the session asks.
#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "rezaz/controllers/tof/tof_controller.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {

class DeviceContext;

struct TofSessionZoneConfig {
  std::optional<int32_t> zone_mode = {};  // 1 to 4: a preset; 5: the one mode of a sensor with fixed zones; 0: none
  std::optional<int32_t> value_b_override = {};
  std::optional<int32_t> value_a_override = {};
  bool ranging_distance_experimental_usage = false;
};

// None when the sensor is to stay as it is; InvalidArgument for what it cannot do.
StatusOr<std::optional<LdafParams>> MakeLdafParams(const TofSessionZoneConfig& config, TofSensorKind kind);

class TofNode : public Node {
 public:
  static StatusOr<std::shared_ptr<TofNode>> Make(std::string_view name, const CameraId& camera_id,
                                                 const DeviceContext& device_context,
                                                 const TofSessionZoneConfig& config);
  TofNode(std::string_view name, const CameraId& camera_id, std::shared_ptr<TofController> tof_controller,
          std::optional<LdafParams> params, bool experimental_usage);

  InputProxy request() { return ProxyOf(this, request_); }
  OutputProxy response_metadata() { return ProxyOf(this, response_metadata_); }

  std::string GetClassName() const override { return "TofNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status StartImpl() override;
  Status StopImpl() override;

  const CameraId camera_id_;
  const std::shared_ptr<TofController> tof_controller_;
  const std::optional<LdafParams> params_;
  const bool experimental_usage_;

  RequestInputPort request_{"request", MetadataAccessList(absl::flat_hash_set<uint32_t>())};
  TypedOutputPort<SharedMetadataSource> response_metadata_{"response_metadata", request_};

  std::shared_ptr<TofContext> tof_context_;  // from the start to the stop
};

}  // namespace rezaz
