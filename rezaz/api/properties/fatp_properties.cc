#include "rezaz/api/properties/fatp_properties.h"

#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

StatusOr<std::string> GetFatpSystemPropertyKey(FatpTag tag) {
  if (tag < FatpTag::kSensorProbeStatus) return NotFoundError(StrCat("No system property for FATP tag ", tag));
  return StrCat("vendor.camera.fatp.", tag);
}

Status SetFatpSystemProperty(FatpTag tag, std::string_view value) {
  ASSIGN_OR_RETURN(const std::string key, GetFatpSystemPropertyKey(tag));
  return SystemProperties::GetInstance().Set(key, value);
}

}  // namespace rezaz
