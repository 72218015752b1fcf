#include "rezaz/drivers/sensors/common/active_sensor_mode.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/drivers/sensors/common/sensor_limits.h"
#include "rezaz/drivers/sensors/common/sensor_mode_choice.h"

namespace rezaz {
namespace {

using rezaz_api::SensorMode;
using rezaz_api::SensorModeInfo;

constexpr Property<bool> kXtc{"vendor.camera.debug.enable_xtc_setting", true, "sensors that can correct crosstalk"};

constexpr double kCphySymbolsPerBit = 0.4375;
constexpr double kRateTolerance = 0.003;
constexpr int32_t kMinVerticalBlanking = 16;
constexpr int32_t kMinHorizontalBlanking = 180;
constexpr Size k8kVideoSize = {7680, 4320};

double LinkRate(const SensorModuleInfo& module, const SensorMode& mode, int64_t pixel_rate) {
  const double bits = CsiDataTypeToBitDepth(mode.output.image.data_type) * static_cast<double>(pixel_rate);
  return bits / module.csi_lane_count * (module.use_cphy ? kCphySymbolsPerBit : 1);
}

std::optional<uint32_t> FindRateNear(double rate, const std::vector<uint32_t>& requested) {
  const auto found = std::ranges::find_if(requested, [&](double r) { return std::abs(r - rate) < kRateTolerance * r; });
  return found == requested.end() ? std::nullopt : std::optional(*found);
}

bool WantsAlternativeMipiRate(const SensorSetup& setup, const SensorMode& mode, const std::vector<uint32_t>& rates) {
  if (!mode.alternative_mipi) return false;
  const double alternative = LinkRate(setup.module, mode, mode.alternative_mipi->pixel_rate_output);
  const std::optional<uint32_t> match = FindRateNear(alternative / 1e3, rates);
  if (setup.debug.verbose_settings_log) {
    const std::string_view unit = LinkRateUnit(setup.module);
    for (const uint32_t rate : rates) {
      LOG(INFO) << setup.name << " requested MIPI rate " << rate << (setup.module.use_cphy ? " Ksps." : " Kbps.");
    }
    if (match) {
      LOG(INFO) << setup.name << " requested MIPI rate " << *match / 1e3 << unit << ". Current sensor mode supports "
                << LinkRate(setup.module, mode, mode.pixel_rate_output) / 1e6 << " and " << alternative / 1e6 << unit
                << ".";
    }
  }
  return match || setup.debug.force_alternative_mipi_rate;
}

bool WantsAlternativeDbrRate(const SensorSetup& setup, const SensorMode& mode, const std::vector<uint32_t>& rates) {
  if (!mode.alternative_dbr) return false;
  const std::optional<uint32_t> match = FindRateNear(mode.alternative_dbr->rate_mhz * 1e3, rates);
  if (setup.debug.verbose_settings_log) {
    for (const uint32_t rate : rates) LOG(INFO) << setup.name << " requested DBR rate " << rate << " KHz";
    if (match) {
      LOG(INFO) << setup.name << " requested DBR rate " << *match / 1e3 << " MHz. Alternative dbr rate "
                << mode.alternative_dbr->rate_mhz << " MHz";
    }
  }
  return match || setup.debug.force_alternative_dbr_rate;
}

void TakeAlternativeMipiTiming(SensorMode& mode) {
  const auto take = [](auto& value, auto alternative) { value = alternative != 0 ? alternative : value; };
  const rezaz_api::SensorAlternativeMipiRate& alternative = *mode.alternative_mipi;
  take(mode.horizontal_blanking, alternative.horizontal_blanking);
  take(mode.vertical_blanking, alternative.vertical_blanking);
  take(mode.frame_length_lines, alternative.frame_length_lines);
  take(mode.max_integration_time_margin, alternative.max_integration_time_margin);
  take(mode.pixel_rate_vt, alternative.pixel_rate_vt);
  take(mode.pixel_rate_output, alternative.pixel_rate_output);
}

Duration RollingShutterSkew(const rezaz_api::SensorStaticProperties& properties, const SensorMode& mode) {
  if (mode.readout_line_count >= 1) return GetLineTime(mode) * mode.readout_line_count;
  Size array = properties.pixel_array_size;
  if (IsLargerInBothDimensions(mode.output.image.size, array)) {
    array = properties.max_resolution_pixel_array_size.value_or(array);
  }
  return GetLineTime(mode) * array.height / std::max(mode.binning_factor.y, 1);
}

rezaz_api::Range<double> AnalogGainRange(const SensorSetup& setup, const SensorMode& mode) {
  const rezaz_api::SensorSettingsRange& limits = setup.properties.settings_range;
  const rezaz_api::Range<double> range =
      setup.debug.ignore_mode_gain_range ? limits.analog_gain : mode.analog_gain_range.value_or(limits.analog_gain);
  if (limits.vendor_tag_max_analog_gain > range.max) {
    LOG(WARNING) << setup.name << " vendor tag max analog gain " << *limits.vendor_tag_max_analog_gain
                 << " will be capped to per mode analog gain range " << range;
  }
  return range;
}

// A readout with a negative step comes from `readout_start` towards the array's first pixel.
Point GetCropOffset(const SensorMode& mode) {
  const Size image = mode.output.image.size;
  return {mode.readout_start.x + std::min(mode.readout_step.x * mode.binning_factor.x * image.width, 0),
          mode.readout_start.y + std::min(mode.readout_step.y * mode.binning_factor.y * image.height, 0)};
}

SensorModeInfo DescribeMode(const SensorSetup& setup, const SensorMode& mode,
                            const SensorModeRequirement& requirement) {
  const rezaz_api::SensorStaticProperties& properties = setup.properties;
  const Size active_array_size = properties.max_resolution_pixel_array_size.value_or(properties.pixel_array_size);
  CHECK(mode.output.image.size.width <= active_array_size.width)
      << "mode output width is greater than active array width";
  CHECK(mode.output.image.size.height <= active_array_size.height)
      << "mode output height is greater than active array height";
  const int32_t horizontal_blanking =
      mode.horizontal_blanking != 0 ? mode.horizontal_blanking : setup.product->ComputeHorizontalBlanking(mode);
  return {
      .name = setup.name,
      .active_array_size = requirement.size == k8kVideoSize ? active_array_size : properties.pixel_array_size,
      .max_resolution_active_array_size = properties.max_resolution_pixel_array_size,
      .output = mode.output,
      .bits_per_pixel = CsiDataTypeToBitDepth(mode.output.image.data_type),
      .crop_offset = GetCropOffset(mode),
      .readout_step = mode.readout_step,
      .region_size = mode.output.image.size,
      .binning_factor = mode.binning_factor,
      .exposure_count = mode.exposure_count,
      .post_process = mode.post_process,
      .frame_timing = mode.frame_timing,
      .transition_kind = mode.transition_kind,
      .transit_during_streaming = mode.transit_during_streaming,
      .is_raw_stream = requirement.raw_stream_usecase == static_cast<int32_t>(rezaz_api::StreamUseCase::kCroppedRaw),
      .uses_pdaf_calibration_type_3 = mode.uses_pdaf_calibration_type_3,
      .pipeline_delay = mode.pipeline_delay,
      .line_time = GetLineTime(mode),
      .rolling_shutter_skew = RollingShutterSkew(properties, mode),
      .readout_line_count = mode.readout_line_count >= 1 ? mode.readout_line_count : mode.output.image.size.height,
      .horizontal_blanking = std::max(horizontal_blanking, kMinHorizontalBlanking),
      .frame_length_lines = mode.frame_length_lines,
      .max_integration_time_margin = mode.max_integration_time_margin,
      .line_length_pixels = mode.line_length_pixels,
      .frame_rate_range = mode.frame_rate_range,
      .mipi_rate = LinkRate(setup.module, mode, mode.pixel_rate_output),
      .analog_gain_range = AnalogGainRange(setup, mode),
      .digital_gain_range = properties.settings_range.digital_gain,
      .low_high_gain_ratio = mode.low_high_gain_ratio,
  };
}

void ListTransitionOutputs(const SensorSetup& setup, ActiveSensorMode& active) {
  std::vector<rezaz_api::SensorOutput>& outputs = active.info.alternative_outputs;
  for (const rezaz_api::SensorTransition& transition : active.mode.transition_info) {
    outputs.push_back(GetTransitionSourceOutput(setup.modes, transition));
    if (outputs.back() == active.mode.output) active.transition_index = outputs.size() - 1;
  }
  if (!outputs.empty() && !setup.IsVirtualCamera()) {
    CHECK(active.transition_index.has_value()) << setup.name << " missing transition output in the driver.";
  }
  if (outputs.empty() && active.mode.alternative_output) outputs.push_back(*active.mode.alternative_output);
}

void HidePdOutputs(rezaz_api::SensorOutput& output) {
  output.pd = output.vertical_pd = output.sparse_pd = std::nullopt;
}

void LogMode(const SensorSetup& setup, const SensorMode& mode, const SensorModeInfo& info) {
  const auto size_of = [](const std::optional<rezaz_api::SensorImage>& image) { return image ? image->size : Size(); };
  const Size size = info.output.image.size;
  LOG(INFO) << setup.name << " Mode size " << size << " FPS " << info.frame_rate_range << " requested FPS "
            << info.requested_fps_range << " MIPI rate " << info.mipi_rate / 1e6 << LinkRateUnit(setup.module)
            << " rss " << info.rolling_shutter_skew;
  LOG(INFO) << "dpm: camera " << setup.name << ", line time: " << info.line_time
            << ", pixel_rate_vt: " << mode.pixel_rate_vt << ", width: " << size.width << ", height: " << size.height
            << ", dual pd size: " << size_of(info.output.pd) << ", sparse pd size: " << size_of(info.output.sparse_pd)
            << ", emb height: " << GetEmbeddedDataLines(info.output) << ", hblanking: " << info.horizontal_blanking
            << ", mode.hblanking: " << mode.horizontal_blanking << ", vblanking: " << info.vertical_blanking << "("
            << info.line_time * info.vertical_blanking << "), mode.vblanking: " << mode.vertical_blanking << "("
            << info.line_time * mode.vertical_blanking << "), frame lines: " << info.frame_length_lines
            << ", frame lines for required fps: " << info.frame_lines_for_required_fps
            << ", integration time margin: " << info.max_integration_time_margin
            << ", line pixels: " << info.line_length_pixels << ", FPS: " << info.frame_rate_range.max
            << ", requested FPS: " << info.requested_fps_range.max << ", binning factor: " << info.binning_factor
            << ", analog_gain_range: " << info.analog_gain_range
            << ", low_high_gain_ratio: " << info.low_high_gain_ratio.value_or(0)
            << ", digital_gain_range: " << info.digital_gain_range << ", mode index = " << info.mode_index
            << ", size = " << size << ", pd = " << info.output.HasPd()
            << ", frame rate range = " << info.frame_rate_range;
}

}  // namespace

ActiveSensorMode::ActiveSensorMode(const SensorSetup& setup, size_t index, const SensorModeRequirement& requirement,
                                   const SensorLinkRates& requested_link_rates)
    : mode(setup.modes[index]),
      uses_alternative_mipi_rate(WantsAlternativeMipiRate(setup, mode, requested_link_rates.mipi_rates)),
      uses_alternative_dbr_rate(WantsAlternativeDbrRate(setup, mode, requested_link_rates.dbr_rates)),
      xtc_enabled(setup.registers.xtc && setup.module.supports_xtc && kXtc.Get()) {
  if (uses_alternative_mipi_rate) TakeAlternativeMipiTiming(mode);
  info = DescribeMode(setup, mode, requirement);
  info.mode_index = index;
  if (uses_alternative_mipi_rate) info.alternative_mipi_settings = mode.alternative_mipi->settings;
  if (mode.alternative_dbr) {
    info.dbr_rate_mhz = uses_alternative_dbr_rate ? mode.alternative_dbr->rate_mhz : mode.dbr_rate_mhz;
  }

  UpdateFrameLinesForRequiredFps(requirement.frame_rate_range);
  const bool as_listed = info.requested_fps_range.max == mode.frame_rate_range.max && mode.vertical_blanking != 0;
  info.vertical_blanking =
      std::max(as_listed ? mode.vertical_blanking
                         : setup.product->ComputeVerticalBlanking(mode, info.frame_lines_for_required_fps),
               kMinVerticalBlanking);

  const rezaz_api::Range<int32_t> lines = setup.properties.settings_range.exposure_linecount;
  min_exposure_lines = mode.min_exposure_linecount.value_or(lines.min);
  exposure_time_range = {info.line_time * min_exposure_lines, info.line_time * lines.max};

  ListTransitionOutputs(setup, *this);
  if (!setup.debug.pd_output_enabled) {
    LOG(WARNING) << setup.name << " PD output disabled for debug.";
    HidePdOutputs(info.output);
    std::ranges::for_each(info.alternative_outputs, HidePdOutputs);
  }
  LogMode(setup, mode, info);
}

void ActiveSensorMode::UpdateFrameLinesForRequiredFps(rezaz_api::Range<float> range) {
  const float fps = range.max * (IsMultiframeHdr() ? 2 : 1);
  const bool slower = fps > 0 && mode.frame_rate_range.max >= fps;
  info.requested_fps_range = range;
  info.frame_lines_for_required_fps =
      slower ? SaturatingCast<int32_t>(std::ceil(mode.frame_rate_range.max / fps * mode.frame_length_lines))
             : mode.frame_length_lines;
}

std::string_view LinkRateUnit(const SensorModuleInfo& module) { return module.use_cphy ? " Msps" : " Mbps"; }

}  // namespace rezaz
