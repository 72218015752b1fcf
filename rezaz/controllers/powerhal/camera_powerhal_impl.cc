#include "rezaz/controllers/powerhal/camera_powerhal_impl.h"

#include <algorithm>
#include <set>
#include <string>
#include <vector>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

using aidl::android::hardware::power::IPower;

constexpr int32_t kCancel = -1;
constexpr int32_t kBoostAfterStreamingMs = 1000;
constexpr Duration kLongestStart = Seconds(10);  // of the service, as the phone starts
constexpr uint64_t kAllModes = (uint64_t{1} << std::size(kStreamingModeNames)) - 1;
constexpr uint64_t kVideoCall = StreamingModeBit(StreamingMode::kVideoCall);

std::vector<std::string> NamesOf(uint64_t modes) {
  std::vector<std::string> names;
  for (size_t mode = static_cast<size_t>(StreamingMode::kStandard); mode < std::size(kStreamingModeNames); ++mode) {
    if (modes >> mode & 1) names.emplace_back(kStreamingModeNames[mode]);
  }
  return names;
}

}  // namespace

CameraPowerHalImpl::CameraPowerHalImpl() {
  const MutexLock lock(mutex_);
  Connect(kLongestStart);
}

CameraPowerHalImpl::~CameraPowerHalImpl() = default;

void CameraPowerHalImpl::SetPowerBoost(std::string_view name, int32_t duration_ms) {
  if (std::ranges::find(kBoostNames, name) == std::end(kBoostNames)) {
    LOG(WARNING) << "Bad power boost: " << name;
    return;
  }
  if (duration_ms >= 0) LOG(INFO) << "SetPowerBoost Trigger " << name << " for " << duration_ms << "ms";
  const MutexLock lock(mutex_);
  if (EnsureConnected() && !SetBoost(name, duration_ms)) {
    LOG(WARNING) << "Failed to Set power boost: " << name;
  }
}

void CameraPowerHalImpl::CancelPowerBoost(std::string_view name) {
  LOG(INFO) << "CancelPowerBoost " << name;
  SetPowerBoost(name, kCancel);
}

bool CameraPowerHalImpl::IsBoostSupported(std::string_view name) {
  const MutexLock lock(mutex_);
  const auto supported = std::make_shared<bool>(false);
  const auto ask = [=, name = std::string(name)](IPowerExt& power) {
    return power.isBoostSupported(name, supported.get());
  };
  if (extension_ != nullptr && Call(ask)) return *supported;
  LOG(WARNING) << "Failed check whether the boost is supported.";
  return true;
}

void CameraPowerHalImpl::SetPowerStreamingMode(uint64_t modes) {
  const MutexLock lock(mutex_);
  modes &= kAllModes;
  if (modes == 0 || !EnsureConnected()) return;
  if ((modes & kVideoCall) != 0 && !video_call_supported_) {
    modes = (modes & ~kVideoCall) | StreamingModeBit(StreamingMode::kStandard);
  }
  if (modes == streaming_modes_) return;
  if (!UnsetModes()) {
    LOG(WARNING) << "Failed to unset previous mode";
    return;
  }
  // Noted first, so that those which went on before a failure are switched off in the end.
  streaming_modes_ = modes;
  for (const std::string& name : NamesOf(modes)) {
    LOG(INFO) << "SetPowerStreamingMode " << name << " mode";
    if (SetMode(name, true)) continue;
    LOG(WARNING) << "Failed to set streaming mode: " << name;
    if (process_.Check().ok()) Disconnect();
    return;
  }
}

void CameraPowerHalImpl::UnsetPowerStreamingMode() {
  const MutexLock lock(mutex_);
  UnsetModes();
}

uint64_t CameraPowerHalImpl::GetPowerStreamingMode() {
  const MutexLock lock(mutex_);
  return streaming_modes_;
}

void CameraPowerHalImpl::OnServiceDied(void* self) {
  auto& client = *static_cast<CameraPowerHalImpl*>(self);
  LOG(INFO) << "PowerHal service has died and will require reconnection.";
  const MutexLock lock(client.mutex_);
  client.Disconnect();
}

bool CameraPowerHalImpl::EnsureConnected() {
  if (extension_ != nullptr || Connect()) return true;
  LOG(WARNING) << "Failed to connect to powerHAL";
  return false;
}

