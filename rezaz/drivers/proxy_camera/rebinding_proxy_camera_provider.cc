#include "rezaz/drivers/proxy_camera/rebinding_proxy_camera_provider.h"

#include <pthread.h>

#include <string>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

using aidl::com::vorivu::orlex::camera::services::binder::BnServiceConnection;
using ndk::ScopedAStatus;
using rezaz_api::CameraDeviceStatus;

// The class of the application that serves the remote cameras.
constexpr char kProviderServiceName[] = "com.vorivu.orlex.camera.connectivity.RemoteCameraProviderService";

Status NotBoundError() { return UnavailableError("Not bound to ICameraProvider service"); }

}  // namespace

// The service may keep it, and call it, when the provider is gone.
class RebindingProxyCameraProvider::Connection : public BnServiceConnection {
 public:
  explicit Connection(std::weak_ptr<RebindingProxyCameraProvider> provider) : provider_(std::move(provider)) {}

  ScopedAStatus onBindingDied() override {
    LOG(INFO) << "ICameraProvider binding died";  // the end of the connection is reported apart
    return ScopedAStatus::ok();
  }
  ScopedAStatus onNullBinding() override {
    LOG(INFO) << "Null binding to ICameraProvider";
    return Tell([](RebindingProxyCameraProvider& provider) { provider.OnNullBinding(); });
  }
  ScopedAStatus onServiceConnected(const ndk::SpAIBinder& service) override {
    LOG(INFO) << "Connected to ICameraProvider";
    return Tell([&](RebindingProxyCameraProvider& provider) { provider.OnServiceConnected(service); });
  }
  ScopedAStatus onServiceDisconnected() override {
    LOG(INFO) << "Disconnected from ICameraProvider";
    return Tell([](RebindingProxyCameraProvider& provider) { provider.OnServiceDisconnected(); });
  }

 private:
  template <typename Event>
  ScopedAStatus Tell(Event event) {
    if (const auto provider = provider_.lock()) {
      event(*provider);
      return ScopedAStatus::ok();
    }
    constexpr char kGone[] = "ProxyCameraProvider has already been destructed";
    LOG(WARNING) << kGone;
    return ScopedAStatus::fromExceptionCodeWithMessage(EX_ILLEGAL_STATE, kGone);
  }

  const std::weak_ptr<RebindingProxyCameraProvider> provider_;
};

std::shared_ptr<RebindingProxyCameraProvider> RebindingProxyCameraProvider::Create(const RebindDelays& delays) {
  auto provider = std::make_shared<RebindingProxyCameraProvider>(delays);
  provider->connection_ = ndk::SharedRefBase::make<Connection>(provider);
  provider->thread_ = std::thread([self = provider.get()] { self->RebindLoop(); });
  provider->RequestRebind();
  return provider;
}

RebindingProxyCameraProvider::RebindingProxyCameraProvider(const RebindDelays& delays)
    : backoff_(delays), death_recipient_(AIBinder_DeathRecipient_new(OnServiceBinderDied)) {}

RebindingProxyCameraProvider::~RebindingProxyCameraProvider() {
  backoff_.Stop();
  requests_.Stop();
  if (thread_.joinable()) thread_.join();
  if (const Status status = Unbind(); !status.ok()) LOG(INFO) << status;
}

StatusOr<std::vector<ProxyCameraId>> RebindingProxyCameraProvider::GetProxyCameraIds() {
  const MutexLock lock(mutex_);
  if (provider_ == nullptr) return NotBoundError();
  return provider_->GetProxyCameraIds();
}

StatusOr<std::shared_ptr<ProxyCameraProvider::ICameraDevice>> RebindingProxyCameraProvider::GetCameraDevice(
    ProxyCameraId camera) {
  const MutexLock lock(mutex_);
  if (provider_ == nullptr) return NotBoundError();
  return provider_->GetCameraDevice(camera);
}

Status RebindingProxyCameraProvider::SetCallback(DeviceStatusCallback callback) {
  const MutexLock lock(mutex_);
  if (provider_ == nullptr) {
    LOG(INFO) << NotBoundError().message();
  } else {
    const Status status = provider_->SetCallback(callback);
    const bool hangs = status.code() == StatusCode::kUnavailable;  // then the next connection takes it
    if (!status.ok() && !hangs) return status;
  }
  callback_ = std::move(callback);
  return OkStatus();
}

