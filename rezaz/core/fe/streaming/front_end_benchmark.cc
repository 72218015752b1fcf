/*
 * Expresses the processor time of one frame as a multiple of the time it takes to copy an image.
 * The first benchmark advances four nodes by hand over a fake front end and passes the outputs of
 * the earlier ones on to the later ones. The second streams through a whole camera on the
 * simulated machine, with a fixed number of frames under way. Setup lies before the measured span
 * in both, and the second takes its reading before it flushes.
 */
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <string>

#include "platform/android/camera_package.h"
#include "platform/android/properties.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/fe/streaming/streaming_camera_test_util.h"
#include "rezaz/core/fe/test_support/fake_front_end.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"

namespace rezaz {
namespace {

// Has to be declared before the Tablet, which writes its files below the device's root when it is
// constructed, and so also outlives it. mkdtemp replaces the X's within `path` itself, so the
// later steps and the destructor see the real directory.
struct TemporaryDeviceRoot {
  TemporaryDeviceRoot() {
    CHECK(mkdtemp(path.data()) != nullptr);
    CHECK(platform::InstallCameraPackage(path));
    platform::ForceProperty("ro.vendor.camera.root", path);
  }
  ~TemporaryDeviceRoot() { std::filesystem::remove_all(path); }

  std::string path = std::filesystem::temp_directory_path() / "rezaz-benchmark-XXXXXX";
};

// Two threads that are busy for one second count as two seconds. The factor 1.0 keeps the division
// from being one of integers.
double ProcessorSecondsSince(std::clock_t start) { return 1.0 * (std::clock() - start) / CLOCKS_PER_SEC; }

// With what feeding them costs. The limit is one copy.
void FourNodesOverAFakeFrontEnd(benchmark::State& state) {
  const LogCapture quiet(android::base::WARNING);
  FakeFrontEndRig rig;
  CameraInterfaceConfig config = rig.BayerConfig();
  config.enable_raw_otf_output = true;
  const auto ahead = rig.MakeRequestNode(config);
  const auto camif = rig.MakeCameraInterface(config);
  const auto rawpp = rig.MakeRawPreprocessor({});
  const auto stats = rig.MakeStatistics({.sensor_properties_enabled = true, .fe_scaled_yuv_enabled = true});
  FedNode fed[] = {FedNode(ahead), FedNode(camif), FedNode(rawpp), FedNode(stats)};
  const RequestPayload request = MakeFrontEndRequest(0);
  const auto properties = rig.Properties();
  const RawImageSet sensor_images = rig.OnTheFlyImages();

  const std::clock_t start = std::clock();
  // Only the first iteration announces Normal; afterwards the mode is kUndefined, which stands for
  // no change, as in StreamingCamera::Send.
  for (PowerMode mode = PowerMode::kNormal; auto _ : state) {
    // The order matters: the buffer that `ahead` puts out is an input of `camif`, whose image set
    // is in turn an input of `rawpp`.
    fed[0].Put(ahead->request(), request).Advance(1, mode);
    fed[1]
        .Put(camif->request(), request)
        .Put(camif->sensor_properties(), properties)
        .Put(camif->raw_otf_set_input(), sensor_images)
        .Put(camif->raw_bayer_dma_allocation(), *fed[0].Last<RawImageSet>(ahead->raw_bayer_dma_allocation()))
        .Advance(1, mode);
    fed[2]
        .Put(rawpp->request(), request)
        .Put(rawpp->sensor_properties(), properties)
        .Put(rawpp->raw_otf_image_set(), *fed[1].Last<RawImageSet>(camif->raw_otf_set_output()))
        .Advance(1, mode);
    fed[3]
        .Put(stats->request(), request)
        .Put(stats->sensor_properties(), properties)
        .Put(stats->sensor_input_image_set(), sensor_images)
        .Advance(1, mode);
    mode = PowerMode::kUndefined;
  }
  const double seconds = ProcessorSecondsSince(start) / state.iterations();
  state.counters["image_copies"] = seconds / SecondsToCopyImage();
}
BENCHMARK(FourNodesOverAFakeFrontEnd)->Iterations(2000);

// The processor time of all threads: also of the sensor's node, the image pipe and the simulated hardware, whose
// painting is most of it. No buffer is recycled.
void FrameThroughControllersAndDrivers(benchmark::State& state) {
  constexpr int kInFlight = 3;
  const LogCapture quiet(android::base::WARNING);
  const TemporaryDeviceRoot root;
  const Tablet tablet;
  // Without measuring, since reading the pixels would count as processor time of the frame.
  StreamingCamera camera(tablet, {.measure = false});
  // Takes the camera out of standby before the clock starts, and uses up frame 0.
  CHECK(camera.Take({}).complete());
  for (int i = 0; i < kInFlight; ++i) camera.Send({});
  const std::clock_t start = std::clock();
  // Frames 1 to 3 are under way at the start. The first iteration sends frame 4 and waits for
  // frame 1, so that three remain after each iteration.
  for (auto _ : state) camera.Wait(camera.Send({}) - kInFlight);
  const double seconds = ProcessorSecondsSince(start) / state.iterations();
  const Stopwatch flush;
  camera.Flush();
  state.counters["flush_ms"] = 1000 * flush.Seconds();
  state.counters["image_copies"] = seconds / SecondsToCopyImage();
}
BENCHMARK(FrameThroughControllersAndDrivers)->Iterations(60);

}  // namespace
}  // namespace rezaz
