// The steps of the simulated image pipe that show in its picture, read from its registers: removal of noise, tone
// mapping, colour matrix, gamma, the conversion to YUV, and sharpening. The other blocks are only stored.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/row_loops/develop_rows.h"

namespace imaging_driver {

// Not thread-safe.
class ItpColors {
 public:
  // `tone_grid` is the table set that the registers select.
  void Read(const RegisterBank& itp, const RegisterBank& dns, const std::vector<uint32_t>& tone_grid);

  const DevelopSteps& steps() const { return steps_; }

 private:
  using Curve = std::array<int32_t, 65>;

  const NoiseFilter* ReadNoiseFilter(const RegisterBank& dns);
  const GammaTables* ReadGamma(const RegisterBank& itp);

  DevelopSteps steps_;
  NoiseFilter noise_filter_;
  std::array<Curve, 4> curves_{};  // red, green, blue and their common inputs, from which gamma_ was made
  std::unique_ptr<GammaTables> gamma_;
};

}  // namespace imaging_driver
