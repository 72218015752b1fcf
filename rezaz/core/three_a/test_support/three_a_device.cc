#include "rezaz/core/three_a/test_support/three_a_device.h"

#include <array>

#include "rezaz/api/motion/motion_sensor_context.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/calibration_data/simulated_calibration_data_controller.h"
#include "rezaz/controllers/eco/eco_controller.h"
#include "rezaz/controllers/exposure_decision/generic_exposure_decision_controller.h"
#include "rezaz/controllers/external_3a/external_auto_exposure_controller_proxy.h"
#include "rezaz/controllers/external_3a/external_auto_white_balance_controller_proxy.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller_base.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/controllers/simple_3a/simple_auto_exposure_controller.h"
#include "rezaz/controllers/simple_3a/simple_auto_white_balance_controller.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/silo/hardware/socs/ruz_pro/controllers/z3a_parser/ruz_pro_z3a_parser_controller.h"

namespace rezaz {
namespace {

using Intervals = std::vector<std::pair<int64_t, int64_t>>;

class OneCameraModel : public ModelSpecificDataControllerBase {
 public:
  OneCameraModel() {
    auto record = std::make_unique<CameraCharacteristics>();
    record->lens_infos = {{.focal_length = 4, .aperture = 1.8}};
    record->flash.info.available = true;
    record->sensor.info.active_array_size = {0, 0, ThreeADevice::kImageSize.width, ThreeADevice::kImageSize.height};
    camera = CameraId(record.get(), ThreeADevice::kCameraId, ThreeADevice::kCameraId);
    characteristics_[camera] = std::move(record);
  }

  CameraId camera;
};

template <typename Packet>
class RestingSensor : public MotionSensorContext<Packet> {
 public:
  explicit RestingSensor(Intervals* queries = nullptr) : queries_(queries) {}

  std::shared_ptr<Packet> GetSamplePacket(int64_t start_ns, int64_t end_ns) override {
    if (queries_ != nullptr) queries_->emplace_back(start_ns, end_ns);
    return std::make_shared<Packet>(std::vector<BufferedMotionSample>{{.timestamp_ns = end_ns}});
  }
  std::shared_ptr<Packet> GetLastSamplePacket(size_t) override { return nullptr; }
  std::shared_ptr<FencedSamplePacket<Packet>> QuerySamplePacket(int64_t start_ns, int64_t end_ns) override {
    auto result = std::make_shared<FencedSamplePacket<Packet>>();
    result->SetPacketAndSignal(GetSamplePacket(start_ns, end_ns));
    return result;
  }
  void SetAsyncQueryTimeout(std::optional<Duration>) override {}
  StatusOr<Duration> GetSamplingPeriod() override { return Milliseconds(5); }

 private:
  Intervals* const queries_;
};

struct Upright : DeviceOrientationContext {
  std::shared_ptr<std::vector<DeviceOrientationSample>> GetDeviceOrientations(size_t) override {
    return std::make_shared<std::vector<DeviceOrientationSample>>(1);
  }
};

struct RestingPhone : MotionSensorController {
  explicit RestingPhone(Intervals& gyro_queries) : gyro_queries(gyro_queries) {}
  std::string GetName() const override { return "RestingPhone"; }
  StatusOr<std::shared_ptr<GyroContext>> GetGyroContext() override {
    return std::make_shared<RestingSensor<GyroSamplePacket>>(&gyro_queries);
  }
  StatusOr<std::shared_ptr<GravityContext>> GetGravityContext() override {
    return std::make_shared<RestingSensor<GravitySamplePacket>>();
  }
  bool IsAccelerometerSupported() const override { return false; }
  StatusOr<std::shared_ptr<AccelerometerContext>> GetAccelerometerContext() override { return UnimplementedError(""); }
  StatusOr<std::shared_ptr<DeviceOrientationContext>> GetDeviceOrientationContext() override {
    return std::make_shared<Upright>();
  }
  bool IsFreefallSupported() const override { return false; }
  StatusOr<std::shared_ptr<FreefallContext>> GetFreefallContext() override { return UnimplementedError(""); }

