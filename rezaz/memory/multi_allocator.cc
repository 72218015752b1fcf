#include "rezaz/memory/multi_allocator.h"

#include <utility>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

StatusOr<std::shared_ptr<MultiAllocator>> MultiAllocator::Create(std::string_view name,
                                                                 std::vector<std::shared_ptr<Allocator>> allocators) {
  return std::make_shared<MultiAllocator>(name, std::move(allocators));
}

MultiAllocator::MultiAllocator(std::string_view name, std::vector<std::shared_ptr<Allocator>> allocators)
    : Allocator(std::move(allocators), GetDoneFenceFactory()), name_(name) {}

StatusOr<Allocation> MultiAllocator::Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                              SourceLocation location) {
  const Span<const std::shared_ptr<Allocator>> parents = GetParents();
  absl::InlinedVector<Status, 4> refusals;
  for (const auto& parent : parents) {
    StatusOr<Allocation> allocation = parent->Allocate(spec, metadata, location);
    // By a flush, which is no refusal, and which callers tell apart by its code.
    if (allocation.ok() || allocation.status().code() == StatusCode::kAborted) return allocation;
    refusals.push_back(allocation.status());
  }
  std::string text = StrCat("MultiAllocator unable to allocate: ", spec.DebugStr(),
                            ", no allocators were able to fulfill this allocation:");
  for (size_t i = 0; i < parents.size(); ++i) {
    StrAppend(&text, " ", parents[i]->GetInstanceName(), ": ", refusals[i].ToString(), ";");
  }
  return UnavailableError(text);
}

void MultiAllocator::DumpState(std::ostream& os) {
  std::vector<std::string> lines;
  for (const auto& parent : GetParents()) lines.push_back(" - " + parent->DebugStr());
  os << "MultiAllocator\nComponent Allocators, in order\n" << StrJoin(lines, "\n") << "\n";
}

std::string MultiAllocator::DebugStr() const {
  std::vector<std::string> names;
  for (const auto& parent : GetParents()) names.push_back(parent->GetInstanceName());
  return BuildRezazDebugStr("MultiAllocator",
                            {{"instance_name", name_}, {"allocators", StrCat("[", StrJoin(names, ", "), "]")}});
}

}  // namespace rezaz
