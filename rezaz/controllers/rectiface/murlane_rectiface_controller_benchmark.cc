/*
 * Times Process for a 640 x 480 preview with one detected face. Controller, context, image and
 * face data are made once, ahead of the timed loop, so an iteration costs one call on an input
 * that changes only in its request number. The result is also given in units of one image copy.
 */
#include <benchmark/benchmark.h>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/controllers/rectiface/murlane_rectiface_controller.h"
#include "rezaz/core/data_types/face_detect_data_impl.h"
#include "rezaz/memory/heap_allocator.h"

namespace rezaz {
namespace {

// A preview with a face, in both stages.
void RectifyAndStabilise(benchmark::State& state) {
  constexpr Rect kArray(0, 0, 4000, 3000);
  const CameraCharacteristics characteristics;
  const CameraId camera(&characteristics, 0, 0);
  HeapAllocator heap("heap");
  MurlaneRectifaceController controller({});
  // The array and the input are both 4:3, with 6.25 array pixels to one of the input in each
  // direction. The mesh size comes from the controller, 33 x 33, which passes CreateContext's
  // minimum of 2 x 2.
  const auto context = *controller.CreateContext({.camera_id = camera,
                                                  .logical_camera_id = camera,
                                                  .input_frame_size = {640, 480},
                                                  .active_array_size = {kArray.width(), kArray.height()},
                                                  .sensor_mode_crop = kArray,
                                                  .focal_length_mm = 6,
                                                  .sensor_width_mm = 8,
                                                  .mesh_size = controller.GetWarpMeshSize()});
  const auto faces = std::make_shared<FaceDetectDataImpl>();
  faces->Complete({.faces = {{.id = 1, .rectangle = {1600, 1100, 2400, 1900}}}});
  const AllocationSpec picture(*ImageFormat::Make({640, 480}, HalPixelFormat::YCBCR_420_888), kAllocHeap);
  // All three regions are the full array, so no zoom or crop enters the measurement.
  RectifaceControllerInput input = {.camera_id = camera,
                                    .request_metadata = std::make_shared<CameraMetadataImplementation>(),
                                    .video_stabilization_mode = 1,
                                    .scaler_crop_region = kArray,
                                    .reference_region = kArray,
                                    .raw_to_yuv_crop = kArray,
                                    .yuv_image = *AllocateImage(heap, GetDoneFenceFactory(), {}, picture, {"picture"}),
                                    .face_detection = faces};
  // Started after the setup, so that only the loop is counted.
  const Stopwatch stopwatch;
  for (auto _ : state) {
    // Gives each call a request number of its own, as successive frames would have.
    ++input.request_id;
    benchmark::DoNotOptimize(context->Process(input));
  }
  // Mean seconds per call divided by the seconds one copy takes: 2 ms per call against 0.5 ms per
  // copy would be reported as 4.
  state.counters["image_copies"] = stopwatch.Seconds() / state.iterations() / SecondsToCopyImage();
}
BENCHMARK(RectifyAndStabilise);

}  // namespace
}  // namespace rezaz