  Intervals& gyro_queries;
};

struct NoEncoder : EcoController {
  std::string GetName() const override { return "NoEncoder"; }
  StatusOr<std::unique_ptr<EcoContext>> CreateContext(const EcoRequirements& requirements) override {
    CHECK(requirements.cached_only);  // the service is for others to ask
    return UnavailableError("no service");
  }
};

struct ScriptedThrottle : PowerThrottleController {
  explicit ScriptedThrottle(ThreeADevice& device) : device(device) {}
  std::string GetName() const override { return "ScriptedThrottle"; }
  void UpdateConfig(const CameraId&, const PowerThrottleStreamConfig&, const CameraMetadata*) override {}
  AppConfigHints GetExternalAppHints(const CameraId&) override { return {}; }
  ThrottleDecision GetThrottleDecision(const ThrottleQuery& query) override { return device.throttle[query.feature]; }

  ThreeADevice& device;
};

struct WatchedExposure : AutoExposureContext {
  WatchedExposure(std::unique_ptr<AutoExposureContext> real, ThreeADevice& device)
      : real(std::move(real)), device(device) {}
  StatusOr<std::vector<AeControllerResult>> Process(const AeControllerInput& input, ResultMetadata metadata,
                                                    const NodePerformanceAnalyzer& performance) override {
    auto results = real->Process(input, metadata, performance);
    if (device.on_exposure) device.on_exposure(input, metadata, results);
    return results;
  }
  StatusOr<std::vector<ZovaAeOutput>> ProcessMl(const AeMlInput& input,
                                                const NodePerformanceAnalyzer& performance) override {
    return real->ProcessMl(input, performance);
  }
  Status Flush() override { return real->Flush(); }

  const std::unique_ptr<AutoExposureContext> real;
  ThreeADevice& device;
};

struct WatchedWhiteBalance : AutoWhiteBalanceContext {
  WatchedWhiteBalance(std::unique_ptr<AutoWhiteBalanceContext> real, ThreeADevice& device)
      : real(std::move(real)), device(device) {}
  StatusOr<std::vector<AwbControllerResult>> Process(const AwbControllerInput& input, ResultMetadata metadata,
                                                     const NodePerformanceAnalyzer& performance) override {
    auto results = real->Process(input, metadata, performance);
    if (device.on_white_balance) device.on_white_balance(input, metadata, results);
    return results;
  }
  Status Flush() override { return real->Flush(); }

  const std::unique_ptr<AutoWhiteBalanceContext> real;
  ThreeADevice& device;
};

struct ExposureWatcher : AutoExposureController {
  ExposureWatcher(std::shared_ptr<AutoExposureController> real, ThreeADevice& device, StatsWindowParams window)
      : real(std::move(real)), device(device), window(window) {}
  StatsWindowParams GetAeParams(const ModuleSpec&, int32_t) override { return window; }
  StatusOr<std::unique_ptr<AutoExposureContext>> ConfigureForSession(const ControllerRequirements& requirements,
                                                                     const AeRequirements& config) override {
    ASSIGN_OR_RETURN(auto context, real->ConfigureForSession(requirements, config));
    return std::make_unique<WatchedExposure>(std::move(context), device);
  }
  std::string GetName() const override { return real->GetName(); }
  void SetTuningController(std::shared_ptr<TuningController>) override {}
  AeCharacteristics GetDefaultStatsConfig(const ModuleSpec&) override { return {}; }
  MulticamVotes GetAeAuxiliaryConfig(uint32_t) override { return {}; }
  void NotifyCaptureSessionOpen(const CameraId&, uint64_t) override {}
  void NotifyCaptureSessionClose(const CameraId&) override {}
  bool AeCapabilityQuery1() const override { return real->AeCapabilityQuery1(); }
  bool AeCapabilityQuery2() const override { return real->AeCapabilityQuery2(); }
  StatusOr<std::unique_ptr<AlgorithmTelemeter>> QueryAeInstance(const ControllerRequirements& requirements) override {
    return real->QueryAeInstance(requirements);
  }

  const std::shared_ptr<AutoExposureController> real;
  ThreeADevice& device;
  const StatsWindowParams window;
};

struct WhiteBalanceWatcher : AutoWhiteBalanceController {
  WhiteBalanceWatcher(std::shared_ptr<AutoWhiteBalanceController> real, ThreeADevice& device, StatsWindowParams window)
      : real(std::move(real)), device(device), window(window) {}
  StatsWindowParams GetAwbParams(const ModuleSpec&, int32_t) override { return window; }
  StatusOr<std::unique_ptr<AutoWhiteBalanceContext>> ConfigureForSession(const ControllerRequirements& requirements,
                                                                         const AwbRequirements& config) override {
    ASSIGN_OR_RETURN(auto context, real->ConfigureForSession(requirements, config));
    return std::make_unique<WatchedWhiteBalance>(std::move(context), device);
  }
  std::string GetName() const override { return real->GetName(); }
  AwbCharacteristics GetDefaultStatsConfig(const ModuleSpec&) override { return {}; }
  void NotifyCaptureSessionOpen(const CameraId&, uint64_t) override {}
  void NotifyCaptureSessionClose(const CameraId&) override {}
  const LedFlashWbCalibration& GetFlashCalibration() const override { return real->GetFlashCalibration(); }
  Status AwbAuxiliaryOperation(const std::map<ModuleSpec, std::vector<WhiteBalanceCalibration>>&) override {
    return OkStatus();
  }

