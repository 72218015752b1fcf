#include "rezaz/controllers/external_3a/external_auto_focus_controller_proxy.h"

#include <utility>

#include "platform/algorithms/z3a/focus_stats_configs.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/controllers/external_3a/external_auto_focus_context.h"

namespace rezaz {
namespace {

constexpr Property<bool> kParseArguments{"vendor.camera.debug.project_skerl_parse_af_arguments", true,
                                         "false: the focus algorithm gets neither statistics nor regions"};
constexpr Property<bool> kParseOutputArguments{
    "vendor.camera.debug.project_skerl_parse_af_output_arguments", false,
    "subjects that the focus algorithm wants tracked are mapped for tracking, and phase detection is left alone in "
    "frames that throttling skips"};

constexpr std::string_view kProxyName = "ExternalAutoFocusControllerProxy";
constexpr Duration kLongSetFocusThreshold = Microseconds(500);

}  // namespace

ExternalAutoFocusControllerProxy::ExternalAutoFocusControllerProxy(
    std::shared_ptr<CoordinatorInterface> coordinator_interface, std::shared_ptr<Z3aParserController> parser_controller,
    std::shared_ptr<Multicam3aController> multicam_controller, const std::vector<uint32_t>& cameras)
    : coordinator_interface_(std::move(coordinator_interface)),
      parser_controller_(std::move(parser_controller)),
      multicam_controller_(std::move(multicam_controller)),
      instances_("GetAFInstance",
                 [this](uint32_t camera_id) {
                   return coordinator_interface_->CreateAfInstance(camera_id, multicam_controller_ == nullptr);
                 }),
      parse_af_arguments_(kParseArguments.Get()),
      parse_af_output_arguments_(kParseOutputArguments.Get()) {
  CHECK(coordinator_interface_ != nullptr);
  for (const Status& status : instances_.CreateAll(cameras))
    LOG(WARNING) << "Failed to create new AF interface: " << status;
}

AfCharacteristics ExternalAutoFocusControllerProxy::GetDefaultStatsConfig(const ModuleSpec& module) {
  return coordinator_interface_->GetAfCharacteristics(module);
}

StatsWindowParams ExternalAutoFocusControllerProxy::GetAfParams(const ModuleSpec& module, int32_t batch_size) {
  return coordinator_interface_->GetAfParams(module, batch_size);
}

StatusOr<std::unique_ptr<AutoFocusContext>> ExternalAutoFocusControllerProxy::ConfigureForSession(
    const ControllerRequirements& requirements, const AfConfigData& config) {
  ASSIGN_OR_RETURN(const uint32_t camera_id, GetSessionCamera(kProxyName, requirements));
  const AfSessionInfo info = GetSessionInfo(camera_id);
  ASSIGN_OR_RETURN(AfInterface* const instance, instances_.Configure(camera_id, config, info));
  LOG(INFO) << kProxyName << " [" << GetName() << "]" << ": Creating context for camera " << camera_id
            << "; long query warning threshold " << ExternalAutoFocusContext::kLongQueryThreshold
            << "; long set focus warning threshold " << kLongSetFocusThreshold << "; last session lens position "
            << (info.lens_position ? std::to_string(*info.lens_position) : "null");
  return std::make_unique<ExternalAutoFocusContext>(*this, *instance, camera_id, requirements, config);
}

void ExternalAutoFocusControllerProxy::NotifyCaptureSessionOpen(const CameraId& camera, uint64_t) {
  coordinator_interface_->NotifyAfSessionOpen(camera.GetModuleSpec());
}

void ExternalAutoFocusControllerProxy::NotifyCaptureSessionClose(const CameraId& camera) {
  coordinator_interface_->NotifyAfSessionClose(camera.GetModuleSpec());
}

std::unique_ptr<CdafStatsConfigV1> ExternalAutoFocusControllerProxy::GetDefaultCdafStatsConfig() {
  return std::make_unique<CdafStatsConfigV1>(z3a::MakeDefaultCdafConfig());
}

std::unique_ptr<rezaz_api::PdafStatsConfig> ExternalAutoFocusControllerProxy::GetDefaultPdafConfig(Size image_size) {
  return std::make_unique<rezaz_api::PdafStatsConfig>(z3a::MakeDefaultPdafConfig(image_size));
}

std::unique_ptr<rezaz_api::PdafStatsConfig> ExternalAutoFocusControllerProxy::GetDefaultPdafWindowConfig() {
  return std::make_unique<rezaz_api::PdafStatsConfig>(z3a::MakeDefaultPdafWindowConfig());
}

int32_t ExternalAutoFocusControllerProxy::GetMaxMotionSensorWindowSize() const { return kEarlyMotionFrames; }

StatusOr<std::unique_ptr<AlgorithmTelemeter>> ExternalAutoFocusControllerProxy::QueryAfInstance(
    const ControllerRequirements& requirements) {
  ASSIGN_OR_RETURN(const uint32_t camera_id, GetSessionCamera(kProxyName, requirements));
  ASSIGN_OR_RETURN(AfInterface* const instance, instances_.GetOrCreate(camera_id));
  return instance->QueryAfInstance(camera_id);
}

AfSessionInfo ExternalAutoFocusControllerProxy::GetSessionInfo(uint32_t camera_id) {
  const MutexLock lock(session_info_mutex_);
  const auto found = last_lens_positions_.find(camera_id);
  return {session_state_, found != last_lens_positions_.end() ? std::optional(found->second) : std::nullopt};
}

void ExternalAutoFocusControllerProxy::StoreSessionInfo(uint32_t camera_id, AfSessionInfo info) {
  const MutexLock lock(session_info_mutex_);
  session_state_.swap(info.session_state);
  if (info.lens_position) last_lens_positions_[camera_id] = *info.lens_position;
}

}  // namespace rezaz
