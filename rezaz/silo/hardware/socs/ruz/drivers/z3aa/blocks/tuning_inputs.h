// The engine's Bayer order as the tuning's translators name it.
#pragma once

#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_requirements.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"

namespace rezaz {

inline zeruzeve::BayerPattern GetBayerPattern(const Z3aaRequirements& requirements) {
  constexpr zeruzeve::BayerPattern kByBayerType[] = {zeruzeve::RGGB, zeruzeve::GRBG, zeruzeve::GBRG, zeruzeve::BGGR};
  return kByBayerType[requirements.bayer_type % 4];
}

}  // namespace rezaz
