#include "rezaz/core/data_types/multicam_state.h"

#include <cstddef>
#include <cstring>

#include "platform/algorithms/z3a/lead_lens.h"
#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {

// The 3A library reads the beginning by itself.
static_assert(offsetof(MulticamState, current_camera_id) == offsetof(z3a::LensRoles, current_camera_id) &&
              offsetof(MulticamState, lead_camera_id) == offsetof(z3a::LensRoles, lead_camera_id) &&
              offsetof(MulticamState, previous_lead_camera_id) == offsetof(z3a::LensRoles, previous_lead_camera_id) &&
              offsetof(MulticamState, logical_camera_id) == offsetof(z3a::LensRoles, logical_camera_id));

StatusOr<MulticamState> GetMulticamState(const CameraMetadata& request) {
  // Every request of a single-camera session ends here.
  static const Status kUnreadable = InvalidArgumentError("Failed to read multicam state vendor tag.");

  const auto bytes = request.GetEntryData<uint8_t>(rezaz_vendor_tags::kMulticamState);
  if (bytes.size() != sizeof(MulticamState)) return kUnreadable;
  MulticamState state;
  std::memcpy(&state, bytes.data(), sizeof(state));
  if (state.num_followers > state.followers.size()) return kUnreadable;
  return state;
}

}  // namespace rezaz
