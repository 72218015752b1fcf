#include "rezaz/controllers/hlg_to_sdr/sw_hlg_to_sdr_controller.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/memory/semi_planar/mapped_semi_planar.h"

namespace rezaz {
namespace {

constexpr uint32_t kGainmapShift = 2;
constexpr int kCellSide = 1 << kGainmapShift;
constexpr float kPeak = 1000.f / 203;  // in SDR whites, as all light below
constexpr float kBrightest = 2.5f;     // what the HLG tone curve makes of white
constexpr float kKnee = 0.7f;          // above which it stretches
constexpr float kOffset = GainmapMetadata().offset_sdr;

struct Rgb {
  float Dot(const Rgb& weights) const { return r * weights.r + g * weights.g + b * weights.b; }
  float r, g, b;
};
constexpr Rgb kBt2020Luma = {0.2627f, 0.6780f, 0.0593f};
constexpr Rgb kBt2020ToP3[] = {
    {1.3436f, -0.2822f, -0.0614f}, {-0.0653f, 1.0758f, -0.0105f}, {0.0028f, -0.0196f, 1.0168f}};
constexpr Rgb kJpegLuma = {0.299f, 0.587f, 0.114f};
constexpr Rgb kJpegCb = {-0.168736f, -0.331264f, 0.5f};
constexpr Rgb kJpegCr = {0.5f, -0.418688f, -0.081312f};

// A function from 0 to `limit`, beyond which it is continued flat.
class Table {
 public:
  Table(float limit, float (*function)(float)) : scale_(kLast / limit) {
    for (int i = 0; i <= kLast; ++i) values_[i] = function(i / scale_);
  }
  float operator()(float x) const { return values_[static_cast<int>(std::clamp<float>(x * scale_ + 0.5f, 0, kLast))]; }
  Rgb operator()(const Rgb& color) const { return {(*this)(color.r), (*this)(color.g), (*this)(color.b)}; }

 private:
  static constexpr int kLast = 16383;
  const float scale_;
  std::array<float, kLast + 1> values_;
};

// ITU-R BT.2100.
float HlgToSceneLight(float signal) {
  constexpr float kA = 0.17883277f, kB = 0.28466892f, kC = 0.55991073f;
  return signal <= 0.5f ? signal * signal / 3 : (std::exp((signal - kC) / kA) + kB) / 12;
}
float ToDisplayLight(float scene_light) { return kPeak * std::pow(scene_light, 1.2f); }

// Undoes that stretch, which grows with the square of the distance from the knee.
float Compress(float light) {
  if (light <= kKnee) return light;
  constexpr float kStretch = (kBrightest - 1) / ((1 - kKnee) * (1 - kKnee));
  return std::min(kKnee + (std::sqrt(1 + 4 * kStretch * (light - kKnee)) - 1) / (2 * kStretch), 1.f);
}

// Takes each channel by itself, as a camera's own SDR tone curve would.
float HlgToSdrLight(float signal) { return Compress(ToDisplayLight(HlgToSceneLight(signal))); }

float ToSrgbCode(float light) {
  return 255 * (light <= 0.0031308f ? 12.92f * light : 1.055f * std::pow(light, 1 / 2.4f) - 0.055f);
}

// 0 to 255.
float ToGainmapValue(float ratio) { return 255 * std::log2(std::max(ratio, 1.f)) / std::log2(kBrightest); }

uint8_t ToByte(float value) { return static_cast<uint8_t>(std::clamp(value + 0.5f, 0.f, 255.f)); }

class SwHlgToSdrContext : public HlgToSdrContext {
 public:
  uint32_t gainmap_scale_shift() const override { return kGainmapShift; }

