// The 3A input parsers that read the statistics engine's buffers directly, for speed. They serve B0 as they stand; the
// Pro parsers give them another layout and add what only Pro measures. A buffer of another layout is fatal.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "rezaz/controllers/z3a_parser/z3a_parser_controller.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_stats_layout.h"

namespace rezaz {

class RuzZ3aParserController final : public Z3aParserController {
 public:
  std::unique_ptr<AeInputParser> CreateAeInputParser(AeStatsWorkRecord* work_record) const override;
  std::unique_ptr<AfInputParser> CreateAfInputParser() const override;
  std::unique_ptr<AwbInputParser> CreateAwbInputParser() const override;
  std::unique_ptr<AsdInputParser> CreateAsdInputParser() const override;
  std::unique_ptr<FlickerInputParser> CreateFlickerInputParser() const override;
};

// A buffer whose header has been found to keep all regions inside it.
class StatsGridReader {
 public:
  // InvalidArgument when the buffer is not mapped or its header names a grid that is impossible or not the expected
  // one.
  static StatusOr<StatsGridReader> Open(rezaz_api::StatsBuffer buffer, int32_t layout_code, const CellArray& cells,
                                        size_t grid_size_offset, size_t num_regions);
  static StatusOr<StatsGridReader> OpenAwbGrid(const rezaz_api::CommonPixelGridStatistics& stats,
                                               const Z3aaStatsLayout& layout);

  // Calls visit(region, cell).
  template <typename Visitor>
  void ForEachRegion(Visitor visit) const {
    cells_.ForEachRegion(window_, num_regions_, columns_, visit);
  }

  // Gives each cell to `decode`, which returns an array with a value for each plane. Where a plane has no region, it
  // gets zeros.
  template <typename Value, size_t kPlanes, typename Decoder>
  void FillPlanes(const std::array<Value*, kPlanes>& planes, Decoder decode) const {
    // The compiler transposes a block of cells in registers. Where one reaches beyond the last column, the next row or
    // the zeros write over it.
    constexpr size_t kBlock = 4;
    static_assert(kMaxRegions % kBlock == 0);
    const StatsGridReader grid = *this;  // which no write to a plane can change
    for (size_t first = 0, row = 0; first < grid.num_regions_; first += grid.columns_, ++row) {
      const uint8_t* cell = grid.window_ + grid.cells_.Offset(0, row);
      for (size_t column = 0; column < grid.columns_; column += kBlock) {
        Value block[kPlanes][kBlock];
        for (size_t i = 0; i < kBlock; ++i, cell += grid.cells_.cell_size) {
          const auto values = decode(cell);
          for (size_t k = 0; k < kPlanes; ++k) block[k][i] = values[k];
        }
        for (size_t k = 0; k < kPlanes; ++k) std::memcpy(planes[k] + first + column, block[k], sizeof(block[k]));
      }
    }
    for (Value* plane : planes) std::fill(plane + num_regions_, plane + kMaxRegions, Value());
  }

 private:
  StatsGridReader(const uint8_t* window, const CellArray& cells, size_t num_regions, size_t columns)
      : window_(window), cells_(cells), num_regions_(num_regions), columns_(columns) {}

  const uint8_t* window_;
  CellArray cells_;
  size_t num_regions_;
  size_t columns_;
};

class RuzAeInputParser : public AeInputParser {
 public:
  explicit RuzAeInputParser(AeStatsWorkRecord* work_record, const Z3aaStatsLayout& layout = kB0StatsLayout)
      : AeInputParser(work_record), layout_(layout) {}

 protected:
  Status ParseMotionStats(const rezaz_api::MotionMeteringStats& stats,
                          std::span<uint16_t> target_buffer) const override;
  Status ParseFlickerStats(const rezaz_api::FlickerStatistics& stats, std::span<uint32_t> samples) const override;
  Status ParseRgbyHistogram(const rezaz_api::RgbyHistogram& stats,
                            ParsedRgbyHistogram::Region& histogram) const override;
  Status ParseExposureGridStats(const rezaz_api::CommonPixelGridStatistics& stats, int16_t dark_level,
                                int16_t saturation, ParsedGridStats& grid) const override;
  Status ParseXyDiffSums(const rezaz_api::CommonPixelGridStatistics& stats,
                         std::array<Plane<uint32_t>, 2>& sums) const override;

 private:
  const Z3aaStatsLayout& layout_;
};

class RuzAfInputParser : public AfInputParser {
 public:
  explicit RuzAfInputParser(const Z3aaStatsLayout& layout = kB0StatsLayout) : layout_(layout) {}

  StatusOr<std::vector<uint32_t>> ParseLumaHistogram(const rezaz_api::RgbyHistogram& stats) const override;

 protected:
  StatusOr<std::unique_ptr<CdafCommonRecord>> ParseCdafCommonROIStats(
      const rezaz_api::CdafCommonStatistics& stats, const rezaz_api::CdafMetaDataV1& metadata) const override;
  Status ParseMotionMeteringStats(const rezaz_api::MotionMeteringStats& stats,
                                  std::span<uint16_t> cells) const override;
  Status ParseCdafRoiStats(const rezaz_api::CdafCommonStatistics& stats, int32_t values_per_region,
                           std::span<CdafRegionValues> regions) const override;

 private:
  const Z3aaStatsLayout& layout_;
};

class RuzAwbInputParser : public AwbInputParser {
 public:
  explicit RuzAwbInputParser(const Z3aaStatsLayout& layout = kB0StatsLayout)
      : AwbInputParser(/*allow_skip_at_60fps=*/!layout.is_pro()), layout_(layout) {}

 protected:
  Status ParseBgStats(const rezaz_api::CommonPixelGridStatistics& grid_stats,
                      ParsedAwbSimpleStatistics::Grid& grid) const override;
  Status ParseWindowBgStats(const rezaz_api::CommonPixelGridStatistics& grid_stats, size_t window_index,
                            ParsedAwbSimpleStatistics::Grid& grid) const override;

  // The sums r, gr, gb, b at `offset` in each cell.
  static void FillSums(const StatsGridReader& reader, size_t offset, ParsedAwbSimpleStatistics::Block& block) {
    reader.FillPlanes(std::array{block.red, block.green_red, block.green_blue, block.blue},
                      [=](const uint8_t* cell) { return LoadStatsValue<std::array<int32_t, 4>>(cell, offset); });
  }

 private:
  const Z3aaStatsLayout& layout_;
};

class RuzAsdInputParser : public AsdInputParser {
 public:
  explicit RuzAsdInputParser(const Z3aaStatsLayout& layout = kB0StatsLayout) : layout_(layout) {}

 protected:
  Status ParseBgGrid(const rezaz_api::CommonPixelGridStatistics& stats, AsdGrid& grid,
                     int32_t cell_count) const override;

 private:
  const Z3aaStatsLayout& layout_;
};

class RuzFlickerInputParser : public FlickerInputParser {
 public:
  explicit RuzFlickerInputParser(const Z3aaStatsLayout& layout = kB0StatsLayout) : layout_(layout) {}

 protected:
  StatusOr<std::vector<uint32_t>> ParseFlickerSamples(const rezaz_api::FlickerStatistics& stats) const override;

 private:
  const Z3aaStatsLayout& layout_;
};

}  // namespace rezaz
