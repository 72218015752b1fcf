// The log of what the allocators of a session have allocated, cached and freed, for memory reports. Thread-safe; it
// keeps no buffer alive.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/memory/allocation_spec.h"
#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

class AllocationTracker {
 public:
  // Older entries are dropped.
  static constexpr size_t kMaxLogEntries = 100'000;

  enum class Event : uint32_t {
    kAllocated = 1,  // new memory
    kFreed = 2,
    kCached = 3,  // created and kept in an allocator's cache
    kUncached = 4,
    kReturned = 5,  // to the allocator that keeps the memory
    kHandedOut = 6,
  };

  struct LogEntry {
    Event event;
    int64_t time_ns;        // boot clock
    std::string allocator;  // instance name
    std::string allocator_class;
    AllocationFlags flags;  // kAllocFramework for a framework request
    uint64_t buffer;        // identity: the address of the Buffer
    uint64_t size;
    int32_t width;  // 0 x 0 and UNSPECIFIED without an image format
    int32_t height;
    HalPixelFormat format;
    std::string caller;
  };

  static StatusOr<std::shared_ptr<AllocationTracker>> Make(std::string name);
  explicit AllocationTracker(std::string name);

  const std::string& name() const { return name_; }

  // One entry for each buffer.
  void LogEvent(Event event, int64_t time_ns, std::string_view allocator, std::string_view allocator_class,
                const AllocationSpec& spec, Span<const std::shared_ptr<Buffer>> buffers,
                const AllocationLogMetadata& metadata);
  // For a buffer that may be gone already: `buffer` is not followed.
  void LogEventData(Event event, int64_t time_ns, std::string_view allocator, std::string_view allocator_class,
                    AllocationFlags flags, const Buffer* buffer, uint64_t size, Size image_size, HalPixelFormat format,
                    const AllocationLogMetadata& metadata);

  // Hands the log over, oldest entry first, and starts a new one.
  std::vector<LogEntry> FetchLogs();

 private:
  const std::string name_;
  Mutex mutex_;
  std::deque<LogEntry> log_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
