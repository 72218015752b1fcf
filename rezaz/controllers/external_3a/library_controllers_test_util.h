#pragma once

#include <memory>

#include "rezaz/controllers/external_3a/external_auto_exposure_controller_proxy.h"
#include "rezaz/controllers/external_3a/external_auto_focus_controller_proxy.h"
#include "rezaz/controllers/external_3a/external_auto_white_balance_controller_proxy.h"
#include "rezaz/silo/hardware/socs/ruz_pro/controllers/z3a_parser/ruz_pro_z3a_parser_controller.h"

namespace rezaz {

// The 3A library behind its proxies, as a device with the one camera 0 makes them.
struct LibraryControllers {
  std::shared_ptr<CoordinatorInterface> coordinator = z3a_coordinator::CreateExternal3aAlgorithms({}, {}).coordinator;
  std::shared_ptr<Z3aParserController> parsers = std::make_shared<RuzProZ3aParserController>();
  ExternalAutoExposureControllerProxy ae{coordinator, parsers, {0}};
  ExternalAutoWhiteBalanceControllerProxy awb{coordinator, parsers, {0}};
  ExternalAutoFocusControllerProxy af{coordinator, parsers, nullptr, {0}};
};

}  // namespace rezaz
