// What a frame costs on its way from one node to the next, beside the same graphs in oneTBB's flow graph. In both, the
// end of a request sends the next one, so that the number in flight stays the same.
#include <benchmark/benchmark.h>
#include <oneapi/tbb/flow_graph.h>

#include <algorithm>
#include <deque>

#include "platform/android/properties.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/fabric/graph/graph_test_util.h"
#include "rezaz/utils/profiling/performance_analyzer_factory.h"

namespace rezaz {
namespace {

constexpr int64_t kHopsPerIteration = 100'000;
constexpr uint32_t kCamera = 0;
constexpr int64_t kFrameDurationNs = 33'333'333;

// Chains side by side between one source and one sink.
struct Shape {
  int chains;
  int length;
  int in_flight;
  int64_t hops = kHopsPerIteration;

  // A request passes each node of the shape once, so it is worth chains * length hops: one chain
  // of 100 gives 100'000 / 100 = 1000 requests, one of 1000 gives 100. The product should divide
  // hops evenly, or fewer hops run than the results are divided by.
  int64_t requests() const { return hops / (chains * length); }
};

class FabricGraph {
 public:
  // With `profiled`, it reports to the analyzer that the properties choose.
  explicit FabricGraph(const Shape& shape, bool profiled = false) : shape_(shape), source_(graph_.AddSource("source")) {
    // One input group with an input for each chain, so that the sink runs once for a request and
    // not once for each chain.
    TestNode& sink =
        graph_.Add("sink", {.groups = {std::vector<WindowParams>(shape.chains)},
                            .on_process = [this](TestRun& run) { return OnRequestDone(run.frame_number); }});
    for (int chain = 0; chain < shape.chains; ++chain) {
      OutputPort* end = source_.output();
      for (int i = 0; i < shape.length; ++i) end = graph_.Add(StrCat("node", chain, "_", i), {}, end).output();
      CHECK_EQ(graph_.Connect(end, sink.input(chain)), OkStatus());
    }
    rig_.emplace(graph_);
    if (profiled) {
      analyzer_ = CameraPerformanceAnalyzer::Create(graph_, GraphConfiguration(), /*session_id=*/0);
      rig_->runner().SetPerformanceAnalyzer(analyzer_.get());
      for (const auto& node : graph_.GetNodes()) node->SetPerformanceAnalyzer(analyzer_.get());
    }
    CHECK_EQ(rig_->runner().StartGraph(), OkStatus());
  }

  // Sends the first in_flight requests; OnRequestDone sends the others. in_flight must not be
  // above requests(), as this loop doesn't check. Runs can follow each other, since the graph
  // stays started and the frame numbers go on.
  void Run() {
    MutexLock lock(mutex_);
    finished_ = 0;
    for (int i = 0; i < shape_.in_flight; ++i) SendRequest();
    while (finished_ != shape_.requests()) all_finished_.Wait(mutex_);
  }

 private:
  void SendRequest() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    const CpaHandle analyzer = analyzer_.get();
    const int64_t frame = next_frame_++;
    // Made-up times that don't depend on the clock: frame 0 gets 33'333'333 ns, frame 2 gets
    // 99'999'999 ns.
    const int64_t time = (frame + 1) * kFrameDurationNs;
    analyzer.RecordRequestReceived(kCamera, frame);
    analyzer.RecordRequestAccepted(kCamera, frame, {.framework_request_id = static_cast<uint32_t>(frame)});
    analyzer.RecordStartOfFrame(kCamera, frame, /*event_counter=*/frame + 1, time, time, time);
    // Comes last, since a worker may take up the frame at once and the analyzer should have the
    // request by then.
    source_.SendNext();
  }

  Status OnRequestDone(int64_t frame) {
    // Recorded before the request is counted, so that Run can't return with a response still to be
    // recorded.
    CpaHandle(analyzer_.get()).RecordFrameworkResponse(kCamera, frame, /*reason=*/0, {});
    MutexLock lock(mutex_);
    // With 1000 requests and 8 in flight, completion 992 still sends one (992 + 8 = 1000) and the
    // last 8 send none.
    if (++finished_ + shape_.in_flight <= shape_.requests()) SendRequest();
    if (finished_ == shape_.requests()) all_finished_.Signal();
    return OkStatus();
  }

