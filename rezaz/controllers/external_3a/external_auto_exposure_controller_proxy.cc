/*
 * Hands auto-exposure work to instances of the 3A library, which are made through the coordinator
 * and looked up by camera ID. ConfigureForSession finds the session's camera, configures its
 * instance and returns a context bound to both. The context refuses inputs of another camera,
 * gives the first frame a noise profile where tuning allows, and lets the instance do the rest.
 * Destroying the context releases the camera in the library. Statistics settings and notices of
 * opened or closed sessions go straight to the coordinator.
 */
#include "rezaz/controllers/external_3a/external_auto_exposure_controller_proxy.h"

#include <functional>
#include <optional>
#include <utility>

#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz_iq/z3_shared/noise_model.h"

namespace rezaz {
namespace {

constexpr std::string_view kProxyName = "ExternalAutoExposureControllerProxy";

class ExternalAutoExposureContext final : public AutoExposureContext {
 public:
  ExternalAutoExposureContext(AeInterface& external_interface, std::shared_ptr<TuningController> tuning_controller,
                              uint32_t camera_id)
      : external_interface_(external_interface),
        tuning_controller_(std::move(tuning_controller)),
        camera_id_(camera_id) {}
  ~ExternalAutoExposureContext() override { external_interface_.ReleaseCamera(camera_id_); }

  StatusOr<std::vector<AeControllerResult>> Process(const AeControllerInput& input, ResultMetadata metadata,
                                                    const NodePerformanceAnalyzer& performance) override {
    RETURN_IF_ERROR(CheckCamera(input));
    const auto timer = TimeStep(performance, input.frame_number, "ae-process");
    const std::optional<ChannelNoiseProfile> noise_profile = ComputeNoiseProfile(input);
    // Without a profile the caller's input goes on as it is, and no copy is made.
    if (!noise_profile) return external_interface_.Process(input, metadata);

    // The caller's records are shared with other frames.
    AeControllerInput copy = input;
    // Copying the input copies the pointers to the frame records, not the records, so the first
    // one is replaced by a copy of its own before the profile is written. A profile exists only if
    // the list has a first record that isn't null, so neither is checked again here.
    std::shared_ptr<AeSynchronizedInput>& first = copy.synchronized_input.front().input;
    first = std::make_shared<AeSynchronizedInput>(*first);
    first->noise_profile = noise_profile;
    return external_interface_.Process(copy, metadata);
  }

  StatusOr<std::vector<ZovaAeOutput>> ProcessMl(const AeMlInput& input,
                                                const NodePerformanceAnalyzer& performance) override {
    RETURN_IF_ERROR(CheckCamera(input));
    const auto timer = TimeStep(performance, input.frame_number, "ml-ae-process");
    return external_interface_.ProcessMl(input);
  }

  Status Flush() override {
    external_interface_.Flush(camera_id_);
    return OkStatus();
  }

 private:
  // Takes the part both input types share, so Process and ProcessMl use one check. They call it
  // before starting the timer, so a refused input is neither timed nor seen by the library.
  Status CheckCamera(const ThreeAInputHead& input) const {
    if (input.camera_id == camera_id_) return OkStatus();
    return InvalidArgumentError(
        "ExternalAutoExposureContext [ExternalAutoExposureContext]"
        ": Physical camera ID does not match processing context: Unable to complete Process");
  }

  // Of the first frame. The library does without, so whatever is missing gives nothing and no error. So far that
  // is always the tuning points, since no graph enables that input of the exposure node.
  std::optional<ChannelNoiseProfile> ComputeNoiseProfile(const AeControllerInput& input) const {
    static constexpr std::string_view kBlocks[] = {"NoiseProfileTuning"};
    // The empty list has to be ruled out before front() is called below.
    if (tuning_controller_ == nullptr || input.tuning_point_set == nullptr || input.synchronized_input.empty())
      return std::nullopt;
    const AeSynchronizedInput* frame = input.synchronized_input.front().input.get();
    const std::shared_ptr<TuningPoint>& tuning_point = input.tuning_point_set->GetPrimaryExposure();
    if (frame == nullptr || frame->sensor_properties == nullptr || tuning_point == nullptr) return std::nullopt;

    // A failed interpolation becomes a null bundle and then takes the same quiet way out as a
    // missing block.
    const std::shared_ptr<TuningBundle> bundle =
        tuning_controller_->CreateTuningBundleAndInterpolate(tuning_point, kBlocks).value_or(nullptr);
    const std::shared_ptr<const TuningBlock> block = bundle != nullptr ? bundle->GetBlock(kBlocks[0]) : nullptr;
    if (block == nullptr) return std::nullopt;

    const rezaz_api::SensorPerFrameProperties& sensor = *frame->sensor_properties;
    const auto noise = ComputeNoiseModel(*block, {sensor.analog_gain, sensor.digital_gain, sensor.isp_gain});
    if (!noise.ok()) return std::nullopt;
    return ChannelNoiseProfile{.scale = noise->slope, .offset = noise->intercept};
  }

