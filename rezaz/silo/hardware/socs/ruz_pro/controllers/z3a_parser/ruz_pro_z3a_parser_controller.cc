/*
 * Supplies the five Pro parsers, each a Ruz parser given kProStatsLayout. Four of them also
 * override the hooks where Pro cells hold more data. The base classes drive the parsing and call
 * these hooks, which open a grid reader over the raw buffer and let small lambdas decode one cell
 * or region at a time. The hooks that read Pro extensions for white balance and scene detection
 * fall back to the Ruz code when the statistics lack V2 extended data. The controller builds a new
 * parser on each call and keeps none.
 */
#include "rezaz/silo/hardware/socs/ruz_pro/controllers/z3a_parser/ruz_pro_z3a_parser_controller.h"

#include <algorithm>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/z3a_parser/ruz_input_parsers.h"

namespace rezaz {
namespace {

using rezaz_api::CommonPixelGridStatistics;

class RuzProAeInputParser final : public RuzAeInputParser {
 public:
  explicit RuzProAeInputParser(AeStatsWorkRecord* work_record) : RuzAeInputParser(work_record, kProStatsLayout) {}

 private:
  Status ParseXyDiffSums(const CommonPixelGridStatistics& stats, std::array<Plane<uint32_t>, 2>& sums) const override {
    ASSIGN_OR_RETURN(const StatsGridReader reader, StatsGridReader::OpenAwbGrid(stats, kProStatsLayout));
    const auto load_diff_sums = [](const uint8_t* cell) {
      // The decoded pair comes y first and the return swaps it: a cell with (5, 9) puts 9 into
      // sums[0] and 5 into sums[1].
      const auto [y, x] = DecodeProAwbExtension(cell).diff_sums;
      return std::array{x, y};
    };
    reader.FillPlanes(StatsGridReader::Planes{std::array{sums[0].data(), sums[1].data()}, load_diff_sums});
    return OkStatus();
  }
};

class RuzProAfInputParser final : public RuzAfInputParser {
 public:
  RuzProAfInputParser() : RuzAfInputParser(kProStatsLayout) {}

 private:
  StatusOr<std::unique_ptr<CdafCommonRecord>> ParseCdafCommonROIStats(
      const rezaz_api::CdafCommonStatistics& stats, const rezaz_api::CdafMetaDataV1& metadata) const override {
    auto record = std::make_unique<CdafCommonRecord>();
    record->kind = stats.GetStatsVersion();
    // On failure the macro returns the error, and the half-filled record is freed with its
    // unique_ptr.
    ASSIGN_OR_RETURN(record->primary, ParsePrimaryRoi(stats, metadata));
    return record;
  }

  Status ParseCdafRoiStats(const rezaz_api::CdafCommonStatistics& stats, int32_t values_per_region,
                           std::span<CdafRegionValues> regions) const override {
    constexpr const Z3aaStatsLayout& kLayout = kProStatsLayout;
    // The region index below goes unchecked into `regions`, so the reader must be opened for
    // exactly regions.size() entries.
    ASSIGN_OR_RETURN(const StatsGridReader reader,
                     StatsGridReader::Open(stats.GetCdafStatsBuffer(), kLayout.grid_code, kLayout.cdaf_cells,
                                           kLayout.cdaf_grid_size, regions.size()));
    reader.ForEachRegion([&](size_t region, const uint8_t* entry) {
      const auto [values, extended] = DecodeCdafEntry(kLayout, kLayout.cdaf_cells, entry);
      // Sums of 300 and 500 over 400 values give a mean luma of 2. The lower limit of 1 keeps a
      // count of zero from dividing by zero. The layout must provide both extended values, since
      // they are dereferenced here.
      regions[region].luma = static_cast<float>(*extended[0] + *extended[1]) / std::max(values_per_region, 1);
      // The entry lists both horizontal values before both vertical ones, so 10, 20, 30, 40 become
      // the bands {10, 30} and {20, 40}.
      regions[region].bands = {
          {.horizontal = static_cast<float>(values[0]), .vertical = static_cast<float>(values[2])},
          {.horizontal = static_cast<float>(values[1]), .vertical = static_cast<float>(values[3])}};
    });
    return OkStatus();
  }
};

class RuzProAwbInputParser final : public RuzAwbInputParser {
 public:
  RuzProAwbInputParser() : RuzAwbInputParser(kProStatsLayout) {}

