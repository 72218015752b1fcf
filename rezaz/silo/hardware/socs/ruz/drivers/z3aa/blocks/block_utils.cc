#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/block_utils.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/format.h"

namespace rezaz {

int32_t ClampWithWarning(std::string_view name, std::string_view suffix, int32_t value, int32_t min, int32_t max) {
  if (min <= value && value <= max) return value;
  LOG(WARNING) << fmt::format("{}{} {} is out of range. Expected range is [{},{}]", name, suffix, value, min, max);
  return std::max(min, std::min(value, max));
}

ScalerChainRequest GetScalerChainRequest(const Z3aaFrame& frame) {
  const Z3aaRgbScalerOutput& rgb = frame.rgb_scaler;
  ScalerChainRequest request = {.rgb = {{rgb.width, rgb.height}, rgb.crop}, .yuv = {}};
  for (const Z3aaYuvScalerOutput& yuv : frame.yuv_scalers) {
    if (yuv.enabled) request.yuv.push_back({Size(yuv.width, yuv.height), yuv.crop});
  }
  return request;
}

}  // namespace rezaz
