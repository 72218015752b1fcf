/*
 * Checks the behaviour that frames promise to nodes and connectors, from typed payload access to
 * routing clones and control frames. Two helpers build plain frames, one holding its payload by
 * value and one by std::shared_ptr, and most tests derive clones and drops from them. The tests
 * then compare what a derived frame keeps with what it loses. The time domains are shared by the
 * whole file and told apart by pointer.
 */
#include "rezaz/fabric/frame/frame.h"

#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/fabric/frame/payload_frame.h"
#include "rezaz/fabric/test_support/test_payloads.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

const auto kSensor = std::make_shared<TimeDomain>("sensor");
const auto kRouting = std::make_shared<TimeDomain>("routing");

template <typename T>
std::shared_ptr<Frame> Inline(T payload) {
  // The routing test finds the absolute number 17 again as the place where the frame stood before
  // it was routed.
  return std::make_shared<InlinePayloadFrame<T>>(kSensor, false, 17, 5, std::move(payload));
}

template <typename T>
std::shared_ptr<Frame> Shared(std::shared_ptr<T> payload) {
  return std::make_shared<SharedPayloadFrame<T>>(kSensor, false, 17, 5, std::move(payload));
}

TEST(FrameTest, GivesItsPayloadOnlyAsWhatItIs) {
  // Twin adds nothing to TestValue, so only the type identity can tell them apart; deriving from
  // the payload's type is not enough.
  struct Twin : TestValue {};
  const auto frame = Inline(TestValue{4});
  EXPECT_EQ((*frame->GetPayload<TestValue>())->value, 4);
  EXPECT_THAT(frame->GetPayload<Twin>(), StatusIs(StatusCode::kFailedPrecondition, "This Frame is not the right type"));
  EXPECT_THAT(frame->MakeDropFrame()->GetSharedPayload<Twin>(),
              StatusIs(StatusCode::kFailedPrecondition, "This Frame is a drop"));
  EXPECT_DEATH(Shared(std::shared_ptr<TestValue>()), "payload cannot be nullptr");
}

TEST(FrameTest, ASharedPayloadKeepsAliveNoMoreThanItMust) {
  auto frame = Inline(TestValue{4});
  std::weak_ptr<Frame> watched = frame;
  // The exchange moves out the last strong reference to the frame, which ends with this statement.
  // Only the returned pointer can keep the frame alive, and it must, since the value lies inside
  // the frame.
  const std::shared_ptr<TestValue> inside = *std::exchange(frame, nullptr)->GetSharedPayload<TestValue>();
  EXPECT_FALSE(watched.expired());

  const auto payload = std::make_shared<TestValue>();
  watched = frame = Shared(payload);
  // Here the frame hands out the payload's own pointer, so nothing holds the frame and it is gone.
  const std::shared_ptr<TestValue> beside = *std::exchange(frame, nullptr)->GetSharedPayload<TestValue>();
  EXPECT_EQ(beside, payload);
  EXPECT_TRUE(watched.expired());
}

TEST(FrameTest, WaitsForTheFenceOfItsPayload) {
  const auto member = std::make_shared<TestWork>();
  const auto itself = std::make_shared<SoftwareFence>();
  // The fence may be a member of the payload or the payload itself; both must be found.
  const std::pair<std::shared_ptr<Frame>, Fence*> cases[] = {{Shared(member), &member->fence},
                                                             {Shared(itself), itself.get()}};
  for (const auto& [frame, fence] : cases) {
    const auto clone = frame->CloneToTimeDomain({kRouting, 0, 0});
    // A pending payload counts as usable. The clone waits for the same payload as its source, so
    // the signal below reaches it too.
    EXPECT_TRUE(clone->IsUsable() && !clone->IsDone());
    // A drop has nothing to wait for, even while the payload of its source is pending.
    EXPECT_TRUE(frame->MakeDropFrame()->IsDone());
    fence->Signal(InternalError("broken"));
    EXPECT_TRUE(clone->IsDone() && !clone->IsUsable() && !clone->IsFrameDrop());
    EXPECT_THAT(FrameToString(*clone), HasSubstr("is_frame_drop: true"));
  }
  EXPECT_TRUE(Inline(TestValue())->IsDone());
}

