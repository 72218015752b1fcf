#pragma once

#include <cstdint>
#include <map>
#include <optional>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "platform/thread/mutex.h"
#include "rezaz/api/algo/three_a/thin_lens.h"

namespace rezaz::z3a {

// Lens positions lie on a straight line between the calibrated codes for the closest focus and for infinity, which
// GetActuatorInfo learns for each camera. What lies beyond them is taken as the nearer end. Of a lens that is not known
// the focus distance is 0. Thread-safe.
class ActuatorConverter final : public ExternalActuatorInterface {
 public:
  // InvalidArgument for a position that is no number and for an unknown unit.
  StatusOr<RawFocusTarget> Convert(const FocusRequest& request) override;
  StatusOr<ActuatorInfo> GetActuatorInfo(const ActuatorConfiguration& configuration) override;

 private:
  struct Travel {
    int32_t macro_code = 1023;
    int32_t infinity_code = 0;
    std::optional<ThinLens> lens;
  };

  Travel GetTravel(uint32_t camera_id);

  platform::Mutex mutex_;
  std::map<uint32_t, Travel> travels_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz::z3a
