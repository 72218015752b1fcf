// The buffers that one client has enrolled with its device or had it allocate. Each is given back by a cleanup on the
// buffer, which looks at the table weakly and so may run while the client is being destroyed, or after. Thread-safe.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "rezaz/api/memory/allocation_spec.h"
#include "rezaz/api/memory/hw_buffer.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/qmis/command_channel.h"
#include "rezaz/qmis/device/syscall_interface.h"

namespace rezaz {

class BufferTable : public std::enable_shared_from_this<BufferTable> {
 public:
  BufferTable(std::shared_ptr<CommandChannel> channel, std::string device_name,
              std::unique_ptr<SyscallInterface> syscalls);

  // The device address of the buffer's first byte. A descriptor is enrolled once.
  StatusOr<uint64_t> BufferEnrollImpl(const std::shared_ptr<Buffer>& buffer, bool dma_read, bool dma_write);

  StatusOr<std::shared_ptr<Buffer>> MakeBuffer(uint64_t size, AllocationFlags flags, const FenceFactory& fence_factory);
  StatusOr<std::shared_ptr<CachePartition>> MakePartition(uint64_t size, int32_t partition_option,
                                                          int32_t descriptor_option, const FenceFactory& fence_factory);

  void DumpEnrolledBuffers() const;
  void ArmDmaBufReport() { print_dma_bufs_once_ = true; }  // the next time the device runs out of addresses
  void CheckReleased() const;                              // when the client goes

 private:
  struct Enrolment {
    uint64_t dma_address = 0;
    uint64_t size = 0;
    bool dma_read = false;
    bool dma_write = false;
  };

  Status EnrollWithKernel(int fd, Enrolment& enrolment) ABSL_EXCLUSIVE_LOCKS_REQUIRED(enrolled_mutex_);
  void LogEnrolledBuffers() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(enrolled_mutex_);

  void BufferDisenroll(int fd);
  Status AllocateWithKernel(qmis_cmd_buffer_allocate& packet);
  void FreeWith(Buffer& buffer);
  Status FreeBuffer(int fd);

  const std::shared_ptr<CommandChannel> channel_;
  const std::string device_name_;
  const std::unique_ptr<SyscallInterface> syscalls_;
  std::atomic<bool> print_dma_bufs_once_ = false;

  // Both are held during commands. Cleanups take them, so none is added under them.
  mutable Mutex enrolled_mutex_;
  absl::flat_hash_map<int, Enrolment> enrolled_fds_ ABSL_GUARDED_BY(enrolled_mutex_);
  mutable Mutex allocated_mutex_;
  absl::flat_hash_set<int> allocated_fds_ ABSL_GUARDED_BY(allocated_mutex_);
};

}  // namespace rezaz
