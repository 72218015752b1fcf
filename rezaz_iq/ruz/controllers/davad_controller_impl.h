// Hands out the contexts of the dynamic lens-shading correction, one for each camera that runs.
#pragma once

#include <memory>
#include <string>

#include "rezaz/api/controllers/davad/davad_controller.h"

namespace rezaz {

class DavadControllerCache;
class DebugInterceptController;
class TuningController;

class DavadControllerImpl : public DavadController {
 public:
  // `debug_intercept_controller` may be null.
  DavadControllerImpl(std::shared_ptr<TuningController> tuning_controller,
                      std::shared_ptr<DebugInterceptController> debug_intercept_controller);

  std::string GetName() const override { return "DavadControllerImpl"; }
  StatusOr<std::shared_ptr<DavadContext>> CreateContext(const std::string& camera_name) override;

 private:
  const std::shared_ptr<TuningController> tuning_controller_;
  const std::shared_ptr<DebugInterceptController> debug_intercept_controller_;
  const std::shared_ptr<DavadControllerCache> cache_;
};

}  // namespace rezaz
