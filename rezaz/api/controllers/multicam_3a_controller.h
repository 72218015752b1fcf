#pragma once

#include <cstdint>
#include <memory>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"

namespace rezaz {

// Keeps the 3A of a logical camera's physical cameras in step, and tells the multi-camera context which of them 3A
// wants. Registered only when "vendor.camera.debug.enable_multicam_3a_controller" is true. Thread-safe.
class Multicam3aController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kMulticam3a;

  virtual MulticamVotes GetMulticamVotes(uint32_t logical_camera_id) = 0;

  // For as long as a camera has a focus context.
  virtual void RegisterCamera(uint32_t camera_id) = 0;
  virtual void RemoveCamera(uint32_t camera_id) = 0;

  // Before and after focus has processed a frame.
  virtual std::unique_ptr<AfSyncData> GetAfSyncData(const AfInput& input, uint32_t camera_id) = 0;
  virtual void ReportAfResult(const AfSyncOutput* output) = 0;
};

}  // namespace rezaz
