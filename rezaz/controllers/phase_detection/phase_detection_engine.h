// Computes the defocus of one frame. Each engine serves some kinds of phase detection, and answers Unimplemented to the
// others. Not thread-safe.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/algo/data_types/pdaf_statistics_types.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/phase_detection/phase_detection_types.h"

namespace rezaz {

// Phase detection in steps, the results of which belong to the engine: in software by choosing an algorithm, running it
// on a region and finishing its result, in hardware first for the full frame and then for the regions.
class PdRoiPipeline {
 public:
  struct SoftwareRoiStats {
    virtual ~SoftwareRoiStats() = default;
  };
  struct FullFrameResult {
    std::unique_ptr<rezaz_api::PdafDefocusResults> results;
    std::vector<uint32_t> context;  // for the regions
  };
  struct RoiResult {
    std::vector<rezaz_api::PdafWindowDefocusResult> windows;
    std::string debug_text;
    float value_1 = 0;
    float value_2 = 0;
  };

  virtual ~PdRoiPipeline() = default;

  virtual StatusOr<rezaz_api::PdafStatsProcessAlgorithmType> SelectAlgorithm(float selection_value) = 0;
  virtual StatusOr<std::unique_ptr<SoftwareRoiStats>> ProcessSoftwareRoiResult(
      rezaz_api::PdafStatsProcessAlgorithmType algorithm, const PdImageSet& images,
      const rezaz_api::SwPdafSettings& config, const PerFrameInfo& info) = 0;
  // `image_time` is when the image's exposure began, if it is known already.
  virtual PdResultsOr PostProcessSoftwareRoiResult(const SoftwareRoiStats& stats,
                                                   const rezaz_api::SwPdafSettings& config, const PerFrameInfo& info,
                                                   std::optional<int64_t> image_time) = 0;

  virtual StatusOr<FullFrameResult> ProcessHardwareFullFrameStats(const PdafStats& stats,
                                                                  const rezaz_api::PdafStatsConfig& config,
                                                                  const PerFrameInfo& info) = 0;
  // `raw_image` may be null.
  virtual StatusOr<RoiResult> ProcessHardwareRoiResults(const PdafStats& stats, std::span<const uint32_t> context,
                                                        const rezaz_api::PdafStatsConfig& config,
                                                        const PerFrameInfo& info,
                                                        const std::shared_ptr<Image>& raw_image) = 0;
};

class PhaseDetectionEngine : public PdRoiPipeline {
 public:
  // From the statistics engine's sums.
  virtual PdResultsOr ProcessDualHardware(const PdafStats&, const rezaz_api::PdafStatsConfig&, const PerFrameInfo&) {
    return UnimplementedError(no_hardware_);
  }
  // From the images of the two views.
  virtual PdResultsOr ProcessDualSoftware(const PdImageSet&, const rezaz_api::SwPdafSettings&, const PerFrameInfo&) {
    return UnimplementedError(no_software_);
  }
  // From what a sparse sensor sends. `info` may be null.
  virtual PdResultsOr ProcessSparse(const std::shared_ptr<Image>&, const rezaz_api::SparsePdafSettings&,
                                    const PerFrameInfo*) {
    return UnimplementedError(no_software_);
  }

  // No engine works in steps yet.
  StatusOr<rezaz_api::PdafStatsProcessAlgorithmType> SelectAlgorithm(float) override {
    return UnimplementedError(no_software_);
  }
  StatusOr<std::unique_ptr<SoftwareRoiStats>> ProcessSoftwareRoiResult(rezaz_api::PdafStatsProcessAlgorithmType,
                                                                       const PdImageSet&,
                                                                       const rezaz_api::SwPdafSettings&,
                                                                       const PerFrameInfo&) override {
    return UnimplementedError(no_software_);
  }
  PdResultsOr PostProcessSoftwareRoiResult(const SoftwareRoiStats&, const rezaz_api::SwPdafSettings&,
                                           const PerFrameInfo&, std::optional<int64_t>) override {
    return UnimplementedError(no_software_);
  }
  StatusOr<FullFrameResult> ProcessHardwareFullFrameStats(const PdafStats&, const rezaz_api::PdafStatsConfig&,
                                                          const PerFrameInfo&) override {
    return UnimplementedError(no_hardware_);
  }
  StatusOr<RoiResult> ProcessHardwareRoiResults(const PdafStats&, std::span<const uint32_t>,
                                                const rezaz_api::PdafStatsConfig&, const PerFrameInfo&,
                                                const std::shared_ptr<Image>&) override {
    return UnimplementedError(no_hardware_);
  }

 protected:
  // The answers to what it cannot do; both are literals.
  PhaseDetectionEngine(std::string_view no_hardware, std::string_view no_software)
      : no_hardware_(no_hardware), no_software_(no_software) {}

 private:
  const std::string_view no_hardware_;
  const std::string_view no_software_;
};

}  // namespace rezaz
