#include "rezaz/api/profiling/camera_perfetto_data_source.h"

#include <optional>
#include <string>

#include "rezaz/api/log/log.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"

namespace rezaz {
namespace {

constexpr Duration kMinTimeBetweenTriggers = Seconds(60);

constinit Mutex trigger_mutex;
// Boot clock, ns; of a trigger of any name.
constinit std::optional<int64_t> last_trigger_time ABSL_GUARDED_BY(trigger_mutex);

}  // namespace

void CameraPerfettoDataSource::Initialize() {
  if (perfetto::Tracing::IsInitialized()) return;
  perfetto::Tracing::Initialize({.backends = perfetto::kSystemBackend});
  perfetto::DataSourceDescriptor descriptor;
  descriptor.set_name("android.hardware.camera");
  Register(descriptor);
}

void CameraPerfettoDataSource::ActivateTraceTrigger(std::string_view name, uint32_t ttl_ms) {
  MutexLock lock(trigger_mutex);
  if (!perfetto::Tracing::IsInitialized()) {
    LOG(INFO) << "Perfetto tracing is not initialized. Trace trigger for " << name << " will be ignored.";
    return;
  }
  const int64_t now = GetCurrentBootTimeNanos();
  if (last_trigger_time.has_value() && Nanoseconds(now - *last_trigger_time) < kMinTimeBetweenTriggers) {
    LOG(INFO) << "Insufficient time has passed since the last trigger. Trace trigger for " << name
              << " will be ignored.";
    return;
  }
  perfetto::Tracing::ActivateTriggers({std::string(name)}, ttl_ms);
  LOG(INFO) << "Trace trigger activated successfully for " << name << ".";
  last_trigger_time = now;
}

}  // namespace rezaz
