// What the files behind binder.h and the simulated services need of each other.
#pragma once

#include "platform/android/binder.h"

namespace platform::internal {

bool OnBinderThread();

ndk::SpAIBinder NewReference(AIBinder* binder);

// Takes the binder out of the service manager under all its names; their declarations stay.
void Unregister(AIBinder* binder);

// Leaves only a fresh set of simulated services declared and registered.
void ResetServiceManager();

}  // namespace platform::internal
