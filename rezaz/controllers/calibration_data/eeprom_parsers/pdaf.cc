/*
 * Turns each layout into one record of gain maps and DCC maps. It logs the checksum verdicts,
 * decides for each distance whether golden data goes in, reads the module's own maps and only then
 * lays the golden ones over them. That order matters, as replacing only the offsets needs the
 * module's maps to be there already. A bad checksum stops nothing here, but an illegal gain value
 * size ends the parse with an error.
 */
#include "rezaz/controllers/calibration_data/eeprom_parsers/pdaf.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

using GoldenByDistance = std::map<PdafDccDistance, const GoldenDccData*>;

// The result points into layouts, which must outlive it. A type without golden data gives an empty
// map, and two golden entries for one distance end the program.
GoldenByDistance FindGoldenData(const PdafCalibrationLayouts& layouts, PdDataType type) {
  const auto* list = std::get_if<0>(&layouts.golden_dcc);
  if (const auto* by_type = std::get_if<1>(&layouts.golden_dcc)) {
    if (!by_type->contains(type)) return {};
    list = &by_type->at(type);
  }
  GoldenByDistance golden_constants_per_distance;
  for (const GoldenDccData& golden_data : *list) {
    CHECK(!golden_constants_per_distance.contains(golden_data.data.distance))
        << "Found duplicate golden data for distance " << golden_data.data.distance;
    golden_constants_per_distance[golden_data.data.distance] = &golden_data;
  }
  return golden_constants_per_distance;
}

// Maps each distance to whether golden data goes in. For kReplaceIfErased the first four bytes of
// the slope map decide, which are its first two 16-bit slopes: only if both are 0xFFFF does the
// map count as erased.
std::map<PdafDccDistance, bool> PlanReplacements(const PdafCalibrationLayout& layout, const GoldenByDistance& golden,
                                                 EepromReader& reader) {
  using enum GoldenReplacementStrategy;
  std::map<PdafDccDistance, bool> replace_dcc;
  for (const PdafDccOffsets& dcc_offset : layout.dcc_offsets) {
    CHECK(!replace_dcc.contains(dcc_offset.distance))
        << "Found duplicate dcc offset data for distance " << dcc_offset.distance;
    const auto found = golden.find(dcc_offset.distance);
    const GoldenReplacementStrategy strategy = found == golden.end() ? kNone : found->second->replacement_strategy;
    replace_dcc[dcc_offset.distance] = strategy == kReplaceIfErased
                                           ? reader.ReadEepromValue<uint32_t>(dcc_offset.slope_map_offset) == 0xFFFFFFFF
                                           : strategy != kNone;
  }
  // Adds the distances that the layout lacks and leaves the planned ones alone. Each golden
  // distance now has a key, which the at() in ParseOneLayout relies on.
  for (const auto& [distance, data] : golden) replace_dcc.try_emplace(distance, true);
  return replace_dcc;
}

Status ReadGainMaps(const PdafCalibrationLayout& layout, MirrorFlipMode mode, EepromReader& reader,
                    PdafCalibration& result) {
  const int32_t width = result.gain_map_width = layout.gain_map_width;
  const int32_t height = result.gain_map_height = layout.gain_map_height;
  result.gain_map_tag = layout.gain_map_tag;
  // The value size matters only when there are cells to read: with a size of 4 a 0 by 0 map passes
  // and a 2 by 2 map fails.
  if (width > 0 && height > 0 && layout.gain_value_size != 1 && layout.gain_value_size != 2) {
    return InternalError("Illegal PDAF gain value size.");
  }
  // mode is this method's own copy, so the DCC maps keep their orientation.
  if (!layout.orient_gain_maps) mode = MirrorFlipMode::kNone;
  const auto read = layout.gain_value_size == 1 ? &EepromReader::Grid<uint8_t> : &EepromReader::Grid<uint16_t>;
  result.left_gain_map = (reader.*read)(layout.left_gain_map_offset, width, height, mode, layout.gain_map_divisor);
  result.right_gain_map = (reader.*read)(layout.right_gain_map_offset, width, height, mode, layout.gain_map_divisor);
  return OkStatus();
}

