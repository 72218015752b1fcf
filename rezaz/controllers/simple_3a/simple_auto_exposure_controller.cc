#include "rezaz/controllers/simple_3a/simple_auto_exposure_controller.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "rezaz/api/algo/three_a/default_stats_configs.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/controllers/simple_3a/ae_stats_analyzers.h"

namespace rezaz {
namespace {

using rezaz_api::SensorPerFrameProperties;

constexpr Property<int32_t> kGridRegion{"vendor.camera.debug.simple_ae_awb_region", -1,
                                        "the cell of the grid that the simple exposure controller meters; -1: all"};
constexpr Property<bool> kUseGridStats{
    "vendor.camera.debug.simple_ae_awb_use_grid_stats", true,
    "false: the simple exposure controller meters by the histogram instead of the grid"};
constexpr Property<bool> kUsePreLscGridStats{
    "vendor.camera.debug.simple_ae_use_pre_lsc_grid_stats", false,
    "the simple exposure controller meters by the grid, whatever simple_ae_awb_use_grid_stats says"};
constexpr Property<bool> kSimpleAeLog{"vendor.camera.debug.enable_simple_ae_logs", false,
                                      "logs what the simple exposure controller meters and decides"};
constexpr Property<bool> kAeStatsLog{"vendor.camera.debug.enable_ae_stats_logs", false,
                                     "logs the histograms that the simple exposure controller meters"};

constexpr float kBaseIso = 80;
constexpr float kTotalGain = 8;
constexpr Duration kInitialExposureTime = Milliseconds(10);
constexpr Duration kMinExposureTime = Milliseconds(1);
constexpr Duration kMaxExposureTime = Milliseconds(30);
constexpr double kMaxStepStops = 0.25;
constexpr uint32_t kGridTargetMean = 4000;
constexpr float kMaxSaturatedFraction = 0.01F;
constexpr float kHistogramTargetFraction = 0.3F;
constexpr uint32_t kFlashFired = 1;

// Those of the frame that the statistics belong to; null when there is none.
const SensorPerFrameProperties* SensorPropertiesOf(const AeControllerInput& input) {
  if (input.synchronized_input.empty() || input.synchronized_input.front().input == nullptr) return nullptr;
  return input.synchronized_input.front().input->sensor_properties.get();
}

std::shared_ptr<ZovaAeOutput> SummarizeExposure(Duration exposure_time, double gain) {
  auto summary = std::make_shared<ZovaAeOutput>();
  summary->viewfinder_short_tet = static_cast<float>(ToDoubleMilliseconds(exposure_time) * gain);
  summary->viewfinder_long_tet = 2 * summary->viewfinder_short_tet;
  return summary;
}

std::optional<uint32_t> ReadGridRegion() {
  const int32_t region = kGridRegion.Get();
  return region >= 0 ? std::optional<uint32_t>(region) : std::nullopt;
}

class SimpleAutoExposureContext : public AutoExposureContext {
 public:
  explicit SimpleAutoExposureContext(const AeRequirements& config)
      : camera_id_(config.camera_id),
        skip_processing_when_strobe_off_(config.skip_processing_when_strobe_off),
        stats_config_(BuildDefaultAeStatsConfig(config.sensor_mode->output.image.size)) {
    LOG(INFO) << "SimpleAutoExposureContext: camera_id = " << camera_id_
              << "; Configuration: use_grid_stats_ = " << use_grid_stats_
              << ", use_pre_lsc_grid_stats_ = " << use_pre_lsc_grid_stats_
              << ", grid_region_ = " << (grid_region_ ? std::to_string(*grid_region_) : "empty")
              << "; skip_processing_when_strobe_off_ = " << skip_processing_when_strobe_off_;
  }

  StatusOr<std::vector<AeControllerResult>> Process(const AeControllerInput& input, ResultMetadata,
                                                    const NodePerformanceAnalyzer&) override {
    if (input.camera_id != camera_id_) {
      return InvalidArgumentError(
          "SimpleAutoExposureContext: Physical camera ID does not match processing context: Unable to complete "
          "Process");
    }
    return std::vector{skip_processing_when_strobe_off_ ? ProcessWithStrobe(input) : ComputeSimpleAeResult(input)};
  }

  StatusOr<std::vector<ZovaAeOutput>> ProcessMl(const AeMlInput&, const NodePerformanceAnalyzer&) override {
    return std::vector<ZovaAeOutput>();
  }

  Status Flush() override {
    const auto [process_calls, without_request] = std::exchange(input_statistics_, {});
    LOG(INFO) << std::string(52, '-') << "\nSimpleAutoExposureContext input nullptr statistics:\n"
              << process_calls << " Process calls\n"
              << "request_id: 0\nmode: 0\nstart_of_exposure_timestamp: 0\nlens_info: 0\nsensor_properties: 0\n"
              << "crop_roi: 0\nstats: 0\nrequest_metadata: " << without_request << "\n"
              << std::string(46, '-');
    return OkStatus();
  }

 private:
  struct SimpleAeInputStatistics {
    uint32_t process_calls = 0;
    uint32_t without_request_metadata = 0;
  };

  AeControllerResult MakeResult(Duration exposure_time) const {
    return {
        .led = std::make_shared<AeLedInfluence>(AeLedInfluence{.led_influence = 0}),
        .exposure_config = std::make_shared<ExposureConfig>(ExposureConfig{
            .exposure_time_ns = ToInt64Nanoseconds(exposure_time), .total_gain = kTotalGain, .frame_time_ns = 0}),
        .brightness = std::make_shared<AeBrightness>(),
        .algo_result = std::make_shared<AlgoResult>(),
        .tone_mapping = std::make_shared<AeToneMapping>(),
        .ltm_exposure = std::make_shared<AeLtmExposure>(),
        .stats_config = std::make_shared<AeStatsConfig>(stats_config_),
    };
  }

