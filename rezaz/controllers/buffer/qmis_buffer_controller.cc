#include "rezaz/controllers/buffer/qmis_buffer_controller.h"

#include <functional>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/hw_buffer.h"
#include "rezaz/api/properties/system_properties.h"

namespace rezaz {

QmisBufferController::QmisBufferController(std::unique_ptr<QmisClient> client) : client_(std::move(client)) {
  if (!GetBoolProperty("vendor.camera.debug.qmis_partial_cpu_cache_sync_enable", true)) return;
  LOG(INFO) << "Partial CPU Cache sync is enabled";
  HwBuffer::partial_cpu_cache_sync_handler_ = std::bind_front(&QmisClient::BufferCpuAccess, client_.get());
}

QmisBufferController::~QmisBufferController() { HwBuffer::partial_cpu_cache_sync_handler_ = nullptr; }

}  // namespace rezaz
