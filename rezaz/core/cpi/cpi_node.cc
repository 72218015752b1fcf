/*
 * Publishes for each request the camera's intrinsics and a set of metadata with the stabiliser's
 * samples and, on demand, timed camera models. Publish gathers the inputs that arrived into one
 * CpiControllerInput and has the controller compute the model; for a single rear lens with
 * calibration, FollowLens then replaces the intrinsics. A lens_dac of 0 stands for an unknown
 * position throughout. A model that fails drops only the first output, and the second is still
 * sent.
 */
#include "rezaz/core/cpi/cpi_node.h"

#include <algorithm>
#include <array>
#include <vector>

#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr float kSensitivityStepMm = 0.1F;  // the way of the lens that takes as many codes as its sensitivity says

// Tells whether the published intrinsics change when the lens moves. One for all cameras.
class ParityValidator {
 public:
  // `dac`: 0 when they don't follow the lens, or nobody knows where it is.
  void Validate(const std::array<float, 5>& intrinsics, int32_t dac) {
    // The nodes share one validator, so the comparison and the update of the last values must
    // happen under one lock.
    const MutexLock lock(mutex_);
    // Returns before anything is stored, so a set of zeros never becomes the base of the next
    // comparison.
    if (std::ranges::all_of(intrinsics, [](float value) { return value == 0; })) {
      LOG(ERROR) << "CPI node intrinsic update failed: Intrinsics are all zeros.";
      return;
    }
    // The stored pair stays as it is, so the next known position is compared with the last known
    // one.
    if (dac == 0) return;
    // On the first comparison the stored intrinsics are all zeros, which no set that gets this far
    // can equal, so the initial -1 is never reported as a change. Later, a DAC of 500 and then 510
    // with equal intrinsics is an error, while 500 twice is not.
    if (intrinsics == last_intrinsics_ && dac != last_dac_) {
      LOG(ERROR) << "CPI node intrinsic update failed: DAC changed from " << last_dac_ << " to " << dac
                 << " but intrinsics did not change.";
    } else {
      LOG_EVERY_N_SEC(INFO, 1) << "CPI node intrinsic update success. DAC: " << dac;
    }
    // Stored after an error too, so that one move of the lens is reported once and not again while
    // it rests.
    last_intrinsics_ = intrinsics;
    last_dac_ = dac;
  }

 private:
  Mutex mutex_;
  std::array<float, 5> last_intrinsics_ ABSL_GUARDED_BY(mutex_) = {};
  int32_t last_dac_ ABSL_GUARDED_BY(mutex_) = -1;
};

ParityValidator& GetParityValidator() {
  static ParityValidator validator;
  return validator;
}

// Averages the samples that have an offset: (2, 0), none and (4, 2) give (3, 1), as the one
// without doesn't count. Without a packet or any offset there is no shift.
PointF GetMeanShift(const OisSamplePacket* packet) {
  PointF sum;
  int32_t count = 0;
  if (packet == nullptr) return sum;
  for (const OisSample& sample : packet->samples()) {
    if (!sample.offset) continue;
    sum = {sum.x + sample.offset->x, sum.y + sample.offset->y};
    ++count;
  }
  return count > 0 ? PointF(sum.x / count, sum.y / count) : sum;
}

template <size_t N>
void Append(const std::array<float, N>& values, std::vector<float>& list) {
  // Adds exactly N values for each call, so in the flat list the entry i starts at i * N.
  list.insert(list.end(), values.begin(), values.end());
}

}  // namespace

StatusOr<std::shared_ptr<CpiNode>> CpiNode::Make(std::string_view name, const CpiNodeSpec& spec,
                                                 const DeviceContext& device_context, const CameraId& camera_id) {
  const PerfTrace trace(0, "CpiNode::Make");
  const auto cpi = device_context.GetController<CpiController>();
  // Only this controller is essential. The other two may be null, and the code that uses them
  // checks for it.
  if (!cpi.ok()) return UnavailableError("CpiController is unavailable");
  const Controllers controllers = {
      *cpi, device_context.GetController<ActuatorController>(camera_id).value_or(nullptr),
      device_context.GetController<CalibrationDataController>(camera_id).value_or(nullptr)};
  return std::make_shared<CpiNode>(name, spec, controllers, camera_id);
}

