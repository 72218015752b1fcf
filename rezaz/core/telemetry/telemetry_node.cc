/*
 * Collects telemetry for one camera while a session runs and sends it when the node stops. Make
 * looks up the controllers, and the constructor adds an input group for each kind of telemetry
 * that is wanted and available. StartImpl creates the matching telemeters, ProcessInput passes
 * each group to its own, and StopImpl reports what they gathered and then drops them. Alongside,
 * the node can hold experiment buffers from start to stop. Failures to record or send telemetry
 * are logged and do not fail the node.
 */
#include "rezaz/core/telemetry/telemetry_node.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/controllers/auto_exposure_controller.h"
#include "rezaz/api/controllers/auto_focus_controller.h"
#include "rezaz/api/controllers/telemetry_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/telemetry/ml_bedrock_telemeter.h"
#include "rezaz/utils/experiment_flag.h"
#include "rezaz/utils/profiling/camera_latency_analyzer.h"

namespace rezaz {
namespace {

// ProcessInput tells the groups apart by these names, so a group added in the constructor also
// needs a branch there, or its frames end in an internal error.
constexpr std::string_view kFocusGroup = "auto_focus";
constexpr std::string_view kExposureGroup = "auto_exposure";
constexpr std::string_view kDetectionGroup = "ml_bedrock";
constexpr std::string_view kIdleGroup = "noop";

// The experiment measures what it costs a phone when the camera holds more DMA memory.
constexpr ExperimentFlag kExperimentMib("dma_memory_allocation_cost", 0);
constexpr int32_t kMaxExperimentMib = 300;
constexpr int32_t kExperimentChunkMib = 10;

// A size of 50 with a divisor of 2 gives a share of 25, taken as chunks of 10, 10 and 5. A divisor
// of 0, or a share that rounds down to 0, allocates nothing. The buffers stay held for as long as
// the caller keeps the returned pointers.
std::vector<std::shared_ptr<Buffer>> AllocateForExperiment(Allocator* allocator, int32_t divisor) {
  const int32_t size = std::clamp(kExperimentMib.GetIntValue(), 0, kMaxExperimentMib);
  LOG_EVERY_N_SEC(INFO, 2) << "DmaMemoryAllocationCost size is set to " << size << " MiB.";
  const int32_t share = divisor != 0 ? size / divisor : 0;
  if (share <= 0) return {};
  if (allocator == nullptr) {
    LOG(DEBUG) << "DmaMemoryAllocationCost experiment allocator is null.";
    return {};
  }

  const PerfTrace trace(0, [&] { return "DmaMemoryAllocationCostAllocate " + std::to_string(share) + " MiB"; });
  std::vector<std::shared_ptr<Buffer>> buffers;
  for (int32_t i = 0; i * kExperimentChunkMib < share; ++i) {
    const int32_t chunk = std::min(kExperimentChunkMib, share - i * kExperimentChunkMib);
    // The shift turns MiB into bytes, and the format is a single row of that width. Even the
    // largest chunk, 10 << 20, is far inside the range of int32_t.
    const StatusOr<ImageFormat> format = ImageFormat::Make({chunk << 20, 1}, HalPixelFormat::BLOB);
    if (!format.ok()) continue;
    const StatusOr<Allocation> allocation = allocator->Allocate(
        AllocationSpec(*format, kAllocDefault), {"DmaMemoryAllocationCostFunction"}, SourceLocation::current());
    // A failed chunk is logged and the loop goes on, so the experiment may hold less than its
    // share but does not keep the node from starting.
    if (allocation.ok()) {
      LOG(DEBUG) << "DmaMemoryAllocationCost experiment allocation: buffer #" << i << " " << chunk << " MiB.";
      buffers.insert(buffers.end(), allocation->buffers().begin(), allocation->buffers().end());
    } else {
      LOG(DEBUG) << "DmaMemoryAllocationCost experiment allocation: buffer #" << i
                 << " failed: " << allocation.status();
    }
  }
  return buffers;
}

// Null for a controller that has no telemetry.
template <typename T>
StatusOr<std::shared_ptr<T>> FindController(const DeviceContext& device_context, bool (T::*has_telemetry)() const,
                                            std::string_view algorithm, std::string_view node_name) {
  // An error from the lookup goes back to the caller and ends Make, while a null pointer with an
  // OK status merely leaves this algorithm out.
  ASSIGN_OR_RETURN(std::shared_ptr<T> controller, device_context.GetController<T>());
  if ((*controller.*has_telemetry)()) return controller;
  LOG(INFO) << algorithm << " controller on " << node_name << " does not support telemetry. Will not activate.";
  return std::shared_ptr<T>();
}

// Swallows the error after logging it, so one failed report does not keep the next from being
// sent.
void LogIfFailed(const Status& status, std::string_view what) {
  if (!status.ok()) LOG(WARNING) << "Could not transmit " << what << " telemetry: " << status;
}

}  // namespace

StatusOr<std::shared_ptr<TelemetryNode>> TelemetryNode::Make(std::string_view name, const DeviceContext& device_context,
                                                             const TelemetryNodeOptions& options,
                                                             std::shared_ptr<Allocator> allocator) {
  const PerfTrace trace(0, "TelemetryNode::Make");
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.telemetry, device_context.GetController<TelemetryController>(),
                   "No telemetry controller in DeviceContext.");
  if (options.af_telemetry_enabled) {
    ASSIGN_OR_RETURN(controllers.focus,
                     FindController(device_context, &AutoFocusController::AfCapabilityQuery, "AF", name));
  }
  if (options.ae_telemetry_enabled) {
    ASSIGN_OR_RETURN(controllers.exposure,
                     FindController(device_context, &AutoExposureController::AeCapabilityQuery2, "AE", name));
  }
  // Reached after the lookups have succeeded, so a Make that fails in one of them changes neither
  // the controller nor the analyzer.
  controllers.telemetry->SetNodeFlag(options.session_mode);
  CameraLatencyAnalyzer::GetInstance().SetTelemetryController(controllers.telemetry);
  return std::make_shared<TelemetryNode>(name, std::move(controllers), options, std::move(allocator));
}

