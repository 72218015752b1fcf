#include "rezaz/silo/hardware/socs/ruz/controllers/z3a_parser/ruz_input_parsers.h"

#include <cstring>
#include <limits>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

using rezaz_api::CommonPixelGridStatistics;
using rezaz_api::RggbRegionStatsV2;

StatusOr<const uint8_t*> OpenBuffer(rezaz_api::StatsBuffer buffer, int32_t layout_code) {
  if (buffer.layout != layout_code) LOG(FATAL) << "Buffer has unexpected format";
  if (buffer.data == nullptr) return InvalidArgumentError("Statistics buffer is not mapped");
  return buffer.data;
}

template <typename T>
void CopyValues(const uint8_t* source, std::span<T> target) {
  if (!target.empty()) std::memcpy(target.data(), source, target.size_bytes());
}

Status CopyMotionGrid(const rezaz_api::MotionMeteringStats& stats, const Z3aaStatsLayout& layout,
                      std::span<uint16_t> target_buffer) {
  ASSIGN_OR_RETURN(const uint8_t* window, OpenBuffer(stats.GetMotionMeteringStatsBuffer(), layout.motion_code));
  const size_t width = stats.GetGridWidth();
  const size_t height = stats.GetGridHeight();
  CHECK(target_buffer.size() >= width * height);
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

// The layout and the channel are constants, as the loop runs over thousands of cells. A channel at a time: planes lie
// multiples of 2 KB apart, so that all twenty would compete for the same cache sets.
template <const Z3aaStatsLayout& kLayout, size_t kChannel>
void SplitChannel(const StatsGridReader& reader, int16_t dark_level, int16_t saturation, Plane<int32_t>& sums,
                  Plane<uint16_t>& counts, Plane<uint16_t>& saturated_counts, Plane<uint16_t>& dark_counts,
                  ParsedGridStats& grid) {
  reader.ForEachRegion([&](size_t region, const uint8_t* cell) {
    const rezaz_api::RggbRegionStatsV1::Channel channel = DecodeAeChannel(kLayout, cell, kChannel);
    // The hardware only counts dark and saturated pixels; each is taken to lie at its threshold.
    sums[region] = channel.sum + dark_level * channel.dark_count;
    counts[region] = channel.pixel_count + channel.dark_count;
    grid.saturation_sums[kChannel][region] = saturation * channel.saturated_count;
    saturated_counts[region] = channel.saturated_count;
    dark_counts[region] = channel.dark_count;
  });
}

template <const Z3aaStatsLayout& kLayout>
void SplitExposureGrid(const StatsGridReader& reader, int16_t dark, int16_t saturation, ParsedGridStats& grid) {
  SplitChannel<kLayout, 0>(reader, dark, saturation, grid.red_sum, grid.red_counts, grid.red_saturation_counts,
                           grid.red_dark_counts, grid);
  SplitChannel<kLayout, 1>(reader, dark, saturation, grid.gr_sum, grid.gr_counts, grid.gr_saturation_counts,
                           grid.gr_dark_counts, grid);
  SplitChannel<kLayout, 2>(reader, dark, saturation, grid.gb_sum, grid.gb_counts, grid.gb_saturation_counts,
                           grid.gb_dark_counts, grid);
  SplitChannel<kLayout, 3>(reader, dark, saturation, grid.blue_sum, grid.blue_counts, grid.blue_saturation_counts,
                           grid.blue_dark_counts, grid);
}

template <const Z3aaStatsLayout& kLayout>
void FillMeans(const StatsGridReader& reader, AsdGrid& grid) {
  reader.FillPlanes(std::array{grid.mean_r.data(), grid.mean_g.data(), grid.mean_b.data()}, [](const uint8_t* cell) {
    const RggbRegionStatsV2 sums = DecodeAwbCell(kLayout, cell);
    const float pixels = static_cast<int32_t>(sums.pixel_count);
    const float count = pixels < 1 ? std::numeric_limits<float>::infinity() : pixels;  // a cell without pixels is black
    return std::array{static_cast<int32_t>(sums.r) / count, static_cast<int32_t>(sums.gr + sums.gb) / (2 * count),
                      static_cast<int32_t>(sums.b) / count};
  });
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
  if (!cells.HoldsRegions(num_regions, columns) || size_t{columns} * rows != num_regions) {
    return InvalidArgumentErrorBuilder() << "Statistics buffer has a grid of " << columns << "x" << rows << " for "
                                         << num_regions << " regions";
  }
  return StatsGridReader(window, cells, num_regions, columns);
}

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

Status RuzAeInputParser::ParseRgbyHistogram(const rezaz_api::RgbyHistogram& stats,
                                            ParsedRgbyHistogram::Region& histogram) const {
  ASSIGN_OR_RETURN(const uint8_t* window, OpenBuffer(stats.GetHistogramStatsBuffer(), kHistogramLayoutCode));
  for (size_t channel = 0;
       std::vector<uint32_t> * bins : {&histogram.red, &histogram.green, &histogram.blue, &histogram.luma}) {
    CopyValues(window + kHistogramBins.Offset(0, channel++), std::span(*bins));
  }
  return OkStatus();
}

Status RuzAeInputParser::ParseExposureGridStats(const CommonPixelGridStatistics& stats, int16_t dark_level,
                                                int16_t saturation, ParsedGridStats& grid) const {
  ASSIGN_OR_RETURN(const StatsGridReader reader,
                   StatsGridReader::Open(stats.GetAeStatsBuffer(), layout_.grid_code, layout_.ae_cells,
                                         layout_.grid_size, stats.GetNumRegions()));
  const auto split = layout_.is_pro() ? SplitExposureGrid<kProStatsLayout> : SplitExposureGrid<kB0StatsLayout>;
  split(reader, dark_level, saturation, grid);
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
  if (!layout_.is_pro()) CHECK(!grid_stats.HasV2ExtendedData()) << "Found extended data when none was expected";
  ASSIGN_OR_RETURN(const StatsGridReader reader, StatsGridReader::OpenAwbGrid(grid_stats, layout_));
  if (!grid_stats.HasV2ExtendedData()) std::memset(&grid, 0, sizeof(grid));  // most of it stays empty
  FillSums(reader, offsetof(RggbRegionStatsV2, r), grid.block_a);
  reader.FillPlanes(std::array{grid.block_a.pixel_count, grid.block_b.pixel_count, grid.block_c.pixel_count},
                    [&](const uint8_t* cell) {
                      const RggbRegionStatsV2 stats = DecodeAwbCell(layout_, cell);
                      return std::array{stats.pixel_count, stats.dark_pixel_count, stats.saturated_pixel_count};
                    });
  return OkStatus();
}

Status RuzAwbInputParser::ParseWindowBgStats(const CommonPixelGridStatistics&, size_t,
                                             ParsedAwbSimpleStatistics::Grid&) const {
  LOG(FATAL) << "Not implemented but called.";
  return OkStatus();
}

Status RuzAsdInputParser::ParseBgGrid(const CommonPixelGridStatistics& stats, AsdGrid& grid, int32_t) const {
  const bool has_extended_data = stats.HasV2ExtendedData();
  if (!layout_.is_pro()) CHECK(!has_extended_data) << "Saw unexpected extended data";
  ASSIGN_OR_RETURN(const StatsGridReader reader, StatsGridReader::OpenAwbGrid(stats, layout_));
  const auto fill = layout_.is_pro() ? FillMeans<kProStatsLayout> : FillMeans<kB0StatsLayout>;
  fill(reader, grid);
  if (!has_extended_data) grid.extension = {};
  return OkStatus();
}

StatusOr<std::vector<uint32_t>> RuzFlickerInputParser::ParseFlickerSamples(
    const rezaz_api::FlickerStatistics& stats) const {
  std::vector<uint32_t> samples(stats.GetNumValues());
  RETURN_IF_ERROR(CopyFlickerValues(stats, layout_, samples));
  return samples;
}

}  // namespace rezaz
