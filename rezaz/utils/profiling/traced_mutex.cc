#include "rezaz/utils/profiling/traced_mutex.h"

#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kMutexTraceLevel{
    "vendor.camera.debug.rezaz_mutex_trace_level", 10,
    "the perf_trace_level from which on traces show all waits for some locks, and how long these are held"};

}  // namespace

TracedMutex::TracedMutex(std::string_view name)
    : trace_level_(kMutexTraceLevel.Get()),
      waiting_label_(StrCat("Waiting for mutex ", name)),
      holding_label_(StrCat("Holding mutex ", name)) {}

void TracedMutex::LockAndTrace() {
  const int32_t process_level = PerfTrace::GetLevel();
  const bool traced_by_level = trace_level_ <= process_level;
  if (!traced_by_level && !PerfTrace::TracesContestedLocks()) return mutex_.lock();
  {
    const PerfTrace waiting_section(process_level, waiting_label_);
    mutex_.lock();
  }
  if (traced_by_level) holding_section_.emplace(trace_level_, holding_label_);
}

}  // namespace rezaz
