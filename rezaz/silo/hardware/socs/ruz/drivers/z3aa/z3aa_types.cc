#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_types.h"

#include "rezaz/api/util/chip_revision.h"
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_lmp_constants.h"

namespace rezaz {
namespace {

constexpr Z3aaConstants kB0Constants = {
    .ae_stats_size = 196640,
    .awb_lsc_stats_size = 98336,
    .pre_lsc_ae_stats_size = 0,
    .uae_stats_size = 147488,
    .rgby_histogram_size = 8224,
    .flicker_stats_size = 16416,
    .pdaf_stats_size = 313344,
    .cdaf_stats_size = 14496,
    .bgs_stats_size = 12288,
    .motion_metering_stats_size = 98368,
    .sparse_pd_batch_stats_size = 4317184,
    .uae_batch_padding_size = 4572128,
    .motion_filter_size = 19,
    .bayer_line_buffer_size = 15552,
    .bayer_max_image_width = 8188,
    .bayer_max_image_height = 8188,
    .pdaf_line_buffer_size = 0,
    .pdaf_max_image_width_interleaved = 5184,
    .pdaf_max_image_height = 970,
};

constexpr Z3aaConstants kProConstants = {
    .ae_stats_size = 295008,
    .awb_lsc_stats_size = 196704,
    .pre_lsc_ae_stats_size = 295008,
    .uae_stats_size = 0,
    .rgby_histogram_size = 8224,
    .flicker_stats_size = 18080,
    .pdaf_stats_size = 531456,
    .cdaf_stats_size = 17664,
    .bgs_stats_size = 12288,
    .motion_metering_stats_size = 98368,
    .sparse_pd_batch_stats_size = 6921440,
    .uae_batch_padding_size = 0,
    .motion_filter_size = 25,
    .bayer_line_buffer_size = 13648,
    .bayer_max_image_width = 12032,
    .bayer_max_image_height = 9024,
    .pdaf_line_buffer_size = 11968,
    .pdaf_max_image_width_interleaved = 5984,
    .pdaf_max_image_height = 2047,
};

}  // namespace

std::ostream& operator<<(std::ostream& out, Z3aaChipRevision revision) {
  if (revision == Z3aaChipRevision::kB0) return out << "kB0";
  if (revision == Z3aaChipRevision::kPro) return out << "kPro";
  return out;
}

Z3aaChipRevision GetZ3aaChipRevision() {
  if (kChipRevision == ChipRevision::kRuzProA0) return Z3aaChipRevision::kPro;
  if (kChipRevision == ChipRevision::kRuzB0 || kChipRevision == ChipRevision::kRuzB1) return Z3aaChipRevision::kB0;
  FailUnsupportedChipRevision();
}

const Z3aaConstants& GetZ3aaConstants() {
  return GetZ3aaChipRevision() == Z3aaChipRevision::kPro ? kProConstants : kB0Constants;
}

}  // namespace rezaz
