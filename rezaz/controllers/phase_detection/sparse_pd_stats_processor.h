// Reads what a sparse phase-detection sensor says of its windows, and turns each disparity into a defocus by the
// module's calibration.
#pragma once

#include <span>
#include <vector>

#include "rezaz/controllers/phase_detection/phase_detection_types.h"

namespace rezaz {

class SparsePdStatsProcessor {
 public:
  static constexpr size_t kMostWindows = 8;

  // The normal DCC maps must be there.
  explicit SparsePdStatsProcessor(PhaseDetectionSpec spec);

  // A value for each window. Fails for a buffer, a number of windows or a calibration that does not fit. A window whose
  // centre lies in the last row or column of the calibrated grid has no neighbours to interpolate with: its value is 0,
  // without confidence.
  StatusOr<std::vector<rezaz_api::PdafDefocusValue>> Process(const Image& image,
                                                             std::span<const rezaz_api::PdafRoi> rois) const;

 private:
  struct Window;

  Status CheckCalibration() const;
  Window Unpack(const uint8_t* record, const rezaz_api::PdafRoi& roi) const;
  rezaz_api::PdafDefocusValue ComputeDefocus(const Window& window) const;
  void LogWindows(std::span<const uint8_t> buffer, std::span<const rezaz_api::PdafRoi> rois,
                  std::span<const Window> windows, std::span<const rezaz_api::PdafDefocusValue> results) const;

  const PhaseDetectionSpec spec_;
  const PdafDccData& dcc_;
  const Size dcc_cell_;  // pixels; 0 without a map
};

}  // namespace rezaz
