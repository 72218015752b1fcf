#include "rezaz/silo/hardware/socs/common/drivers/z3aa_lmp_constants.h"

#include <cstdlib>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/chip_revision.h"

namespace rezaz {
namespace {

struct RevisionRange {
  int first;
  int last;
  Z3aaLmpConstants constants;
};

constexpr RevisionRange kRevisions[] = {
    {2,
     3,
     {.ae_stats_fractional_cell_bits = 0,
      .bayer_dummy_rows = 16,
      .pdaf_width_downsample_factor = 2,
      .pdaf_max_disparity_range = 10,
      .pdaf_dummy_lines = 1}},
    {4, 4, {.bayer_dummy_rows = 48, .pdaf_dummy_lines = 48}},
    {5, 9, {}},
    {10, 12, {.pdaf_grid_width = 16, .pdaf_grid_height = 12, .pdaf_max_disparity_range = 32}},
    {13,
     16,
     {.pdaf_grid_width = 64,
      .pdaf_grid_height = 48,
      .pdaf_max_disparity_range = 16,
      .front_end_stats_param_0 = 2,
      .front_end_stats_param_1 = 1,
      .awb_stats_min_cell_size = 8}},
};

}  // namespace

const Z3aaLmpConstants& GetZ3aaLmpConstants() {
  const int revision = kChipRevision ? static_cast<int>(*kChipRevision) : 0;
  for (const RevisionRange& range : kRevisions) {
    if (range.first <= revision && revision <= range.last) return range.constants;
  }
  FailUnsupportedChipRevision();
}

void FailUnsupportedChipRevision() {
  LOG(FATAL) << "Received unsupported chip revision. Abort!";
  std::abort();
}

}  // namespace rezaz
