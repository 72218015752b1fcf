// Random sequences that a benchmark plays to an algorithm, to count how many go wrong and in which way.
//
//   void Focus(benchmark::State& state) {
//     platform::PlaySequences(state, 3000, [](uint32_t seed, std::ostream* frames) {
//       ...
//       return platform::Faults{{"blurred_%", 100.0 * is_blurred}, {"searching_%", 100.0 * searches / frames_played}};
//     });
//   }
//   BENCHMARK(Focus)->Iterations(1)->Unit(benchmark::kSecond);
//
// Each sequence follows from its seed alone. CAMERA_SEED=FIRST-LAST plays others than usual, and CAMERA_SEED=N that
// one, frame by frame: then `frames` is where the sequence prints what it sees and does.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdint>
#include <execution>
#include <functional>
#include <iostream>
#include <map>
#include <numeric>
#include <string>
#include <vector>

#include "platform/test_support/environment.h"

namespace platform {

// Of one sequence. Their means become the benchmark's counters.
using Faults = std::map<std::string, double>;

inline void PlaySequences(benchmark::State& state, uint32_t count,
                          const std::function<Faults(uint32_t seed, std::ostream* frames)>& play) {
  constexpr size_t kSeedsToName = 8;
  const auto [first, last] = ReadSeeds({0, count - 1});
  std::vector<uint32_t> seeds(last - first + 1);
  std::iota(seeds.begin(), seeds.end(), first);
  std::vector<Faults> faults(seeds.size());
  for (auto _ : state) {
    if (seeds.size() == 1) {
      faults[0] = play(first, &std::cout);
    } else {
      std::transform(std::execution::par, seeds.begin(), seeds.end(), faults.begin(),
                     [&](uint32_t seed) { return play(seed, nullptr); });
    }
  }

  for (const auto& [name, unused] : faults[0]) {
    std::vector<size_t> order(seeds.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, std::greater(), [&](size_t i) { return faults[i].at(name); });
    double sum = 0;
    for (const Faults& of_one : faults) sum += of_one.at(name);
    state.counters[name] = sum / seeds.size();
    if (seeds.size() == 1 || sum == 0) continue;
    std::cout << name << " is worst with the seeds";
    for (size_t i = 0; i < std::min(order.size(), kSeedsToName) && faults[order[i]].at(name) > 0; ++i)
      std::cout << ' ' << seeds[order[i]];
    std::cout << '\n';
  }
}

}  // namespace platform
