/*
 * Turns the platform's trace calls into track events for the one TraceFile. A call first tests its
 * tag against the enabled mask, so that no event is built while tracing is off; TraceFile checks
 * again under its lock, since the trace may stop in between.
 */
#include "platform/android/trace.h"

#include "platform/android/trace_file.h"

namespace {

using platform::TraceFile;
using platform::trace::TrackEvent;

TrackEvent SliceBegin(const char* name) {
  TrackEvent event;
  event.set_type(TrackEvent::SLICE_BEGIN);
  event.set_name(name);
  return event;
}

// An end has no name: it closes the innermost slice still open on its track.
TrackEvent SliceEnd() {
  TrackEvent event;
  event.set_type(TrackEvent::SLICE_END);
  return event;
}

}  // namespace

void atrace_begin(uint64_t tag, const char* name) {
  if (atrace_is_tag_enabled(tag)) TraceFile::Instance().AddThreadEvent(SliceBegin(name));
}

void atrace_end(uint64_t tag) {
  if (atrace_is_tag_enabled(tag)) TraceFile::Instance().AddThreadEvent(SliceEnd());
}

// The name serves for both the track and the slice, so atrace_async_end finds the track by name
// and cookie.
void atrace_async_begin(uint64_t tag, const char* name, int32_t cookie) {
  atrace_async_for_track_begin(tag, name, name, cookie);
}

void atrace_async_end(uint64_t tag, const char* name, int32_t cookie) { atrace_async_for_track_end(tag, name, cookie); }

void atrace_async_for_track_begin(uint64_t tag, const char* track_name, const char* name, int32_t cookie) {
  if (atrace_is_tag_enabled(tag)) TraceFile::Instance().AddAsyncEvent(track_name, cookie, SliceBegin(name));
}

void atrace_async_for_track_end(uint64_t tag, const char* track_name, int32_t cookie) {
  if (atrace_is_tag_enabled(tag)) TraceFile::Instance().AddAsyncEvent(track_name, cookie, SliceEnd());
}

void atrace_int(uint64_t tag, const char* name, int32_t value) { atrace_int64(tag, name, value); }

void atrace_int64(uint64_t tag, const char* name, int64_t value) {
  if (atrace_is_tag_enabled(tag)) TraceFile::Instance().SetCounter(name, value);
}

namespace platform {

// Constant initialisation lets trace calls made from static initialisers elsewhere read 0 here.
constinit std::atomic<uint64_t> internal::enabled_trace_tags{0};

bool StartTrace(const std::string& path, uint64_t atrace_tags) {
  return TraceFile::Instance().Start(path, atrace_tags);
}

void StopTrace() { TraceFile::Instance().Stop(); }

}  // namespace platform
