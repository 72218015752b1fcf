/*
 * Feeds the shutters, metadata parts and images of several cameras into a ResultMerger and checks
 * what comes out on the other side, and in which order. The fixture is also the session context
 * that the merger reports to: its overrides turn the calls they get into short lines of text in
 * heard_. A test first announces a frame with Expect, then plays the cameras with the Send
 * helpers, and compares the lines that Heard hands over. A line that begins with "no" stands for a
 * dropped shutter, a null part or an image without descriptors.
 */
#include "rezaz/core/multicam/coordinator/result_merger.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/multicam/geometry/metadata_regions.h"
#include "rezaz/core/multicam/coordinator/coordinator_rig_test_util.h"
#include "rezaz/core/multicam/coordinator/physical_settings.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr uint32_t kWide = 2, kUltraWide = 3, kTele = 4;
constexpr int32_t kStreamOfLead = 10, kStreamOfOther = 11;

// A part holds a single tag, so a test can tell by the tags of a result which parts went into it.
std::shared_ptr<const CameraMetadata> Part(Tag<int64_t> tag, int64_t value) {
  const auto part = std::make_shared<CameraMetadataImplementation>();
  UpdateMetadataOrDie(tag, value, part.get());
  return part;
}

// Stands for the cameras and, behind the merger, for the session. Results come in two parts.
class ResultMergerTest : public testing::Test, public ForwardingSessionContext {
 protected:
  ResultMergerTest() : ForwardingSessionContext(nullptr) {
    logical_.partial_result_count = 2;
    SetCropRegion({960, 720, 1600, 1200}, *settings_);
    UpdateMetadataOrDie(ANDROID_CONTROL_ZOOM_RATIO, 4.0f, settings_.get());
  }

  // The lead comes first.
  void Expect(uint32_t frame, const std::vector<uint32_t>& cameras, const std::set<uint32_t>& requested = {},
              std::vector<StreamGroupState> stream_groups = {}) {
    // The camera list must not be empty, since its front becomes the lead. One settings object
    // serves as the logical settings and as those of each active camera, for every frame.
    ResultMerger::Expectation expectation = {
        .multicam_frame_number = frame,
        .metadata = {.frame_number = frame, .lead = phone_.Camera(cameras.front()), .logical_settings = settings_},
        .streams = {kStreamOfLead, kStreamOfOther},
        .stream_groups = std::move(stream_groups)};
    for (const uint32_t camera : cameras) {
      expectation.shutters.insert(phone_.Camera(camera));
      expectation.metadata.active_cameras[phone_.Camera(camera)] = settings_;
    }
    // These go into the metadata expectation alone. A camera may be requested without being
    // active, and then no shutter is expected from it.
    for (const uint32_t camera : requested) expectation.metadata.requested_cameras.insert(phone_.Camera(camera));
    merger_.Expect(std::move(expectation));
  }

  void SendShutter(uint32_t frame, uint32_t camera, int64_t time) {
    ASSERT_OK(merger_.OnShutterNotify(frame, {time, time + 1}, phone_.Camera(camera)));
  }
  // Null metadata plays a part that the camera has lost.
  void SendMetadata(uint32_t frame, uint32_t camera, uint32_t part, std::shared_ptr<const CameraMetadata> metadata) {
    ASSERT_OK(merger_.OnMetadataFrameDone(metadata, frame, phone_.Camera(camera), part, {}));
  }
  void SendImage(uint32_t frame, int32_t stream) {
    // The list holds one descriptor, so an image that reaches the context with an empty list has
    // lost it in the merger and reads as "no image".
    ASSERT_OK(merger_.OnImageFrameDone({5}, stream, frame, std::nullopt));
  }

  // Empties the record as it hands it over, so each check sees just what was heard since the one
  // before.
  std::vector<std::string> Heard() { return std::exchange(heard_, {}); }