  // Before the first statistics. Tone mapping drops a picture that comes without a summary.
  AeControllerResult MakeInitialResult() const {
    AeControllerResult result = MakeResult(kInitialExposureTime);
    result.zova = SummarizeExposure(kInitialExposureTime, kTotalGain);
    return result;
  }

  // In stops; absent without statistics.
  std::optional<double> Meter(const AeControllerInput& input) const {
    const AeAlgoInput* parsed = input.parsed_ae.get();
    if (use_grid_stats_ || use_pre_lsc_grid_stats_) {
      if (parsed != nullptr && parsed->single != nullptr) {
        if (enable_logs_) DumpAeStats(*parsed->single);
        return AnalyzeAeGridStats(*parsed->single, kGridTargetMean, grid_region_, enable_logs_, kMaxSaturatedFraction,
                                  kMaxStepStops);
      }
      if (enable_logs_) {
        LOG(WARNING) << "No parsed grid stats for frame: " << input.frame_number;
      } else {
        LOG_EVERY_N_SEC(WARNING, 1) << "No parsed grid stats for frame: " << input.frame_number;
      }
    }
    if (parsed == nullptr || parsed->single_histogram == nullptr) {
      LOG_EVERY_N_SEC(WARNING, 1) << "No histograms for frame: " << input.frame_number;
      return std::nullopt;
    }
    if (enable_stats_logs_) DumpAeStats(*parsed->single_histogram);
    return SimpleHistogramExposureAnalyzer::AnalyzeHistogram(parsed->single_histogram->regions.front().luma,
                                                             kHistogramTargetFraction, kMaxStepStops, enable_logs_);
  }

  AeControllerResult ComputeSimpleAeResult(const AeControllerInput& input) {
    ++input_statistics_.process_calls;
    if (input.settings_view == nullptr) ++input_statistics_.without_request_metadata;

    const SensorPerFrameProperties* sensor = SensorPropertiesOf(input);
    if (sensor == nullptr) return MakeInitialResult();

    Duration exposure_time = sensor->exposure_time;
    if (const std::optional<double> delta = Meter(input)) {
      const float nanoseconds =
          std::exp2(static_cast<float>(*delta)) * static_cast<float>(ToInt64Nanoseconds(exposure_time));
      exposure_time = std::clamp(Nanoseconds(SaturatingCast<int64_t>(nanoseconds)), kMinExposureTime, kMaxExposureTime);
    }
    AeControllerResult result = MakeResult(exposure_time);
    result.zova =
        SummarizeExposure(sensor->exposure_time, sensor->analog_gain * sensor->digital_gain * sensor->isp_gain);
    return result;
  }

  // Fires the strobe on every other frame, and meters only the frames that it lit.
  AeControllerResult ProcessWithStrobe(const AeControllerInput& input) {
    const SensorPerFrameProperties* sensor = SensorPropertiesOf(input);
    const bool lit = sensor != nullptr && sensor->flash_status == kFlashFired;
    if (lit) {
      cached_output_ = ComputeSimpleAeResult(input);
    } else if (cached_output_) {
      cached_output_->reused = 1;
    } else {
      cached_output_ = MakeInitialResult();
    }

    // Earlier frames may still be on their way with their own setting of the strobe.
    AeControllerResult result = *cached_output_;
    result.exposure_config = std::make_shared<ExposureConfig>(*result.exposure_config);
    strobe_on_ = !strobe_on_;
    result.exposure_config->strobe_mode = strobe_on_ ? 1 : 0;

    if (enable_logs_) {
      const ExposureConfig& exposure = *result.exposure_config;
      LOG(INFO) << "SimpleAutoExposureContext: frame_number = " << input.frame_number
                << "; ExposureTime = " << exposure.exposure_time_ns << " ns.; TotalGain = " << exposure.total_gain
                << "; strobe_config = " << exposure.strobe_mode
                << fmt::format("; FrameTime: {} ns. ", *exposure.frame_time_ns);
      LOG(INFO) << "SimpleAutoExposureContext; frame_number = " << input.frame_number
                << ": flash_status = " << (lit ? "On" : "Off");
    }
    return result;
  }

  const uint32_t camera_id_;
  const bool skip_processing_when_strobe_off_;
  const AeStatsConfig stats_config_;
  const bool use_grid_stats_ = kUseGridStats.Get();
  const bool use_pre_lsc_grid_stats_ = kUsePreLscGridStats.Get();
  const bool enable_logs_ = kSimpleAeLog.Get();
  const bool enable_stats_logs_ = kAeStatsLog.Get();
  const std::optional<uint32_t> grid_region_ = ReadGridRegion();

  SimpleAeInputStatistics input_statistics_;
  std::optional<AeControllerResult> cached_output_;
  bool strobe_on_ = false;
};

}  // namespace

AeCharacteristics SimpleAutoExposureController::GetDefaultStatsConfig(const ModuleSpec&) {
  return {.physical_camera = AeCharacteristics::PhysicalCamera{.base_iso = kBaseIso}};
}

StatusOr<std::unique_ptr<AutoExposureContext>> SimpleAutoExposureController::ConfigureForSession(
    const ControllerRequirements&, const AeRequirements& config) {
  if (config.sensor_mode == nullptr) return InvalidArgumentError("Sensor mode data is missing!");
  return std::make_unique<SimpleAutoExposureContext>(config);
}

}  // namespace rezaz
