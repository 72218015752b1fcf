// Buffers that stand for another buffer, or for a part of it. A mapping keeps the proxy or span that it came from
// alive, so memory that is still in use is never handed out again.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/memory/buffer.h"

namespace rezaz {

// What allocators hand out: it forwards everything to `source`, the done fence included, and holds the allocation's
// record, whose last drop is the release.
class ProxyBuffer : public Buffer {
 public:
  // With `forward_cleanups`, cleanups of the memory go on to the source and outlive this hand-out; without, they run
  // when the proxy ends.
  ProxyBuffer(std::shared_ptr<Buffer> source, std::shared_ptr<const void> record, bool forward_cleanups = true);
  ~ProxyBuffer() override;

  Fence* GetFence() const override;
  void SetDoneFence(std::unique_ptr<Fence> fence) override;
  void Reset() override;

  using Buffer::Map;
  StatusOr<std::unique_ptr<BufferMapping>> Map(int64_t offset, uint64_t size, BufferAccessMode mode) override;
  void Unmap(int64_t offset, uint64_t size, BufferAccessMode mode) override;
  Status InvalidateCache(BufferAccessMode mode) const override;
  Status FlushCache(BufferAccessMode mode) const override;

  int GetFd() const override;
  uint64_t GetOffset() const override;
  uint64_t GetEnrolledAddress(std::string_view device) const override;
  const native_handle* GetNativeHandle() const override;
  bool IsFrameworkBuffer() const override;
  int GetFrameworkFd() const override;

  void AddCleanup(std::function<void(Buffer&)> cleanup, bool of_memory) override;
  std::string DebugStr() const override;

 protected:
  // Stands for `size` bytes of the source, and has a fence of its own unless the factory is empty.
  ProxyBuffer(std::shared_ptr<Buffer> source, uint64_t size, const FenceFactory& fence_factory);

  Buffer& source() const { return *source_; }

 private:
  const std::shared_ptr<const void> record_;  // dropped after the source
  const std::shared_ptr<Buffer> source_;
  const bool forward_cleanups_ = true;
  const bool has_own_fence_ = false;
};

// A byte range of another buffer: the same descriptor at a further offset.
class SpanBuffer : public ProxyBuffer {
 public:
  // Without a factory the span shares the parent's done fence. OutOfRange for a range outside the parent.
  static StatusOr<std::shared_ptr<Buffer>> Make(std::shared_ptr<Buffer> parent, uint64_t offset, uint64_t size,
                                                const FenceFactory& fence_factory = {});
  SpanBuffer(Sigil, std::shared_ptr<Buffer> parent, uint64_t offset, uint64_t size, const FenceFactory& fence_factory);
  ~SpanBuffer() override;

  using Buffer::Map;
  StatusOr<std::unique_ptr<BufferMapping>> Map(int64_t offset, uint64_t size, BufferAccessMode mode) override;
  void Unmap(int64_t offset, uint64_t size, BufferAccessMode mode) override;
  uint64_t GetOffset() const override;
  std::string DebugStr() const override;

 private:
  const uint64_t offset_;
};

}  // namespace rezaz
