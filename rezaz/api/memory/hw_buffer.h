// Memory behind a DMA-buffer descriptor, which devices and other processes can reach.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

// The first Map of each access mode maps the whole buffer into the process, where it stays until the buffer ends; every
// further one costs only the cache maintenance. The descriptor is not owned: whoever owns it closes it in a cleanup or
// a destructor.
class HwBuffer : public Buffer {
 public:
  class Mapper {
   public:
    virtual ~Mapper() = default;
    virtual StatusOr<uint8_t*> Map(int fd, uint64_t length, int64_t offset, BufferAccessMode mode) = 0;
    virtual Status Unmap(uint8_t* base, uint64_t length) = 0;
  };
  // Cache maintenance for a byte range, at the beginning or the end of a CPU access.
  using PartialSyncHandler =
      std::function<void(const HwBuffer& buffer, bool begin, uint32_t offset, uint32_t length, BufferAccessMode mode)>;

  // Both are set only while no session runs. The default mapper is a shared mmap; without a handler the whole buffer is
  // synchronised for every access.
  static Mapper* mapper_;
  static PartialSyncHandler partial_cpu_cache_sync_handler_;

  HwBuffer(int fd, uint64_t size, const BufferProperties& properties, const FenceFactory& fence_factory);
  ~HwBuffer() override;

  int GetFd() const override;

  using Buffer::Map;
  StatusOr<std::unique_ptr<BufferMapping>> Map(int64_t offset, uint64_t size, BufferAccessMode mode) override;
  void Unmap(int64_t offset, uint64_t size, BufferAccessMode mode) override;

  // Neither acts on an uncached buffer, and a descriptor that knows no synchronisation counts as OK.
  Status InvalidateCache(BufferAccessMode mode) const override;
  Status FlushCache(BufferAccessMode mode) const override;

  std::string DebugStr() const override;

 private:
  static constexpr int kNumAccessModes = 3;

  StatusOr<uint8_t*> GetBaseAddress(BufferAccessMode mode) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mapping_mutex_);
  Status SyncRegion(bool begin, int64_t offset, uint64_t size, BufferAccessMode mode) const;
  Status SyncWhole(bool begin, BufferAccessMode mode) const;

  const int fd_;
  mutable std::atomic<bool> needs_no_sync_ = false;  // the descriptor knows no synchronisation
  Mutex mapping_mutex_;                              // taken before the lock of the cleanups
  std::array<uint8_t*, kNumAccessModes> base_addresses_ ABSL_GUARDED_BY(mapping_mutex_){};
};

// Protected memory, which the CPU cannot see.
class SecureBuffer : public HwBuffer {
 public:
  SecureBuffer(int fd, uint64_t size, const FenceFactory& fence_factory);

  // FailedPrecondition.
  using Buffer::Map;
  StatusOr<std::unique_ptr<BufferMapping>> Map(int64_t offset, uint64_t size, BufferAccessMode mode) override;
};

// A partition of the system-level cache, reserved for as long as this lives. It holds no memory that could be mapped.
class CachePartition : public HwBuffer {
 public:
  CachePartition(int fd, uint64_t size, int32_t partition_id, const FenceFactory& fence_factory);
  ~CachePartition() override;

  int32_t GetPartitionId() const { return partition_id_; }

  // FailedPrecondition.
  using Buffer::Map;
  StatusOr<std::unique_ptr<BufferMapping>> Map(int64_t offset, uint64_t size, BufferAccessMode mode) override;

  std::string DebugStr() const override;

 private:
  const int32_t partition_id_;
};

// A buffer over a descriptor that comes from elsewhere.
StatusOr<std::shared_ptr<HwBuffer>> MakeHwBufferFromFd(int fd, uint64_t size, BufferSecurity security,
                                                       BufferCached cached, const FenceFactory& fence_factory);

}  // namespace rezaz
