#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/qmis/test_support/simulated_machine.h"
#include "rezaz/qmis/transaction_builder.h"

namespace rezaz {
namespace {

constexpr char kDevice[] = "mcsc";
constexpr RegisterDescriptor kTable{"block", "table", 0x1000, 1000};

void AppendWrites(IoEntryBuilder& io) {
  io.Reserve(kTable.count);
  for (uint32_t i = 0; i < kTable.count; ++i) io.Write(0, kTable[i], i);
}

// The client's share of a frame's register list.
void BuildThousandWrites(benchmark::State& state) {
  const SimulatedMachine simulation;
  const auto client = simulation.OpenClient(kDevice);
  IoEntryBuilder io(client.get());
  for (auto _ : state) {
    AppendWrites(io);
    benchmark::DoNotOptimize(io.Take());
  }
  state.SetItemsProcessed(state.iterations() * kTable.count);
}
BENCHMARK(BuildThousandWrites);

void SubmitThousandWrites(benchmark::State& state) {
  const SimulatedMachine simulation;
  simulation.UseRegisterFile(kDevice);
  const auto client = simulation.OpenEnabledClient(kDevice);
  IoEntryBuilder io(client.get());
  for (auto _ : state) {
    AppendWrites(io);
    CHECK(io.Submit().ok());
  }
  state.counters["commands_per_list"] = benchmark::Counter(
      simulation.machine().CommandCount(kDevice, QMIS_CMD_ID_REGISTER_IO), benchmark::Counter::kAvgIterations);
}
BENCHMARK(SubmitThousandWrites);

// From the interrupt to the handler, with the event thread asleep.
void EventToHandler(benchmark::State& state) {
  const SimulatedMachine simulation;
  const auto client = simulation.OpenClientWithEventThread(kDevice);
  CHECK(client->EventControlSet(client->GetDeviceId(), HwEvent(1), kEventIrqEnable | kEventQueueEnable).ok());
  std::atomic<int64_t> handled_ns = 0;
  const auto handle = client->AcquireEventThread([&](const QmisEvent&) {
    handled_ns = GetCurrentBootTimeNanos();
    return OkStatus();
  });
  std::vector<double> seconds;
  for (auto _ : state) {
    const int64_t raised_ns = GetCurrentBootTimeNanos();
    simulation.RaiseInterrupt(kDevice, 1);
    do {
      SleepFor(Microseconds(200));
    } while (handled_ns < raised_ns);
    state.SetIterationTime(seconds.emplace_back(ToDoubleSeconds(Nanoseconds(handled_ns - raised_ns))));
  }
  std::ranges::sort(seconds);
  state.counters["thread_wakes"] = seconds[seconds.size() / 2] / SecondsToWakeThread();
}
BENCHMARK(EventToHandler)->UseManualTime()->Iterations(2000);

}  // namespace
}  // namespace rezaz
