#include "rezaz/memory/pool_allocator.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/memory/allocation_record.h"

namespace rezaz {
namespace {

using Event = AllocationTracker::Event;

constexpr std::string_view kClassName = "PoolAllocator";
constexpr std::string_view kFlushed = "pool allocator flush";

std::string SpecStr(const std::optional<AllocationSpec>& spec) {
  return spec.has_value() ? spec->DebugStr() : "null allocation spec";
}

}  // namespace

struct PoolAllocator::ReturnRecord : AllocationRecord {
  ~ReturnRecord() { pool.Return(*this); }
  PoolAllocator& pool;
  uint32_t generation;
};

std::string PoolSpec::DebugStr() const {
  return BuildRezazDebugStr("PoolSpec", {{"count", StrCat(count)}, {"allocation_spec", SpecStr(allocation_spec)}});
}

StatusOr<std::shared_ptr<PoolAllocator>> PoolAllocator::Create(std::string_view name, std::shared_ptr<Allocator> parent,
                                                               PoolSpec spec, const AllocationLogMetadata& metadata,
                                                               bool lazy) {
  if (parent == nullptr) return InvalidArgumentError("Parent context of PoolAllocator cannot be null");
  if (spec.count < 1) return InvalidArgumentError("Empty pools are not valid: " + spec.DebugStr());
  auto pool = std::make_shared<PoolAllocator>(name, std::move(parent), spec, lazy);
  if (spec.allocation_spec.has_value()) {
    RETURN_IF_ERROR(spec.allocation_spec->CheckSizeAvailable())
        << "PoolSpec given allocation spec with no size, cannot preallocate:" << spec.DebugStr();
    RETURN_IF_ERROR(pool->Preallocate({*spec.allocation_spec}, metadata));
  }
  return pool;
}

PoolAllocator::PoolAllocator(std::string_view name, std::shared_ptr<Allocator> parent, PoolSpec spec, bool lazy)
    : Allocator({parent}, GetSoftwareFenceFactory()),
      name_(name),
      parent_(std::move(parent)),
      lazy_(lazy),
      registry_(name),
      pool_spec_(std::move(spec)) {}

PoolAllocator::~PoolAllocator() {
  if (!registry_.Empty()) {
    LOG(FATAL) << "Attempting to destroy PoolAllocator: " << name_
               << " with outstanding allocations: " << registry_.StatsStr();
  }
  // Their fences are pending for a use that never comes, and the parent would report them as forgotten.
  for (const Allocation& allocation : free_allocations_) AbortBuffers(allocation, "pool allocator destroyed");
}

StatusOr<Allocation> PoolAllocator::Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                             SourceLocation location) {
  std::shared_ptr<ReturnRecord> record;
  bool forward_cleanups;
  {
    MutexLock lock(mutex_);
    RETURN_IF_ERROR(AdoptOrMatchSpec(spec));
    if (free_allocations_.empty()) {
      if (allocations_from_parent_ >= pool_spec_.count) {
        return ResourceExhaustedErrorBuilder()
               << "PoolAllocator " << name_ << " exhausted all " << pool_spec_.count << " allocations, " << registry_;
      }
      RETURN_IF_ERROR(DrawFromParent(metadata));
    }
    registry_.Add(spec, location);
    record = std::make_shared<ReturnRecord>(
        AllocationRecord{std::move(free_allocations_.back()), spec, metadata, location}, *this, generation_);
    free_allocations_.pop_back();
    forward_cleanups = !pool_spec_.clear_proxy_option;
  }
  RenewFences(record->allocation, spec, done_fence_factory());
  Track(Event::kHandedOut, kClassName, spec, record->allocation.buffers(), metadata);
  return WrapInProxies(record->allocation, record, forward_cleanups);
}

