// The interface of the 3A library. Unless it says otherwise, one instance is used by one thread at a time;
// different ones may run at once.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "platform/algorithms/z3a/parsed_inputs.h"
#include "rezaz/api/algo/data_types/activation_vote.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

enum class St3aOverwrite : uint32_t;  // the multi-camera controllers give its values
class TaskSubmitter;

struct StatsWindowParams {
  bool window_mode = false;
  int32_t stats_window_size = 1;
};

struct AeCharacteristics {
  struct PhysicalCamera {
    float base_iso = 100;
  };

  std::optional<PhysicalCamera> physical_camera;
  std::vector<uint8_t> antibanding_modes;
  std::vector<uint8_t> modes;
  std::vector<rezaz_api::Range<int32_t>> target_fps_ranges;
  std::optional<std::pair<int32_t, int32_t>> compensation_range;
  std::optional<Rational> compensation_step;
  std::optional<uint8_t> lock_available;
  std::optional<int32_t> max_regions;
  std::optional<float> vendor_value;  // published in a vendor tag
  std::vector<float> vendor_values;   // published in a vendor tag
  std::optional<std::pair<float, float>> low_light_boost_range;
};

struct AfCharacteristics {
  std::vector<uint8_t> modes;
  int32_t max_regions = 0;
};

struct AwbCharacteristics {
  std::vector<uint8_t> modes;
  uint8_t lock_available = 0;
  int32_t max_regions = 0;
  std::vector<int32_t> vendor_values;  // published in a vendor tag
  SensorColorData color_data;
};

struct MulticamVotes {
  St3aOverwrite overwrite{};
  std::vector<ActivationVote> votes;
};

// 30 lists for AF, 3 for AE
struct AlgorithmStatsRecord {
  uint64_t header = 0;
  uint64_t a = 0;
  uint32_t b = 0;
  uint64_t c = 0;
  uint32_t d = 0;
  std::vector<std::vector<int32_t>> lists;
};

class AlgorithmTelemeter {
 public:
  virtual ~AlgorithmTelemeter() = default;
  virtual Status Record(const TelemetryData& data) = 0;
  virtual AlgorithmStatsRecord BuildReport(uint32_t session_mode, uint64_t session_id, uint64_t session_tag) = 0;
};

using ResultMetadata = std::span<CameraMetadata* const>;  // one per frame of the batch, none null

// Auto-exposure of one physical camera, thread-safe. Like the other algorithms it refuses a session without a sensor
// mode (InvalidArgument) and frames before a session (FailedPrecondition).
class AeInterface {
 public:
  virtual ~AeInterface() = default;
  virtual Status ConfigureForSession(const AeRequirements& config) = 0;
  virtual StatusOr<std::vector<AeControllerResult>> Process(const AeControllerInput& input,
                                                            ResultMetadata metadata) = 0;
  virtual StatusOr<std::vector<ZovaAeOutput>> ProcessMl(const AeMlInput& input) = 0;
  virtual void Flush(uint32_t camera_id) = 0;
  virtual void ReleaseCamera(uint32_t camera_id) = 0;
  virtual StatusOr<std::unique_ptr<AlgorithmTelemeter>> QueryAeInstance(uint32_t camera_id) = 0;
};

class AfInterface {
 public:
  virtual ~AfInterface() = default;
  virtual std::string GetName() const = 0;  // "Z3A AF"
  virtual Status ConfigureForSession(const AfConfigData& config, const AfSessionInfo& info) = 0;
  virtual StatusOr<std::vector<AutoFocusResult>> Process(AfInput& input, ResultMetadata metadata) = 0;  // never empty
  virtual void Flush(uint32_t camera_id) = 0;
  virtual std::shared_ptr<AfSessionInfo> ReleaseCamera(uint32_t camera_id, std::shared_ptr<AfSessionState> state) = 0;
  virtual StatusOr<std::unique_ptr<AlgorithmTelemeter>> QueryAfInstance(uint32_t camera_id) = 0;
  virtual void CollectInstanceOutputs(ResultMetadata debug_metadata) = 0;
};

class AwbInterface {
 public:
  virtual ~AwbInterface() = default;
  virtual Status ConfigureForSession(const AwbRequirements& config) = 0;
  virtual StatusOr<std::vector<AwbControllerResult>> Process(const AwbControllerInput& input,
                                                             ResultMetadata metadata) = 0;
  virtual void Flush(uint32_t camera_id) = 0;
  virtual void ReleaseCamera(uint32_t camera_id) = 0;
};

