#pragma once

#include <cstdint>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"

namespace z3a_coordinator {

class CommunicationManager;
}

namespace rezaz {

// Lets an attached debug tool watch and replace a frame's data. Registered only when there is such a tool.
class DebugInterceptController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kDebugIntercept;

  virtual z3a_coordinator::CommunicationManager* GetCommunicationManager() const = 0;  // not owned, may be null

  // On an error `data` stays as it was.
  virtual Status InterceptLocalToneMappingData(LocalToneMappingDataV1* data, uint32_t frame_number) = 0;
};

}  // namespace rezaz
