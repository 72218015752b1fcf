/*
 * Measures what one preview frame costs in the context's Process, for a single rear camera that
 * turns at a constant rate. The setup is done once; the loop then moves the request id, the
 * exposure and the gyro samples on by one frame and processes it. The result is given in copies of
 * a 1080p image, so that it depends less on the machine it runs on.
 */
#include <benchmark/benchmark.h>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/controllers/eis/murlane_eis_controller.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

// One frame of a shaking phone's preview.
void StabilisePreview(benchmark::State& state) {
  constexpr Rect kArray(0, 0, 4000, 3000);
  constexpr int64_t kFrameNs = 33'000'000;
  constexpr int kSamples = 20;
  CameraCharacteristics characteristics;
  characteristics.module_spec = {CameraPosition::kRear, LensType::kNormal};
  const CameraId camera(&characteristics, 0, 0);
  HeapAllocator heap("heap");
  MurlaneEisController controller({});
  const auto context = *controller.CreateContext({.camera_id = camera,
                                                  .logical_camera_id = camera,
                                                  .input_frame_size = {640, 480},
                                                  .active_array_size = {kArray.width(), kArray.height()},
                                                  .sensor_mode_crop = kArray,
                                                  .focal_length_mm = 6,
                                                  .sensor_width_mm = 8,
                                                  .crop_margin = 0.125f,
                                                  .mesh_size = controller.GetWarpMeshSize()});
  const auto settings = std::make_shared<CameraMetadataImplementation>();
  UpdateMetadataOrDie(ANDROID_CONTROL_VIDEO_STABILIZATION_MODE, uint8_t{1}, settings.get());
  EisControllerInput input = {.request_metadata = settings,
                              .exposure_time = Milliseconds(10),
                              .rolling_shutter_skew = Milliseconds(10),
                              .has_tracked_stream = true,
                              .scaled_yuv_crop = kArray,
                              .raw_to_yuv_crop = kArray,
                              .scaler_crop_region = kArray};
  std::vector<BufferedMotionSample> samples(kSamples, {.x = 0.2, .y = -0.1});
  // The time taken includes making the gyro packet and the outputs, as the loop does both.
  const Stopwatch stopwatch;
  for (auto _ : state) {
    // The id has to rise, because a frame older than the last gets the last mesh repeated and
    // would measure less work.
    ++input.request_id;
    input.start_of_exposure = input.request_id * kFrameNs;
    // Samples lie 33,000,000 / 20 = 1,650,000 ns apart, the last 31.35 ms after the start, so they
    // cover the 10 ms exposure and the 10 ms skew.
    for (int i = 0; i < kSamples; ++i) samples[i].timestamp_ns = *input.start_of_exposure + i * kFrameNs / kSamples;
    input.gyro_sample_packet = std::make_shared<GyroSamplePacket>(samples);
    const EisControllerOutput output = {.warp_mesh = std::make_shared<WarpMesh>(controller.GetWarpMeshSize()),
                                        .eis_result = std::make_shared<EisResult>()};
    if (!context->Process(heap, input, output).ok()) return state.SkipWithError("The preview failed");
  }
  constexpr double k1080pShare = 1920 * 1080 / 8e6;  // of the reference
  // The share is 2,073,600 / 8,000,000 = 0.2592. At 2 ms a frame and 4 ms for the reference copy,
  // the counter is 2 / (4 * 0.2592), about 1.93.
  state.counters["1080p_copies"] = stopwatch.Seconds() / state.iterations() / (SecondsToCopyImage() * k1080pShare);
}
BENCHMARK(StabilisePreview);

}  // namespace
}  // namespace rezaz