  const SelectionPhone phone_;
  LogicalCamera logical_ = DescribeRearCamera(phone_);
  const std::shared_ptr<CameraMetadata> settings_ = std::make_shared<CameraMetadataImplementation>();
  const std::shared_ptr<InternalStreamManager> streams_ = std::make_shared<InternalStreamManager>();
  // Has to be declared after logical_ and streams_, which its constructor takes, because members
  // are built in the order of their declaration. The two callbacks take any arguments and do
  // nothing.
  ResultMerger merger_{this, logical_, streams_, {[](auto&&...) {}, [](auto&&...) {}}};
  std::shared_ptr<const CameraMetadata> result_;  // the latest part
  PhysicalMetadata physical_results_;

 private:
  Status OnShutterNotify(uint32_t frame, const ShutterInfo& shutter, const CameraId&) override {
    heard_.push_back(StrCat(shutter.IsDrop() ? "no " : "", "shutter ", frame, Describe(shutter.stream_groups)));
    return OkStatus();
  }
  Status OnMetadataFrameDone(std::shared_ptr<const CameraMetadata>& metadata, uint32_t frame, const CameraId&,
                             uint32_t part, const PhysicalMetadata& physical_metadata) override {
    heard_.push_back(StrCat(metadata == nullptr ? "no " : "", "part ", part, " of ", frame));
    // Each part overwrites the one before, so after a whole frame both fields hold what came with
    // the last part.
    result_ = metadata;
    physical_results_ = physical_metadata;
    return OkStatus();
  }
  Status OnImageFrameDone(std::vector<int32_t> fds, int32_t stream, uint32_t frame, std::optional<int64_t>) override {
    heard_.push_back(StrCat(fds.empty() ? "no " : "", "image ", stream, " of ", frame));
    return OkStatus();
  }
  void OnFrameError(uint32_t frame, uint32_t, const std::vector<StreamGroupState>& stream_groups,
                    bool return_unused_buffers) override {
    // The flag picks the first word: "expects +11 +10 in 1" without it, "only +10 in 2" with it.
    heard_.push_back(StrCat(return_unused_buffers ? "only" : "expects", Describe(stream_groups), " in ", frame));
  }
  // Lists the streams in the order of the groups. Group ids and the borders between groups do not
  // show, and no groups give an empty text.
  static std::string Describe(const std::vector<StreamGroupState>& stream_groups) {
    std::string text;
    for (const StreamGroupState& group : stream_groups) {
      for (const int32_t stream : group.stream_ids) text += StrCat(" +", stream);
    }
    return text;
  }

  std::vector<std::string> heard_;
};

// Frame 2 moves the lead from camera 2 to camera 4. In the second round its shutter has the time
// 100, the same as frame 1, so it is not later. The merger then passes on no shutter for frame 2
// and gives null parts and an image without descriptors, while frame 3 at 300 comes through whole.
TEST_F(ResultMergerTest, ANewLeadThatStepsBackInTimeLosesItsRequestAndNoOther) {
  for (const bool in_time : {true, false}) {
    SCOPED_TRACE(in_time);
    const LogCapture log;
    auto profiler = std::make_shared<MulticamProfiler>(MulticamProfiler::kLeadTransitions);
    // The frame numbers start at 1 again in the second round, so the merger has to forget the
    // first.
    merger_.Reset(profiler);
    ASSERT_OK(profiler->TrackRequest(1, {.lead_camera_id = kWide}));
    ASSERT_OK(profiler->TrackRequest(2, {.lead_camera_id = kTele, .is_lead_camera_switch = 1}));
    ASSERT_OK(profiler->TrackRequest(3, {.lead_camera_id = kTele}));
    const std::pair<uint32_t, int64_t> leads[] = {{kWide, 100}, {kTele, in_time ? 200 : 100}, {kTele, 300}};
    for (uint32_t frame = 1; const auto& [lead, time] : leads) {
      Expect(frame, {lead});
      SendShutter(frame, lead, time);
      SendMetadata(frame, lead, 1, Part(ANDROID_SENSOR_FRAME_DURATION, 1));
      SendMetadata(frame, lead, 2, Part(ANDROID_SENSOR_TIMESTAMP, time));
      SendImage(frame, kStreamOfLead);
      const std::vector<std::string> heard = Heard();
      if (frame == 2 && !in_time) {
        EXPECT_THAT(heard, ElementsAre("no part 1 of 2", "no part 2 of 2", "no image 10 of 2"));
      } else {
        EXPECT_THAT(heard, ElementsAre(StrCat("shutter ", frame), StrCat("part 1 of ", frame),
                                       StrCat("part 2 of ", frame), StrCat("image 10 of ", frame)));
      }
      ++frame;
    }
    // The log is read after the merger has been given null and the test has let go of its own
    // share of the profiler. The transition must be logged in the round where frame 2 was
    // delivered, and not in the other.
    merger_.Reset(nullptr);
    profiler.reset();
    EXPECT_EQ(log.text().find("Transition from camera 2 -> camera 4") != std::string::npos, in_time);
  }
}

