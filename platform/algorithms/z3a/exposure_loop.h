#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "platform/algorithms/z3a/exposure_meter.h"
#include "platform/algorithms/z3a/exposure_program.h"

namespace rezaz::z3a {

// What a scene needs.
struct UsualExposure {
  // With the compensation, in stops.
  double With(double compensation) const { return total * std::exp2(Applicable(compensation)); }
  double Applicable(double compensation) const { return std::min(compensation, most_compensation); }

  double total = 10 * 8;  // ms times gain
  // One above 0 washes more out. While that hides the usual exposure, it is taken back step by step.
  double most_compensation = 0;
};

// Moves exposure to where the frames want it, by the usual exposure alone, so that nothing that came before leads it
// astray. Plain data, with which another lens can go on.
class ExposureLoop {
 public:
  // What the sensor and the latest request allow.
  struct Limits {
    const ExposureProgram& program;
    ExposureProgram::FpsRange fps;
    double compensation = 0;  // stops
  };

  // Where exposure goes next by a frame that really had `frame_total`, in ms times gain.
  UsualExposure Follow(const UsualExposure& usual, double frame_total, const MeterReading& frame, const Limits& limits);

  // Whether the latest frames were exposed well, or as well as the sensor can.
  bool has_arrived() const { return has_arrived_; }

 private:
  // What one frame tells, in stops.
  struct Wish {
    // The exposures that may suit the scene.
    double least = -std::numeric_limits<double>::infinity();
    double most = std::numeric_limits<double>::infinity();

    double error = std::numeric_limits<double>::infinity();  // of its own exposure
  };

  std::array<Wish, 3> latest_;
  bool has_arrived_ = false;
  bool is_far_ = true;  // no frame has been exposed about right yet
};

}  // namespace rezaz::z3a