bool CameraPowerHalImpl::Connect(Duration limit) {
  const auto find = []() -> StatusOr<std::shared_ptr<IPowerExt>> {
    const std::string instance = std::string(IPower::descriptor) + "/default";
    const ndk::SpAIBinder service(AServiceManager_waitForService(instance.c_str()));
    AIBinder* extension = nullptr;
    if (service.get() != nullptr) AIBinder_getExtension(service.get(), &extension);
    return IPowerExt::fromBinder(ndk::SpAIBinder(extension));
  };
  extension_ = process_.Ask(find, limit).value_or(nullptr);
  if (extension_ == nullptr) {
    LOG(WARNING) << "Failed to connect to powerHAL from binder";
    return false;
  }
  if (AIBinder_linkToDeath(extension_->asBinder().get(), death_recipient_.get(), this) != STATUS_OK) {
    LOG(WARNING) << "Failed to register AIDL death notification!";
    extension_ = nullptr;
    return false;
  }
  if (!CleanUpHints()) {
    Disconnect();
    return false;
  }
  LOG(VERBOSE) << "Successfully connected to PowerHal service.";
  return true;
}

bool CameraPowerHalImpl::CleanUpHints() {
  const std::string video_call(StreamingModeToString(StreamingMode::kVideoCall));
  const auto supported = std::make_shared<bool>(false);
  if (!Call([=](IPowerExt& power) { return power.isModeSupported(video_call, supported.get()); })) {
    LOG(WARNING) << "Failed to check supported mode: " << video_call;
    return false;
  }
  video_call_supported_ = *supported;
  for (const std::string& name : NamesOf(video_call_supported_ ? kAllModes : kAllModes & ~kVideoCall)) {
    if (!SetMode(name, false)) {
      LOG(WARNING) << "Failed to clean up mode: " << name;
      return false;
    }
    LOG(INFO) << "cleaned up mode: " << name;
  }
  streaming_modes_ = 0;
  for (const std::string& name : std::set<std::string>(std::begin(kBoostNames), std::end(kBoostNames))) {
    if (!SetBoost(name, kCancel)) {
      LOG(WARNING) << "Failed to set power boost: " << name;
      return false;
    }
    LOG(INFO) << "cleaned power boost mode: " << name;
  }
  return true;
}

void CameraPowerHalImpl::Disconnect() {
  if (extension_ != nullptr) AIBinder_unlinkToDeath(extension_->asBinder().get(), death_recipient_.get(), this);
  extension_ = nullptr;
}

bool CameraPowerHalImpl::Call(std::function<ndk::ScopedAStatus(IPowerExt&)> call, bool ends_hint) {
  const auto make = [extension = extension_, call = std::move(call)] {
    const ndk::ScopedAStatus status = call(*extension);
    return status.isOk() ? OkStatus() : InternalError(status.getDescription());
  };
  if (!ends_hint) return process_.Ask(make).ok();
  const Status status = process_.Tell(make, Peer::kLimit, Peer::kLimit);
  return status.ok() || status.code() == StatusCode::kUnavailable;  // it gets the call when it comes to
}

bool CameraPowerHalImpl::SetBoost(std::string_view name, int32_t duration_ms) {
  return Call([=, name = std::string(name)](IPowerExt& power) { return power.setBoost(name, duration_ms); },
              /*ends_hint=*/duration_ms < 0);
}

bool CameraPowerHalImpl::SetMode(const std::string& name, bool on) {
  return Call([=](IPowerExt& power) { return power.setMode(name, on); }, /*ends_hint=*/!on);
}

bool CameraPowerHalImpl::UnsetModes() {
  if (streaming_modes_ == 0) return true;
  if (!EnsureConnected()) return false;
  for (const std::string& name : NamesOf(streaming_modes_)) {
    LOG(INFO) << name << " mode unset";
    if (SetMode(name, false)) continue;
    LOG(WARNING) << "Failed to unset streaming mode: " << name;
    Disconnect();
    return false;
  }
  SetBoost(BoostModeToString(BoostMode::kLaunch), kBoostAfterStreamingMs);
  streaming_modes_ = 0;
  return true;
}

}  // namespace rezaz
