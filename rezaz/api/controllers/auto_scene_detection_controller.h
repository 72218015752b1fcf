#pragma once

#include <cstdint>
#include <memory>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/controllers/capture_session_observer.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/controllers/controller_requirements.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// Scene detection for one camera in one session.
class AutoSceneDetectionContext {
 public:
  virtual ~AutoSceneDetectionContext() = default;
  virtual Status ParseInputs(AsdControllerInput& input) = 0;  // before each Process; fills the parsed statistics
  virtual StatusOr<AsdResult> Process(const AsdControllerInput& input, ResultMetadata metadata,
                                      const NodePerformanceAnalyzer& performance) = 0;
  virtual Status Flush() = 0;
};

// Makes the contexts that classify the scenes of a session.
class AutoSceneDetectionController : public Controller, public CaptureSessionObserver {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kAutoSceneDetection;

  virtual StatusOr<std::unique_ptr<AutoSceneDetectionContext>> ConfigureForSession(
      const ControllerRequirements& requirements, const AsdConfigData& config) = 0;
  virtual bool AsdCapabilityQuery() const = 0;  // wants segmentation masks
};

}  // namespace rezaz
