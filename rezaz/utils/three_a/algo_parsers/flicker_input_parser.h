// Prepares one frame's input of flicker detection: the sums along its rows, and the timing that explains them.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/algorithms/z3a/parsed_inputs.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

struct FlickerParserInput {
  std::shared_ptr<rezaz_api::SensorPerFrameProperties> sensor_properties;
  std::shared_ptr<ExposureSet<std::shared_ptr<rezaz_api::ExposureStatistics>>> stats;
  uint64_t timestamp = 0;  // start of exposure, ns
};

// A subclass knows the layout of one chip. Calls may overlap.
class FlickerInputParser {
 public:
  virtual ~FlickerInputParser() = default;

  // InvalidArgument when the properties or the flicker statistics of the primary exposure are missing.
  StatusOr<std::shared_ptr<ParsedFlickerInput>> Parse(const FlickerParserInput& input, uint32_t caller_tag) const;

 protected:
  virtual StatusOr<std::vector<uint32_t>> ParseFlickerSamples(const rezaz_api::FlickerStatistics& stats) const = 0;
};

// How many samples would be read out in two frame periods, when a frame's `count` samples take the skew; 0 without
// skew.
int32_t CountSamplesInTwoFrames(const rezaz_api::SensorPerFrameProperties& properties, size_t count);

}  // namespace rezaz
