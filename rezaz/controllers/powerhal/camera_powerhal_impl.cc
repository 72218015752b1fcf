/*
 * Turns boosts and streaming modes into calls to the power service. The public methods check their
 * input, wrap the work in a closure and hand it to process_, which runs the closures one at a time
 * on a shared Connection. The Connection owns the binder, connects on demand and remembers both
 * the modes that are wanted and those that may be on. After a lost connection it first clears
 * every hint and then restores the wanted modes, so callers need not repeat them.
 */
#include "rezaz/controllers/powerhal/camera_powerhal_impl.h"

#include <algorithm>
#include <set>
#include <string>
#include <vector>

#include "platform/android/services/power.h"
#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

using aidl::android::hardware::power::IPower;
using aidl::vorivu::hardware::power::extension::orlex::IPowerExt;

// Any negative duration cancels; this is the one that is sent from here.
constexpr int32_t kCancel = -1;
constexpr int32_t kBoostAfterStreamingMs = 1000;
constexpr Duration kLongestStart = Seconds(10);  // of the service, as the phone starts
// One bit for each name: 12 names give 0xFFF. Bits above that have no name to send.
constexpr uint64_t kAllModes = (uint64_t{1} << std::size(kStreamingModeNames)) - 1;
constexpr uint64_t kVideoCall = StreamingModeBit(StreamingMode::kVideoCall);

// Bit n stands for name n, so 0b110 gives the standard and the high streaming mode, in that order.
// The loop starts after NONE, which is no mode of the service.
std::vector<std::string> NamesOf(uint64_t modes) {
  std::vector<std::string> names;
  for (size_t mode = static_cast<size_t>(StreamingMode::kStandard); mode < std::size(kStreamingModeNames); ++mode) {
    if (modes >> mode & 1) names.emplace_back(kStreamingModeNames[mode]);
  }
  return names;
}

}  // namespace

// What the calls of the service work on, one at a time.
class CameraPowerHalImpl::Connection {
 public:
  ~Connection() { Disconnect(); }

  bool Connect();
  void SetBoost(const std::string& name, int32_t duration_ms);
  // Does not connect: it is const and gives an error while there is no connection.
  StatusOr<bool> IsBoostSupported(const std::string& name) const;
  // None: all off.
  void SetModes(uint64_t modes);

 private:
  static void OnServiceDied(void* self);

  bool EnsureConnected();
  void Disconnect();
  bool CleanUpHints();
  bool UnsetModes();

  // Null while there is no connection.
  std::shared_ptr<IPowerExt> extension_;
  // What was last asked for, kept through failures so that Connect can restore it.
  uint64_t wanted_modes_ = 0;
  uint64_t modes_ = 0;  // that may be on
  bool video_call_supported_ = false;
  // Atomic because the death notice sets it on a binder thread, while the rest belongs to the
  // calls in process_.
  std::atomic<bool> has_died_ = false;
  // The last member: its end waits for a death notice that is being delivered.
  const ndk::ScopedAIBinder_DeathRecipient death_recipient_{AIBinder_DeathRecipient_new(OnServiceDied)};
};

CameraPowerHalImpl::CameraPowerHalImpl() : connection_(std::make_shared<Connection>()) {
  // The closure shares ownership of the connection, so a call that still runs when the client goes
  // away has something to work on.
  const auto connect = [connection = connection_] {
    connection->Connect();
    return OkStatus();
  };
  process_.Tell(connect, kLongestStart, kLongestStart).IgnoreError();
}

CameraPowerHalImpl::~CameraPowerHalImpl() = default;

void CameraPowerHalImpl::Send(std::function<void(Connection&)> hint, bool ends_others) {
  // An ending hint goes out in any case, or a boost without a time limit could stay on.
  if (!ends_others && !process_.Check().ok()) return;
  const auto send = [connection = connection_, hint = std::move(hint)] {
    hint(*connection);
    return OkStatus();
  };
  process_.Tell(send, /*patience=*/ZeroDuration(), Peer::kLimit).IgnoreError();
}

