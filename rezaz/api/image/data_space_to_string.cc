#include "rezaz/api/image/data_space_to_string.h"

#include "rezaz/api/strings/strings.h"

namespace rezaz {

std::string DataSpaceToString(const DataSpace& data_space) {
  using rezaz_api::ColorSpace;
  if (const auto* color = std::get_if<ColorSpace>(&data_space)) {
    return StrCat("DataSpace(Color)::(Standard: ", ColorSpace::ToString(color->standard),
                  ", Transfer: ", ColorSpace::ToString(color->transfer),
                  ", Range: ", ColorSpace::ToString(color->range), ")");
  }
  if (const auto* custom = std::get_if<rezaz_api::CustomDataSpace>(&data_space)) {
    return "DataSpace(Custom)::" + rezaz_api::ToString(*custom);
  }
  return "<error>";
}

}  // namespace rezaz
