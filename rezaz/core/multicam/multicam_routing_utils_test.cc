/*
 * Checks where the multi-camera state of a frame is taken from, and which frames know the number
 * they had before routing. RequestFrame builds the frames for both tests, and cloning a frame
 * stands in for the routing.
 */
#include "rezaz/core/multicam/multicam_routing_utils.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/fabric/frame/payload_frame.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

// With a null record the settings exist but have no multi-camera state, which differs from a frame
// without a payload.
std::shared_ptr<Frame> RequestFrame(int64_t number, const MulticamState* record) {
  auto settings = std::make_shared<CameraMetadataImplementation>();
  if (record != nullptr) CHECK(UpdateMetadata(rezaz_vendor_tags::kMulticamState, record->bytes(), settings.get()).ok());
  auto request = std::make_shared<GraphRequestParam>();
  request->request_settings = settings;
  return std::make_shared<InlinePayloadFrame<RequestPayload>>(nullptr, false, number, number, RequestPayload(request));
}

TEST(MulticamRoutingUtilsTest, TheStateThatAFrameCarriesComesBeforeThatOfItsSettings) {
  MulticamState record;
  record.lead_camera_id = 2;
  record.followers[0].camera_id = 4;
  // Camera 2 is entered twice and with gaps in between, so the result must have it once and still
  // find camera 3 further on.
  record.requested_camera_ids[0] = record.requested_camera_ids[5] = 2;
  record.requested_camera_ids[9] = 3;
  const std::shared_ptr<Frame> frame = RequestFrame(7, &record);

  const Frame::MulticamState of_settings = *ExtractMulticamStateFromRequestFrame(*frame, -1);
  EXPECT_EQ(of_settings.lead_camera_id, 2u);
  EXPECT_EQ(of_settings.follower_camera_id, Frame::MulticamState::kNoCamera) << "it counts no follower";
  // The record's number is 0, and the offset of -1 wraps in 32 bits. The carried state below gives
  // a plain -1.
  EXPECT_EQ(of_settings.multicam_frame_number, 0xFFFFFFFF);
  EXPECT_THAT(of_settings.active_camera_ids, UnorderedElementsAre(2, 3));

  // The clone has both sources, its payload with the record of lead 2 and a carried state with
  // lead 5. The carried one must win.
  const auto routed = frame->CloneWithMulticamState(Frame::MulticamState{.lead_camera_id = 5}, {}, {}, false);
  const Frame::MulticamState carried = *ExtractMulticamStateFromRequestFrame(*routed, -1);
  EXPECT_EQ(carried.lead_camera_id, 5u);
  EXPECT_EQ(carried.multicam_frame_number, -1);

  // Three frames without a state: a request whose settings lack it, a drop frame made from a
  // request that had it, and a DPM frame that carries none.
  EXPECT_EQ(ExtractMulticamStateFromRequestFrame(*RequestFrame(7, nullptr)).status().code(), StatusCode::kUnavailable);
  EXPECT_EQ(ExtractMulticamStateFromRequestFrame(*frame->MakeDropFrame()).status().code(), StatusCode::kUnavailable);
  EXPECT_EQ(ExtractMulticamStateFromDpmFrame(DpmFrame(nullptr, 7, PowerMode::kNormal, {})).status().code(),
            StatusCode::kUnavailable);
}

TEST(MulticamRoutingUtilsTest, OnlyRoutedFramesHaveANumberOfTheirOwnCamera) {
  MulticamDataContainer<std::shared_ptr<Frame>> frames;
  frames.push_back(RequestFrame(7, nullptr));
  // The frame had the number 3 in its own camera and is stamped 7 by the clone, so 3 is the number
  // to be found.
  frames.push_back(RequestFrame(3, nullptr)->CloneWithMulticamState({}, {}, FrameStamp{nullptr, 7, 7}, false));
  // The starting values -1 and false show that the entry of the frame that was not routed is left
  // alone.
  MulticamDataContainer<int64_t> numbers(2, -1);
  MulticamDataContainer<bool> known(2, false);

  GetPreRoutingFrameNumbers(frames, numbers, known);
  EXPECT_THAT(std::vector(numbers.begin(), numbers.end()), ElementsAre(-1, 3));
  EXPECT_THAT(std::vector(known.begin(), known.end()), ElementsAre(false, true));
  // Two entries mean one follower, so index 1 is the first that is out of range.
  EXPECT_DEATH(numbers.Follower(1), "follower_idx cannot be larger");
}

}  // namespace
}  // namespace rezaz
