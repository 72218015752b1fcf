// The whole library, loaded as a phone loads it.

#include <benchmark/benchmark.h>
#include <time.h>

#include <algorithm>
#include <filesystem>

#include "host/device_root.h"
#include "host/test_support/loaded_device.h"
#include "platform/android/log.h"
#include "platform/android/properties.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/sw_nodes/raw_pattern_node.h"

namespace host {
namespace {

constexpr int kRequestsPerRound = 70;

double ProcessorSeconds(auto function) {
  const auto now = [] {
    timespec time;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return time.tv_sec + time.tv_nsec / 1e9;
  };
  const double start = now();
  function();
  return now() - start;
}

struct StartedCamera {
  StartedCamera() {
    std::string error;
    android::base::SetMinimumLogSeverity(android::base::WARNING);
    CHECK(SetUpDeviceRoot(std::filesystem::temp_directory_path() / "camera_root", &error)) << error;
    CHECK(service = CameraService::Start("librezaz_hwl.so", &error)) << error;
    CHECK(camera = service->GetCamera(0, &error)) << error;
    stream = camera->MakeStream(0, {FindStreamFormat("raw10")}, &error).value();
    session.emplace(*camera, std::vector{stream});
  }

  void Stream(int requests) {
    for (int i = 0; i < requests; ++i) CHECK_EQ(session->Submit(), android::OK);
    session->WaitUntilAllEnded();
  }

  const platform::ScopedProperty graph{"persist.vendor.camera.request_specific_graph", "TestPatternGraph"};
  std::unique_ptr<CameraService> service;
  std::unique_ptr<Camera> camera;
  hal::Stream stream;
  std::optional<WatchedSession> session;
};

// Runs first and once, since a library is loaded only once.
void FromLoadingToTheFirstResult(benchmark::State& state) {
  for (auto _ : state) {
    const rezaz::Stopwatch starting;
    StartedCamera started;
    started.Stream(1);
    state.counters["first_result_ms"] = starting.Seconds() * 1e3;

    const rezaz::Stopwatch closing;
    started.session.reset();
    state.counters["close_ms"] = closing.Seconds() * 1e3;
  }
}
BENCHMARK(FromLoadingToTheFirstResult)->Iterations(1)->Unit(benchmark::kMillisecond);

// The processor time of all threads, the framework's among them, less that of drawing the pattern as often into as
// many buffers. The ratio is to copying an 8-megapixel image. The argument chooses the performance analyzer.
void RequestWithoutDrawing(benchmark::State& state) {
  const bool lite = state.range(0) != 0;
  const platform::ScopedProperty analyzer("vendor.camera.debug.camera_performance_analyzer.enable_lite",
                                          lite ? "1" : "0");
  StartedCamera started;
  started.Stream(kRequestsPerRound);

  const uint32_t row_bytes = started.stream.width * 10 / 8;
  const rezaz::RawPatternNode painter("painter", nullptr, started.stream.width, started.stream.height, false, 0);
  std::vector buffers(started.camera->Characteristic<uint8_t>(ANDROID_REQUEST_PIPELINE_MAX_DEPTH, 1),
                      std::vector<uint8_t>(row_bytes * started.stream.height));
  const auto draw = [&] {
    for (int i = 0; i < kRequestsPerRound; ++i) painter.WritePattern(buffers[i % buffers.size()].data(), i, row_bytes);
  };

  std::vector<double> seconds;
  for (auto _ : state) {
    const double streaming = ProcessorSeconds([&] { started.Stream(kRequestsPerRound); });
    seconds.push_back((streaming - ProcessorSeconds(draw)) / kRequestsPerRound);
  }
  std::ranges::sort(seconds);
  state.counters["request_ms"] = seconds[seconds.size() / 2] * 1e3;
  state.counters["ratio"] = seconds[seconds.size() / 2] / rezaz::SecondsToCopyImage();
}
BENCHMARK(RequestWithoutDrawing)->ArgName("lite")->Arg(0)->Arg(1)->Iterations(15)->Unit(benchmark::kMillisecond);

// From the streams of a preview and a photo to their finished graph, which has not started; the library's log tells
// when. The ratio is to copying an 8-megapixel image, and should stay below 100.
void BuildingAGraph(benchmark::State& state) {
  LoadedDevice tablet(kTablet, {"vendor.camera.debug.force_graph_recycling=false"});
  const std::vector<hal::Stream> streams = tablet.MakeStreams(0, {"yuv:1920x1080,preview", "jpeg:1920x1080"});
  WatchedSession session(tablet.camera(0), streams);

  std::optional<rezaz::Stopwatch> building;
  std::vector<double> seconds;
  const auto minimum = android::base::SetMinimumLogSeverity(android::base::INFO);
  auto reader = platform::SetLogReader([&](auto, std::string_view message) {
    if (message.find("Attempting to build a processing graph") != message.npos) building.emplace();
    if (message.find("Successfully constructed graph: ") != message.npos) seconds.push_back(building->Seconds());
  });
  for (auto _ : state) CHECK_EQ(session.Configure(streams), android::OK);
  platform::SetLogReader(std::move(reader));
  android::base::SetMinimumLogSeverity(minimum);

  CHECK_EQ(seconds.size(), state.iterations());
  std::ranges::sort(seconds);
  state.counters["building_ms"] = seconds[seconds.size() / 2] * 1e3;
  state.counters["ratio"] = seconds[seconds.size() / 2] / rezaz::SecondsToCopyImage();
}
BENCHMARK(BuildingAGraph)->Iterations(15)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace host
