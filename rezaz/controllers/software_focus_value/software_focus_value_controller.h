#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/api/algo/data_types/software_focus_value.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/statistics_payloads.h"

namespace rezaz {

struct SwfvInputData {
  uint32_t camera_id = 0;
  uint32_t request_id = 0;
  std::shared_ptr<GaussianPyramidSet> pyramids;
  std::shared_ptr<const SwfvConfig> config;
  std::optional<float> actuator_position;
  int64_t start_of_exposure = 0;  // boot clock, ns; 0: not known
};

class SoftwareFocusValueContext {
 public:
  virtual ~SoftwareFocusValueContext() = default;

  // Null when the configuration is missing or off. InvalidArgument for the frame of another camera, without a pyramid,
  // or for a region that the image cannot hold. From one thread at a time.
  virtual StatusOr<std::shared_ptr<SwfvData>> Process(const SwfvInputData& input) = 0;
};

// Thread-safe.
class SoftwareFocusValueController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kSoftwareFocusValue;

  virtual StatusOr<std::unique_ptr<SoftwareFocusValueContext>> AcquireContext(const CameraId& camera_id) = 0;
};

}  // namespace rezaz
