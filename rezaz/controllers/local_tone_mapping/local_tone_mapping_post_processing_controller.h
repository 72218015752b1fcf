// Works what the lens-shading correction has left to local tone mapping into a frame's tone mapping.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/controllers/davad/davad_data.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/statistics/pixel_grid_statistics.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"

namespace rezaz {

// Any pointer may be null.
struct LtmPostProcessingControllerInput {
  int64_t frame_number = 0;
  std::shared_ptr<LocalToneMappingDataV1> input_grid;
  const LscStats* lsc_stats = nullptr;
  const FactoredLscResidual* luma_lsc = nullptr;  // a DavadData, which DavadNode sends as factored_lsc_residual
  const WhiteBalanceConfig* white_balance_config = nullptr;
  const AeFrameData* ae_data = nullptr;
};

// Of one camera in one session. Not thread-safe.
class LtmPostProcessingContext {
 public:
  virtual ~LtmPostProcessingContext() = default;

  // May answer the input itself, which is why the result is not to be changed. Besides the grid it makes do with the
  // last good values.
  virtual StatusOr<std::shared_ptr<LocalToneMappingDataV1>> Process(const LtmPostProcessingControllerInput& input) = 0;
};

// For the node "post_ltm". RuzAdaptiveLensShadingController is the one that does the work.
class LocalToneMappingPostProcessingV1Controller : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kLocalToneMappingPostProcessingV1;

  virtual StatusOr<std::shared_ptr<LtmPostProcessingContext>> CreateContext(std::shared_ptr<Allocator> allocator) = 0;
};

}  // namespace rezaz
