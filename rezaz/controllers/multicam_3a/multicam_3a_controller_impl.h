#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/controllers/multicam_3a_controller.h"

namespace rezaz {

// Hands every call to the 3A library's sync manager, which does its own locking.
class Multicam3aControllerImpl : public Multicam3aController {
 public:
  // Not null.
  explicit Multicam3aControllerImpl(std::shared_ptr<z3a_coordinator::MulticamSyncManager> multicam_sync_manager);

  std::string GetName() const override { return "multicam-3a-controller"; }
  MulticamVotes GetMulticamVotes(uint32_t logical_camera_id) override;
  void RegisterCamera(uint32_t camera_id) override;
  void RemoveCamera(uint32_t camera_id) override;
  std::unique_ptr<AfSyncData> GetAfSyncData(const AfInput& input, uint32_t camera_id) override;
  void ReportAfResult(const AfSyncOutput* output) override;

 private:
  const std::shared_ptr<z3a_coordinator::MulticamSyncManager> multicam_sync_manager_;
};

}  // namespace rezaz
