// The services around the camera, seen from the phone.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <libyuv.h>

#include <cmath>
#include <random>
#include <thread>

#include "host/phone_services.h"
#include "host/test_support/loaded_device.h"
#include "host/test_support/power_log.h"
#include "platform/android/graphics.h"
#include "platform/android/hardware_buffer.h"
#include "platform/android/services/image_processing.h"
#include "platform/android/services/simulated_services.h"
#include "platform/test_support/rounds.h"

namespace host {
namespace {

using aidl::android::hardware::HardwareBuffer;
using android::GraphicBufferMapper;
namespace ip = aidl::com::vorivu::android::imageprocessing;
using ConfigTag = ip::common::sessionconfig::SingleFrameProcessingConfigTag;
using ExtrasTag = ip::common::inputextras::InputExtrasTag;

constexpr int32_t kYuvFormat = 35;
constexpr uint64_t kCpuAccess = 0x33;

HardwareBuffer Allocate(uint32_t width, uint32_t height) {
  const AHardwareBuffer_Desc description = {
      .width = width, .height = height, .layers = 1, .format = kYuvFormat, .usage = kCpuAccess};
  AHardwareBuffer* buffer = nullptr;
  EXPECT_EQ(AHardwareBuffer_allocate(&description, &buffer), 0);
  HardwareBuffer owner;
  owner.reset(buffer);
  return owner;
}

// Luma only: the scaler treats all planes alike.
struct Luma {
  int width;
  int height;
  std::vector<uint8_t> samples = std::vector<uint8_t>(width * height);
};

void ForEachRow(const HardwareBuffer& buffer, const Luma& luma, auto visit) {
  const native_handle_t* const handle = AHardwareBuffer_getNativeHandle(buffer.get());
  android_ycbcr planes = {};
  ASSERT_EQ(GraphicBufferMapper::get().lockYCbCr(handle, kCpuAccess, {luma.width, luma.height}, &planes), 0);
  for (int y = 0; y < luma.height; ++y) visit(static_cast<uint8_t*>(planes.y) + y * planes.ystride, y);
  GraphicBufferMapper::get().unlock(handle);
}

HardwareBuffer ToBuffer(const Luma& luma) {
  HardwareBuffer buffer = Allocate(luma.width, luma.height);
  ForEachRow(buffer, luma, [&](uint8_t* row, int y) { std::copy_n(&luma.samples[y * luma.width], luma.width, row); });
  return buffer;
}

Luma ToLuma(const HardwareBuffer& buffer, int width, int height) {
  Luma luma = {width, height};
  ForEachRow(buffer, luma, [&](const uint8_t* row, int y) { std::copy_n(row, width, &luma.samples[y * width]); });
  return luma;
}

Luma SmoothPicture(int width, int height) {
  Luma luma = {width, height};
  for (int i = 0; i < width * height; ++i) {
    luma.samples[i] = std::lround(128 + 90 * std::sin(i % width * 0.01) * std::cos(i / width * 0.013));
  }
  return luma;
}

double Psnr(const Luma& a, const Luma& b) {
  double error = 0;
  for (size_t i = 0; i < a.samples.size(); ++i) error += std::pow(a.samples[i] - b.samples[i], 2);
  return 10 * std::log10(255 * 255 * a.samples.size() / std::max(error, 1e-9));
}

std::shared_ptr<ip::hal::IImageProcessingHal> FindScaler() {
  const std::string instance = std::string(ip::hal::IImageProcessingHal::descriptor) + "/default";
  return ip::hal::IImageProcessingHal::fromBinder(ndk::SpAIBinder(AServiceManager_checkService(instance.c_str())));
}

std::shared_ptr<ip::hal::IImageProcessingHalSession> OpenScaler(int width, int height, int out_width, int out_height) {
  ip::common::sessionconfig::SessionConfig config;
  config.singleFrameProcessingConfigs.emplace_back().set<ConfigTag::scalingConfig>(
      ip::common::sessionconfig::ScalingConfig{{width, height}, kYuvFormat, kYuvFormat, {{out_width, out_height}}});
  std::shared_ptr<ip::hal::IImageProcessingHalSession> session;
  FindScaler()->createSession(config, &session);
  return session;
}

struct Crop {
  int left, top, right, bottom;
};

struct ScalerCall {
  ScalerCall(HardwareBuffer input, HardwareBuffer output, const Crop& crop) {
    ip::hal::SingleFrameRequest& frame = request.singleFrameRequests.emplace_back();
    frame.inputBuffers.push_back(std::move(input));
    frame.inputExtras.emplace_back().extras.set<ExtrasTag::scalingInputExtras>(
        ip::common::inputextras::ScalingInputExtras{crop.left, crop.top, crop.right, crop.bottom});
    response.singleFrameResponse.emplace_back().outputBuffers.push_back(std::move(output));
  }

  ip::hal::ProcessRequest request;
  ip::hal::ProcessResponse response;
};

class ScalingService : public testing::Test {
 protected:
  ~ScalingService() override { RemoveCameraService(ServiceOption::kScale); }

