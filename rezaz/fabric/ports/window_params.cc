/*
 * Computes where a window lies under decimation and prints the parameters. WithOffset puts its lag
 * into the decimation-dependent part, which GetValue divides by the factor.
 */
#include "rezaz/fabric/ports/window_params.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

VariableOffset::VariableOffset(int32_t offset, int32_t decimation_dependent_offset)
    : offset_(offset), decimation_dependent_offset_(decimation_dependent_offset) {
  CHECK_GE(decimation_dependent_offset_, 0);
}

int32_t VariableOffset::GetValue(int32_t decimation_factor) const {
  CHECK_GE(decimation_factor, 1);
  if (IsFixed()) return offset_;
  // With offset -2 and a dependent part of 8, factor 1 gives -10, and factor 3 gives -2 - 3 = -5
  // because 8 / 3 rounds up to 3.
  return offset_ - static_cast<int32_t>(DivideRoundUp(decimation_dependent_offset_, decimation_factor));
}

std::string VariableOffset::DebugStr() const {
  return BuildRezazDebugStr("VariableOffset", {{"decimation_dependent_offset", StrCat(-decimation_dependent_offset_)},
                                               {"offset", StrCat(offset_)}});
}

WindowParams WindowParams::WithOffset(int32_t windows) const {
  CHECK_LT(windows, 0) << "Only support negative offset";
  WindowParams params = *this;
  // Since windows is negative, the subtraction enlarges the dependent part: skip 8 and windows -1
  // add 8, a further lag of 8 frames at factor 1 and of 4 at factor 2.
  params.offset = VariableOffset(offset.offset_, offset.decimation_dependent_offset_ - windows * skip);
  return params;
}

std::ostream& operator<<(std::ostream& out, const WindowParams& params) {
  out << "{size = " << params.size << ", skip = " << params.skip << ", offset = " << params.offset
      << ", acceptable_slack = " << params.acceptable_slack << ", asynchronous = " << int{params.asynchronous}
      << ", ignore_first_window = " << int{params.ignore_first_window};
  if (params.maximum_non_drops.has_value()) out << ", maximum_non_drops: " << *params.maximum_non_drops;
  return out << "}";
}

}  // namespace rezaz
