#include "rezaz/drivers/sensors/gorlan/gorlan_tables.h"

#include <algorithm>
#include <limits>

#include "rezaz/drivers/sensors/common/sensor_limits.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_sensor_driver.h"

namespace rezaz {
namespace {

using rezaz_api::SensorMode;
using ModeRow = GorlanVariant::Mode;
using Timing = GorlanVariant::Timing;

constexpr Size kPixelArray = {3280, 2464};
constexpr Size kWide = {3280, 1848};
constexpr Size kBinned = {1640, 1232};
constexpr Size kBinnedWide = {1640, 924};
constexpr double kPixelPitchUm = 1.12;
constexpr float kMinFps = 7.5;
constexpr int32_t kUnbinnedLineLength = 3672;
constexpr int32_t kIntegrationMargin = 10;
constexpr int32_t kMaxRegisterLines = 0xFFFF;
constexpr int32_t kMaxExposureLines = 151260;
constexpr int32_t kSettingsDelay = 2;
constexpr rezaz_api::Range<double> kAnalogGain = {1, 16};
constexpr rezaz_api::Range<double> kDigitalGain = {1, 8};

// pixel rate = external clock * multiplier / the three dividers * pixels for each clock
constexpr int64_t kExternalClockHz = 24'576'000;
constexpr uint64_t kPreDivider = 2;
constexpr uint64_t kSystemClockDivider = 1;
constexpr uint64_t kPixelClockDivider = 10;
constexpr int64_t kPixelsPerClock = 2;

namespace reg {
constexpr uint64_t kFrameCount = 0x0005;
constexpr uint64_t kSensorId = 0x0016;
constexpr uint64_t kModeSelect = 0x0100;
constexpr uint64_t kGroupHold = 0x0104;
constexpr uint64_t kCsiDataFormat = 0x0112;
constexpr uint64_t kCsiLaneMode = 0x0114;
constexpr uint64_t kTemperatureControl = 0x0138;
constexpr uint64_t kTemperature = 0x013A;
constexpr uint64_t kCoarseIntegration = 0x0202;
constexpr uint64_t kAnalogGain = 0x0204;
constexpr uint64_t kDigitalGain = 0x020E;
constexpr uint64_t kPixelClockDivider = 0x0301;
constexpr uint64_t kSystemClockDivider = 0x0303;
constexpr uint64_t kPreDivider = 0x0305;
constexpr uint64_t kMultiplier = 0x0306;
constexpr uint64_t kFrameLength = 0x0340;
constexpr uint64_t kLineLength = 0x0342;
constexpr uint64_t kFirstColumn = 0x0344;
constexpr uint64_t kFirstRow = 0x0346;
constexpr uint64_t kLastColumn = 0x0348;
constexpr uint64_t kLastRow = 0x034A;
constexpr uint64_t kOutputWidth = 0x034C;
constexpr uint64_t kOutputHeight = 0x034E;
constexpr uint64_t kTestPattern = 0x0601;
constexpr std::array<uint64_t, 4> kTestPatternData = {0x0602, 0x0604, 0x0608, 0x0606};
constexpr uint64_t kBinningMode = 0x0900;
constexpr uint64_t kBinningType = 0x0901;
constexpr uint64_t kLongExposureShift = 0x3100;  // of exposure and frame length alike
}  // namespace reg

constexpr ModeRow kFirstVariantModes[] = {
    {kPixelArray, 1, 30, {115, 2564}, {113, 2520}},
    {kWide, 1, 30, {113, 2520}, {115, 2564}},
    {kBinned, 2, 30.01f, {113, 5040}},
    {kBinnedWide, 2, 30, {113, 5040}},
};
constexpr ModeRow kSecondVariantModes[] = {
    {kPixelArray, 1, 30, {115, 2564}, {113, 2520}},
    {kWide, 1, 30, {117, 2608}, {115, 2564}},
    {kBinnedWide, 2, 30, {117, 5220}},
    {kBinned, 2, 30, {117, 5220}},
};
constexpr ModeRow kDefaultModes[] = {
    {kPixelArray, 1, 30, {115, 2564}, {113, 2520}},
    {kWide, 1, 30, {113, 2520}, {115, 2564}},
    {kBinnedWide, 2, 30, {113, 5040}},
};

constexpr SensorRegisterSetting kInitSettings[] = {
    {0x0136, 0x18}, {0x0137, 0x93},  // the external clock in MHz, with eight fraction bits
    {0x4348, 0x16}, {0x4350, 0x19}, {0x3045, 0x01}, {0x3058, 0x00}, {0x3044, 0x00},
};

int64_t PixelRate(const Timing& timing) {
  return kExternalClockHz * timing.multiplier * kPixelsPerClock /
         (kPreDivider * kSystemClockDivider * kPixelClockDivider);
}

void AppendWide(uint64_t address, uint64_t value, SensorRegisterSettings& settings) {
  settings.insert(settings.end(), {{address, value >> 8}, {address + 1, value & 0xFF}});
}

SensorRegisterSettings TimingSettings(const Timing& timing) {
  SensorRegisterSettings settings = {{reg::kPixelClockDivider, kPixelClockDivider},
                                     {reg::kSystemClockDivider, kSystemClockDivider},
                                     {reg::kPreDivider, kPreDivider}};
  AppendWide(reg::kMultiplier, timing.multiplier, settings);
  AppendWide(reg::kFrameLength, timing.frame_length, settings);
  return settings;
}

SensorRegisterSettings ModeSettings(const SensorMode& mode, const ModeRow& row, int32_t lane_count) {
  constexpr uint64_t kRaw10 = 0x0A0A;
  constexpr uint64_t kDigitalGainOne = 256;
  constexpr Duration kFirstExposure = Milliseconds(10);  // for a stream that starts without settings
  const Point start = mode.readout_start;
  SensorRegisterSettings settings;
  for (const auto& [address, value] : std::initializer_list<std::pair<uint64_t, int64_t>>{
           {reg::kCsiDataFormat, kRaw10},
           {reg::kLineLength, mode.line_length_pixels},
           {reg::kFirstColumn, start.x},
           {reg::kFirstRow, start.y},
           {reg::kLastColumn, start.x + row.size.width * row.binning - 1},
           {reg::kLastRow, start.y + row.size.height * row.binning - 1},
           {reg::kOutputWidth, row.size.width},
           {reg::kOutputHeight, row.size.height},
           {reg::kCoarseIntegration, kFirstExposure / GetLineTime(mode)},
           {reg::kAnalogGain, 0},
           {reg::kDigitalGain, kDigitalGainOne},
       }) {
    AppendWide(address, value, settings);
  }
  const uint64_t binning = row.binning;
  settings.insert(settings.end(), {{reg::kCsiLaneMode, static_cast<uint64_t>(lane_count - 1)},
                                   {reg::kBinningMode, binning > 1},
                                   {reg::kBinningType, binning << 4 | binning},
                                   {reg::kLongExposureShift, 0}});
  std::ranges::copy(TimingSettings(row.timing), std::back_inserter(settings));
  return settings;
}

SensorMode MakeMode(const GorlanVariant& variant, const ModeRow& row, int32_t lane_count) {
  const int32_t line_length = variant.unbinned_line_length / row.binning;
  const auto vertical_blanking = [&](const Timing& timing) { return timing.frame_length - row.size.height - 1; };
  SensorMode mode = {
      .output = {.image = {row.size, rezaz_api::CsiDataType::kRaw10}},
      .frame_rate_range = {kMinFps, row.max_fps},
      .binning_factor = {row.binning, row.binning},
      .readout_start = {(variant.pixel_array.width - row.size.width * row.binning) / 2,
                        (variant.pixel_array.height - row.size.height * row.binning) / 2},
      .horizontal_blanking = line_length - row.size.width,
      .vertical_blanking = vertical_blanking(row.timing),
      .frame_length_lines = row.timing.frame_length,
      .line_length_pixels = line_length,
      .pixel_rate_vt = PixelRate(row.timing),
      .pixel_rate_output = PixelRate(row.timing),
      .readout_line_count = row.size.height,
      .max_integration_time_margin = kIntegrationMargin,
      .pipeline_delay = kSettingsDelay,
  };
  mode.settings = ModeSettings(mode, row, lane_count);
  if (row.alternative.multiplier != 0) {
    mode.alternative_mipi = {.settings = TimingSettings(row.alternative),
                             .pixel_rate_vt = PixelRate(row.alternative),
                             .pixel_rate_output = PixelRate(row.alternative),
                             .vertical_blanking = vertical_blanking(row.alternative),
                             .frame_length_lines = row.alternative.frame_length};
  }
  return mode;
}

SensorControlRegisters MakeControlRegisters() {
  return {
      .sensor_id = WideRegisterAt(reg::kSensorId),
      .start_settings = {{reg::kTemperatureControl, 1}},
      .stop_settings = {{reg::kTemperatureControl, 0}},
      .stream_on = {reg::kModeSelect, 1},
      .frame_count = reg::kFrameCount,
      .temperature = reg::kTemperature,
      .group_hold_start = {{reg::kGroupHold, 1}},
      .group_hold_end = {{reg::kGroupHold, 0}},
      .exposure = {.analog_gain = WideRegisterAt(reg::kAnalogGain),
                   .digital_gain = WideRegisterAt(reg::kDigitalGain),
                   .coarse_integration = WideRegisterAt(reg::kCoarseIntegration),
                   .frame_length = WideRegisterAt(reg::kFrameLength)},
      .coarse_integration_lshift = reg::kLongExposureShift,
      .test_pattern = {.mode = reg::kTestPattern, .data = reg::kTestPatternData},
  };
}

}  // namespace

SensorTables MakeGorlanTables(const GorlanVariant& variant, const SensorModuleInfo& module) {
  SensorTables tables = {
      .properties = {.pixel_array_size = variant.pixel_array,
                     .active_array_size = variant.pixel_array,
                     .wide_size = variant.wide_size,
                     .binned_wide_size = {variant.wide_size.width / 2, variant.wide_size.height / 2},
                     .frame_delay = kSettingsDelay,
                     .physical_size_mm = PixelArrayToPhysicalSize(variant.pixel_array, variant.pixel_pitch_um),
                     .white_level = 1023,
                     .black_levels = {64, 64, 64, 64},
                     .bits_per_pixel = 10,
                     .name = std::string(variant.name)},
      .init_settings = {std::begin(kInitSettings), std::end(kInitSettings)},
      .sensor_id = 0x355,
      .registers = MakeControlRegisters(),
      .analog_gain_constants = {.m1 = -1, .c0 = 1024, .c1 = 1024},
      .digital_gain_constants = {.m0 = 1, .c1 = 256},
  };
  for (const ModeRow& row : variant.modes) tables.modes.push_back(MakeMode(variant, row, module.csi_lane_count));
  tables.properties.settings_range =
      ComputeSensorSettingsRange(tables.properties.name, module.module_spec.position, tables.modes,
                                 {kAnalogGain, kDigitalGain, kMaxRegisterLines, /*minimum_exposure_linecount=*/1});
  return tables;
}

SensorTables MakeGorlanTables(const SensorModuleInfo& module) {
  const bool is_first_variant = module.variant_name == kGorlanFirstVariant;
  std::span<const ModeRow> rows = kDefaultModes;
  if (std::ranges::count(kGorlanSecondVariants, module.variant_name) > 0) rows = kSecondVariantModes;
  if (is_first_variant) rows = kFirstVariantModes;

  SensorTables tables =
      MakeGorlanTables({"GORLAN", kPixelArray, kPixelPitchUm, kWide, kUnbinnedLineLength, rows}, module);
  if (is_first_variant) {
    tables.readout_factor = 5;
  } else {
    tables.properties.settings_range = {.analog_gain = kAnalogGain,
                                        .digital_gain = kDigitalGain,
                                        .exposure_linecount = {1, kMaxExposureLines},
                                        .exposure_time_ns = GetExposureTimeRange(tables.modes, 1, kMaxExposureLines),
                                        .max_frame_length_lines = kMaxExposureLines + kIntegrationMargin,
                                        .max_linecount_normal = kMaxRegisterLines};
  }
  return tables;
}

// All four channels alike. A signal of s in 959 codes varies by 0.05 s g + 0.1 g² + d²: g is both gains, ISO 100 g, and
// d the digital one.
NoiseProfile GorlanNoiseProfile() {
  constexpr double kCodes = 959;
  constexpr double kCodesAtUnitIso = 100 * kCodes;
  constexpr double kChannel[] = {0.05 / kCodesAtUnitIso, 0, 0.1 / (kCodesAtUnitIso * kCodesAtUnitIso),
                                 1 / (kCodes * kCodes)};
  NoiseProfile profile{.iso_max = std::numeric_limits<int32_t>::max()};
  for (size_t i = 0; i < profile.coefficients.size(); ++i) profile.coefficients[i] = kChannel[i % std::size(kChannel)];
  return profile;
}

}  // namespace rezaz
