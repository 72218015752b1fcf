#include "rezaz/core/proxy_camera/convert_bt709_to_bt2100.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/memory/semi_planar/mapped_semi_planar.h"

namespace rezaz {
namespace {

constexpr int kTraceLevel = 5;

struct Rgb {
  float r;
  float g;
  float b;
};

// The HLG transfer of the light that a BT.709 value stands for: a square root in the dark, and cubics above.
float ConvertTone(float value) {
  constexpr float kBreakPoint = 0.08124286f;
  constexpr std::array<float, 4> kSegments[] = {{0.303555f, 0.382407f, 0.0240115f, -0.00615629f},
                                                {0.655179f, 0.246087f, -0.0975628f, 0.0563123f},
                                                {0.841791f, 0.146001f, -0.0292238f, 0.00823501f},
                                                {0.965181f, 0.105382f, -0.0145382f, 0.00296888f}};
  value = std::clamp(value, 0.0f, 1.0f);
  if (value < kBreakPoint) return std::sqrt(0.6666667f * value);
  const float position = 3.84579f * value;
  const int segment = static_cast<int>(position);
  const auto& c = kSegments[segment];
  const float t = position - 0.5f - segment;
  return ((c[3] * t + c[2]) * t + c[1]) * t + c[0];
}

// `chroma` is what the chroma samples add to each colour.
Rgb ConvertTones(uint8_t luma, const Rgb& chroma) {
  const float y = 0.003906f * luma;
  return {ConvertTone(chroma.r + y), ConvertTone(chroma.g + y), ConvertTone(chroma.b + y)};
}

uint8_t ToLuma(const Rgb& v) { return static_cast<uint8_t>(57.7569f * v.r + 149.0642f * v.g + 13.03757f * v.b + 16); }

void ConvertRows(const SemiPlanarView& from, const SemiPlanarView& to, int32_t row) {
  const uint8_t* const y0 = from.luma + 2 * row * from.luma_stride;
  const uint8_t* const y1 = y0 + from.luma_stride;
  const uint8_t* const chroma = from.chroma + row * from.chroma_stride;
  uint8_t* const out_y0 = to.luma + 2 * row * to.luma_stride;
  uint8_t* const out_y1 = out_y0 + to.luma_stride;
  uint8_t* const out_chroma = to.chroma + row * to.chroma_stride;
  for (int32_t x = 0; x + 1 < from.size.width; x += 2) {
    const float cb = chroma[x + from.cr_first] - 128;
    const float cr = chroma[x + !from.cr_first] - 128;
    const Rgb added = {0.006152f * cr, -0.000732f * cb - 0.001829f * cr, 0.007248f * cb};
    out_y0[x] = ToLuma(ConvertTones(y0[x], added));
    out_y0[x + 1] = ToLuma(ConvertTones(y0[x + 1], added));
    out_y1[x] = ToLuma(ConvertTones(y1[x], added));
    const Rgb last = ConvertTones(y1[x + 1], added);
    out_y1[x + 1] = ToLuma(last);
    out_chroma[x + to.cr_first] =
        static_cast<uint8_t>((-31.3997f * last.r - 81.0394f * last.g) + 112.4393f * last.b + 128);
    out_chroma[x + !to.cr_first] =
        static_cast<uint8_t>((112.4393f * last.r - 103.3958f * last.g) - 9.0432f * last.b + 128);
  }
}

}  // namespace

Status ConvertBT709ToBT2100(const Image& input, const Image& output) {
  const PerfTrace trace(kTraceLevel, "ConvertBT709ToBT2100");
  if (input.GetSize() != output.GetSize()) {
    return InvalidArgumentError("input and output images have different dimensions");
  }
  if (!IsSemiPlanar(input.format()) || !IsSemiPlanar(output.format()))
    return InvalidArgumentError("unsupported format");
  ASSIGN_OR_RETURN(const auto from, MappedSemiPlanar::Make(input, BufferAccessMode::kRead));
  ASSIGN_OR_RETURN(const auto to, MappedSemiPlanar::Make(output, BufferAccessMode::kWrite));
  for (int32_t row = 0; row < input.GetHeight() / 2; ++row) ConvertRows(from, to, row);
  return OkStatus();
}

}  // namespace rezaz
