#pragma once

#include <array>
#include <cstddef>

#include "platform/algorithms/z3a/parsed_inputs.h"

namespace rezaz::z3a {

// Tells from a frame's histogram how the picture would look with `gain` times the exposure, or the light.
//
// A sensor's colours wash out one after the other, mostly green first. The last one tells how bright the others are.
//
// Nothing tells it where all colours are washed out, or where bright things have other colours than dark ones. With
// less exposure, such parts may be hardly brighter than they look and darken like the rest, or so much brighter that
// they stay white. So the caller says which share of them stays.
class ExposureForecast {
 public:
  // From the level `washed_out` on, pixels may be brighter than they look.
  ExposureForecast(const ParsedRgbyHistogram::Region& histogram, double washed_out);

  // Moves the pixels inside their bins towards that mean level, since one bin alone may hold all shadows.
  void AdjustTo(double mean_level);

  double count() const { return below_[kHeadroom * bins_].count; }  // of pixels; without any, there is nothing to tell
  double Mean(double gain, double staying = 1) const;
  double WhiteShare(double gain, double staying = 1) const;

  // By how much the pixels of both pictures differ, ordered by brightness, if this one gets `gain` times the light.
  double Difference(double gain, const ExposureForecast& other) const;

 private:
  static constexpr size_t kMostBins = 512;
  static constexpr size_t kHeadroom = 2;  // times full scale, beyond which no other colour shows much

  struct Pixels {
    double sum = 0;
    double count = 0;
  };

  Pixels Below(double level) const;

  size_t bins_;
  double bin_width_;
  double washed_out_;
  double shift_ = 0;  // from the middle of the bins

  // The lower edge of each bin. Those from full scale on hold what another colour tells.
  std::array<Pixels, kHeadroom * kMostBins + 1> below_;
};

}  // namespace rezaz::z3a
