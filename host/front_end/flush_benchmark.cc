// How long the framework waits for a flush and for a close, wherever they fall. Neither should ever take a second.
//
// In the stream, a flush drops the oldest request and waits for the frames of the others. Up to three are still to
// start, and the last is read out and processed. That takes four frame times; all else takes a few milliseconds.

#include <benchmark/benchmark.h>

#include <algorithm>

#include "host/test_support/loaded_device.h"
#include "rezaz/api/test_support/benchmark_references.h"

namespace host {
namespace {

enum Moment { kAfterTheFirstRequest, kInTheStream, kInStandby, kInLongExposures };
constexpr const char* kMomentNames[] = {"after the first request", "in the stream", "in standby",
                                        "in four exposures of 0.8 s"};

void GoTo(Moment moment, WatchedSession& session) {
  constexpr uint32_t kDpmMode = 0x83000005;
  constexpr int32_t kStandby = 4;
  const auto take = [&](int count) {
    for (int i = 0; i < count; ++i) session.Submit();
  };
  if (moment != kAfterTheFirstRequest) {
    take(5);
    session.WaitUntilAllEnded();
  }
  switch (moment) {
    case kAfterTheFirstRequest: return take(1);
    case kInTheStream: return take(4);
    case kInStandby:
      session.Submit([](hal::CaptureRequest& request) { request.settings->Set(kDpmMode, kStandby); });
      return session.WaitUntilAllEnded();
    case kInLongExposures:
      for (int i = 0; i < 4; ++i) {
        session.Submit([](hal::CaptureRequest& request) {
          request.settings->Set<uint8_t>(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_OFF);
          request.settings->Set<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME, 800'000'000);
          request.settings->Set<int64_t>(ANDROID_SENSOR_FRAME_DURATION, 800'000'000);
        });
      }
  }
}

void FlushAndClose(benchmark::State& state) {
  const auto moment = static_cast<Moment>(state.range(0));
  state.SetLabel(kMomentNames[moment]);
  LoadedDevice tablet(kTablet, {"vendor.camera.sim.pacing=real", "vendor.camera.sim.timeout_scale=1"});
  tablet.warnings().Tolerate("");  // what is cut off is reported
  WatchedSession session(tablet.camera(0), tablet.MakeStreams(0, {"yuv:640x480,preview"}));
  double flush = 0, close = 0;
  for (auto _ : state) {
    GoTo(moment, session);
    const rezaz::Stopwatch flushing;
    session.Flush();
    flush = std::max(flush, flushing.Seconds());
    session.Reopen();
    GoTo(moment, session);
    const rezaz::Stopwatch closing;
    session.Close();
    close = std::max(close, closing.Seconds());
    session.Reopen();
  }
  state.counters["longest_flush_ms"] = flush * 1e3;
  state.counters["longest_close_ms"] = close * 1e3;
}
BENCHMARK(FlushAndClose)->DenseRange(kAfterTheFirstRequest, kInLongExposures)->Iterations(10);

}  // namespace
}  // namespace host
