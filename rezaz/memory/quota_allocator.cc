/*
 * Passes requests on to a parent while the registry's count of what is out stays within a quota of
 * bytes or items. A request is tested before the parent is asked, and a byte quota is tested again
 * on what the parent delivered. What passes is entered in the registry and moved into a shared
 * record, and the caller's buffers keep that record alive. When the last of them is dropped, the
 * record's destructor takes the entry out again, which is what frees the quota.
 */
#include "rezaz/memory/quota_allocator.h"

#include <utility>
#include <vector>

#include "absl/numeric/int128.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/memory/allocation_record.h"

namespace rezaz {
namespace {

constexpr std::string_view kClassName = "QuotaAllocator";

// A quota and its use, whatever the unit.
struct Usage {
  uint64_t used;
  uint64_t limit;
  std::string_view unit;
};

// Reads the registry once, so bytes and items belong to one moment. Create refuses item quotas
// below one, so the cast of the limit keeps its value.
Usage GetUsage(const AllocationQuota& quota, const AllocationRegistry& registry) {
  const AllocationRegistry::Outstanding outstanding = registry.GetOutstanding();
  if (const auto* byte_quota = std::get_if<ByteQuota>(&quota)) return {outstanding.bytes, byte_quota->bytes, "bytes"};
  return {static_cast<uint64_t>(outstanding.items), static_cast<uint64_t>(std::get<ItemQuota>(quota).items), "items"};
}

StatusBuilder OutOfMemory(const Usage& usage) {
  return ResourceExhaustedErrorBuilder() << "Out of memory: " << usage.used << " / " << usage.limit
                                         << " already used, ";
}

}  // namespace

struct QuotaAllocator::QuotaAllocationRecord : AllocationRecord {
  // The body runs before the base's members are destroyed, so the tracker still sees the buffers,
  // and the quota is given back just before the parent gets its allocation. The record refers to
  // the allocator, which therefore must outlive it; ~QuotaAllocator is fatal otherwise.
  ~QuotaAllocationRecord() {
    allocator.Track(AllocationTracker::Event::kUncached, kClassName, spec, allocation.buffers(), metadata);
    allocator.registry_.Remove(spec, location);
  }
  QuotaAllocator& allocator;
};

StatusOr<std::shared_ptr<QuotaAllocator>> QuotaAllocator::Create(std::string_view name,
                                                                 std::shared_ptr<Allocator> parent,
                                                                 AllocationQuota quota) {
  // Tested first, so a null parent is what gets reported even when the quota is empty too.
  if (parent == nullptr) {
    return InvalidArgumentErrorBuilder() << "Parent context of QuotaAllocator " << name << " cannot be null";
  }
  if (const auto* byte_quota = std::get_if<ByteQuota>(&quota); byte_quota != nullptr && byte_quota->bytes == 0) {
    return InvalidArgumentErrorBuilder() << "Cannot create QuotaAllocator " << name << " with zero bytes of quota";
  }
  if (const auto* item_quota = std::get_if<ItemQuota>(&quota); item_quota != nullptr && item_quota->items < 1) {
    return InvalidArgumentErrorBuilder() << "Cannot create QuotaAllocator " << name << " with empty itemized quota";
  }
  return std::make_shared<QuotaAllocator>(name, std::move(parent), quota);
}

QuotaAllocator::QuotaAllocator(std::string_view name, std::shared_ptr<Allocator> parent, AllocationQuota quota)
    : Allocator({parent}, GetDoneFenceFactory()),
      name_(name),
      parent_(std::move(parent)),
      quota_(quota),
      registry_(name) {}

QuotaAllocator::~QuotaAllocator() { CheckNoOutstandingAllocations(); }

StatusOr<Allocation> QuotaAllocator::Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                              SourceLocation location) {
  RETURN_IF_ERROR(CheckRequest(spec));
  // A failure of the parent returns before the registry is touched, so it uses up no quota.
  ASSIGN_OR_RETURN(Allocation allocation, parent_->Allocate(spec, metadata, location),
                   "Failed to allocate image from parent context");
  if (const Status status = CheckAllocation(allocation); !status.ok()) {
    AbortBuffers(allocation, "over quota");  // or the parent would report their fences as forgotten
    return status;
  }

  registry_.Add(spec, location);
  Track(AllocationTracker::Event::kCached, kClassName, spec, allocation.buffers(), metadata);
  // The record is built in place from its base part. A temporary record would run the destructor
  // as well and remove the registry entry too early.
  const auto record =
      std::make_shared<QuotaAllocationRecord>(AllocationRecord{std::move(allocation), spec, metadata, location}, *this);
  std::vector<std::shared_ptr<Buffer>> handles;
  handles.reserve(record->allocation.buffers().size());
  // Each handle points to the parent's buffer but shares ownership of the record. An image in two
  // buffers thus counts as one item until both are dropped.
  for (const auto& buffer : record->allocation.buffers()) handles.emplace_back(record, buffer.get());
  return Allocation(std::move(handles), record->allocation.image_format());
}

