/*
 * Records one log entry per buffer in a bounded queue until a reader takes the whole queue away.
 * LogEvent draws the shared fields from the spec and passes each buffer to LogEventData, which
 * stores its address as a mere number. One mutex guards the queue, so threads may log and fetch at
 * the same time.
 */
#include "rezaz/api/memory/allocation_tracker.h"

#include <iterator>
#include <utility>

namespace rezaz {

StatusOr<std::shared_ptr<AllocationTracker>> AllocationTracker::Make(std::string name) {
  return std::make_shared<AllocationTracker>(std::move(name));
}

AllocationTracker::AllocationTracker(std::string name) : name_(std::move(name)) {}

void AllocationTracker::LogEvent(Event event, int64_t time_ns, std::string_view allocator,
                                 std::string_view allocator_class, const AllocationSpec& spec,
                                 Span<const std::shared_ptr<Buffer>> buffers, const AllocationLogMetadata& metadata) {
  const ImageFormat format = spec.image_format() != nullptr ? *spec.image_format() : ImageFormat();
  // Each buffer must be non-null, since its size is read here; the image fields are the same for
  // all of them.
  for (const auto& buffer : buffers) {
    LogEventData(event, time_ns, allocator, allocator_class, spec.flags().value_or(kAllocFramework), buffer.get(),
                 buffer->GetSize(), format.GetSize(), format.GetHalPixelFormat(), metadata);
  }
}

void AllocationTracker::LogEventData(Event event, int64_t time_ns, std::string_view allocator,
                                     std::string_view allocator_class, AllocationFlags flags, const Buffer* buffer,
                                     uint64_t size, Size image_size, HalPixelFormat format,
                                     const AllocationLogMetadata& metadata) {
  // The entry is built, with its own copies of the strings, before the lock is taken.
  LogEntry entry{.event = event,
                 .time_ns = time_ns,
                 .allocator = std::string(allocator),
                 .allocator_class = std::string(allocator_class),
                 .flags = flags,
                 .buffer = reinterpret_cast<uintptr_t>(buffer),
                 .size = size,
                 .width = image_size.width,
                 .height = image_size.height,
                 .format = format,
                 .caller = metadata.name};
  MutexLock lock(mutex_);
  // Makes room first, so the log never exceeds kMaxLogEntries: at 100,000 entries the oldest goes.
  if (log_.size() == kMaxLogEntries) log_.pop_front();
  log_.push_back(std::move(entry));
}

std::vector<AllocationTracker::LogEntry> AllocationTracker::FetchLogs() {
  std::deque<LogEntry> log;
  {
    // The lock covers just the swap; the entries move into the vector afterwards, while others can
    // already log.
    MutexLock lock(mutex_);
    log.swap(log_);
  }
  return {std::make_move_iterator(log.begin()), std::make_move_iterator(log.end())};
}

}  // namespace rezaz
