// What the tests of the allocators share.
#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <ostream>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/api/memory/allocator.h"
#include "rezaz/memory/heap_allocator.h"

namespace rezaz {

// Passes requests on, counts them and what is still out, and fails the one that it is told to.
class FaultyAllocator : public Allocator {
 public:
  explicit FaultyAllocator(std::shared_ptr<Allocator> parent = std::make_shared<HeapAllocator>("heap"))
      : Allocator({std::move(parent)}, {}) {}

  StatusOr<Allocation> Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                SourceLocation location) override {
    if (++calls == failing_call) return UnavailableError("injected");
    StatusOr<Allocation> allocation = GetParents().front()->Allocate(spec, metadata, location);
    if (allocation.ok()) {
      ++outstanding;
      allocation->buffers().front()->AddCleanup([this](Buffer&) { --outstanding; }, /*of_memory=*/false);
    }
    return allocation;
  }
  void DumpState(std::ostream&) override {}
  std::string GetInstanceName() const override { return "faulty"; }
  std::string DebugStr() const override { return "FaultyAllocator"; }

  std::atomic<int> calls = 0;
  std::atomic<int> failing_call = 0;  // counted from 1
  std::atomic<int> outstanding = 0;
};

inline StatusOr<Allocation> Allocate(Allocator& allocator, const AllocationSpec& spec, int64_t frame = -1,
                                     SourceLocation location = SourceLocation::current()) {
  return allocator.Allocate(spec, {.name = "test", .number = frame}, location);
}

// Allocates a buffer and completes it, as a node does before it lets go. Fatal when that fails.
inline std::shared_ptr<Buffer> Produce(Allocator& allocator, const AllocationSpec& spec, int64_t frame = -1) {
  std::shared_ptr<Buffer> buffer = Allocate(allocator, spec, frame)->buffers().front();
  buffer->Signal(OkStatus());
  return buffer;
}

inline AllocationSpec HeapBytes(uint64_t size) { return AllocationSpec(size, kAllocHeap); }

inline uint8_t* AddressOf(Buffer& buffer) {
  return (*buffer.Map(0, buffer.GetSize(), BufferAccessMode::kReadWrite))->GetData();
}

inline std::string StateOf(Allocator& allocator) {
  std::ostringstream text;
  allocator.DumpState(text);
  return text.str();
}

// The numbers of the events since the last call.
inline std::vector<int> FetchEvents(AllocationTracker& tracker) {
  std::vector<int> events;
  for (const AllocationTracker::LogEntry& entry : tracker.FetchLogs()) events.push_back(static_cast<int>(entry.event));
  return events;
}

// What graphics buffers can leak.
struct ProcessResources {
  static ProcessResources Count() {
    ProcessResources resources;
    resources.descriptors = std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);) resources.shared_mappings += line.find("/memfd:") != line.npos;
    return resources;
  }

  friend bool operator==(const ProcessResources&, const ProcessResources&) = default;
  friend std::ostream& operator<<(std::ostream& os, const ProcessResources& resources) {
    return os << resources.descriptors << " descriptors, " << resources.shared_mappings << " mappings";
  }

  int64_t descriptors = 0;
  int64_t shared_mappings = 0;
};

}  // namespace rezaz
