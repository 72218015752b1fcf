#include "rezaz/api/math/q_codec.h"

#include <cmath>

#include "rezaz/api/log/log.h"

namespace rezaz {

QCodec::QCodec(int integer_bits, int fraction_bits) : integer_bits_(integer_bits), fraction_bits_(fraction_bits) {
  CHECK_GE(integer_bits, 0);
  CHECK_GE(fraction_bits, 0);
  CHECK_LT(integer_bits + fraction_bits, 64);
}

int64_t QCodec::Encode(double value) const {
  if (std::isnan(value)) return 0;
  const uint64_t limit = uint64_t{1} << (integer_bits_ + fraction_bits_);
  const double code = std::round(std::ldexp(value, fraction_bits_));
  if (std::abs(code) < static_cast<double>(limit)) return static_cast<int64_t>(code);
  const auto largest = static_cast<int64_t>(limit - 1);
  return code < 0 ? -largest : largest;
}

double QCodec::Decode(int64_t code) const { return std::ldexp(static_cast<double>(code), -fraction_bits_); }

}  // namespace rezaz
