#include "rezaz_iq/z3_shared/interpolation/interpolator_internals.h"

namespace rezaz {

void WeightedAddFloats(const google::protobuf::RepeatedField<float>& src, google::protobuf::RepeatedField<float>* dst,
                       float weight) {
  const int size = src.size();
  if (size != dst->size()) return;
  const float* from = src.data();
  float* to = dst->mutable_data();
  for (int i = 0; i < size; ++i) to[i] += weight * from[i];
}

void ScaleFloats(google::protobuf::RepeatedField<float>* values, float weight) {
  for (float& value : *values) value *= weight;
}

}  // namespace rezaz
