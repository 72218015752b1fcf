#include "platform/algorithms/swfv/software_focus_value.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <span>

namespace rezaz {
namespace {

// Two sections of second order, one after the other.
class BandPass {
 public:
  explicit BandPass(std::span<const float, 12> coefficients) : coefficients_(coefficients) {}

  float Filter(float sample) {
    for (size_t i = 0; i < 2; ++i) {
      const auto c = coefficients_.subspan(6 * i, 6);
      float* const state = states_[i];
      const float result = c[0] * sample + state[0];
      state[0] = c[1] * sample - c[3] * result + state[1];
      state[1] = c[2] * sample - c[4] * result;
      sample = result * c[5];
    }
    return sample;
  }

 private:
  const std::span<const float, 12> coefficients_;
  float states_[2][2] = {};
};

// Along one line: `length` samples from `first` on, `step` apart, with `run_up` samples before them.
float SumDetail(const uint8_t* first, ptrdiff_t step, int length, int run_up, std::span<const float, 12> coefficients,
                int plain_distance) {
  float sum = 0;
  if (std::ranges::all_of(coefficients, [](float c) { return c == 0; })) {
    for (int i = 0; i < length; ++i) sum += std::abs(first[i * step] - first[(i - plain_distance) * step]);
    return sum;
  }
  BandPass filter(coefficients);
  for (int i = -run_up; i < length; ++i) {
    const float detail = std::abs(filter.Filter(first[i * step]));
    if (i >= 0) sum += detail;
  }
  return sum;
}

}  // namespace

extern "C" {

void* InitializeSwfvLibrary() {
  static char instance;  // it keeps nothing
  return &instance;
}

void DestroySwfvLibrary(void*) {}

int32_t RunSwfvLibrary(void* handle, const SwfvInput* input, SwfvOutput* output) {
  constexpr int kPlainDistances[] = {1, 4};
  const SwfvInput& in = *input;
  const int64_t cells = int64_t{in.grid_width} * in.grid_height;
  const int run_up = in.iir_pre_pixels;
  if (handle == nullptr || in.buffer == nullptr || in.grid_width < 1 || cells < 1 || cells > SwfvOutput::kMostCells ||
      in.cell_width < 1 || in.cell_height < 1 || run_up < kPlainDistances[1] || in.start_x < run_up ||
      in.start_y < run_up) {
    return 1;
  }
  output->grid_width = in.grid_width;
  output->grid_height = in.grid_height;
  const float pixels = static_cast<float>(in.cell_width) * in.cell_height;
  for (int cell = 0; cell < cells; ++cell) {
    const uint8_t* const corner = in.buffer + (in.start_x + cell % in.grid_width * in.cell_width) +
                                  ptrdiff_t{in.stride} * (in.start_y + cell / in.grid_width * in.cell_height);
    float luma = 0;
    for (int y = 0; y < in.cell_height; ++y) {
      for (int x = 0; x < in.cell_width; ++x) luma += corner[y * ptrdiff_t{in.stride} + x];
    }
    output->luma[cell] = luma / pixels;
    for (int band = 0; band < 2; ++band) {
      const std::span<const float, 12> filter(band == 0 ? in.high_freq_iir_coeff : in.mid_freq_iir_coeff);
      float rows = 0, columns = 0;
      for (int y = 0; y < in.cell_height; ++y)
        rows += SumDetail(corner + y * ptrdiff_t{in.stride}, 1, in.cell_width, run_up, filter, kPlainDistances[band]);
      for (int x = 0; x < in.cell_width; ++x)
        columns += SumDetail(corner + x, in.stride, in.cell_height, run_up, filter, kPlainDistances[band]);
      output->horizontal[band][cell] = rows / pixels;
      output->vertical[band][cell] = columns / pixels;
    }
  }
  return 0;
}
}

}  // namespace rezaz
