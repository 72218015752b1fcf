/*
 * Serves heap requests with one buffer for plain bytes or one for each buffer of an image. The
 * memory belongs to a record, and callers get proxies that share this record. When the last proxy
 * goes, the record's destructor reports the release and clears the registry entry, which the
 * allocator needs before it may be destroyed.
 */
#include "rezaz/memory/heap_allocator.h"

#include <cstddef>
#include <limits>
#include <memory>
#include <utility>
#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/memory/allocation_record.h"

namespace rezaz {
namespace {

constexpr std::string_view kClassName = "HeapAllocator";

StatusOr<std::shared_ptr<Buffer>> MakeHeapBuffer(uint64_t size, const FenceFactory& fence_factory) {
  // Larger sizes are refused before the heap is asked; they end in the same error as a failed
  // allocation, which shows as null data.
  if (size <= std::numeric_limits<std::ptrdiff_t>::max()) {
    auto buffer = std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), size, BufferCompression::kNone, fence_factory);
    if (buffer->data() != nullptr) return buffer;
  }
  return ResourceExhaustedError(fmt::format("HeapAllocator cannot get {} bytes", size));
}

StatusOr<Allocation> MakeHeapAllocation(const AllocationSpec& spec, const FenceFactory& fence_factory) {
  std::vector<std::shared_ptr<Buffer>> buffers;
  const ImageFormat* format = spec.image_format();
  if (format == nullptr) {
    ASSIGN_OR_RETURN(buffers.emplace_back(), MakeHeapBuffer(*spec.GetSize(), fence_factory));
    return Allocation(std::move(buffers), std::nullopt);
  }
  for (const uint64_t size : format->GetBufferSizes()) {
    // If this fails, the buffers made so far are freed with the vector.
    ASSIGN_OR_RETURN(buffers.emplace_back(), MakeHeapBuffer(size, fence_factory));
  }
  return Allocation(std::move(buffers), *format);
}

}  // namespace

struct HeapAllocator::HeapAllocationRecord : AllocationRecord {
  // The body runs before the members are destroyed, so the buffers can still be inspected and
  // logged here.
  ~HeapAllocationRecord() {
    LogUnsignaledBuffers(allocation, allocator.name_);
    allocator.Track(AllocationTracker::Event::kFreed, kClassName, spec, allocation.buffers(), metadata);
    allocator.registry_.Remove(spec, location);
  }
  HeapAllocator& allocator;
};

HeapAllocator::HeapAllocator(std::string_view name)
    : Allocator({}, GetDoneFenceFactory()), name_(name), registry_(name) {}

HeapAllocator::~HeapAllocator() {
  CHECK(registry_.Empty()) << "Attempting to destroy HeapAllocator: " << name_ << " with outstanding allocations";
}

StatusOr<Allocation> HeapAllocator::Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                             SourceLocation location) {
  ASSIGN_OR_RETURN(const AllocationFlags flags, spec.GetFlags(), "HeapAllocator expects allocation flags");
  if ((flags & ~kAllocHeap) != 0) {
    return FailedPreconditionError(
        fmt::format("HeapAllocator only supports flags: 0x{:x}, received: 0x{:x}", kAllocHeap, flags));
  }
  // Catches flags of 0, which pass the test above because they contain no unsupported bit.
  if (flags != kAllocHeap) {
    return FailedPreconditionError(
        "HeapAllocator should only be used when a heap allocation is specifically requested.");
  }
  // Comes before the registry entry, so a failed allocation leaves nothing to undo.
  ASSIGN_OR_RETURN(Allocation allocation, MakeHeapAllocation(spec, FenceFactoryFor(spec)));

  registry_.Add(spec, location);
  // Has to precede the next statement, which moves the allocation into the record.
  Track(AllocationTracker::Event::kAllocated, kClassName, spec, allocation.buffers(), metadata);
  const auto record =
      std::make_shared<HeapAllocationRecord>(AllocationRecord{std::move(allocation), spec, metadata, location}, *this);
  // The proxies hold the record, not the other way round, so it lives exactly as long as one of
  // them is in use.
  return WrapInProxies(record->allocation, record);
}

void HeapAllocator::DumpState(std::ostream& os) { registry_.DumpSection(os << kClassName << "\n"); }

std::string HeapAllocator::DebugStr() const { return BuildRezazDebugStr(kClassName, {{"instance_name", name_}}); }

}  // namespace rezaz
