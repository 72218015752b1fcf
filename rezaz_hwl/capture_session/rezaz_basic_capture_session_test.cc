#include "rezaz_hwl/capture_session/rezaz_basic_capture_session.h"
#include "rezaz/api/thread/mutex.h"

#include <string>

#include "platform/camera_framework/hwl_library.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz_hwl/session/camera_device_session_hwl_impl.h"
#include "rezaz_hwl/test_support/fake_session_manager.h"

namespace rezaz {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

class RezazBasicCaptureSessionTest : public ::testing::Test {
 protected:
  RezazBasicCaptureSessionTest() { Open({2, 3}); }

  ~RezazBasicCaptureSessionTest() override {
    session_.reset();
    device_.reset();
    allocator_.FreeBuffers(handles_);
  }

  void Open(std::vector<uint32_t> physical_ids) {
    device_.reset();
    auto manager = std::make_unique<FakeSessionManager>();
    manager_ = manager.get();
    manager->physical_ids = std::move(physical_ids);
    device_ = CameraDeviceSessionHwlImpl::Create(0, std::move(manager), nullptr, [] { return 0; });
  }

  void Create(std::vector<zch::HalStream>* hal_streams) {
    session_ = factory_->CreateSession(
        device_.get(), config_,
        [this](std::unique_ptr<zch::CaptureResult> result) {
          if (!result->output_buffers.empty()) Hear(StrCat(result->frame_number, " image"));
        },
        [this](const zch::NotifyMessage& message) {
          const auto* shutter = std::get_if<zch::ShutterMessage>(&message);
          Hear(shutter != nullptr ? StrCat(shutter->frame_number, " shutter") : "error");
        },
        {}, [](uint32_t, const auto&) {}, hal_streams, nullptr);
  }

  status_t Submit(uint32_t frame, int32_t stream_id = 0) {
    CHECK_EQ(allocator_.AllocateBuffers({64, 48, PixelFormat::YCBCR_420_888, 0, 1}, &handles_), OK);
    return session_->ProcessRequest(
        {.frame_number = frame,
         .settings = MakeFilledSettings(),
         .output_buffers = {{.stream_id = stream_id, .buffer_id = handles_.size(), .buffer = handles_.back()}}});
  }

  static std::unique_ptr<zch::HalCameraMetadata> MakeFilledSettings() {
    auto settings = MakeZchMetadata();
    Put<uint8_t>(*settings, ANDROID_CONTROL_SCENE_MODE, {3});
    return settings;
  }

  // As the graph would.
  void Answer(uint32_t frame) {
    ASSERT_OK(manager_->observer->OnShutterNotify(frame, 0, frame + 1, frame + 1, {}));
    for (const uint32_t part : {1, 2}) {
      ASSERT_OK(manager_->observer->OnMetadataFrameDone(false, frame, 0,
                                                        std::make_shared<CameraMetadataImplementation>(), part, {}));
    }
    ASSERT_OK(manager_->observer->OnImageFrameDone(false, frame, 0, {}, 0));
  }

  void Hear(std::string text) {
    const MutexLock lock(mutex_);
    heard_.push_back(std::move(text));
  }

  LogCapture log_;
  zch::StreamConfiguration config_ = {.streams = {YuvStream(0)}, .session_params = MakeZchMetadata()};
  const std::unique_ptr<zch::CaptureSessionFactory> factory_{GetCaptureSessionFactory()};
  zch::PlatformBufferAllocator allocator_;
  std::vector<buffer_handle_t> handles_;
  Mutex mutex_;
  std::vector<std::string> heard_ ABSL_GUARDED_BY(mutex_);
  FakeSessionManager* manager_ = nullptr;
  std::unique_ptr<CameraDeviceSessionHwlImpl> device_;
  std::unique_ptr<zch::CaptureSession> session_;
};

TEST_F(RezazBasicCaptureSessionTest, TakesOnlyLogicalCamerasAtNormalRates) {
  EXPECT_TRUE(factory_->IsStreamConfigurationSupported(device_.get(), config_));
  EXPECT_FALSE(factory_->IsStreamConfigurationSupported(nullptr, config_));
  EXPECT_FALSE(factory_->IsStreamConfigurationSupported(
      device_.get(), {.operation_mode = zch::StreamConfigurationMode::kConstrainedHighSpeed}));
  Open({});
  EXPECT_FALSE(factory_->IsStreamConfigurationSupported(device_.get(), config_));
  Open({2, 3});
  Put<int32_t>(*config_.session_params, rezaz_vendor_tags::kHfrRawBatchSize, {1});
  EXPECT_FALSE(factory_->IsStreamConfigurationSupported(device_.get(), config_));
}

TEST_F(RezazBasicCaptureSessionTest, AnswersComeInFrameOrderAndARefusedRequestHoldsNoneBack) {
  std::vector<zch::HalStream> hal_streams;
  Create(&hal_streams);
  ASSERT_NE(session_, nullptr) << log_.text();
  EXPECT_EQ(hal_streams.size(), 1U);

  EXPECT_NE(Submit(0, /*stream_id=*/9), OK);
  ASSERT_EQ(Submit(1), OK);
  ASSERT_EQ(Submit(2), OK);
  Answer(2);
  Answer(1);
  ASSERT_EQ(session_->Flush(), OK);
  const MutexLock lock(mutex_);
  std::vector<std::string> images = heard_;
  std::erase_if(images, [](const std::string& text) { return text.ends_with("shutter"); });
  EXPECT_EQ(heard_.at(0), "1 shutter");
  EXPECT_THAT(heard_, Contains("2 shutter"));
  EXPECT_THAT(images, ElementsAre("1 image", "2 image"));
}

TEST_F(RezazBasicCaptureSessionTest, AFailedCreationLeavesTheCameraReadyForTheNext) {
  Create(nullptr);
  EXPECT_EQ(session_, nullptr);
  EXPECT_THAT(log_.text(), HasSubstr("Initializing RezazBasicCaptureSession failed: Invalid argument (-22)."));

  std::vector<zch::HalStream> hal_streams;
  manager_->failing_step = "build";
  Create(&hal_streams);
  EXPECT_EQ(session_, nullptr);

  manager_->failing_step.clear();
  Create(&hal_streams);
  ASSERT_NE(session_, nullptr) << log_.text();
  EXPECT_EQ(Submit(0), OK);
}

}  // namespace
}  // namespace rezaz
