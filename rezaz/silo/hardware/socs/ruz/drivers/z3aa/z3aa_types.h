// The revisions of the statistics engine, and the sizes in which they differ.
#pragma once

#include <cstdint>
#include <ostream>

namespace rezaz {

enum class Z3aaChipRevision : int32_t { kB0 = 0, kPro = 1 };
std::ostream& operator<<(std::ostream& out, Z3aaChipRevision revision);

// Of the chip that the process runs on; fatal for a chip of another family.
Z3aaChipRevision GetZ3aaChipRevision();

// Every statistics buffer is a multiple of this many bytes.
inline constexpr int32_t kZ3aaLmpHwBufferStride = 32;

inline constexpr int kZ3aaNumHistograms = 3;
inline constexpr int kZ3aaNumYuvOutputs = 3;

struct Z3aaConstants {
  // Bytes of each buffer; 0 for statistics that the revision lacks.
  uint32_t ae_stats_size;
  uint32_t awb_lsc_stats_size;
  uint32_t pre_lsc_ae_stats_size;
  uint32_t uae_stats_size;
  uint32_t rgby_histogram_size;
  uint32_t flicker_stats_size;
  uint32_t pdaf_stats_size;
  uint32_t cdaf_stats_size;
  uint32_t bgs_stats_size;
  uint32_t motion_metering_stats_size;
  uint32_t sparse_pd_batch_stats_size;
  uint32_t uae_batch_padding_size;

  int32_t motion_filter_size;  // coefficients, and the largest downsample ratio

  // Pixels. The contexts share each line buffer; without one for PDAF, each may take the widest input.
  uint32_t bayer_line_buffer_size;
  uint32_t bayer_max_image_width;
  uint32_t bayer_max_image_height;
  uint32_t pdaf_line_buffer_size;
  uint32_t pdaf_max_image_width_interleaved;
  uint32_t pdaf_max_image_height;
};

const Z3aaConstants& GetZ3aaConstants();

}  // namespace rezaz
