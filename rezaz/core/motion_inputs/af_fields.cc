/*
 * Reads the focus distance, AF state and object distance range of a frame, leaving an optional
 * field unset when its metadata entry has the wrong size.
 */
#include "rezaz/core/motion_inputs/af_fields.h"

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {

AfFields ReadAfFields(const AfFrameData& data) {
  AfFields fields = {.focus_distance = data.focus_distance()};
  if (data.metadata == nullptr) return fields;
  const auto state = data.metadata->GetEntryData<uint8_t>(ANDROID_CONTROL_AF_STATE);
  if (state.size() == 1) fields.af_state = state[0];
  const auto range = data.metadata->GetEntryData<float>(rezaz_vendor_tags::kObjectDistanceRange);
  // Longer entries are accepted and cut to three values; shorter ones count as absent.
  if (range.size() >= 3) fields.object_distance_range = {range[0], range[1], range[2]};
  return fields;
}

}  // namespace rezaz
