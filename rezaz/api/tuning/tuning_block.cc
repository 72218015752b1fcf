#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

std::string_view StripProtoPackage(std::string_view type_name) {
  const size_t point = type_name.rfind('.');
  return point == std::string_view::npos ? type_name : type_name.substr(point + 1);
}

}  // namespace rezaz
