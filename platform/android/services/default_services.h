// The services with which the service manager starts.
#pragma once

#include <string>
#include <vector>

#include "platform/android/binder.h"

namespace platform::internal {

struct NamedService {
  std::string instance;
  ndk::SpAIBinder binder;
};

// Makes the services that the controls of simulated_services.h act on from now on.
std::vector<NamedService> MakeSimulatedServices();

}  // namespace platform::internal
