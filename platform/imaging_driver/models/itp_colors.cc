#include "platform/imaging_driver/models/itp_colors.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace imaging_driver {
namespace {

enum ItpRegister : uint32_t {
  kCcmBypass = 0x2200,
  kCcmMatrix = 0x2204,
  kCcmOffsets = 0x2228,
  kLtmBypass = 0x2300,
  kLtmGridDepth = 0x2428,
  kLtmGridWidth = 0x242C,
  kLtmGridHeight = 0x2430,
  kLtmSlopeFractionBits = 0x24A4,
  kGammaBypass = 0x3000,
  kSharpBypass = 0x3600,
  kSharpControl = 0x3608,
  kSharpCurve = 0x3610,
  kNsmixBypass = 0x3900,
  kNsmixEdgePower = 0x394C,
  kNsmixEdgeLimit = 0x397C,
};

enum DnsRegister : uint32_t {
  kHqdnsBypass = 0x2400,
  kHqdnsGreenCurve = 0x2418,
  kHqdnsOtherCurve = 0x244C,  // of red and blue
  kHqdnsFactors = 0x2480,
  kHqdnsShading = 0x24C8,
  kCscBypass = 0x2B00,
  kCscMatrix = 0x2B04,
  kCscOffsets = 0x2B44,
  kCscSwapChroma = 0x2B50,
};

// The 33 words of a curve, with a gap after some of them.
struct CurveRegisters {
  uint32_t first;
  uint32_t words_before_gap;
  uint32_t after_gap;
  std::optional<uint32_t> last_step_sign;
};
constexpr CurveRegisters kCurves[] = {
    {0x300C, 16, 0x3050, 0x3094}, {0x30A0, 20, 0x3100, 0x3134}, {0x3138, 33, 0, 0x31BC}, {0x31C0, 12, 0x3200, {}}};

constexpr uint32_t kMaxGridColumns = 16;
constexpr uint32_t kMaxGridRows = 12;
constexpr uint32_t kWordsPerCell = 5;

bool IsSet(const RegisterBank& bank, uint32_t offset) { return bank.Field(offset, 0, 1) != 0; }

int32_t SignedField(const RegisterBank& bank, uint32_t offset, int width) {
  return static_cast<int32_t>(bank.Get(offset) << (32 - width)) >> (32 - width);
}

// Each cell's mean slope. None where that changes nothing.
std::optional<ToneGrid> ReadToneGrid(const RegisterBank& itp, const std::vector<uint32_t>& words) {
  const int bins = static_cast<int>(std::min(itp.Field(kLtmGridDepth, 0, 4), 2 * kWordsPerCell));
  ToneGrid grid{.columns = static_cast<int>(std::min(itp.Field(kLtmGridWidth, 0, 5), kMaxGridColumns)),
                .rows = static_cast<int>(std::min(itp.Field(kLtmGridHeight, 0, 5), kMaxGridRows))};
  if (IsSet(itp, kLtmBypass) || bins == 0 || words.size() < kMaxGridColumns * kMaxGridRows * kWordsPerCell) return {};
  for (int y = 0; y < grid.rows; ++y) {
    for (int x = 0; x < grid.columns; ++x) {
      const uint32_t* const cell = &words[(y * kMaxGridColumns + x) * kWordsPerCell];
      int32_t sum = 0;
      for (int bin = 0; bin < bins; ++bin) sum += static_cast<int16_t>(cell[bin / 2] >> 16 * (bin % 2));
      const int32_t gain = sum * (1 << ToneGrid::kFractionBits) / bins >> itp.Field(kLtmSlopeFractionBits, 0, 4);
      grid.gains.push_back(std::clamp(gain, 0, int{UINT16_MAX}));
    }
  }
  if (std::ranges::all_of(grid.gains, [](int32_t gain) { return gain == 1 << ToneGrid::kFractionBits; })) return {};
  return grid;
}

std::optional<ColorMatrix> ReadColorMatrix(const RegisterBank& itp) {
  if (IsSet(itp, kCcmBypass)) return std::nullopt;
  ColorMatrix matrix{.fraction_bits = 11};
  for (uint32_t k = 0; k < 9; ++k) matrix.coefficients[k] = SignedField(itp, kCcmMatrix + 4 * k, 16);
  for (uint32_t k = 0; k < 3; ++k) matrix.offsets[k] = SignedField(itp, kCcmOffsets + 4 * k, 15);
  return matrix;
}

// The registers hold the matrix transposed.
std::optional<ColorMatrix> ReadConversion(const RegisterBank& dns) {
  if (IsSet(dns, kCscBypass)) return std::nullopt;
  ColorMatrix matrix{.fraction_bits = 14};
  for (uint32_t output = 0; output < 3; ++output) {
    const uint32_t source = output > 0 && IsSet(dns, kCscSwapChroma) ? 3 - output : output;
    for (uint32_t input = 0; input < 3; ++input) {
      matrix.coefficients[3 * output + input] = SignedField(dns, kCscMatrix + 4 * (3 * input + source), 15);
    }
    matrix.offsets[output] = SignedField(dns, kCscOffsets + 4 * source, 16);
  }
  return matrix;
}

// The last point is stored as the step from the one before.
std::array<int32_t, 65> ReadCurve(const RegisterBank& itp, const CurveRegisters& registers) {
  std::array<int32_t, 65> points;
  for (uint32_t k = 0; k < points.size(); ++k) {
    const uint32_t word = k / 2;
    const uint32_t offset = word < registers.words_before_gap
                                ? registers.first + 4 * word
                                : registers.after_gap + 4 * (word - registers.words_before_gap);
    points[k] = static_cast<int32_t>(itp.Field(offset, 16 * (k % 2), 15));
  }
  const bool falls = registers.last_step_sign && IsSet(itp, *registers.last_step_sign);
  points[64] = points[63] + (falls ? -points[64] : points[64]);
  return points;
}

// A standard deviation of the noise at each of eight levels, both with 12 bits.
struct NoiseCurve {
  static constexpr int kPoints = 8;