  LoadedDevice tablet_{kTablet, {}, [] { DeclareCameraService(ServiceOption::kScale); }};
};

TEST_F(ScalingService, ScalesAsLibyuvDoes) {
  const Luma picture = SmoothPicture(1280, 960);
  const auto session = OpenScaler(1280, 960, 640, 480);
  ASSERT_NE(session, nullptr);
  for (const Crop& crop : {Crop{0, 0, 1280, 960}, Crop{160, 120, 960, 720}}) {
    Luma expected = {640, 480};
    libyuv::ScalePlane(&picture.samples[crop.top * 1280 + crop.left], 1280, crop.right - crop.left,
                       crop.bottom - crop.top, expected.samples.data(), 640, 640, 480, libyuv::kFilterBox);
    for (const bool async : {false, true}) {
      ScalerCall call(ToBuffer(picture), Allocate(640, 480), crop);
      ASSERT_TRUE(
          (async ? session->processAsync(call.request, &call.response) : session->process(call.request, &call.response))
              .isOk());
      EXPECT_TRUE(call.response.singleFrameResponse[0].fence.fds.empty());  // so the picture is complete
      EXPECT_GT(Psnr(ToLuma(call.response.singleFrameResponse[0].outputBuffers[0], 640, 480), expected), 30);
    }
  }
}

TEST_F(ScalingService, HostileCallsCostAStreamingCameraNoFrame) {
  tablet_.warnings().Tolerate("process failed");
  tablet_.warnings().Tolerate("Failed to create ImageProcessingCoordinatorSession");
  // Not endless, since the simulated sensor waits for the program while it is busy.
  std::thread attacker([] {
    std::mt19937 random(1);
    const auto any = [&](int limit) { return static_cast<int>(random() % 8 == 0 ? random() : random() % limit); };
    const auto any_buffer = [&] { return Allocate(1 + random() % 700, 1 + random() % 500); };
    for (int i = 0; i < platform::Rounds(500); ++i) {
      const auto session = OpenScaler(any(700), any(500), any(700), any(500));
      if (session == nullptr) continue;
      ScalerCall call(any_buffer(), any_buffer(), {any(700), any(500), any(700), any(500)});
      session->process(call.request, &call.response);
      session->processAsync(call.request, &call.response);
    }
  });
  tablet_.Open(0, {"yuv:640x480,preview"})->TakeSeries(20);
  attacker.join();
}

// One client takes all that it is given: sessions, and pictures in flight for which it does not wait.
TEST_F(ScalingService, AClientThatFloodsCostsAStreamingCameraNoFrame) {
  tablet_.warnings().Tolerate("process failed");
  tablet_.warnings().Tolerate("Failed to create ImageProcessingCoordinatorSession");
  std::vector<std::shared_ptr<ip::hal::IImageProcessingHalSession>> sessions;
  while (auto session = OpenScaler(4000, 3000, 4000, 3000)) sessions.push_back(std::move(session));
  std::vector<std::jthread> client;
  for (const auto& session : sessions) {
    client.emplace_back([session] {
      ScalerCall call(Allocate(4000, 3000), Allocate(4000, 3000), {0, 0, 4000, 3000});
      for (int i = 1; i < 60; ++i) call.request.singleFrameRequests[0].inputBuffers.push_back(Allocate(4000, 3000));
      for (int i = 0; i < 3; ++i) session->processAsync(call.request, &call.response);
    });
  }
  for (int i = 0; i < 2; ++i) tablet_.Open(0, {"yuv:640x480,preview"})->TakeSeries(20);
}

TEST_F(ScalingService, ACropThatCannotBeReducedSoFarIsRefused) {
  tablet_.warnings().Tolerate("process failed");
  const auto session = OpenScaler(4096, 3072, 32, 24);
  ScalerCall call(Allocate(4096, 3072), Allocate(32, 24), {0, 0, 4096, 3072});
  EXPECT_EQ(session->process(call.request, &call.response).getExceptionCode(), EX_ILLEGAL_ARGUMENT);
  ScalerCall least(Allocate(4096, 3072), Allocate(32, 24), {0, 0, 2048, 1536});
  EXPECT_TRUE(session->process(least.request, &least.response).isOk());
}

TEST(PhoneServices, EverySessionGetsTheSameHintsAndLeavesNoneBehind) {
  LoadedDevice tablet;
  PowerLog power;
  std::vector<std::string> first;
  for (int session = 0; session < 3; ++session) {
    tablet.Open(0, {"yuv:640x480,preview"})->TakeSeries(3);
    const std::vector<std::string> hints = power.TakeHints();
    EXPECT_THAT(hints, testing::Contains("CAMERA_LAUNCH 1000"));
    EXPECT_THAT(hints, testing::Contains("CAMERA_BACKEND_BOOST 300"));
    EXPECT_THAT(power.StillOn(), testing::IsEmpty());
    if (session == 0) first = hints;
    if (session == 2) EXPECT_EQ(hints, first);
  }
}

TEST(PhoneServices, TwoCamerasGoThroughAllThermalLevelsAndBack) {
  LoadedDevice tablet;
  const auto rear = tablet.Open(0, {"yuv:640x480,preview"});
  const auto front = tablet.Open(1, {"yuv:640x480,preview"});
  for (const int level : {0, 1, 2, 3, 4, 5, 6, 5, 4, 3, 2, 1, 0}) {
    SetThermalLevel(level);
    std::thread other([&] { front->Skip(4); });
    rear->Skip(4);
    other.join();
  }
}

// Any application may ask for a protected stream. The tablet's sensors have no mode for it.
TEST(PhoneServices, AProtectedStreamThatTheSensorCannotServeIsRefused) {
  LoadedDevice tablet;
  std::vector<hal::Stream> streams = tablet.MakeStreams(1, {"yuv:640x480,preview"});
  WatchedSession session(tablet.camera(1), streams);
  streams[0].usage |= static_cast<uint64_t>(aidl::android::hardware::graphics::common::BufferUsage::PROTECTED);
  EXPECT_NE(session.Configure(streams), android::OK);
  EXPECT_THAT(tablet.warnings().Take(), testing::Contains(testing::HasSubstr("Can't find sensor mode for faceauth")));
}

}  // namespace
}  // namespace host
