#include "platform/algorithms/z3a/z3a_coordinator.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "platform/algorithms/z3a/actuator_converter.h"
#include "platform/algorithms/z3a/auto_exposure.h"
#include "platform/algorithms/z3a/auto_focus.h"
#include "platform/algorithms/z3a/auto_white_balance.h"
#include "platform/algorithms/z3a/flicker_detector.h"
#include "platform/algorithms/z3a/illuminant_locus.h"
#include "platform/algorithms/z3a/saliency.h"
#include "platform/algorithms/z3a/st_3a_overwrite.h"
#include "platform/android/metadata/camera_metadata_tags.h"
#include "platform/processor/widest_vectors.h"
#include "platform/thread/mutex.h"
#include "rezaz/api/algo/three_a/white_balance_metadata.h"

namespace rezaz::z3a {
namespace {

// By parts whose sums have 16 bits, of which a vector holds twice as many.
WIDEST_VECTORS uint32_t AddUp(const uint8_t* pixels, int count) {
  constexpr int kPart = 128;
  uint32_t sum = 0;
  for (; count >= kPart; pixels += kPart, count -= kPart) {
    uint16_t part = 0;
    for (int i = 0; i < kPart; ++i) part += pixels[i];
    sum += part;
  }
  return std::accumulate(pixels, pixels + count, sum);
}

// Of the newest frame, from 0 to 1; nothing without a picture.
std::optional<float> MeasureBrightness(const AsdFrameInputs& frame) {
  if (frame.yuv_image == nullptr) return std::nullopt;
  const auto picture = Image::MappedImage::Make(*frame.yuv_image);
  if (!picture.ok()) return std::nullopt;
  const ImageFormat::Component& luma = frame.yuv_image->format().components().front();
  const uint8_t* const pixels = (*picture)->GetPointer(0);
  uint64_t sum = 0;
  for (int y = 0; y < luma.size.height; ++y)
    sum += AddUp(pixels + ptrdiff_t{y} * luma.row_stride_bytes, luma.size.width);
  return static_cast<float>(sum) / (255.0f * static_cast<float>(luma.size.area()));
}

// Of the widest faces.
std::shared_ptr<DidorovizResult> DescribeFaces(const AsdFrameInputs& frame) {
  constexpr int32_t kHasEntries = 2;
  auto result = std::make_shared<DidorovizResult>();
  if (frame.face_detection == nullptr) return result;
  std::vector<rezaz_api::DetectedFace> faces = frame.face_detection->face_data();
  std::ranges::sort(faces, std::greater(), [](const auto& face) { return face.rectangle.width(); });
  result->count = static_cast<uint32_t>(std::min(faces.size(), result->entries.size()));
  if (result->count > 0) result->status = kHasEntries;
  for (uint32_t i = 0; i < result->count; ++i) {
    result->entries[i] = {.values = {faces[i].score}, .id = faces[i].id, .index = static_cast<int32_t>(i)};
  }
  return result;
}

// Tells three scenes: those with a face (1), bright ones (2), and those taken by a camera whose movement is known (3).
class SceneDetection final : public AsdInterface {
 public:
  Status ConfigureForSession(const AsdConfigData& config) override {
    if (config.sensor_mode == nullptr) return InvalidArgumentError("Scene detection needs a sensor mode");
    has_session_ = true;
    return OkStatus();
  }

  StatusOr<std::vector<AsdResult>> Process(const AsdControllerInput& input, ResultMetadata) override {
    if (!has_session_) return FailedPreconditionError("Scene detection has no session");
    auto scenes = std::make_shared<SceneDetectData>();
    std::shared_ptr<DidorovizResult> faces;
    if (!input.synchronized_input.empty()) {
      const AsdFrameInputs& frame = *input.synchronized_input.back().input;
      const bool has_face = frame.face_detection != nullptr && !frame.face_detection->face_data().empty();
      const bool knows_movement =
          std::ranges::any_of(input.gyro_samples, [](const auto& result) { return result.samples != nullptr; });
      scenes->scores = {{1, has_face ? 1.0f : 0.0f}, {3, knows_movement ? 1.0f : 0.0f}};
      if (const std::optional<float> brightness = MeasureBrightness(frame)) scenes->scores[2] = *brightness;
      faces = DescribeFaces(frame);
    }
    return std::vector{AsdResult{.scene_detect_data = std::move(scenes),
                                 .stage_detection_result = std::make_shared<StageDetectionResult>(),
                                 .didoroviz_result = std::move(faces)}};
  }

