/*
 * Decodes the focus block into actuator codes, sensitivity, optional fit curves and recorded
 * temperatures. The codes for the three postures are read first, since ChoosePosture decides from
 * them which posture counts. That choice then selects the working range and the matching
 * temperatures through ByPosture. Checksum verdicts are logged without stopping the parse.
 */
#include "rezaz/controllers/calibration_data/eeprom_parsers/focus.h"

#include <algorithm>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

// A word of FF FF, read as signed.
constexpr int32_t kErased = -1;

// The numbers index the array in ByPosture, so they must keep the order of its arguments.
enum class FocusPosture { kNone = 0, kUp = 1, kForward = 2, kDown = 3 };

FocusPosture ChoosePosture(const AutoFocusCalibration& c) {
  // One programmed forward code is enough here, unlike for up and down below, so the selected
  // range may still contain a -1.
  if (c.infinity_forward_dac != kErased || c.macro_forward_dac != kErased) return FocusPosture::kForward;
  if (c.infinity_up_dac != kErased && c.macro_up_dac != kErased) return FocusPosture::kUp;
  if (c.infinity_down_dac != kErased && c.macro_down_dac != kErased) return FocusPosture::kDown;
  LOG(ERROR) << "Failed to get AF range from eeprom. Assigned default values.";
  return FocusPosture::kNone;
}

template <typename T>
T ByPosture(FocusPosture posture, T none, T up, T forward, T down) {
  return std::array{none, up, forward, down}[static_cast<int>(posture)];
}

std::optional<float> DecodeRecordedTemperatureValue(const RecordedTemperatureLayout& layout, EepromReader& reader,
                                                    std::optional<uint32_t> byte_offset) {
  // Comes before the size check, so a layout without offsets may leave bytes_size unset.
  if (!byte_offset) return std::nullopt;
  if (layout.bytes_size > sizeof(uint32_t)) LOG(FATAL) << "Invalid bytes_size: " << layout.bytes_size;
  // The cast makes the division fractional: 615 over 10 with addend -40 gives 21.5, not 21.
  return static_cast<float>(reader.Number(*byte_offset, layout.bytes_size)) / layout.divisor + layout.addend;
}

RecordedTemperature ParseRecordedTemperature(EepromImage image, EepromReader& reader,
                                             const RecordedTemperatureLayout& layout, FocusPosture posture) {
  constexpr uint32_t kCoveredBytes = 6;
  // The start is found by unsigned subtraction, which would wrap for an offset below 6.
  if (layout.checksum_offset >= kCoveredBytes) {
    LogChecksumVerdict(image, ChecksumSpec::UpTo(layout.checksum_offset - kCoveredBytes, layout.checksum_offset),
                       "recorded temperature", "Recorded temperature data");
  }
  const auto decode = [&](std::optional<uint32_t> offset) {
    return DecodeRecordedTemperatureValue(layout, reader, offset);
  };
  RecordedTemperature t = {.infinity_up = decode(layout.infinity_up_byte_offset),
                           .infinity_forward = decode(layout.infinity_forward_byte_offset),
                           .infinity_down = decode(layout.infinity_down_byte_offset),
                           .macro_up = decode(layout.macro_up_byte_offset),
                           .macro_forward = decode(layout.macro_forward_byte_offset),
                           .macro_down = decode(layout.macro_down_byte_offset)};
  // With no posture the temperature is present and 0, whereas a chosen posture without an offset
  // in the layout gives an empty value. The braces leave T to be deduced from the other arguments.
  t.infinity = ByPosture(posture, {0.f}, t.infinity_up, t.infinity_forward, t.infinity_down);
  t.macro = ByPosture(posture, {0.f}, t.macro_up, t.macro_forward, t.macro_down);
  return t;
}

std::optional<DacUmFit> ParseFit(const FocusCalibrationLayout& layout, EepromReader& reader) {
  // An offset counts as given when it is not 0.
  const auto any = [](const auto& offsets) { return std::ranges::any_of(offsets, std::identity()); };
  if (!any(layout.fit1_dac_to_um_offsets) && !any(layout.fit3_dac_to_um_offsets) &&
      !any(layout.fit3_um_to_dac_offsets)) {
    return std::nullopt;
  }
  DacUmFit fit;
  // The first-order terms are stored as 2-byte floats, the third-order ones as 4-byte floats.
  for (int i = 0; i < 2; ++i) fit.fit1_dac_to_um[i] = reader.HalfFloat(layout.fit1_dac_to_um_offsets[i]);
  for (int i = 0; i < 4; ++i) {
    fit.fit3_dac_to_um[i] = reader.Float(layout.fit3_dac_to_um_offsets[i]);
    fit.fit3_um_to_dac[i] = reader.Float(layout.fit3_um_to_dac_offsets[i]);
  }
  return fit;
}

int32_t ParseSensitivity(const FocusCalibrationLayout& layout, EepromReader& reader) {
  // A golden value returns before the stored word is read, so no warning about that word can
  // appear.
  if (layout.golden_af_sensitivity) {
    LOG(INFO) << "Use Golden AF Sensitivity, AF Sensitivity = " << *layout.golden_af_sensitivity;
    return *layout.golden_af_sensitivity;
  }
  const int32_t stored = reader.SignedWord(layout.af_sensitivity_offset);
  // The value is still returned as stored; callers can receive 0 or a negative number.
  if (stored <= 0) LOG(WARNING) << "Invalid, AF Sensitivity Data is " << stored << " (not greater than 0)";
  return stored;
}

}  // namespace

StatusOr<AutoFocusCalibration> ParseFocusCalibration(const FocusCalibrationLayout& layout, EepromImage image) {
  // The infinity-up code opens the block, so its offset is also where the checksummed range
  // starts.
  if (layout.infinity_up_offset != 0) {
    LogChecksumVerdict(image, ChecksumSpec::UpTo(layout.infinity_up_offset, layout.checksum_offset), "focus data",
                       "Focus data");
  }
  EepromReader reader(image, "Focus");
  AutoFocusCalibration c = {.infinity_up_dac = reader.SignedWord(layout.infinity_up_offset),
                            .macro_up_dac = reader.SignedWord(layout.macro_up_offset),
                            .infinity_forward_dac = reader.SignedWord(layout.infinity_forward_offset),
                            .macro_forward_dac = reader.SignedWord(layout.macro_forward_offset),
                            .infinity_down_dac = reader.SignedWord(layout.infinity_down_offset),
                            .macro_down_dac = reader.SignedWord(layout.macro_down_offset),
                            .af_sensitivity = ParseSensitivity(layout, reader),
                            .dac_um_fit = ParseFit(layout, reader)};
  // Needs the six codes above and must precede the temperatures, which are picked by the same
  // posture. If none was programmed, both selected codes become 0.
  const FocusPosture posture = ChoosePosture(c);
  c.infinity_select_dac = ByPosture(posture, 0, c.infinity_up_dac, c.infinity_forward_dac, c.infinity_down_dac);
  c.macro_select_dac = ByPosture(posture, 0, c.macro_up_dac, c.macro_forward_dac, c.macro_down_dac);
  if (layout.image_sensor_temperature) {
    c.image_sensor_temperature = ParseRecordedTemperature(image, reader, *layout.image_sensor_temperature, posture);
  }
  if (layout.actuator_temperature) {
    c.actuator_temperature = ParseRecordedTemperature(image, reader, *layout.actuator_temperature, posture);
  }
  return reader.Finish(c);
}

}  // namespace rezaz
