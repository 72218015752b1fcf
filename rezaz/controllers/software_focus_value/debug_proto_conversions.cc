#include "rezaz/controllers/software_focus_value/debug_proto_conversions.h"

#include <algorithm>
#include <iterator>

#include "fmt/format.h"
#include "rezaz/api/log/log.h"

namespace rezaz {

using z3a_debug_data::swfv::SwfvFrequency;
using z3a_debug_data::swfv::SwfvLibInput;
using z3a_debug_data::swfv::SwfvLibOutput;

void ApplyReplacement(const SwfvLibInput& replacement, std::span<const uint8_t> luma, SwfvInput& input) {
  input.start_x = replacement.start_x();
  input.start_y = replacement.start_y();
  input.iir_pre_pixels = replacement.iir_pre_pixels();
  input.stride = replacement.stride();
  input.grid_width = replacement.grid_width();
  input.grid_height = replacement.grid_height();
  input.cell_width = replacement.cell_width();
  input.cell_height = replacement.cell_height();
  input.enable_denoise = replacement.enable_denoise();
  input.kernel_size = replacement.kernel_size();
  input.noise_power_scaler = replacement.noise_power_scaler();

  const std::string& image = replacement.buffer();
  if (image.size() == luma.size()) {
    input.buffer = reinterpret_cast<const uint8_t*>(image.data());
  } else {
    LOG(WARNING) << fmt::format("Image not replaced, expected buffer size {}, received {}", luma.size(), image.size());
  }
  constexpr int kCoefficients = std::size(decltype(SwfvInput::high_freq_iir_coeff){});
  const auto& high = replacement.high_freq_iir_coeff();
  const auto& mid = replacement.mid_freq_iir_coeff();
  if (high.size() == kCoefficients && mid.size() == kCoefficients) {
    std::ranges::copy(high, input.high_freq_iir_coeff);
    std::ranges::copy(mid, input.mid_freq_iir_coeff);
  } else {
    LOG(WARNING) << fmt::format(
        "Frequency array not replaced: expected array size {}, received high frequency size {} mid frequency size {}",
        kCoefficients, high.size(), mid.size());
  }
}

SwfvLibInput ToProto(const SwfvInput& input, std::span<const uint8_t> luma) {
  SwfvLibInput proto;
  proto.set_start_x(input.start_x);
  proto.set_start_y(input.start_y);
  proto.set_iir_pre_pixels(input.iir_pre_pixels);
  proto.set_stride(input.stride);
  proto.set_grid_width(input.grid_width);
  proto.set_grid_height(input.grid_height);
  proto.set_cell_width(input.cell_width);
  proto.set_cell_height(input.cell_height);
  proto.mutable_high_freq_iir_coeff()->Add(std::begin(input.high_freq_iir_coeff), std::end(input.high_freq_iir_coeff));
  proto.mutable_mid_freq_iir_coeff()->Add(std::begin(input.mid_freq_iir_coeff), std::end(input.mid_freq_iir_coeff));
  proto.set_enable_denoise(input.enable_denoise);
  proto.set_kernel_size(input.kernel_size);
  proto.set_noise_power_scaler(input.noise_power_scaler);
  proto.set_buffer(input.buffer, luma.size());
  proto.set_fd(input.fd);
  proto.set_dma_offset(input.dma_offset);
  return proto;
}

SwfvLibOutput ToProto(const SwfvOutput& output) {
  constexpr int kBands = 2;
  SwfvLibOutput proto;
  proto.set_grid_width(output.grid_width);
  proto.set_grid_height(output.grid_height);
  for (int band = 0; band < kBands; ++band) {
    proto.add_horizontal_fv()->mutable_grids()->Add(std::begin(output.horizontal[band]),
                                                    std::end(output.horizontal[band]));
    proto.add_vertical_fv()->mutable_grids()->Add(std::begin(output.vertical[band]), std::end(output.vertical[band]));
  }
  proto.mutable_luma()->Add(std::begin(output.luma), std::end(output.luma));
  return proto;
}

}  // namespace rezaz
