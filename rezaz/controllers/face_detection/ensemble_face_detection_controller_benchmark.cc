#include "rezaz/controllers/face_detection/ensemble_face_detection_controller.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <thread>
#include <vector>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/thread_schedule.h"
#include "rezaz/controllers/external_task/external_task_controller_impl.h"
#include "rezaz/controllers/face_detection/face_detection_engine.h"
#include "rezaz/controllers/face_detection/test_support/face_image.h"

namespace rezaz {
namespace {

struct IdleEngine final : FaceDetectionEngine {
  StatusOr<FaceDetections> Process(const FaceDetectionContextInput&) override { return FaceDetections(); }
};

// Wakes a thread that answers at once, and waits for the answer. How long a wake takes depends on which processors the
// two threads are on and how soundly they sleep, so that detections are compared with one of the same moment.
class Echo {
 public:
  ~Echo() {
    Say(kEnded);
    thread_.join();
  }

  void Ask() {
    Say(kAsked);
    WaitWhile(kAsked);
  }

 private:
  enum State { kAnswered, kAsked, kEnded };

  void Say(State state) {
    {
      MutexLock lock(mutex_);
      state_ = state;
    }
    changed_.Signal();  // only the other side can be waiting
  }
  State WaitWhile(State state) {
    MutexLock lock(mutex_);
    while (state_ == state) changed_.Wait(mutex_);
    return state_;
  }

  Mutex mutex_;
  CondVar changed_;
  State state_ ABSL_GUARDED_BY(mutex_) = kAnswered;
  std::thread thread_{[this] {
    ApplyThreadSchedule(kSchedHighPriority);  // that of a detection
    while (WaitWhile(kAnswered) == kAsked) Say(kAnswered);
  }};
};

// What handing a detection to the pool's threads adds to one on the caller's thread. The detector itself takes no time.
void DetectInThePool(benchmark::State& state) {
  const platform::ScopedProperty no_worker("vendor.camera.debug.enable_face_detection_worker_thread", "false");
  const auto make_options = [](bool use_thread_pool) {
    return EnsembleFaceDetectionController::Options{.external_tasks = std::make_shared<ExternalTaskControllerImpl>(2),
                                                    .use_thread_pool = use_thread_pool,
                                                    .engine_factory = [] { return std::make_unique<IdleEngine>(); }};
  };
  const FaceDetectionContextOptions session = {.specification = {.image_size = {4000, 3000},
                                                                 .position = CameraPosition::kRear,
                                                                 .focal_length = 4,
                                                                 .sensor_size = {6.4f, 4.8f}},
                                               .frame_rate = {30, 30}};
  EnsembleFaceDetectionController pool(make_options(true)), inline_detection(make_options(false));
  const auto pooled = *pool.AcquireContext(session);
  const auto direct = *inline_detection.AcquireContext(session);
  const auto image = MakeFaceImage({640, 480}, std::nullopt);
  Echo echo;
  std::vector<double> in_pool, inline_seconds, two_wakes;
  int64_t frame = 0;
  for (auto _ : state) {
    const FaceDetectionContextInput input = {.frame_number = ++frame, .image = image};
    in_pool.push_back(SecondsPerCall(1, [&] { benchmark::DoNotOptimize(pooled->Process(input)); }));
    inline_seconds.push_back(SecondsPerCall(1, [&] { benchmark::DoNotOptimize(direct->Process(input)); }));
    two_wakes.push_back(SecondsPerCall(1, [&] { echo.Ask(); }));
  }
  const auto median = [](std::vector<double>& values) {
    std::ranges::nth_element(values, values.begin() + values.size() / 2);
    return values[values.size() / 2];
  };
  state.counters["thread_wakes"] = (median(in_pool) - median(inline_seconds)) / (median(two_wakes) / 2);
}
BENCHMARK(DetectInThePool)->Iterations(5'000);

}  // namespace
}  // namespace rezaz
