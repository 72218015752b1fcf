// Gives out the device's allocator of buffers that the imaging hardware reaches.
#pragma once

#include <memory>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/allocator.h"

namespace rezaz {

class BufferManagementController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kBufferManagement;

  // The same one every time, never null.
  virtual std::shared_ptr<Allocator> GetBufferAllocator() = 0;
};

}  // namespace rezaz
