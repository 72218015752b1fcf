// A running preview, as an application and its user notice it: what a request costs, how soon the first picture comes,
// what a photo disturbs, and how long the framework waits for its calls.

#include <benchmark/benchmark.h>
#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <future>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "host/test_support/loaded_device.h"
#include "platform/imaging_driver/posix.h"
#include "rezaz/api/test_support/benchmark_references.h"

namespace {

// By thread, as the simulated phone allocates too. Threads that live at the same time have different places, which
// share no cache line, or counting would be the dearest part of an allocation.
struct alignas(64) AllocationCount {
  std::atomic<uint32_t> value;
};
std::array<AllocationCount, 1 << 16> allocation_counts;

std::atomic<double> seconds_in_simulated_kernel = 0;

}  // namespace

// These two stand before the functions of the same name that the library would call.

extern "C" void* __libc_malloc(size_t size);  // NOLINT: the C library's name
extern "C" void* malloc(size_t size) {
  thread_local std::atomic<uint32_t>& count = allocation_counts[gettid() % allocation_counts.size()].value;
  count.fetch_add(1, std::memory_order_relaxed);
  return __libc_malloc(size);
}

int imaging_driver::Ioctl(int fd, unsigned long request, void* argument) {
  static const auto kernel = reinterpret_cast<decltype(&Ioctl)>(dlsym(RTLD_NEXT, "_ZN14imaging_driver5IoctlEimPv"));
  // Its two looks at the clock are system calls, of which half falls outside of what they measure.
  static const double cost_of_look = [] {
    constexpr int kLooks = 1000;
    const rezaz::ProcessorStopwatch all(CLOCK_THREAD_CPUTIME_ID);
    for (int i = 0; i < kLooks; ++i) rezaz::ProcessorStopwatch{CLOCK_THREAD_CPUTIME_ID};
    return all.Seconds() / kLooks;
  }();
  const rezaz::ProcessorStopwatch stopwatch(CLOCK_THREAD_CPUTIME_ID);
  const int result = kernel(fd, request, argument);
  seconds_in_simulated_kernel += stopwatch.Seconds() + cost_of_look;
  return result;
}

namespace host {
namespace {

constexpr char kPreview[] = "yuv:1920x1080,preview";

double Median(std::vector<double> values) {
  std::ranges::sort(values);
  return values[values.size() / 2];
}

// What the camera library has used so far, with the framework's share of the calling thread. The threads of the
// simulated phone and the framework's own are left out, as are the commands that the simulated kernel runs on the
// caller's.
struct Usage {
  // On a thread that is gone before the next look, since looking costs something, too.
  static Usage Now() { return std::async(std::launch::async, &Usage::Look).get(); }

  static Usage Look() {
    Usage sum;
    sum.seconds = -seconds_in_simulated_kernel;
    for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
      std::string name;
      std::getline(std::ifstream(task.path() / "comm"), name);
      if (name.starts_with("Sim") || name == "motion_sensors" || name.ends_with("_ResultDisp")) continue;
      double nanoseconds = 0;
      std::ifstream(task.path() / "schedstat") >> nanoseconds;
      sum.seconds += nanoseconds * 1e-9;
      sum.allocations += allocation_counts[std::stoi(task.path().filename()) % allocation_counts.size()].value;
      constexpr std::string_view kWakes = "voluntary_ctxt_switches:";
      std::ifstream status(task.path() / "status");
      for (std::string line; std::getline(status, line);) {
        if (line.starts_with(kWakes)) sum.wakes += std::stod(line.substr(kWakes.size()));
      }
    }
    return sum;
  }