 private:
  Status ParseBgStats(const CommonPixelGridStatistics& stats, ParsedAwbSimpleStatistics::Grid& grid) const override {
    // The offsets in pro_awb_cell apply to extended cells only, so plain statistics take the base
    // class path.
    if (!stats.HasV2ExtendedData()) return RuzAwbInputParser::ParseBgStats(stats, grid);

    ASSIGN_OR_RETURN(const StatsGridReader reader, StatsGridReader::OpenAwbGrid(stats, kProStatsLayout));
    const auto load_diff_sums = [](const uint8_t* cell) {
      // Loaded as signed values, and not swapped as in the exposure parser: the target planes
      // below are listed y first, just as the cell stores them.
      return LoadStatsValue<std::array<int32_t, 2>>(cell, pro_awb_cell::kDiffSums);
    };
    reader.FillPlanes(Sums(grid.block_a), Counts<kProStatsLayout>(grid), Sums(grid.block_b, pro_awb_cell::kDarkSums),
                      Sums(grid.block_c, pro_awb_cell::kSaturatedSums),
                      StatsGridReader::Planes{std::array{grid.diff_sum_y, grid.diff_sum_x}, load_diff_sums});
    // The grid belongs to the caller and may hold old values, so block_e is cleared along with its
    // flag.
    grid.has_block_b = grid.has_block_c = grid.has_block_d = 1;
    grid.has_block_e = 0;
    std::memset(grid.block_e, 0, sizeof(grid.block_e));
    return OkStatus();
  }
};

class RuzProAsdInputParser final : public RuzAsdInputParser {
 public:
  RuzProAsdInputParser() : RuzAsdInputParser(kProStatsLayout) {}

 private:
  Status ParseBgGrid(const CommonPixelGridStatistics& stats, AsdGrid& grid, int32_t cell_count) const override {
    if (!stats.HasV2ExtendedData()) return RuzAsdInputParser::ParseBgGrid(stats, grid, cell_count);

    ASSIGN_OR_RETURN(const StatsGridReader reader, StatsGridReader::OpenAwbGrid(stats, kProStatsLayout));
    // The divisor is worked out once, when the lambda is made, and is at least 1. With a
    // cell_count of 4, a pair of y = 8 and x = 2 becomes {0.5, 2}, x first.
    const auto load_extension = [divisor = static_cast<float>(std::max(cell_count, 1))](const uint8_t* cell) {
      const auto [y, x] = DecodeProAwbExtension(cell).diff_sums;
      return std::array{x / divisor, y / divisor};
    };
    reader.FillPlanes(
        Means<kProStatsLayout>(grid),
        StatsGridReader::Planes{std::array{grid.extension[0].data(), grid.extension[1].data()}, load_extension});
    // Set only after the planes are filled. If the reader can't be opened, the flag and the planes
    // stay as they were.
    grid.has_extension = 1;
    return OkStatus();
  }
};

// Needs no hook of its own; the layout alone sets it apart from the Ruz parser.
class RuzProFlickerInputParser final : public RuzFlickerInputParser {
 public:
  RuzProFlickerInputParser() : RuzFlickerInputParser(kProStatsLayout) {}
};

}  // namespace

std::unique_ptr<AeInputParser> RuzProZ3aParserController::CreateAeInputParser(AeStatsWorkRecord* work_record) const {
  return std::make_unique<RuzProAeInputParser>(work_record);
}

std::unique_ptr<AfInputParser> RuzProZ3aParserController::CreateAfInputParser() const {
  return std::make_unique<RuzProAfInputParser>();
}

std::unique_ptr<AwbInputParser> RuzProZ3aParserController::CreateAwbInputParser() const {
  return std::make_unique<RuzProAwbInputParser>();
}

std::unique_ptr<AsdInputParser> RuzProZ3aParserController::CreateAsdInputParser() const {
  return std::make_unique<RuzProAsdInputParser>();
}

std::unique_ptr<FlickerInputParser> RuzProZ3aParserController::CreateFlickerInputParser() const {
  return std::make_unique<RuzProFlickerInputParser>();
}

}  // namespace rezaz
