#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

struct BayerCodes {
  zeruzeve::BayerPattern pattern;
  ColorFilterArrangement arrangement;
  uint32_t pixel_order;
  uint32_t red_position;  // in the 2 x 2 cell, in raster order
};

constexpr BayerCodes kBayerCodes[] = {
    {zeruzeve::RGGB, ColorFilterArrangement::kRggb, 1, 0},
    {zeruzeve::BGGR, ColorFilterArrangement::kBggr, 2, 3},
    {zeruzeve::GRBG, ColorFilterArrangement::kGrbg, 0, 1},
    {zeruzeve::GBRG, ColorFilterArrangement::kGbrg, 3, 2},
};

uint32_t CodeOf(zeruzeve::BayerPattern pattern, uint32_t BayerCodes::* code) {
  for (const BayerCodes& codes : kBayerCodes) {
    if (codes.pattern == pattern) return codes.*code;
  }
  LOG(ERROR) << "Invalid bayer_pattern: " << static_cast<int>(pattern);
  return 0;
}

}  // namespace

StatusOr<zeruzeve::BayerPattern> ColorFilterArrangementToBayerPattern(ColorFilterArrangement arrangement) {
  for (const BayerCodes& codes : kBayerCodes) {
    if (codes.arrangement == arrangement) return codes.pattern;
  }
  return InvalidArgumentErrorBuilder() << "Color filter arrangement (" << ColorFilterArrangementToString(arrangement)
                                       << ") not convertible to Bayer pattern";
}

uint32_t BayerPatternToPixelOrder(zeruzeve::BayerPattern pattern) { return CodeOf(pattern, &BayerCodes::pixel_order); }

uint32_t BayerPatternToZtnrPixelOrder(zeruzeve::BayerPattern pattern) {
  return CodeOf(pattern, &BayerCodes::red_position);
}

uint32_t BayerPatternToZ3aaBayerType(zeruzeve::BayerPattern pattern) {
  return CodeOf(pattern, &BayerCodes::red_position);
}

}  // namespace rezaz
