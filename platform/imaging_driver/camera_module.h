// The camera modules of the simulated machine: how each is built, and the state that its peripherals put it in.
#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <optional>
#include <string_view>

#include "platform/imaging_driver/eeprom_layout.h"
#include "platform/imaging_driver/row_loops/bayer_order.h"
#include "platform/imaging_driver/sensor_registers.h"

namespace imaging_driver {

inline constexpr int kBlackLevel = 64;
inline constexpr int kWhiteLevel = 1023;

enum class PhaseDetection { kNone, kDual, kSparse, kQuad };

// The defaults are those of the tablet's modules.
struct CameraModuleSpec {
  std::string_view sensor;  // device names
  std::string_view eeprom;
  int vsync_id = 0;  // of the phone's sensor that reports when this one starts a frame; 0: there is none
  int link = 0;
  bool faces_rear = true;  // as the flash does
  int array_width = 3280;
  int array_height = 2464;
  float pixel_pitch_um = 1.12f;
  BayerOrder bayer_order = kBggr;  // of its pictures, in whichever direction their rows are read
  float focal_length_um = 2510;
  // At 1 the scene's picture fills the array. Lenses behind one camera differ in it as in their focal lengths, each
  // measured in widths of its own array.
  float magnification = 1;
  std::array<int, 4> black_levels = {kBlackLevel, kBlackLevel, kBlackLevel, kBlackLevel};  // B, Gb, Gr, R
  PhaseDetection phase_detection = PhaseDetection::kNone;
  float closest_diopters = 0;    // to which the actuator can focus, calibrated in the EEPROM; 0: there is none
  bool has_aperture = false;     // its calibration is in the EEPROM
  bool corrects_pixels = false;  // the sensor itself, by what the factory measured and wrote into the EEPROM
  SensorRegisters registers = {};
  EepromLayout eeprom_layout = {};

  float FocalLengthInPixels() const { return focal_length_um / pixel_pitch_um; }
  bool has_actuator() const { return closest_diopters > 0; }

  // In dioptres, after this share of the lens's way from infinity to the closest focus. Near that, a longer focal
  // length needs less of the way for a dioptre.
  float FocusAfter(float way) const {
    return way * closest_diopters / (1 - focal_length_um * 1e-6F * closest_diopters * (1 - way));
  }
};

// A module without a part leaves its member empty, which changes no pixel.
struct LensState {
  std::optional<float> focus_diopters;
  std::optional<float> f_number;
  bool stabilising = false;  // the OIS is neither off nor in standby
};

// The models of actuator, aperture and OIS set the state, and the sensor reads it as each frame starts. Thread-safe.
class CameraModule {
 public:
  explicit CameraModule(const CameraModuleSpec& spec) : spec_(spec) {}

  const CameraModuleSpec& spec() const { return spec_; }
  LensState lens() const { return {focus_diopters_, f_number_, stabilising_}; }

  void SetFocus(float diopters) { focus_diopters_ = diopters; }
  void SetFNumber(float f_number) { f_number_ = f_number; }
  void SetStabilising(bool on) { stabilising_ = on; }

 private:
  const CameraModuleSpec spec_;
  std::atomic<std::optional<float>> focus_diopters_;
  std::atomic<std::optional<float>> f_number_;
  std::atomic<bool> stabilising_ = false;
};

// In pixels of the active array, to the right and down.
struct ImageShift {
  double x = 0;
  double y = 0;
};

// How far the hand's shake has moved the picture at a boot time, and what a working OIS sets against that.
ImageShift ShakeShift(float focal_length_pixels, std::chrono::nanoseconds boot_time);
ImageShift OisOffset(ImageShift shake);

}  // namespace imaging_driver
