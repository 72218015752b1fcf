#include "rezaz/products/bench/tone/bench_tone_inputs.h"

#include <algorithm>

#include "rezaz/api/status/status_builder.h"

namespace rezaz::bench {
namespace {

constexpr float kPixelsToDouble = 1000;

class MeanOffset : public OisLumaShadingContext {
 public:
  Status Process(const OisLumaShadingInput& input, OisLumaShadingOutput& output) override {
    PointF sum;
    float count = 0;
    for (const OisSample& sample : input.ois_samples->samples()) {
      if (!sample.offset) continue;
      sum.x += sample.offset->x;
      sum.y += sample.offset->y;
      ++count;
    }
    const float x = 1 + sum.x / std::max(count, 1.0F) / kPixelsToDouble;
    const float y = 1 + sum.y / std::max(count, 1.0F) / kPixelsToDouble;
    output.residual_luma_shading =
        std::make_shared<ResidualLumaShading>(ResidualLumaShading{.size = {2, 2}, .gains = {x, x, y, y}});
    return OkStatus();
  }
};

class LeastValues : public SlsDehazeContext {
 public:
  StatusOr<SlsDehazeCoefficients> Process(const SlsDehazeInput& input) override {
    using enum ImageFormat::ComponentContent;
    constexpr ImageFormat::ComponentContent kChannels[] = {kRed, kGreen, kBlue};
    ASSIGN_OR_RETURN(const auto mapped, Image::MappedImage::Make(*input.scaled_rgb_image));
    SlsDehazeCoefficients least;
    for (size_t i = 0; i < least.values.size(); ++i) {
      ASSIGN_OR_RETURN(const MappedComponent channel, GetComponentFor(*mapped, kChannels[i]));
      ASSIGN_OR_RETURN(least.values[i], FindLeast(channel));
    }
    return least;
  }

 private:
  static StatusOr<float> FindLeast(const MappedComponent& channel) {
    const ImageFormat::Component& layout = channel.component;
    if (layout.bits_per_pixel != 16) return InvalidArgumentError("Haze is measured in samples of 16 bits");
    uint16_t least = UINT16_MAX;
    for (int y = 0; y < layout.size.height; ++y) {
      const auto* const row =
          reinterpret_cast<const uint16_t*>(channel.address + y * layout.row_stride_bytes + layout.pixel_phase);
      for (int x = 0; x < layout.size.width; ++x) least = std::min(least, row[x * layout.pixel_stride]);
    }
    return static_cast<float>(least) / UINT16_MAX;
  }
};

}  // namespace

std::shared_ptr<OisLumaShadingContext> BenchOisLumaShading::CreateContext(const OisLumaShadingRequirements&) {
  return std::make_shared<MeanOffset>();
}

std::shared_ptr<SlsDehazeContext> BenchDehaze::CreateContext(const CameraId&) {
  return std::make_shared<LeastValues>();
}

}  // namespace rezaz::bench
