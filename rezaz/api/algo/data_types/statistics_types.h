// Statistics after processing: the defocus that phase detection found, and the white-balance grid as its algorithm
// reads it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <vector>

#include "rezaz/api/statistics/pdaf_types.h"
#include "rezaz/api/status/status.h"

namespace rezaz_api {

struct PdafDefocusValue {
  float defocus = 0;
  float confidence = 0;
  // Also the divisor of the dcc that ToString prints.
  float disparity = 0;
  int32_t type = 0;
  float area_percentage = 0;

  struct Deviation {
    float stddev = 0;
    float bias = 0;
  };

  // Empty unless somebody sets it; ToString then leaves out stddev and bias instead of printing
  // zeros.
  std::optional<Deviation> deviation;
};

std::string ToString(const PdafDefocusValue& value);
std::ostream& operator<<(std::ostream& os, const PdafDefocusValue& value);

struct PdafWindowDefocusResult {
  PdafDefocusValue value;
  std::optional<PdafDefocusValue> secondary;
  PdafRoi roi;
  uint64_t roi_source = 0;
};

// Lets PdafStatsResults own primary and secondary results without knowing their layout. The
// getters return references; those from PdafGridDefocusResults point at its own vectors and are
// valid only while that object lives.
class PdafDefocusResults {
 public:
  virtual ~PdafDefocusResults() = default;
  virtual const std::vector<PdafDefocusValue>& GetDefocusValues() const = 0;
  virtual const std::vector<PdafRoi>& GetRois() const = 0;
  virtual uint64_t GetRoiSource() const = 0;
};

// One value per cell, window after window.
class PdafGridDefocusResults : public PdafDefocusResults {
 public:
  // Takes over both vectors, so callers can move them in without a copy. Sizes are not compared
  // with num_cells, so keeping them consistent is up to the caller.
  PdafGridDefocusResults(std::vector<PdafDefocusValue> values, std::vector<PdafRoi> rois, int32_t num_cells,
                         uint64_t roi_source);

  const std::vector<PdafDefocusValue>& GetDefocusValues() const override { return values_; }
  const std::vector<PdafRoi>& GetRois() const override { return rois_; }
  uint64_t GetRoiSource() const override { return roi_source_; }
  int32_t num_cells() const { return num_cells_; }

 private:
  std::vector<PdafDefocusValue> values_;
  std::vector<PdafRoi> rois_;
  int32_t num_cells_;
  uint64_t roi_source_;
};

// An aggregate, which Create relies on to fill it by member name. The unique_ptr members make it
// movable but not copyable.
struct PdafStatsResults {
  std::unique_ptr<PdafDefocusResults> primary_results;    // never null
  std::unique_ptr<PdafDefocusResults> secondary_results;  // may be null
  std::vector<PdafWindowDefocusResult> window_results;
  std::vector<uint32_t> debug_data;
  std::string debug_text;
  float value_1 = 0;
  float value_2 = 0;
  uint64_t roi_source = 0;

  // InvalidArgument without primary results.
  static rezaz::StatusOr<std::unique_ptr<PdafStatsResults>> Create(std::unique_ptr<PdafDefocusResults> primary,
                                                                   std::unique_ptr<PdafDefocusResults> secondary,
                                                                   std::vector<PdafWindowDefocusResult> window_results,
                                                                   std::vector<uint32_t> debug_data,
                                                                   std::string debug_text, uint64_t roi_source,
                                                                   float value_1, float value_2);
  static rezaz::StatusOr<std::unique_ptr<PdafStatsResults>> Create(std::unique_ptr<PdafDefocusResults> primary,
                                                                   std::unique_ptr<PdafDefocusResults> secondary,
                                                                   std::vector<uint32_t> debug_data,
                                                                   std::string debug_text, uint64_t roi_source,
                                                                   float value_1, float value_2);
};

}  // namespace rezaz_api

namespace rezaz {

// Plain memory that may live in a shared buffer; whoever allocates it zeroes it.
struct ParsedAwbSimpleStatistics {
  // Capacity of the arrays below, whatever the real grid size. A grid of 64 by 48 cells, 3072 in
  // all, just fills it.
  static constexpr uint32_t kMaxRegions = 3072;

  // One array per quantity, each at full capacity, so a block takes 5 * 3072 * 4 = 61440 bytes
  // even for a small grid.
  struct Block {
    float red[kMaxRegions];
    float blue[kMaxRegions];
    float green_red[kMaxRegions];
    float green_blue[kMaxRegions];
    uint32_t pixel_count[kMaxRegions];
  };

  struct Grid {
    uint32_t capacity;  // kMaxRegions
    Block block_a;      // all pixels
    // A single byte, followed by three bytes of padding because the next array needs 4-byte
    // alignment. The other flags in Grid are padded the same way.
    uint8_t has_block_b;
    Block block_b;  // dark pixels
    uint8_t has_block_c;
    Block block_c;  // saturated pixels
    // There is no member block_d; the two diff_sum arrays come in its place.
    uint8_t has_block_d;
    float diff_sum_x[kMaxRegions];
    float diff_sum_y[kMaxRegions];
    uint8_t has_block_e;
    uint32_t block_e[6][kMaxRegions];
  };

  uint32_t grid_width;
  uint32_t grid_height;
  uint32_t num_regions;
  uint32_t cell_width;
  uint32_t cell_height;
  int32_t saturation[4];
  int32_t max_bit;
  uint32_t parse_state;  // 0 parsed, 1 skipped, 2 just allocated
  // Held in place and not through a pointer, so that the struct stays one flat run of bytes that
  // can live in shared memory.
  Grid grid;
  uint8_t fresh;
};
// Pins the layout: 44 bytes before grid, 282644 in it, then fresh with three bytes of padding make
// 282692. A change of members or capacity stops the build here instead of silently moving fields
// under other users of the same memory.
static_assert(sizeof(ParsedAwbSimpleStatistics) == 282692 && alignof(ParsedAwbSimpleStatistics) == 4);

}  // namespace rezaz
