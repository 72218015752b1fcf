#include "rezaz/controllers/buffer/qmis_buffer_controller.h"

#include <functional>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/hw_buffer.h"
#include "rezaz/api/properties/property.h"

namespace rezaz {
namespace {

constexpr Property<bool> kPartialCacheSync{
    "vendor.camera.debug.qmis_partial_cpu_cache_sync_enable", true,
    "only the touched part of a buffer is synchronised with the processor's cache"};

}  // namespace

QmisBufferController::QmisBufferController(std::unique_ptr<QmisClient> client) : client_(std::move(client)) {
  if (!kPartialCacheSync.Get()) return;
  LOG(INFO) << "Partial CPU Cache sync is enabled";
  HwBuffer::partial_cpu_cache_sync_handler_ = std::bind_front(&QmisClient::BufferCpuAccess, client_.get());
}

QmisBufferController::~QmisBufferController() { HwBuffer::partial_cpu_cache_sync_handler_ = nullptr; }

}  // namespace rezaz
