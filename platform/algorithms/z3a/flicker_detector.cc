#include "platform/algorithms/z3a/flicker_detector.h"

#include <algorithm>
#include <array>
#include <complex>
#include <numbers>
#include <numeric>
#include <span>

#include "platform/algorithms/z3a/flicker_data.h"
#include "platform/processor/widest_vectors.h"

namespace rezaz::z3a {
namespace {

constexpr int32_t kMainsFrequencies[] = {50, 60};
constexpr size_t kFramesLookedAt = 2;
constexpr size_t kSamplesLookedAt = 400;
constexpr double kMinProminence = 4;  // over the neighbouring frequencies, which the picture itself fills
constexpr double kMinDepth = 0.002;   // of the mean brightness; less cannot be seen

// From the frequency that is looked at, in cycles.
constexpr int kItself[] = {0};
constexpr int kNeighbours[] = {-2, -1, 1, 2};

constexpr size_t kPendulums = 4;

// Goertzel's algorithm: each row moves a pendulum, whose last two places tell how much of its frequency is in the rows.
// Neighbouring rows move different ones, which swing side by side in a vector.
WIDEST_VECTORS void Swing(const uint32_t* rows, size_t swings, double mean, double factor, double* __restrict now,
                          double* __restrict before) {
  for (size_t swing = 0; swing < swings; ++swing, rows += kPendulums) {
    for (size_t i = 0; i < kPendulums; ++i) {
      const double next = (rows[i] - mean - before[i]) + factor * now[i];
      before[i] = now[i];
      now[i] = next;
    }
  }
}

// `cycles` is the number of periods from the first row to the last.
double MeasureDepth(std::span<const uint32_t> rows, double mean, double cycles) {
  const auto phase_of = [&](size_t row) { return std::polar(1.0, -2 * std::numbers::pi * cycles * row / rows.size()); };
  const size_t swings = rows.size() / kPendulums;
  const std::complex<double> turn = phase_of(kPendulums);
  std::array<double, kPendulums> now{}, before{};
  Swing(rows.data(), swings, mean, 2 * turn.real(), now.data(), before.data());
  std::complex<double> sum = 0;
  for (size_t i = 0; i < kPendulums; ++i) sum += phase_of(i) * (now[i] - turn * before[i]);
  sum *= phase_of(kPendulums * (swings - 1));
  for (size_t row = swings * kPendulums; row < rows.size(); ++row) sum += phase_of(row) * (rows[row] - mean);
  return 2 * std::abs(sum) / (rows.size() * mean);
}

// What to look at, and from which depth on it need not be known exactly.
struct Question {
  int32_t mains_hz;
  std::span<const int> offsets;
  double enough;
};

// The mean over the offsets, as a fraction of the mean brightness. `seconds` pass from the first row to the last.
double MeasureDepth(std::span<const uint32_t> rows, double seconds, const Question& question) {
  const auto& [mains_hz, offsets, enough] = question;
  const double cycles = 2 * mains_hz * seconds;  // lamps light up twice in each cycle
  const double total = std::accumulate(rows.begin(), rows.end(), uint64_t{0});
  if (total == 0 || !(cycles >= 1)) return 0;

  double sum = 0;
  int count = 0;
  for (const int offset : offsets) {
    if (cycles + offset < 1) continue;
    sum += MeasureDepth(rows, total / rows.size(), cycles + offset);
    ++count;
    if (sum / offsets.size() > enough) break;
  }
  return sum / count;
}

// The sensor's latest samples stand in for the rows of a frame.
double MeasureDepth(const FlickerData& data, const Question& question) {
  const bool use_front = data.rear_samples.empty();
  const std::span<const uint32_t> samples = use_front ? data.front_samples : data.rear_samples;
  const double sampling_hz = (use_front ? data.front_info : data.rear_info).sampling_hz;
  if (samples.size() < kSamplesLookedAt || !(sampling_hz > 0)) return 0;
  return MeasureDepth(samples.last(kSamplesLookedAt), kSamplesLookedAt / sampling_hz, question);
}

// `measure(question)` sums up the depths over the frames.
std::optional<int32_t> FindMains(const auto& measure) {
  std::optional<int32_t> found;
  double deepest = kMinDepth;
  for (const int32_t mains_hz : kMainsFrequencies) {
    const double depth = measure({mains_hz, kItself, 1});
    if (depth <= deepest) continue;
    if (depth < kMinProminence * measure({mains_hz, kNeighbours, depth / kMinProminence})) continue;
    deepest = depth;
    found = mains_hz;
  }
  return found;
}

}  // namespace

StatusOr<std::shared_ptr<FlickerDetectionResult>> FlickerDetector::Process(const FlickerProcessingInput& input) {
  const auto frames = std::span(input.parsed_flicker).last(std::min(input.parsed_flicker.size(), kFramesLookedAt));
  auto result = std::make_shared<FlickerDetectionResult>();
  result->mains_hz = FindMains([&](const Question& question) {
    double sum = 0;
    for (const std::shared_ptr<ParsedFlickerInput>& frame : frames) {
      if (frame != nullptr) sum += MeasureDepth(frame->samples, frame->rolling_shutter_skew_ms / 1000.0, question);
    }
    return sum;
  });
  if (!result->mains_hz && input.flicker_data != nullptr) {
    result->mains_hz = FindMains([&](const Question& question) { return MeasureDepth(*input.flicker_data, question); });
  }
  return result;
}

std::optional<int32_t> FindMainsFrequency(std::span<const uint32_t> rows, double seconds) {
  return FindMains([&](const Question& question) { return MeasureDepth(rows, seconds, question); });
}

}  // namespace rezaz::z3a
