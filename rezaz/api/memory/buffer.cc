/*
 * Carries what buffers have in common: the done fence, the cleanups, the range check, and defaults
 * for memory without a descriptor or cache upkeep. A mapping holds its buffer by shared pointer
 * and calls Unmap when it ends, so a buffer cannot go while it is mapped. Cleanups gather in a
 * list until destruction, which runs them outside the lock. The AllocateBuffer functions serve
 * callers that want just one buffer from an allocator.
 */
#include "rezaz/api/memory/buffer.h"

#include <fmt/format.h>

#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/enum_names.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

std::string TransportToString(BufferTransport transport) {
  // The names stand in the order of the enumeration's values, counted from 0, so value 2 gives
  // "DmaBuf"; the reserved names keep the later positions right.
  return NameOrNumber(transport, {"None", "Heap", "DmaBuf", "OnTheFly", "Reserved4", "Reserved5"});
}

std::string SecurityToString(BufferSecurity security) { return NameOrNumber(security, {"NonSecure", "Secure"}); }

std::string CachedToString(BufferCached cached) { return NameOrNumber(cached, {"Cached", "Uncached"}); }

std::string AccessToString(BufferAccess access) { return NameOrNumber(access, {"None", "Cpu", "Gpu"}); }

std::string CompressionToString(BufferCompression compression) {
  return NameOrNumber(compression, {"None", "HbwcLossless", "GpuTile", "Reserved3", "HbwcLossy96", "HbwcLossy64",
                                    "HbwcLossy128", "Reserved7", "Reserved8", "Reserved9", "Reserved10"});
}

BufferMapping::BufferMapping(uint8_t* data, int64_t offset, uint64_t size, BufferAccessMode mode,
                             std::shared_ptr<Buffer> buffer)
    : data_(data), offset_(offset), size_(size), mode_(mode), buffer_(std::move(buffer)) {}

// The body runs before any member is destroyed, so buffer_ still keeps the buffer alive for Unmap.
BufferMapping::~BufferMapping() { buffer_->Unmap(offset_, size_, mode_); }

void BufferMapping::KeepAlive(std::shared_ptr<const void> owner) {
  owners_.reserve(4);  // one allocation for the proxies of all allocators that a buffer has come through
  owners_.push_back(std::move(owner));
}

Buffer::Buffer(uint64_t size, const BufferProperties& properties, const FenceFactory& fence_factory)
    : size_(size),
      properties_(properties),
      fence_factory_(fence_factory),
      done_fence_(fence_factory ? fence_factory() : nullptr) {}

// Finds an empty list if a subclass has already run the cleanups. Otherwise they see only the base
// part, since the subclass's members are gone by now.
Buffer::~Buffer() { RunCleanups(); }

Fence* Buffer::GetFence() const { return done_fence_.get(); }

void Buffer::SetDoneFence(std::unique_ptr<Fence> fence) { done_fence_ = std::move(fence); }

void Buffer::Reset() {
  // A fence that can be reset stays the same object. Otherwise a new one takes its place and
  // pointers from GetFence dangle; without a factory the buffer is left with no fence.
  if (done_fence_ != nullptr && done_fence_->IsFenceResettable()) {
    done_fence_->ResetFence();
  } else {
    SetDoneFence(fence_factory_ ? fence_factory_() : nullptr);
  }
}

StatusOr<std::unique_ptr<const BufferMapping>> Buffer::Map(int64_t offset, uint64_t size, BufferAccessMode mode) const {
  // Mapping changes no more than where the memory can be seen.
  return const_cast<Buffer*>(this)->Map(offset, size, mode);
}

void Buffer::Unmap(int64_t, uint64_t, BufferAccessMode) {}

Status Buffer::InvalidateCache(BufferAccessMode) const { return OkStatus(); }

Status Buffer::FlushCache(BufferAccessMode) const { return OkStatus(); }

int Buffer::GetFd() const { return -1; }

uint64_t Buffer::GetOffset() const { return 0; }