  NoiseCurve(const RegisterBank& dns, uint32_t first_register) {
    for (int k = 0; k < kPoints; ++k) {
      levels[k] = static_cast<int>(dns.Field(first_register + k / 2 * 4, 16 * (k % 2), 13));
      deviations[k] = static_cast<int>(dns.Field(first_register + 16 + k / 2 * 4, 16 * (k % 2), 12));
    }
  }

  int At(int level) const {
    int k = 0;
    while (k + 2 < kPoints && level >= levels[k + 1]) ++k;
    const int span = std::max(levels[k + 1] - levels[k], 1);
    return deviations[k] + (deviations[k + 1] - deviations[k]) * std::clamp(level - levels[k], 0, span) / span;
  }

  std::array<int, kPoints> levels, deviations;
};

// SHARP finds the detail above its threshold, and NSMIX adds it by brightness, up to its limit.
std::optional<Sharpening> ReadSharpening(const RegisterBank& itp) {
  if (IsSet(itp, kSharpBypass) || IsSet(itp, kNsmixBypass)) return std::nullopt;
  constexpr int kOne = 1 << Sharpening::kGainBits;
  const int suppression = static_cast<int32_t>(itp.Field(kSharpCurve, 10, 9) << 23) >> 23;  // 255: none, -255: all
  const int power = static_cast<int>(itp.Field(kSharpControl, 1, 6)) * kOne / 32;
  const auto gain = [&](int first_bit) {
    const int edge_power = static_cast<int>(itp.Field(kNsmixEdgePower, first_bit, 10)) * kOne / 64;
    return std::clamp((power + edge_power) * (255 + suppression) / 510, 0, 2 * kOne - 1);
  };
  const Sharpening sharpening{.dark_gain = gain(0),
                              .bright_gain = gain(16),
                              .threshold = static_cast<int>(itp.Field(kSharpControl, 21, 10)) * 16,
                              .limit = static_cast<int>(itp.Field(kNsmixEdgeLimit, 0, 8)) * 16};
  if (sharpening.limit == 0 || sharpening.dark_gain + sharpening.bright_gain == 0) return std::nullopt;
  return sharpening;
}

void Expand(const std::array<int32_t, 65>& x, const std::array<int32_t, 65>& y, GammaTables::value_type& table) {
  size_t k = 0;
  for (int32_t level = 0; level < kDevelopedLevels; ++level) {
    while (k + 2 < x.size() && level >= x[k + 1]) ++k;
    const int32_t span = std::max(x[k + 1] - x[k], 1);
    const int32_t value = y[k] + (y[k + 1] - y[k]) * std::clamp(level - x[k], 0, span) / span;
    table[level] = std::clamp(value, 0, kDevelopedLevels - 1);
  }
}

}  // namespace

