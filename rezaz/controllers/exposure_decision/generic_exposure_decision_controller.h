#pragma once

#include <memory>
#include <string>

#include "rezaz/api/controllers/exposure_decision_controller.h"

namespace rezaz {

// Decides for what auto-exposure computed: its contexts answer with copies of their input. Thread-safe.
class GenericExposureDecisionController : public ExposureDecisionController {
 public:
  std::string GetName() const override { return "GenericExposureDecisionController"; }
  StatusOr<std::unique_ptr<ExposureDecisionContext>> AcquireContext(const CameraId& camera) override;
};

}  // namespace rezaz
