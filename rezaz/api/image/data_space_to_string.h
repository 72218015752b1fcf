// The text of a data space in stream descriptions, logs and dumps.
#pragma once

#include <string>

#include "rezaz/api/image/data_space.h"

namespace rezaz {

std::string DataSpaceToString(const DataSpace& data_space);

}  // namespace rezaz
