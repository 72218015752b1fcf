/*
 * Measures what the client costs on a simulated machine, in two pairs. The first pair builds lists
 * of a thousand writes, without and with submitting them. The second times how long a sleeping
 * thread takes to react, once through the client's event thread and once through a bare eventfd,
 * with WakeTimer doing the same measurement for both.
 */
#include <benchmark/benchmark.h>
#include <sys/eventfd.h>

#include <algorithm>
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
    // Take leaves the builder empty for the next round, and the list is destroyed at once, so its
    // storage can be used again.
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
  // kAvgIterations divides the total by the number of rounds, so 1 means that each list went out
  // in a single command.
  state.counters["commands_per_list"] = benchmark::Counter(
      simulation.machine().CommandCount(kDevice, QMIS_CMD_ID_REGISTER_IO), benchmark::Counter::kAvgIterations);
}
BENCHMARK(SubmitThousandWrites);

// The time from `wake` until another thread, which was asleep, calls Arrive.
class WakeTimer {
 public:
  void Arrive() {
    // The time is stored before the signal, so Run reads it only after it is complete.
    arrived_ns_ = GetCurrentBootTimeNanos();
    arrived_.Signal(OkStatus());
  }

  void Run(benchmark::State& state, const auto& wake) {
    std::vector<double> seconds;
    for (auto _ : state) {
      // Without the reset, the signal of the last round would end the wait at once. The sleep then
      // gives the other thread time to block again.
      arrived_.ResetFence();
      SleepFor(Microseconds(500));
      const int64_t start_ns = GetCurrentBootTimeNanos();
      wake();
      arrived_.WaitForDone(InfiniteDuration());
      state.SetIterationTime(seconds.emplace_back(ToDoubleSeconds(Nanoseconds(arrived_ns_ - start_ns))));
    }
    std::ranges::sort(seconds);
    // The median, in units of a plain thread wake-up, so that a few slow rounds do not distort it.
    state.counters["thread_wakes"] = seconds[seconds.size() / 2] / SecondsToWakeThread();
  }

 private:
  int64_t arrived_ns_ = 0;
  SoftwareFence arrived_;
};

void EventToHandler(benchmark::State& state) {
  const SimulatedMachine simulation;
  const auto client = simulation.OpenClientWithEventThread(kDevice);
  CHECK(client->EventControlSet(client->GetDeviceId(), HwEvent(1), kEventIrqEnable | kEventQueueEnable).ok());
  WakeTimer timer;
  // `handle` is declared after `timer` and so goes first; the handler refers to `timer`.
  const auto handle = client->AcquireEventThread([&](const QmisEvent&) {
    timer.Arrive();
    return OkStatus();
  });
  imaging_driver::DeviceNode& hardware = simulation.machine().node(kDevice);
  timer.Run(state, [&] { hardware.RaiseEvent(1); });
}
BENCHMARK(EventToHandler)->UseManualTime()->Iterations(2000);

// The part of that which no client can avoid: a poll that wakes, and one system call that takes the event.
void BareDescriptorToThread(benchmark::State& state) {
  const SharedFd fd(eventfd(0, EFD_CLOEXEC));
  WakeTimer timer;
  const std::jthread reader([&] {
    pollfd entry{.fd = fd.get(), .events = POLLIN};
    // Waits exactly as often as Run wakes it. One round more would block in poll for good, and the
    // jthread's destructor would never finish joining.
    for (int64_t i = 0; i < state.max_iterations; ++i) {
      eventfd_t count = 0;
      poll(&entry, 1, -1);
      eventfd_read(fd.get(), &count);
      timer.Arrive();
    }
  });
  timer.Run(state, [&] { eventfd_write(fd.get(), 1); });
}
BENCHMARK(BareDescriptorToThread)->UseManualTime()->Iterations(2000);

}  // namespace
}  // namespace rezaz
