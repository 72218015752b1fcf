#pragma once

#include <array>
#include <limits>

#include "platform/algorithms/z3a/exposure_meter.h"
#include "platform/algorithms/z3a/exposure_program.h"

namespace rezaz::z3a {

// Moves exposure to where the frames want it.
//
// The compensation stands beside it and counts in full. But a frame that it makes brighter than usual may be washed out
// and leave open what the usual exposure would be; then that stays as it is for as long as it may be right.
class ExposureLoop {
 public:
  // What the sensor and the latest request allow.
  struct Limits {
    const ExposureProgram& program;
    ExposureProgram::FpsRange fps;
    double compensation = 0;  // stops
  };

  // Where exposure goes next from `total`, without the compensation, by a frame that really had the exposure
  // `frame_total`. Both are in ms times gain.
  double Follow(double total, double frame_total, const MeterReading& frame, const Limits& limits);

  // Whether the latest frames were exposed well, or as well as the sensor can.
  bool has_arrived() const { return has_arrived_; }

 private:
  // What one frame wants, in stops.
  struct Wish {
    // The exposures that may suit the scene.
    double least = -std::numeric_limits<double>::infinity();
    double most = std::numeric_limits<double>::infinity();

    double error = std::numeric_limits<double>::infinity();  // of its own exposure
  };

  std::array<Wish, 3> latest_;
  bool has_arrived_ = false;
};

}  // namespace rezaz::z3a
