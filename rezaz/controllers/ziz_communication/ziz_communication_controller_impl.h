// The client of the configuration provider. It connects at the first query, and at the first after the provider's
// death, and never waits for one that is not running, nor for long for one that does not answer.
#pragma once

#include <absl/container/flat_hash_map.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "platform/android/services/camera_services.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/ziz_communication/ziz_communication_controller.h"
#include "rezaz/thread/peer.h"

namespace rezaz {

class ZIZCommunicationControllerImpl : public ZIZCommunicationController {
 public:
  // The physical cameras of each camera of the device, by its number; none for a single camera.
  using CameraMap = absl::flat_hash_map<uint32_t, std::vector<CameraId>>;

  // With `default_for_single_cameras`, a single camera takes the hints of whatever lens the provider names for it.
  ZIZCommunicationControllerImpl(CameraMap cameras, bool default_for_single_cameras)
      : cameras_(std::move(cameras)), default_for_single_cameras_(default_for_single_cameras) {}

  std::string GetName() const override { return "ZIZCommunicationControllerImpl"; }
  AppConfigHints GetAppConfigHints(const CameraId& camera) const override;
  StatusOr<AppConfigHintMap> QueryExternalAppConfig(uint32_t camera_id) override;

 private:
  using Provider = aidl::com::vorivu::orlex::camera::services::varekconfigprovider::IRezazConfigProvider;
  using LensHints = std::map<LensType, AppConfigHints>;

  static void OnProviderDied(void* self);

  StatusOr<std::shared_ptr<Provider>> Connect();
  void Forget(uint32_t camera_id) ABSL_EXCLUSIVE_LOCKS_REQUIRED(hints_mutex_);
  void Store(uint32_t logical_id, const LensHints& lenses) ABSL_EXCLUSIVE_LOCKS_REQUIRED(hints_mutex_);

  const CameraMap cameras_;
  const bool default_for_single_cameras_;

  mutable Mutex hints_mutex_;
  AppConfigHintMap hints_ ABSL_GUARDED_BY(hints_mutex_);

  Peer process_{"configuration provider"};
  Mutex connection_mutex_;  // not held for a query
  std::shared_ptr<Provider> provider_ ABSL_GUARDED_BY(connection_mutex_);

  // The last member: its end undoes the link, and waits for a death notice that is being delivered.
  const ndk::ScopedAIBinder_DeathRecipient death_recipient_{AIBinder_DeathRecipient_new(OnProviderDied)};
};

}  // namespace rezaz
