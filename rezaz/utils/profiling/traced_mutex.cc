#include "rezaz/utils/profiling/traced_mutex.h"

#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

constexpr int32_t kDefaultTraceLevel = 10;

}  // namespace

TracedMutex::TracedMutex(std::string_view name)
    : trace_level_(GetIntProperty("vendor.camera.debug.rezaz_mutex_trace_level", kDefaultTraceLevel)), name_(name) {}

void TracedMutex::LockAndTrace() {
  const int32_t process_level = PerfTrace::GetLevel();
  const bool traced_by_level = trace_level_ <= process_level;
  if (!traced_by_level && !PerfTrace::TracesContestedLocks()) return mutex_.lock();
  {
    const PerfTrace waiting_section(process_level, [this] { return StrCat("Waiting for mutex ", name_); });
    mutex_.lock();
  }
  if (traced_by_level) holding_section_.emplace(trace_level_, [this] { return StrCat("Holding mutex ", name_); });
}

}  // namespace rezaz
