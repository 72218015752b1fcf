// Converts between real numbers and the signed fixed-point codes that registers hold.
#pragma once

#include <cstdint>

namespace rezaz {

class QCodec {
 public:
  // The sign is not counted. Fatal unless both are at least 0 and their sum is below 64.
  QCodec(int integer_bits, int fraction_bits);

  // Rounds to nearest, halves away from zero, and saturates at the largest magnitude that the bits hold. NaN gives 0.
  int64_t Encode(double value) const;
  double Decode(int64_t code) const;

 private:
  int integer_bits_;
  int fraction_bits_;
};

}  // namespace rezaz