void PoolAllocator::Return(ReturnRecord& record) {
  for (const auto& buffer : record.allocation.buffers()) {
    if (!buffer->IsSignaled()) LOG(ERROR) << "Buffer returning to pool: " << name_ << " with unsignaled fence";
  }
  ResetFences(record.allocation);
  {
    MutexLock lock(mutex_);
    const bool is_current = record.generation == generation_;
    Track(is_current ? Event::kReturned : Event::kUncached, kClassName, record.spec, record.allocation.buffers(),
          record.metadata);
    registry_.Remove(record.spec, record.location);
    if (is_current) {
      free_allocations_.push_back(std::move(record.allocation));
      return;
    }
  }
  AbortBuffers(record.allocation, kFlushed);
}

Status PoolAllocator::Preallocate(const std::vector<AllocationSpec>& specs, const AllocationLogMetadata& metadata) {
  if (specs.empty()) return OkStatus();
  CHECK_EQ(specs.size(), 1U) << "PoolAllocator only supports one allocation spec";
  MutexLock lock(mutex_);
  RETURN_IF_ERROR(AdoptOrMatchSpec(specs.front()));
  const int32_t target = lazy_ ? 1 : pool_spec_.count;
  while (allocations_from_parent_ < target) RETURN_IF_ERROR(DrawFromParent(metadata));
  return OkStatus();
}

Status PoolAllocator::AdoptOrMatchSpec(const AllocationSpec& spec) {
  std::optional<AllocationSpec>& own = pool_spec_.allocation_spec;
  if (!own.has_value()) {
    RETURN_IF_ERROR(spec.CheckSizeAvailable()) << "Allocation spec has no size, cannot allocate. " << spec;
    own = spec;
  }
  if (*own == spec) return OkStatus();
  return FailedPreconditionErrorBuilder() << "PoolAllocator " << name_ << " has allocation spec: " << *own
                                          << " but the requested allocation: " << spec << " does not match";
}

Status PoolAllocator::DrawFromParent(const AllocationLogMetadata& metadata) {
  const AllocationSpec& spec = *pool_spec_.allocation_spec;
  ASSIGN_OR_RETURN(Allocation allocation, parent_->Allocate(spec, metadata, SourceLocation::current()),
                   "Failed to allocate image from parent context; " << pool_spec_.DebugStr());
  Track(Event::kCached, kClassName, spec, allocation.buffers(), metadata);
  free_allocations_.push_back(std::move(allocation));
  ++allocations_from_parent_;
  return OkStatus();
}

void PoolAllocator::Flush() {
  std::vector<Allocation> dropped;
  {
    MutexLock lock(mutex_);
    dropped.swap(free_allocations_);
    allocations_from_parent_ = 0;
    ++generation_;
    for (const Allocation& allocation : dropped) {
      Track(Event::kUncached, kClassName, *pool_spec_.allocation_spec, allocation.buffers(),
            {.name = "PoolAllocator::Flush"});
    }
  }
  for (const Allocation& allocation : dropped) AbortBuffers(allocation, kFlushed);
}

void PoolAllocator::DumpState(std::ostream& os) {
  MutexLock lock(mutex_);
  os << fmt::format(
      "PoolAllocator\n - Pool Size: {} allocations\n - In Pool: {} allocations\n"
      " - Allocations from parent allocator: {} allocations\n - Is lazy allocation: {} \n - Allocates: {}\n",
      pool_spec_.count, free_allocations_.size(), allocations_from_parent_, lazy_, SpecStr(pool_spec_.allocation_spec));
  registry_.DumpSection(os);
}

std::string PoolAllocator::DebugStr() const {
  MutexLock lock(mutex_);
  return BuildRezazDebugStr(kClassName, {{"instance_name", name_},
                                         {"pool_size", StrCat(pool_spec_.count)},
                                         {"free_allocations", StrCat(free_allocations_.size())},
                                         {"allocations_from_parent", StrCat(allocations_from_parent_)},
                                         {"lazy_allocation", StrCat(lazy_)}});
}

}  // namespace rezaz