// Camera 2 leads, camera 4 follows, and camera 3 is requested but not active. The values in the
// parts are the number of the camera that sent them, so a physical result shows whose data it
// holds.
TEST_F(ResultMergerTest, PhysicalResultsHaveBothPartsAndThatOfAnIdleCameraIsTheLeads) {
  Expect(1, {kWide, kTele}, /*requested=*/{kUltraWide, kTele});
  SendShutter(1, kWide, 100);
  EXPECT_THAT(Heard(), ElementsAre("shutter 1"));
  SendMetadata(1, kTele, 1, Part(ANDROID_SENSOR_EXPOSURE_TIME, kTele));
  SendMetadata(1, kTele, 2, Part(ANDROID_SENSOR_TIMESTAMP, kTele));
  // The follower's parts are held back until the lead's arrive, although the shutter is already
  // out.
  EXPECT_THAT(Heard(), ElementsAre());
  const auto early = Part(ANDROID_SENSOR_EXPOSURE_TIME, kWide);
  SendMetadata(1, kWide, 1, early);
  // Compares pointers: the lead's first part is passed on as the very same object.
  EXPECT_EQ(result_, early);
  SendMetadata(1, kWide, 2, Part(ANDROID_SENSOR_TIMESTAMP, kWide));
  EXPECT_THAT(Heard(), ElementsAre("part 1 of 1", "part 2 of 1"));

  // The exposure time came with part 1, so the logical part 2 must not repeat it. The physical
  // results below have the tags of both parts.
  EXPECT_FALSE(result_->Exists(ANDROID_SENSOR_EXPOSURE_TIME));
  ASSERT_EQ(physical_results_.size(), 2u);
  // Pairs of a requested camera and the one whose values it must show: 3 gets those of the lead 2,
  // and 4 has its own.
  for (const auto& [camera, source] : {std::pair(kUltraWide, kWide), {kTele, kTele}}) {
    const CameraMetadata& physical = *physical_results_.at(phone_.Camera(camera));
    EXPECT_EQ(physical.GetFirst<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME), source);
    EXPECT_EQ(physical.GetFirst<int64_t>(ANDROID_SENSOR_TIMESTAMP), source);
    // The tag must be 0 for camera 3, whose result is borrowed, and must not be 0 for camera 4.
    EXPECT_EQ(physical.GetFirst<uint8_t>(rezaz_vendor_tags::kIsFinalResult) == 0, camera != source);
  }
}

// Frame 1 loses the follower's part 1 and frame 2 its part 2. The outcome is the same: the lead's
// part 1 goes out, and part 2 is null even though the lead sent both.
TEST_F(ResultMergerTest, AFollowerThatLosesAPartCostsTheFinalResultOnly) {
  for (const uint32_t lost_part : {1, 2}) {
    const uint32_t frame = lost_part;
    Expect(frame, {kWide, kTele});
    SendShutter(frame, kWide, 100 * frame);
    for (const uint32_t part : {1, 2}) {
      SendMetadata(frame, kTele, part, part == lost_part ? nullptr : Part(ANDROID_SENSOR_TIMESTAMP, part));
    }
    for (const uint32_t part : {1, 2}) SendMetadata(frame, kWide, part, Part(ANDROID_SENSOR_TIMESTAMP, part));
    EXPECT_THAT(Heard(),
                ElementsAre(StrCat("shutter ", frame), StrCat("part 1 of ", frame), StrCat("no part 2 of ", frame)));
  }
}

