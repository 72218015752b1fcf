#include "rezaz/utils/profiling/performance_analyzer_factory.h"

#include <memory>

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/utils/experiment_flag.h"
#include "rezaz/utils/profiling/analyzer_properties.h"
#include "rezaz/utils/profiling/full/camera_performance_analyzer_impl.h"
#include "rezaz/utils/profiling/lite/camera_performance_analyzer_lite.h"

namespace rezaz {

PerformanceAnalyzerKind SelectPerformanceAnalyzer() {
  if (SystemProperties::GetInstance().Get("ro.build.type", "") == "user" ||
      ExperimentFlag("force_cpa_lite", false).GetBoolValue() || kEnablePerformanceAnalyzerLite.Get()) {
    LOG(INFO) << "[CPA] CPA-Lite is enabled.";
    return PerformanceAnalyzerKind::kLite;
  }
  if (kEnablePerformanceAnalyzer.Get()) {
    LOG(INFO) << "[CPA] CameraPerformanceAnalyzer profiling is enabled.";
    return PerformanceAnalyzerKind::kFull;
  }
  LOG(INFO) << "[CPA] CameraPerformanceAnalyzer profiling is disabled.";
  return PerformanceAnalyzerKind::kNoOp;
}

std::unique_ptr<CameraPerformanceAnalyzer> CameraPerformanceAnalyzer::Create(const ProcessingGraph& graph,
                                                                             const GraphConfiguration& configuration,
                                                                             uint64_t session_id) {
  const PerfTrace trace(0, "CameraPerformanceAnalyzer::Create");
  switch (SelectPerformanceAnalyzer()) {
    case PerformanceAnalyzerKind::kFull:
      return std::make_unique<CameraPerformanceAnalyzerImpl>(graph, configuration, SystemProperties::GetInstance(),
                                                             session_id);
    case PerformanceAnalyzerKind::kLite:
      return std::make_unique<CameraPerformanceAnalyzerLite>(graph, configuration, session_id);
    case PerformanceAnalyzerKind::kNoOp: break;
  }
  return std::make_unique<NoOpPerformanceAnalyzer>();
}

}  // namespace rezaz
