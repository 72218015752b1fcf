// Tone mapping that changes nothing, to see what the real one does and to compare colours without it.
#pragma once

#include <memory>
#include <string>

#include "rezaz/controllers/local_tone_mapping/local_tone_mapping_controller.h"
#include "rezaz/controllers/local_tone_mapping/local_tone_mapping_post_processing_controller.h"

namespace rezaz {

class IdentityRuzLocalToneMappingController final : public LocalToneMappingV1Controller {
 public:
  std::string GetName() const override { return "IdentityRuzLocalToneMappingController"; }
  StatusOr<std::shared_ptr<LocalToneMappingContext>> CreateContext() override;
  Size GetScaledImageSize() const override;
};

// Hands every grid on as it is.
class IdentityRuzLocalToneMappingPostProcessingController final : public LocalToneMappingPostProcessingV1Controller {
 public:
  std::string GetName() const override { return "IdentityRuzLocalToneMappingPostProcessingController"; }
  StatusOr<std::shared_ptr<LtmPostProcessingContext>> CreateContext(std::shared_ptr<Allocator> allocator) override;
};

}  // namespace rezaz
