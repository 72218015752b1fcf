// Makes the imaging driver's top device the allocator of hardware buffers and, as long as it lives, lets that device
// synchronise the CPU's cache for parts of a buffer. One for each device, made by the device context.
#pragma once

#include <memory>
#include <string>

#include "rezaz/api/controllers/buffer_management_controller.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {

class QmisBufferController : public BufferManagementController {
 public:
  explicit QmisBufferController(std::unique_ptr<QmisClient> client);
  ~QmisBufferController() override;

  std::string GetName() const override { return "QMIS Buffer Controller"; }
  std::shared_ptr<Allocator> GetBufferAllocator() override { return client_; }

 private:
  const std::shared_ptr<QmisClient> client_;
};

}  // namespace rezaz
