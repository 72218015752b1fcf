#include "rezaz/utils/profiling/isp_performance_analyzer.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

IspPerformanceAnalyzer::IspPerformanceAnalyzer(CpaHandle analyzer, uint32_t camera,
                                               std::optional<std::string> isp_entity_name)
    : analyzer_(analyzer), camera_(camera), isp_entity_name_(std::move(isp_entity_name)) {}

void IspPerformanceAnalyzer::RecordEvent(int64_t frame_number, std::string_view event,
                                         std::optional<std::string_view> isp_entity_name_override) const {
  CHECK(isp_entity_name_.has_value() || isp_entity_name_override.has_value())
      << "ISP entity name is not initialized, ISP entity name override must be provided";
  if (!analyzer_) return;
  const std::string_view entity = isp_entity_name_.has_value() ? *isp_entity_name_ : *isp_entity_name_override;
  analyzer_.RecordIspEvent(camera_, entity, frame_number,
                           {.name = std::string(event), .time = GetCurrentBootTimeNanos()});
}

}  // namespace rezaz
