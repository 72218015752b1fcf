#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_block_wbg.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/math/q_codec.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_registers.h"

namespace rezaz {
namespace {

constexpr float kMinGain = 0;
constexpr float kMaxGain = 2047.5f;
constexpr int kCodeBits = 12;

Status ValidateWbGain(float gain) {
  if (!(gain >= kMinGain)) return InvalidArgumentErrorBuilder() << "Should GE to " << kMinGain << " but it's " << gain;
  if (gain > kMaxGain) return InvalidArgumentErrorBuilder() << "Should LE to " << kMaxGain << " but it's " << gain;
  return OkStatus();
}

Status Validate(const WhiteBalanceConfig& gains) {
  RETURN_IF_ERROR(ValidateWbGain(gains.r)) << "R gain is invalid";
  RETURN_IF_ERROR(ValidateWbGain(gains.g_even)) << "G even gain is invalid";
  RETURN_IF_ERROR(ValidateWbGain(gains.g_odd)) << "G odd gain is invalid";
  RETURN_IF_ERROR(ValidateWbGain(gains.b)) << "B gain is invalid";
  return OkStatus();
}

// The gain is code / 2^(11 - shift).
struct EncodedGain {
  uint32_t shift;
  uint32_t code;
};

EncodedGain EncodeWbGain(float gain) {
  const int integer_bits = std::ilogb(std::max(gain, 1.f)) + 1;
  return {static_cast<uint32_t>(integer_bits - 1),
          static_cast<uint32_t>(QCodec(integer_bits, kCodeBits - integer_bits).Encode(gain))};
}

}  // namespace

Status ConfigureWbg(IoEntryBuilder& io, int32_t core, uint32_t pixel_order, const WhiteBalanceConfig& gains) {
  RETURN_IF_ERROR(Validate(gains)) << "White balance input is invalid";
  if (gains.g_even != gains.g_odd) {
    LOG_EVERY_N_SEC(WARNING, 3) << "2 green gains should be equal: {red_gain: " << gains.r
                                << ", green_even_gain: " << gains.g_even << ", green_odd_gain: " << gains.g_odd
                                << ", blue_gain: " << gains.b << "}";
  }
  const EncodedGain green = EncodeWbGain(gains.g_even);
  const EncodedGain encoded[] = {EncodeWbGain(gains.r), green, green, EncodeWbGain(gains.b)};
  io.Write(core, ipp::kWbgBypass, 0);
  for (uint32_t color = 0; color < std::size(encoded); ++color)
    io.Write(core, ipp::kWbgWbGain[color], encoded[color].code);
  for (uint32_t color = 0; color < std::size(encoded); ++color)
    io.Write(core, ipp::kWbgWbShift[color], encoded[color].shift);
  io.Write(core, ipp::kWbgPixelOrder, pixel_order);
  return OkStatus();
}

}  // namespace rezaz