  const std::shared_ptr<AutoWhiteBalanceController> real;
  ThreeADevice& device;
  const StatsWindowParams window;
};

}  // namespace

ThreeADevice::ThreeADevice(const Options& options) {
  kChipRevision = ChipRevision::kRuzProA0;
  const auto model = std::make_shared<OneCameraModel>();
  camera = model->camera;
  mode.active_array_size = mode.output.image.size = kImageSize;
  mode.readout_line_count = kImageSize.height;
  mode.analog_gain_range = {1, 16};
  sensor.settings_range = {.analog_gain = {1, 16}, .digital_gain = {1, 1}, .exposure_time_ns = {20'000, 1'000'000'000}};

  const auto parsers = std::make_shared<RuzProZ3aParserController>();
  std::shared_ptr<AutoExposureController> exposure = std::make_shared<SimpleAutoExposureController>();
  std::shared_ptr<AutoWhiteBalanceController> white_balance = std::make_shared<SimpleAutoWhiteBalanceController>();
  if (!options.simple_algorithms) {
    const auto library = z3a_coordinator::CreateExternal3aAlgorithms({}, {}).coordinator;
    exposure = std::make_shared<ExternalAutoExposureControllerProxy>(library, parsers, std::vector{kCameraId});
    white_balance = std::make_shared<ExternalAutoWhiteBalanceControllerProxy>(library, parsers, std::vector{kCameraId});
  }
  AddController<ModelSpecificDataController>(model);
  AddController<Z3aParserController>(parsers);
  AddController<AutoExposureController>(std::make_shared<ExposureWatcher>(exposure, *this, options.window));
  AddController<AutoWhiteBalanceController>(
      std::make_shared<WhiteBalanceWatcher>(white_balance, *this, options.window));
  AddController<ExposureDecisionController>(std::make_shared<GenericExposureDecisionController>());
  AddController<CalibrationDataController>(std::make_shared<SimulatedCalibrationDataController>());
  AddController<MotionSensorController>(std::make_shared<RestingPhone>(gyro_queries));
  AddController<EcoController>(std::make_shared<NoEncoder>());
  AddController<PowerThrottleController>(std::make_shared<ScriptedThrottle>(*this));
}

std::shared_ptr<CameraMetadata> MakeAutoSettings() {
  auto settings = std::make_shared<CameraMetadataImplementation>();
  UpdateMetadataOrDie(ANDROID_CONTROL_AE_MODE, uint8_t{ANDROID_CONTROL_AE_MODE_ON}, settings.get());
  UpdateMetadataOrDie(ANDROID_CONTROL_AWB_MODE, uint8_t{ANDROID_CONTROL_AWB_MODE_AUTO}, settings.get());
  UpdateMetadataOrDie(ANDROID_CONTROL_AE_TARGET_FPS_RANGE, std::array{30, 30}, settings.get());
  return settings;
}

RequestPayload MakeRequest(uint32_t id, std::shared_ptr<const CameraMetadata> settings,
                           absl::flat_hash_set<int32_t> streams) {
  return RequestPayload(std::make_shared<GraphRequestParam>(GraphRequestParam{
      .frame_number = id, .requested_output_streams = std::move(streams), .request_settings = std::move(settings)}));
}

std::shared_ptr<ShutterNotification> MakeShutter(int64_t start_of_frame_ns, Duration exposure) {
  auto shutter = std::make_shared<ShutterNotification>(0, std::nullopt, exposure, SensorFrameTiming(), -1, -1);
  shutter->SetTimestampsAndSignal(start_of_frame_ns, 0, /*vsync_valid=*/false, 0, 0);
  return shutter;
}

std::shared_ptr<SensorProperties> MakeSensorProperties(Duration exposure) {
  auto properties = std::make_shared<SensorProperties>();
  properties->exposure_time = exposure;
  return properties;
}

}  // namespace rezaz