class AsdInterface {
 public:
  virtual ~AsdInterface() = default;
  virtual Status ConfigureForSession(const AsdConfigData& config) = 0;
  virtual StatusOr<std::vector<AsdResult>> Process(const AsdControllerInput& input,
                                                   ResultMetadata metadata) = 0;  // never empty
  virtual void Flush(uint32_t camera_id) = 0;
  virtual void ReleaseCamera(uint32_t camera_id) = 0;
};

// Answers what each algorithm can do on a module, and makes the algorithms' instances.
class CoordinatorInterface {
 public:
  virtual ~CoordinatorInterface() = default;
  virtual AeCharacteristics GetAeCharacteristics(const ModuleSpec& module) = 0;
  virtual StatsWindowParams GetAeParams(const ModuleSpec& module, int32_t batch_size) = 0;
  virtual MulticamVotes GetAeAuxiliaryConfig(uint32_t logical_camera_id) = 0;
  virtual void NotifyCaptureSessionOpen(ModuleSpec module, uint64_t device_state) = 0;
  virtual void NotifyCaptureSessionClose(ModuleSpec module) = 0;
  virtual StatusOr<std::unique_ptr<AeInterface>> CreateAeInstance(uint32_t camera_id) = 0;
  virtual bool AsdCapabilityQuery() = 0;  // wants segmentation masks
  virtual StatusOr<std::unique_ptr<AsdInterface>> CreateAsdInstance(uint32_t camera_id) = 0;
  virtual AfCharacteristics GetAfCharacteristics(const ModuleSpec& module) = 0;
  virtual StatsWindowParams GetAfParams(const ModuleSpec& module, int32_t batch_size) = 0;
  virtual void NotifyAfSessionOpen(ModuleSpec module) = 0;
  virtual void NotifyAfSessionClose(ModuleSpec module) = 0;
  virtual StatusOr<std::unique_ptr<AfInterface>> CreateAfInstance(uint32_t camera_id,
                                                                  bool without_multicam_controller) = 0;
  virtual AwbCharacteristics GetAwbCharacteristics(const ModuleSpec& module) = 0;
  virtual StatsWindowParams GetAwbParams(const ModuleSpec& module, int32_t batch_size) = 0;
  virtual Status AwbAuxiliaryOperation(
      const std::map<ModuleSpec, std::vector<WhiteBalanceCalibration>>& calibration) = 0;
  virtual StatusOr<std::unique_ptr<AwbInterface>> CreateAwbInstance(uint32_t camera_id) = 0;
};

// A lens position to convert: with `unit` 0 `position` is given, with 1 `code`. Positions are normalised: 0 is the
// closest focus, 1 infinity.
struct FocusRequest {
  uint32_t camera_id = 0;
  float position = 0;
  int32_t code = 0;
  uint32_t unit = 0;
};

// `focus_distance` is in diopters.
struct RawFocusTarget {
  float position = 0;
  int32_t code = 0;
  float focus_distance = 0;
};

struct ActuatorConfiguration {
  uint32_t camera_id = 0;
  std::string actuator_name;
  const AutoFocusCalibration* calibration = nullptr;
  const LensDescription* lens = nullptr;  // of the characteristics
  const CameraCharacteristics* camera_characteristics = nullptr;
  float aperture_value = 0;
  bool is_replacement_module = false;
};

struct ActuatorInfo {
  float actuator_sensitivity = 0.5F;
  int32_t actuator_max_position_logical = 324;  // integer scale of a position in library tags
  float min_position = 0;
  float max_position = 516;
  std::array<int32_t, 2> further{-1, -1};
  float last = -1;
};

// Converts between logical lens positions and the actuator's codes.
class ExternalActuatorInterface {
 public:
  virtual ~ExternalActuatorInterface() = default;
  virtual StatusOr<RawFocusTarget> Convert(const FocusRequest& request) = 0;
  virtual StatusOr<ActuatorInfo> GetActuatorInfo(const ActuatorConfiguration& configuration) = 0;
};

struct SaliencyParams {
  int32_t stats_window_size = 1;
  Size saliency_data_size{64, 48};
};

struct SaliencySynchronizedInput {
  const rezaz_api::SensorPerFrameProperties* sensor_properties = nullptr;
  const rezaz_api::MotionMeteringStats* motion_stats = nullptr;
  std::shared_ptr<Image> image;
  std::optional<Rect> scaler_crop;  // active-array pixels
  int64_t start_of_exposure = 0;
};

struct SaliencyControllerInput {
  uint32_t camera_id = 0;
  std::vector<SynchronizedFrame<SaliencySynchronizedInput>> synchronized_input;
  std::optional<SaliencyConfig> af_saliency_config;
  std::optional<SaliencyConfig> ae_saliency_config;
  std::optional<SaliencyConfig> aizoom_saliency_config;
  std::shared_ptr<const CameraMetadata> request_settings;  // of the autofocus request
};

