/*
 * Passes the calls for votes, camera registration and autofocus synchronisation straight to one
 * shared sync manager. The class keeps nothing but the pointer, so registered cameras and reported
 * results live in the manager, and whoever else holds it works on the same state.
 */
#include "rezaz/controllers/multicam_3a/multicam_3a_controller_impl.h"

#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {

Multicam3aControllerImpl::Multicam3aControllerImpl(
    std::shared_ptr<z3a_coordinator::MulticamSyncManager> multicam_sync_manager)
    : multicam_sync_manager_(std::move(multicam_sync_manager)) {
  // Checked once here, because the methods use the pointer without a test.
  CHECK(multicam_sync_manager_ != nullptr);
}

MulticamVotes Multicam3aControllerImpl::GetMulticamVotes(uint32_t logical_camera_id) {
  return multicam_sync_manager_->GetMulticamVotes(logical_camera_id);
}

void Multicam3aControllerImpl::RegisterCamera(uint32_t camera_id) { multicam_sync_manager_->AddCamera(camera_id); }

void Multicam3aControllerImpl::RemoveCamera(uint32_t camera_id) { multicam_sync_manager_->RemoveCamera(camera_id); }

std::unique_ptr<AfSyncData> Multicam3aControllerImpl::GetAfSyncData(const AfInput& input, uint32_t camera_id) {
  return multicam_sync_manager_->GetSyncData(input, camera_id);
}

void Multicam3aControllerImpl::ReportAfResult(const AfSyncOutput* output) {
  multicam_sync_manager_->SetSyncResult(output);
}

}  // namespace rezaz