void ItpColors::Read(const RegisterBank& itp, const RegisterBank& dns, const std::vector<uint32_t>& tone_grid) {
  steps_ = {ReadNoiseFilter(dns), ReadToneGrid(itp, tone_grid), ReadColorMatrix(itp),
            ReadGamma(itp),       ReadConversion(dns),          ReadSharpening(itp)};
}

// Faint noise is left alone, as no picture shows it; only close to black the tone curve makes coloured specks of it.
// From there on each pass fades in, or a film would show the change.
const NoiseFilter* ItpColors::ReadNoiseFilter(const RegisterBank& dns) {
  if (IsSet(dns, kHqdnsBypass)) return nullptr;
  constexpr int kBlack = 20, kNotBlack = 60;  // higher, and dark cloth and hair would lose their texture
  constexpr int kQuarter = 1024, kVisible = 20, kStrong = 60;
  const NoiseCurve green(dns, kHqdnsGreenCurve), other(dns, kHqdnsOtherCurve);
  const int deviation = green.At(kQuarter);
  noise_filter_.passes = deviation > kStrong ? 2 : 1;
  noise_filter_.second_share = std::min((deviation - kStrong) / 80.f, 0.5f);
  noise_filter_.shading = static_cast<float>(dns.Field(kHqdnsShading, 0, 17)) / (1 << 14);

  // In sixteenths. The thresholds are two and a half times the mean deviation of a tile's four pixels, with 14 bits.
  const int green_factor = static_cast<int>(2 * dns.Field(kHqdnsFactors, 0, 6));
  const int other_factor = static_cast<int>(dns.Field(kHqdnsFactors, 8, 6) + dns.Field(kHqdnsFactors, 16, 6));
  const float visible = std::clamp((deviation - kVisible) / 12.f, 0.f, 1.f);
  noise_filter_.end_step = 0;
  for (int step = 0; step < NoiseFilter::kSteps; ++step) {
    const int level = ((step << NoiseFilter::kStepBits) - kMostBelowBlack) / 4;
    const float black = std::clamp(static_cast<float>(kNotBlack - level) / (kNotBlack - kBlack), 0.f, 1.f);
    const int sum = green.At(level) * green_factor + other.At(level) * other_factor;
    const int threshold = static_cast<int>(std::max(visible, black) * static_cast<float>(sum * 5 / 32));
    noise_filter_.thresholds[step] = std::min(threshold, NoiseFilter::kMostThreshold);
    if (threshold > 0) noise_filter_.end_step = step + 1;
  }
  return &noise_filter_;
}

const GammaTables* ItpColors::ReadGamma(const RegisterBank& itp) {
  if (IsSet(itp, kGammaBypass)) return nullptr;
  std::array<Curve, 4> curves;
  for (size_t k = 0; k < curves.size(); ++k) curves[k] = ReadCurve(itp, kCurves[k]);
  if (gamma_ != nullptr && curves == curves_) return gamma_.get();
  if (gamma_ == nullptr) gamma_ = std::make_unique<GammaTables>();
  curves_ = curves;
  for (size_t channel = 0; channel < 3; ++channel) Expand(curves[3], curves[channel], (*gamma_)[channel]);
  return gamma_.get();
}

}  // namespace imaging_driver
