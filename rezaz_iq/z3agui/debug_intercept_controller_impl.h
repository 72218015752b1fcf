#pragma once

#include <cstdint>
#include <string>

#include "rezaz/api/controllers/debug_intercept_controller.h"

namespace rezaz {

// Offers each frame's local tone mapping to the debug GUI, and gives others the link to it.
class DebugInterceptControllerImpl : public DebugInterceptController {
 public:
  // The manager is not owned and may be null.
  explicit DebugInterceptControllerImpl(z3a_coordinator::CommunicationManager* manager) : manager_(manager) {}

  std::string GetName() const override { return "DebugInterceptController"; }
  z3a_coordinator::CommunicationManager* GetCommunicationManager() const override { return manager_; }
  Status InterceptLocalToneMappingData(LocalToneMappingDataV1* data, uint32_t frame_number) override;

 private:
  z3a_coordinator::CommunicationManager* const manager_;
};

}  // namespace rezaz
