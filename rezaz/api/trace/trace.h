// Trace sections and counters. While nothing is traced they cost a few loads and build no text.
//
//   PerfTrace trace(0, "Configure");
//   PerfTrace detail(1, [&] { return StrCat("Frame ", number); });
#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "platform/android/trace.h"
#include "platform/android/tracing_sdk.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

inline bool IsCameraTraceOn() { return atrace_is_tag_enabled(ATRACE_TAG_CAMERA); }

// Emits sections as track events of the tracing SDK, in the category "camera".
class InternalNativeScopedTrace {
 public:
  // With `force_on`, IsOn() is true even when no trace runs; for tests.
  static void Init(bool force_on) { forced_on_ = force_on; }
  static bool IsOn() { return forced_on_.load(std::memory_order_relaxed) || TRACE_EVENT_CATEGORY_ENABLED(kCategory); }
  static void Begin(std::string_view name);
  static void End();

 private:
  static constexpr std::string_view kCategory = "camera";
  static std::atomic<bool> forced_on_;
};

// The same as atrace sections with the camera tag.
class InternalWrapperScopedTrace {
 public:
  static void Init(bool force_on) { forced_on_ = force_on; }
  static bool IsOn() { return forced_on_.load(std::memory_order_relaxed) || IsCameraTraceOn(); }
  static void Begin(std::string_view name);
  static void End();

 private:
  static std::atomic<bool> forced_on_;
};

// A named section that ends with the object, on the same thread. It goes to the native emitter when that is
// on, else to the wrapper. Higher levels are finer detail.
class PerfTrace {
 public:
  PerfTrace(int level, std::string_view name) {
    if (IsOn(level)) [[unlikely]] {
      Begin(name);
    }
  }

  // The name is built only when the section is recorded.
  template <std::invocable NameBuilder>
  PerfTrace(int level, const NameBuilder& build_name) {
    if (IsOn(level)) [[unlikely]] {
      Begin(build_name());
    }
  }

  ~PerfTrace() {
    if (end_ != nullptr) [[unlikely]] {
      end_();
    }
  }
  PerfTrace(const PerfTrace&) = delete;
  PerfTrace& operator=(const PerfTrace&) = delete;

  // Out of line, as each frame passes hundreds of sections for the first time in a while.
  static bool IsOn(int level);

  // The finest level that is recorded; 0 at first.
  static int GetLevel() { return level_.load(std::memory_order_relaxed); }
  static void SetLevel(int level) { level_ = level; }

  // Whether the time spent waiting for a profiled mutex is traced.
  static bool TracesContestedLocks() { return traces_contested_locks_.load(std::memory_order_relaxed); }
  static void SetTraceContestedLocks(bool on) { traces_contested_locks_ = on; }

 private:
  static std::atomic<int> level_;
  static std::atomic<bool> traces_contested_locks_;

  [[gnu::cold]] void Begin(std::string_view name);

  void (*end_)() = nullptr;
};

void SetTraceCounter(std::string_view name, int64_t value);

// A section that is known by name and cookie, and may end on another thread.
void BeginAsyncTrace(std::string_view name, int32_t cookie);
void EndAsyncTrace(std::string_view name, int32_t cookie);

// Slices on a track of their own, paired by name: a second Begin of an open slice, and an End without a
// Begin, do nothing. Thread-safe.
class AsyncTraceFilter {
 public:
  explicit AsyncTraceFilter(std::string track_name);

  void Begin(std::string_view slice);
  void End(std::string_view slice);

 private:
  const std::string track_name_;
  std::atomic<bool> has_open_slices_{false};
  Mutex mutex_;
  std::map<std::string, int32_t, std::less<>> open_cookies_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
