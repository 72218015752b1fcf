/*
 * Times a synchronous call through the service with a recording scaler in place of the hardware.
 * The result is given in copies of a frame of the same size, timed on the same machine just
 * before, which makes figures from unlike devices easier to compare: a call of 1 ms where a copy
 * takes 0.5 ms counts as 2.
 */
#include <benchmark/benchmark.h>

#include <cstring>

#include "platform/android/graphics.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/services/image_processing_coordinator/test_support/recording_scaler.h"
#include "rezaz/services/image_processing_hal/image_processing_hal.h"

namespace rezaz {
namespace {

namespace ip = aidl::com::vorivu::android::imageprocessing;
using ip::common::sessionconfig::SingleFrameProcessingConfigTag;

constexpr int32_t kWidth = 1920;
constexpr int32_t kHeight = 1080;
constexpr int32_t kYuv = 35;

aidl::android::hardware::HardwareBuffer Allocate() {
  const AHardwareBuffer_Desc description = {.width = kWidth, .height = kHeight, .layers = 1, .format = kYuv};
  AHardwareBuffer* buffer = nullptr;
  AHardwareBuffer_allocate(&description, &buffer);
  aidl::android::hardware::HardwareBuffer owner;
  // The owner releases the buffer when it goes, so callers need no release of their own.
  owner.reset(buffer);
  return owner;
}

// What a call costs beside the scaler's work.
void CallTheServiceForOnePicture(benchmark::State& state) {
  const auto scaler = std::make_shared<RecordingScaler>();
  DeviceContext device;
  device.AddController<ScalerController>(scaler);
  const auto service = ndk::SharedRefBase::make<ImageProcessingHal>(*ImageProcessingCoordinator::Create(device));
  ip::common::sessionconfig::SessionConfig config;
  config.singleFrameProcessingConfigs.emplace_back().set<SingleFrameProcessingConfigTag::scalingConfig>(
      ip::common::sessionconfig::ScalingConfig{{kWidth, kHeight}, kYuv, kYuv, {{kWidth, kHeight}}});
  std::shared_ptr<ip::hal::IImageProcessingHalSession> session;
  CHECK(service->createSession(config, &session).isOk());
  ip::hal::ProcessRequest request;
  request.singleFrameRequests.emplace_back().inputBuffers.push_back(Allocate());
  ip::hal::ProcessResponse response;
  response.singleFrameResponse.emplace_back().outputBuffers.push_back(Allocate());

  // A picture of 1920 x 1080 at one and a half bytes a pixel has 3,110,400 bytes.
  const std::vector<uint8_t> picture(kWidth * kHeight * 3 / 2, 1);
  std::vector<uint8_t> copy(picture.size());
  const double seconds_to_copy = SecondsPerCall(100, [&] {
    std::memcpy(copy.data(), picture.data(), picture.size());
    // Without these two the compiler could drop a copy whose result nobody reads.
    benchmark::DoNotOptimize(copy.data());
    benchmark::ClobberMemory();
  });
  const Stopwatch stopwatch;
  for (auto _ : state) {
    CHECK(session->process(request, &response).isOk());
    // The scaler keeps what it was given, so its list would grow with each iteration and hold on
    // to the images.
    scaler->batches.clear();
  }
  state.counters["frame_copies"] = stopwatch.Seconds() / state.iterations() / seconds_to_copy;
}
BENCHMARK(CallTheServiceForOnePicture);

}  // namespace
}  // namespace rezaz
