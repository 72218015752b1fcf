#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/api/profiling/camera_performance_analyzer.h"

namespace rezaz {

// Through which the driver of an ISP block reports named events of a frame.
class IspPerformanceAnalyzer {
 public:
  IspPerformanceAnalyzer(CpaHandle analyzer, uint32_t camera, std::optional<std::string> isp_entity_name);

  // Records the event at the present time. The override names the block for an object that was made without a name.
  void RecordEvent(int64_t frame_number, std::string_view event,
                   std::optional<std::string_view> isp_entity_name_override = std::nullopt) const;

 private:
  CpaHandle analyzer_;
  uint32_t camera_;
  std::optional<std::string> isp_entity_name_;  // stronger than the override
};

}  // namespace rezaz
