// What every frame pays for diagnostics and error handling that nobody looks at, beside one atomic load.

#include <benchmark/benchmark.h>
#include <malloc.h>

#include <atomic>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {
namespace {

std::atomic<bool> flag;

// Each of these is a function of the frame's path with one diagnostic in it. This one is the reference.
[[gnu::noinline]] void TestFlag(int frame) {
  if (flag.load(std::memory_order_relaxed)) benchmark::DoNotOptimize(StrCat("Frame ", frame));
}
[[gnu::noinline]] void TraceSection(int frame) {
  const PerfTrace trace(0, [&] { return StrCat("Frame ", frame); });
}
[[gnu::noinline]] void LogLine(int frame) { LOG(VERBOSE) << StrCat("Frame ", frame); }

void MeasureInAtomicLoads(benchmark::State& state, auto call) {
  constexpr int kCalls = 50'000'000;
  benchmark::DoNotOptimize(&flag);  // or the compiler knows that nobody sets it
  for (auto _ : state) call();
  state.counters["atomic_loads"] = SecondsPerCall(kCalls, call) / SecondsPerCall(kCalls, [] { TestFlag(7); });
}

void DisabledTraceSection(benchmark::State& state) {
  MeasureInAtomicLoads(state, [] { TraceSection(7); });
}
BENCHMARK(DisabledTraceSection);

void FilteredLogLine(benchmark::State& state) {
  MeasureInAtomicLoads(state, [] { LogLine(7); });
}
BENCHMARK(FilteredLogLine);

[[gnu::noinline]] Status PassOn(const Status& status) {
  RETURN_IF_ERROR(status) << "never built";
  return OkStatus();
}

void PassingOnOkStatus(benchmark::State& state) {
  const Status ok;
  MeasureInAtomicLoads(state, [&] { benchmark::DoNotOptimize(PassOn(ok)); });

  std::vector<Status> kept(1000);
  const size_t heap_before = mallinfo2().uordblks;
  for (Status& status : kept) status = PassOn(Status(StatusCode::kOk, "a text too long to lie inside a string"));
  state.counters["heap_bytes"] = mallinfo2().uordblks - heap_before;
}
BENCHMARK(PassingOnOkStatus);

}  // namespace
}  // namespace rezaz
