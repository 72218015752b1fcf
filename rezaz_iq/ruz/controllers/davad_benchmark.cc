/*
 * Measures what one frame of shading correction costs for each of the tuned version numbers 1 to
 * 3. Tuning, context and statistics are made before the stopwatch starts; the loop then sends the
 * same input through one context, so its history carries on from frame to frame. The time is also
 * given in copies of an image.
 */
#include <benchmark/benchmark.h>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz_iq/controller/test_support/test_frame.h"
#include "rezaz_iq/controller/test_support/tuning_files.h"
#include "rezaz_iq/ruz/controllers/davad_controller_impl.h"
#include "rezaz_iq/ruz/controllers/test_support/tinted_stats.h"
#include "rezaz_iq/z3_shared/ruz/protos/lsc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/tuning_tree_set.pb.h"

namespace rezaz {
namespace {

// One frame with the version of that number. It may take ten copies of an image.
void CorrectShading(benchmark::State& state) {
  const TuningFiles files;
  files.EditRearTrees([&](zeruzeve::brackenfold::TuningTreeSet& trees) {
    zeruzeve::brackenfold::LscStaticParam param;
    trees.lsc().static_param().UnpackTo(&param);
    param.mutable_davad_static_param()->set_davad_version(static_cast<zeruzeve::DavadVersion>(state.range(0)));
    // `param` is an unpacked copy, so the new version counts only once it is packed back.
    trees.mutable_lsc()->mutable_static_param()->PackFrom(param);
  });
  const auto tuning = files.MakeController();
  const auto context = *DavadControllerImpl(tuning, nullptr).CreateContext("rear");
  const TintedStats stats(0.1f);
  DavadControllerInput input = {&stats, TestFrame().MakePoint(*tuning),
                                RegionOfInterest({3280, 2464}, Rect(8, 8, 3272, 2456))};
  const Stopwatch stopwatch;
  for (auto _ : state) {
    // A whole second passes the rate limit at any frame rate, as the longest wait is 997 ms;
    // otherwise cached tables would be timed.
    input.timestamp += Seconds(1);
    DavadControllerOutput output;
    if (!context->Process(input, &output).ok()) state.SkipWithError("The frame was refused");
  }
  const double seconds = stopwatch.Seconds() / state.iterations();
  state.counters["image_copies"] = seconds / SecondsToCopyImage();
}
BENCHMARK(CorrectShading)->DenseRange(1, 3)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace rezaz
