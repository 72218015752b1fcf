// Steadies the projections and the finished tables of the later versions. The first frames are averaged evenly, so that
// a camera that has just started is right at once; then the tuned gain takes over.
#pragma once

#include <algorithm>

#include "rezaz_iq/davad/davad_impl.h"

namespace rezaz::davad {

class TemporalFilter {
 public:
  // Once a frame, before Filter. `tuned_gain` is the share of a change to follow once settled.
  void Advance(const PerRatio<float>& measured, float tuned_gain, Duration exposure_time, const DavadParams& params) {
    gain_ = 1;
    if (params.enable_temporal_filter) {
      const float seconds = std::max<float>(ToDoubleSeconds(exposure_time), kShortestFrameSeconds);
      history_seconds_ = seconds + history_seconds_ * (1 - tuned_gain);
      gain_ = std::max(tuned_gain, seconds / history_seconds_);
    }
    for (int i : {0, 1}) projections_[i] += (measured[i] - projections_[i]) * gain_;
  }

  const LscGainTables& Filter(const LscGainTables& tables) {
    if (tables_[0].size() == 0 || gain_ == 1) return tables_ = tables;
    for (size_t i = 0; i < tables.size(); ++i) tables_[i] += gain_ * (tables[i] - tables_[i]);
    return tables_;
  }

  const PerRatio<float>& projections() const { return projections_; }
  float gain() const { return gain_; }

 private:
  static constexpr float kShortestFrameSeconds = 0.033f;

  float gain_ = 1;
  float history_seconds_ = 0;
  PerRatio<float> projections_ = {};
  LscGainTables tables_;
};

}  // namespace rezaz::davad