void CameraPowerHalImpl::AwaitHints() {
  // Tasks run in order, so an answer to this empty one means that those before it are done.
  process_.Ask([] { return OkStatus(); }).IgnoreError();
}

void CameraPowerHalImpl::SetPowerBoost(std::string_view name, int32_t duration_ms) {
  if (std::ranges::find(kBoostNames, name) == std::end(kBoostNames)) {
    LOG(WARNING) << "Bad power boost: " << name;
    return;
  }
  if (duration_ms >= 0) LOG(INFO) << "SetPowerBoost Trigger " << name << " for " << duration_ms << "ms";
  // The name is copied, since the caller's view may be gone by the time the closure runs.
  Send([=, name = std::string(name)](Connection& connection) { connection.SetBoost(name, duration_ms); },
       /*ends_others=*/duration_ms < 0);
}

void CameraPowerHalImpl::CancelPowerBoost(std::string_view name) {
  LOG(INFO) << "CancelPowerBoost " << name;
  SetPowerBoost(name, kCancel);
}

bool CameraPowerHalImpl::IsBoostSupported(std::string_view name) {
  const auto ask = [connection = connection_, name = std::string(name)] { return connection->IsBoostSupported(name); };
  const StatusOr<bool> supported = process_.Ask(ask);
  if (!supported.ok()) LOG(WARNING) << "Failed check whether the boost is supported.";
  return supported.value_or(true);
}

void CameraPowerHalImpl::SetPowerStreamingMode(uint64_t modes) {
  // A set with only unknown bits becomes empty here and so changes nothing.
  modes &= kAllModes;
  if (modes == 0) return;
  const MutexLock lock(modes_mutex_);
  streaming_modes_ = modes;
  Send([modes](Connection& connection) { connection.SetModes(modes); });
}

void CameraPowerHalImpl::UnsetPowerStreamingMode() {
  const MutexLock lock(modes_mutex_);
  // A second call in a row finds 0 and sends nothing.
  if (streaming_modes_.exchange(0) == 0) return;
  Send([](Connection& connection) { connection.SetModes(0); }, /*ends_others=*/true);
}

void CameraPowerHalImpl::Connection::OnServiceDied(void* self) {
  LOG(INFO) << "PowerHal service has died and will require reconnection.";
  // Sets only the flag. The connection may be in use on another thread, so the next hint drops it
  // in EnsureConnected.
  static_cast<Connection*>(self)->has_died_ = true;
}

bool CameraPowerHalImpl::Connection::EnsureConnected() {
  if (has_died_.exchange(false)) Disconnect();
  if (extension_ != nullptr || Connect()) return true;
  LOG(WARNING) << "Failed to connect to powerHAL";
  return false;
}

bool CameraPowerHalImpl::Connection::Connect() {
  const std::string instance = std::string(IPower::descriptor) + "/default";
  const ndk::SpAIBinder service(AServiceManager_waitForService(instance.c_str()));
  // The extension comes with a reference that the SpAIBinder below takes over. If there is no
  // service or no extension it stays null, and so does extension_.
  AIBinder* extension = nullptr;
  if (service.get() != nullptr) AIBinder_getExtension(service.get(), &extension);
  extension_ = IPowerExt::fromBinder(ndk::SpAIBinder(extension));
  if (extension_ == nullptr) {
    LOG(WARNING) << "Failed to connect to powerHAL from binder";
    return false;
  }
  if (AIBinder_linkToDeath(extension_->asBinder().get(), death_recipient_.get(), this) != STATUS_OK) {
    LOG(WARNING) << "Failed to register AIDL death notification!";
    // Nothing is linked yet, so there is nothing for Disconnect to undo.
    extension_ = nullptr;
    return false;
  }
  // Has to come before SetModes: it sets modes_ to 0, without which modes from before the loss
  // would look as if they were still on.
  if (!CleanUpHints()) {
    Disconnect();
    return false;
  }
  LOG(VERBOSE) << "Successfully connected to PowerHal service.";
  SetModes(wanted_modes_);  // of the cameras that stream
  // SetModes drops the connection when a mode fails, so success is judged only now.
  return extension_ != nullptr;
}

