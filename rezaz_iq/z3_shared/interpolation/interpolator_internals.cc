/*
 * Holds the loops over float lists that the blending routines of the message types share, compiled
 * for wide vectors.
 */
#include "rezaz_iq/z3_shared/interpolation/interpolator_internals.h"

#include "platform/processor/widest_vectors.h"

namespace rezaz {
namespace {

// The lists must not overlap, which __restrict promises. Fusing product and sum would change last
// bits that the test compares.
WIDEST_VECTORS void AddScaled(const float* __restrict from, float* __restrict to, int size, float weight) {
  for (int i = 0; i < size; ++i) to[i] += weight * from[i];
}

WIDEST_VECTORS void Scale(float* values, int size, float weight) {
  for (int i = 0; i < size; ++i) values[i] *= weight;
}

}  // namespace

void WeightedAddFloats(const google::protobuf::RepeatedField<float>& src, google::protobuf::RepeatedField<float>* dst,
                       float weight) {
  // Lists of different lengths have no matching elements, so dst is kept.
  if (src.size() == dst->size()) AddScaled(src.data(), dst->mutable_data(), src.size(), weight);
}

void ScaleFloats(google::protobuf::RepeatedField<float>* values, float weight) {
  Scale(values->mutable_data(), values->size(), weight);
}

}  // namespace rezaz