  AeInterface& external_interface_;
  const std::shared_ptr<TuningController> tuning_controller_;  // may be null
  const uint32_t camera_id_;
};

}  // namespace

// The class declares coordinator_interface_ ahead of instances_, so the factory binds a member
// that is already set, while the parameter has been moved from by then. With the two members
// swapped it would be bound before it exists.
ExternalAutoExposureControllerProxy::ExternalAutoExposureControllerProxy(
    std::shared_ptr<CoordinatorInterface> coordinator_interface, std::shared_ptr<Z3aParserController>,
    const std::vector<uint32_t>& cameras)
    : coordinator_interface_(std::move(coordinator_interface)),
      instances_("GetAEInstance", std::bind_front(&CoordinatorInterface::CreateAeInstance, coordinator_interface_)) {
  // Binding a null pointer calls nothing yet, but creating an instance does, so the check has to
  // stand before CreateAll.
  CHECK(coordinator_interface_ != nullptr);
  // Failures are logged and construction goes on, so one camera that can't be set up doesn't cost
  // the whole proxy.
  for (const Status& status : instances_.CreateAll(cameras))
    LOG(ERROR) << "Failed to create new AE interface: " << status;
}

void ExternalAutoExposureControllerProxy::SetTuningController(std::shared_ptr<TuningController> tuning_controller) {
  tuning_controller_ = std::move(tuning_controller);
}

AeCharacteristics ExternalAutoExposureControllerProxy::GetDefaultStatsConfig(const ModuleSpec& module) {
  return coordinator_interface_->GetAeCharacteristics(module);
}

StatsWindowParams ExternalAutoExposureControllerProxy::GetAeParams(const ModuleSpec& module, int32_t batch_size) {
  return coordinator_interface_->GetAeParams(module, batch_size);
}

// Either lookup returns its error before a context exists, so a failed set-up isn't followed by a
// ReleaseCamera. The context takes the tuning controller as it is at this moment.
StatusOr<std::unique_ptr<AutoExposureContext>> ExternalAutoExposureControllerProxy::ConfigureForSession(
    const ControllerRequirements& requirements, const AeRequirements& config) {
  ASSIGN_OR_RETURN(const uint32_t camera_id, GetSessionCamera(kProxyName, requirements, config.camera_id));
  ASSIGN_OR_RETURN(AeInterface* const instance, instances_.Configure(camera_id, config));
  return std::make_unique<ExternalAutoExposureContext>(*instance, tuning_controller_, camera_id);
}

MulticamVotes ExternalAutoExposureControllerProxy::GetAeAuxiliaryConfig(uint32_t logical_camera_id) {
  return coordinator_interface_->GetAeAuxiliaryConfig(logical_camera_id);
}

void ExternalAutoExposureControllerProxy::NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) {
  PerfTrace trace(5, "ExternalAutoExposureControllerProxy::NotifyCaptureSessionOpen");
  coordinator_interface_->NotifyCaptureSessionOpen(camera.GetModuleSpec(), device_state);
}

void ExternalAutoExposureControllerProxy::NotifyCaptureSessionClose(const CameraId& camera) {
  coordinator_interface_->NotifyCaptureSessionClose(camera.GetModuleSpec());
}

StatusOr<std::unique_ptr<AlgorithmTelemeter>> ExternalAutoExposureControllerProxy::QueryAeInstance(
    const ControllerRequirements& requirements) {
  ASSIGN_OR_RETURN(const uint32_t camera_id, GetSessionCamera(kProxyName, requirements));
  // Gets an instance without configuring it, so a query doesn't depend on an earlier
  // ConfigureForSession.
  ASSIGN_OR_RETURN(AeInterface* const instance, instances_.GetOrCreate(camera_id));
  return instance->QueryAeInstance(camera_id);
}

}  // namespace rezaz