void RebindingProxyCameraProvider::RebindLoop() {
  pthread_setname_np(pthread_self(), "RebindLoop");
  while (requests_.WaitForItem()) {
    Request request = Request::kLook;
    requests_.TryPop(&request);
    if (request == Request::kGiveUp) Unbind().IgnoreError();
    if (IsBound()) continue;
    LOG(INFO) << "Attempting to rebind to ICameraProvider";
    const Status bound = Bind();
    if (!bound.ok()) LOG(DEBUG) << bound;
    const Status outcome = backoff_.Wait();
    if (backoff_.IsStopped()) return;
    // After a failed attempt, a success is that of an earlier connection.
    if (!bound.ok() || !outcome.ok()) RequestRebind();
  }
}

bool RebindingProxyCameraProvider::IsBound() {
  const MutexLock lock(mutex_);
  return provider_ != nullptr;
}

Status RebindingProxyCameraProvider::Bind() {
  const MutexLock lock(mutex_);
  if (provider_ != nullptr) return OkStatus();
  RETURN_IF_ERROR(ConnectServiceBinder());
  RETURN_IF_ERROR(binder_process_.Ask([service = service_binder_, connection = connection_]() -> Status {
    const ScopedAStatus status = service->bind(kProviderServiceName, connection);
    if (status.isOk()) return OkStatus();
    return UnavailableErrorBuilder() << "Unable to bind to ICameraProvider: " << status.getDescription();
  }));
  bind_requested_ = true;
  return OkStatus();
}

Status RebindingProxyCameraProvider::Unbind() {
  const MutexLock lock(mutex_);
  provider_ = nullptr;
  if (!std::exchange(bind_requested_, false)) return OkStatus();
  RETURN_IF_ERROR(ConnectServiceBinder());
  return binder_process_.Ask([service = service_binder_, connection = connection_]() -> Status {
    const ScopedAStatus status = service->unbind(connection);
    if (status.isOk()) return OkStatus();
    return UnavailableErrorBuilder() << "Unable to unbind from ICameraProvider: " << status.getDescription();
  });
}

Status RebindingProxyCameraProvider::ConnectServiceBinder() {
  if (service_binder_ != nullptr) return OkStatus();
  const std::string instance = std::string(IServiceBinder::descriptor) + "/default";
  auto service = IServiceBinder::fromBinder(ndk::SpAIBinder(AServiceManager_checkService(instance.c_str())));
  if (service == nullptr) return UnavailableError("Unable to bind to IServiceBinder");
  if (AIBinder_linkToDeath(service->asBinder().get(), death_recipient_.get(), this) != STATUS_OK) {
    return InternalError("Unable to link to IServiceBinder death notifications");
  }
  service_binder_ = std::move(service);
  return OkStatus();
}

void RebindingProxyCameraProvider::OnNullBinding() {
  Unbind().IgnoreError();
  RequestRebind();
  backoff_.Signal(InternalError("null binding"));
}

// A service that answers ends the series of attempts, even when it turns out to be of no use.
void RebindingProxyCameraProvider::OnServiceConnected(const ndk::SpAIBinder& service) {
  const auto remote = ProxyCameraProvider::ICameraProvider::fromBinder(service);
  const Status status = remote != nullptr ? AdoptProvider(remote) : UnavailableError("ICameraProvider is nullptr");
  if (!status.ok()) LOG(ERROR) << "Unable to bind to ICameraProvider: " << status;
  const bool hangs = remote != nullptr && status.code() == StatusCode::kUnavailable;
  if (hangs) {
    Unbind().IgnoreError();
    RequestRebind();
  }
  backoff_.Signal(hangs ? status : OkStatus());
}

Status RebindingProxyCameraProvider::AdoptProvider(
    const std::shared_ptr<ProxyCameraProvider::ICameraProvider>& remote) {
  DeviceStatusCallback callback;
  {
    const MutexLock lock(mutex_);
    auto provider = std::make_unique<ProxyCameraProvider>(remote, process_);
    RETURN_IF_ERROR(provider->SetCallback(callback_));
    provider_ = std::move(provider);
    callback = callback_;
  }
  if (!callback) return OkStatus();
  ASSIGN_OR_RETURN(const std::vector<ProxyCameraId> ids, GetProxyCameraIds());
  for (const ProxyCameraId id : ids) callback(id, CameraDeviceStatus::kPresent);
  return OkStatus();
}

void RebindingProxyCameraProvider::OnServiceDisconnected() {
  Unbind().IgnoreError();
  RequestRebind();
}

void RebindingProxyCameraProvider::OnServiceBinderDied(void* self) {
  LOG(INFO) << "IServiceBinder binding died";
  auto& provider = *static_cast<RebindingProxyCameraProvider*>(self);
  const MutexLock lock(provider.mutex_);
  provider.service_binder_ = nullptr;
  provider.bind_requested_ = false;
  provider.provider_ = nullptr;
  provider.RequestRebind();
}

}  // namespace rezaz
