/*
 * Times one frame's tuning from end to end: the sample blocks are interpolated at a tuning point,
 * and the bundle is then translated. The time per iteration is also given as a multiple of one
 * image copy, which is easier to compare between machines.
 */
#include <benchmark/benchmark.h>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz_iq/controller/test_support/test_frame.h"
#include "rezaz_iq/controller/test_support/tuning_files.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/translate_everything.h"

namespace rezaz {
namespace {

// A frame for which nothing is cached. It may take five copies of an image.
void InterpolateAndTranslateAllBlocks(benchmark::State& state) {
  // Outlives the controller, so the property is set both while that is made and throughout the
  // loop.
  const platform::ScopedProperty no_cache("vendor.camera.debug.disable_tuning_cache", "true");
  const auto controller = TuningFiles().MakeController();
  TestFrame frame;
  frame.coordinates.real_gain = 4;
  const auto names = SampleBlockNames();
  const Stopwatch stopwatch;
  for (auto _ : state) {
    const auto bundle = controller->CreateTuningBundleAndInterpolate(frame.MakePoint(*controller), names);
    if (!bundle.ok() || !TranslateEverything(**bundle).ok()) state.SkipWithError("The tuning was refused");
  }
  const double seconds = stopwatch.Seconds() / state.iterations();
  // An iteration of 2 ms, where a copy takes 0.5 ms, gives 4.
  state.counters["image_copies"] = seconds / SecondsToCopyImage();
}
BENCHMARK(InterpolateAndTranslateAllBlocks)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace rezaz
