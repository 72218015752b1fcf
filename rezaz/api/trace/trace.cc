/*
 * Writes sections, counters and asynchronous slices through the tracing SDK or atrace. PerfTrace
 * picks one of the two when it begins and keeps the matching End for its destructor, while the
 * free functions go straight to atrace. AsyncTraceFilter remembers the cookie of each open slice
 * by name, so that End can close what Begin opened.
 */
#include "rezaz/api/trace/trace.h"

#include <algorithm>
#include <utility>

namespace rezaz {

// Initialised at compile time, so that sections in the constructors of other static objects read
// valid values.
constinit std::atomic<bool> InternalNativeScopedTrace::forced_on_{false};
constinit std::atomic<bool> InternalWrapperScopedTrace::forced_on_{false};
constinit std::atomic<int> PerfTrace::level_{0};
constinit std::atomic<bool> PerfTrace::traces_contested_locks_{false};

void InternalNativeScopedTrace::Begin(std::string_view name) { TRACE_EVENT_BEGIN(kCategory, name); }

void InternalNativeScopedTrace::End() { TRACE_EVENT_END(kCategory); }

void InternalWrapperScopedTrace::Begin(std::string_view name) {
  // The tag is tested again because IsOn() may be true by force alone. The view need not end in a
  // zero, hence the copy.
  if (IsCameraTraceOn()) atrace_begin(ATRACE_TAG_CAMERA, std::string(name).c_str());
}

void InternalWrapperScopedTrace::End() { atrace_end(ATRACE_TAG_CAMERA); }

bool PerfTrace::IsOn(int level) {
  return level <= GetLevel() && (InternalNativeScopedTrace::IsOn() || InternalWrapperScopedTrace::IsOn());
}

void PerfTrace::Begin(std::string_view name) {
  if (InternalNativeScopedTrace::IsOn()) {
    InternalNativeScopedTrace::Begin(name);
    // Kept so that the section ends in the emitter it began in, even if tracing is switched in
    // between.
    end_ = &InternalNativeScopedTrace::End;
  } else {
    InternalWrapperScopedTrace::Begin(name);
    end_ = &InternalWrapperScopedTrace::End;
  }
}

void SetTraceCounter(std::string_view name, int64_t value) {
  if (IsCameraTraceOn()) atrace_int64(ATRACE_TAG_CAMERA, std::string(name).c_str(), value);
}

void BeginAsyncTrace(std::string_view name, int32_t cookie) {
  if (IsCameraTraceOn()) atrace_async_begin(ATRACE_TAG_CAMERA, std::string(name).c_str(), cookie);
}

void EndAsyncTrace(std::string_view name, int32_t cookie) {
  if (IsCameraTraceOn()) atrace_async_end(ATRACE_TAG_CAMERA, std::string(name).c_str(), cookie);
}

AsyncTraceFilter::AsyncTraceFilter(std::string track_name) : track_name_(std::move(track_name)) {}

void AsyncTraceFilter::Begin(std::string_view slice) {
  if (!IsCameraTraceOn()) return;
  MutexLock lock(mutex_);
  // The lowest free cookie, so that slices which do not overlap share a row in the viewer.
  int32_t cookie = 0;
  while (std::ranges::any_of(open_cookies_, [&](const auto& open) { return open.second == cookie; })) ++cookie;
  const auto [it, added] = open_cookies_.emplace(slice, cookie);
  if (!added) return;
  // Changed only under the mutex, in step with the map. The read without the lock in End just
  // saves locking when nothing is open.
  has_open_slices_ = true;
  atrace_async_for_track_begin(ATRACE_TAG_CAMERA, track_name_.c_str(), it->first.c_str(), cookie);
}

void AsyncTraceFilter::End(std::string_view slice) {
  // Not the tag: a slice that outlasts one trace must not stay open for the next.
  if (!has_open_slices_) return;
  MutexLock lock(mutex_);
  const auto it = open_cookies_.find(slice);
  if (it == open_cookies_.end()) return;
  atrace_async_for_track_end(ATRACE_TAG_CAMERA, track_name_.c_str(), it->second);
  // Frees the cookie: with a on 0 and b on 1, ending a lets the next slice take 0.
  open_cookies_.erase(it);
  has_open_slices_ = !open_cookies_.empty();
}

}  // namespace rezaz
