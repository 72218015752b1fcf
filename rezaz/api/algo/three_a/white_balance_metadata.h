// The colour result of a frame as applications read it.
#pragma once

#include <cstdint>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz {

// From white-balanced sensor colours to output colours, for any light. Each row sums to 1, so grey stays grey.
inline constexpr rezaz_api::ColorCorrectionTransformParams kDefaultColorTransform = {
    .matrix = {1.46208F, -0.40016F, -0.06192F, -0.14466F, 1.34698F, -0.20232F, 0.04367F, -0.70230F, 1.65863F}};

// Sets android.colorCorrection.gains and .transform, android.sensor.neutralColorPoint and android.control.awbState.
void WriteWhiteBalanceMetadata(const WhiteBalanceConfig& gains,
                               const rezaz_api::ColorCorrectionTransformParams& transform, uint8_t awb_state,
                               CameraMetadata& metadata);

}  // namespace rezaz