Status QuotaAllocator::CheckRequest(const AllocationSpec& spec) const {
  const Usage usage = GetUsage(quota_, registry_);
  if (std::holds_alternative<ItemQuota>(quota_)) {
    if (usage.used < usage.limit) return OkStatus();
    LOG_EVERY_N_SEC(ERROR, 1) << "Quota allocator resource exausted: " << registry_.StatsStr();
    return ResourceExhaustedError(StrCat(usage.used, " items already allocated, limit reached"));
  }
  // Without a size there is nothing to add up, so a byte quota lets the request through to the
  // parent.
  if (!spec.GetSize().has_value()) return OkStatus();
  // The sum needs more than 64 bits: with 600 bytes used, a request for UINT64_MAX - 10 would wrap
  // around to 589 and pass a limit of 1000. A total equal to the limit is accepted.
  const absl::uint128 total = absl::uint128(usage.used) + *spec.GetSize();
  if (total <= usage.limit) return OkStatus();
  return OutOfMemory(usage) << *spec.GetSize() << " bytes requested, the new total of " << total
                            << " would exceed the limit";
}

// Runs before the allocation is registered, so its size is added to the usage here. With 600 of
// 1000 bytes used, a request for 300 passes CheckRequest, but fails here if the parent delivers
// 500, as the total is 1100.
Status QuotaAllocator::CheckAllocation(const Allocation& allocation) const {
  if (std::holds_alternative<ItemQuota>(quota_)) return OkStatus();
  const Usage usage = GetUsage(quota_, registry_);
  const absl::uint128 total = absl::uint128(usage.used) + allocation.GetSizeInBytes();
  if (total <= usage.limit) return OkStatus();
  return OutOfMemory(usage) << allocation.GetSizeInBytes() << " bytes allocated by " << parent_->DebugStr()
                            << " (more than expected), the new total of " << total << " has exceeded the limit";
}

void QuotaAllocator::CheckNoOutstandingAllocations() const {
  if (!registry_.Empty()) LOG(FATAL) << OutstandingStr();
}

void QuotaAllocator::LogOutstandingAllocations() const {
  if (!registry_.Empty()) LOG(WARNING) << OutstandingStr();
}

std::string QuotaAllocator::OutstandingStr() const {
  return StrCat("QuotaAllocator ", name_, " has outstanding allocations: ", registry_.StatsStr());
}

void QuotaAllocator::DumpState(std::ostream& os) {
  const auto [used, limit, unit] = GetUsage(quota_, registry_);
  os << kClassName << "\n"
     << fmt::format(" - {} / {} ({:.1f}%) {} allocated\n", used, limit, 100.0f * used / limit, unit);
  registry_.DumpSection(os);
}

std::string QuotaAllocator::DebugStr() const {
  const auto [used, limit, unit] = GetUsage(quota_, registry_);
  // Requests that run together may exceed the limit, and the unsigned difference would then wrap.
  // With 1100 used of 1000 this gives "-100".
  const std::string remaining = used <= limit ? StrCat(limit - used) : StrCat("-", used - limit);
  return BuildRezazDebugStr(
      kClassName,
      {{"instance_name", name_}, {StrCat("initial_", unit), StrCat(limit)}, {StrCat("remaining_", unit), remaining}});
}

}  // namespace rezaz
