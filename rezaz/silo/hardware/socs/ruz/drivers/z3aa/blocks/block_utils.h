// What several blocks need: ranges that are mended with a warning, and a frame's settings in other terms.
#pragma once

#include <cstdint>
#include <string_view>

#include "rezaz/silo/hardware/socs/common/drivers/z3aa_scaler_chain/z3aa_lmp_scale_crop.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_frame.h"

namespace rezaz {

// The words for one direction of a region.
struct AxisNames {
  std::string_view coordinate;
  std::string_view dimension;
  std::string_view far_edge;
};
inline constexpr AxisNames kHorizontal = {"x", "width", "right"};
inline constexpr AxisNames kVertical = {"y", "height", "bottom"};

// The nearest value in the closed range. The name in the warning is `name` followed by `suffix`.
int32_t ClampWithWarning(std::string_view name, std::string_view suffix, int32_t value, int32_t min, int32_t max);

inline bool WantsFlickerStats(const Z3aaFrame& frame) { return frame.ae.flicker && frame.ae.flicker->enabled; }
constexpr int GetNumPlanes(Z3aaYuvFormat format) {
  return format == Z3aaYuvFormat::kRgba ? 3 : (format <= Z3aaYuvFormat::kYuv420 ? 2 : 1);
}
ScalerChainRequest GetScalerChainRequest(const Z3aaFrame& frame);

}  // namespace rezaz
