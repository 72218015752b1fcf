#include "rezaz/controllers/proxy_camera/proxy_camera_controller.h"

#include <atomic>
#include <thread>

#include "platform/android/services/remote_camera/remote_camera.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/drivers/proxy_camera/fake_proxy_camera_driver.h"
#include "rezaz/drivers/proxy_camera/proxy_camera_driver_impl.h"
#include "rezaz/memory/gralloc_proxy_impl.h"
#include "rezaz/memory/grallocator.h"

namespace rezaz {
namespace {

using platform::RemoteCamera;
using platform::RemoteFault;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr Duration kPatience = Seconds(60);

class ProxyCameraTest : public testing::Test {
 protected:
  ProxyCameraTest() { CHECK(remote_.WaitUntilConnected()); }

  std::shared_ptr<ProxyCameraContext> Open() {
    return *controller_.CreateContext(7, *controller_.GetStreamConfig(7, {64, 48}, {30, 60}), allocator_);
  }

  RemoteCamera remote_{{.yuv_sizes = {{64, 48}}}};
  ProxyCameraController controller_{std::make_shared<ProxyCameraDriverImpl>(RebindDelays{.initial = Milliseconds(5)})};
  GrallocProxyImpl gralloc_;
  const std::shared_ptr<Allocator> allocator_ = *Grallocator::Create(&gralloc_, 0);
  const CameraMetadataImplementation settings_;
};

TEST_F(ProxyCameraTest, EachFrameEndsByItsOwnAnswer) {
  struct Row {
    RemoteFault fault;
    Duration timeout;
    std::string outcome;
  };
  const auto context = Open();
  int32_t frame = 0;
  for (const auto& [fault, timeout, outcome] : std::initializer_list<Row>{
           {RemoteFault::kError, kPatience, "errorCode: ERROR_REQUEST}; frame 0"},
           {RemoteFault::kSilence, Milliseconds(50), "timed out"},
           {RemoteFault::kLateAnswer, Milliseconds(50), "timed out"},
           {RemoteFault::kSecondAnswer, kPatience, "OK"},
           {RemoteFault::kTwoBuffers, kPatience, "returned for frame 8. Expected: 1, received 2"},
           {RemoteFault::kSpoiltMetadata, kPatience, "Failed to deserialize metadata for frame 10"},
           {RemoteFault::kUnknownFrame, kPatience, "OK"},
       }) {
    remote_.AddFault(frame, fault);
    EXPECT_THAT(context->AllocateImage(timeout, settings_).status().ToString(), HasSubstr(outcome));
    ASSERT_OK_AND_ASSIGN(const auto next, context->AllocateImage(kPatience, settings_));
    EXPECT_EQ(next->metadata->GetFirst<uint8_t>(ANDROID_CONTROL_AE_STATE), ANDROID_CONTROL_AE_STATE_CONVERGED);
    EXPECT_EQ(next.use_count(), 1) << "the thread of the answer could outlive the graph's memory";
    frame += 2;
  }
}

TEST_F(ProxyCameraTest, AFlushEndsTheWaitAndItsLateAnswerIsNoFault) {
  const LogCapture log(android::base::WARNING);
  const auto context = Open();
  for (int round = 0; round < 20; ++round) {
    std::atomic<bool> answered = false;
    std::jthread flush([&] {
      while (remote_.num_pending_requests() == 0 && !answered) std::this_thread::yield();
      EXPECT_OK(context->Flush());
    });
    for (int frame = 0; frame < 3; ++frame) {  // some come while the other camera is still flushing
      const auto result = context->AllocateImage(kPatience, settings_);
      answered = true;
      if (!result.ok()) EXPECT_THAT(result, StatusIs(StatusCode::kAborted, HasSubstr("Aborted due to flush")));
    }
  }
  platform::DrainBinderThread();
  EXPECT_EQ(log.text(), "");
}

TEST_F(ProxyCameraTest, TheStreamIsClosestInShapeThenInPixels) {
  using Sizes = std::vector<std::pair<int32_t, int32_t>>;
  struct Row {
    Sizes offered;
    Size requested;
    Size chosen;
  };
  for (const auto& [offered, requested, chosen] : std::initializer_list<Row>{
           {{{4032, 3024}, {1920, 1080}, {1280, 720}}, {1920, 1080}, {1920, 1080}},
           {{{1280, 720}, {640, 480}}, {1920, 1080}, {1280, 720}},
           {{{640, 480}, {1600, 1200}, {1024, 768}}, {800, 600}, {1024, 768}},  // the smallest that covers it
           {{{320, 240}, {640, 480}}, {4000, 3000}, {640, 480}},
           {{{100, 200}, {300, 200}}, {200, 200}, {100, 200}},                            // equally far: the first
           {{{854, 480}, {1366, 768}, {426, 240}, {640, 480}}, {1280, 720}, {640, 480}},  // those cannot be scaled
           {{{0, 480}, {-1, 480}, {100'000, 100'000}, {16'384, 16'384}}, {640, 480}, {16'384, 16'384}},
       }) {
    remote_.Describe({.yuv_sizes = offered});
    ASSERT_OK_AND_ASSIGN(const auto config, controller_.GetStreamConfig(7, requested, {15, 30}));
    EXPECT_EQ(config.image_format.GetSize(), chosen);
  }
  remote_.Describe({.yuv_sizes = {{0, 0}}});
  EXPECT_THAT(controller_.GetStreamConfig(7, {64, 48}, {}),
              StatusIs(StatusCode::kFailedPrecondition, "proxy camera does not support YUV streams"));
}

TEST_F(ProxyCameraTest, ARemoteCameraIsDescribedLikeALocalOne) {
  remote_.Describe({.yuv_sizes = {{1920, 1080}, {640, 480}}, .rotate_and_crop_modes = {1, 2}});
  ASSERT_OK_AND_ASSIGN(const auto camera, controller_.GetCameraCharacteristics(7));
  EXPECT_EQ(camera->module_spec.position, CameraPosition::kRemote);
  EXPECT_EQ(camera->lens.facing, ANDROID_LENS_FACING_EXTERNAL);
  EXPECT_EQ(camera->sensor.info.active_array_size, Rect(0, 0, 1920, 1080));
  EXPECT_EQ(camera->jpeg.max_size, 1920 * 1080 * 3 / 2);
  std::vector<std::pair<int, HalPixelFormat>> streams;
  for (const auto& stream : camera->scaler.available_stream_configurations) {
    streams.emplace_back(stream.size.width, stream.format);
  }
  using enum HalPixelFormat;
  EXPECT_THAT(streams, ElementsAre(std::pair(1920, IMPLEMENTATION_DEFINED), std::pair(1920, YCBCR_420_888),
                                   std::pair(1920, BLOB), std::pair(640, IMPLEMENTATION_DEFINED),
                                   std::pair(640, YCBCR_420_888), std::pair(640, BLOB)));
}

TEST(FakeProxyCameraTest, AnswersWithoutARemoteSide) {
  const auto driver = std::make_shared<FakeProxyCameraDriver>(std::make_shared<CameraMetadataImplementation>());
  ProxyCameraController controller(driver);
  ProxyCameraId present = 0;
  ASSERT_OK(controller.SetOnDeviceStatusChangeCallback([&](ProxyCameraId id, auto) { present = id; }));
  EXPECT_EQ(present, 100u);
  GrallocProxyImpl gralloc;
  const std::shared_ptr<Allocator> allocator = *Grallocator::Create(&gralloc, 0);
  const ProxyStreamConfig config = {1, *ImageFormat::Make({64, 48}, HalPixelFormat::YCBCR_420_888), {30, 30}};
  EXPECT_THAT(controller.CreateContext(101, config, allocator), StatusIs(StatusCode::kInvalidArgument));
  ASSERT_OK_AND_ASSIGN(const auto context, controller.CreateContext(100, config, allocator));
  ASSERT_OK_AND_ASSIGN(const auto result, context->AllocateImage(kPatience, CameraMetadataImplementation()));
  ASSERT_OK_AND_ASSIGN(const auto mapped, Image::MappedImage::Make(*result->image));
  EXPECT_EQ(mapped->GetPointer(0)[0], 16);
}

TEST(FakeProxyCameraTest, AnAnswerUnderWayKeepsNeitherTheCameraNorTheMemory) {
  struct AnsweringDriver : FakeProxyCameraDriver {
    using FakeProxyCameraDriver::FakeProxyCameraDriver;
    Status Open(ProxyCameraId camera, std::weak_ptr<ProxyCameraContext> context) override {
      answering = context.lock();
      return FakeProxyCameraDriver::Open(camera, context);
    }
    Status Close(ProxyCameraId camera) override {
      ++closings;
      return FakeProxyCameraDriver::Close(camera);
    }
    std::shared_ptr<ProxyCameraContext> answering;
    int closings = 0;
  };
  const auto driver = std::make_shared<AnsweringDriver>(std::make_shared<CameraMetadataImplementation>());
  ProxyCameraController controller(driver);
  GrallocProxyImpl gralloc;
  const std::shared_ptr<Allocator> allocator = *Grallocator::Create(&gralloc, 0);
  const ProxyStreamConfig config = {1, *ImageFormat::Make({64, 48}, HalPixelFormat::YCBCR_420_888), {30, 30}};
  ASSERT_OK_AND_ASSIGN(auto context, controller.CreateContext(100, config, allocator));
  ASSERT_OK(context->AllocateImage(kPatience, CameraMetadataImplementation()));
  context.reset();
  EXPECT_EQ(driver->closings, 1);
  EXPECT_EQ(allocator.use_count(), 1);
  EXPECT_THAT(driver->answering->HandleCaptureResult(0, nullptr, 1), StatusIs(StatusCode::kInvalidArgument));
  driver->answering.reset();
  EXPECT_EQ(driver->closings, 1);
}

}  // namespace
}  // namespace rezaz
