/*
 * Applies one operation to every buffer of an allocation: wrapping it in a proxy, or reporting,
 * resetting, replacing or signaling its fence. ResetFences and RenewFences complement each other,
 * as the first handles fences that can be reset and the second replaces those that cannot.
 */
#include "rezaz/memory/allocation_record.h"

#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/proxy_buffer.h"

namespace rezaz {

Allocation WrapInProxies(const Allocation& allocation, std::shared_ptr<const AllocationRecord> record,
                         bool forward_cleanups) {
  std::vector<std::shared_ptr<Buffer>> proxies;
  proxies.reserve(allocation.buffers().size());
  for (const auto& buffer : allocation.buffers()) {
    // The record is passed on without a move, because the next buffer's proxy needs it too.
    proxies.push_back(std::make_shared<ProxyBuffer>(buffer, record, forward_cleanups));
  }
  return Allocation(std::move(proxies), allocation.image_format());
}

void LogUnsignaledBuffers(const Allocation& allocation, std::string_view allocator_name) {
  for (const auto& buffer : allocation.buffers()) {
    if (buffer->IsSignaled()) continue;
    LOG(ERROR) << "Buffer from: " << allocator_name << ", of size: " << buffer->GetSize()
               << " destroyed with unsignaled fence";
  }
}

void ResetFences(const Allocation& allocation) {
  for (const auto& buffer : allocation.buffers()) {
    if (buffer->IsFenceResettable()) buffer->ResetFence();
  }
}

void RenewFences(const Allocation& allocation, const AllocationSpec& request, const FenceFactory& default_factory) {
  for (const auto& buffer : allocation.buffers()) {
    if (request.fence_factory()) {
      // The request's factory takes precedence: it is called anew for each buffer and replaces
      // even a resettable fence or none at all.
      buffer->SetDoneFence(request.fence_factory()());
    } else if (buffer->GetFence() != nullptr && !buffer->IsFenceResettable()) {
      // Without a factory in the request, a buffer that has no fence stays without one.
      buffer->SetDoneFence(default_factory());
    }
  }
}

void AbortBuffers(const Allocation& allocation, std::string_view reason) {
  const Status status = AbortedError(reason);
  for (const auto& buffer : allocation.buffers()) buffer->Signal(status);
}

}  // namespace rezaz
