// For every wait whose expiry loses something or warns. Messages print the nominal time.
//
//   if (!Fence::WaitWithTimeout(done, Stretched(kFrameLimit)).ok()) LOG(ERROR) << "No frame in " << kFrameLimit;
//
// Not for polls, intended delays or the watches of a client, which stretch their limits themselves.
#pragma once

#include "platform/imaging_driver/posix.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

// The limit itself on a phone. A simulated device is slower, so limits of up to 2 s grow by its time-out scale.
inline Duration Stretched(Duration limit) {
  return limit <= Seconds(2) ? limit * imaging_driver::TimeoutScale() : limit;
}

}  // namespace rezaz
