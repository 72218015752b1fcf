#include "rezaz/api/profiling/node_performance_analyzer.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

NodePerformanceAnalyzer::ScopedTimer::ScopedTimer(CpaHandle analyzer, const NodeInputGroupKeyView& key,
                                                  int64_t frame_number, std::string label, Duration log_threshold,
                                                  std::optional<Duration> trigger_threshold,
                                                  std::optional<std::string_view> perfetto_tracing_label,
                                                  android::base::LogSeverity severity)
    : analyzer_(analyzer),
      key_(key),
      frame_number_(frame_number),
      label_(std::move(label)),
      log_threshold_(log_threshold),
      start_time_(analyzer ? GetCurrentBootTimeNanos() : 0),
      trigger_threshold_(trigger_threshold),
      perfetto_tracing_label_(perfetto_tracing_label),
      severity_(severity) {
  if (trigger_threshold.has_value()) CHECK(perfetto_tracing_label.has_value());
}

NodePerformanceAnalyzer::ScopedTimer::~ScopedTimer() {
  if (!analyzer_) return;
  const int64_t end_time = GetCurrentBootTimeNanos();
  analyzer_.RecordTimedCall(key_, frame_number_, label_, start_time_, end_time);

  const Duration elapsed = Nanoseconds(end_time - start_time_);
  if (log_threshold_ >= ZeroDuration() && elapsed > log_threshold_ && android::base::ShouldLog(severity_)) {
    android::base::LogMessage(__FILE__, __LINE__, severity_, 0).stream()
        << "[CPA] Node " << key_.node_name << ":" << key_.group_name << " timer " << label_ << " (frame "
        << frame_number_ << ") took " << ToDoubleMilliseconds(elapsed) << " ms";
  }
  if (trigger_threshold_.has_value() && elapsed > *trigger_threshold_) {
    analyzer_.ActivateTraceTrigger(*perfetto_tracing_label_);
  }
}

NodePerformanceAnalyzer::NodePerformanceAnalyzer(CpaHandle analyzer, const NodeInputGroupKeyView& key,
                                                 int64_t frame_number)
    : analyzer_(analyzer), key_(key), frame_number_(frame_number) {}

Status NodePerformanceAnalyzer::TimeCall(std::string_view name, int64_t frame_number,
                                         absl::FunctionRef<Status()> work) const {
  if (!analyzer_) return work();
  const int64_t start_time = GetCurrentBootTimeNanos();
  Status status = work();
  analyzer_.RecordTimedCall(key_, frame_number, name, start_time, GetCurrentBootTimeNanos());
  if (!status.ok()) analyzer_.IncrementNodeCounter(key_, frame_number, StrCat(name, "::not_ok"), 1);
  return status;
}

void NodePerformanceAnalyzer::InjectEvent(std::string_view name) const {
  if (!analyzer_) return;
  CheckFrameNumberIsSet(name);
  analyzer_.InjectNodeEvent(key_, frame_number_, name);
}

FenceState NodePerformanceAnalyzer::WaitOnFence(std::string_view name, const FencedObject* fence,
                                                Duration timeout) const {
  const auto wait = [&]() -> FenceState { return fence != nullptr ? fence->WaitForDone(timeout) : OkStatus(); };
  if (!analyzer_) return wait();
  CHECK_NE(frame_number_, kInvalidAbsoluteFrameNumber) << fmt::format(
      "Frame number is not set before waiting on fence. fence:{},node:{},input port group:{},camera id:{:d}", name,
      key_.node_name, key_.group_name, key_.camera_id);

  const int64_t start_time = GetCurrentBootTimeNanos();
  FenceState state = wait();
  analyzer_.RecordTimedCall(key_, frame_number_, name, start_time, GetCurrentBootTimeNanos());
  if (!state.has_value() || !state->ok()) {
    analyzer_.IncrementNodeCounter(key_, frame_number_, StrCat(name, state.has_value() ? "::not_ok" : "::timed_out"),
                                   1);
  }
  return state;
}

NodePerformanceAnalyzer::ScopedTimer NodePerformanceAnalyzer::StartScopedTimer(
    std::string label, Duration log_threshold, std::optional<Duration> trigger_threshold,
    std::optional<std::string_view> perfetto_tracing_label) const {
  CheckFrameNumberIsSet(label);
  return {analyzer_, key_, frame_number_, std::move(label), log_threshold, trigger_threshold, perfetto_tracing_label};
}

void NodePerformanceAnalyzer::CheckFrameNumberIsSet(std::string_view name) const {
  if (frame_number_ != kInvalidAbsoluteFrameNumber) return;
  LOG(FATAL) << fmt::format(
      "Frame number is not set before injecting event. event:{},node:{},input port group:{},camera id:{:d}", name,
      key_.node_name, key_.group_name, key_.camera_id);
}

Status TimedFenceWait(const NodePerformanceAnalyzer& analyzer, std::string_view name, int64_t frame_number,
                      const FencedObject* fence, Duration timeout) {
  return analyzer.TimeCall(name, frame_number, [&] { return Fence::WaitWithTimeout(fence, timeout); });
}

}  // namespace rezaz
