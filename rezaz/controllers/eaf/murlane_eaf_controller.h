#pragma once

#include <optional>
#include <string>

#include "rezaz/controllers/eaf/eaf_controller.h"
#include "rezaz/murlane/attached_buffers.h"

namespace rezaz {

struct EafNodeState : AttachedBuffers {
  std::optional<uint32_t> last_request_id;
};

// Works with the capture-pipeline library.
class MurlaneEafController : public EafController {
 public:
  // Fatal when the library does not have the node.
  MurlaneEafController();

  std::string GetName() const override { return "MurlaneEafController"; }
  StatusOr<std::unique_ptr<EafContext>> CreateContext(const EafRequirements& requirements) override;

 private:
  SharedMurNodes<CameraPosition, EafNodeState> nodes_;
};

}  // namespace rezaz