// Both frames have a group of the streams 11 and 10, but only frame 1 has had its shutter when the
// groups are narrowed. It therefore keeps both images, while frame 2 is left with stream 10.
TEST_F(ResultMergerTest, AFlushTakesTheOtherStreamsOfAGroupFromRequestsWithoutShutter) {
  for (const uint32_t frame : {1, 2}) {
    Expect(frame, {kWide}, /*requested=*/{}, {{7, {kStreamOfOther, kStreamOfLead}}});
  }
  SendShutter(1, kWide, 100);
  EXPECT_THAT(Heard(), ElementsAre("expects +11 +10 in 1", "expects +11 +10 in 2", "shutter 1 +11 +10"));
  merger_.NarrowStreamGroupsToLead([&](int32_t stream, const CameraId&) { return stream == kStreamOfLead; });
  EXPECT_THAT(Heard(), ElementsAre("only +10 in 2"));
  for (const uint32_t frame : {1, 2}) {
    for (const int32_t stream : {kStreamOfLead, kStreamOfOther}) SendImage(frame, stream);
  }
  // The images of frame 2 were sent as well, but they wait for its shutter. When that comes, image
  // 10 follows it, and image 11 loses its descriptors.
  EXPECT_THAT(Heard(), ElementsAre("image 10 of 1", "image 11 of 1"));
  SendShutter(2, kWide, 200);
  EXPECT_THAT(Heard(), ElementsAre("shutter 2 +10", "image 10 of 2", "no image 11 of 2"));
}

// The follower's shutters and images arrive first and nothing is heard, as the lead has not yet
// settled the fate of either frame. Its shutter releases the image of frame 1; its null metadata
// takes the image of frame 2.
TEST_F(ResultMergerTest, APictureWaitsUntilItIsKnownWhetherItsRequestIsLost) {
  for (const uint32_t frame : {1, 2}) Expect(frame, {kWide, kTele});
  for (const uint32_t frame : {1, 2}) {
    SendShutter(frame, kTele, 100 * frame);
    SendImage(frame, kStreamOfOther);
  }
  EXPECT_THAT(Heard(), ElementsAre());
  SendShutter(1, kWide, 100);
  EXPECT_THAT(Heard(), ElementsAre("shutter 1", "image 11 of 1"));
  for (const uint32_t part : {1, 2}) SendMetadata(2, kWide, part, nullptr);  // as in a flush
  // The lead's null part 2 is not heard here; the follower has sent neither of its parts for this
  // frame.
  EXPECT_THAT(Heard(), ElementsAre("no part 1 of 2", "no image 11 of 2"));
}

// The test speaks to the merger in the old ids 10 and 11, and the predicate is asked with them
// too. What the context hears has the new ids 20 and 21.
TEST_F(ResultMergerTest, AGraphFromAnEarlierSessionNamesTheStreamsAsThePresentOneDoes) {
  constexpr int32_t kRenumbered = 10;
  for (const int32_t stream : {kStreamOfLead, kStreamOfOther}) {
    ASSERT_OK(streams_->RegisterFrameworkStream({.stream_id = stream, .width = stream}));
    // The old and the new description of a stream have just the width in common, which is 10 for
    // the streams 10 and 20, and 11 for 11 and 21.
    streams_->RemapFrameworkStream({.stream_id = stream + kRenumbered, .width = stream});
  }
  Expect(1, {kWide}, /*requested=*/{}, {{7, {kStreamOfOther, kStreamOfLead}}});
  merger_.NarrowStreamGroupsToLead([](int32_t stream, const CameraId&) { return stream == kStreamOfLead; });
  SendShutter(1, kWide, 100);
  SendImage(1, kStreamOfLead);
  EXPECT_THAT(Heard(), ElementsAre("expects +21 +20 in 1", "only +20 in 1", "shutter 1 +20", "image 20 of 1"));
}

}  // namespace
}  // namespace rezaz