  void Flush(uint32_t) override {}
  void ReleaseCamera(uint32_t) override {}

 private:
  bool has_session_ = false;
};

const std::shared_ptr<LeadLens<AutoExposure::Scene>>& GetLeadExposure() {
  static const auto lead_exposure = std::make_shared<LeadLens<AutoExposure::Scene>>();
  return lead_exposure;
}

// In the dark a crop of the wide camera's picture is better than the tele's own.
MulticamVotes ChooseCamera(uint32_t logical_camera_id) {
  constexpr double kDarkTotal = 400;  // ms times gain
  const std::optional<AutoExposure::Scene> scene = GetLeadExposure()->Find(logical_camera_id);
  const bool is_dark = scene && scene->usual.total > kDarkTotal;
  return {.overwrite = is_dark ? St3aOverwrite::kBlockTele : St3aOverwrite::kNone};
}

// What focus, exposure and white balance share, they hand over themselves.
class IndependentCameras final : public z3a_coordinator::MulticamSyncManager {
 public:
  MulticamVotes GetMulticamVotes(uint32_t logical_camera_id) override { return ChooseCamera(logical_camera_id); }
  void AddCamera(uint32_t) override {}
  void RemoveCamera(uint32_t) override {}
  std::unique_ptr<AfSyncData> GetSyncData(const AfInput&, uint32_t) override { return nullptr; }
  void SetSyncResult(const AfSyncOutput*) override {}
};

// The values from 0, which is off, to `last`.
std::vector<uint8_t> ModesUpTo(uint8_t last) {
  std::vector<uint8_t> modes(last + 1);
  std::iota(modes.begin(), modes.end(), 0);
  return modes;
}

// Of the reference sensor, from which the published calibration leads to the module; of the module without one.
SensorColorData DescribeColors(const std::vector<WhiteBalanceCalibration>& lights) {
  constexpr float kStandardA = 2856;
  constexpr float kD65 = 6504;
  std::vector<WhiteBalanceCalibration> reference;
  for (WhiteBalanceCalibration light : lights) {
    if (std::exchange(light.type, WhiteBalanceDataType::kDeviceModule) == WhiteBalanceDataType::kLightPanel)
      reference.push_back(light);
  }
  const IlluminantLocus locus(reference.empty() ? lights : reference);
  const auto gains_at = [&](float kelvin) {
    const WhiteBalanceConfig gains = locus.GainsAt(kelvin);
    return std::vector{gains.r, 1.0F, gains.b};
  };
  const std::vector<float> matrix(kDefaultColorTransform.matrix.begin(), kDefaultColorTransform.matrix.end());
  return {matrix, gains_at(kStandardA), matrix, gains_at(kD65)};
}

// All modules are served alike, from the statistics of one frame at a time.
class Coordinator final : public CoordinatorInterface, public std::enable_shared_from_this<Coordinator> {
 public:
  using Calibrations = std::map<ModuleSpec, std::vector<WhiteBalanceCalibration>>;