  double seconds = 0;
  double wakes = 0;
  double allocations = 0;
};

// The ratio is to copying an 8-megapixel image; at most 12, better 6. `waking` is the part of it that the processors
// spend on waking threads. A phone as sold runs a "user" build; on the others, the library also profiles itself.
void PreviewRequest(benchmark::State& state, const std::string& build_type) {
  constexpr int kRequests = 60;
  LoadedDevice tablet(kTablet, {"ro.build.type=" + build_type});
  WatchedSession session(tablet.camera(0), tablet.MakeStreams(0, {kPreview}));
  const auto stream = [&] {
    for (int i = 0; i < kRequests; ++i) CHECK_EQ(session.Submit(), android::OK);
  };
  stream();

  std::vector<double> seconds;
  std::vector<double> copies;
  double wakes = 0;
  double allocations = 0;
  for (auto _ : state) {
    const Usage before = Usage::Now();
    stream();
    const Usage after = Usage::Now();
    seconds.push_back((after.seconds - before.seconds) / kRequests);
    wakes += (after.wakes - before.wakes) / kRequests;
    allocations += (after.allocations - before.allocations) / kRequests;
    // Beside the simulated phone, too, whose threads slow down everything that runs on their processors.
    copies.push_back(rezaz::ProcessorSecondsToCopyImage());
  }
  const double wake = rezaz::ProcessorSecondsToWakeThread();
  session.WaitUntilAllEnded();
  session.Close();
  const auto per_request = [&](double sum) { return sum / static_cast<double>(state.iterations()); };
  const double copy = Median(copies);
  state.counters["request_ms"] = Median(seconds) * 1e3;
  state.counters["ratio"] = Median(seconds) / copy;
  state.counters["allocations"] = per_request(allocations);
  state.counters["wakes"] = per_request(wakes);
  state.counters["waking"] = per_request(wakes) * wake / copy;
}
BENCHMARK_CAPTURE(PreviewRequest, user, "user")->Iterations(8)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(PreviewRequest, userdebug, "userdebug")->Iterations(8)->Unit(benchmark::kMillisecond);

constexpr double kFramesPerSecond = 30;

// Its sensors do not wait for a busy computer, which then loses frames and says so.
class RealTimeTablet : public LoadedDevice {
 public:
  RealTimeTablet()
      : LoadedDevice(kTablet, {"vendor.camera.sim.pacing=real", "vendor.camera.sim.timeout_scale=1",
                               "vendor.camera.debug.force_graph_recycling=false"}) {
    warnings().Tolerate("");
  }
};

// From opening the camera, in the times of a frame; at most 10.
void FirstPreviewPicture(benchmark::State& state) {
  RealTimeTablet tablet;
  const std::vector<hal::Stream> streams = tablet.MakeStreams(0, {kPreview});
  std::vector<double> frame_times;
  for (auto _ : state) {
    const rezaz::Stopwatch since_opening;
    std::optional<double> seconds;
    const auto on_result = [&](const hal::CaptureResult& result, auto) {
      const bool has_picture =
          !result.output_buffers.empty() && result.output_buffers[0].status == hal::BufferStatus::kOk;
      if (has_picture && !seconds) seconds = since_opening.Seconds();
    };
    WatchedSession session(tablet.camera(0), streams, {.on_result = on_result});
    for (int i = 0; i < 10; ++i) CHECK_EQ(session.Submit(), android::OK);
    session.WaitUntilAllEnded();
    frame_times.push_back(seconds.value_or(1) * kFramesPerSecond);
  }
  state.counters["frame_times"] = Median(frame_times);
}
BENCHMARK(FirstPreviewPicture)->Iterations(10)->Unit(benchmark::kMillisecond);

// A preview of six seconds, without photos and with one in each second. The photos should add nothing to the frames
// that are lost, and only a busy computer loses any.
void PhotosBesidePreview(benchmark::State& state) {
  constexpr int kRequests = 180;
  constexpr int kFirst = 15;  // by then the stream runs evenly
  RealTimeTablet tablet;
  const std::vector<hal::Stream> streams = tablet.MakeStreams(0, {kPreview, "jpeg"});
  for (auto _ : state) {
    std::vector<int64_t> shutters;
    int failed = 0;
    const auto on_message = [&](const hal::NotifyMessage& message) {
      if (const auto* const shutter = std::get_if<hal::ShutterMessage>(&message)) {
        shutters.push_back(shutter->soe_timestamp);
      }
    };
    const auto on_result = [&](const hal::CaptureResult& result, auto) {
      for (const hal::StreamBuffer& buffer : result.output_buffers) {
        failed += buffer.stream_id == streams[0].id && buffer.status != hal::BufferStatus::kOk;
      }
    };
    WatchedSession session(tablet.camera(0), streams,
                           {.settings = {"android.control.aeTargetFpsRange=30,30"},  // or a dim scene slows it down
                            .on_result = on_result,
                            .on_message = on_message});
    for (int i = 0; i < kRequests; ++i) {
      const bool with_photo = state.range(0) != 0 && i % 30 == 29;
      const auto choose_outputs = [&](hal::CaptureRequest& request) {
        if (!with_photo) request.output_buffers.resize(1);
      };
      CHECK_EQ(session.Submit(choose_outputs), android::OK);
    }
    session.WaitUntilAllEnded();
    CHECK_GT(shutters.size(), kFirst);
    const double seconds = static_cast<double>(shutters.back() - shutters[kFirst]) * 1e-9;
    const auto frames = static_cast<double>(shutters.size() - 1 - kFirst);
    state.counters["frames_per_second"] = frames / seconds;
    state.counters["lost_frames"] = std::round(seconds * kFramesPerSecond - frames) + failed;
  }
}
BENCHMARK(PhotosBesidePreview)->ArgName("photos")->Arg(0)->Arg(1)->Iterations(1)->Unit(benchmark::kMillisecond);

// The calls that the framework waits for, as shares of the time that the platform grants each.
void PlatformCalls(benchmark::State& state) {
  constexpr double kDefaultSettingsBudget = 1e-3;
  constexpr double kConfigurationBudget = 0.5;
  constexpr double kFlushBudget = 0.1;
  RealTimeTablet tablet;
  {
    const std::unique_ptr<hal::CameraSession> session = tablet.camera(0).Open([](auto) {}, [](const auto&) {});
    std::unique_ptr<hal::HalCameraMetadata> settings;
    const double seconds = rezaz::SecondsPerCall(100, [&] {
      CHECK_EQ(session->hwl()->ConstructDefaultRequestSettings(hal::RequestTemplate::kPreview, &settings), android::OK);
    });
    state.counters["default_settings"] = seconds / kDefaultSettingsBudget;
  }

  const std::vector<hal::Stream> streams = tablet.MakeStreams(0, {kPreview, "jpeg"});
  WatchedSession session(tablet.camera(0), streams);
  std::vector<double> configurations;
  std::vector<double> flushes;
  for (auto _ : state) {
    configurations.push_back(rezaz::SecondsPerCall(1, [&] { CHECK_EQ(session.Configure(streams), android::OK); }));
    for (int i = 0; i < 20; ++i) {
      CHECK_EQ(session.Submit([](hal::CaptureRequest& request) { request.output_buffers.resize(1); }), android::OK);
    }
    flushes.push_back(rezaz::SecondsPerCall(1, [&] { session.Flush(); }));
  }
  state.counters["configuration"] = Median(configurations) / kConfigurationBudget;
  state.counters["flush"] = Median(flushes) / kFlushBudget;
  state.counters["slowest_flush"] = std::ranges::max(flushes) / kFlushBudget;
}
BENCHMARK(PlatformCalls)->Iterations(15)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace host
