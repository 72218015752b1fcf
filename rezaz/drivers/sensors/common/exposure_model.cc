#include "rezaz/drivers/sensors/common/exposure_model.h"

#include <algorithm>
#include <cmath>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/drivers/sensors/common/sensor_limits.h"

namespace rezaz {
namespace {

using rezaz_api::ExposureMode;
using rezaz_api::SensorGainRequest;
using rezaz_api::SensorPerFrameSettings;

constexpr Duration kDefaultExposureTime = Milliseconds(10);
constexpr double kTotalExposureTolerance = 0.03;
constexpr double kLineSlack = 1e-3;  // so that the duration of a frame length gives that length again

// The members of the settings that belong to one exposure, and its register values.
struct ExposureFields {
  Duration& time;
  SensorGainRequest& gains;
  double total_gain;
  std::optional<double>& isp_gain;
  SensorRegisterExposure& registers;
};

// Shortest first.
absl::InlinedVector<ExposureFields, 3> FieldsOf(SensorPerFrameSettings& s,
                                                ExposureSetBase<SensorRegisterExposure>& set) {
  absl::InlinedVector<ExposureFields, 3> fields;
  fields.push_back({s.exposure_time, s.gains, s.total_gain, s.isp_gain, set.GetFirstExposure()});
  if (set.size() == 3) {
    fields.push_back({s.mid_exposure_time, s.mid_gains, s.mid_total_gain, s.mid_isp_gain, set.GetMiddleExposure()});
  }
  fields.push_back({s.long_exposure_time, s.long_gains, s.long_total_gain, s.long_isp_gain, set.GetLastExposure()});
  return fields;
}

ExposureLineCounts GetExposureLineCounts(const ExposureSetBase<SensorRegisterExposure>& exposures) {
  absl::InlinedVector<int64_t, 2> lines;
  for (const SensorRegisterExposure& exposure : exposures) lines.push_back(exposure.EffectiveLines());
  return {exposures.GetMode(), std::move(lines)};
}

double Clamp(double gain, rezaz_api::Range<double> range) { return std::min(std::max(gain, range.min), range.max); }

}  // namespace

int64_t RoundToStep(int64_t value, int32_t step, bool round_up) {
  CHECK_GT(step, 0);
  const int64_t down = value / step * step;
  return round_up && value > down ? down + step : down;
}

// Results and characteristics give times in whole nanoseconds, rounded down. Who asks for such a time gets its lines.
int64_t ExposureModel::ToLines(Duration time) const {
  time = std::clamp(time, mode_.exposure_time_range.min, mode_.exposure_time_range.max);
  return Shifted((time + Nanoseconds(1)) / info_.line_time, 0);
}

double ExposureModel::ToFrameLines(Duration frame_duration) const {
  return ToDoubleSeconds(frame_duration) * info_.frame_length_lines * info_.frame_rate_range.max;
}

uint64_t ExposureModel::ShiftFor(int64_t lines) const {
  const int64_t largest = setup_.properties.settings_range.max_linecount_normal;
  CHECK_GT(largest, 0);
  uint64_t shift = 0;
  while (lines > largest << shift) ++shift;
  return shift;
}

int64_t ExposureModel::Shifted(int64_t lines, uint64_t shift) const {
  const int32_t step = setup_.properties.exposure_line_step;
  return std::max<int64_t>(RoundToStep(lines >> shift, step, /*round_up=*/false), step);
}

Duration ExposureModel::LinesToDuration(int64_t lines, uint64_t shift) const {
  return Seconds(static_cast<double>(lines << shift) / info_.frame_rate_range.max / info_.frame_length_lines);
}

double ExposureModel::ChooseAnalogGain(double total_gain, double requested) const {
  if (const double forced = setup_.debug.analog_gain; forced >= info_.analog_gain_range.min) return forced;
  return Clamp(requested != 0 ? requested : total_gain, info_.analog_gain_range);
}

double ExposureModel::ChooseDigitalGain(double remaining_gain, double requested, std::optional<double> isp_gain,
                                        bool preserve_total_exposure) const {
  const rezaz_api::Range<double> range = info_.digital_gain_range;
  const SensorDebugOptions& debug = setup_.debug;
  if (const double forced = debug.digital_gain; forced >= range.min) return forced;
  if (requested != 0) return Clamp(requested, range);
  if (isp_gain) return Clamp(remaining_gain / *isp_gain, range);
  const bool allowed = debug.allow_digital_gain && (!preserve_total_exposure || debug.factory_test_mode);
  return allowed && remaining_gain > 1 ? Clamp(remaining_gain, range) : range.min;
}

double ExposureModel::ChooseIspGain(double remaining_gain) const {
  const double forced = setup_.debug.isp_gain;
  return forced >= 1 ? forced : std::max(1.0, remaining_gain);
}

StatusOr<SensorGainRequest> ExposureModel::SetGains(double analog, double digital,
                                                    SensorRegisterExposure& exposure) const {
  const SensorProduct& product = *setup_.product;
  ASSIGN_OR_RETURN(exposure.analog_gain, GainToRegister(product.analog_gain_constants(), analog));
  ASSIGN_OR_RETURN(exposure.digital_gain, GainToRegister(product.digital_gain_constants(), digital));
  ASSIGN_OR_RETURN(analog, RegisterToGain(product.analog_gain_constants(), exposure.analog_gain));
  ASSIGN_OR_RETURN(digital, RegisterToGain(product.digital_gain_constants(), exposure.digital_gain));
  return SensorGainRequest{std::max(analog, info_.analog_gain_range.min),
                           std::max(digital, info_.digital_gain_range.min)};
}

std::span<const SensorRegisterSetting> ExposureModel::GetStrobeSettings(uint32_t strobe_mode) const {
  const auto& lists = setup_.registers.strobe;
  if (lists[0].empty() || lists[1].empty()) return {};
  if (strobe_mode < lists.size()) return lists[strobe_mode];
  LOG(ERROR) << "Unsupported strobe settings, value: " << strobe_mode;
  return {};
}

void ExposureModel::CheckTotalExposure(Duration wanted, const SensorPerFrameSettings& applied) const {
  const Duration actual = applied.exposure_time * (applied.gains.analog * applied.gains.digital * *applied.isp_gain);
  const double error = absl::FDivDuration(actual, wanted) - 1;
  if (!(std::abs(error) >= kTotalExposureTolerance)) return;
  const auto complaint = [&] {
    return StrCat(setup_.name, " TET error abs(", error, ") exceeds threshold ", kTotalExposureTolerance,
                  " input TET: ", FormatDuration(wanted), " actual TET: ", FormatDuration(actual));
  };
  if (setup_.debug.verbose_settings_log) {
    LOG(WARNING) << complaint();
  } else {
    LOG_EVERY_N_SEC(WARNING, 3) << complaint();
  }
}

StatusOr<SensorExposureSet> ExposureModel::Convert(SensorPerFrameSettings& settings) const {
  if (mode_.IsMultiframeHdr()) return ConvertToMultiframeHdrRegisterSettings(settings);
  if (info_.exposure_count > 1) return ConvertToMultiExposureRegisterSettings(settings);
  return ConvertToRegisterSettings(settings);
}

StatusOr<SensorExposureSet> ExposureModel::ConvertToRegisterSettings(SensorPerFrameSettings& settings) const {
  const Duration total_exposure = settings.exposure_time * settings.total_gain;
  const int32_t margin = info_.max_integration_time_margin;
  const int64_t lines = ToLines(settings.exposure_time);
  int64_t frame_length =
      std::max<int64_t>(info_.frame_lines_for_required_fps,
                        SaturatingCast<int32_t>(std::ceil(ToFrameLines(settings.frame_duration) - kLineSlack)));
  if (const int64_t limit = GetMinFrameLengthLine({ExposureMode::kSingleExposure, {lines}}, margin);
      limit > frame_length) {
    frame_length = limit;
    LOG_EVERY_N_SEC(INFO, 5) << setup_.name << " frame length increased to " << frame_length
                             << " due to the frame_length_line is lower than limitation";
  }

  // One shift serves both. The margin is counted in shifted lines, and must not make the register overflow.
  uint64_t shift = ShiftFor(frame_length);
  if (ShiftFor(Shifted(lines, shift) + margin) > 0) ++shift;
  SensorRegisterExposure exposure = {.coarse_integration_time = Shifted(lines, shift),
                                     .coarse_integration_time_lshift = shift};
  frame_length = std::max(frame_length >> shift, exposure.coarse_integration_time + margin);
  const Duration exposure_time = info_.line_time * exposure.EffectiveLines();

  const bool preserve = settings.preserve_total_exposure;
  const double target = preserve ? absl::FDivDuration(total_exposure, exposure_time) : settings.total_gain;
  const double analog = ChooseAnalogGain(target, settings.gains.analog);
  const double digital = ChooseDigitalGain(target / analog, settings.gains.digital, settings.isp_gain, preserve);
  ASSIGN_OR_RETURN(settings.gains, SetGains(analog, digital, exposure));
  settings.isp_gain = ChooseIspGain(target / (settings.gains.analog * settings.gains.digital));
  settings.exposure_time = exposure_time;
  settings.frame_duration = LinesToDuration(frame_length, shift);
  if (shift > 0 && settings.frame_duration < exposure_time) {
    LOG(WARNING) << setup_.name << " reported_frame_time " << settings.frame_duration
                 << " is smaller than exposure time " << exposure_time;
  }
  CheckTotalExposure(exposure_time * target, settings);  // who sets the gain, too, gets a time in whole lines
  return SensorExposureSet{.frame_length = frame_length,
                           .frame_length_line_lshift = shift,
                           .exposures = {ExposureMode::kSingleExposure, {exposure}},
                           .strobe_settings = GetStrobeSettings(settings.strobe_mode)};
}

StatusOr<SensorExposureSet> ExposureModel::ConvertToMultiExposureRegisterSettings(
    SensorPerFrameSettings& settings) const {
  SensorExposureSet set = {.exposures = ExposureSetBase<SensorRegisterExposure>(info_.GetExposureMode())};
  const auto fields = FieldsOf(settings, set.exposures);
  if (settings.isp_gain ||
      std::ranges::any_of(fields, [](const auto& f) { return f.gains.analog != 0 || f.gains.digital != 0; })) {
    LOG_EVERY_N_SEC(ERROR, 5)
        << "Enter multi-exp mode with new custom parameters, fallback to legacy mode (no custom parameter supported)";
  }

  const int32_t step = setup_.properties.exposure_line_step;
  const int64_t primary_lines =
      RoundToStep(std::max<int64_t>(absl::Ceil(settings.exposure_time, info_.line_time) / info_.line_time,
                                    mode_.min_exposure_lines),
                  step, settings.preserve_total_exposure);
  // None is shorter than the primary exposure. The first takes at least a step, each other at least its own time.
  for (const ExposureFields& f : fields) {
    f.registers.coarse_integration_time = std::max(primary_lines, &f == &fields.front() ? step : ToLines(f.time));
  }
  SensorRegisterExposure& longest = set.exposures.GetLastExposure();
  const uint64_t shift = longest.coarse_integration_time_lshift = ShiftFor(longest.coarse_integration_time);
  longest.coarse_integration_time = Shifted(longest.coarse_integration_time, shift);

  // The analogue gains keep the ratio of the totals where each exposure has one; otherwise the digital gains make it.
  const bool separate = setup_.registers.HasAnalogGainPerExposure();
  const auto [least, most] = std::ranges::minmax_element(fields, {}, &ExposureFields::total_gain);
  const double reference = (separate ? most : least)->total_gain;
  for (const ExposureFields& f : fields) {
    const double share = f.total_gain / reference;
    const double analog = Clamp(reference, info_.analog_gain_range) * (separate ? share : 1);
    const double digital = separate ? info_.digital_gain_range.min : share;
    ASSIGN_OR_RETURN(f.gains,
                     SetGains(ChooseAnalogGain(analog, 0), ChooseDigitalGain(1, digital, {}, false), f.registers));
    f.time = info_.line_time * f.registers.EffectiveLines();
  }
  settings.isp_gain = settings.mid_isp_gain = settings.long_isp_gain =
      ChooseIspGain(settings.total_gain / (settings.gains.analog * settings.gains.digital));

  // The frame's length is shifted like the long exposure, and so is the margin.
  const int64_t limit =
      GetMinFrameLengthLine(GetExposureLineCounts(set.exposures), info_.max_integration_time_margin << shift);
  if (info_.frame_lines_for_required_fps < limit) {
    LOG_EVERY_N_SEC(WARNING, 5) << setup_.name << " applied FLL : " << info_.frame_lines_for_required_fps
                                << " is smaller than limitation : " << limit;
  }
  const int64_t frame_length =
      std::max<int64_t>({limit, info_.frame_lines_for_required_fps,
                         SaturatingCast<int32_t>(ToFrameLines(settings.frame_duration) + kLineSlack)});
  set.frame_length_line_lshift = std::max(shift, ShiftFor(frame_length));
  set.frame_length = set.first_frame_length = set.second_frame_length = frame_length >> set.frame_length_line_lshift;
  settings.frame_duration = LinesToDuration(set.frame_length, set.frame_length_line_lshift);
  return set;
}

StatusOr<SensorExposureSet> ExposureModel::ConvertToMultiframeHdrRegisterSettings(
    SensorPerFrameSettings& settings) const {
  SensorExposureSet set = {.exposures = ExposureSetBase<SensorRegisterExposure>(ExposureMode::kDualExposure)};
  const int32_t margin = info_.max_integration_time_margin;
  const int64_t primary_lines = ToLines(settings.exposure_time);
  const int64_t long_lines = ToLines(settings.long_exposure_time);
  int64_t frame_length =
      RoundToStep(std::max<int64_t>(settings.frame_duration / info_.line_time, info_.frame_lines_for_required_fps),
                  setup_.properties.exposure_line_step, /*round_up=*/true);
  uint64_t long_shift = ShiftFor(long_lines);
  uint64_t frame_shift = ShiftFor(frame_length);
  if (setup_.registers.frame_length_lshift == kNoRegister) {  // then one shift serves both
    long_shift = frame_shift = std::max(long_shift, frame_shift);
  } else if (frame_shift < long_shift) {
    frame_length = std::max(frame_length, std::max(primary_lines, long_lines) + margin);
    frame_shift = ShiftFor(frame_length);
  }
  set.exposures.GetFirstExposure().coarse_integration_time = primary_lines;
  set.exposures.SetLastExposure(
      {.coarse_integration_time = Shifted(long_lines, long_shift), .coarse_integration_time_lshift = long_shift});
  set.frame_length_line_lshift = frame_shift;
  set.frame_length = set.first_frame_length = set.second_frame_length =
      std::max(frame_length >> frame_shift, std::max(primary_lines, Shifted(long_lines, long_shift)) + margin);
  settings.frame_duration = LinesToDuration(set.frame_length, frame_shift);

  const bool separate = setup_.registers.HasAnalogGainPerExposure();
  const double shared =
      ChooseAnalogGain(std::min(settings.total_gain, settings.long_total_gain), settings.gains.analog);
  for (const ExposureFields& f : FieldsOf(settings, set.exposures)) {
    const double analog = separate ? ChooseAnalogGain(f.total_gain, f.gains.analog) : shared;
    const double digital =
        ChooseDigitalGain(f.total_gain / analog, f.gains.digital, f.isp_gain, settings.preserve_total_exposure);
    ASSIGN_OR_RETURN(f.gains, SetGains(std::min(analog, info_.analog_gain_range.max),
                                       std::min(digital, info_.digital_gain_range.max), f.registers));
    f.isp_gain = std::max(1.0, f.total_gain / analog / digital);
    f.time = info_.line_time * f.registers.EffectiveLines();
  }
  settings.isp_gain = ChooseIspGain(*settings.isp_gain);
  return set;
}

StatusOr<SensorExposureSet> GetDefaultExposureSetting(const SensorSetup& setup, const rezaz_api::SensorModeInfo& info) {
  SensorRegisterExposure exposure;
  ASSIGN_OR_RETURN(exposure.analog_gain,
                   GainToRegister(setup.product->analog_gain_constants(), info.analog_gain_range.min),
                   "default analog gain factor range min is not valid " << info.analog_gain_range.min);
  ASSIGN_OR_RETURN(exposure.digital_gain,
                   GainToRegister(setup.product->digital_gain_constants(), info.digital_gain_range.min),
                   "default digital gain factor range min is not valid " << info.digital_gain_range.min);
  const int64_t lines = std::min<int64_t>(kDefaultExposureTime / info.line_time,
                                          info.frame_length_lines - info.max_integration_time_margin);
  exposure.coarse_integration_time = std::max<int64_t>(lines, setup.properties.settings_range.exposure_linecount.min);
  return SensorExposureSet{
      .frame_length = info.frame_length_lines,
      .first_frame_length = info.frame_length_lines,
      .second_frame_length = info.frame_length_lines,
      .exposures = {info.GetExposureMode(),
                    absl::InlinedVector<SensorRegisterExposure, 2>(info.exposure_count, exposure)},
  };
}

}  // namespace rezaz