  const Shape shape_;
  Mutex mutex_;  // also held to send
  CondVar all_finished_;
  int64_t finished_ ABSL_GUARDED_BY(mutex_) = 0;
  int64_t next_frame_ ABSL_GUARDED_BY(mutex_) = 0;
  // Declared before the graph and the rig and so destroyed after them, as they were given a plain
  // pointer to it.
  std::unique_ptr<CameraPerformanceAnalyzer> analyzer_;
  TestGraph graph_;
  TestSource& source_;
  std::optional<RunnerRig> rig_;
};

double SecondsPerFlowGraphHop(const Shape& shape) {
  namespace flow = oneapi::tbb::flow;
  flow::graph graph;
  flow::broadcast_node<int64_t> source(graph);
  std::vector<int> arrivals(shape.requests());
  // The sink is serial, so the counts need no lock. They aren't cleared between runs either: with
  // 10 chains, a request is done at arrival 10 in the first run and at arrival 20 in the second.
  flow::function_node<int64_t> sink(graph, flow::serial, [&](int64_t request) {
    const bool is_done = ++arrivals[request] % shape.chains == 0;
    // Each request sends the one in_flight places on, so that no shared counter is needed: with 8
    // in flight, 0 sends 8 and 8 sends 16, until 992 + 8 reaches 1000.
    if (is_done && request + shape.in_flight < shape.requests()) source.try_put(request + shape.in_flight);
  });
  // A deque doesn't move its elements as it grows; the edges and `end` refer to them.
  std::deque<flow::function_node<int64_t, int64_t>> nodes;
  for (int chain = 0; chain < shape.chains; ++chain) {
    flow::sender<int64_t>* end = &source;
    for (int i = 0; i < shape.length; ++i) {
      flow::make_edge(*end, nodes.emplace_back(graph, flow::serial, [](int64_t request) { return request; }));
      end = &nodes.back();
    }
    flow::make_edge(*end, sink);
  }
  const auto run = [&] {
    for (int request = 0; request < shape.in_flight; ++request) source.try_put(request);
    graph.wait_for_all();
  };
  run();
  // Divides by the constant, so the shape must have the default number of hops.
  return SecondsPerCall(10, run) / kHopsPerIteration;
}

void BM_Hop(benchmark::State& state) {
  android::base::SetMinimumLogSeverity(android::base::ERROR);
  const Shape shape{static_cast<int>(state.range(0)), static_cast<int>(state.range(1)),
                    static_cast<int>(state.range(2))};
  // Measured before the fabric graph exists, so that its workers can't disturb the flow graph.
  const double flow_graph_hop = SecondsPerFlowGraphHop(shape);
  FabricGraph graph(shape);
  graph.Run();

  const Stopwatch stopwatch;
  for (auto _ : state) graph.Run();
  // A run of 50 ms, for example, makes 0.05 s / 100'000 = 500 ns for a hop.
  const double hop = stopwatch.Seconds() / (state.iterations() * kHopsPerIteration);
  state.counters["hop_ns"] = hop * 1e9;
  state.counters["tbb_hop_ns"] = flow_graph_hop * 1e9;
  state.counters["times_tbb"] = hop / flow_graph_hop;
}
BENCHMARK(BM_Hop)
    ->ArgNames({"chains", "length", "in_flight"})
    ->ArgsProduct({{1}, {100, 1000}, {1, 8}})
    ->ArgsProduct({{10}, {10}, {1, 8}})
    ->Iterations(10)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// What an analyzer adds to a hop. Short runs with and without it take turns and the median of their ratios counts, so
// that other load on the machine cancels out.
void BM_ProfiledHop(benchmark::State& state, PerformanceAnalyzerKind kind) {
  android::base::SetMinimumLogSeverity(android::base::ERROR);
  // Set before the graphs are made, because the analyzer is chosen when the profiled one is built.
  const platform::ScopedProperty build_type("ro.build.type",
                                            kind == PerformanceAnalyzerKind::kLite ? "user" : "userdebug");
  CHECK(SelectPerformanceAnalyzer() == kind);
  const Shape shape{static_cast<int>(state.range(0)), static_cast<int>(state.range(1)),
                    static_cast<int>(state.range(2)), /*hops=*/5000};
  FabricGraph plain(shape);
  FabricGraph profiled(shape, /*profiled=*/true);
  plain.Run();
  profiled.Run();

  std::vector<double> ratios;
  for (auto _ : state) {
    const double plain_seconds = SecondsPerCall(1, [&] { plain.Run(); });
    ratios.push_back(SecondsPerCall(1, [&] { profiled.Run(); }) / plain_seconds);
  }
  std::ranges::sort(ratios);
  // With 301 ratios this is index 150, which has 150 values on either side.
  state.counters["times_plain"] = ratios[ratios.size() / 2];
}

void ProfiledShapes(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgNames({"chains", "length", "in_flight"})
      ->Args({1, 100, 1})
      ->Args({10, 10, 8})
      ->Iterations(301)
      ->UseRealTime()
      ->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(BM_ProfiledHop, lite, PerformanceAnalyzerKind::kLite)->Apply(ProfiledShapes);
BENCHMARK_CAPTURE(BM_ProfiledHop, full, PerformanceAnalyzerKind::kFull)->Apply(ProfiledShapes);

// The processor time of the whole process while a started graph has nothing to do.
void BM_IdleSecond(benchmark::State& state) {
  // The run makes the workers do some work first, so that the measured second shows them after
  // they went back to waiting.
  FabricGraph graph({.chains = 10, .length = 10, .in_flight = 8});
  graph.Run();
  for (auto _ : state) SleepFor(Seconds(1));
}
BENCHMARK(BM_IdleSecond)->Iterations(1)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace rezaz
