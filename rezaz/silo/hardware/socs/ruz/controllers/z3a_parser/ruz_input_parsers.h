// The 3A input parsers that read the statistics engine's buffers directly, for speed. They serve B0 as they stand; the
// Pro parsers give them another layout and add what only Pro measures. A buffer of another layout is fatal.
#pragma once

#include <cstdint>
#include <limits>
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

  // Calls visit(first_region, cells, columns).
  template <typename Visitor>
  void ForEachRow(Visitor visit) const {
    for (size_t first = 0, row = 0; first < num_regions_; first += columns_, ++row)
      visit(first, window_ + cells_.Offset(0, row), columns_);
  }

  // `decode` gets a cell and returns an array with a value for each plane.
  template <typename Value, size_t kPlanes, typename Decoder>
  struct Planes {
    std::array<Value*, kPlanes> planes;
    Decoder decode;
  };

  // Where a plane has no region, it gets zeros. Each row is read once for each group, while it is in the first-level
  // cache. One large group would be slower: the planes lie multiples of 4 KB apart, so that they compete for few lines.
  template <typename... Groups>
  void FillPlanes(const Groups&... groups) const {
    ForEachRow([&, cell_size = cells_.cell_size](size_t first, const uint8_t* cells, size_t columns) {
      (FillRow(groups, first, cells, columns, cell_size), ...);
    });
    (ClearRest(groups), ...);
  }

 private:
  StatsGridReader(const uint8_t* window, const CellArray& cells, size_t num_regions, size_t columns)
      : window_(window), cells_(cells), num_regions_(num_regions), columns_(columns) {}

  template <typename Value, size_t kPlanes, typename Decoder>
  static void FillRow(const Planes<Value, kPlanes, Decoder>& group, size_t first, const uint8_t* cell, size_t columns,
                      size_t cell_size) {
    // The compiler transposes a block of cells in registers. Where one reaches beyond the last column, the next row or
    // the zeros write over it.
    constexpr size_t kBlock = 4;
    static_assert(kMaxRegions % kBlock == 0);
    const auto [planes, decode] = group;  // which no write to a plane can change
    for (size_t column = 0; column < columns; column += kBlock) {
      Value block[kPlanes][kBlock];
      for (size_t i = 0; i < kBlock; ++i, cell += cell_size) {
        const auto values = decode(cell);
        for (size_t k = 0; k < kPlanes; ++k) block[k][i] = values[k];
      }
      for (size_t k = 0; k < kPlanes; ++k) std::memcpy(planes[k] + first + column, block[k], sizeof(block[k]));
    }
  }

  template <typename Value, size_t kPlanes, typename Decoder>
  void ClearRest(const Planes<Value, kPlanes, Decoder>& group) const {
    for (Value* plane : group.planes) std::fill(plane + num_regions_, plane + kMaxRegions, Value());
  }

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

  // The sums r, gr, gb, b at `offset` in each cell, which begins with those of all pixels.
  static auto Sums(ParsedAwbSimpleStatistics::Block& block, size_t offset = 0) {
    return StatsGridReader::Planes{
        std::array{block.red, block.green_red, block.green_blue, block.blue},
        [=](const uint8_t* cell) { return LoadStatsValue<std::array<int32_t, 4>>(cell, offset); }};
  }

  template <const Z3aaStatsLayout& kLayout>
  static auto Counts(ParsedAwbSimpleStatistics::Grid& grid) {
    return StatsGridReader::Planes{
        std::array{grid.block_a.pixel_count, grid.block_b.pixel_count, grid.block_c.pixel_count},
        [](const uint8_t* cell) {
          const rezaz_api::RggbRegionStatsV2 stats = DecodeAwbCell(kLayout, cell);
          return std::array{stats.pixel_count, stats.dark_pixel_count, stats.saturated_pixel_count};
        }};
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

  template <const Z3aaStatsLayout& kLayout>
  static auto Means(AsdGrid& grid) {
    return StatsGridReader::Planes{
        std::array{grid.mean_r.data(), grid.mean_g.data(), grid.mean_b.data()}, [](const uint8_t* cell) {
          const rezaz_api::RggbRegionStatsV2 sums = DecodeAwbCell(kLayout, cell);
          const float pixels = static_cast<int32_t>(sums.pixel_count);
          // A cell without pixels is black.
          const float count = pixels < 1 ? std::numeric_limits<float>::infinity() : pixels;
          return std::array{static_cast<int32_t>(sums.r) / count, static_cast<int32_t>(sums.gr + sums.gb) / (2 * count),
                            static_cast<int32_t>(sums.b) / count};
        }};
  }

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
