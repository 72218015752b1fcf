/*
 * Maps descriptors into the process and keeps CPU caches in step with devices. Map checks the
 * range, takes the base address for the access mode from GetBaseAddress, which calls the mapper
 * only the first time, and begins a CPU access through SyncRegion; Unmap ends that access but
 * leaves the memory mapped. A cleanup registered with the first mapping gives the memory back when
 * the buffer ends. SecureBuffer and CachePartition keep the descriptor but refuse to map it.
 */
#include "rezaz/api/memory/hw_buffer.h"

#include <linux/dma-buf.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstring>
#include <limits>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

// Copies errno first, since building the message may call functions that change it.
Status LastError(std::string_view call) {
  const int error = errno;
  return StatusFromErrno(error, StrCat(call, " failed: ", std::strerror(error)));
}

class SharedMemoryMapper : public HwBuffer::Mapper {
 public:
  StatusOr<uint8_t*> Map(int fd, uint64_t length, int64_t offset, BufferAccessMode mode) override {
    // A DMA buffer refuses a mapping beyond its end; plain shared memory grants it and faults at the first access.
    if (struct stat file{};
        fstat(fd, &file) == 0 && S_ISREG(file.st_mode) && std::cmp_less(file.st_size, offset + length)) {
      return InvalidArgumentError(StrCat("The descriptor has only ", file.st_size, " bytes"));
    }
    // Write access asks for PROT_READ too, so kWrite and read-write mappings have the same
    // protection. They still differ in the direction of their cache maintenance.
    const int protection = mode == BufferAccessMode::kRead ? PROT_READ : PROT_READ | PROT_WRITE;
    void* base = mmap(nullptr, length, protection, MAP_SHARED, fd, offset);
    if (base == MAP_FAILED) return LastError("mmap");
    return static_cast<uint8_t*>(base);
  }

  Status Unmap(uint8_t* base, uint64_t length) override {
    return munmap(base, length) == 0 ? OkStatus() : LastError("munmap");
  }
};

// Never destroyed: buffers may end while the process exits.
[[clang::no_destroy]] constinit SharedMemoryMapper shared_memory_mapper;

uint64_t SyncDirection(BufferAccessMode mode) {
  if (mode == BufferAccessMode::kRead) return DMA_BUF_SYNC_READ;
  return mode == BufferAccessMode::kWrite ? DMA_BUF_SYNC_WRITE : DMA_BUF_SYNC_RW;
}

}  // namespace

constinit HwBuffer::Mapper* HwBuffer::mapper_ = &shared_memory_mapper;
[[clang::no_destroy]] HwBuffer::PartialSyncHandler HwBuffer::partial_cpu_cache_sync_handler_;

HwBuffer::HwBuffer(int fd, uint64_t size, const BufferProperties& properties, const FenceFactory& fence_factory)
    : Buffer(size, properties, fence_factory), fd_(fd) {}

// Cleanups run here, while fd_ still exists, so one that calls GetFd() on its Buffer gets the
// descriptor. Left to the base destructor, they would run after the members of this class are
// gone.
HwBuffer::~HwBuffer() { RunCleanups(); }

int HwBuffer::GetFd() const { return fd_; }

// The range is checked before the offset is added to the base address. A failed synchronisation
// does not fail the mapping. The mapping holds a reference to the buffer, so the buffer must be
// owned by a shared_ptr and outlives its mappings.
StatusOr<std::unique_ptr<BufferMapping>> HwBuffer::Map(int64_t offset, uint64_t size, BufferAccessMode mode) {
  RETURN_IF_ERROR(CheckRange(offset, size));
  MutexLock lock(mapping_mutex_);
  ASSIGN_OR_RETURN(uint8_t* base, GetBaseAddress(mode));
  SyncRegion(/*begin=*/true, offset, size, mode).IgnoreError();
  return std::make_unique<BufferMapping>(base + offset, offset, size, mode, shared_from_this());
}

StatusOr<uint8_t*> HwBuffer::GetBaseAddress(BufferAccessMode mode) {
  // A reference to the slot of this mode, so the assignment below also stores the address for
  // later calls. Null means not mapped yet.
  uint8_t*& base = base_addresses_.at(EnumToValue(mode));
  if (base != nullptr) return base;

  const int fd = GetFd();
  if (fd < 0) return InternalError(StrCat("Invalid FD: ", fd));
  ASSIGN_OR_RETURN(base, mapper_->Map(fd, GetSize(), 0, mode), "Error mapping: " << DebugStr());
  // Registered once for each mode that gets mapped. The address is captured by value, and the
  // length is the full size that was mapped, whatever range the caller asked for.
  AddCleanup([base](Buffer& buffer) { mapper_->Unmap(base, buffer.GetSize()).IgnoreError(); }, /*of_memory=*/true);
  return base;
}

