#pragma once

#include <array>

#include "platform/algorithms/z3a/exposure_program.h"

namespace rezaz::z3a {

// Moves exposure to where the frames want it.
class ExposureLoop {
 public:
  struct Frame {
    double total = 0;      // the exposure that it had, in ms times gain
    double shortfall = 0;  // stops; see MeterReading
  };

  // What the sensor and the latest request allow.
  struct Limits {
    const ExposureProgram& program;
    ExposureProgram::FpsRange fps;
    double compensation = 0;  // stops
  };

  // Where exposure goes next from `total`. Neither contains the compensation.
  double Follow(double total, const Frame& frame, const Limits& limits);

  // Whether the last frame was exposed well, or as well as the sensor can.
  bool has_arrived() const { return has_arrived_; }

 private:
  std::array<double, 3> latest_wanted_ = {};  // stops, by each of the latest frames
  bool has_arrived_ = false;
};

}  // namespace rezaz::z3a
