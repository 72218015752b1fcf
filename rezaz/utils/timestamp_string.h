// A time as part of a file name.
#pragma once

#include <string>

#include "rezaz/api/time/time.h"

namespace rezaz {

// Local time to the millisecond: "20261219_090507_042".
std::string GetTimestampString(Time time = Now());

}  // namespace rezaz
