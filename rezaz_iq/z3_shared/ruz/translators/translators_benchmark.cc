#include <benchmark/benchmark.h>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/translate_everything.h"

namespace rezaz {
namespace {

// One frame's work. With the interpolation before it, it may take five copies of an image.
void TranslateAllBlocks(benchmark::State& state) {
  const auto bundle = MakeSampleTuningBundle();
  const Stopwatch stopwatch;
  for (auto _ : state) {
    if (!TranslateEverything(*bundle).ok()) state.SkipWithError("The sample tuning was refused");
  }
  const double seconds = stopwatch.Seconds() / state.iterations();
  state.counters["image_copies"] = seconds / SecondsToCopyImage();
}
BENCHMARK(TranslateAllBlocks)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace rezaz
