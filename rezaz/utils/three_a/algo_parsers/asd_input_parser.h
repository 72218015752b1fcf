// Prepares the input of scene detection: the mean colours of the frames of a batch, and the faces of the newest.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/algorithms/z3a/parsed_inputs.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// A subclass knows the layout of one chip.
class AsdInputParser {
 public:
  virtual ~AsdInputParser() = default;

  // Replaces `input.parsed_statistics`. Only frames whose number is a multiple of `frame_divisor` get a grid. Faces are
  // relative to the crop of the newest frame's YUV image, and absent without one. InvalidArgument without a frame.
  Status Parse(AsdControllerInput& input, const AsdConfigData& config, int32_t frame_divisor) const;

 protected:
  // Fills all of the grid, which is not initialised. InvalidArgument when the hardware's buffer cannot be read.
  virtual Status ParseBgGrid(const rezaz_api::CommonPixelGridStatistics& stats, AsdGrid& grid,
                             int32_t cell_count) const = 0;

 private:
  std::unique_ptr<ParsedSimpleStatistics> ParseBgStats(const AsdControllerInput& input, int32_t frame_divisor) const;
  std::unique_ptr<AsdGrid> ParseFrame(const AsdFrameInputs& frame, int32_t cell_count) const;
};

}  // namespace rezaz
