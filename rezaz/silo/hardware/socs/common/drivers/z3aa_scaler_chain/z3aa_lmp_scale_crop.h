// The arithmetic of the statistics engine's scalers. The Bayer downscaler (BDS) shrinks the input by 2^(exponent + 1).
// Its output feeds the RGB scaler, through a further division (DDS), and the YUV scalers, through a common downsample.
#pragma once

#include <array>
#include <cstdint>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

inline constexpr Size kRgbScalerMaxInput = {1024, 768};
inline constexpr uint32_t kScalerUnitStep = 1 << 21;  // one input pixel for each output pixel

struct ScalerOutputRequest {
  Size size;
  NormalizedCrop crop;  // of the Bayer image
};
using ScalerOutputRequests = absl::InlinedVector<ScalerOutputRequest, 4>;

// What one frame asks of the chain.
struct ScalerChainRequest {
  ScalerOutputRequest rgb;
  ScalerOutputRequests yuv;  // the enabled ones
};

// The margins are even.
struct ScalerPixelCrop {
  int32_t left = 0;
  int32_t right_margin = 0;
  int32_t top = 0;
  int32_t bottom_margin = 0;
  Size size;
};

ScalerPixelCrop ComputeScalerCrop(Size input, const NormalizedCrop& crop);
NormalizedCrop MakeNormalizedCrop(Size input, const ScalerPixelCrop& crop, int32_t extra_right, int32_t extra_bottom);

constexpr int GetBdsRatio(int exponent) { return 2 << exponent; }
constexpr Size DivideSize(Size size, int divisor) { return {size.width / divisor, size.height / divisor}; }

// What the chain cannot do is InvalidArgument.
Status CheckScalerRatio(Size input, Size output, bool allow_8x);
// The least downsample with which all requests can be served. `full_frame` ignores their crops.
StatusOr<int> FindYuvDownsample(Size bds_output, const ScalerOutputRequests& requests, bool full_frame);
Status ValidateBdsConfig(const ScalerChainRequest& request, Size bayer_size, bool crop_before_dds);

// All three give the exponent; the last two give 3 when none fits.
StatusOr<int> FindBdsDownsampleRatio(Size bayer_size, const ScalerChainRequest& request, bool crop_before_dds);
int ComputeBdsDownsampleRatio(const ScalerChainRequest& request, Size bayer_size, bool crop_before_dds);
int DefaultBdsDownsampleRatio(Size bayer_size);

struct ScalerGeometry {
  uint32_t horizontal_step = 0;
  uint32_t vertical_step = 0;
  Size input;
  Size output;

  friend bool operator==(const ScalerGeometry&, const ScalerGeometry&) = default;
};

// 16 phases of 4 taps, which add up to 32768; horizontal, then vertical.
using ScalerCoefficients = std::array<uint16_t, 128>;
ScalerCoefficients ComputeScalerCoefficients(const ScalerGeometry& geometry);

}  // namespace rezaz