PdafDccData ReadDccMaps(const PdafCalibrationLayout& layout, const PdafDccOffsets& offsets, MirrorFlipMode mode,
                        EepromReader& reader) {
  // The second argument only carries the type: the offset map holds signed words, the other maps
  // unsigned ones.
  const auto read = [&]<typename IntType>(int64_t offset, IntType) {
    return reader.Grid<IntType>(offset, layout.dcc_map_width, layout.dcc_map_height, mode, layout.dcc_divisor);
  };
  PdafDccData dcc = {.map_width = static_cast<uint32_t>(layout.dcc_map_width),
                     .map_height = static_cast<uint32_t>(layout.dcc_map_height),
                     .slope = read(offsets.slope_map_offset, uint16_t{})};
  if (offsets.offset_map_offset != 0) dcc.offset = read(offsets.offset_map_offset, int16_t{});
  if (offsets.error_map_offset != 0) dcc.error = read(offsets.error_map_offset, uint16_t{});
  if (offsets.intercept_map_offset != 0) dcc.intercept = read(offsets.intercept_map_offset, uint16_t{});
  return dcc;
}

void ReplaceWithGolden(const GoldenDccData& golden, float divisor, PdafCalibration& result) {
  const PdafDccDistance distance = golden.data.distance;
  LOG(INFO) << "Replacing DCC " << distance << " with golden data.";
  // Reached when the layout lacks the distance, since PlanReplacements then plans a replacement
  // whatever the strategy is.
  if (golden.replacement_strategy == GoldenReplacementStrategy::kNone) {
    LOG(ERROR) << "Attempted to add golden data with replacement strategy kNone. Distance: " << distance
               << ". Will skip.";
    return;
  }
  // A copy, as the golden data is const and may serve several layouts. Its values are still in
  // EEPROM units and are scaled here: a slope of 1 with a divisor of 4 becomes 0.25.
  PdafDccData maps = golden.data.maps;
  for (std::vector<float>* map : {&maps.slope, &maps.offset, &maps.error, &maps.intercept}) {
    for (float& value : *map) value /= divisor;
  }
  // The module's slope, error and intercept stay in this case. If the module has no maps for the
  // distance, there is nothing to keep and the whole golden set goes in.
  if (golden.replacement_strategy == GoldenReplacementStrategy::kReplaceOffsetOnly && result.dcc.contains(distance)) {
    LOG(INFO) << "PDAF DCC " << distance << " only offset data will be replaced with golden data.";
    result.dcc[distance].offset = std::move(maps.offset);
  } else {
    result.dcc[distance] = std::move(maps);
  }
}

StatusOr<PdafCalibration> ParseOneLayout(const PdafCalibrationLayouts& layouts, EepromImage image,
                                         const PdafCalibrationLayout& layout) {
  LogChecksumVerdict(image, layout.checksum, "PDAF data", "PDAF data");
  for (const PdafDccOffsets& offsets : layout.dcc_offsets) {
    LogChecksumVerdict(image, offsets.checksum, "PDAF DCC data", "PDAF DCC data");
  }
  EepromReader reader(image, "PDAF");
  const GoldenByDistance golden = FindGoldenData(layouts, layout.pd_data_type);
  const std::map<PdafDccDistance, bool> replace_dcc = PlanReplacements(layout, golden, reader);

  PdafCalibration result = {.pd_data_type = layout.pd_data_type};
  if (layout.has_gain_maps) RETURN_IF_ERROR(ReadGainMaps(layout, layouts.mirror_flip_mode, reader, result));
  for (const PdafDccOffsets& offsets : layout.dcc_offsets) {
    result.dcc[offsets.distance] = ReadDccMaps(layout, offsets, layouts.mirror_flip_mode, reader);
  }
  for (const auto& [distance, data] : golden) {
    if (replace_dcc.at(distance)) ReplaceWithGolden(*data, layout.dcc_divisor, result);
  }
  return reader.Finish(std::move(result));
}

}  // namespace

StatusOr<std::vector<PdafCalibration>> ParsePdafCalibration(const PdafCalibrationLayouts& layouts, EepromImage image) {
  std::vector<PdafCalibration> records;
  for (const PdafCalibrationLayout& layout : layouts.layouts) {
    ASSIGN_OR_RETURN(records.emplace_back(), ParseOneLayout(layouts, image, layout));
  }
  return records;
}

}  // namespace rezaz
