// The book of what one allocator has handed out and not yet got back, by spec and by the place that asked. It gives
// the counts behind quotas, and names whoever leaks. Thread-safe.
#pragma once

#include <cstdint>
#include <ostream>
#include <string>
#include <string_view>

#include "absl/container/flat_hash_map.h"
#include "absl/hash/hash.h"
#include "rezaz/api/memory/allocation_spec.h"
#include "rezaz/api/strings/printable.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/util/source_location.h"

namespace rezaz {

class AllocationRegistry : public Printable {
 public:
  struct Outstanding {
    int32_t items = 0;
    uint64_t bytes = 0;  // as requested; framework buffers count 0
  };

  explicit AllocationRegistry(std::string_view name);
  // Fatal unless empty.
  ~AllocationRegistry() override;

  void Add(const AllocationSpec& spec, SourceLocation location);
  // Only warns when there is no such entry.
  void Remove(const AllocationSpec& spec, SourceLocation location);

  bool Empty() const;
  Outstanding GetOutstanding() const;

  // The counters, and a line for each spec and place with allocations outstanding.
  void DumpStats(std::ostream& os) const;  // not called: dumps are made by DumpSection
  std::string StatsStr() const;
  // The same under the heading with which it ends an allocator's DumpState.
  void DumpSection(std::ostream& os) const;
  std::string DebugStr() const override;

 private:
  struct Key {
    AllocationSpec spec;
    SourceLocation location;
  };
  // Finds a Key without a copy of the spec, and becomes one where none is found.
  struct KeyView {
    operator Key() const { return {spec, location}; }
    const AllocationSpec& spec;
    SourceLocation location;
  };
  struct KeyHash {
    using is_transparent = void;
    size_t operator()(const auto& key) const { return absl::HashOf(key.spec, key.location.line); }
  };
  struct KeyEqual {
    using is_transparent = void;
    bool operator()(const auto& a, const auto& b) const { return a.spec == b.spec && a.location == b.location; }
  };

  const std::string name_;
  mutable Mutex mutex_;  // no other lock is taken inside it
  absl::flat_hash_map<Key, int32_t, KeyHash, KeyEqual> spec_counts_ ABSL_GUARDED_BY(mutex_);  // all above 0
  int64_t lifetime_allocations_ ABSL_GUARDED_BY(mutex_) = 0;
  int64_t lifetime_deallocations_ ABSL_GUARDED_BY(mutex_) = 0;
  int64_t peak_outstanding_ ABSL_GUARDED_BY(mutex_) = 0;
  uint64_t current_bytes_ ABSL_GUARDED_BY(mutex_) = 0;
  uint64_t peak_bytes_ ABSL_GUARDED_BY(mutex_) = 0;
};

}  // namespace rezaz
