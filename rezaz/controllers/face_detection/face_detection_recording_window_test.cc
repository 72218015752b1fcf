#include "rezaz/controllers/face_detection/face_detection_recording_window.h"

#include <filesystem>

#include "gtest/gtest.h"
#include "platform/android/properties.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"

namespace rezaz {
namespace {

constexpr uint8_t kScanning = ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN;
constexpr uint8_t kFocused = ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED;

class FaceDetectionRecordingWindowTest : public testing::Test {
 protected:
  ~FaceDetectionRecordingWindowTest() override { std::filesystem::remove_all(directory_); }

  // Runs a frame at 30 frames a second through the window; whether it was recorded.
  bool Run(FaceDetectionRecordingWindow& window, int64_t frame, uint8_t af_state, std::optional<bool> video) {
    const FaceDetectionContextInput input = {.frame_number = frame, .is_video_request = video, .af_state = af_state};
    const bool record = window.Update(input, frame * 33'333'333);
    window.Finish(input, {.detector_state = "state"}, record);
    return record;
  }

  std::vector<FaceDetectionStateData> ReadFiles() const {
    std::vector<FaceDetectionStateData> files;
    if (!std::filesystem::exists(directory_)) return files;
    for (const auto& file : std::filesystem::directory_iterator(directory_)) {
      EXPECT_THAT(ReadBinaryProto(file.path(), &files.emplace_back()), IsOk());
    }
    return files;
  }

  const platform::ScopedProperty root_{"ro.vendor.camera.root", testing::TempDir()};
  const std::string directory_ = DevicePath(FaceDetectionStateTracker::kDirectory);
  FaceDetectionStateTracker tracker_;
};

TEST_F(FaceDetectionRecordingWindowTest, RecordsTheSecondAfterFocusInAVideo) {
  {
    FaceDetectionRecordingWindow other(tracker_);
    {
      FaceDetectionRecordingWindow window(tracker_);
      EXPECT_FALSE(Run(window, 0, kScanning, std::nullopt));
      EXPECT_FALSE(Run(window, 1, kFocused, std::nullopt)) << "no video";
      EXPECT_FALSE(Run(window, 2, kScanning, true));
      for (int64_t frame = 3; frame < 33; ++frame) EXPECT_TRUE(Run(window, frame, kFocused, true)) << frame;
      EXPECT_FALSE(Run(window, 33, kFocused, true)) << "a second is over";
      Run(window, 34, kScanning, true);
      EXPECT_FALSE(Run(window, 35, kFocused, true)) << "too soon after the last";
      EXPECT_FALSE(Run(window, 36, kFocused, std::nullopt)) << "the video is over";
    }
    EXPECT_TRUE(ReadFiles().empty()) << "another session still records";
  }
  const std::vector<FaceDetectionStateData> files = ReadFiles();
  ASSERT_EQ(files.size(), 1u);
  ASSERT_EQ(files[0].state_data_size(), 30);
  EXPECT_EQ(files[0].state_data(0).frame_number(), 3);
  EXPECT_EQ(files[0].state_data(29).serialized_face_detection_state(), "state");
}

}  // namespace
}  // namespace rezaz
