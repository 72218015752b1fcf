// For sensors that compute the phase difference of some windows themselves.
#pragma once

#include <memory>

#include "rezaz/controllers/phase_detection/phase_detection_engine.h"
#include "rezaz/controllers/phase_detection/sparse_pd_stats_processor.h"

namespace rezaz {

class PhaseDetectionEngineSparsePd final : public PhaseDetectionEngine {
 public:
  // The normal DCC maps must be there.
  explicit PhaseDetectionEngineSparsePd(PhaseDetectionSpec spec);

  // A result for each window of the configuration, of which there are 1 to 8.
  PdResultsOr ProcessSparse(const std::shared_ptr<Image>& image, const rezaz_api::SparsePdafSettings& config,
                            const PerFrameInfo* info) override;

 private:
  const SparsePdStatsProcessor processor_;
};

}  // namespace rezaz
