/*
 * Turns the session's zone settings into sensor parameters once, when the node is made, then
 * answers requests with metadata that carries the sensor's current distances. Whether parameters
 * exist decides at start if the node asks to own the sensor's configuration and sends one.
 * Starting acquires the context through which distances are read and stopping drops it, so
 * requests can be processed only between the two.
 */
#include "rezaz/core/tof/tof_node.h"

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

constexpr int32_t kFixedZonesMode = 5;
constexpr int32_t kValueC = 3;
constexpr size_t kMaxRangingDistanceTagOutputSize = 64;

// By zone mode, from 1.
constexpr TofZoneConfig kPresets[] = {
    {0, 15, 15000, kValueC, {4, 2, 36, 34, 18, 20}},
    {1, 15, 15000, kValueC, {4, 2, 36, 34, 18, 20}},
    {2, 30, 5000, kValueC, {4, 2, 5, 8, 0, 2}},
    {3, 30, 5000, kValueC, {4, 2, 5, 8, 0, 2}},
};

// None while nothing is measured.
std::optional<std::vector<float>> GetDistances(const RangingResults& results) {
  // A valid grid wins over the single target, even when it yields an empty list.
  // metadata_payload_size says how many targets to take and skip is the stride between them: 4 and
  // 2 pick indices 0, 2, 4 and 6. The size is capped at 64, and the second loop condition keeps
  // the index inside targets, so a skip of 100 over 136 targets ends after indices 0 and 100.
  if (const RangingResults::MultiTarget& grid = results.multi_target; grid.valid) {
    std::vector<float> distances;
    const size_t count = std::min<size_t>(grid.metadata_payload_size, kMaxRangingDistanceTagOutputSize);
    for (size_t i = 0; i < count && i * grid.skip < grid.targets.size(); ++i) {
      distances.push_back(grid.targets[i * grid.skip].distance);
    }
    return distances;
  }
  // Without a grid, the first zone alone stands for the whole measurement.
  if (!results.single_target.valid || results.single_target.zones.empty()) return std::nullopt;
  return std::vector{static_cast<float>(results.single_target.zones.front().distance)};
}

}  // namespace

StatusOr<std::optional<LdafParams>> MakeLdafParams(const TofSessionZoneConfig& config, TofSensorKind kind) {
  const bool overrides = config.value_a_override || config.value_b_override;
  const int32_t mode = config.zone_mode.value_or(0);
  if (mode == 0 && !overrides) return std::nullopt;
  const bool has_fixed_zones = kind == TofSensorKind::kFixedZones;
  // Mode 5 and a sensor with fixed zones require each other: mode 5 on a configurable sensor
  // fails, and so does mode 1 on a fixed one. An unset mode passes here.
  if (config.zone_mode && (mode == kFixedZonesMode) != has_fixed_zones) {
    return InvalidArgumentError("invalid session zone configuration");
  }
  if (has_fixed_zones && overrides) return InvalidArgumentError("contains unsupported configuration");
  // Nothing can be set on fixed zones, so the node will not claim the configuration.
  if (has_fixed_zones) return std::nullopt;

  TofZoneConfig zones;
  if (config.zone_mode) {
    // Mode 3 takes kPresets[2]. A mode beyond the table, such as 7, is no error: preset_index
    // stays unset, and value_c is still filled in below.
    if (mode >= 1 && mode <= std::ssize(kPresets)) zones = kPresets[mode - 1];
    if (config.value_a_override) zones.value_a = config.value_a_override;
    if (config.value_b_override) zones.value_b = config.value_b_override;
    zones.value_c = kValueC;
  }
  return LdafParams{.zone_config = zones};
}

StatusOr<std::shared_ptr<TofNode>> TofNode::Make(std::string_view name, const CameraId& camera_id,
                                                 const DeviceContext& device_context,
                                                 const TofSessionZoneConfig& config) {
  const PerfTrace trace(0, "TofNode::Make");
  ASSIGN_OR_RETURN(const auto tof, device_context.GetController<TofController>(),
                   name << " failed to get TofController from device_context.");
  ASSIGN_OR_RETURN(const auto params, MakeLdafParams(config, tof->GetRangingCapability()),
                   "failed to create ldaf params for tof node");
  return std::make_shared<TofNode>(name, camera_id, tof, params, config.ranging_distance_experimental_usage);
}

TofNode::TofNode(std::string_view name, const CameraId& camera_id, std::shared_ptr<TofController> tof_controller,
                 std::optional<LdafParams> params, bool experimental_usage)
    : Node(name, /*instance_parallelizable=*/true),
      camera_id_(camera_id),
      tof_controller_(std::move(tof_controller)),
      params_(params),
      experimental_usage_(experimental_usage) {
  AddInputGroup({&request_}, {&response_metadata_});
}

Status TofNode::StartImpl() {
  ASSIGN_OR_RETURN(auto context,
                   tof_controller_->AcquireContext({.is_configuration_owner = params_.has_value(),
                                                    .ranging_distance_experimental_app_usage = experimental_usage_}),
                   "failed to acquire tof context");
  if (params_) RETURN_IF_ERROR(Annotate(context->SetTofConfig(*params_), "failed to set tof config"));
  // Kept only once the configuration is accepted. On an early return the local context is dropped,
  // so a node that failed to start does not hold the sensor.
  tof_context_ = std::move(context);
  return OkStatus();
}

Status TofNode::StopImpl() {
  tof_context_.reset();
  return OkStatus();
}

Status TofNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  if (run.Get(request_) == nullptr) return run.Finish();
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  const std::shared_ptr<RangingResults> results = tof_context_->GetRangingResults();
  // Missing results and results without a measurement end alike: the tag is left out, but the
  // metadata is still sent.
  if (const auto distances = results != nullptr ? GetDistances(*results) : std::nullopt) {
    UpdateMetadataOrDie(rezaz_vendor_tags::kRangingDistances, *distances, metadata.get());
  } else {
    LOG_EVERY_N_SEC(INFO, 5) << "ldaf_data is empty";
  }
  run.Send(response_metadata_, SharedMetadataSource(camera_id_, std::move(metadata)));
  return run.Finish();
}

}  // namespace rezaz
