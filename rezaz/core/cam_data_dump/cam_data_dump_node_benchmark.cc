// What the data dump costs the threads of the graph: a request that is not dumped, with what five nodes tell of it, at
// most three thread wakes; an 8-megapixel image that is queued less than a quarter of copying it.
#include <benchmark/benchmark.h>

#include <filesystem>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/util/file.h"
#include "rezaz/core/cam_data_dump/cam_data_dump_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/fabric/test_support/manual_graph.h"
#include "rezaz_iq/cam_data_dump/ruz_cam_data_dump_controller.h"

namespace rezaz {
namespace {

InputFrameMap MakeInputs(const InputProxy& input, std::shared_ptr<Frame> frame) {
  InputFrameMap inputs({0, "dump", input.port()->name()});
  inputs.frames[input.port()] = {{0, std::move(frame)}};
  return inputs;
}

void RequestThatIsNotDumped(benchmark::State& state) {
  constexpr DumpInput kInputs[] = {DumpInput::kSensor, DumpInput::kAwb, DumpInput::kStatistics, DumpInput::kRawToYuv,
                                   DumpInput::kTuning};
  const LogCapture log;
  const auto node =
      std::make_shared<CamDataDumpNode>("dump", MakeRuzCamDataDumpController(),
                                        CamDataDumpNodeConfig{.schedule = {.mode = DumpMode::kFiles},
                                                              .dumps = DumpOptions::FromBitMap(0xFF),
                                                              .inputs = {std::begin(kInputs), std::end(kInputs)}});
  const auto domain = std::make_shared<CameraTimeDomain>(0);
  const auto request =
      Settings().With(ANDROID_CONTROL_CAPTURE_INTENT, uint8_t{ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW}).Request();
  std::vector<InputFrameMap> runs = {
      MakeInputs(node->request(), std::make_shared<InlinePayloadFrame<RequestPayload>>(domain, false, 0, 0, request))};
  for (const DumpInput input : kInputs) {
    runs.push_back(MakeInputs(node->dump_data(input),
                              std::make_shared<InlinePayloadFrame<CamDataDump>>(domain, false, 0, 0, CamDataDump())));
  }
  const auto process = [&] {
    for (const InputFrameMap& inputs : runs) CHECK(node->ProcessInput(inputs).ok());
  };
  for (auto _ : state) process();
  state.counters["thread_wakes"] = SecondsPerCall(10'000, process) / SecondsToWakeThread();
}
BENCHMARK(RequestThatIsNotDumped);

void QueueImage(benchmark::State& state) {
  const std::string folder = "/data/vendor/camera/dumps/";
  std::filesystem::create_directories(DevicePath(folder));
  std::filesystem::create_symlink("/dev/null", DevicePath(folder + "image.yuv"));
  const LogCapture log;
  const CamDataDump dump = {
      .image_dumps = {{"image.yuv", OutputAllocator().MakeFinishedImage(Yuv420({3840, 2160})), false}}};
  {
    DumpFileWriter writer;
    const auto queue = [&] { writer.WriteImages({.folder = folder}, dump); };
    for (auto _ : state) queue();
    state.counters["ratio"] = SecondsPerCall(100, queue) / SecondsToCopyImage();
  }
  std::filesystem::remove_all(DevicePath(folder));
}
BENCHMARK(QueueImage)->Iterations(100)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace rezaz
