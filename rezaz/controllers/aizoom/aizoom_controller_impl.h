// Asks a node of the capture-pipeline library what the tracker is to follow. All cameras share the node.
#pragma once

#include <memory>
#include <string>
#include <variant>

#include "rezaz/controllers/aizoom/aizoom_controller.h"
#include "rezaz/murlane/shared_mur_node.h"

namespace rezaz {

class AiZoomControllerImpl : public AiZoomController {
 public:
  // Fatal when the library does not have the node.
  AiZoomControllerImpl();

  std::string GetName() const override { return "AiZoomControllerImpl"; }

  // Aborted for an active array without a size.
  StatusOr<std::unique_ptr<AiZoomContext>> CreateContext(const AiZoomContextConfig& config) override;

 private:
  SharedMurNodes<MurNodeType, std::monostate> nodes_;
};

}  // namespace rezaz
