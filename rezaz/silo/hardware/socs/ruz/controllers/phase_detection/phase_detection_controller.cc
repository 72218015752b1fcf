/*
 * Chooses an engine for a sensor's kind of phase detection and wraps it in a context that feeds it
 * frames. CreateContext() goes through MakeEngine(), which refuses requirements without a
 * specification, and only then builds the context, whose constructor reads that specification. The
 * context owns its engine. Hardware and sparse frames come in batches, and the outcome of each
 * goes to the output at the same index, so one failed frame does not stop the others. The software
 * steps instead return their results or errors to the caller.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/phase_detection/phase_detection_controller.h"

#include <utility>

#include "platform/algorithms/pdaf/pdaf2_core.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/phase_detection/phase_detection_engine_sparse_pd.h"
#include "rezaz/controllers/phase_detection/soc/kx402/phase_detection_engine_zorv_pdaf.h"

namespace rezaz {
namespace {

constexpr Property<bool> kLogTimes{"vendor.camera.debug.pdaf_enable_debug_log", false,
                                   "logs how long phase detection takes"};
// Off by default, in which case ProcessDualSoftware() removes the vertical image before the engine
// sees it.
constexpr Property<bool> kMultichannel{"vendor.camera.debug.pdaf_enable_multichannels", false,
                                       "phase detection also gets the vertical image"};

using Engine = std::unique_ptr<PhaseDetectionEngine>;

// These two are for sensors that send both views, and for those that send their own results.
StatusOr<Engine> MakeLibraryEngine(const PhaseDetectionRequirements& requirements) {
  if (!requirements.spec) {
    return FailedPreconditionError(
        "Phase detection controller: specification has not been set in the processing requirements.");
  }
  // A missing specification is an error for the caller, but unequal binning in x and y stops the
  // process. The check reads the specification, so it has to come after the test above.
  CHECK_EQ(requirements.spec->sensor_binning_factor.x, requirements.spec->sensor_binning_factor.y);
  ASSIGN_OR_RETURN(Engine engine, PhaseDetectionEngineZorvPdaf::Create(*requirements.spec));
  return engine;
}

StatusOr<Engine> MakeSparseEngine(const PhaseDetectionRequirements& requirements) {
  // Asks for a map at normal distance with a width and a height, in the horizontal calibration
  // only. find() is used because the calibration is const and operator[] would insert a missing
  // entry.
  const auto has_map = [](const PdafCalibration& calibration) {
    const auto normal = calibration.dcc.find(PdafDccDistance::kNormal);
    return normal != calibration.dcc.end() && normal->second.map_width != 0 && normal->second.map_height != 0;
  };
  if (!requirements.spec || !has_map(requirements.spec->horizontal.calibration))
    return FailedPreconditionError("Phase detection controller: invalid PD specification");
  return Engine(std::make_unique<PhaseDetectionEngineSparsePd>(*requirements.spec));
}

StatusOr<Engine> MakeEngine(const PhaseDetectionRequirements& requirements) {
  switch (requirements.solution_type) {
    case PhaseDetectionSolutionType::kDual:
    case PhaseDetectionSolutionType::kQuad: return MakeLibraryEngine(requirements);
    // Sparse sensors with synchronised data go to the library after all. Without a specification
    // the condition is false, and MakeSparseEngine() then reports the error.
    case PhaseDetectionSolutionType::kSparse:
      return requirements.spec && requirements.spec->pd_data_type == kPdDataSynchronised
                 ? MakeLibraryEngine(requirements)
                 : MakeSparseEngine(requirements);
  }
  // Reached only by a value outside the enumerators. The switch has no default, so compilers can
  // warn when a new enumerator is not handled.
  return InvalidArgumentError("Unrecognized phase detection solution type.");
}

// Says how long one frame took, when it goes out of scope.
class FrameTimer {
 public:
  // Keeps only views of the two names, so both must outlive the timer. Here they are the context's
  // own sensor_name_ and string literals.
  FrameTimer(bool enabled, std::string_view sensor, std::string_view step)
      : enabled_(enabled), sensor_(sensor), step_(step) {}
  // Runs on every way out of the timed block, so frames that return early are timed too.
  ~FrameTimer() {
    if (enabled_) LOG(INFO) << sensor_ << ": " << step_ << ": " << Now() - start_;
  }

 private:
  const bool enabled_;
  const std::string_view sensor_;
  const std::string_view step_;
  const Time start_ = Now();
};

// Reads its properties once, when it is made: a change reaches contexts created later, not this
// one.
class RuzPhaseDetectionContext final : public PhaseDetectionContext {
 public:
  RuzPhaseDetectionContext(Engine engine, const PhaseDetectionRequirements& requirements)
      : engine_(std::move(engine)),
        sensor_name_(requirements.spec->sensor_name),
        log_frames_(kPdafLogEnabled.Get()),
        log_times_(kLogTimes.Get()),
        multichannel_(kMultichannel.Get()) {}

  void ProcessDualHardware(std::span<const HardwarePdSettings> settings,
                           std::span<const std::shared_ptr<PdafStatsPayload>> outputs) override {
    const PerfTrace trace(5, "RuzPhaseDetectionContext::ProcessDualHardware");
    // Outputs are matched to settings by index alone, so a difference in size would leave a frame
    // without an output or read past the end; it stops the process instead.
    CHECK(settings.size() == outputs.size()) << "batch settings size and batch output size mismatch";
    for (size_t i = 0; i < settings.size(); ++i) {
      const auto& [frame_number, info, config, stats, raw_image] = settings[i];
      // Does not wait for the statistics. A frame whose fence is still pending fails at once, and
      // the loop goes on to the next. In a batch of three with the second pending, the first and
      // third still get results.
      if (!stats->IsSignaled()) {
        LOG_EVERY_N_SEC(WARNING, 1) << "RuzPhaseDetectionContext: final stats is not signaled";
        // Not the fence's own status, which may have become OK by now.
        outputs[i]->fence.Signal(UnavailableError("final stats is not signaled"));
        continue;
      }
      const PerfTrace frame_trace(5, "RuzPhaseDetectionContext::ProcessDualHardwareProcessDualPdIntermediateStats");
      // The lambda ends the timer's scope before CompletePdResults() runs, so the logged time
      // covers the engine alone. The captures name the structured bindings explicitly, because not
      // every compiler lets a lambda capture them by default.
      const auto process = [&, &info = info, &config = config, &stats = stats] {
        const FrameTimer timer(log_times_, sensor_name_, "PhaseDetectionController:HardwareFinalProcess");
        return engine_->ProcessDualHardware(*stats, *config, info);
      };
      CompletePdResults(process(), "RuzPhaseDetectionContext: final processing failed with status:", *outputs[i],
                        "Processor failure for dual pd stats");
    }
  }

  void ProcessSparse(std::span<const SparsePdRequest> requests,
                     std::span<const std::shared_ptr<PdafStatsPayload>> outputs) override {
    CHECK(requests.size() == outputs.size()) << "batch settings size and batch output size mismatch";
    for (size_t i = 0; i < requests.size(); ++i) {
      const SparsePdRequest& request = requests[i];
      // The return type is spelled out because the two returns have different types, a status and
      // the engine's result, from which it could not be deduced.
      const auto process = [&]() -> PdResultsOr {
        const FrameTimer timer(log_times_, sensor_name_, "RuzPhaseDetectionContext:SparseProcess");
        if (!request.raw_image->IsSignaled()) return Fence::GetStatus(*request.raw_image);
        if (log_frames_) LOG_EVERY_N_SEC(INFO, 2) << "[PD] controller is processing sparse frame.";
        // The engine gets a pointer into the request, or null where the frame has no info. It
        // points to the caller's batch, which is certain to exist only during this call.
        return engine_->ProcessSparse(request.raw_image, *request.config, request.info ? &*request.info : nullptr);
      };
      CompletePdResults(process(), "RuzPhaseDetectionContext: sparse processing failed with status:", *outputs[i],
                        "Processor failure for sparse pd stats");
    }
  }

  PdResultsOr ProcessDualSoftware(const SoftwarePdRequest& request) override {
    const PerfTrace trace(5, "RuzPhaseDetectionContext::ProcessDualSoftware");
    // Works on a copy of the set, since the request is const and the vertical image may have to be
    // removed.
    PdImageSet images = request.images;
    if (!multichannel_) images.vertical = nullptr;
    return engine_->ProcessDualSoftware(images, *request.config, request.info);
  }

  // This method and those below it add a trace at most and hand back the engine's answer
  // unchanged, errors included.
  StatusOr<rezaz_api::PdafStatsProcessAlgorithmType> SelectAlgorithm(float selection_value) override {
    const PerfTrace trace(5, "RuzPhaseDetectionContext::SelectAlgorithm");
    return engine_->SelectAlgorithm(selection_value);
  }
  StatusOr<std::unique_ptr<SoftwareRoiStats>> ProcessSoftwareRoiResult(
      rezaz_api::PdafStatsProcessAlgorithmType algorithm, const PdImageSet& images,
      const rezaz_api::SwPdafSettings& config, const PerFrameInfo& info) override {
    const PerfTrace trace(5, "RuzPhaseDetectionContext::ProcessSoftwareRoiResult");
    return engine_->ProcessSoftwareRoiResult(algorithm, images, config, info);
  }
  PdResultsOr PostProcessSoftwareRoiResult(const SoftwareRoiStats& stats, const rezaz_api::SwPdafSettings& config,
                                           const PerFrameInfo& info, std::optional<int64_t> image_time) override {
    const PerfTrace trace(5, "RuzPhaseDetectionContext::PostProcessSoftwareRoiResult");
    return engine_->PostProcessSoftwareRoiResult(stats, config, info, image_time);
  }
  StatusOr<FullFrameResult> ProcessHardwareFullFrameStats(const PdafStats& stats,
                                                          const rezaz_api::PdafStatsConfig& config,
                                                          const PerFrameInfo& info) override {
    return engine_->ProcessHardwareFullFrameStats(stats, config, info);
  }
  StatusOr<RoiResult> ProcessHardwareRoiResults(const PdafStats& stats, std::span<const uint32_t> context,
                                                const rezaz_api::PdafStatsConfig& config, const PerFrameInfo& info,
                                                const std::shared_ptr<Image>& raw_image) override {
    return engine_->ProcessHardwareRoiResults(stats, context, config, info, raw_image);
  }

 private:
  const Engine engine_;
  // An own copy, to which the timers' views point while a frame is processed.
  const std::string sensor_name_;
  const bool log_frames_;
  const bool log_times_;
  const bool multichannel_;
};

}  // namespace

RuzPhaseDetectionController::RuzPhaseDetectionController(uint32_t capability_mode) : capability_mode_(capability_mode) {
  // The library is set up before the flag goes up, so while the controller is being built nobody
  // sees the flag without the library behind it.
  PdafStaticInitialize(kPdafInterfaceConstant, 0);
  PdafLibraryIsReady() = true;
}

RuzPhaseDetectionController::~RuzPhaseDetectionController() {
  PdafStaticDeinitialize();
  PdafLibraryIsReady() = false;
}

StatusOr<std::unique_ptr<PhaseDetectionContext>> RuzPhaseDetectionController::CreateContext(
    const PhaseDetectionRequirements& requirements) {
  // An error returns from here, so the context below is built only with an engine and a
  // specification.
  ASSIGN_OR_RETURN(Engine engine, MakeEngine(requirements));
  return std::make_unique<RuzPhaseDetectionContext>(std::move(engine), requirements);
}

// Depends on the frame rate only for front cameras in the mode kCapabilityByFrameRate; otherwise
// it is 1. There, 24 and 30 frames a second give 3, 31 to 60 give 6, and 120 gives 1 again. Both
// limits belong to the lower range.
uint32_t RuzPhaseDetectionController::GetThessaCapability(CameraPosition position, float frame_rate) const {
  if (position != CameraPosition::kFront || capability_mode_ != kCapabilityByFrameRate) return 1;
  if (frame_rate <= 30) return 3;
  return frame_rate <= 60 ? 6 : 1;
}

}  // namespace rezaz