struct SaliencySessionConfig {
  uint32_t camera_id = 0;
  int32_t batch_size = 1;
  const CameraCharacteristics* camera_characteristics = nullptr;
  const rezaz_api::SensorModeInfo* sensor_mode = nullptr;
  Size scaled_yuv_image_size;
  bool enable_dsp = false;
};

// Shared by all cameras, thread-safe.
class SaliencyInterface {
 public:
  virtual ~SaliencyInterface() = default;
  virtual std::string GetName() const = 0;
  virtual void NotifyCaptureSessionOpen(ModuleSpec module) = 0;
  virtual void NotifyCaptureSessionClose(ModuleSpec module) = 0;
  virtual void Flush(uint32_t camera_id) = 0;
  virtual void EndSession(uint32_t camera_id) = 0;
  virtual SaliencyParams GetSaliencyParams(const ModuleSpec& module, int32_t batch_size) = 0;
  virtual Status ConfigureForSession(const SaliencySessionConfig& config) = 0;
  virtual std::shared_ptr<SaliencyData> GetAsyncOutputFrame(const SaliencyControllerInput& input, Allocator& allocator,
                                                            Size size) = 0;  // null: the caller allocates
  virtual Status ProcessAsyncOutputFrame(const SaliencyControllerInput& input, SaliencyData& data) = 0;
};

struct FlickerFrameInputs {
  std::shared_ptr<Image> image;
  std::shared_ptr<ExposureConfig> exposure_config;
};

struct FlickerProcessingInput {
  uint32_t camera_id = 0;
  std::vector<SynchronizedFrame<FlickerFrameInputs>> frames;
  std::vector<std::shared_ptr<ParsedFlickerInput>> parsed_flicker;  // oldest first, null: dropped
  std::shared_ptr<FlickerData> flicker_data;
  AmbientLightData ambient_light;
  std::shared_ptr<GyroSamplePacket> gyro;
  std::shared_ptr<GravitySamplePacket> gravity;
  std::shared_ptr<AccelerometerSamplePacket> accelerometer;
  std::shared_ptr<RangingResults> ranging_results;
  ThreeAInputHead request;  // frame_number to multicam_state
};

// Shared by all cameras, thread-safe.
class FlickerInterface {
 public:
  virtual ~FlickerInterface() = default;
  virtual std::string GetName() const = 0;
  virtual void Flush(uint32_t camera_id) = 0;
  virtual Status Start(uint32_t camera_id, uint32_t camera_position) = 0;
  virtual void Stop(uint32_t camera_id) = 0;
  virtual StatusOr<std::shared_ptr<FlickerDetectionResult>> Process(const FlickerProcessingInput& input) = 0;
};

}  // namespace rezaz

namespace z3a_coordinator {

struct External3aDeviceInfo {
  std::shared_ptr<rezaz::TaskSubmitter> task_submitter;
  bool flag = false;
  uint32_t product_code = 0;
  std::string revision;  // "ro.revision"
};

// The list is always empty.
struct ThreadPoolConfig {};

struct External3aAlgorithms {
  std::shared_ptr<void> unused;
  std::shared_ptr<rezaz::ExternalActuatorInterface> actuator;
  std::shared_ptr<rezaz::SaliencyInterface> saliency;
  std::shared_ptr<rezaz::FlickerInterface> flicker;
  std::shared_ptr<rezaz::CoordinatorInterface> coordinator;
};

// The library's entry point. Never fails and starts no thread.
External3aAlgorithms CreateExternal3aAlgorithms(const External3aDeviceInfo& info,
                                                const std::vector<ThreadPoolConfig>& pools);

// Keeps the 3A of the physical cameras of a logical camera in step.
class MulticamSyncManager {
 public:
  virtual ~MulticamSyncManager() = default;
  virtual rezaz::MulticamVotes GetMulticamVotes(uint32_t logical_camera_id) = 0;
  virtual void AddCamera(uint32_t camera_id) = 0;
  virtual void RemoveCamera(uint32_t camera_id) = 0;
  virtual std::unique_ptr<rezaz::AfSyncData> GetSyncData(const rezaz::AfInput& input, uint32_t camera_id) = 0;
  virtual void SetSyncResult(const rezaz::AfSyncOutput* output) = 0;
};

std::shared_ptr<MulticamSyncManager> GetOrCreateMulticamSyncManager();  // one per process, never null

}  // namespace z3a_coordinator
