// Two payloads for tests that do not care what frames carry.
#pragma once

#include "rezaz/api/thread/fence.h"

namespace rezaz {

// Done when it is sent.
struct TestValue {
  int value = 0;
};

// Done when the test signals it.
struct TestWork {
  SoftwareFence fence;
};

}  // namespace rezaz
