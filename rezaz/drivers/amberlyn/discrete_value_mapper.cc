#include "rezaz/drivers/amberlyn/discrete_value_mapper.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

// A blank EEPROM has the same code for every stop, which would leave the iris where it is.
bool DistinguishesStops(const AmberlynCalibration& calibration) {
  const auto& stops = calibration.value_to_dac;
  const auto code = [](const auto& stop) { return std::pair(stop.second.dac_opening, stop.second.dac_closing); };
  return stops.size() == 1 || std::ranges::adjacent_find(stops, std::ranges::not_equal_to(), code) != stops.end();
}

}  // namespace

DiscreteValueMapper::DiscreteValueMapper(std::map<float, AmberlynDacCodes> stops, bool directional)
    : stops_(std::move(stops)), directional_(directional) {
  CHECK(!stops_.empty());
}

AmberlynDacCodes DiscreteValueMapper::InUse(AmberlynDacCodes codes) const {
  const uint32_t middle = (uint64_t{codes.dac_opening} + codes.dac_closing) / 2;
  return endpoint_mode_ ? codes : AmberlynDacCodes{middle, middle};
}

StatusOr<uint32_t> DiscreteValueMapper::ValueToDac(float value, std::optional<float> previous_value) const {
  constexpr float kTolerance = 0.01F;
  for (const auto& [stop, codes] : stops_) {
    if (!(std::abs(stop - value) < kTolerance)) continue;
    const bool closes = directional_ && value >= previous_value.value_or(GetValueRange().first);
    return closes ? InUse(codes).dac_closing : InUse(codes).dac_opening;
  }
  return NotFoundErrorBuilder() << "Logical amberlyn value not found in LookUpTable: " << value;
}

float DiscreteValueMapper::DacToValue(uint32_t dac) const {
  const auto distance = [&](const auto& stop) {
    const AmberlynDacCodes codes = InUse(stop.second);
    return std::min(std::abs(int64_t{dac} - codes.dac_opening), std::abs(int64_t{dac} - codes.dac_closing));
  };
  return std::ranges::min_element(stops_, {}, distance)->first;
}

std::pair<uint32_t, uint32_t> DiscreteValueMapper::GetDacRange() const {
  std::pair<uint32_t, uint32_t> range = {UINT32_MAX, 0};
  for (const auto& [stop, codes] : stops_) {
    range = {std::min({range.first, codes.dac_opening, codes.dac_closing}),
             std::max({range.second, codes.dac_opening, codes.dac_closing})};
  }
  return range;
}

StatusOr<std::unique_ptr<DiscreteValueMapper>> MakeDiscreteValueMapper(
    AmberlynValueMapperType type, std::span<const std::pair<float, uint32_t>> fixed_mapping_value_dac,
    const AmberlynCalibration& calibration) {
  using enum AmberlynValueMapperType;
  if (!DistinguishesStops(calibration)) {
    LOG(INFO) << "Amberlyn calibration data is empty, fallback to fixed discrete value mapper.";
  } else if (type == kLookUpTable || type == kDirectionalLookUpTable) {
    return std::make_unique<DiscreteValueMapper>(calibration.value_to_dac, type == kDirectionalLookUpTable);
  } else if (type != kFixed) {
    return InvalidArgumentErrorBuilder() << "Unknown AmberlynValueMapper Type: " << static_cast<int>(type);
  }
  CHECK(!fixed_mapping_value_dac.empty());
  std::map<float, AmberlynDacCodes> stops;
  for (const auto& [value, dac] : fixed_mapping_value_dac) stops.try_emplace(value, AmberlynDacCodes{dac, dac});
  return std::make_unique<DiscreteValueMapper>(std::move(stops), /*directional=*/false);
}

}  // namespace rezaz
