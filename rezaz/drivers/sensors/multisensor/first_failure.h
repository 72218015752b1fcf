// For a clean-up whose steps all run, whichever fail.
#pragma once

#include <initializer_list>

#include "rezaz/api/status/status.h"

namespace rezaz {

// The steps run in the order in which they stand: FirstFailure({Stop(), PowerDown()}).
inline Status FirstFailure(std::initializer_list<Status> outcomes) {
  for (const Status& outcome : outcomes) {
    if (!outcome.ok()) return outcome;
  }
  return OkStatus();
}

}  // namespace rezaz
