#include "rezaz/drivers/sensors/common/exposure_registers.h"

#include <algorithm>

namespace rezaz {
namespace {

class ExposureWriter {
 public:
  ExposureWriter(const SensorSetup& setup, const SensorExposureSet& set, SensorProgram& program)
      : name_(setup.name), registers_(setup.registers), set_(set), program_(program) {}

  void AppendExposureRegisterSettings() const {
    const SensorRegisterExposure& exposure = set_.exposures.GetFirstExposure();
    if (registers_.HasWideRegisters()) {
      SetShift(registers_.frame_length_lshift, set_.frame_length_line_lshift);
      SetShift(registers_.coarse_integration_lshift, exposure.coarse_integration_time_lshift);
    }
    Set(registers_.exposure.digital_gain, exposure.digital_gain);
    Set(registers_.exposure.analog_gain, exposure.analog_gain);
    Set(registers_.exposure.coarse_integration, exposure.coarse_integration_time);
    Set(registers_.exposure.frame_length, set_.frame_length);
    if (!registers_.HasWideRegisters()) {
      SetShift(registers_.coarse_integration_lshift, exposure.coarse_integration_time_lshift);
    }
    program_.Set(set_.strobe_settings);
  }

  void AppendHdrRegisterSettings() const {
    const auto& [primary, mid, longest] = registers_.staggered;
    const uint64_t long_shift = set_.exposures.GetLastExposure().coarse_integration_time_lshift;
    if (!registers_.HasWideRegisters()) {
      Set(registers_.exposure.frame_length, set_.frame_length);
      SetExposure(primary, set_.exposures.GetFirstExposure());
      SetExposure(longest, set_.exposures.GetLastExposure());
      return SetShift(registers_.long_exposure_lshift, long_shift);
    }
    const bool is_hdr_registers_valid =
        registers_.long_exposure_lshift != kNoRegister && std::ranges::all_of(registers_.staggered, [](const auto& r) {
          return r.digital_gain.exists() && r.coarse_integration.exists();
        });
    CHECK(is_hdr_registers_valid) << name_ << " hdr register settings is not valid";
    SetShift(registers_.frame_length_lshift, set_.frame_length_line_lshift);
    Set(registers_.exposure.frame_length, set_.frame_length);
    SetShift(registers_.long_exposure_lshift, long_shift);
    if (!registers_.HasAnalogGainPerExposure()) {
      Set(registers_.exposure.analog_gain, set_.exposures.GetFirstExposure().analog_gain);
    }
    SetExposure(primary, set_.exposures.GetFirstExposure());
    if (set_.exposures.size() == 3) SetExposure(mid, set_.exposures.GetMiddleExposure());
    SetExposure(longest, set_.exposures.GetLastExposure());
  }

  void AppendMultiframeHdrRegisterSettings() const {
    CHECK(registers_.HasWideRegisters()) << name_
                                         << " unsupported sensor register bit depth: " << registers_.register_bits;
    const bool is_multiframe_hdr_registers_valid = std::ranges::all_of(registers_.multiframe, [](const auto& r) {
      return r.analog_gain.exists() && r.digital_gain.exists() && r.coarse_integration.exists() &&
             r.frame_length.exists();
    });
    CHECK(is_multiframe_hdr_registers_valid) << name_ << " hdr register settings is not valid";
    if (set_.frame_length_line_lshift != 0 || set_.exposures.GetLastExposure().coarse_integration_time_lshift != 0) {
      LOG(WARNING) << name_ << " long exposure not supported in multiframe Hdr.";
    }
    if (set_.exposures.size() == 3) LOG(WARNING) << name_ << " mid exposure not supported in multiframe Hdr.";
    const auto& [first, second] = registers_.multiframe;
    SetExposure(first, set_.exposures.GetFirstExposure());
    Set(first.frame_length, set_.first_frame_length);
    SetExposure(second, set_.exposures.GetLastExposure());
    Set(second.frame_length, set_.second_frame_length);
  }

 private:
  // A register that the sensor lacks is left out.
  void Set(const WideRegister& reg, uint64_t value) const {
    if (!reg.exists()) return;
    if (registers_.HasWideRegisters()) return program_.Set(reg.high, value & 0xFFFF);
    program_.Set(reg.high, value >> 8 & 0xFF);
    program_.Set(reg.low, value & 0xFF);
  }

  // The shift is the first byte of its register.
  void SetShift(uint64_t address, uint64_t shift) const {
    program_.Set(address, (shift & 0xFF) << (registers_.register_bits - 8));
  }

  void SetExposure(const ExposureRegisters& registers, const SensorRegisterExposure& exposure) const {
    Set(registers.analog_gain, exposure.analog_gain);
    Set(registers.digital_gain, exposure.digital_gain);
    Set(registers.coarse_integration, exposure.coarse_integration_time);
  }

  const std::string& name_;
  const SensorControlRegisters& registers_;
  const SensorExposureSet& set_;
  SensorProgram& program_;
};

}  // namespace

void AppendRegisterSettings(const SensorSetup& setup, const rezaz_api::SensorModeInfo& mode,
                            const SensorExposureSet& set, bool is_streaming, SensorProgram& program) {
  const bool hold = is_streaming || !setup.registers.no_group_hold_before_streaming;
  if (hold) program.Set(setup.registers.group_hold_start);
  const ExposureWriter writer(setup, set, program);
  if ((mode.post_process & rezaz_api::kPostProcessMultiframeHdr) != 0) {
    writer.AppendMultiframeHdrRegisterSettings();
  } else if (set.exposures.size() > 1) {
    writer.AppendHdrRegisterSettings();
  } else {
    writer.AppendExposureRegisterSettings();
  }
  if (hold) program.Set(setup.registers.group_hold_end);
}

}  // namespace rezaz
