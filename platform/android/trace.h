// The platform's trace calls. While a trace runs they append to its file; otherwise no tag is enabled and
// a call costs one atomic load. Thread-safe.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

inline constexpr uint64_t ATRACE_TAG_ALWAYS = 1 << 0;
inline constexpr uint64_t ATRACE_TAG_CAMERA = 1 << 10;

namespace platform::internal {
// Holds ATRACE_TAG_ALWAYS exactly while a trace runs.
extern std::atomic<uint64_t> enabled_trace_tags;
}  // namespace platform::internal

inline uint64_t atrace_get_enabled_tags() {
  return platform::internal::enabled_trace_tags.load(std::memory_order_relaxed);
}
inline bool atrace_is_tag_enabled(uint64_t tag) { return (atrace_get_enabled_tags() & tag) != 0; }

// Sections nest per thread; an end without a begin is ignored.
void atrace_begin(uint64_t tag, const char* name);
void atrace_end(uint64_t tag);

// An asynchronous section is known by its name, or its track's name, and its cookie. It may begin and
// end on different threads.
void atrace_async_begin(uint64_t tag, const char* name, int32_t cookie);
void atrace_async_end(uint64_t tag, const char* name, int32_t cookie);
void atrace_async_for_track_begin(uint64_t tag, const char* track_name, const char* name, int32_t cookie);
void atrace_async_for_track_end(uint64_t tag, const char* track_name, int32_t cookie);

// Counters.
void atrace_int(uint64_t tag, const char* name, int32_t value);
void atrace_int64(uint64_t tag, const char* name, int64_t value);

namespace platform {

// False when the file cannot be created or a trace runs already.
bool StartTrace(const std::string& path, uint64_t atrace_tags = ATRACE_TAG_CAMERA);

// Writes what is buffered and closes the file. Also runs when the process exits.
void StopTrace();

}  // namespace platform
