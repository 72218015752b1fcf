#pragma once

#include <cstdint>
#include <memory>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/capture_session_observer.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// Finds what draws the eye in a frame, for the saliency node. Shared by all cameras; thread-safe.
class SaliencyController : public Controller, public CaptureSessionObserver {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kSaliency;

  virtual bool IsDspEnabled() const = 0;
  virtual SaliencyParams GetSaliencyParams(const ModuleSpec& module, int32_t batch_size) = 0;
  virtual Status ConfigureForSession(const SaliencySessionConfig& config) = 0;

  // The data's fence is pending until CompleteSaliencyData, so it can be sent on before it is filled.
  virtual StatusOr<std::shared_ptr<SaliencyData>> GetAsyncOutputFrame(const SaliencyControllerInput& input,
                                                                      Allocator& allocator, Size size) = 0;

  // Fills the data and signals its fence with the outcome; data that is done already is left alone. Fails only for
  // null data.
  virtual Status CompleteSaliencyData(const SaliencyControllerInput& input,
                                      const std::shared_ptr<SaliencyData>& data) = 0;

  virtual Status Flush(uint32_t camera_id) = 0;
  virtual void EndSession(uint32_t camera_id) = 0;
};

}  // namespace rezaz
