// A piece of memory that nodes and devices pass to each other, with the fence that tells when its content is complete.
// Buffers live in shared pointers; dropping the last one gives the memory back to whoever allocated it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <new>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "platform/android/native_handle.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/strings/printable.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/util/source_location.h"

namespace rezaz {

// Port patterns keep sets of the values of these enumerations as bits; the reserved values hold their places there.
enum class BufferTransport : uint8_t {
  kNone = 0,
  kHeap = 1,
  kDmaBuf = 2,
  kOnTheFly = 3,  // from one hardware block to the next, without memory
  kReserved4 = 4,
  kReserved5 = 5,
};
enum class BufferSecurity : uint8_t { kNonSecure = 0, kSecure = 1 };
enum class BufferCached : uint8_t { kCached = 0, kUncached = 1 };
enum class BufferAccess : uint8_t { kNone = 0, kCpu = 1, kGpu = 2 };  // what a port pattern asks for
enum class BufferCompression : uint8_t {
  kNone = 0,
  kHbwcLossless = 1,  // payload and header planes
  kGpuTile = 2,       // payload and header planes
  kReserved3 = 3,
  // Payload only; the number is the bytes per block of 32 x 4 samples of a YUV plane.
  kHbwcLossy96 = 4,
  kHbwcLossy64 = 5,
  kHbwcLossy128 = 6,
  kReserved7 = 7,
  kReserved8 = 8,
  kReserved9 = 9,
  kReserved10 = 10,
};

// Memory behind a kRead mapping must not be written.
enum class BufferAccessMode : uint8_t { kRead = 0, kWrite = 1, kReadWrite = 2 };

// The enumerator without its "k", or the number of a value outside the enumeration.
std::string TransportToString(BufferTransport transport);
std::string SecurityToString(BufferSecurity security);
std::string CachedToString(BufferCached cached);
std::string AccessToString(BufferAccess access);
std::string CompressionToString(BufferCompression compression);

struct BufferProperties {
  BufferTransport transport = BufferTransport::kNone;
  bool cpu_access = false;
  bool gpu_access = false;
  BufferSecurity security = BufferSecurity::kNonSecure;
  BufferCached cached = BufferCached::kCached;
  BufferCompression compression = BufferCompression::kNone;

  friend bool operator==(const BufferProperties&, const BufferProperties&) = default;
};

class Buffer;

// CPU access to a region of a buffer. The access ends with this object, which keeps the buffer alive until then.
class BufferMapping {
 public:
  // `data` is the first byte of the region, which lies at `offset` in the buffer.
  BufferMapping(uint8_t* data, int64_t offset, uint64_t size, BufferAccessMode mode, std::shared_ptr<Buffer> buffer);
  virtual ~BufferMapping();
  BufferMapping(const BufferMapping&) = delete;
  BufferMapping& operator=(const BufferMapping&) = delete;

  uint8_t* GetData() { return data_; }
  const uint8_t* GetData() const { return data_; }
  uint64_t GetSize() const { return size_; }

  // The buffer that holds the memory and the region's place in it: for a proxy or a span, the buffer behind it.
  int64_t GetOffset() const { return offset_; }
  Buffer& GetBuffer() { return *buffer_; }
  const Buffer& GetBuffer() const { return *buffer_; }

  // Holds `owner` until the access has ended.
  void KeepAlive(std::shared_ptr<const void> owner);

 private:
  uint8_t* const data_;
  const int64_t offset_;
  const uint64_t size_;
  const BufferAccessMode mode_;
  std::vector<std::shared_ptr<const void>> owners_;  // dropped after the buffer
  std::shared_ptr<Buffer> buffer_;
};

class Buffer : public FencedObject, public virtual Printable, public std::enable_shared_from_this<Buffer> {
 public:
  // Marks constructors that are meant for std::make_shared.
  struct Sigil {
    explicit Sigil() = default;
  };

  ~Buffer() override;
  Buffer(const Buffer&) = delete;
  Buffer& operator=(const Buffer&) = delete;

  uint64_t GetSize() const { return size_; }
  const BufferProperties& properties() const { return properties_; }
  bool IsCached() const { return properties_.cached == BufferCached::kCached; }

  // The done fence, which belongs to the buffer. Null when it has none, which counts as done. In its life it is
  //   made       by the allocator, with the factory of the allocation's spec or else its own,
  //   replaced   by AllocateImage if that is given a factory, also for the framework's buffers,
  //   signalled  by whoever writes the buffer, also when that fails or is given up,
  //   renewed    by an allocator that recycles the buffer, after it has come back and before it goes out again.
  Fence* GetFence() const override;
  Fence* GetDoneFence() const { return GetFence(); }  // the same, not called yet

  // Both may destroy the old fence, so they are for an allocator that has the sole use of the buffer. `Reset` makes the
  // fence ready for another use: it is reset where it can be, else replaced by one of the buffer's factory.
  virtual void SetDoneFence(std::unique_ptr<Fence> fence);
  virtual void Reset();

