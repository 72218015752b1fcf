// The bench's learned aligner. What it has learned is that everything in a picture moves alike.
#pragma once

#include <memory>
#include <string>

#include "rezaz/controllers/ml_aligner/ml_aligner_controller.h"

namespace rezaz::bench {

class BenchMlAligner : public MlAlignerController {
 public:
  std::string GetName() const override { return "BenchMlAligner"; }
  bool SupportsCamera(const CameraId&) const override { return true; }
  StatusOr<std::shared_ptr<MlAlignerContext>> AcquireContext(std::shared_ptr<Allocator> allocator) override;
};

}  // namespace rezaz::bench
