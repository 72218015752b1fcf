#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>

#include "platform/algorithms/z3a/exposure_meter.h"
#include "platform/algorithms/z3a/exposure_program.h"

namespace rezaz::z3a {

// What a scene needs.
struct UsualExposure {
  // With the compensation, in stops. One above 0 waits until the usual exposure is found, since a frame that it washes
  // out no longer tells what that would be.
  double With(double compensation) const { return total * std::exp2(is_found ? compensation : Waiting(compensation)); }
  static double Waiting(double compensation) { return std::min(compensation, 0.0); }

  double total = 10 * 8;  // ms times gain
  bool is_found = false;  // in this view
};

// Moves exposure to where the frames want it, by the usual exposure of each new view alone, so that nothing that came
// before leads it astray. Plain data, with which another lens can go on.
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
  // By which a view is recognised, as long as the exposure stays.
  struct View {
    bool IsLike(const View& other, double share = 1) const;

    double mean_level = 0;  // in stops, like the next
    double contrast = 0;
  };

  // What one frame tells, in stops.
  struct Wish {
    bool is_open() const;  // it does not tell one exposure

    // The exposures that may suit the scene.
    double least = -std::numeric_limits<double>::infinity();
    double most = std::numeric_limits<double>::infinity();

    double error = std::numeric_limits<double>::infinity();  // of its own exposure
    View view;
  };

  void NoticeFound(double exposure);
  bool IsStillFound(const Wish& wish, double measured, bool rests, bool is_current);
  bool IsSameView(double measured);

  std::array<Wish, 3> latest_;
  bool has_arrived_ = false;

  // Of the first frame that had its exposure, with the compensation.
  struct Reference {
    double measured = 0;
    View view;
  };
  std::optional<Reference> reference_;
  bool has_moved_ = false;  // the exposure, since a frame told the usual one

  static constexpr int kLeastPatience = 30;
  View calm_view_;
  int calm_frames_ = 0;            // that showed it, the latest
  int patience_ = kLeastPatience;  // so many of them until the usual exposure is looked for anew
  double last_found_ = 0;          // in stops
};

}  // namespace rezaz::z3a
