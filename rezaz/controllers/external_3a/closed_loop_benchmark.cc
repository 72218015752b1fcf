#include "rezaz/controllers/z3a_parser/test_support/closed_loop.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <optional>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/controllers/external_3a/library_controllers_test_util.h"

namespace rezaz {
namespace {

// What each frame costs a processor, from its statistics to the next settings. The grids are the largest that the
// hardware has, so the size of the image does not matter.
void ParseAndRunExposureAndWhiteBalance(benchmark::State& state, bool pans) {
  constexpr int kPixelsPerFrame = 8;
  LibraryControllers library;
  ClosedLoop loop({.ae = &library.ae, .awb = &library.awb});
  loop.Set(ANDROID_CONTROL_AE_REGIONS, std::array{100, 100, 200, 200, 1});
  int offset = 0;
  loop.alter_image = [&](BayerImage& image) {
    if (pans) offset = (offset + kPixelsPerFrame) % image.size.width;
    for (auto row = image.pixels.begin(); row != image.pixels.end(); row += image.size.width)
      std::rotate(row, row + offset, row + image.size.width);
  };
  loop.Run(30);
  std::optional<ProcessorStopwatch> stopwatch;
  loop.alter_statistics = [&](MeasuredExposure&) { stopwatch.emplace(CLOCK_THREAD_CPUTIME_ID); };
  double seconds = 0;
  for (auto _ : state) {
    loop.Step();
    const double of_this_frame = stopwatch->Seconds();
    seconds += of_this_frame;
    state.SetIterationTime(of_this_frame);
  }
  state.counters["image_copies"] = seconds / state.iterations() / ProcessorSecondsToCopyImage();
}
BENCHMARK_CAPTURE(ParseAndRunExposureAndWhiteBalance, AtRest, false)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(ParseAndRunExposureAndWhiteBalance, InAPan, true)->UseManualTime()->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace rezaz
