/*
 * Divides the slopes and biases of a tone mapping grid by 8 and rebuilds the global curve in
 * place, so that an input an eighth as large gives an eighth of the former output.
 */
#include "rezaz_iq/z3_shared/curves/scaled_down_dezori.h"

#include <span>

#include "platform/android/utils.h"
#include "rezaz/api/log/log.h"

namespace rezaz {

void ScaleDownDezori(LocalToneMappingDataV1& ltm_data) {
  constexpr int kFactor = 8;
  const LocalToneMappingDataV1::GridDesc& desc = ltm_data.grid().GetDesc();
  CHECK_EQ(desc.GetBytesPerEntry(), 2) << "grid must be comprised of 16-bit entries.";
  const std::span entries(static_cast<android::half*>(ltm_data.grid().GetData()), desc.GetBufferSize() / 2);
  for (android::half& entry : entries) entry = static_cast<float>(entry) / kFactor;

  // The old curve shrinks into the first eighth; the rest changes nothing.
  const int last = ltm_data.post_global_tone_curve().GetDesc().num_entries - 1;
  if (last < 1) return;
  float* const curve = static_cast<float*>(ltm_data.post_global_tone_curve().GetData());
  // Must run upwards: entry i reads entry 8i, which is not yet overwritten. With 129 entries the
  // first 16 come from the old curve, and from entry 16 on the value is i / 128.
  for (int i = 0; i <= last; ++i) {
    curve[i] = i < last / kFactor ? curve[i * kFactor] / kFactor : static_cast<float>(i) / last;
  }
}

}  // namespace rezaz