CpiNode::CpiNode(std::string_view name, const CpiNodeSpec& spec, const Controllers& controllers,
                 const CameraId& camera_id)
    : Node(name),
      spec_(spec),
      controller_(controllers.cpi),
      actuator_(controllers.actuator),
      camera_id_(camera_id),
      validates_parity_(kEnableAutoFeatureParityValidation.Get()),
      request_("request", MetadataAccessList({tags::kHighFrequencyCameraModel})) {
  if (controllers.calibration_data != nullptr) {
    const auto calibration = controllers.calibration_data->GetAutoFocusCalibration();
    if (calibration.ok()) {
      af_sensitivity_ = calibration->af_sensitivity;
      reference_dac_ = calibration->infinity_select_dac;
    }
  }
  const ModuleSpec& module = camera_id.GetModuleSpec();
  // A camera that is made of several has no lens position of its own to follow.
  const bool has_one_lens = module.lens_type != LensType::kMultiFov && module.lens_type != LensType::kStereo;
  // The two zero checks protect FollowLens, which divides by the sensitivity and measures the
  // lens's way from the reference position.
  follows_lens_ = controller_->AllowsSensitivityBasedIntrinsics() && af_sensitivity_ != 0 && reference_dac_ != 0 &&
                  module.position == CameraPosition::kRear && has_one_lens;
  if (follows_lens_) LOG(INFO) << CameraIdToString(camera_id) << " sensitivity based intrinsic enabled 1";
  AddInputGroup(EnabledInputs({{&actuator_position_, spec.has_af_input},
                               {&ois_, spec.has_ois_input},
                               {&exposure_config_},
                               {&shutter_notification_},
                               {&request_}}),
                {&camera_model_data_, &high_freq_camera_model_data_});
}

Status CpiNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  // The status goes through Finish so that the run is also closed when Publish returns early with
  // an error.
  return run.Finish(Publish(run));
}

Status CpiNode::Publish(NodeRun& run) {
  const RequestPayload* const request = run.Get(request_);
  // A dropped request is no error; there is just nothing to compute for it.
  if (request == nullptr) return OkStatus();
  // An error here ends the run before either output is sent.
  ASSIGN_OR_RETURN(const CpiControllerInput input, GatherInput(run));
  StatusOr<CameraModelData> model = controller_->Process(input);
  if (model.ok()) {
    // The lens has to be worked in first, because the model is checked next and then moved into
    // the output.
    if (follows_lens_) FollowLens(input, *model);
    // A DAC of 0 leaves only the check for zeros: intrinsics that don't follow the lens may stay
    // the same while it moves.
    if (validates_parity_)
      GetParityValidator().Validate(model->intrinsic_calibration, follows_lens_ ? input.lens_dac : 0);
    run.Send(camera_model_data_, *std::move(model));
  } else {
    LOG_EVERY_N_SEC(WARNING, 1) << GetInstanceName() << " CPI controller process error on frame " << run.frame_number()
                                << ", status: " << model.status();
    // The failure isn't returned, so the metadata below is still made from the same input.
    run.Drop(camera_model_data_);
  }
  const auto& settings = request->request_metadata();
  // Missing settings and a missing tag both count as 0, so the models are computed only for
  // requests that ask for them.
  const bool with_models =
      settings != nullptr && settings->GetFirst<uint8_t>(tags::kHighFrequencyCameraModel).value_or(0) != 0;
  run.Send(high_freq_camera_model_data_,
           SharedMetadataSource(camera_id_, MakeHighFrequencyMetadata(input, with_models)));
  return OkStatus();
}

// What was dropped is left out.
StatusOr<CpiControllerInput> CpiNode::GatherInput(const NodeRun& run) const {
  CpiControllerInput input = {.camera_id = camera_id_,
                              .frame_number = run.frame_number(),
                              .lens_dac = GetLensDac(run),
                              .ois_samples = run.GetShared(ois_),
                              .max_resolution_photo = spec_.max_resolution_photo};
  if (const ExposureConfig* const exposure = run.Get(exposure_config_)) {
    input.exposure_time = Nanoseconds(exposure->exposure_time_ns);
  }
  if (const ShutterNotification* const shutter = run.Get(shutter_notification_)) {
    // A dropped notification is tolerated, but one that arrived and can't give its timestamp fails
    // the whole input.
    ASSIGN_OR_RETURN(input.start_of_exposure_ns, shutter->GetStartOfExposureTimestamp());
  }
  return input;
}

