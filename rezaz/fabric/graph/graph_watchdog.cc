#include "rezaz/fabric/graph/graph_watchdog.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/time/time.h"
#include "rezaz/fabric/graph/framework_entry_point.h"
#include "rezaz/fabric/graph/processing_graph.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kPatience{
    "vendor.camera.debug.graph_runner_watchdog_count", 5,
    "ticks without progress after which a graph with requests in flight counts as stuck"};

// How long a request with a manual exposure of this length may take. An application may ask for more than any sensor
// does.
Duration TimeAllowedFor(Duration exposure) {
  exposure = std::min(exposure, Minutes(1));
  return exposure <= Seconds(4) ? 4 * exposure + Seconds(1) : exposure + Seconds(18);
}

}  // namespace

GraphWatchdog::GraphWatchdog(ProcessingGraph& graph, Alarms alarms)
    : graph_(graph), alarms_(std::move(alarms)), patience_(kPatience.Get()) {}

void GraphWatchdog::Start(ThreadPool& thread_pool) {
  {
    MutexLock lock(mutex_);
    is_running_ = true;
  }
  thread_ = thread_pool.ScheduleWithThreadSchedule([this] { Watch(); }, {.name = "WatchDog"});
}

void GraphWatchdog::Stop() {
  {
    MutexLock lock(mutex_);
    is_running_ = false;
    stop_requested_.Signal();
  }
  thread_.get();
}

void GraphWatchdog::OnEarlyLimitReached(const std::string& group) {
  MutexLock lock(mutex_);
  early_limit_reached_groups_.insert(group);
}

void GraphWatchdog::Watch() {
  const Duration tick = graph_.timeouts().watchdog_tick;
  int64_t idle_count = 0;
  int64_t last_run_count = 0;
  std::optional<uint32_t> last_oldest_request;
  while (true) {
    CheckEarlyLimits();
    FrameworkEntryPoint* entry = graph_.GetRequestInjector();
    const bool has_requests = entry != nullptr && entry->GetInflightRequestCount() > 0;
    const std::optional<int64_t> exposure = has_requests ? entry->GetMaxInflightManualExposureTime() : std::nullopt;
    const int64_t threshold =
        std::max<int64_t>(patience_, exposure ? TimeAllowedFor(Nanoseconds(*exposure)) / tick : 0);
    {
      MutexLock lock(mutex_);
      const auto is_stopped = [this] {
        mutex_.AssertHeld();
        return !is_running_;
      };
      if (stop_requested_.WaitFor(mutex_, tick, is_stopped)) return;
    }
    if (!has_requests) continue;

    const std::optional<uint32_t> oldest_request = entry->GetOldestInflightRequestId();
    const int64_t run_count = run_count_;
    if (run_count != last_run_count && (!oldest_request || oldest_request != last_oldest_request)) {
      last_run_count = run_count;
      last_oldest_request = oldest_request;
      idle_count = 0;
      continue;
    }
    ++idle_count;
    LOG(INFO) << "GraphRunner watchdog status : idle_count: " << idle_count << ", watchdog_count: " << threshold
              << ", current_scheduling_count: " << run_count
              << ", current_min_inflight_request_id: " << (oldest_request ? StrCat(*oldest_request) : "nullopt");
    if (idle_count < threshold) continue;
    if (!entry->HasResponsesBeingSent()) alarms_.on_stuck();
    LOG(INFO) << "Not triggering the watchdog while we're sending framework callbacks";
  }
}

void GraphWatchdog::CheckEarlyLimits() {
  std::string names;
  {
    MutexLock lock(mutex_);
    if (early_limit_reached_groups_.empty()) return;
    names = StrJoin(early_limit_reached_groups_, ", ");
  }
  alarms_.on_early_limit("ProcessInputEarly limit reached for: " + names);
}

}  // namespace rezaz
