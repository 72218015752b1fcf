// Computes phase-detection results for the phase-detection node of a camera.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/controllers/phase_detection/phase_detection_engine.h"
#include "rezaz/core/data_types/af_frame_data.h"

namespace rezaz {

struct HardwarePdSettings {
  int64_t frame_number = 0;
  PerFrameInfo info;
  std::shared_ptr<const rezaz_api::PdafStatsConfig> config;
  std::shared_ptr<PdafStats> stats;
  std::shared_ptr<Image> raw_image;  // may be null
};

struct SoftwarePdRequest {
  int64_t frame_number = 0;
  PerFrameInfo info;
  PdImageSet images;
  std::shared_ptr<const rezaz_api::SwPdafSettings> config;
  std::shared_ptr<PdafStats> stats;
};

struct SparsePdRequest {
  int64_t frame_number = 0;
  std::optional<PerFrameInfo> info;
  std::shared_ptr<Image> raw_image;
  std::shared_ptr<Image> cropped_bayer_image;  // may be null
  std::shared_ptr<const rezaz_api::SparsePdafSettings> config;
};

// One thread at a time may use each way of phase detection.
class PhaseDetectionContext : public PdRoiPipeline {
 public:
  // These two complete each output, with results or an error, before they return. Both lists have the same length, and
  // nothing is waited for.
  virtual void ProcessDualHardware(std::span<const HardwarePdSettings> settings,
                                   std::span<const std::shared_ptr<PdafStatsPayload>> outputs) = 0;
  virtual void ProcessSparse(std::span<const SparsePdRequest> requests,
                             std::span<const std::shared_ptr<PdafStatsPayload>> outputs) = 0;

  virtual PdResultsOr ProcessDualSoftware(const SoftwarePdRequest& request) = 0;
};

// Completes a payload that is on its way: with the results, or with their failure, which is logged behind `log` and
// reaches the readers with the annotation.
void CompletePdResults(PdResultsOr results, std::string_view log, PdafStatsPayload& payload,
                       std::string_view annotation = "");

struct PhaseDetectionRequirements {
  CameraId camera_id;
  PhaseDetectionSolutionType solution_type{};
  std::optional<PhaseDetectionSpec> spec;
};

class PhaseDetectionController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kPhaseDetection;

  // Fails when no engine can serve the camera. The context must not outlive the controller.
  virtual StatusOr<std::unique_ptr<PhaseDetectionContext>> CreateContext(
      const PhaseDetectionRequirements& requirements) = 0;

  // How much the results may be used for, from 1 on.
  virtual uint32_t GetThessaCapability(CameraPosition position, float frame_rate) const = 0;
};

}  // namespace rezaz
