// The device's ECO controller. All its contexts share one subscription, made for the first and ended with the last.
#pragma once

#include <memory>
#include <string>

#include "rezaz/controllers/eco/eco_controller.h"

namespace rezaz {

class MurlaneEcoController : public EcoController {
 public:
  MurlaneEcoController();

  std::string GetName() const override { return "MurlaneEcoController"; }
  StatusOr<std::unique_ptr<EcoContext>> CreateContext(const EcoRequirements& requirements) override;

 private:
  class EcoProxyClient;
  class Context;

  const std::shared_ptr<EcoProxyClient> client_;  // shared with the contexts
};

}  // namespace rezaz
