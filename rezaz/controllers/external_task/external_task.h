// A short piece of work that belongs to no graph, as it is handed to a TaskSubmitter.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "rezaz/fabric/graph/scheduling_params.h"

namespace rezaz {

struct ExternalTask {
  std::string name;
  ThreadConfig thread_config = {};  // the controller's own pool goes by the priority alone
  uint32_t client_value = 0;        // carried along to an interceptor
  std::function<void()> work;
};

}  // namespace rezaz
