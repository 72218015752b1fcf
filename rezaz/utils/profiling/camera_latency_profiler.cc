#include "rezaz/utils/profiling/camera_latency_profiler.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/utils/profiling/camera_latency_analyzer.h"

namespace rezaz {

CameraLatencyProfiler::CameraLatencyProfiler(int32_t option)
    : analyzer_(GetBoolProperty("vendor.camera.debug.camera_performance_analyzer.enable", true)
                    ? &CameraLatencyAnalyzer::GetInstance()
                    : nullptr),
      profiler_(Profiler::Create(option)) {
  CHECK(profiler_ != nullptr);
}

CameraLatencyProfiler::~CameraLatencyProfiler() {
  if (analyzer_ == nullptr) return;
  const std::string name = profiler_->GetProfileName();
  analyzer_->Analyze(name, profiler_->GetLatencies());
}

}  // namespace rezaz
