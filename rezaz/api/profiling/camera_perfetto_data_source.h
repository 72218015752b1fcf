#pragma once

#include <cstdint>
#include <string_view>

#include "platform/android/tracing_sdk.h"

namespace rezaz {

// Makes the process known to the system's tracing service and fires trace triggers when something went wrong.
class CameraPerfettoDataSource : public perfetto::DataSource<CameraPerfettoDataSource> {
 public:
  static void Initialize();                                                      // again: does nothing
  static void ActivateTraceTrigger(std::string_view name, uint32_t ttl_ms = 0);  // at most one a minute in the process
};

}  // namespace rezaz