// The detection ports take their window from ml_bedrock_request_, which must therefore be declared
// before them. They get the batch size as both size and skip, while the AF and AE ports set just
// the skip.
TelemetryNode::TelemetryNode(std::string_view name, Controllers controllers, const TelemetryNodeOptions& options,
                             std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator), {.async_start = true}),
      options_(options),
      controllers_(std::move(controllers)),
      request_("request", MetadataAccessList(absl::flat_hash_set<uint32_t>())),
      af_telemetry_("af_telemetry", {.skip = options.frame_batch_size}),
      ae_telemetry_("ae_telemetry", {.skip = options.frame_batch_size}),
      ml_bedrock_request_("ml_bedrock_request", MetadataAccessList({rezaz_vendor_tags::kMulticamState}, true),
                          {.size = options.frame_batch_size, .skip = options.frame_batch_size}),
      face_detection_("face_detection", ml_bedrock_request_.window_params()),
      subject_list_("subject_list", ml_bedrock_request_.window_params()) {
  // StartImpl repeats these tests on the controllers, which pairs each group with the telemeter
  // that ProcessInput dereferences for it. Change the conditions in both places together.
  if (controllers_.focus != nullptr) AddNamedInputGroup(kFocusGroup, {&af_telemetry_}, {});
  if (controllers_.exposure != nullptr) AddNamedInputGroup(kExposureGroup, {&ae_telemetry_}, {});
  if (options.ml_telemetry_enabled) {
    AddNamedInputGroup(kDetectionGroup,
                       EnabledInputs({{&ml_bedrock_request_},
                                      {&face_detection_, options.face_detection_enabled},
                                      {&subject_list_, options.subject_list_enabled}}),
                       {});
  }
  // With all telemetry off the node still gets an input group, whose frames ProcessInput accepts
  // and ignores.
  if (GetPortGroups().empty()) AddNamedInputGroup(kIdleGroup, {&request_}, {});
}

// Defaulted here, where MLBedrockTelemeter is a complete type, as deleting one requires.
TelemetryNode::~TelemetryNode() = default;

Status TelemetryNode::StartImpl() {
  // The array size must be set between construction and start: the check ends the process without
  // it, and the ML telemeter takes the size below.
  CHECK(active_array_size_.HasValue()) << "Active_array_size deferrable unset";
  controllers_.telemetry->SetSessionId(performance_analyzer().GetSessionId());

  const ControllerRequirements requirements = {options_.camera_id, GetInstanceName()};
  if (controllers_.focus != nullptr) {
    ASSIGN_OR_RETURN(af_telemeter_, controllers_.focus->QueryAfInstance(requirements));
  }
  if (controllers_.exposure != nullptr) {
    ASSIGN_OR_RETURN(ae_telemeter_, controllers_.exposure->QueryAeInstance(requirements));
  }
  // Made anew at each start and dropped in StopImpl, so counts do not run over from one session
  // into the next.
  if (options_.ml_telemetry_enabled) ml_telemeter_ = std::make_unique<MLBedrockTelemeter>(active_array_size_.Get());
  experiment_buffers_ = AllocateForExperiment(GetAllocator().get(), options_.dma_cost_divisor);
  return OkStatus();
}

Status TelemetryNode::ProcessInput(const InputFrameMap& inputs) {
  const std::string_view group = inputs.input_group_name;
  if (group == kFocusGroup) {
    RecordAlgorithm(inputs, af_telemetry_, *af_telemeter_);
  } else if (group == kExposureGroup) {
    RecordAlgorithm(inputs, ae_telemetry_, *ae_telemeter_);
  } else if (group == kDetectionGroup) {
    RecordDetections(inputs);
  } else if (group != kIdleGroup) {
    return InternalErrorBuilder() << "Unhandled input: " << group;
  }
  return OkStatus();
}