  // Only the product knows which frame rates its sensor reaches, and whether there is a flash.
  AeCharacteristics GetAeCharacteristics(const ModuleSpec&) override {
    return {.physical_camera = AeCharacteristics::PhysicalCamera{.base_iso = AutoExposure::kBaseIso},
            // The first is the default of every template.
            .antibanding_modes = {ANDROID_CONTROL_AE_ANTIBANDING_MODE_AUTO, ANDROID_CONTROL_AE_ANTIBANDING_MODE_OFF,
                                  ANDROID_CONTROL_AE_ANTIBANDING_MODE_50HZ, ANDROID_CONTROL_AE_ANTIBANDING_MODE_60HZ},
            .compensation_range = std::pair(-AutoExposure::kMaxCompensation, AutoExposure::kMaxCompensation),
            .compensation_step = Rational{1, AutoExposure::kCompensationStepsPerStop},
            .lock_available = ANDROID_CONTROL_AE_LOCK_AVAILABLE_TRUE,
            .max_regions = 1};
  }
  AfCharacteristics GetAfCharacteristics(const ModuleSpec&) override {
    return {.modes = ModesUpTo(ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE), .max_regions = 1};
  }
  AwbCharacteristics GetAwbCharacteristics(const ModuleSpec& module) override {
    return {.modes = ModesUpTo(ANDROID_CONTROL_AWB_MODE_SHADE),
            .lock_available = ANDROID_CONTROL_AWB_LOCK_AVAILABLE_TRUE,
            .color_data = DescribeColors(FindCalibration(module))};
  }

  StatsWindowParams GetAeParams(const ModuleSpec&, int32_t) override { return {}; }
  StatsWindowParams GetAfParams(const ModuleSpec&, int32_t) override { return {}; }
  StatsWindowParams GetAwbParams(const ModuleSpec&, int32_t) override { return {}; }
  MulticamVotes GetAeAuxiliaryConfig(uint32_t logical_camera_id) override { return ChooseCamera(logical_camera_id); }
  bool AsdCapabilityQuery() override { return false; }

  // The instances learn all that they need when a session is configured.
  void NotifyCaptureSessionOpen(ModuleSpec, uint64_t) override {}
  void NotifyCaptureSessionClose(ModuleSpec) override {}
  void NotifyAfSessionOpen(ModuleSpec) override {}
  void NotifyAfSessionClose(ModuleSpec) override {}

  StatusOr<std::unique_ptr<AeInterface>> CreateAeInstance(uint32_t) override {
    return std::make_unique<AutoExposure>(GetLeadExposure());
  }
  StatusOr<std::unique_ptr<AfInterface>> CreateAfInstance(uint32_t, bool) override {
    return std::make_unique<AutoFocus>(lead_focus_);
  }
  StatusOr<std::unique_ptr<AsdInterface>> CreateAsdInstance(uint32_t) override {
    return std::make_unique<SceneDetection>();
  }
  StatusOr<std::unique_ptr<AwbInterface>> CreateAwbInstance(uint32_t) override {
    return std::make_unique<AutoWhiteBalance>(std::bind_front(&Coordinator::FindCalibration, shared_from_this()),
                                              lead_light_);
  }

  Status AwbAuxiliaryOperation(const Calibrations& calibration) override {
    const platform::MutexLock lock(mutex_);
    calibrations_ = calibration;
    return OkStatus();
  }

 private:
  std::vector<WhiteBalanceCalibration> FindCalibration(const ModuleSpec& module) {
    const platform::MutexLock lock(mutex_);
    for (const auto& [calibrated, lights] : calibrations_) {
      if (calibrated.RealCounterpart() == module.RealCounterpart()) return lights;
    }
    return {};
  }

  const std::shared_ptr<LeadLens<AutoFocus::Focus>> lead_focus_ = std::make_shared<LeadLens<AutoFocus::Focus>>();
  const std::shared_ptr<LeadLens<AutoWhiteBalance::Light>> lead_light_ =
      std::make_shared<LeadLens<AutoWhiteBalance::Light>>();
  platform::Mutex mutex_;
  Calibrations calibrations_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace
}  // namespace rezaz::z3a

namespace z3a_coordinator {

External3aAlgorithms CreateExternal3aAlgorithms(const External3aDeviceInfo&, const std::vector<ThreadPoolConfig>&) {
  return {.actuator = std::make_shared<rezaz::z3a::ActuatorConverter>(),
          .saliency = std::make_shared<rezaz::z3a::Saliency>(),
          .flicker = std::make_shared<rezaz::z3a::FlickerDetector>(),
          .coordinator = std::make_shared<rezaz::z3a::Coordinator>()};
}

std::shared_ptr<MulticamSyncManager> GetOrCreateMulticamSyncManager() {
  static const auto manager = std::make_shared<rezaz::z3a::IndependentCameras>();
  return manager;
}

}  // namespace z3a_coordinator
