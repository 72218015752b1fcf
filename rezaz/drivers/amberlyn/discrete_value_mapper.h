// Converts between the f-numbers of an iris and the codes of its actuator. Each stop has two codes: one reaches it as
// the iris opens, the other as it closes.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <utility>

#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

enum class AmberlynValueMapperType : uint8_t {
  kFixed = 0,                   // the product's table, whatever the module's calibration says
  kLookUpTable = 1,             // the calibrated codes for opening
  kDirectionalLookUpTable = 2,  // the calibrated code for the direction of the move
};

// Not thread-safe.
// Nothing in this program calls GetDacRange, SetEndpointMode or IsEndpointMode.
class DiscreteValueMapper {
 public:
  // `stops` is not empty.
  DiscreteValueMapper(std::map<float, AmberlynDacCodes> stops, bool directional);

  // NotFound for a value that is no stop. Without a previous value the iris counts as open.
  StatusOr<uint32_t> ValueToDac(float value, std::optional<float> previous_value) const;
  float DacToValue(uint32_t dac) const;  // the nearest stop

  // Smallest and largest.
  std::pair<uint32_t, uint32_t> GetDacRange() const;
  std::pair<float, float> GetValueRange() const { return {stops_.begin()->first, stops_.rbegin()->first}; }

  // When off, both directions use the middle of a stop's two codes.
  void SetEndpointMode(bool on) { endpoint_mode_ = on; }
  bool IsEndpointMode() const { return endpoint_mode_; }

 private:
  AmberlynDacCodes InUse(AmberlynDacCodes codes) const;

  const std::map<float, AmberlynDacCodes> stops_;
  const bool directional_;
  bool endpoint_mode_ = true;
};

// Without a calibration, or with a blank one, the fixed table of f-numbers and codes serves, whatever the type.
StatusOr<std::unique_ptr<DiscreteValueMapper>> MakeDiscreteValueMapper(
    AmberlynValueMapperType type, std::span<const std::pair<float, uint32_t>> fixed_mapping_value_dac,
    const AmberlynCalibration& calibration);

}  // namespace rezaz
