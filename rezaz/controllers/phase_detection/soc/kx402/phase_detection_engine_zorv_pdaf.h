// Phase detection by the phone's library, from the statistics engine's sums or from raw images: for sensors that send
// two views, and for sparse ones that are in step with the exposure.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "platform/algorithms/pdaf/pdaf2_core.h"
#include "rezaz/controllers/phase_detection/phase_detection_engine.h"

namespace rezaz {

// Whether the library is set up, which it must be once in a process. An engine that finds false sets it up.
std::atomic<bool>& PdafLibraryIsReady();

class PhaseDetectionEngineZorvPdaf final : public PhaseDetectionEngine {
 public:
  // FailedPrecondition for a kind of data that the library does not know, InvalidArgument for a calibration or a
  // geometry that it cannot work with.
  static StatusOr<std::unique_ptr<PhaseDetectionEngineZorvPdaf>> Create(PhaseDetectionSpec spec);
  explicit PhaseDetectionEngineZorvPdaf(PhaseDetectionSpec spec);  // for Create
  ~PhaseDetectionEngineZorvPdaf() override;

  // A defocus for each cell of the full frame, and for each window of the configuration but the first. InvalidArgument
  // for a configuration that asks for something unknown.
  PdResultsOr ProcessDualHardware(const PdafStats& stats, const rezaz_api::PdafStatsConfig& config,
                                  const PerFrameInfo& info) override;

  // These two take one window; that of a face replaces it where the configuration allows.
  PdResultsOr ProcessDualSoftware(const PdImageSet& images, const rezaz_api::SwPdafSettings& config,
                                  const PerFrameInfo& info) override;
  PdResultsOr ProcessSparse(const std::shared_ptr<Image>& image, const rezaz_api::SparsePdafSettings& config,
                            const PerFrameInfo* info) override;

 private:
  struct RawPdRequest;

  PdResultsOr ProcessRawImage(const std::shared_ptr<Image>& image, const RawPdRequest& request,
                              const PerFrameInfo& info);

  const PhaseDetectionSpec spec_;
  uint64_t handle_ = 0;
};

}  // namespace rezaz