  Status Process(const HlgToSdrInput& input, const HlgToSdrOutput& output) override {
    const Size size = input.hlg_image->GetSize();
    const Size cells = {size.width / kCellSide, size.height / kCellSide};
    if (input.hlg_image->GetHalPixelFormat() != HalPixelFormat::YCBCR_P010 || size.width % 2 != 0 ||
        size.height % 2 != 0 || output.sdr_image->GetSize() != size ||
        output.gainmap->GetHalPixelFormat() != HalPixelFormat::R_8 || output.gainmap->GetSize() != cells) {
      return InvalidArgumentError("Cannot convert " + input.hlg_image->format().DebugStr() + " into these images");
    }
    ASSIGN_OR_RETURN(const auto hlg, Image::MappedImage::Make(*input.hlg_image));
    ASSIGN_OR_RETURN(const auto sdr, MappedSemiPlanar::Make(*output.sdr_image, BufferAccessMode::kWrite));
    ASSIGN_OR_RETURN(const auto gainmap, Image::MappedImage::Make(*output.gainmap, BufferAccessMode::kWrite));

    std::vector<float> gains(cells.width + 1);
    for (int y = 0; y < size.height; y += 2) {
      ConvertRowPair(*hlg, y, sdr, gains.data());
      if ((y + 2) % kCellSide != 0) continue;
      uint8_t* const row = RowOf<uint8_t>(*gainmap, 0, y / kCellSide);
      for (int x = 0; x < cells.width; ++x) row[x] = ToByte(gains[x] / (kCellSide * kCellSide));
      std::ranges::fill(gains, 0);
    }
    *output.metadata = {.max_content_boost = kBrightest, .hdr_capacity_max = kBrightest};
    return OkStatus();
  }

 private:
  template <typename Sample>
  static Sample* RowOf(const Image::MappedImage& image, int component, ptrdiff_t y) {
    const ImageFormat::Component& layout = image.format().components()[component];
    return reinterpret_cast<Sample*>(image.GetPointer(component) + y * layout.row_stride_bytes + layout.pixel_phase);
  }

  // Gives the codes of the SDR pixel, and adds its gain to that of its cell.
  Rgb ConvertPixel(float luma, float cb, float cr, float& cell_gain) const {
    const Rgb signal = {luma + 1.4746f * cr, luma - 0.16455f * cb - 0.57135f * cr, luma + 1.8814f * cb};
    const Rgb sdr = sdr_light_(signal);
    const float hdr_luma = display_light_(scene_light_(signal).Dot(kBt2020Luma));
    cell_gain += gainmap_value_((hdr_luma + kOffset) / (sdr.Dot(kBt2020Luma) + kOffset));
    return srgb_code_({sdr.Dot(kBt2020ToP3[0]), sdr.Dot(kBt2020ToP3[1]), sdr.Dot(kBt2020ToP3[2])});
  }

  void ConvertRowPair(const Image::MappedImage& hlg, int top, const SemiPlanarView& sdr, float* gains) const {
    constexpr float kFullScale = 1023 << 6, kNeutral = 512 << 6;
    const uint16_t* const lumas[] = {RowOf<uint16_t>(hlg, 0, top), RowOf<uint16_t>(hlg, 0, top + 1)};
    const uint16_t* const cbs = RowOf<uint16_t>(hlg, 1, top / 2);
    const uint16_t* const crs = RowOf<uint16_t>(hlg, 2, top / 2);
    uint8_t* const luma_out = sdr.luma + ptrdiff_t{top} * sdr.luma_stride;
    uint8_t* const chroma_out = sdr.chroma + ptrdiff_t{top / 2} * sdr.chroma_stride;
    for (int left = 0; left < sdr.size.width; left += 2) {
      const float cb = (cbs[left] - kNeutral) / kFullScale;
      const float cr = (crs[left] - kNeutral) / kFullScale;
      Rgb sum = {0, 0, 0};
      for (int i = 0; i < 4; ++i) {
        const int x = left + i % 2;
        const Rgb code = ConvertPixel(lumas[i / 2][x] / kFullScale, cb, cr, gains[x / kCellSide]);
        luma_out[i / 2 * sdr.luma_stride + x] = ToByte(code.Dot(kJpegLuma));
        sum = {sum.r + code.r, sum.g + code.g, sum.b + code.b};
      }
      chroma_out[left + sdr.cr_first] = ToByte(128 + sum.Dot(kJpegCb) / 4);
      chroma_out[left + !sdr.cr_first] = ToByte(128 + sum.Dot(kJpegCr) / 4);
    }
  }

  const Table scene_light_{1, HlgToSceneLight};
  const Table display_light_{1, ToDisplayLight};
  const Table sdr_light_{1, HlgToSdrLight};
  const Table srgb_code_{1, ToSrgbCode};
  const Table gainmap_value_{kBrightest, ToGainmapValue};
};

}  // namespace

StatusOr<std::shared_ptr<HlgToSdrContext>> SwHlgToSdrController::CreateContext(const HlgToSdrContextParams&) {
  return std::make_shared<SwHlgToSdrContext>();
}

}  // namespace rezaz
