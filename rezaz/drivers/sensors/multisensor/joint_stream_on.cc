#include "rezaz/drivers/sensors/multisensor/joint_stream_on.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

constexpr Duration kPeerTimeout = Milliseconds(300);

}  // namespace

JointStreamOn::Participant* JointStreamOn::StreamOnSyncEntry::Find(const CameraId& camera) {
  return lead.camera.id == camera ? &lead : follower.camera.id == camera ? &follower : nullptr;
}

void JointStreamOn::Plan(uint32_t request_id, const Camera& lead, const Camera& follower) {
  MutexLock lock(stream_on_sync_mutex_);
  stream_on_entries_.try_emplace(request_id,
                                 std::make_shared<StreamOnSyncEntry>(StreamOnSyncEntry{{lead}, {follower}}));
}

JointStreamOn::Result JointStreamOn::SyncStreamOn(uint32_t request_id, const Camera& camera,
                                                  std::shared_ptr<QmisFence> ispfe_fence) {
  {
    MutexLock lock(stream_on_sync_mutex_);
    std::optional<Result> result = StartTogether(request_id, camera, ispfe_fence);
    WithdrawLocked(camera.id);
    if (result.has_value()) return *std::move(result);
  }
  return camera.driver->StreamOn(request_id, std::move(ispfe_fence));
}

std::optional<JointStreamOn::Result> JointStreamOn::StartTogether(uint32_t request_id, const Camera& camera,
                                                                  const std::shared_ptr<QmisFence>& ispfe_fence) {
  const auto planned = stream_on_entries_.find(request_id);
  if (planned == stream_on_entries_.end()) return std::nullopt;
  const std::shared_ptr<StreamOnSyncEntry> entry = planned->second;
  Participant* const own = entry->Find(camera.id);
  if (own == nullptr) return std::nullopt;
  own->arrived = true;
  own->ispfe_fence = ispfe_fence;

  if (entry->lead.arrived && entry->follower.arrived) {
    for (Participant* sensor : {&entry->follower, &entry->lead}) {
      sensor->result = sensor->camera.driver->StreamOn(request_id, sensor->ispfe_fence);
    }
    return own->result;
  }
  LOG(INFO) << "SW sync: " << camera.driver->GetName() << " waiting for synchronized stream on.";
  if (!decided_.WaitFor(stream_on_sync_mutex_, Stretched(kPeerTimeout), [&] { return entry->withdrawn; })) {
    LOG(WARNING) << "SW sync: wait for start fence timeout.";
  }
  return own->result;
}

void JointStreamOn::Withdraw(const CameraId& camera) {
  MutexLock lock(stream_on_sync_mutex_);
  WithdrawLocked(camera);
}

void JointStreamOn::WithdrawLocked(const CameraId& camera) {
  absl::erase_if(stream_on_entries_, [&](const auto& planned) {
    StreamOnSyncEntry& entry = *planned.second;
    entry.withdrawn = entry.Find(camera) != nullptr;
    return entry.withdrawn;
  });
  decided_.SignalAll();
}

void JointStreamOn::Reset() {
  MutexLock lock(stream_on_sync_mutex_);
  stream_on_entries_.clear();
}

}  // namespace rezaz
