// Post-processing of local tone mapping by the capture-pipeline library: evens out the part of the lens's falloff that
// the lens-shading correction has left, together with the tones.
#pragma once

#include <memory>
#include <string>

#include "rezaz/controllers/local_tone_mapping/local_tone_mapping_post_processing_controller.h"

namespace rezaz {

class RuzAdaptiveLensShadingController final : public LocalToneMappingPostProcessingV1Controller {
 public:
  // Fatal when the library does not have the node.
  RuzAdaptiveLensShadingController();

  std::string GetName() const override { return "RuzAdaptiveLensShadingController"; }
  StatusOr<std::shared_ptr<LtmPostProcessingContext>> CreateContext(std::shared_ptr<Allocator> allocator) override;
};

}  // namespace rezaz
