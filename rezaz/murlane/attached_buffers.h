// A node of the capture-pipeline library keeps what it has made of a buffer's descriptor. This tells a shared node when
// such a buffer goes, since its descriptor may come back for other memory.
//
//   struct State : AttachedBuffers { ... };
//   const MutexLock lock(shared->mutex);
//   AttachBuffer(shared, *image.buffers().front(), "MurlaneEafController");  // before it is bound
#pragma once

#include <concepts>
#include <memory>
#include <string_view>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/buffer.h"
#include "rezaz/murlane/shared_mur_node.h"

namespace rezaz {

struct AttachedBuffers {
  absl::flat_hash_set<int> descriptors;
};

// Does nothing for a buffer that is attached already, or has no descriptor. The buffer may outlive the node. `owner`
// must last.
template <std::derived_from<AttachedBuffers> State>
void AttachBuffer(const std::shared_ptr<SharedMurNode<State>>& shared, Buffer& buffer, std::string_view owner)
    ABSL_EXCLUSIVE_LOCKS_REQUIRED(shared->mutex) {
  const int fd = buffer.GetFd();
  if (fd == -1 || !shared->state.descriptors.insert(fd).second) return;
  const auto detach = [weak = std::weak_ptr(shared), fd, owner](Buffer&) {
    const auto held = weak.lock();
    if (held == nullptr) return;
    const MutexLock lock(held->mutex);
    held->state.descriptors.erase(fd);
    const MurFrame frame = {.memory_kind = kMurMemoryDescriptors, .num_fds = 1, .fd = {fd}};
    const Status status = held->node->DetachFrame(&frame);
    if (!status.ok()) LOG_EVERY_N_SEC(WARNING, 5) << owner << ": DetachFrame failed:" << status;
  };
  buffer.AddCleanup(detach, /*of_memory=*/false);
}

}  // namespace rezaz