TEST(FrameTest, RoutingFollowsClonesAndDropsButNotIntoAnotherTimeDomain) {
  // A drop is among the cases because it must take on routing information just as a frame with a
  // payload does.
  for (const auto& plain :
       {Inline(TestValue()), Shared(std::make_shared<TestValue>()), Inline(TestValue())->MakeDropFrame()}) {
    EXPECT_THAT(plain->GetMulticamRoutingInfo(), StatusIs(StatusCode::kUnavailable));
    const auto routed =
        plain->CloneWithMulticamState(Frame::MulticamState{.lead_camera_id = 2}, MulticamRole::kFollower,
                                      FrameStamp{kRouting, 40, 40}, /*flag=*/true);
    EXPECT_EQ(routed->GetTimeDomain(), kRouting);
    EXPECT_EQ(routed->IsFrameDrop(), plain->IsFrameDrop());

    // The new number 41 applies to the drop alone; the place before routing stays at 17 in the
    // sensor domain.
    const auto drop = routed->MakeDropFrame(41);
    const MulticamRoutingInfo& info = **drop->GetMulticamRoutingInfo();
    EXPECT_EQ(drop->GetAbsoluteFrameNumber(), 41);
    EXPECT_EQ(info.pre_routing_info->time_domain, kSensor);
    EXPECT_EQ(info.pre_routing_info->absolute_frame_number, 17);
    EXPECT_EQ(drop->GetMulticamMarker(), MulticamRoutingInfo::kFlaggedMarker);

    // Left-out arguments keep camera 2 and the follower role. The place before routing is now 40,
    // the stamp of the frame that was cloned, not the 17 of the first one. The marker is not
    // inherited and follows the flag.
    const auto again = routed->CloneWithMulticamState(std::nullopt, std::nullopt, std::nullopt, false);
    EXPECT_EQ((*again->GetMulticamState())->lead_camera_id, 2u);
    EXPECT_EQ((*again->GetMulticamRoutingInfo())->multicam_role, MulticamRole::kFollower);
    EXPECT_EQ((*again->GetMulticamRoutingInfo())->pre_routing_info->absolute_frame_number, 40);
    EXPECT_EQ(again->GetMulticamMarker(), 0u);

    const auto home = routed->CloneToTimeDomain({kSensor, 18, 6});
    EXPECT_FALSE(home->GetMulticamRoutingInfo().ok());
    // A drop keeps no original number of its own: given 18 and 6 it reports 18.
    EXPECT_EQ(home->GetOriginalFrameNumber(), plain->IsFrameDrop() ? 18 : 6);
  }
}

TEST(FrameTest, IsMetadataWhenItsPayloadIs) {
  const auto metadata = std::make_shared<CameraMetadataImplementation>();
  const auto frame = Inline(Metadata(CameraId(), metadata));
  // Compares pointers, so the very metadata object must come back, not an equal copy.
  EXPECT_THAT(frame->AsMetadata(), IsOkAndHolds(metadata));
  EXPECT_THAT(frame->MakeDropFrame()->AsMetadata(), StatusIs(StatusCode::kFailedPrecondition, HasSubstr("is drop")));
  EXPECT_THAT(Inline(TestValue())->GetMetadataTags(),
              StatusIs(StatusCode::kFailedPrecondition, HasSubstr("not convertible")));
}

TEST(FrameTest, ImagesDescribeThemselves) {
  HeapAllocator allocator("heap");
  ASSERT_OK_AND_ASSIGN(
      const auto image,
      AllocateImage(allocator, {}, AllocationSpec(*ImageFormat::Make({16, 16}, HalPixelFormat::Y8), kAllocHeap), {}));
  const auto frame = Shared(image);
  const auto& type = std::get<FrameType::ImageData>(frame->GetFrameType()->data());
  // Compares addresses: the type refers to the format inside the image and holds no copy.
  EXPECT_EQ(type.image_format, &image->format());
  EXPECT_EQ(type.properties.transport, BufferTransport::kHeap);
  EXPECT_THAT(frame->MakeDropFrame()->GetFrameType()->DebugStr(), HasSubstr("(payload) {type_id: Image}"));

  // The second exposure is null, yet two are counted, because the count comes from the mode and
  // not from the images.
  const RawImageSet set({rezaz_api::ExposureMode::kDualExposure, {image, nullptr}});
  EXPECT_THAT(Inline(set)->GetFrameType()->DebugStr(), HasSubstr("exposure_count: 2"));
}

TEST(FrameTest, AControlFrameCannotBeDroppedOrMoved) {
  const auto frame =
      std::make_shared<DpmFrame>(kSensor, 3, PowerMode::kLowPowerLight, PowerModeUpdateInfo{.framework_request_id = 9});
  {
    LogCapture log;
    // Asking for its own number is no adjustment, so nothing may be logged.
    EXPECT_EQ(frame->MakeDropFrame(3), frame);
    EXPECT_EQ(log.text(), "");
    EXPECT_EQ(frame->MakeDropFrame(4), frame);
    EXPECT_EQ(frame->CloneToTimeDomain({kRouting, 0, 0}), nullptr);
    EXPECT_THAT(log.text(), ::testing::AllOf(HasSubstr("org: 3, new: 4"), HasSubstr("not support CloneToTimeDomain")));
  }
  const auto routed = frame->CloneWithMulticamState(std::nullopt, MulticamRole::kLeader, std::nullopt, false);
  EXPECT_EQ(GetPowerModeFromFrame(*routed), PowerMode::kLowPowerLight);
  EXPECT_EQ(GetPowerModeUpdateInfo(*routed).framework_request_id, 9u);
  // Only a role was given, so routing information exists but its state does not. The message
  // differs from that of a frame without routing.
  EXPECT_THAT(routed->GetMulticamState(), StatusIs(StatusCode::kUnavailable, "MulticamState not populated."));
  EXPECT_DEATH(GetPowerModeFromFrame(*Inline(TestValue())), "GetPowerModeFromFrame: frame was not DpmFrame");
}

}  // namespace
}  // namespace rezaz
