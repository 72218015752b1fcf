// Reads the curves of a gamma tuning between their points.
#pragma once

#include "rezaz/api/status/status.h"
#include "rezaz_iq/z3_shared/ruz/protos/gamma_param.pb.h"

namespace rezaz {

using GammaValues = google::protobuf::RepeatedField<float>;

// InvalidArgument unless the inputs and all three curves have kGammaPoints values.
Status CheckGammaSizes(const zeruzeve::brackenfold::GammaTuning& tuning);

// A place between the points upper - 1 and upper.
struct GammaSample {
  float Of(const GammaValues& curve) const {
    return lower_weight * curve[upper - 1] + (1 - lower_weight) * curve[upper];
  }

  int upper = 1;
  float lower_weight = 0;  // outside 0 to 1 before the first point and behind the last
};

class GammaSampler {
 public:
  // `gamma_x` has at least two values, and outlives the sampler.
  explicit GammaSampler(const GammaValues& gamma_x) : points_(gamma_x) {}

  // `x` never falls from call to call. InvalidArgument when it lies in a segment that does not rise.
  StatusOr<GammaSample> At(float x);

 private:
  const GammaValues& points_;
  int next_ = 0;  // the first point that is not below the last x
};

}  // namespace rezaz
