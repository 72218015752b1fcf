/*
 * Turns the statistics buffers of the image processor into the structures that its callers work
 * with. The controller creates the parsers, and a parse that reads a buffer first has OpenBuffer
 * check the layout code and the mapping. Motion cells, flicker values and histograms are then
 * copied as they are, while exposure and colour grids are walked row by row with a
 * StatsGridReader. The parser's layout_, either pro or B0, supplies codes, offsets and cell sizes.
 * Calls for data that these parsers do not deliver end the process.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/z3a_parser/ruz_input_parsers.h"

#include <cstring>

#include "platform/processor/widest_vectors.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

using rezaz_api::CommonPixelGridStatistics;

// A wrong layout code ends the process, even if data is null, while an unmapped buffer is an error
// that the caller can handle.
StatusOr<const uint8_t*> OpenBuffer(rezaz_api::StatsBuffer buffer, int32_t layout_code) {
  if (buffer.layout != layout_code) LOG(FATAL) << "Buffer has unexpected format";
  if (buffer.data == nullptr) return InvalidArgumentError("Statistics buffer is not mapped");
  return buffer.data;
}

// Copies bytes as they are, so T must have the width and byte order of the stored values. The
// target's length alone decides how much is read.
template <typename T>
void CopyValues(const uint8_t* source, std::span<T> target) {
  // An empty span may have a null pointer, which memcpy must not get even for zero bytes.
  if (!target.empty()) std::memcpy(target.data(), source, target.size_bytes());
}

Status CopyMotionGrid(const rezaz_api::MotionMeteringStats& stats, const Z3aaStatsLayout& layout,
                      std::span<uint16_t> target_buffer) {
  ASSIGN_OR_RETURN(const uint8_t* window, OpenBuffer(stats.GetMotionMeteringStatsBuffer(), layout.motion_code));
  const size_t width = stats.GetGridWidth();
  const size_t height = stats.GetGridHeight();
  CHECK(target_buffer.size() >= width * height);
  // The buffer's rows are spaced by kMotionCells but the target is packed: with a width of 32, row
  // 2 lands at 64 to 95. Target cells beyond width * height are left alone.
  for (size_t row = 0; row < height; ++row)
    CopyValues(window + kMotionCells.Offset(0, row), target_buffer.subspan(row * width, width));
  return OkStatus();
}

Status CopyFlickerValues(const rezaz_api::FlickerStatistics& stats, const Z3aaStatsLayout& layout,
                         std::span<uint32_t> samples) {
  ASSIGN_OR_RETURN(const uint8_t* window, OpenBuffer(stats.GetFlickerStatsBuffer(), layout.grid_code));
  CopyValues(window + kFlickerValuesOffset, samples);
  return OkStatus();
}

// One colour channel of a row of cells, into the planes at the row's first region.
WIDEST_VECTORS void SplitRow(bool is_pro, size_t channel, const uint8_t* __restrict cells, size_t count,
                             int16_t dark_level, int16_t saturation, int32_t* __restrict sums,
                             uint16_t* __restrict counts, uint32_t* __restrict saturation_sums,
                             uint16_t* __restrict saturated_counts, uint16_t* __restrict dark_counts) {
  // Inlined for each layout, as only cells of a constant size are loaded side by side.
  const auto split = [=](const Z3aaStatsLayout& layout) {
    // The __restrict pointers promise the compiler that no plane overlaps another or the cells, so
    // callers must pass separate ones.
    for (size_t i = 0; i < count; ++i) {
      const auto stats = DecodeAeChannel(layout, cells + i * layout.ae_cells.cell_size, channel);
      // The hardware only counts dark and saturated pixels; each is taken to lie at its threshold.
      sums[i] = stats.sum + dark_level * stats.dark_count;
      // Dark pixels were added to the sum, so they are counted too. With a sum of 1000 over 10
      // pixels, 5 dark ones and a dark level of 64, the result is 1320 over 15.
      counts[i] = stats.pixel_count + stats.dark_count;
      // Saturated pixels are reported on their own and not added to sums or counts: 4 of them at a
      // level of 1023 give 4092 here.
      saturation_sums[i] = saturation * stats.saturated_count;
      saturated_counts[i] = stats.saturated_count;
      dark_counts[i] = stats.dark_count;
    }
  };
  is_pro ? split(kProStatsLayout) : split(kB0StatsLayout);
}

}  // namespace

std::unique_ptr<AeInputParser> RuzZ3aParserController::CreateAeInputParser(AeStatsWorkRecord* work_record) const {
  return std::make_unique<RuzAeInputParser>(work_record);
}

std::unique_ptr<AfInputParser> RuzZ3aParserController::CreateAfInputParser() const {
  return std::make_unique<RuzAfInputParser>();
}

std::unique_ptr<AwbInputParser> RuzZ3aParserController::CreateAwbInputParser() const {
  return std::make_unique<RuzAwbInputParser>();
}

std::unique_ptr<AsdInputParser> RuzZ3aParserController::CreateAsdInputParser() const {
  return std::make_unique<RuzAsdInputParser>();
}

std::unique_ptr<FlickerInputParser> RuzZ3aParserController::CreateFlickerInputParser() const {
  return std::make_unique<RuzFlickerInputParser>();
}

StatusOr<StatsGridReader> StatsGridReader::Open(rezaz_api::StatsBuffer buffer, int32_t layout_code,
                                                const CellArray& cells, size_t grid_size_offset, size_t num_regions) {
  ASSIGN_OR_RETURN(const uint8_t* window, OpenBuffer(buffer, layout_code));
  const auto [columns, rows] = LoadStatsValue<std::array<uint16_t, 2>>(window, grid_size_offset);
  // The reader walks the buffer by the grid size stored in it, so that is first checked against
  // the caller's count: 64x48 matches 3072 regions. The product is taken in size_t, as two large
  // 16-bit values could overflow an int.
  if (!cells.HoldsRegions(num_regions, columns) || size_t{columns} * rows != num_regions) {
    return InvalidArgumentErrorBuilder() << "Statistics buffer has a grid of " << columns << "x" << rows << " for "
                                         << num_regions << " regions";
  }
  return StatsGridReader(window, cells, num_regions, columns);
}

// Serves both RuzAwbInputParser and RuzAsdInputParser, which read the same cells and differ in
// what they fill from them.
StatusOr<StatsGridReader> StatsGridReader::OpenAwbGrid(const CommonPixelGridStatistics& stats,
                                                       const Z3aaStatsLayout& layout) {
  return Open(stats.GetAwbLscStatsBuffer(), layout.grid_code, layout.awb_cells, layout.grid_size,
              stats.GetNumRegions());
}

Status RuzAeInputParser::ParseMotionStats(const rezaz_api::MotionMeteringStats& stats,
                                          std::span<uint16_t> target_buffer) const {
  return CopyMotionGrid(stats, layout_, target_buffer);
}

Status RuzAeInputParser::ParseFlickerStats(const rezaz_api::FlickerStatistics& stats,
                                           std::span<uint32_t> samples) const {
  return CopyFlickerValues(stats, layout_, samples);
}

// Each vector must have its bin count set before the call, as its size decides how much is copied;
// an empty one stays empty.
Status RuzAeInputParser::ParseRgbyHistogram(const rezaz_api::RgbyHistogram& stats,
                                            ParsedRgbyHistogram::Region& histogram) const {
  ASSIGN_OR_RETURN(const uint8_t* window, OpenBuffer(stats.GetHistogramStatsBuffer(), kHistogramLayoutCode));
  // The rows follow the order of this list, with luma as row 3, the row that ParseLumaHistogram
  // reads.
  for (size_t channel = 0;
       std::vector<uint32_t> * bins : {&histogram.red, &histogram.green, &histogram.blue, &histogram.luma}) {
    CopyValues(window + kHistogramBins.Offset(0, channel++), std::span(*bins));
  }
  return OkStatus();
}

// The planes of the grid must already have room for all regions, as rows are written by index. If
// the buffer cannot be opened, the grid is unchanged.
Status RuzAeInputParser::ParseExposureGridStats(const CommonPixelGridStatistics& stats, int16_t dark_level,
                                                int16_t saturation, ParsedGridStats& grid) const {
  ASSIGN_OR_RETURN(const StatsGridReader reader,
                   StatsGridReader::Open(stats.GetAeStatsBuffer(), layout_.grid_code, layout_.ae_cells,
                                         layout_.grid_size, stats.GetNumRegions()));
  reader.ForEachRow([&](size_t first, const uint8_t* cells, size_t columns) {
    // A channel at a time, since all twenty planes would compete for the same cache sets.
    const auto split = [&](size_t channel, auto& sums, auto& counts, auto& saturated_counts, auto& dark_counts) {
      SplitRow(layout_.is_pro(), channel, cells, columns, dark_level, saturation, &sums[first], &counts[first],
               &grid.saturation_sums[channel][first], &saturated_counts[first], &dark_counts[first]);
    };
    // The number picks both the channel within a cell and the plane of saturation_sums, so each
    // must stay with its colour.
    split(0, grid.red_sum, grid.red_counts, grid.red_saturation_counts, grid.red_dark_counts);
    split(1, grid.gr_sum, grid.gr_counts, grid.gr_saturation_counts, grid.gr_dark_counts);
    split(2, grid.gb_sum, grid.gb_counts, grid.gb_saturation_counts, grid.gb_dark_counts);
    split(3, grid.blue_sum, grid.blue_counts, grid.blue_saturation_counts, grid.blue_dark_counts);
  });
  return OkStatus();
}

Status RuzAeInputParser::ParseXyDiffSums(const CommonPixelGridStatistics&, std::array<Plane<uint32_t>, 2>&) const {
  LOG(FATAL) << "Hardware format does not support diff sums.";
  return OkStatus();
}

StatusOr<std::vector<uint32_t>> RuzAfInputParser::ParseLumaHistogram(const rezaz_api::RgbyHistogram& stats) const {
  constexpr size_t kLumaRow = 3;
  ASSIGN_OR_RETURN(const uint8_t* window, OpenBuffer(stats.GetHistogramStatsBuffer(), kHistogramLayoutCode));
  std::vector<uint32_t> bins(stats.GetNumLumaBins());
  CopyValues(window + kHistogramBins.Offset(0, kLumaRow), std::span(bins));
  return bins;
}

StatusOr<std::unique_ptr<CdafCommonRecord>> RuzAfInputParser::ParseCdafCommonROIStats(
    const rezaz_api::CdafCommonStatistics& stats, const rezaz_api::CdafMetaDataV1&) const {
  RETURN_IF_ERROR(OpenBuffer(stats.GetCdafStatsBuffer(), layout_.grid_code).status());
  // An OK result with a null record: the buffer is checked but nothing is read from it, so callers
  // must test the pointer as well as the status.
  return nullptr;
}

Status RuzAfInputParser::ParseMotionMeteringStats(const rezaz_api::MotionMeteringStats& stats,
                                                  std::span<uint16_t> cells) const {
  return CopyMotionGrid(stats, layout_, cells);
}

Status RuzAfInputParser::ParseCdafRoiStats(const rezaz_api::CdafCommonStatistics&, int32_t,
                                           std::span<CdafRegionValues>) const {
  LOG(FATAL) << "Programming error. Unexpected function call";
  return OkStatus();
}

Status RuzAwbInputParser::ParseBgStats(const CommonPixelGridStatistics& grid_stats,
                                       ParsedAwbSimpleStatistics::Grid& grid) const {
  // Only the pro layout may come with extended data; with the other one it ends the process.
  if (!layout_.is_pro()) CHECK(!grid_stats.HasV2ExtendedData()) << "Found extended data when none was expected";
  ASSIGN_OR_RETURN(const StatsGridReader reader, StatsGridReader::OpenAwbGrid(grid_stats, layout_));
  // Comes after the reader is opened, so a rejected buffer leaves the grid as it was. The bytes
  // are cleared directly, so Grid has to stay a plain type without members that own memory.
  std::memset(&grid, 0, sizeof(grid));  // most of it stays empty
  if (layout_.is_pro()) {
    reader.FillPlanes(Sums(grid.block_a), Counts<kProStatsLayout>(grid));
  } else {
    reader.FillPlanes(Sums(grid.block_a), Counts<kB0StatsLayout>(grid));
  }
  return OkStatus();
}

Status RuzAwbInputParser::ParseWindowBgStats(const CommonPixelGridStatistics&, size_t,
                                             ParsedAwbSimpleStatistics::Grid&) const {
  LOG(FATAL) << "Not implemented but called.";
  return OkStatus();
}

Status RuzAsdInputParser::ParseBgGrid(const CommonPixelGridStatistics& stats, AsdGrid& grid, int32_t) const {
  if (!layout_.is_pro()) CHECK(!stats.HasV2ExtendedData()) << "Saw unexpected extended data";
  ASSIGN_OR_RETURN(const StatsGridReader reader, StatsGridReader::OpenAwbGrid(stats, layout_));
  if (layout_.is_pro()) {
    reader.FillPlanes(Means<kProStatsLayout>(grid));
  } else {
    reader.FillPlanes(Means<kB0StatsLayout>(grid));
  }
  // Unlike in ParseBgStats, nothing is cleared beforehand: the planes are overwritten and the
  // extension is reset here.
  grid.extension = {};
  return OkStatus();
}

StatusOr<std::vector<uint32_t>> RuzFlickerInputParser::ParseFlickerSamples(
    const rezaz_api::FlickerStatistics& stats) const {
  // Sized before the copy, which reads exactly as many values as the vector holds.
  std::vector<uint32_t> samples(stats.GetNumValues());
  RETURN_IF_ERROR(CopyFlickerValues(stats, layout_, samples));
  return samples;
}

}  // namespace rezaz