void HwBuffer::Unmap(int64_t offset, uint64_t size, BufferAccessMode mode) {
  CHECK(offset + size <= GetSize()) << "Invalid buffer unmap argument";
  SyncRegion(/*begin=*/false, offset, size, mode).IgnoreError();
}

// Picks between the handler for a range and maintenance of the whole buffer. With 64 bytes and a
// handler set, a range of 8 bytes at offset 4 goes to the handler, while 64 bytes at 0 goes to the
// descriptor's own synchronisation. The handler takes 32-bit values, so a range that ends beyond
// 4294967295 also falls back to the whole buffer.
Status HwBuffer::SyncRegion(bool begin, int64_t offset, uint64_t size, BufferAccessMode mode) const {
  if (!IsCached()) return OkStatus();
  const bool is_partial = size != GetSize();
  const bool fits_handler = offset + size <= std::numeric_limits<uint32_t>::max();
  if (is_partial && fits_handler && partial_cpu_cache_sync_handler_) {
    partial_cpu_cache_sync_handler_(*this, begin, offset, size, mode);
    return OkStatus();
  }
  return begin ? InvalidateCache(mode) : FlushCache(mode);
}

Status HwBuffer::InvalidateCache(BufferAccessMode mode) const { return SyncWhole(/*begin=*/true, mode); }

Status HwBuffer::FlushCache(BufferAccessMode mode) const { return SyncWhole(/*begin=*/false, mode); }

Status HwBuffer::SyncWhole(bool begin, BufferAccessMode mode) const {
  // Once the descriptor has answered ENOTTY, later calls skip the system call. The flag is atomic
  // because InvalidateCache and FlushCache get here without mapping_mutex_.
  if (!IsCached() || needs_no_sync_) return OkStatus();
  dma_buf_sync sync{.flags = SyncDirection(mode) | (begin ? DMA_BUF_SYNC_START : DMA_BUF_SYNC_END)};
  // An interrupted or busy call is repeated with the same flags; other errors except ENOTTY go to
  // the caller.
  while (ioctl(GetFd(), DMA_BUF_IOCTL_SYNC, &sync) != 0) {
    if (errno == ENOTTY) {  // plain shared memory, which is coherent
      needs_no_sync_ = true;
      break;
    }
    if (errno != EINTR && errno != EAGAIN) return LastError("DMA_BUF_IOCTL_SYNC");
  }
  return OkStatus();
}

std::string HwBuffer::DebugStr() const {
  return BuildRezazDebugStr("HwBuffer",
                            {{"Size", StrCat(GetSize())}, {"FD", StrCat(GetFd())}, {"Attributes", AttributeStr()}});
}

SecureBuffer::SecureBuffer(int fd, uint64_t size, const FenceFactory& fence_factory)
    : HwBuffer(fd, size, {.transport = BufferTransport::kDmaBuf, .security = BufferSecurity::kSecure}, fence_factory) {}

// Refuses whatever the range or mode, before HwBuffer::Map could touch the mapper or the caches.
StatusOr<std::unique_ptr<BufferMapping>> SecureBuffer::Map(int64_t, uint64_t, BufferAccessMode) {
  return FailedPreconditionError("Secure buffers cannot be mapped");
}

CachePartition::CachePartition(int fd, uint64_t size, int32_t partition_id, const FenceFactory& fence_factory)
    : HwBuffer(fd, size, {.transport = BufferTransport::kDmaBuf}, fence_factory), partition_id_(partition_id) {}

// Runs the cleanups before this class is torn down, so that they still meet a whole CachePartition
// with its partition id.
CachePartition::~CachePartition() { RunCleanups(); }

StatusOr<std::unique_ptr<BufferMapping>> CachePartition::Map(int64_t, uint64_t, BufferAccessMode) {
  return FailedPreconditionError("Buffer has no memory");
}

std::string CachePartition::DebugStr() const {
  return BuildRezazDebugStr(
      "CachePartition", {{"Size", StrCat(GetSize())}, {"FD", StrCat(GetFd())}, {"PartitionId", StrCat(partition_id_)}});
}

// Only a negative descriptor is refused here. Whether the descriptor really has `size` bytes comes
// out at the first Map, which maps all of them.
StatusOr<std::shared_ptr<HwBuffer>> MakeHwBufferFromFd(int fd, uint64_t size, BufferSecurity security,
                                                       BufferCached cached, const FenceFactory& fence_factory) {
  if (fd < 0) return InvalidArgumentError("Invalid file descriptor");
  const BufferProperties properties{
      .transport = BufferTransport::kDmaBuf, .cpu_access = true, .security = security, .cached = cached};
  return std::make_shared<HwBuffer>(fd, size, properties, fence_factory);
}

}  // namespace rezaz