uint64_t Buffer::GetEnrolledAddress(std::string_view) const { return 0; }

const native_handle* Buffer::GetNativeHandle() const { return nullptr; }

bool Buffer::IsFrameworkBuffer() const { return false; }

int Buffer::GetFrameworkFd() const { return -1; }

// The flag makes no difference here, where handle and memory are one and share a list.
void Buffer::AddCleanup(std::function<void(Buffer&)> cleanup, bool) {
  MutexLock lock(cleanup_mutex_);
  cleanups_.push_back(std::move(cleanup));
}

void Buffer::RunCleanups() {
  // Without the lock, since a cleanup may take one under which others are added.
  std::vector<std::function<void(Buffer&)>> cleanups;
  {
    MutexLock lock(cleanup_mutex_);
    cleanups.swap(cleanups_);
  }
  // Cleanups added as A, B, C run as C, B, A. The member list is already empty, so a second call
  // runs none of them again.
  for (; !cleanups.empty(); cleanups.pop_back()) cleanups.back()(*this);
}

Status Buffer::CheckRange(int64_t offset, uint64_t size) const {
  if (offset < 0) return InvalidArgumentError(StrCat("Invalid negative offset: ", offset));
  // Subtracts instead of adding, so that large values cannot overflow. In a buffer of 100 bytes,
  // offset 60 with size 50 fails because 60 > 50, while offset 100 with size 0 passes. The first
  // test keeps the subtraction from wrapping.
  if (size > size_ || static_cast<uint64_t>(offset) > size_ - size) {
    return OutOfRangeError(
        StrCat("Offset: ", offset, " and size: ", size, " is out of range for the buffer size: ", size_));
  }
  return OkStatus();
}

std::string Buffer::DebugStr() const {
  return BuildRezazDebugStr("Buffer", {{"Size", StrCat(size_)}, {"Attributes", AttributeStr()}});
}

std::string Buffer::AttributeStr() const {
  return fmt::format("transport: {}, cpu: {:d}, gpu: {:d}, security: {}, cached: {}, compression: {}",
                     TransportToString(properties_.transport), properties_.cpu_access, properties_.gpu_access,
                     SecurityToString(properties_.security), CachedToString(properties_.cached),
                     CompressionToString(properties_.compression));
}

VirtualBuffer::VirtualBuffer(const FenceFactory& fence_factory)
    : Buffer(0, {.transport = BufferTransport::kOnTheFly}, fence_factory) {}

// Fails for every range, even an empty one.
StatusOr<std::unique_ptr<BufferMapping>> VirtualBuffer::Map(int64_t, uint64_t, BufferAccessMode) {
  return FailedPreconditionError("Buffer has no memory");
}

StatusOr<std::shared_ptr<Buffer>> AllocateBuffer(Allocator& allocator, const AllocationSpec& spec,
                                                 const AllocationLogMetadata& metadata, SourceLocation location) {
  ASSIGN_OR_RETURN(const Allocation allocation, allocator.Allocate(spec, metadata, location));
  // An allocator that answers OK must supply at least one buffer; an empty allocation ends the
  // process.
  CHECK_GT(allocation.buffers().size(), 0U);
  // The returned copy keeps the first buffer alive; the references to any others end with the
  // local allocation.
  return allocation.buffers().front();
}

StatusOr<std::shared_ptr<Buffer>> AllocateBuffer(Allocator& allocator, uint64_t size, uint32_t flags,
                                                 FenceFactory fence_factory, const AllocationLogMetadata& metadata,
                                                 SourceLocation location) {
  // Must come before the spec is made, whose constructor is fatal for 0 bytes; this way the caller
  // gets an error it can handle.
  if (size == 0) return InvalidArgumentError(StrCat(metadata.name, " asks for a buffer of 0 bytes"));
  return AllocateBuffer(allocator, AllocationSpec(size, flags, std::move(fence_factory)), metadata, location);
}

}  // namespace rezaz
