// Converting the whole Bayer register set, as the pipeline does for every frame, beside waking a thread.

#include <benchmark/benchmark.h>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"

namespace rezaz {
namespace {

void Convert(Z3aaRegisterRevision revision, auto&... groups) { (groups.ConvertToNative(revision), ...); }

void ConvertBayerSet(benchmark::State& state, Z3aaRegisterRevision revision) {
  ShadeletCsrConfigValue set;
  const Stopwatch stopwatch;
  for (auto _ : state) {
    Convert(revision, set.frame_config, set.linearization, set.greenimbalance, set.lsc_config, set.lsc_stats,
            set.awb_stats, set.histogram[0], set.histogram[1], set.histogram[2], set.post_lsc_ae_stats, set.cdaf_stats,
            set.wbg_bds_motion, set.gtm, set.gamma, set.csc, set.rgb_scaler, set.scaler, set.zzhdr, set.lightness,
            set.pre_lsc_ae_stats);
    benchmark::DoNotOptimize(set);
  }
  const double seconds = stopwatch.Seconds() / state.iterations();
  state.counters["ratio"] = seconds / SecondsToWakeThread();
}
BENCHMARK_CAPTURE(ConvertBayerSet, kB0, Z3aaRegisterRevision::kB0);
BENCHMARK_CAPTURE(ConvertBayerSet, kPro, Z3aaRegisterRevision::kPro);

}  // namespace
}  // namespace rezaz
