// A tree of two levels, of which four leaves contribute, beside only parsing those leaves.

#include <benchmark/benchmark.h>

#include <ctime>

#include "rezaz_iq/z3_shared/interpolation/interpolator.h"
#include "rezaz_iq/z3_shared/interpolation/tree_test_util.h"
#include "rezaz_iq/z3_shared/protos/lsc_tables.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/blc_param.pb.h"

namespace rezaz {
namespace {

using ::zeruzeve::Level;

// The small case: 16 floats, so the cost of the walk itself weighs more.
zeruzeve::brackenfold::BlcDynamicParam BlackLevels() {
  zeruzeve::brackenfold::BlcDynamicParam levels;
  for (auto* offsets : {levels.mutable_offsets_r(), levels.mutable_offsets_gr(), levels.mutable_offsets_gb(),
                        levels.mutable_offsets_b()}) {
    offsets->Resize(4, 64);
  }
  return levels;
}

// The large case: four lists of 33 * 25 = 825 gains, where parsing and adding floats weigh more.
zeruzeve::LscTables ShadingTables() {
  zeruzeve::LscTables tables;
  tables.set_width(33);
  tables.set_height(25);
  for (auto* gains : {tables.mutable_lsc_grid_gain_r(), tables.mutable_lsc_grid_gain_gr(),
                      tables.mutable_lsc_grid_gain_gb(), tables.mutable_lsc_grid_gain_b()}) {
    gains->Resize(33 * 25, 1.5);
  }
  return tables;
}

// The state lies in a gap on both levels. 3500 is a quarter of the way from 3000 to 5000, and 4 a
// third of the way from 2 to 8, so the leaves get about 0.5, 0.25, 0.167 and 0.083.
template <typename Parameters>
void InterpolateTwoLevels(benchmark::State& state, Parameters leaf) {
  const Level gains = MakeLevel(Level::GAIN, {MakeLeaf(1, 2, leaf), MakeLeaf(8, 16, leaf)});
  const auto tree = MakeTree(MakeLevel(Level::CCT, {MakeBranch(2000, 3000, gains), MakeBranch(5000, 6000, gains)}));
  const auto camera_state = MakeState(3500, 4);

  // Processor time, which a busy machine does not stretch.
  const std::clock_t start = std::clock();
  for (auto _ : state) {
    // A fresh message on each pass, as in the parsing loop below, so both sides pay for allocating
    // its lists.
    Parameters out;
    if (!InterpolateTuningTree(tree, camera_state, &out).ok()) state.SkipWithError("interpolation failed");
  }
  const std::clock_t interpolated = std::clock();

  // Parses the four leaves as many times as the loop above interpolated, so the two spans can be
  // divided directly.
  for (int64_t i = 0; i < state.iterations(); ++i) {
    for (const auto& branch : tree.dynamic_top_level().nodes()) {
      for (const auto& node : branch.child_level().nodes())
        benchmark::DoNotOptimize(Parameters().ParseFromString(node.dynamic_param().value()));
    }
  }
  // 1 would mean that interpolation costs no more than parsing its leaves.
  state.counters["ratio"] = static_cast<double>(interpolated - start) / (std::clock() - interpolated);
}
BENCHMARK_CAPTURE(InterpolateTwoLevels, SmallMessage, BlackLevels());
BENCHMARK_CAPTURE(InterpolateTwoLevels, LensShadingTable, ShadingTables());

}  // namespace
}  // namespace rezaz
