#include "host/zsl_snapshot.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <array>
#include <cstdlib>

#include "host/camera_service.h"
#include "host/device_root.h"
#include "host/image_file.h"
#include "platform/android/log.h"
#include "platform/android/utils.h"

namespace host {
namespace {

using android::OK;
using Triple = std::array<uint8_t, 3>;

struct Colour {
  Triple ycbcr;
  Triple rgb;
};
constexpr Colour kRed = {{100, 100, 200}, {201, 58, 50}};
constexpr Colour kGreen = {{150, 100, 70}, {69, 201, 100}};
constexpr Colour kGrey = {{128, 128, 128}, {128, 128, 128}};

constexpr Size kSize = {1280, 720};
constexpr uint32_t kSnapshotNumber = 100;
constexpr uint64_t kReadAndWrite = 0x33;

// What a shell command prints.
std::string Shell(const std::string& command) {
  const std::string path = testing::TempDir() + "printed";
  EXPECT_EQ(std::system(fmt::format("{} >'{}'", command, path).c_str()), 0) << command;
  std::string printed;
  android::base::ReadFileToString(path, &printed);
  return printed;
}

// The left half is grey.
void Paint(buffer_handle_t buffer, const Colour& right_half) {
  android_ycbcr planes;
  android::GraphicBufferMapper& mapper = android::GraphicBufferMapper::get();
  ASSERT_EQ(mapper.lockYCbCr(buffer, kReadAndWrite, android::Rect(kSize.width, kSize.height), &planes), OK);
  for (uint32_t y = 0; y < kSize.height; ++y) {
    for (uint32_t x = 0; x < kSize.width; ++x) {
      const auto [luma, cb, cr] = (x < kSize.width / 2 ? kGrey : right_half).ycbcr;
      const size_t chroma = y / 2 * planes.cstride + x / 2 * planes.chroma_step;
      static_cast<uint8_t*>(planes.y)[y * planes.ystride + x] = luma;
      static_cast<uint8_t*>(planes.cb)[chroma] = cb;
      static_cast<uint8_t*>(planes.cr)[chroma] = cr;
    }
  }
  mapper.unlock(buffer);
}

// The parameter is the camera.
class ZslSnapshotTest : public testing::TestWithParam<uint32_t> {
 protected:
  void SetUp() override {
    android::base::SetMinimumLogSeverity(android::base::WARNING);
    std::string error;
    ASSERT_TRUE(SetUpDeviceRoot("", &error)) << error;
    ASSERT_NE(service_ = CameraService::Start("librezaz_hwl.so", &error), nullptr) << error;
    ASSERT_NE(camera_ = service_->GetCamera(GetParam(), &error), nullptr) << error;
    ASSERT_NE(session_ = camera_->Open([](auto) {}, [](const auto&) {}), nullptr);
    collector_.emplace(camera_->Characteristic<int32_t>(ANDROID_REQUEST_PARTIAL_RESULT_COUNT, 1));
    yuv_ = camera_->MakeStream(0, {kYuv, kSize}, &error).value();
    jpeg_ = camera_->MakeStream(1, {kJpeg, kSize}, &error).value();
    ASSERT_EQ(
        buffers_.AddStream(
            yuv_, {.id = yuv_.id, .override_format = yuv_.format, .producer_usage = kReadAndWrite, .max_buffers = 3}),
        OK);
  }

  std::unique_ptr<hal::HalCameraMetadata> Settings(hal::RequestTemplate type) const {
    std::unique_ptr<hal::HalCameraMetadata> settings;
    EXPECT_EQ(camera_->device().ConstructDefaultRequestSettings(type, &settings), OK);
    return settings;
  }

  // The next frame of a preview, exposed for 1 / `speed` seconds.
  Frame& AddFrame(const Colour& colour, int64_t speed) {
    std::vector<hal::StreamBuffer> taken;
    EXPECT_EQ(buffers_.Take(yuv_.id, 1, {}, &taken), OK);
    Paint(taken.at(0).buffer, colour);
    const uint32_t number = frames_.size();
    Frame frame = {
        .number = number, .metadata = Settings(hal::RequestTemplate::kPreview), .buffers = {{yuv_.id, taken[0]}}};
    frame.metadata->Set<int64_t>(ANDROID_SENSOR_TIMESTAMP, (number + 1) * 33'000'000);
    frame.metadata->Set<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME, 1'000'000'000 / speed);
    frame.metadata->Set<uint8_t>(ANDROID_FLASH_STATE, ANDROID_FLASH_STATE_READY);
    return frames_.emplace_back(std::move(frame));
  }

