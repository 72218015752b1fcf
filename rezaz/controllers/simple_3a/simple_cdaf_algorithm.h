#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/api/statistics/cdaf_statistics.h"

namespace rezaz {

// Finds the sharpest lens position for SimpleAutoFocusController by sweeping from 0 (closest) to 1 (infinity) and
// measuring the contrast of the first region at each step. Not thread-safe.
class SimpleCdafAlgorithm {
 public:
  // Whether the frame is about as sharp as the best of the last completed sweep.
  bool IsInFocus(const rezaz_api::CdafCommonStatistics& stats) const;
  bool IsSweepDone() const { return !sweeping_; }

  // Forgets what was measured and gives the first position. The sweep runs from the next ProcessFrame() on.
  float StartSweep();

  // Gives the position to move to: the next one of the sweep, which it starts if need be, and at its end the sharpest.
  float ProcessFrame(const rezaz_api::CdafCommonStatistics& stats, float lens_position);

  void Reset();

 private:
  struct Measurement {
    float position;
    int64_t focus_value;
  };

  float MoveTo(float position);
  float FinishSweep();

  std::vector<Measurement> measurements_;
  std::optional<int64_t> peak_focus_value_;
  bool sweeping_ = false;
  float target_ = 0;
  int32_t frames_to_arrive_ = 0;
  int32_t frames_to_skip_ = 0;
};

}  // namespace rezaz
