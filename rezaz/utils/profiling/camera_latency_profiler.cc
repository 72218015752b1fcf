/*
 * Connects the platform's profiler to CameraLatencyAnalyzer: the constructor settles whether there
 * is an analyzer, and the destructor hands it the profile name and the latencies gathered in
 * between.
 */
#include "rezaz/utils/profiling/camera_latency_profiler.h"

#include "rezaz/api/log/log.h"
#include "rezaz/utils/profiling/analyzer_properties.h"
#include "rezaz/utils/profiling/camera_latency_analyzer.h"

namespace rezaz {

CameraLatencyProfiler::CameraLatencyProfiler(int32_t option)
    : analyzer_(kEnablePerformanceAnalyzer.Get() ? &CameraLatencyAnalyzer::GetInstance() : nullptr),
      profiler_(Profiler::Create(option)) {
  CHECK(profiler_ != nullptr);
}

CameraLatencyProfiler::~CameraLatencyProfiler() {
  if (analyzer_ == nullptr) return;
  const std::string name = profiler_->GetProfileName();
  analyzer_->Analyze(name, profiler_->GetLatencies());
}

}  // namespace rezaz
