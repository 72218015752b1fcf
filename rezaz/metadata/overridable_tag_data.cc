/*
 * Maps the request's settings override to a static constant, which nobody frees: zoom gives the
 * constant, off or empty data gives null silently, and an unknown value gives null with a warning.
 */
#include "rezaz/metadata/overridable_tag_data.h"

#include "rezaz/api/log/log.h"
#include "rezaz/metadata/metadata_access_list.h"

namespace rezaz {

const OverridableTagData* GetOverridableTagData(const CameraMetadata& request) {
  static constexpr OverridableTagData kZoomOverride = {ANDROID_CONTROL_SETTINGS_OVERRIDE_ZOOM, kOverridableTags};

  const auto type = request.GetEntryData<int32_t>(ANDROID_CONTROL_SETTINGS_OVERRIDE);
  if (type.empty() || type[0] == ANDROID_CONTROL_SETTINGS_OVERRIDE_OFF) return nullptr;
  if (type[0] == kZoomOverride.type) return &kZoomOverride;
  LOG(WARNING) << "Unknown override settings type: " << type[0];
  return nullptr;
}

}  // namespace rezaz