  android::status_t Start() {
    collector_->Open(kSnapshotNumber, 1, 1);
    return snapshot_.emplace(yuv_, jpeg_, *collector_)
        .Start(service_->snapshot_blocks()->Create(session_->hwl()), preview_,
               {kSnapshotNumber, Settings(hal::RequestTemplate::kStillCapture)}, frames_);
  }
  std::optional<Frame> Await() { return collector_->Take(kSnapshotNumber, std::chrono::seconds(60)); }

  std::unique_ptr<CameraService> service_;
  std::unique_ptr<Camera> camera_;
  std::unique_ptr<hal::CameraSession> session_;
  std::optional<FrameCollector> collector_;
  hal::Stream yuv_;
  hal::Stream jpeg_;
  hal::StreamConfiguration preview_;  // what the frames were taken with
  hal::StreamBufferPool buffers_;
  std::vector<Frame> frames_;
  std::optional<ZslSnapshot> snapshot_;
};

TEST_P(ZslSnapshotTest, GivesAJpegFileOfTheNewestFrameThatWasNotLost) {
  AddFrame(kGreen, 100);
  AddFrame(kRed, 50);
  AddFrame(kGreen, 40).buffers.at(yuv_.id).status = hal::BufferStatus::kError;
  ASSERT_EQ(Start(), OK);
  const std::optional<Frame> picture = Await();
  ASSERT_TRUE(picture && !picture->lost);

  const std::string path = testing::TempDir() + "zsl.jpg";
  std::string error;
  ASSERT_GT(WriteImageFile(path, jpeg_, snapshot_->hal_stream(), picture->buffers.at(jpeg_.id).buffer, 0, &error), 0u)
      << error;
  EXPECT_EQ(Shell(fmt::format("exiftool -s3 -ExposureTime -Warning -Error '{}'", path)), "1/50\n");

  const std::string decoded = Shell(fmt::format("djpeg -strict -pnm '{}'", path));
  const std::string header = fmt::format("P6\n{} {}\n255\n", kSize.width, kSize.height);
  ASSERT_TRUE(decoded.starts_with(header));
  ASSERT_EQ(decoded.size(), header.size() + 3 * kSize.width * kSize.height);
  for (size_t channel = 0; channel < 3; ++channel) {
    EXPECT_NEAR(static_cast<uint8_t>(decoded[header.size() + channel]), kGrey.rgb[channel], 3) << "first pixel";
    EXPECT_NEAR(static_cast<uint8_t>(decoded[decoded.size() - 3 + channel]), kRed.rgb[channel], 3) << "last pixel";
  }
}

TEST_P(ZslSnapshotTest, NamesTheColoursOfItsFrame) {
  using android::ui::Dataspace;
  constexpr Dataspace kDisplayP3{0x88A0000};  // in sRGB's transfer and full range
  const Frame& frame = AddFrame(kRed, 50);
  const std::pair<Dataspace, const char*> kCases[] = {{Dataspace::UNKNOWN, "sRGB IEC61966-2.1\n"},
                                                      {kDisplayP3, "Display P3\n"}};
  for (const auto& [colours, profile] : kCases) {
    ASSERT_EQ(android::GraphicBufferMapper::get().setDataspace(frame.buffers.at(yuv_.id).buffer, colours), OK);
    ASSERT_EQ(Start(), OK);
    const std::optional<Frame> picture = Await();
    ASSERT_TRUE(picture && !picture->lost);
    const std::string path = testing::TempDir() + "zsl.jpg";
    std::string error;
    WriteImageFile(path, jpeg_, snapshot_->hal_stream(), picture->buffers.at(jpeg_.id).buffer, 0, &error);
    EXPECT_EQ(Shell(fmt::format("exiftool -T -ProfileDescription '{}'", path)), profile) << error;
    collector_->Close(kSnapshotNumber);
  }
}

TEST_P(ZslSnapshotTest, APictureThatDoesNotFitItsBufferEndsAsALostFrame) {
  AddFrame(kRed, 50);
  jpeg_.buffer_size = 4096;
  ASSERT_EQ(Start(), OK);
  const std::optional<Frame> picture = Await();
  ASSERT_TRUE(picture.has_value());
  EXPECT_TRUE(picture->lost);
  EXPECT_EQ(picture->buffers.at(jpeg_.id).status, hal::BufferStatus::kError);
}

TEST_P(ZslSnapshotTest, IsRefusedWithoutAFrameThatFits) {
  AddFrame(kRed, 50).metadata->Set<uint8_t>(ANDROID_FLASH_STATE, ANDROID_FLASH_STATE_FIRED);
  EXPECT_EQ(Start(), -EINVAL);
}

INSTANTIATE_TEST_SUITE_P(BothCameras, ZslSnapshotTest, testing::Values(0, 1));

}  // namespace
}  // namespace host
