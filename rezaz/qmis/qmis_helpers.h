// Statuses in the form that a kernel fence can carry. StatusFromErrno is the way back.
#pragma once

#include "rezaz/api/status/status.h"

namespace rezaz {

int CanonicalCodeToErrno(const Status& status);  // positive; 0 for OK

}  // namespace rezaz
