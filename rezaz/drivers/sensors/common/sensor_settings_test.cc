// What the tables of other sensors ask of the driver: wide registers, bursts, several exposures, more modes.
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/drivers/sensors/common/exposure_model.h"
#include "rezaz/drivers/sensors/common/exposure_registers.h"
#include "rezaz/drivers/sensors/common/frame_timeline.h"
#include "rezaz/drivers/sensors/common/sensor_calibration.h"
#include "rezaz/drivers/sensors/common/sensor_limits.h"
#include "rezaz/drivers/sensors/common/sensor_mode_choice.h"
#include "rezaz/drivers/sensors/common/sensor_noise_model.h"
#include "rezaz/drivers/sensors/common/sensor_side_settings.h"
#include "rezaz/drivers/sensors/test_support/sensor_rig.h"

namespace rezaz {
namespace {

using rezaz_api::SensorMode;
using rezaz_api::SensorPerFrameSettings;
using testing::ElementsAre;
using testing::IsEmpty;
using Writes = std::vector<std::pair<uint64_t, uint64_t>>;

// Lines of 10 microseconds.
SensorMode Mode(Size size, float fps, int32_t binning = 1) {
  return {.output = {.image = {size, rezaz_api::CsiDataType::kRaw10}},
          .frame_rate_range = {5, fps},
          .binning_factor = {binning, binning},
          .frame_length_lines = static_cast<int32_t>(100'000 / fps),
          .line_length_pixels = 10'000,
          .pixel_rate_vt = 1'000'000'000,
          .max_integration_time_margin = 8};
}

SensorTables Tables(std::vector<SensorMode> modes = {Mode({4000, 3000}, 25)}) {
  SensorTables tables = {.properties = {.pixel_array_size = {4000, 3000}, .name = "S"},
                         .modes = std::move(modes),
                         .analog_gain_constants = {.m0 = 1, .c1 = 32},
                         .digital_gain_constants = {.m0 = 1, .c1 = 256}};
  tables.properties.settings_range =
      ComputeSensorSettingsRange("S", CameraPosition::kRear, tables.modes, {{1, 16}, {1, 8}, 65535, 4});
  return tables;
}

SensorSetup MakeSetup(SensorTables tables, SensorModuleInfo module = {}) {
  return {std::make_unique<SensorProduct>(std::move(tables)), std::move(module), {}};
}

// Bursts give their byte counts, waits are left out.
Writes Take(SensorProgram& program) {
  Writes writes;
  for (const qmis_io_entry& entry : program.Take().entries) {
    if (entry.type != QMIS_IO_WAIT) writes.emplace_back(+entry.offset, +entry.value);
  }
  return writes;
}

TEST(SensorModeChoiceTest, PicksTheModeThatFitsBest) {
  std::vector<SensorMode> modes = {Mode({4000, 3000}, 30),     Mode({4000, 2250}, 60), Mode({2000, 1500}, 30, 2),
                                   Mode({2000, 1126}, 240, 2), Mode({4000, 2250}, 30), Mode({4000, 3000}, 30)};
  modes[5].post_process = rezaz_api::kPostProcessDodud;
  modes[1].output.pd.emplace();
  const SensorSetup setup = MakeSetup(Tables(modes));
  const struct {
    SensorModeRequirement requirement;
    std::optional<size_t> index;
  } cases[] = {
      {{.size = {640, 480}, .frame_rate_range = {30, 30}}, 0},
      {{.size = {2000, 1500}, .frame_rate_range = {30, 30}}, 2},  // exact
      {{.size = {1920, 1080}, .frame_rate_range = {30, 30}}, 4},  // the aspect ratio, then the least to spare
      {{.size = {1920, 1080}, .frame_rate_range = {60, 60}}, 1},
      {{.size = {1920, 1080}, .frame_rate_range = {120, 120}}, 3},
      {{.size = {1920, 1080}, .frame_rate_range = {30, 30}, .require_full_fov = true}, 0},
      {{.size = {2200, 1650}, .frame_rate_range = {30, 30}, .request_binning_mode = true}, 0},
      {{.size = {2200, 1650}, .frame_rate_range = {30, 30}, .request_binning_mode = true, .crop_margin = 0.1f}, 2},
      {{.size = {640, 480}, .frame_rate_range = {30, 30}, .request_pd_stream = true}, 1},
      {{.size = {640, 480}, .frame_rate_range = {30, 30}, .is_dodud_enabled = true}, 5},
      {{.size = {640, 480}, .frame_rate_range = {500, 500}}, 0},
      {{.size = {640, 480}, .frame_rate_range = {30, 30}, .force_sensor_mode_index = 3}, 3},
      {{.size = {640, 480}, .frame_rate_range = {30, 30}, .force_sensor_mode_index = 6}, 0},
      {{.size = {8000, 6000}, .frame_rate_range = {30, 30}, .is_high_resolution_mode = true}, std::nullopt},
      {{.size = {2000, 1500}, .frame_rate_range = {30, 30}, .require_exact_size = true, .force_sensor_mode_index = 0},
       2},  // into whose buffers the forced one would not fit
      {{.size = {2000, 1500}, .frame_rate_range = {60, 60}, .require_exact_size = true}, 2},  // which is slower
      {{.size = {4400, 3300}, .frame_rate_range = {30, 30}, .require_exact_size = true}, std::nullopt},
  };
  for (const auto& [requirement, index] : cases)
    EXPECT_EQ(GetModeIndex(setup, requirement, false), index) << requirement;
}

// A logical camera asks all its lenses for pictures of the size that its main one has.
TEST(SensorModeChoiceTest, ALensOfFewerPixelsThanAskedForShowsItsWholeWidth) {
  const SensorMode binned = Mode({1632, 1224}, 30, 2), full = Mode({3264, 2448}, 30), wide = Mode({3264, 1836}, 30);
  const SensorMode half_rate = Mode({3264, 2448}, 15);
  const struct {
    std::vector<SensorMode> modes;
    Size size;
    size_t index;
  } cases[] = {
      {{binned, full, wide}, {3840, 2160}, 2},       // wider than all
      {{binned, full}, {3840, 2160}, 1},             // without a mode of that shape
      {{binned, half_rate, wide}, {3840, 2160}, 2},  // the other full one is too slow
      {{binned, wide, full}, {4080, 3072}, 2},       // and higher
      {{binned, full, wide}, {2448, 3264}, 1},       // on end
      {{binned, full, wide}, {1440, 1080}, 0},
  };
  for (const auto& [modes, size, index] : cases) {
    SensorTables tables = Tables(modes);
    tables.properties.pixel_array_size = {3264, 2448};
    EXPECT_EQ(GetModeIndex(MakeSetup(tables), {.size = size, .frame_rate_range = {30, 30}}, false), index) << size;
  }
}

TEST(SensorModeChoiceTest, AStabilised4kVideoGetsTheFastModeOfItsShapeThoughThatHasAFewLinesLess) {
  SensorTables tables = Tables({Mode({4000, 3000}, 15), Mode({4000, 2248}, 30), Mode({2000, 1500}, 30, 2)});
  tables.properties.pixel_array_size = {4000, 3000};
  EXPECT_EQ(GetModeIndex(MakeSetup(tables), {.size = {4800, 2700}, .frame_rate_range = {30, 30}}, false), 1);
}

TEST(SensorModeChoiceTest, NoneCutsTheViewThatStreamsOfSeveralShapesNeed) {
  const SensorMode slow = Mode({3264, 2448}, 24), binned = Mode({1632, 1224}, 30, 2), wide = Mode({3264, 1836}, 30);
  const struct {
    std::vector<SensorMode> modes;
    Size size;
    bool require_full_fov;
    size_t index;
  } cases[] = {{{slow, binned, wide}, {1920, 1080}, true, 1},
               {{slow, binned, wide}, {1920, 1080}, false, 2},
               {{slow, binned, wide}, {3264, 1836}, true, 2},  // a photo, not from half its pixels
               {{slow, wide}, {1920, 1080}, true, 1}};
  for (const auto& [modes, size, require_full_fov, index] : cases) {
    SensorTables tables = Tables(modes);
    tables.properties.pixel_array_size = {3264, 2448};
    const SensorModeRequirement requirement = {
        .size = size, .frame_rate_range = {30, 30}, .require_full_fov = require_full_fov};
    EXPECT_EQ(GetModeIndex(MakeSetup(tables), requirement, false), index) << size << " " << require_full_fov;
  }
}

TEST(SensorLimitsTest, TheRangeIsWhatAllModesReach) {
  std::vector<SensorMode> modes = {Mode({}, 30), Mode({}, 30)};
  modes[1].line_length_pixels = 12'500;
  modes[1].max_integration_time_margin = 10;
  const auto range = ComputeSensorSettingsRange("S", CameraPosition::kRear, modes, {{1, 16}, {1, 8}, 65535, 4});
  EXPECT_EQ(range.exposure_time_ns, (rezaz_api::Range<int64_t>{50'000, 16'000'000'000}));
  EXPECT_EQ(range.max_frame_length_lines, 1'600'010);
  EXPECT_EQ(ComputeSensorSettingsRange("S", CameraPosition::kFront, modes, {{}, {}, 65535, 4}).exposure_linecount.max,
            100'000);
}

TEST(SensorLimitsTest, AFrameKeepsLinesThatCannotBeExposed) {
  SensorMode mode = Mode({}, 30);
  EXPECT_EQ(GetMaxIntegrationLines(mode, 1000), 996);
  EXPECT_EQ(GetMaxIntegrationLines(mode, 3), 0);
  mode.integration_reserve = {.line_unit = 10, .extra_units = 1, .unit_divisor = 4};
  mode.output.embedded_data.emplace().size = {4000, 2};
  EXPECT_EQ(GetMaxIntegrationLines(mode, 1000), 989);
  mode.output.second_image.emplace();
  EXPECT_EQ(GetMaxIntegrationLines(mode, 1000), 987);

  for (const auto& [base, offset, divisor, lines] : {std::array{20, 9, 2, 16}, {20, 9, 0, 20}, {3, 9, 1, 0}}) {
    mode.minimum_lines = {base, offset, divisor};
    EXPECT_EQ(GetMinimumLineCount(mode), lines);
  }
}

TEST(GainModelTest, EveryCodeSurvivesTheWayThereAndBack) {
  constexpr GainModelConstants kModel = {.m1 = -1, .c0 = 1024, .c1 = 1024};
  for (uint64_t code = 0; code < 1024; ++code) EXPECT_EQ(*GainToRegister(kModel, *RegisterToGain(kModel, code)), code);
  EXPECT_FALSE(RegisterToGain(kModel, 1024).ok());
  for (const double gain : {0.0, -1.0, std::nan(""), HUGE_VAL}) EXPECT_FALSE(GainToRegister(kModel, gain).ok());
}

TEST(ExposureModelTest, PreservesTheTotalExposureAndHonoursRequestedGains) {
  const SensorSetup setup = MakeSetup(Tables());
  const ActiveSensorMode mode(setup, 0, {.frame_rate_range = {5, 12.5}}, {});
  SensorPerFrameSettings settings = {
      .exposure_time = Microseconds(49), .preserve_total_exposure = true, .total_gain = 20};
  ASSERT_OK(ExposureModel(setup, mode).Convert(settings));
  EXPECT_EQ(settings.exposure_time, Microseconds(40));
  EXPECT_EQ(settings.gains.digital, 1);
  EXPECT_DOUBLE_EQ(settings.gains.analog * *settings.isp_gain, 24.5);
  EXPECT_EQ(settings.frame_duration, Milliseconds(80));

  settings = {.gains = {.analog = 2}, .exposure_time = Milliseconds(1), .total_gain = 12, .isp_gain = 1.5};
  ASSERT_OK(ExposureModel(setup, mode).Convert(settings));
  EXPECT_EQ(std::tuple(settings.gains.analog, settings.gains.digital, settings.isp_gain), std::tuple(2, 4, 1.5));

  const LogCapture log(android::base::WARNING);
  settings = {.exposure_time = Microseconds(49), .total_gain = 4};
  ASSERT_OK(ExposureModel(setup, mode).Convert(settings));
  EXPECT_EQ(std::tuple(settings.exposure_time, settings.gains.analog), std::tuple(Microseconds(40), 4));
  EXPECT_EQ(log.text(), "") << "a time between two lines is no fault";
}

TEST(ExposureModelTest, AnExposureReportedInWholeNanosecondsGivesItselfAgain) {
  SensorTables tables = Tables();
  tables.modes[0].line_length_pixels = 6'611;
  tables.modes[0].pixel_rate_vt = 999'962'189;  // lines of 6.61125 microseconds
  const SensorSetup setup = MakeSetup(std::move(tables));
  const ActiveSensorMode mode(setup, 0, {.frame_rate_range = {5, 25}}, {});
  for (int lines = 4; lines < 40; ++lines) {
    const Duration time = mode.info.line_time * lines;
    SensorPerFrameSettings settings = {.exposure_time = Nanoseconds(ToInt64Nanoseconds(time)), .total_gain = 1};
    ASSERT_OK(ExposureModel(setup, mode).Convert(settings));
    EXPECT_EQ(settings.exposure_time, time) << lines;
  }
}

TEST(ExposureModelTest, SeveralExposuresGoToTheirOwnWideRegisters) {
  SensorTables tables = Tables({Mode({4000, 3000}, 25), Mode({4000, 3000}, 50)});
  tables.modes[0].exposure_count = tables.modes[1].exposure_count = 2;
  tables.modes[1].post_process = rezaz_api::kPostProcessMultiframeHdr;
  tables.registers = {.register_bits = 16,
                      .exposure = {.analog_gain = {1}, .frame_length = {2}},
                      .frame_length_lshift = 3,
                      .staggered = {{{{}, {10}, {11}}, {{}, {20}, {21}}, {{}, {30}, {31}}}},
                      .long_exposure_lshift = 4,
                      .multiframe = {{{{40}, {41}, {42}, {43}}, {{50}, {51}, {52}, {53}}}}};
  const SensorSetup setup = MakeSetup(tables);
  const auto write = [&](size_t index, Duration long_time) {
    const ActiveSensorMode mode(setup, index, {.frame_rate_range = {5, 25}}, {});
    SensorPerFrameSettings settings = {
        .exposure_time = Milliseconds(1), .long_exposure_time = long_time, .total_gain = 2, .long_total_gain = 6};
    SensorProgram program;
    AppendRegisterSettings(setup, mode.info, *ExposureModel(setup, mode).Convert(settings), true, program);
    return Take(program);
  };
  EXPECT_EQ(write(0, Seconds(1)),
            (Writes{{3, 0x100}, {2, 50'058}, {4, 0x100}, {1, 64}, {10, 256}, {11, 100}, {30, 768}, {31, 50'000}}));
  EXPECT_EQ(write(1, Milliseconds(8)),
            (Writes{{40, 64}, {41, 256}, {42, 100}, {43, 2000}, {50, 64}, {51, 768}, {52, 800}, {53, 2000}}));
}

TEST(SensorProgramTest, RunsToTheBurstRegisterAreJoinedAndSplit) {
  SensorProgram program;
  const SensorRegisterSettings settings = {{7, 1}, {8, 2}, {7, 0x1234}, {7, 4},
                                           {7, 5}, {7, 6}, {7, 7},      {kNoRegister, 9}};
  program.WriteBurstSettings(settings, {.supports_burst = true, .burst_data = 7}, 6);
  EXPECT_EQ(Take(program), (Writes{{7, 1}, {8, 2}, {7, 6}, {7, 4}}));
  program.AppendBurstWrite("Dpc", 1000, std::vector<uint8_t>(250), 100);
  EXPECT_EQ(Take(program), (Writes{{1000, 100}, {1100, 100}, {1200, 50}}));
}

TEST(SensorSideSettingsTest, WritesGainsAlwaysAndWindowsWhenTheyChange) {
  SensorTables tables = Tables();
  tables.registers.white_balance = {.green = 10, .red = 20, .blue = 30, .second_green = 40, .base_gain_factor = 256};
  tables.registers.xtc = {.position_page = 5, .position_offset = 6, .full_scale_position = 1023};
  tables.registers.pd_window_base = 100;
  const SensorSetup setup = MakeSetup(tables);
  SensorSideSettings side(setup);
  const rezaz_api::SensorModeInfo mode = {.post_process = rezaz_api::kPostProcessWhiteBalance};
  SensorPerFrameSettings settings = {.pd_rois = {{10, 5, 10, 60, 10, 20}},
                                     .white_balance_gains = {{1.5, 1, -0.1}},
                                     .lens_position = {{450, 800, 100}}};
  const SensorSideSettings::Frame frame = {settings, mode, 0, true, true, true};
  SensorProgram program;
  side.AppendBeforeExposure(frame, program);
  EXPECT_EQ(Take(program), (Writes{{0xFCFC, 5},
                                   {6, 512},
                                   {0xFCFC, 0x4000},  //
                                   {10, 1},
                                   {20, 1},
                                   {30, 0},
                                   {40, 1},
                                   {11, 0},
                                   {21, 0x80},
                                   {31, 0},
                                   {41, 0}}));
  side.AppendAfterExposure(frame, program);
  EXPECT_EQ(Take(program),
            (Writes{{100, 0}, {101, 10}, {102, 0}, {103, 20}, {104, 0}, {105, 110}, {106, 1}, {107, 64}}));
  side.AppendAfterExposure(frame, program);
  settings.pd_rois.resize(9);
  side.AppendAfterExposure(frame, program);
  EXPECT_THAT(Take(program), IsEmpty());
}

TEST(SensorSideSettingsTest, PhaseDetectionIsSelectedWhenItChangesAndTheSensorHasTheChoice) {
  using enum rezaz_api::PdafDodudType;
  SensorTables tables = Tables();
  tables.registers = {.register_bits = 16,
                      .pd_exposure = {{.address = 10, .long_value = 7}},
                      .dodud_pd_select_configs = {{1, {{20, 1}}}, {2, {{20, 2}}}},
                      .vavuzad_pd_select_configs = {{2, {{30, 2}}}}};
  const SensorSetup setup = MakeSetup(tables);
  SensorSideSettings side(setup);
  const struct {
    bool is_streaming;
    SensorPerFrameSettings settings;
    Writes writes;
  } frames[] = {
      {false, {.zavav_pd_select = 2, .dodud_pd_type = kHigh, .vavuzad_pd_type = 2}, {{10, 7}}},
      {true, {.zavav_pd_select = 2, .dodud_pd_type = kHigh, .vavuzad_pd_type = 2}, {{20, 2}, {30, 2}}},
      {true, {.zavav_pd_select = 0, .dodud_pd_type = kLow, .vavuzad_pd_type = 2}, {{20, 1}}},
      {true, {.zavav_pd_select = 1, .dodud_pd_type = kInvalid, .vavuzad_pd_type = 9}, {}},
  };
  for (const auto& [is_streaming, settings, writes] : frames) {
    SensorProgram program;
    side.AppendAfterExposure({settings, {}, 0, is_streaming}, program);
    EXPECT_EQ(Take(program), writes);
  }
}

class SensorCalibrationTest : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(SupportsBurst, SensorCalibrationTest, testing::Bool());

TEST_P(SensorCalibrationTest, UploadsWhatFitsAndMapsTheDefects) {
  SensorRig rig;
  SensorTables tables = Tables();
  tables.registers = {.supports_burst = GetParam(),
                      .lrc_bases = {{0x1000, 0x1100}},
                      .qsc_registers = {{0x2000, 0x2100, 1, 2}},
                      .static_dpc = {{0x3000, 0x3002}}};
  const SensorSetup setup = MakeSetup(tables);
  SensorBus bus(rig.OpenEnabledClient(SensorRig::kSensor));
  bus.Attach(setup);
  SensorCalibration calibration(setup, bus);
  // (3918, 2578) and (3920, 2578), seen upside down.
  const StaticDpcCalibration defects = {2, {0xF4, 0xEA, 0x12, 0xF5, 0x0A, 0x12}, 4000, 3000, 3, 12};
  calibration.Set({.qsc = {{.data = {7, 8}}},
                   .pdaf = {{.left_gain_map = {1.9, 2}, .right_gain_map = {3, 4}}},
                   .static_dpc = defects});
  ASSERT_OK(calibration.LoadCalibrationData(true));
  for (const auto& [address, word] : Writes{{0x1000, 0x0102},
                                            {0x1100, 0x0304},
                                            {0x2000, 0x0708},
                                            {0x2100, 0x0100},
                                            {0x3000, 0x0200},
                                            {0x3006, 0x0A12}}) {
    EXPECT_EQ(rig.SensorWord(address), word) << address;
  }
  const rezaz_api::SensorModeInfo binned = {.output = {.image = {{1920, 1080}}}, .binning_factor = {2, 2}};
  EXPECT_THAT(calibration.GetHotPixelMap(binned).value(), ElementsAre(0, 0));

  for (const auto damage : {&StaticDpcCalibration::pixel_count, &StaticDpcCalibration::per_axis_bit_size}) {
    CalibrationData damaged = {.qsc = {{.data = std::vector<uint8_t>(300)}}, .static_dpc = defects};
    (*damaged.static_dpc).*damage = 0xFFFFFFFF;
    calibration.Set(damaged);
    calibration.OnRegistersLost();
    ASSERT_OK(calibration.LoadCalibrationData(true));
    EXPECT_EQ(rig.SensorWord(0x2100), 0x0200);
    EXPECT_EQ(calibration.GetHotPixelMap(binned), std::nullopt);
  }
}

TEST(FrameTimelineTest, LateSettingsMoveByWholePeriods) {
  const struct {
    int64_t running, period, trigger, skipped;
  } cases[] = {{8, 1, 9, 0}, {9, 1, 9, 0}, {10, 1, 10, 1}, {13, 1, 13, 4}, {9, 4, 12, 0}, {11, 4, 16, 4}};
  for (const auto& [running, period, trigger, skipped] : cases) {
    const FrameTimeline timeline = {.frame_delay = 2,
                                    .current_frame_count = running,
                                    .last_sof_time = UnixEpoch(),
                                    .last_exposure_trigger_frame_count = 8,
                                    .last_setting_effective_count = 10,
                                    .current_frame_time = Milliseconds(100),
                                    .previous_frame_time = Milliseconds(10)};
    const SettingsApplyTiming timing = timeline.EstimateSettingsApplyTiming(period, UnixEpoch());
    EXPECT_EQ(std::pair(timing.trigger_frame_count, int64_t{timing.skipped_frames}), std::pair(trigger, skipped));
    Time start = UnixEpoch();
    for (int64_t frame = running; frame < trigger; ++frame) start += Milliseconds(frame < 10 ? 10 : 100);
    EXPECT_EQ(timing.start_of_frame, start);
  }
}

TEST(NoiseModelTest, FollowsSensitivityAndColourOrder) {
  const SensorModuleInfo module = {
      .noise_profiles = {{{1, 0, 0, 1, 2, 0, 0, 0, 3, 0, 1, 0, 4, -99}, 100, 799}, {{}, 800, 1600}}};
  EXPECT_EQ(LookupNoiseProfile("S", module, true, 799.9), &module.noise_profiles[0]);
  EXPECT_EQ(LookupNoiseProfile("S", module, false, 50), &module.noise_profiles[1]);
  EXPECT_THAT(ComputeNoiseModel(module.noise_profiles[0], ColorFilterArrangement::kBggr, 10, 2),
              ElementsAre(0, 0, 30, 100, 20, 0, 10, 4));
}

}  // namespace
}  // namespace rezaz