void TelemetryNode::RecordAlgorithm(const InputFrameMap& inputs, const TypedInputPort<TelemetryData>& port,
                                    AlgorithmTelemeter& telemeter) const {
  const NodeRun run(*this, inputs, port);
  const TelemetryData* const data = run.Get(port);
  if (data == nullptr) return LogDrop(run);
  // A failed recording costs the data of this run alone, as ProcessInput still returns OK. The
  // warning is limited to one in five seconds, since a lasting failure would otherwise repeat it
  // with each input.
  if (!telemeter.Record(*data).ok()) {
    LOG_EVERY_N_SEC(WARNING, 5) << GetInstanceName() << ": " << inputs.input_group_name << " FN " << run.frame_number()
                                << " Failure recording telemetry. Skip recording.";
  }
}

void TelemetryNode::RecordDetections(const InputFrameMap& inputs) {
  const NodeRun run(*this, inputs, ml_bedrock_request_);
  const RequestPayload* const request = run.Get(ml_bedrock_request_);
  if (request == nullptr) return LogDrop(run);
  // Of a logical camera only the lead counts, or a face would count for each camera that sees it.
  const StatusOr<MulticamState> state = GetMulticamState(*request->request_metadata());
  // A request whose multicam state cannot be read is still counted; frames are passed over just
  // when the state names another camera as lead.
  if (state.ok() && state->lead_camera_id != options_.camera_id.GetVorivuCameraHalIdDeprecated()) return;
  ml_telemeter_->RecordFrame({run.frame_number(), run.Get(face_detection_), run.Get(subject_list_)});
}

void TelemetryNode::LogDrop(const NodeRun& run) const {
  LOG_EVERY_N_SEC(INFO, 5) << GetInstanceName() << ": " << run.inputs().input_group_name << " FN " << run.frame_number()
                           << " Frame drop. Skip reporting.";
}

// Reports come before the resets, because ReportTelemeters takes a null telemeter to mean that
// there is nothing to send.
Status TelemetryNode::StopImpl() {
  const PerfTrace trace(0, "TelemetryNode::Stop");
  ReportAnalyzerStats();
  ReportTelemeters();
  af_telemeter_.reset();
  ae_telemeter_.reset();
  ml_telemeter_.reset();
  if (!experiment_buffers_.empty()) {
    const PerfTrace release(0, "DmaMemoryAllocationCostRelease");
    LOG(DEBUG) << "DmaMemoryAllocationCost experiment allocation: releasing " << experiment_buffers_.size()
               << " buffers of size 10 MiB or less.";
    experiment_buffers_.clear();
  }
  return OkStatus();
}

// The analyzer has no record of a camera that never streamed.
void TelemetryNode::ReportAnalyzerStats() const {
  const CpaHandle analyzer = performance_analyzer();
  // Stats is deduced from both arguments, so a result and the method that sends it must agree on
  // the type. Statistics that are not available are passed over without a log, and the session id
  // is filled in just before sending.
  const auto report = [&]<typename Stats>(StatusOr<Stats> stats, Status (TelemetryController::*send)(const Stats&),
                                          std::string_view what) {
    if (!stats.ok()) return;
    stats->session_id = analyzer.GetSessionId();
    LogIfFailed((*controllers_.telemetry.*send)(*stats), what);
  };
  const uint32_t camera = options_.camera_id.GetVorivuCameraHalIdDeprecated();
  report(analyzer.GetCameraSessionStats(camera), &TelemetryController::ReportCameraSessionStats, "camera session");
  report(analyzer.GetIspStats(camera), &TelemetryController::ReportIspStats, "ISP stats");
  report(analyzer.GetFmcStats(camera), &TelemetryController::ReportFmcStats, "FMC stats");
}

void TelemetryNode::ReportTelemeters() const {
  TelemetryController& telemetry = *controllers_.telemetry;
  const uint64_t session_id = performance_analyzer().GetSessionId();
  const uint64_t random_id = performance_analyzer().GetSessionRandomId();
  if (af_telemeter_ != nullptr) {
    LogIfFailed(telemetry.ReportAfStats(af_telemeter_->BuildReport(options_.session_mode, random_id, session_id)),
                "AF stats");
  }
  if (ae_telemeter_ != nullptr) {
    LogIfFailed(telemetry.ReportAeStats(ae_telemeter_->BuildReport(options_.session_mode, random_id, session_id)),
                "AE stats");
  }
  if (ml_telemeter_ != nullptr) {
    // The telemeter knows neither session nor camera, so the copy it returns is completed here
    // before it is sent.
    MLBedrockTelemeter::SessionAtom atom = ml_telemeter_->PullAtom();
    atom.session_id = session_id;
    atom.session_random_id = random_id;
    atom.camera_id = static_cast<int32_t>(options_.camera_id.GetVorivuCameraHalIdDeprecated());
    LogIfFailed(telemetry.ReportMlBedrockSessionAtom(atom), "ML Bedrock");
  }
}

}  // namespace rezaz
