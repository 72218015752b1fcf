// Measures in a luma plane how much fine and coarse detail the cells of a grid hold. Thread-safe.
#pragma once

#include <cstdint>

namespace rezaz {

extern "C" {

// Twelve coefficients are two sections {b0, b1, b2, a1, a2, gain}. All 0: the difference of neighbours, or of samples
// four apart for the middle band.
struct SwfvInput {
  int32_t start_x, start_y;
  int32_t iir_pre_pixels;  // by which a filter starts before its cell
  int32_t stride, grid_width, grid_height, cell_width, cell_height;
  float high_freq_iir_coeff[12], mid_freq_iir_coeff[12];
  bool enable_denoise;
  int32_t kernel_size;
  float noise_power_scaler;
  const uint8_t* buffer;
  int32_t fd, dma_offset;
  bool extra_flag;
  float extra_values[4];
};

// Of each cell the mean luma and the mean magnitude of the filtered rows and columns; 0 is the high band, 1 the middle.
struct SwfvOutput {
  static constexpr int kMostCells = 192;

  int32_t grid_width, grid_height;
  float horizontal[4][kMostCells], vertical[4][kMostCells], luma[kMostCells];
  uint8_t reserved[12292];
};

static_assert(sizeof(SwfvInput) == 184 && sizeof(SwfvOutput) == 19212);

void* InitializeSwfvLibrary();
int32_t RunSwfvLibrary(void* handle, const SwfvInput* input, SwfvOutput* output);  // 0: done
void DestroySwfvLibrary(void* handle);                                             // null is allowed
}

}  // namespace rezaz
