#include "rezaz/controllers/scaler/scaler_requirement.h"

#include <iterator>
#include <string_view>

namespace rezaz {

std::ostream& operator<<(std::ostream& out, InputMedium medium) {
  constexpr std::string_view kNames[] = {
      "Unspecified", "DMA", "DMA_VOTF", "OTF_from_TNR", "OTF_from_RawToYuv", "OTF_from_BeYuv", "OTF_from_Zwe"};
  const auto index = static_cast<uint32_t>(medium);
  return index < std::size(kNames) ? out << kNames[index] : out;
}

}  // namespace rezaz
