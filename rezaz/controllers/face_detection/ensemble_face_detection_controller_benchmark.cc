#include "rezaz/controllers/face_detection/ensemble_face_detection_controller.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <vector>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/controllers/external_task/external_task_controller_impl.h"
#include "rezaz/controllers/face_detection/face_detection_engine.h"
#include "rezaz/controllers/face_detection/test_support/oval_image.h"

namespace rezaz {
namespace {

struct IdleEngine final : FaceDetectionEngine {
  StatusOr<FaceDetections> Process(const FaceDetectionContextInput&) override { return FaceDetections(); }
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
  const auto image = MakeOvalImage({640, 480}, std::nullopt);
  // Medians, as the reference is one.
  std::vector<double> in_pool, inline_seconds;
  int64_t frame = 0;
  for (auto _ : state) {
    const FaceDetectionContextInput input = {.frame_number = ++frame, .image = image};
    in_pool.push_back(SecondsPerCall(1, [&] { benchmark::DoNotOptimize(pooled->Process(input)); }));
    inline_seconds.push_back(SecondsPerCall(1, [&] { benchmark::DoNotOptimize(direct->Process(input)); }));
  }
  const auto median = [](std::vector<double>& values) {
    std::ranges::nth_element(values, values.begin() + values.size() / 2);
    return values[values.size() / 2];
  };
  state.counters["thread_wakes"] = (median(in_pool) - median(inline_seconds)) / SecondsToWakeThread();
}
BENCHMARK(DetectInThePool)->Iterations(5'000);

}  // namespace
}  // namespace rezaz
