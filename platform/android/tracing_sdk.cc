/*
 * Feeds track events and triggers into the shared TraceFile and keeps lists of triggers and data
 * sources. BeginTrackEvent in the header filters by category and gathers the annotations, then
 * BeginAnnotatedEvent builds the slice here; EndTrackEvent applies the same filter to the end.
 * Initialize must have run before such events count, while triggers do not depend on it.
 */
#include "platform/android/tracing_sdk.h"

#include <algorithm>
#include <atomic>

#include "platform/android/recent_calls.h"
#include "platform/android/trace_file.h"
#include "platform/thread/mutex.h"

namespace {

using platform::TraceFile;
using platform::trace::TrackEvent;

constinit std::atomic<bool> initialized{false};

// The mutex guards data_sources alone; triggers is used without holding it.
struct Records {
  platform::RecentCalls<platform::TraceTrigger> triggers;
  platform::Mutex mutex;
  std::vector<std::string> data_sources ABSL_GUARDED_BY(mutex);
};

Records& GetRecords() {
  [[clang::no_destroy]] static Records records;
  return records;
}

// A visitor for std::visit: the type held by the annotation's variant picks the overload, and so
// the field that is set.
struct AnnotationWriter {
  void operator()(bool value) const { out.set_bool_value(value); }
  void operator()(uint64_t value) const { out.set_uint_value(value); }
  void operator()(int64_t value) const { out.set_int_value(value); }
  void operator()(double value) const { out.set_double_value(value); }
  void operator()(std::string_view value) const { out.set_string_value(std::string(value)); }

  platform::trace::DebugAnnotation& out;
};

}  // namespace

namespace perfetto {

void Tracing::Initialize(const TracingInitArgs&) { initialized = true; }

bool Tracing::IsInitialized() { return initialized; }

// A trigger is listed even when no trace runs; TraceFile then drops the instant event. An instant
// opens no slice, so it needs no end.
void Tracing::ActivateTriggers(const std::vector<std::string>& triggers, uint32_t ttl_ms) {
  for (const std::string& name : triggers) {
    GetRecords().triggers.Add({name, ttl_ms});
    TrackEvent event;
    event.set_type(TrackEvent::INSTANT);
    event.set_name(name);
    TraceFile::Instance().AddThreadEvent(std::move(event));
  }
}

// A repeated name is not added again, but the call still returns true.
bool RegisterDataSource(const DataSourceDescriptor& descriptor) {
  Records& records = GetRecords();
  platform::MutexLock lock(records.mutex);
  if (std::ranges::count(records.data_sources, descriptor.name()) == 0)
    records.data_sources.push_back(descriptor.name());
  return true;
}

void internal::BeginAnnotatedEvent(std::string_view category, std::string_view name,
                                   const std::vector<Annotation>& annotations) {
  TrackEvent event;
  event.set_type(TrackEvent::SLICE_BEGIN);
  event.add_categories(std::string(category));
  event.set_name(std::string(name));
  for (const Annotation& annotation : annotations) {
    platform::trace::DebugAnnotation& out = *event.add_debug_annotations();
    out.set_name(std::string(annotation.name));
    std::visit(AnnotationWriter{out}, annotation.value);
  }
  TraceFile::Instance().AddThreadEvent(std::move(event));
}

void EndTrackEvent(std::string_view category) {
  if (!IsCategoryEnabled(category)) return;
  TrackEvent event;
  event.set_type(TrackEvent::SLICE_END);
  TraceFile::Instance().AddThreadEvent(std::move(event));
}

}  // namespace perfetto

namespace platform {

std::vector<TraceTrigger> TakeTraceTriggers() { return GetRecords().triggers.Take(); }

// Returns a copy made under the lock, so later registrations do not change it.
std::vector<std::string> RegisteredDataSources() {
  Records& records = GetRecords();
  platform::MutexLock lock(records.mutex);
  return records.data_sources;
}

}  // namespace platform
