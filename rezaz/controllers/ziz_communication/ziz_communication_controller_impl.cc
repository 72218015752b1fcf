#include "rezaz/controllers/ziz_communication/ziz_communication_controller_impl.h"

#include <optional>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/controllers/ziz_communication/rezaz_config.pb.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

using rezaz_config::RezazConfig;
using LensFlags = RezazConfig::RezazCameraFlags::RezazLensFlags;

constexpr Duration kSlowQuery = Milliseconds(10);
constexpr uint32_t kPowerModes = 5;
constexpr uint32_t kBinningHints = 3;
constexpr uint32_t kUseCaseHints = 4;

// The provider calls the normal lens "wide".
StatusOr<LensType> ToLensType(rezaz_config::RezazLens lens) {
  switch (lens) {
    case rezaz_config::LENS_WIDE: return LensType::kNormal;
    case rezaz_config::LENS_ULTRAWIDE: return LensType::kWide;
    case rezaz_config::LENS_TELEPHOTO: return LensType::kTele;
    default: return InvalidArgumentError("Invalid lens types received from external service");
  }
}

bool IsValid(uint32_t value, uint32_t count, std::string_view kind) {
  if (value >= count) LOG(WARNING) << "Received invalid " << kind << " value from external service: " << value;
  return value < count;
}

AppConfigHints ToHints(const LensFlags& flags) {
  AppConfigHints hints;
  if (flags.has_thermal_throttle() && IsValid(flags.thermal_throttle(), kPowerModes, "PowerMode")) {
    hints.power_mode_hint = static_cast<PowerMode>(flags.thermal_throttle());
  }
  if (IsValid(flags.request_binning(), kBinningHints, "BinningModeHint")) hints.binning_hint = flags.request_binning();
  if (IsValid(flags.use_case(), kUseCaseHints, "UseCaseHint")) hints.use_case_hint = flags.use_case();
  return hints;
}

// The last entry of a camera holds, and in it the first of a lens.
std::map<uint32_t, std::map<LensType, AppConfigHints>> HintsByCameraAndLens(const RezazConfig& config) {
  std::map<uint32_t, std::map<LensType, AppConfigHints>> cameras;
  for (const RezazConfig::RezazCameraFlags& camera : config.camera_flags()) {
    uint32_t id = 0;
    if (!SimpleAtoi(camera.logical_camera_id(), &id)) continue;
    auto& lenses = cameras[id];
    lenses.clear();
    for (const LensFlags& flags : camera.lens_flags()) {
      if (!flags.has_lens()) continue;
      if (const StatusOr<LensType> type = ToLensType(flags.lens()); type.ok()) {
        lenses.try_emplace(*type, ToHints(flags));
      } else {
        LOG(ERROR) << type.status();
      }
    }
  }
  return cameras;
}

}  // namespace

AppConfigHints ZIZCommunicationControllerImpl::GetAppConfigHints(const CameraId& camera) const {
  const MutexLock lock(hints_mutex_);
  const auto found = hints_.find(camera.GetVorivuCameraHalIdDeprecated());
  return found != hints_.end() ? found->second : AppConfigHints();
}

StatusOr<AppConfigHintMap> ZIZCommunicationControllerImpl::QueryExternalAppConfig(uint32_t camera_id) {
  ASSIGN_OR_RETURN(const std::shared_ptr<Provider> provider, Connect());
  const int64_t start_ns = GetCurrentBootTimeNanos();
  ASSIGN_OR_RETURN(const std::vector<uint8_t> bytes, process_.Ask([=]() -> StatusOr<std::vector<uint8_t>> {
    std::vector<uint8_t> answer;
    const auto result = provider->getConfig(std::to_string(camera_id), &answer);
    if (!result.isOk()) return InternalError("Failed to query external service: " + result.getDescription());
    return answer;
  }));
  if (const Duration spent = Nanoseconds(GetCurrentBootTimeNanos() - start_ns); spent > Stretched(kSlowQuery)) {
    LOG(WARNING) << "Querying external config time exceeded threshold: " << spent;
  }
  RezazConfig config;
  if (!config.ParseFromArray(bytes.data(), bytes.size())) {
    return InvalidArgumentError("Received invalid proto message from external service");
  }
  const auto answer = HintsByCameraAndLens(config);

  const MutexLock lock(hints_mutex_);
  Forget(camera_id);
  for (const auto& [logical_id, lenses] : answer) Store(logical_id, lenses);
  return hints_;
}

void ZIZCommunicationControllerImpl::OnProviderDied(void* self) {
  auto& controller = *static_cast<ZIZCommunicationControllerImpl*>(self);
  const MutexLock lock(controller.connection_mutex_);
  LOG(INFO) << "Flag provider service has died.";
  controller.provider_ = nullptr;
}

StatusOr<std::shared_ptr<ZIZCommunicationControllerImpl::Provider>> ZIZCommunicationControllerImpl::Connect() {
  const MutexLock lock(connection_mutex_);
  if (provider_ != nullptr) return provider_;
  LOG(INFO) << "Service is not connected. Attempting reconnect.";
  const ndk::SpAIBinder binder(AServiceManager_checkService(StrCat(Provider::descriptor, "/default").c_str()));
  std::shared_ptr<Provider> provider = Provider::fromBinder(binder);
  if (provider == nullptr) return InternalError("Failed to connect to service and make new provider.");
  if (AIBinder_linkToDeath(binder.get(), death_recipient_.get(), this) != STATUS_OK) {
    return InternalError("Unable to link to IServiceBinder death notifications.");
  }
  LOG(INFO) << "Successfully reconnected to service.";
  return provider_ = std::move(provider);
}

void ZIZCommunicationControllerImpl::Forget(uint32_t camera_id) {
  const auto camera = cameras_.find(camera_id);
  if (camera == cameras_.end()) return;
  hints_.erase(camera_id);
  for (const CameraId& physical : camera->second) hints_.erase(physical.GetVorivuCameraHalIdDeprecated());
}

void ZIZCommunicationControllerImpl::Store(uint32_t logical_id, const LensHints& lenses) {
  const auto camera = cameras_.find(logical_id);
  if (camera == cameras_.end()) {
    LOG(WARNING) << "Encountered invalid camera id: " << logical_id << " when trying to update configs.";
    return;
  }
  if (camera->second.empty() && default_for_single_cameras_ && !lenses.empty()) {
    hints_[logical_id] = lenses.begin()->second;
    LOG(INFO) << "New external config defaulted for camera id: " << logical_id << ". Config: " << hints_[logical_id];
  }
  for (const CameraId& physical : camera->second) {
    const auto lens = lenses.find(physical.GetModuleSpec().lens_type);
    if (lens == lenses.end()) continue;
    const uint32_t id = physical.GetVorivuCameraHalIdDeprecated();
    hints_[id] = lens->second;
    LOG(INFO) << "New external config for camera: " << id << "(" << CameraIdToString(physical) << ")" << lens->second;
  }
}

}  // namespace rezaz
