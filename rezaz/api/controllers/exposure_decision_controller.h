#pragma once

#include <cstdint>
#include <memory>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/metadata/metadata_source.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// What auto-exposure computed for a frame; valid for the call. The first three are mandatory.
struct ExposureDecisionInput {
  const ExposureConfig* exposure_config = nullptr;
  const AeFrameData* ae_data = nullptr;
  const AeStatsConfig* stats_config = nullptr;
  const MetadataSource* final_metadata = nullptr;
  const SaliencyConfig* saliency_config = nullptr;
  const RoiTrackingConfigList* roi_tracking_config = nullptr;
  const uint8_t* ois_angle_limit = nullptr;
  const uint8_t* moon_detection_result = nullptr;
};

// What is to be sent for the frame. A member is null where the input's was.
struct ExposureDecision {
  std::shared_ptr<ExposureConfig> exposure_config;
  std::shared_ptr<AeFrameData> ae_data;
  std::shared_ptr<AeStatsConfig> stats_config;
  std::shared_ptr<SaliencyConfig> saliency_config;
  std::shared_ptr<RoiTrackingConfigList> roi_tracking_config;
  std::shared_ptr<uint8_t> ois_angle_limit;
  std::shared_ptr<MetadataSource> final_metadata;
  std::shared_ptr<uint8_t> moon_detection_result;
};

class ExposureDecisionContext {
 public:
  virtual ~ExposureDecisionContext() = default;

  // InvalidArgument without one of the mandatory inputs.
  virtual StatusOr<ExposureDecision> Decide(const ExposureDecisionInput& input) = 0;
};

// Says what the exposure decider node sends; the node itself only decides when.
class ExposureDecisionController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kExposureDecision;

  virtual StatusOr<std::unique_ptr<ExposureDecisionContext>> AcquireContext(const CameraId& camera) = 0;
};

}  // namespace rezaz
