#include "rezaz/memory/allocation_registry.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/file.h"

namespace rezaz {

AllocationRegistry::AllocationRegistry(std::string_view name) : name_(name) {}

AllocationRegistry::~AllocationRegistry() { CHECK(spec_counts_.empty()) << name_ << " was not empty at destruction!"; }

void AllocationRegistry::Add(const AllocationSpec& spec, SourceLocation location) {
  MutexLock lock(mutex_);
  ++spec_counts_.try_emplace(KeyView{spec, location}).first->second;
  peak_outstanding_ = std::max(peak_outstanding_, ++lifetime_allocations_ - lifetime_deallocations_);
  current_bytes_ += spec.GetSize().value_or(0);
  peak_bytes_ = std::max(peak_bytes_, current_bytes_);
}

void AllocationRegistry::Remove(const AllocationSpec& spec, SourceLocation location) {
  MutexLock lock(mutex_);
  const auto entry = spec_counts_.find(KeyView{spec, location});
  if (entry == spec_counts_.end()) {
    LOG(WARNING) << "Trying to remove spec: " << spec << ", but no entry found";
    return;
  }
  if (--entry->second == 0) spec_counts_.erase(entry);
  ++lifetime_deallocations_;
  current_bytes_ -= spec.GetSize().value_or(0);
}

bool AllocationRegistry::Empty() const { return GetOutstanding().items == 0; }

AllocationRegistry::Outstanding AllocationRegistry::GetOutstanding() const {
  MutexLock lock(mutex_);
  return {.items = static_cast<int32_t>(lifetime_allocations_ - lifetime_deallocations_), .bytes = current_bytes_};
}

void AllocationRegistry::DumpStats(std::ostream& os) const { os << StatsStr(); }

std::string AllocationRegistry::StatsStr() const {
  MutexLock lock(mutex_);
  std::string text = fmt::format(
      " - lifetime allocations: {}, deallocations: {}, outstanding: {}, peak outstanding: {}\n"
      " - current bytes allocated: {}, peak bytes allocated: {} (framework buffers not tracked)\n",
      lifetime_allocations_, lifetime_deallocations_, lifetime_allocations_ - lifetime_deallocations_,
      peak_outstanding_, current_bytes_, peak_bytes_);
  for (const auto& [key, count] : spec_counts_) {
    text += fmt::format(" - {:2d} instances of {} allocated at {}:{}\n", count, key.spec.DebugStr(),
                        Basename(key.location.file), key.location.line);
  }
  return text;
}

void AllocationRegistry::DumpSection(std::ostream& os) const {
  os << "Allocation registry stats on outstanding allocations\n" << StatsStr();
}

std::string AllocationRegistry::DebugStr() const {
  const Outstanding outstanding = GetOutstanding();
  return BuildRezazDebugStr("AllocationRegistry", {{"name", name_},
                                                   {"current outstanding items", StrCat(outstanding.items)},
                                                   {"current outstanding bytes", StrCat(outstanding.bytes)}});
}

}  // namespace rezaz
