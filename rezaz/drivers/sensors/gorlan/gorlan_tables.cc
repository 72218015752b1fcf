#include "rezaz/drivers/sensors/gorlan/gorlan_tables.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/drivers/sensors/common/sensor_limits.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_sensor_driver.h"

namespace rezaz {
namespace {

using rezaz_api::SensorMode;
using ModeRow = GorlanVariant::Mode;
using Timing = GorlanVariant::Timing;
using imaging_driver::SensorRegisters;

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

// A sensor without one of these registers does not divide its clock there.
constexpr std::pair<uint32_t SensorRegisters::*, int64_t> kDividers[] = {{&SensorRegisters::pixel_clock_divider, 10},
                                                                         {&SensorRegisters::system_clock_divider, 1},
                                                                         {&SensorRegisters::pre_divider, 2}};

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

uint64_t AddressOf(uint32_t offset) { return offset == imaging_driver::kNoRegister ? kNoRegister : offset; }

WideRegister WideAt(uint32_t offset) {
  return offset == imaging_driver::kNoRegister ? WideRegister() : WideRegisterAt(offset);
}

GainModelConstants ModelOf(const imaging_driver::GainRule& rule) {
  return {.m0 = rule.m0, .m1 = rule.m1, .c0 = rule.c0, .c1 = rule.c1};
}

int64_t PixelRate(const SensorRegisters& at, const Timing& timing) {
  int64_t divisor = 1;
  for (const auto& [address, divider] : kDividers) {
    if (at.*address != imaging_driver::kNoRegister) divisor *= divider;
  }
  return static_cast<int64_t>(at.external_clock_hz) * timing.multiplier * at.pixels_per_clock / divisor;
}

void Append(uint32_t address, uint64_t value, SensorRegisterSettings& settings) {
  if (address != imaging_driver::kNoRegister) settings.push_back({address, value});
}

void AppendWide(uint32_t address, uint64_t value, SensorRegisterSettings& settings) {
  if (address == imaging_driver::kNoRegister) return;
  settings.insert(settings.end(), {{address, value >> 8}, {address + 1, value & 0xFF}});
}

SensorRegisterSettings TimingSettings(const SensorRegisters& at, const Timing& timing) {
  SensorRegisterSettings settings;
  for (const auto& [address, divider] : kDividers) Append(at.*address, divider, settings);
  AppendWide(at.multiplier, timing.multiplier, settings);
  AppendWide(at.frame_length, timing.frame_length, settings);
  return settings;
}

SensorRegisterSettings ModeSettings(const SensorRegisters& at, const SensorMode& mode, const ModeRow& row,
                                    int32_t lane_count) {
  constexpr uint64_t kRaw10 = 0x0A0A;
  const auto code_of_one = [](const imaging_driver::GainRule& rule) -> int64_t {
    return GainToRegister(ModelOf(rule), 1).value_or(0);
  };
  constexpr Duration kFirstExposure = Milliseconds(10);  // for a stream that starts without settings
  const Point start = mode.readout_start;
  SensorRegisterSettings settings;
  for (const auto& [address, value] : std::initializer_list<std::pair<uint32_t, int64_t>>{
           {at.data_format, kRaw10},
           {at.line_length, mode.line_length_pixels},
           {at.first_column, start.x},
           {at.first_row, start.y},
           {at.last_column, start.x + row.size.width * row.binning - 1},
           {at.last_row, start.y + row.size.height * row.binning - 1},
           {at.output_width, row.size.width},
           {at.output_height, row.size.height},
           {at.coarse_integration, kFirstExposure / GetLineTime(mode)},
           {at.analog_gain, code_of_one(at.analog)},
           {at.digital_gain, code_of_one(at.digital)},
       }) {
    AppendWide(address, value, settings);
  }
  const uint64_t binning = row.binning;
  Append(at.lane_mode, lane_count - 1, settings);
  Append(at.binning, binning > 1, settings);
  Append(at.binning_type, binning << 4 | binning, settings);
  Append(at.long_exposure_shift, 0, settings);
  std::ranges::copy(TimingSettings(at, row.timing), std::back_inserter(settings));
  return settings;
}

SensorMode MakeMode(const GorlanVariant& variant, const ModeRow& row, int32_t lane_count) {
  const SensorRegisters& at = variant.registers;
  const int32_t line_length = variant.unbinned_line_length / row.binning;
  const Size read = {row.size.width * row.binning, row.size.height * row.binning};
  CHECK(read.width <= variant.pixel_array.width && read.height <= variant.pixel_array.height)
      << variant.name << " has a mode of " << row.size << " that reads " << read << ", more than its array of "
      << variant.pixel_array;
  const auto vertical_blanking = [&](const Timing& timing) {
    CHECK_GT(timing.frame_length, row.size.height)
        << variant.name << " has a mode whose frames have fewer lines than their pictures of " << row.size;
    const double fps = static_cast<double>(PixelRate(at, timing)) / line_length / timing.frame_length;
    CHECK_LT(std::abs(fps / row.max_fps - 1), 0.01)
        << variant.name << " has a mode of " << row.size << " whose timing gives " << fps << " frames a second, not "
        << row.max_fps;
    return timing.frame_length - row.size.height - 1;
  };
  SensorMode mode = {
      .output = {.image = {row.size, rezaz_api::CsiDataType::kRaw10}},
      .frame_rate_range = {kMinFps, row.max_fps},
      .binning_factor = {row.binning, row.binning},
      .readout_start = {(variant.pixel_array.width - read.width) / 2, (variant.pixel_array.height - read.height) / 2},
      .horizontal_blanking = line_length - row.size.width,
      .vertical_blanking = vertical_blanking(row.timing),
      .frame_length_lines = row.timing.frame_length,
      .line_length_pixels = line_length,
      .pixel_rate_vt = PixelRate(at, row.timing),
      .pixel_rate_output = PixelRate(at, row.timing),
      .readout_line_count = row.size.height,
      .max_integration_time_margin = kIntegrationMargin,
      .pipeline_delay = kSettingsDelay,
  };
  mode.settings = ModeSettings(at, mode, row, lane_count);
  if (variant.is_mirrored) {
    Append(at.orientation, 1, mode.settings);
    mode.readout_start.x += read.width;
    mode.readout_step.x = -1;
  }
  if (row.alternative.multiplier != 0) {
    mode.alternative_mipi = {.settings = TimingSettings(at, row.alternative),
                             .pixel_rate_vt = PixelRate(at, row.alternative),
                             .pixel_rate_output = PixelRate(at, row.alternative),
                             .vertical_blanking = vertical_blanking(row.alternative),
                             .frame_length_lines = row.alternative.frame_length};
  }
  return mode;
}

SensorControlRegisters MakeControlRegisters(const SensorRegisters& at) {
  SensorControlRegisters registers = {
      .sensor_id = WideAt(at.sensor_id),
      .stream_on = {at.mode_select, 1},
      .frame_count = at.frame_count,
      .exposure = {.analog_gain = WideAt(at.analog_gain),
                   .digital_gain = WideAt(at.digital_gain),
                   .coarse_integration = WideAt(at.coarse_integration),
                   .frame_length = WideAt(at.frame_length)},
      .coarse_integration_lshift = AddressOf(at.long_exposure_shift),
  };
  Append(at.group_hold, 1, registers.group_hold_start);
  Append(at.group_hold, 0, registers.group_hold_end);
  Append(at.temperature_control, 1, registers.start_settings);
  Append(at.temperature_control, 0, registers.stop_settings);
  if (at.temperature != imaging_driver::kNoRegister) registers.temperature = at.temperature;
  if (at.test_pattern != imaging_driver::kNoRegister) {
    const auto& [blue, green_of_blue_rows, green_of_red_rows, red] = at.solid_color;
    registers.test_pattern = {.mode = at.test_pattern, .data = {{red, green_of_red_rows, green_of_blue_rows, blue}}};
  }
  return registers;
}

}  // namespace

SensorTables MakeGorlanTables(const GorlanVariant& variant, const SensorModuleInfo& module) {
  SensorTables tables = {
      .properties = {.pixel_array_size = variant.pixel_array,
                     .active_array_size = variant.pixel_array,
                     .wide_size = variant.wide_size,
                     .frame_delay = kSettingsDelay,
                     .physical_size_mm = PixelArrayToPhysicalSize(variant.pixel_array, variant.pixel_pitch_um),
                     .white_level = 1023,
                     .black_levels = {64, 64, 64, 64},
                     .bits_per_pixel = 10,
                     .name = std::string(variant.name)},
      .init_settings = {variant.init_settings.begin(), variant.init_settings.end()},
      .sensor_id = variant.registers.id,
      .registers = MakeControlRegisters(variant.registers),
      .analog_gain_constants = ModelOf(variant.registers.analog),
      .digital_gain_constants = ModelOf(variant.registers.digital),
  };
  for (const ModeRow& row : variant.modes) tables.modes.push_back(MakeMode(variant, row, module.csi_lane_count));
  tables.properties.settings_range = ComputeSensorSettingsRange(
      tables.properties.name, module.module_spec.position, tables.modes,
      {variant.analog_gain, variant.digital_gain, kMaxRegisterLines, /*minimum_exposure_linecount=*/1});
  return tables;
}

SensorTables MakeGorlanTables(const SensorModuleInfo& module) {
  const bool is_first_variant = module.variant_name == kGorlanFirstVariant;
  std::span<const ModeRow> rows = kDefaultModes;
  if (std::ranges::count(kGorlanSecondVariants, module.variant_name) > 0) rows = kSecondVariantModes;
  if (is_first_variant) rows = kFirstVariantModes;

  const GorlanVariant gorlan = {"GORLAN", kPixelArray, kPixelPitchUm, kWide, kUnbinnedLineLength, rows};
  SensorTables tables = MakeGorlanTables(gorlan, module);
  if (is_first_variant) {
    tables.readout_factor = 5;
  } else {
    tables.properties.settings_range = {.analog_gain = gorlan.analog_gain,
                                        .digital_gain = gorlan.digital_gain,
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