  // CPU access to `size` bytes from `offset` on. OutOfRange when they reach beyond the buffer.
  virtual StatusOr<std::unique_ptr<BufferMapping>> Map(int64_t offset, uint64_t size, BufferAccessMode mode) = 0;
  virtual StatusOr<std::unique_ptr<const BufferMapping>> Map(int64_t offset, uint64_t size,
                                                             BufferAccessMode mode) const;
  // Called by a mapping when it ends.
  virtual void Unmap(int64_t offset, uint64_t size, BufferAccessMode mode);

  // Before and after CPU access to memory that a device uses too. Mappings do this by themselves.
  virtual Status InvalidateCache(BufferAccessMode mode) const;
  virtual Status FlushCache(BufferAccessMode mode) const;

  // -1 for memory without a descriptor.
  virtual int GetFd() const;
  // Of the buffer's first byte within the descriptor.
  virtual uint64_t GetOffset() const;
  // The address at which `device` sees the descriptor (add GetOffset()); 0 when it is not known.
  virtual uint64_t GetEnrolledAddress(std::string_view device) const;
  // Null unless this is a graphics buffer.
  virtual const native_handle* GetNativeHandle() const;
  virtual bool IsFrameworkBuffer() const;
  // The descriptor by which the framework knows the buffer; -1 for other buffers.
  virtual int GetFrameworkFd() const;

  // Cleanups run once, the last added first, on the thread that drops the last reference; they must not add another to
  // the same buffer. With `of_memory` the cleanup belongs to the memory, and a proxy or span hands it on to the buffer
  // that it stands for; without, it belongs to this handle.
  virtual void AddCleanup(std::function<void(Buffer&)> cleanup, bool of_memory);

  std::string DebugStr() const override;
  std::string AttributeStr() const;

 protected:
  // An empty factory leaves the buffer without a done fence.
  Buffer(uint64_t size, const BufferProperties& properties, const FenceFactory& fence_factory);

  // A class whose cleanups touch members of its own calls this first in its destructor.
  void RunCleanups();

  // OK when the region lies inside the buffer.
  Status CheckRange(int64_t offset, uint64_t size) const;

 private:
  const uint64_t size_;
  const BufferProperties properties_;
  const FenceFactory fence_factory_;
  std::unique_ptr<Fence> done_fence_;

  Mutex cleanup_mutex_;
  std::vector<std::function<void(Buffer&)>> cleanups_ ABSL_GUARDED_BY(cleanup_mutex_);
};

// `count` elements of process memory, zero-filled and aligned to a cache line.
template <typename T>
class HeapBuffer : public Buffer {
  static_assert(std::is_trivially_destructible_v<T>);

 public:
  HeapBuffer(Sigil, size_t count, BufferCompression compression, const FenceFactory& fence_factory)
      : Buffer(count * sizeof(T), {.transport = BufferTransport::kHeap, .cpu_access = true, .compression = compression},
               fence_factory),
        data_(new(kAlignment, std::nothrow) T[count]()) {}
  ~HeapBuffer() override { RunCleanups(); }

  // Null when the process could not get that much memory.
  T* data() { return data_.get(); }

  using Buffer::Map;
  StatusOr<std::unique_ptr<BufferMapping>> Map(int64_t offset, uint64_t size, BufferAccessMode mode) override {
    if (Status status = CheckRange(offset, size); !status.ok()) return status;
    if (data_ == nullptr) return FailedPreconditionError("Buffer has no memory");
    return std::make_unique<BufferMapping>(reinterpret_cast<uint8_t*>(data()) + offset, offset, size, mode,
                                           shared_from_this());
  }

 private:
  static constexpr std::align_val_t kAlignment{64};
  struct Deleter {
    void operator()(T* data) const { ::operator delete[](data, kAlignment); }
  };

  const std::unique_ptr<T[], Deleter> data_;
};

// A buffer without memory, which exists for its fence: an image that goes from block to block on the fly. Where a
// producer is to complete it, pass the software or the two-stage fence factory.
class VirtualBuffer : public Buffer {
 public:
  explicit VirtualBuffer(const FenceFactory& fence_factory = GetDoneFenceFactory());

  // FailedPrecondition.
  using Buffer::Map;
  StatusOr<std::unique_ptr<BufferMapping>> Map(int64_t offset, uint64_t size, BufferAccessMode mode) override;
};

class AllocationSpec;
class Allocator;
struct AllocationLogMetadata;

// The first buffer of an allocation, or the allocator's error. A size of 0 is InvalidArgument.
StatusOr<std::shared_ptr<Buffer>> AllocateBuffer(Allocator& allocator, const AllocationSpec& spec,
                                                 const AllocationLogMetadata& metadata,
                                                 SourceLocation location = SourceLocation::current());
StatusOr<std::shared_ptr<Buffer>> AllocateBuffer(Allocator& allocator, uint64_t size, uint32_t flags,
                                                 FenceFactory fence_factory, const AllocationLogMetadata& metadata,
                                                 SourceLocation location = SourceLocation::current());

}  // namespace rezaz
