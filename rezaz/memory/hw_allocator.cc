#include "rezaz/memory/hw_allocator.h"

#include <string_view>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/memory/allocation_record.h"

namespace rezaz {
namespace {

constexpr std::string_view kClassName = "HwAllocator";

}  // namespace

struct HwAllocator::HwAllocationRecord : AllocationRecord {
  ~HwAllocationRecord() {
    LogUnsignaledBuffers(allocation, allocator.GetInstanceName());
    allocator.Track(AllocationTracker::Event::kFreed, kClassName, spec, allocation.buffers(), metadata);
    allocator.registry_.Remove(spec, location);
  }
  HwAllocator& allocator;
};

StatusOr<std::shared_ptr<HwAllocator>> HwAllocator::Create(std::shared_ptr<BufferManagementController> controller) {
  if (controller == nullptr) return InvalidArgumentError("must provide valid Controller");
  return std::make_shared<HwAllocator>(std::move(controller));
}

HwAllocator::HwAllocator(std::shared_ptr<BufferManagementController> controller)
    : Allocator({controller->GetBufferAllocator()}, GetDoneFenceFactory()),
      registry_(kClassName),
      controller_(std::move(controller)) {}

HwAllocator::~HwAllocator() {
  CHECK(registry_.Empty()) << "Attempting to destroy HwAllocator with outstanding allocations";
}

StatusOr<Allocation> HwAllocator::Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                           SourceLocation location) {
  ASSIGN_OR_RETURN(Allocation allocation, controller_->GetBufferAllocator()->Allocate(spec, metadata, location),
                   "HwAllocator: " << GetInstanceName() << " failed to allocate " << spec);
  registry_.Add(spec, location);
  // The buffers behind the proxies, as at the release: reports pair the two events by the buffer's identity.
  Track(AllocationTracker::Event::kAllocated, kClassName, spec, allocation.buffers(), metadata);
  const auto record =
      std::make_shared<HwAllocationRecord>(AllocationRecord{std::move(allocation), spec, metadata, location}, *this);
  return WrapInProxies(record->allocation, record);
}

void HwAllocator::DumpState(std::ostream& os) { registry_.DumpSection(os << kClassName << "\n"); }

std::string HwAllocator::DebugStr() const {
  return BuildRezazDebugStr(kClassName, {{"instance_name", GetInstanceName()}});
}

}  // namespace rezaz
