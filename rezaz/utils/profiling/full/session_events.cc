#include "rezaz/utils/profiling/full/session_events.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_performance_data.pb.h"

namespace rezaz {
namespace {

void Fill(const FlushRecord& flush, FlushData& out) {
  if (!FlushData::FlushIntent_IsValid(flush.intent)) LOG(ERROR) << "Unexpected value for FlushIntent: " << flush.intent;
  out.set_intent(flush.intent == FlushData::FLUSH_ALL ? FlushData::FLUSH_ALL : FlushData::FLUSH_CURRENT);
  out.set_start_time(flush.start_time);
  out.set_end_time(flush.end_time);
  for (const auto& [camera, frame_number] : flush.marks) {
    FlushData::FlushMark& mark = *out.add_marks();
    mark.set_camera_id(camera);
    mark.set_frame_number(frame_number);
  }
}

void Fill(const absl::flat_hash_set<uint64_t>& values, HeapAllocationDistribution& out) {
  for (const uint64_t value : values) {
    HeapAllocationCounts& counts = *out.add_counts();
    counts.set_size(static_cast<uint32_t>(value));
    counts.set_count(value >> 32);
  }
}

}  // namespace

void SessionEvents::RecordRequest(uint32_t request_id, uint32_t throttling_severity) {
  MutexLock lock(state_mutex_);
  if (request_id < next_request_id_) return;
  next_request_id_ = request_id + 1;
  RequestRange* last = request_ranges_.empty() ? nullptr : &request_ranges_.At(request_ranges_.size() - 1);
  if (last != nullptr && last->throttling_severity == throttling_severity) {
    last->last_request_id = request_id;
  } else {
    request_ranges_.Push() = {throttling_severity, request_id, request_id};
  }
}

void SessionEvents::RecordFlush(FlushRecord flush) {
  MutexLock lock(flush_mutex_);
  flushes_.Push() = std::move(flush);
}

void SessionEvents::AddHashSet(absl::flat_hash_set<uint64_t> values) {
  MutexLock lock(state_mutex_);
  hash_sets_.Push() = std::move(values);
}

void SessionEvents::AddToReport(CameraPerformanceDataFile& report) {
  {
    MutexLock lock(flush_mutex_);
    for (const FlushRecord& flush : flushes_) Fill(flush, *report.mutable_session()->add_flushes());
  }
  MutexLock lock(state_mutex_);
  StateTransitionData& transitions = *report.mutable_state_transitions();
  for (const RequestRange& range : request_ranges_) {
    StateIntervalData& interval = *transitions.add_intervals();
    interval.set_throttling_severity(range.throttling_severity);
    interval.set_first_request_id(range.first_request_id);
    interval.set_last_request_id(range.last_request_id);
  }
  HeapAllocationData& heap = *report.mutable_heap_allocations();
  for (const absl::flat_hash_set<uint64_t>& values : hash_sets_) Fill(values, *heap.add_distributions());
}

void SessionEvents::Reset() {
  {
    MutexLock lock(state_mutex_);
    next_request_id_ = 0;
    request_ranges_.Clear();
  }
  MutexLock lock(flush_mutex_);
  flushes_.Clear();
}

}  // namespace rezaz
