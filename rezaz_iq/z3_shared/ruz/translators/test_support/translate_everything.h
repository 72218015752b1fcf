#pragma once

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_bundle.h"

namespace rezaz {

// Runs every form of every translator over the bundle, for a plain frame of 4032 x 3024 pixels, and discards the
// records. The first error, with its block's name; NotFound when one of the 23 blocks is missing.
Status TranslateEverything(const TuningBundle& bundle);

}  // namespace rezaz
