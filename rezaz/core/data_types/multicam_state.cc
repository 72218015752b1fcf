#include "rezaz/core/data_types/multicam_state.h"

#include <cstring>

#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {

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