bool CameraPowerHalImpl::Connection::CleanUpHints() {
  const std::string video_call(StreamingModeToString(StreamingMode::kVideoCall));
  // Asked on every connection, as the loop below leaves the video-call mode out where it is not
  // supported.
  if (!extension_->isModeSupported(video_call, &video_call_supported_).isOk()) {
    LOG(WARNING) << "Failed to check supported mode: " << video_call;
    return false;
  }
  for (const std::string& name : NamesOf(video_call_supported_ ? kAllModes : kAllModes & ~kVideoCall)) {
    if (!extension_->setMode(name, false).isOk()) {
      LOG(WARNING) << "Failed to clean up mode: " << name;
      return false;
    }
    LOG(INFO) << "cleaned up mode: " << name;
  }
  modes_ = 0;
  for (const std::string& name : std::set<std::string>(std::begin(kBoostNames), std::end(kBoostNames))) {
    if (!extension_->setBoost(name, kCancel).isOk()) {
      LOG(WARNING) << "Failed to set power boost: " << name;
      return false;
    }
    LOG(INFO) << "cleaned power boost mode: " << name;
  }
  return true;
}

void CameraPowerHalImpl::Connection::Disconnect() {
  // Unlinked while the binder is still held, and before this object can go away, since the notice
  // carries a pointer to it. modes_ stays as it is until the next clean-up.
  if (extension_ != nullptr) AIBinder_unlinkToDeath(extension_->asBinder().get(), death_recipient_.get(), this);
  extension_ = nullptr;
}

void CameraPowerHalImpl::Connection::SetBoost(const std::string& name, int32_t duration_ms) {
  if (EnsureConnected() && !extension_->setBoost(name, duration_ms).isOk()) {
    LOG(WARNING) << "Failed to Set power boost: " << name;
  }
}

StatusOr<bool> CameraPowerHalImpl::Connection::IsBoostSupported(const std::string& name) const {
  bool supported = false;
  if (extension_ != nullptr && extension_->isBoostSupported(name, &supported).isOk()) return supported;
  return InternalError("The power service does not say");
}

void CameraPowerHalImpl::Connection::SetModes(uint64_t modes) {
  // Stored before any return, so that a set that cannot be sent now is restored by the next
  // Connect.
  wanted_modes_ = modes;
  // Switching off what is not on is no reason to connect.
  if ((modes == 0 && modes_ == 0) || !EnsureConnected()) return;
  // Known only once connected. A lone video call becomes the standard mode, while wanted_modes_
  // keeps the video call for a later service that may support it.
  if ((modes & kVideoCall) != 0 && !video_call_supported_) {
    modes = (modes & ~kVideoCall) | StreamingModeBit(StreamingMode::kStandard);
  }
  if (modes == modes_) return;  // also when the connection has just set them
  if (!UnsetModes()) {
    LOG(WARNING) << "Failed to unset previous mode";
    return;
  }
  // Noted first, so that those which went on before a failure are switched off in the end.
  modes_ = modes;
  for (const std::string& name : NamesOf(modes)) {
    LOG(INFO) << "SetPowerStreamingMode " << name << " mode";
    if (extension_->setMode(name, true).isOk()) continue;
    LOG(WARNING) << "Failed to set streaming mode: " << name;
    // The next hint then connects again, which clears the modes that did go on and tries the
    // wanted ones anew.
    Disconnect();
    return;
  }
}

bool CameraPowerHalImpl::Connection::UnsetModes() {
  if (modes_ == 0) return true;
  for (const std::string& name : NamesOf(modes_)) {
    LOG(INFO) << name << " mode unset";
    if (extension_->setMode(name, false).isOk()) continue;
    LOG(WARNING) << "Failed to unset streaming mode: " << name;
    Disconnect();
    return false;
  }
  // Also sent when one set replaces another, not just at the end of streaming. Its result is
  // ignored, as the modes are already off.
  extension_->setBoost(std::string(BoostModeToString(BoostMode::kLaunch)), kBoostAfterStreamingMs);
  modes_ = 0;
  return true;
}

}  // namespace rezaz