int32_t CpiNode::GetLensDac(const NodeRun& run) const {
  const ActuatorPosition* const position = run.Get(actuator_position_);
  // Each way to fail ends in 0, so the users of lens_dac have a single value to test for.
  if (position == nullptr || actuator_ == nullptr) return 0;
  const StatusOr<RawFocusTarget> raw = actuator_->ConvertFocusRequest(
      {.camera_id = camera_id_.GetVorivuCameraHalIdDeprecated(), .position = position->value});
  if (raw.ok()) return raw->code;
  LOG(VERBOSE) << GetInstanceName()
               << ": Failed to convert logical lens position to raw on frame: " << run.frame_number()
               << " status: " << raw.status();
  return 0;
}

// The focal length grows with the lens's way from its reference position, where a lens of unknown position is taken to
// be; the principal point moves with the stabiliser.
void CpiNode::FollowLens(const CpiControllerInput& input, CameraModelData& model) const {
  // Signed: a code below the reference shortens the focal length. An unknown position gives a way
  // of 0 and so the focal length of the spec.
  const int32_t way = input.lens_dac != 0 ? input.lens_dac - reference_dac_ : 0;
  const float way_mm = kSensitivityStepMm / static_cast<float>(af_sensitivity_) * static_cast<float>(way);
  const float pixel_pitch_mm = spec_.sensor_width_mm / static_cast<float>(spec_.pixel_array_size.width);
  // Millimetres divided by the pixel pitch give pixels. With a sensitivity of 50, a reference of
  // 400 and a code of 500, the way is 0.1 / 50 * 100 = 0.2 mm; a 6.8 mm lens on a sensor 8 mm and
  // 4000 pixels wide then gets 7.0 / 0.002 = 3500 instead of 3400.
  const auto focal_length = static_cast<float>((spec_.focal_length_mm + way_mm) / pixel_pitch_mm);
  const PointF shift = GetMeanShift(input.ois_samples.get());
  // Overwrites all five values of the controller. Both focal lengths use the pitch taken from the
  // width, so pixels count as square. The principal point is the middle of the array plus the
  // shift: 4000 pixels and a shift of 3 give 2003.
  model.intrinsic_calibration = {focal_length, focal_length,
                                 static_cast<float>(spec_.pixel_array_size.width) * 0.5F + shift.x,
                                 static_cast<float>(spec_.pixel_array_size.height) * 0.5F + shift.y, 0};
}

// Lists without values are written too.
std::shared_ptr<const CameraMetadata> CpiNode::MakeHighFrequencyMetadata(const CpiControllerInput& input,
                                                                         bool with_models) const {
  std::vector<int64_t> ois_times, model_times;
  std::vector<int32_t> ois_x, ois_y;
  if (input.ois_samples != nullptr) {
    // The three lists run in parallel, so each sample must add one entry to every one of them.
    for (const OisSample& sample : input.ois_samples->samples()) {
      ois_times.push_back(GetVsyncAlignedTimestamp(sample));
      ois_x.push_back(sample.dac.x);
      ois_y.push_back(sample.dac.y);
    }
  }
  std::vector<float> intrinsics, rotations, translations;
  if (with_models) {
    // These models come straight from the controller; FollowLens isn't applied to them. If the
    // call fails, the model lists just stay empty.
    const auto models = controller_->ProcessHighFrequency(input);
    for (const auto& [time, model] : models.ok() ? *models : std::vector<TimedCameraModelData>()) {
      // One time goes with a whole group of values: three models give 3 timestamps and 15
      // intrinsics.
      model_times.push_back(time);
      Append(model.intrinsic_calibration, intrinsics);
      Append(model.pose_rotation, rotations);
      Append(model.pose_translation, translations);
    }
  }
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  CameraMetadata* const out = metadata.get();
  UpdateMetadataOrDie(tags::kOisTimestamps, ois_times, out);
  UpdateMetadataOrDie(tags::kOisPositionsX, ois_x, out);
  UpdateMetadataOrDie(tags::kOisPositionsY, ois_y, out);
  UpdateMetadataOrDie(tags::kCameraModelTimestamps, model_times, out);
  UpdateMetadataOrDie(tags::kCameraModelIntrinsics, intrinsics, out);
  UpdateMetadataOrDie(tags::kCameraModelRotations, rotations, out);
  UpdateMetadataOrDie(tags::kCameraModelTranslations, translations, out);
  // Repeats what the request asked for and not what came of it, so it is 1 even when the
  // controller returned no models.
  UpdateMetadataOrDie(tags::kHighFrequencyCameraModel, uint8_t{with_models}, out);
  return metadata;
}

}  // namespace rezaz
