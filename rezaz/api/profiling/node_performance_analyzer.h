#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "absl/functional/function_ref.h"
#include "platform/android/log.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

// What a node, and the controllers and drivers that work for it, report about one processing call.
//   NodePerformanceAnalyzer performance(analyzer, key, frame_number);
//   const auto timer = performance.StartScopedTimer("allocate-image");
class NodePerformanceAnalyzer {
 public:
  class [[nodiscard]] ScopedTimer {  // records a step when it goes out of scope
   public:
    // A step that takes longer than log_threshold is logged, unless that is negative; one that takes longer than
    // trigger_threshold fires the trace trigger.
    ScopedTimer(CpaHandle analyzer, const NodeInputGroupKeyView& key, int64_t frame_number, std::string label,
                Duration log_threshold, std::optional<Duration> trigger_threshold = std::nullopt,
                std::optional<std::string_view> perfetto_tracing_label = std::nullopt,
                android::base::LogSeverity severity = android::base::WARNING);
    ~ScopedTimer();
    ScopedTimer(const ScopedTimer&) = delete;
    ScopedTimer& operator=(const ScopedTimer&) = delete;

   private:
    const CpaHandle analyzer_;
    const NodeInputGroupKeyView key_;
    const int64_t frame_number_;
    const std::string label_;
    const Duration log_threshold_;
    const int64_t start_time_;  // boot clock, ns
    const std::optional<Duration> trigger_threshold_;
    const std::optional<std::string_view> perfetto_tracing_label_;  // names the trace trigger
    const android::base::LogSeverity severity_;
  };

  static constexpr int64_t kInvalidAbsoluteFrameNumber = -1;

  NodePerformanceAnalyzer(CpaHandle analyzer, const NodeInputGroupKeyView& key,
                          int64_t frame_number = kInvalidAbsoluteFrameNumber);
  void SetFrameNumber(int64_t frame_number) { frame_number_ = frame_number; }
  int64_t frame_number() const { return frame_number_; }
  CpaHandle analyzer() const { return analyzer_; }
  const NodeInputGroupKeyView& key() const { return key_; }

  // Records how long the work took, and counts a failure under name + "::not_ok".
  Status TimeCall(std::string_view name, int64_t frame_number, absl::FunctionRef<Status()> work) const;

  // These need the frame number to be set.
  void InjectEvent(std::string_view name) const;
  FenceState WaitOnFence(std::string_view name, const FencedObject* fence, Duration timeout) const;  // null: done
  ScopedTimer StartScopedTimer(std::string label, Duration log_threshold = Nanoseconds(-1),
                               std::optional<Duration> trigger_threshold = std::nullopt,
                               std::optional<std::string_view> perfetto_tracing_label = std::nullopt) const;

 private:
  void CheckFrameNumberIsSet(std::string_view name) const;

  CpaHandle analyzer_;
  NodeInputGroupKeyView key_;
  int64_t frame_number_;
};

// Fence::WaitWithTimeout as a timed call.
Status TimedFenceWait(const NodePerformanceAnalyzer& analyzer, std::string_view name, int64_t frame_number,
                      const FencedObject* fence, Duration timeout);

}  // namespace rezaz
