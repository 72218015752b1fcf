// Keeps protected buffers ready, so that face authentication starts quickly.
#pragma once

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"

namespace rezaz {

class FaceAuthenticationController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kFaceAuthentication;

  virtual void ReleasePreAllocatedBuffers() = 0;
};

}  // namespace rezaz
