// Late batches, flushes, hangs and refused commands lose frames and nothing else.
#include <atomic>
#include <future>
#include <iostream>

#include "platform/imaging_driver/pacer.h"
#include "platform/test_support/rounds.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_phy.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_events.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/receiver/receiver_test_util.h"

namespace rezaz {
namespace {

using imaging_driver::WaitUntilIdle;
using platform::ScopedProperty;
using ::testing::HasSubstr;

// What all fences of a batch end with, each once; fails the test unless they agree in being OK or not.
Status OutcomeOf(const TestCamera::Batch& batch) {
  const Status first = Outcome(*batch.raw.images[0]);
  EXPECT_FALSE(IsDeadlineExceeded(first));
  for (const Images* images : {&batch.raw.images, &batch.processed}) {
    for (const auto& image : *images) {
      EXPECT_EQ(Outcome(*image).code(), first.code()) << "frame " << batch.target;
      EXPECT_EQ(CountSignals(*image), 1);
    }
  }
  return first;
}

TEST(LateBatchTest, FailsWithNotFoundAndTheNextIsGood) {
  ReceiverRig rig;
  TestCamera camera(rig, {.pyramids = true});
  ASSERT_OK(camera.Acquire());
  const TestCamera::Batch first = camera.Program(1);
  camera.Step(2);
  const TestCamera::Batch late = camera.Program(3);
  EXPECT_THAT(late.status, StatusIs(kNotFound, HasSubstr("IPP SoF counter: 2, trigger counter: 2, diff: 0")));
  EXPECT_THAT(OutcomeOf(late).message(), HasSubstr("too late"));
  EXPECT_THAT(Outcome(*late.pyramids.gaussian_pyramids[0]), StatusIs(kNotFound));

  const TestCamera::Batch next = camera.Program(4);
  EXPECT_THAT(camera.Program(4).status, StatusIs(kNotFound));
  camera.Step(2);
  EXPECT_OK(OutcomeOf(first));
  EXPECT_OK(OutcomeOf(next));
  EXPECT_GT(ReadPixels(*next.processed[0]).at(160, 120), 0);
}

TEST(LateBatchTest, MovesToALaterFrameWhenFrameNumbersAreNotKept) {
  const ScopedProperty loose("vendor.camera.debug.front_end_controller.process_frame_number", "false");
  for (const int64_t target : {1, 2}) {
    ReceiverRig rig;
    TestCamera camera(rig, {});
    camera.RecordFrames();
    ASSERT_OK(camera.Acquire());
    if (target == 1) ASSERT_OK(camera.SetPowerMode(PowerMode::kNormal, /*incomplete=*/true));
    if (target == 2) ASSERT_OK(camera.Program(1).status);
    camera.Step(3);
    const CsiOutputImages outputs = camera.NewBatch(target).raw;
    EXPECT_THAT(rig.csi.Process(camera.csi_context, {}, target, Milliseconds(33), outputs), IsOkAndHolds(5));
    camera.Step(2);
    ASSERT_OK(Outcome(*outputs.images[0]));
    EXPECT_TRUE(ReadPixels(*outputs.images[0]).values == camera.TakeFrame(5));
  }
}

TEST(FlushTest, FailsWhatTheHardwareDoesNotHaveYet) {
  for (const bool long_exposure : {false, true}) {
    const LogCapture warnings(android::base::WARNING);
    ReceiverRig rig;
    TestCamera camera(rig, {.batch_size = 4, .pyramids = true});
    ASSERT_OK(camera.Acquire());
    std::vector<TestCamera::Batch> batches;
    for (const int target : {1, 5, 9, 13, 17}) batches.push_back(camera.Program(target));
    camera.Step(5);  // the second batch runs, and the third is armed
    ASSERT_TRUE(WaitUntilIdle());
    ASSERT_OK(rig.csi.Flush(camera.csi_context, long_exposure));
    ASSERT_OK(rig.ipp.Flush(camera.ipp_context));
    for (const int i : {3, 4})
      EXPECT_THAT(OutcomeOf(batches[i]), StatusIs(kInternal, "Fence aborted due to driver flush"));
    for (const int i : {1, 2, 3, 4}) EXPECT_THAT(Outcome(*batches[i].pyramids.align_stats), StatusIs(kCancelled));
    EXPECT_FALSE(batches[1].raw.images[0]->IsSignaled());

    const TestCamera::Batch after = camera.Program(21);
    camera.Step(19);
    EXPECT_OK(OutcomeOf(batches[0]));
    for (const int i : {1, 2}) EXPECT_EQ(OutcomeOf(batches[i]).ok(), !long_exposure);
    EXPECT_OK(OutcomeOf(after));
    EXPECT_OK(Outcome(*after.pyramids.align_stats));
    EXPECT_THAT(ReadPixels(*batches[3].raw.images[1]).values, testing::Each(0));
    ASSERT_OK(camera.Release());
    EXPECT_EQ(warnings.text(), "");
  }
}

TEST(FlushTest, AFirstBatchWhoseSensorNeverStartsHoldsNobodyUp) {
  const LogCapture warnings(android::base::WARNING);
  ReceiverRig rig;
  TestCamera camera(rig, {.pyramids = true});
  ASSERT_OK(camera.Acquire());
  const TestCamera::Batch first = camera.Program(1);
  ASSERT_OK(rig.csi.Flush(camera.csi_context));
  ASSERT_OK(rig.ipp.Flush(camera.ipp_context));
  ASSERT_OK(camera.SetPowerMode(PowerMode::kStandby));
  ASSERT_OK(camera.Release());
  EXPECT_THAT(OutcomeOf(first), StatusIs(kInternal));
  EXPECT_EQ(warnings.text(), "");
}

// A role that has not heard of the loss may still ask for the first batch's pyramids.
TEST(FlushTest, WhatIsAskedForAfterALostFirstBatchEndsWithItsFrame) {
  const LogCapture warnings(android::base::WARNING);
  for (const int batch_size : {1, 4}) {
    ReceiverRig rig;
    TestCamera camera(rig, {.batch_size = batch_size, .pyramids = true});
    ASSERT_OK(camera.Acquire());
    const auto ask_for_pyramids = [&](int64_t target) {
      const TnrAlignData pyramids = camera.NewBatch(target).pyramids;
      const Status status = rig.ipp
                                .ProcessStatistics(camera.ipp_context, target, batch_size, /*no_wait=*/true,
                                                   {.tuning_bundle = camera.tuning}, pyramids)
                                .status();
      return std::pair(pyramids, status);
    };
    ASSERT_OK(camera.SetPowerMode(PowerMode::kNormal, /*incomplete=*/true));
    EXPECT_FALSE(camera.IsBlocked(*rig.start_barrier));
    const auto first = ask_for_pyramids(1);
    ASSERT_OK(first.second);
    camera.Step(batch_size);
    EXPECT_OK(Outcome(*first.first.align_stats));
    EXPECT_OK(Outcome(*first.first.alias_maps.back()));

    const auto late = ask_for_pyramids(1);
    EXPECT_THAT(late.second, StatusIs(kNotFound));
    EXPECT_THAT(Outcome(*late.first.align_stats), StatusIs(kNotFound));

    // No block has missed a frame, so the next batch is the sensor's.
    camera.RecordFrames();
    const int64_t target = 1 + 2 * batch_size;
    const TestCamera::Batch next = camera.Program(target);
    ASSERT_OK(next.status);
    camera.Step(2 * batch_size);
    ASSERT_OK(OutcomeOf(next));
    EXPECT_OK(Outcome(*next.pyramids.align_stats));
    EXPECT_TRUE(ReadPixels(*next.raw.images[0]).values == camera.TakeFrame(target));
  }
  EXPECT_EQ(warnings.text(), "");
}

TEST(LostBufferTest, ABatchThatIsNotWrittenIsNotReportedAsGood) {
  ReceiverRig rig;
  TestCamera camera(rig, {.batch_size = 4});
  ASSERT_OK(camera.Acquire());
  const TestCamera::Batch first = camera.Program(1);
  const int64_t numbers[4] = {};
  const auto process = [&](int64_t target, const CsiOutputImages& outputs) {
    return rig.csi.Process(camera.csi_context, numbers, target, Milliseconds(33), outputs).status();
  };

  // A vector that fails part-way leaves its images free for the next.
  CsiOutputImages outputs = camera.NewBatch(5).raw;
  outputs.images[2] = rig.NewImage(camera.options.size, HalPixelFormat::YCBCR_420_888);
  EXPECT_THAT(process(5, outputs).message(), HasSubstr("Error processing DMA bayer image vector"));
  outputs.images[2] = first.raw.images[1];
  EXPECT_THAT(process(5, outputs), StatusIs(kAlreadyExists));
  outputs.images[2] = nullptr;
  ASSERT_OK(process(5, outputs));
  camera.Step(8);
  EXPECT_OK(Outcome(*outputs.images[3]));

  // The block refuses the transaction's writes.
  const CsiOutputImages refused = camera.NewBatch(13).raw;
  ASSERT_OK(process(13, refused));
  ASSERT_TRUE(WaitUntilIdle());
  rig.machine().node("csi").Suspend();
  rig.RaiseInterrupt("csi", imaging_driver::CsiModel::FrameStartCode(0));
  for (const auto& image : refused.images) EXPECT_THAT(Outcome(*image).message(), HasSubstr("DMA config failed"));
  rig.machine().node("csi").Resume();
}

// A picture must not be handed out while it is written. Nor may one lost end delay all that follow.
TEST(LostBufferTest, AnEndThatIsLateOrLostCostsNoPicture) {
  constexpr uint32_t kCsisDma0End = 0x4C8;
  for (const bool is_lost : {false, true}) {
    SCOPED_TRACE(is_lost);
    ReceiverRig rig;
    TestCamera camera(rig, {});
    ASSERT_OK(camera.Acquire());
    std::vector<TestCamera::Batch> batches;
    for (const int64_t target : {1, 2, 3}) batches.push_back(camera.Program(target));
    rig.machine().HoldEvent("csi", kCsisDma0End);
    camera.Step();
    const auto passage = camera.StartFrame();
    if (!is_lost) rig.RaiseInterrupt("csi", kCsisDma0End);
    ASSERT_TRUE(WaitUntilIdle());
    EXPECT_TRUE(batches[0].raw.images[0]->IsSignaled());
    EXPECT_FALSE(batches[1].raw.images[0]->IsSignaled());
    TestCamera::EndFrame(passage);
    EXPECT_OK(Outcome(*batches[1].raw.images[0]));
    camera.Step();
    EXPECT_OK(Outcome(*batches[2].raw.images[0]));
  }
}

TEST(LostBufferTest, EndsThatAllComeBehindTheNextStartHandOutNoPictureThatIsBeingWritten) {
  constexpr uint32_t kCsisDma0End = 0x4C8;
  ReceiverRig rig;
  TestCamera camera(rig, {});
  ASSERT_OK(camera.Acquire());
  std::vector<TestCamera::Batch> batches;
  for (const int64_t target : {1, 2, 3, 4}) batches.push_back(camera.Program(target));
  auto passage = camera.StartFrame();
  for (int frame = 0; frame < 3; ++frame) {
    SCOPED_TRACE(frame);
    rig.machine().HoldEvent("csi", kCsisDma0End);
    TestCamera::EndFrame(passage);
    passage = camera.StartFrame();
    rig.RaiseInterrupt("csi", kCsisDma0End);
    ASSERT_TRUE(WaitUntilIdle());
    EXPECT_OK(Outcome(*batches[frame].raw.images[0]));
    EXPECT_FALSE(batches[frame + 1].raw.images[0]->IsSignaled());
  }
  TestCamera::EndFrame(passage);
  EXPECT_OK(Outcome(*batches[3].raw.images[0]));
}

// The link's end may be late as well: once and by much, or always and by little, when there is little blanking.
TEST(LostBufferTest, NorDoEndsThatComeTogetherWithALateOneOfTheLink) {
  constexpr uint32_t kCsisDma0End = 0x4C8;
  constexpr uint32_t kEnds[] = {imaging_driver::CsiModel::FrameEndCode(0), kCsisDma0End};
  for (const bool is_always : {false, true}) {
    ReceiverRig rig;
    TestCamera camera(rig, {});
    ASSERT_OK(camera.Acquire());
    std::vector<TestCamera::Batch> batches;
    for (const int64_t target : {1, 2, 3, 4, 5}) batches.push_back(camera.Program(target));
    auto passage = camera.StartFrame();
    for (int frame = 0; frame < 4; ++frame) {
      SCOPED_TRACE(testing::Message() << (is_always ? "always " : "once ") << frame);
      const bool is_late = is_always || frame == 1;
      if (is_late) {
        for (const uint32_t end : kEnds) rig.machine().HoldEvent("csi", end);
      }
      TestCamera::EndFrame(passage);
      const auto end_time = imaging_driver::BootTime() + std::chrono::milliseconds(is_always ? 0 : 20);
      passage = camera.StartFrame();
      if (is_late) {
        for (const uint32_t end : kEnds) rig.machine().node("csi").RaiseEvent(end, QMIS_EVENT_HW, end_time);
      }
      ASSERT_TRUE(WaitUntilIdle());
      EXPECT_OK(Outcome(*batches[frame].raw.images[0]));
      EXPECT_FALSE(batches[frame + 1].raw.images[0]->IsSignaled());
    }
    TestCamera::EndFrame(passage);
    EXPECT_OK(Outcome(*batches[4].raw.images[0]));
  }
}

TEST(LostBufferTest, AnEndThatComesAfterAPauseDoesNotEndTheNextPicture) {
  constexpr uint32_t kCsisDma0End = 0x4C8;
  ReceiverRig rig;
  TestCamera camera(rig, {});
  ASSERT_OK(camera.Acquire());
  const TestCamera::Batch before = camera.Program(1);
  rig.machine().HoldEvent("csi", kCsisDma0End);
  camera.Step(2);
  EXPECT_OK(Outcome(*before.raw.images[0]));
  const TestCamera::Batch after = camera.Program(4);
  camera.Step();
  const auto passage = camera.StartFrame();
  rig.RaiseInterrupt("csi", kCsisDma0End);
  ASSERT_TRUE(WaitUntilIdle());
  EXPECT_FALSE(after.raw.images[0]->IsSignaled());
  TestCamera::EndFrame(passage);
  EXPECT_OK(Outcome(*after.raw.images[0]));
}

TEST(LostBufferTest, ADmaWithoutInputFailsItsBatch) {
  ReceiverRig rig;
  TestCamera camera(rig, {});
  camera.pdp_requirements.routing.enable_bayer_output_to_ipp = false;
  ASSERT_OK(camera.Acquire());
  const TestCamera::Batch batch = camera.Program(1);
  camera.Step();
  EXPECT_OK(Outcome(*batch.raw.images[0]));
  EXPECT_THAT(Outcome(*batch.processed[0]), StatusIs(kInternal));
}

TEST(BlockerTest, TheSensorStartsAfterTheFirstBatchAndStopsWithTheLast) {
  ReceiverRig rig;
  TestCamera camera(rig, {.pyramids = true});
  ASSERT_OK(camera.Acquire());
  EXPECT_TRUE(camera.IsBlocked(*rig.start_barrier));
  const TestCamera::Batch first = camera.Program(1), second = camera.Program(2);
  EXPECT_FALSE(camera.IsBlocked(*rig.start_barrier));

  auto standby = std::async(std::launch::async, [&] { return camera.SetPowerMode(PowerMode::kStandby); });
  ASSERT_TRUE(WaitUntilIdle());
  camera.Step();
  ASSERT_TRUE(WaitUntilIdle());
  EXPECT_TRUE(camera.IsBlocked(*rig.stop_barrier));
  EXPECT_FALSE(camera.IsBlocked(*rig.start_barrier));
  const auto last_frame = camera.StartFrame();
  ASSERT_TRUE(WaitUntilIdle());
  EXPECT_TRUE(camera.IsBlocked(*rig.start_barrier));  // for its next stream
  EXPECT_FALSE(second.raw.images[0]->IsSignaled());
  TestCamera::EndFrame(last_frame);
  EXPECT_OK(standby.get());
  EXPECT_FALSE(camera.IsBlocked(*rig.stop_barrier));
  EXPECT_OK(OutcomeOf(second));
}

// As when a camera takes it over from its twin.
TEST(BlockerTest, ARunningSensorsFirstFrameIsTheOneForWhichEachDmaHasABatch) {
  const LogCapture warnings(android::base::WARNING);
  ReceiverRig rig;
  TestCamera camera(rig, {.pyramids = true});
  ASSERT_OK(camera.Acquire());
  const TestCamera::Batch first = camera.NewBatch(1);
  ASSERT_OK(rig.csi.Process(camera.csi_context, {}, 1, Milliseconds(33), first.raw).status());
  camera.Step();
  TestCamera::Batch rest = first;
  rest.raw = {};
  ASSERT_OK(camera.Program(rest));
  camera.Step();
  EXPECT_OK(OutcomeOf(first));
  EXPECT_OK(Outcome(*first.pyramids.align_stats));
  EXPECT_EQ(warnings.text(), "");
}

TEST(BlockerTest, AStandbyStoresWhatOneDmaHasThoughTheOtherNeverGetsABatch) {
  ReceiverRig rig;
  TestCamera camera(rig, {});
  ASSERT_OK(camera.Acquire());
  const CsiOutputImages raw = camera.NewBatch(1).raw;
  ASSERT_OK(rig.csi.Process(camera.csi_context, {}, 1, Milliseconds(33), raw).status());
  auto standby = std::async(std::launch::async, [&] { return camera.SetPowerMode(PowerMode::kStandby); });
  ASSERT_TRUE(WaitUntilIdle());
  camera.Step();
  EXPECT_OK(standby.get());
  EXPECT_OK(Outcome(*raw.images[0]));
}

TEST(BlockerTest, AStandbyThatRanOutOfTimeCanBeRepeated) {
  const ScopedProperty scale("vendor.camera.sim.timeout_scale", "1");
  ReceiverRig rig;
  TestCamera camera(rig, {});
  ASSERT_OK(camera.Acquire());
  const TestCamera::Batch batch = camera.Program(1);
  const auto frame = camera.StartFrame();
  ASSERT_TRUE(WaitUntilIdle());
  const auto enter_standby = [&] { return rig.csi.UpdatePowerMode(camera.csi_context, PowerMode::kStandby, 0, false); };
  EXPECT_THAT(enter_standby(), StatusIs(kDeadlineExceeded));
  EXPECT_TRUE(camera.IsBlocked(*rig.stop_barrier));
  TestCamera::EndFrame(frame);
  EXPECT_OK(OutcomeOf(batch));
  ASSERT_OK(rig.ipp.UpdatePowerMode(camera.ipp_context, PowerMode::kStandby, 0, false));
  EXPECT_OK(enter_standby());
  EXPECT_FALSE(camera.IsBlocked(*rig.stop_barrier));
}

TEST(BlockerTest, ThePreprocessorFreesASensorThatItWillNotServe) {
  ReceiverRig rig;
  const TestCamera camera(rig, {});
  ASSERT_OK(rig.ipp.ReleaseProcessingContext(*rig.ipp.AcquireProcessingContext(camera.ipp_requirements)));
  EXPECT_FALSE(camera.IsBlocked(*rig.start_barrier));

  RuzIppProcessingContext* const context = *rig.ipp.AcquireProcessingContext(camera.ipp_requirements);
  auto sensor =
      std::async(std::launch::async, [&] { return rig.start_barrier->Wait(camera.id, kTestTimeout).status(); });
  ASSERT_TRUE(WaitUntilIdle());
  ASSERT_OK(rig.ipp.UpdatePowerMode(context, PowerMode::kNormal, 0, /*incomplete_request=*/true));
  EXPECT_OK(sensor.get());
  EXPECT_TRUE(camera.IsBlocked(*rig.stop_barrier));  // its first frame ends what others ask for from now on

  ASSERT_OK(rig.ipp.ResetHw());
  EXPECT_FALSE(camera.IsBlocked(*rig.stop_barrier));
  ASSERT_OK(rig.ipp.ReconfigHw(rig.recovery_barrier));
  ASSERT_OK(rig.ipp.ReleaseProcessingContext(context));
  EXPECT_FALSE(camera.IsBlocked(*rig.recovery_barrier));
}

TEST(ReleaseTest, WaitsForItsFramesWhileAnotherCameraGoesOn) {
  ReceiverRig rig;
  TestCamera leaving(rig, {.pyramids = true}), staying(rig, {.channel = 1, .link = 4});
  ASSERT_OK(leaving.Acquire());
  ASSERT_OK(staying.Acquire());
  const TestCamera::Batch last = leaving.Program(1);
  auto release = std::async(std::launch::async, [&] { return leaving.Release(); });
  ASSERT_TRUE(WaitUntilIdle());

  const TestCamera::Batch other = staying.Program(1);
  staying.Step();
  EXPECT_OK(OutcomeOf(other));
  leaving.Step();
  EXPECT_OK(release.get());
  EXPECT_OK(OutcomeOf(last));
}

TEST(ReleaseTest, AbortsFramesThatNeverCome) {
  const ScopedProperty scale("vendor.camera.sim.timeout_scale", "1");
  ReceiverRig rig;
  TestCamera camera(rig, {.pyramids = true});
  ASSERT_OK(camera.Acquire());
  const TestCamera::Batch batches[] = {camera.Program(1), camera.Program(2)};
  ASSERT_OK(camera.Release());
  for (const TestCamera::Batch& batch : batches) {
    EXPECT_THAT(OutcomeOf(batch), StatusIs(kAborted, "abort pending request due to timeout"));
    EXPECT_THAT(Outcome(*batch.pyramids.align_stats), StatusIs(kCancelled));
  }
}

TEST(ReleaseTest, ARecoveryThatItsLastCameraHasLeftPowersNothing) {
  ReceiverRig rig;
  TestCamera camera(rig, {});
  ASSERT_OK(camera.Acquire());
  ASSERT_OK(rig.pdp.Reset());
  ASSERT_OK(camera.Release());
  EXPECT_OK(rig.pdp.Reconfig());
  EXPECT_FALSE(rig.IsAnythingPowered());
}

// As on a busy phone, when another lens takes over.
TEST(ReleaseTest, FrameEventsThatAreHandledAfterTheNextStartAreNotItsOwn) {
  const ScopedProperty dumps("vendor.camera.debug.force_cam_data_dump_on", "16");
  const LogCapture warnings(android::base::WARNING);
  ReceiverRig rig;
  auto* const power = *rig.ipp.AcquirePowerUpOnlyContext();
  TestCamera before(rig, {}), next(rig, {});
  CamDataDump dump;
  before.output.dump_data = &dump;
  ASSERT_OK(before.Acquire());
  before.Program(1);
  std::promise<void> go_on;
  ASSERT_OK(dump.string_dumps[0].text->fence.AddListener([&](const Status&) { go_on.get_future().wait(); }));
  before.Step(3);
  ASSERT_OK(before.Release());

  ASSERT_OK(next.Acquire());
  ASSERT_OK(next.SetPowerMode(PowerMode::kNormal, /*incomplete=*/true));
  go_on.set_value();
  ASSERT_TRUE(WaitUntilIdle());
  const TestCamera::Batch first = next.Program(1);
  ASSERT_OK(first.status);
  next.Step();
  EXPECT_OK(OutcomeOf(first));
  ASSERT_OK(next.Release());
  ASSERT_OK(rig.ipp.ReleasePowerUpOnlyContext(power));
  EXPECT_EQ(warnings.text(), "");
}

TEST(ReleaseTest, RoundsLeaveNothingBehind) {
  const LogCapture warnings(android::base::WARNING);
  ReceiverRig rig;
  TestCamera camera(rig, {.pyramids = true});
  size_t waiting = 0;
  for (int round = 0; round < platform::Rounds(200); ++round) {
    ASSERT_OK(camera.Acquire());
    const TestCamera::Batch batches[] = {camera.Program(1), camera.Program(2)};
    camera.Step(2);
    ASSERT_OK(camera.Release());
    for (const TestCamera::Batch& batch : batches) ASSERT_OK(OutcomeOf(batch));
    if (round == 0) waiting = rig.CountWaitingTransactions();
  }
  EXPECT_FALSE(rig.IsAnythingPowered());
  EXPECT_EQ(rig.CountWaitingTransactions(), waiting);
  for (const char* device : kReceiverDevices) EXPECT_EQ(rig.EnrolledBuffers(device), 0u);
  EXPECT_EQ(warnings.text(), "");
}

TEST(AcquisitionTest, ARefusedCommandLeavesEverythingFree) {
  const std::pair<const char*, qmis_cmd_id> kVote = {"dpm", QMIS_CMD_ID_UPDATE_QOS};
  std::vector<std::pair<const char*, qmis_cmd_id>> commands = {kVote};
  for (const char* device : kReceiverDevices) {
    for (const qmis_cmd_id command : {QMIS_CMD_ID_DEVICE_ENABLE, QMIS_CMD_ID_REGISTER_IO, QMIS_CMD_ID_EVENT_CONTROL_SET,
                                      QMIS_CMD_ID_TRANSACTION_SUBMIT}) {
      commands.emplace_back(device, command);
    }
  }
  for (const auto& [device, command] : commands) {
    for (int granted = 0;; ++granted) {
      SCOPED_TRACE(testing::Message() << device << " command " << command << " after " << granted);
      ReceiverRig rig({.scene = "grey"});
      TestCamera camera(rig, {.size = {128, 96}});
      rig.machine().node(device).faults().FailCommand(command, -EIO, 1, granted);
      if (camera.Acquire().ok()) {
        EXPECT_GT(granted, 0);
        EXPECT_EQ(rig.machine().CommandCount(device, command), granted);
        rig.machine().FailCommand(device, command, 0, 0);
        break;
      }
      EXPECT_FALSE(rig.IsAnythingPowered());
      EXPECT_FALSE(camera.IsBlocked(*rig.start_barrier));
      ASSERT_OK(camera.Acquire());
      const TestCamera::Batch batch = camera.Program(1);
      camera.Step();
      EXPECT_OK(OutcomeOf(batch));
    }
  }
}

TEST(AcquisitionTest, WhatCannotBeServedIsRefusedAndCostsNothing) {
  struct Case {
    void (*change)(TestCamera&);
    const char* message;
  };
  constexpr Case kCases[] = {
      {[](TestCamera& c) { c.link_requirements.max_fps = 0; }, " max fps cannot be 0 "},
      {[](TestCamera& c) { c.link_requirements.raw_output.format.reset(); }, "missing raw image format"},
      {[](TestCamera& c) { c.link_requirements.secure_operation_mode = SecureMode::kSecure; }, "manager is unset"},
      {[](TestCamera& c) { c.zsl_requirements.pdp_channel = 0; }, "Requested resource already acquired."},
      {[](TestCamera& c) { c.pdp_requirements.routing.pdp_channel = 0; }, "already acquired by other context"},
      {[](TestCamera& c) { c.pdp_requirements.routing.bayer_size.width = 4500; }, "can't support the requirement"},
      {[](TestCamera& c) { c.pdp_requirements.routing.bayer_size.width = 4098; }, "multple of 4, it is: 4098"},
      {[](TestCamera& c) { c.pdp_requirements.routing.bayer_size.height = 3889; }, "not in range [32, 3888]"},
      {[](TestCamera& c) { c.pdp_requirements.routing.enable_pd_output_to_z3aa = true; }, "There are no Y data"},
      {[](TestCamera& c) { c.pdp_requirements.routing.input_type = PdpInputType::kStreamGenerator; },
       "has to be 14 bits"},
      {[](TestCamera& c) { c.ipp_requirements.bayer_input_size.width = 4500; }, "line buffer size: 4496"},
      {[](TestCamera& c) { c.ipp_requirements.camera_id.reset(); }, "Camera id is not specified"},
  };
  ReceiverRig rig;
  TestCamera running(rig, {});
  ASSERT_OK(running.Acquire());
  for (const auto& [change, message] : kCases) {
    TestCamera camera(rig, {.channel = 2, .link = 1});
    change(camera);
    EXPECT_THAT(camera.Acquire().message(), HasSubstr(message));
  }
  TestCamera second(rig, {.channel = 1, .link = 4}), third(rig, {.channel = 2, .link = 1});
  EXPECT_OK(second.Acquire());
  EXPECT_OK(third.Acquire());
}

TEST(AcquisitionTest, ThePyramidOfARefusedCameraIsNotAwaitedFromTheNext) {
  ReceiverRig rig;
  TestCamera refused(rig, {}), next(rig, {});
  rig.ipp.EnableGp(refused.options.channel);
  refused.ipp_requirements.bayer_input_size.width = 5000;
  ASSERT_THAT(refused.Acquire(), StatusIs(kResourceExhausted));

  ASSERT_OK(next.Acquire());
  const TestCamera::Batch first = next.Program(1);
  EXPECT_FALSE(next.IsBlocked(*rig.start_barrier));
  next.Step();
  EXPECT_OK(OutcomeOf(first));
}

TEST(AcquisitionTest, ALinkCanBeAcquiredWhileTheReceiverIsReset) {
  ReceiverRig rig;
  TestCamera hung(rig, {}), joining(rig, {.channel = 1, .link = 4});
  ASSERT_OK(hung.Acquire());
  ASSERT_OK(rig.csi.Reset());
  ASSERT_OK(joining.Acquire());
  ASSERT_OK(rig.csi.Reconfig(rig.recovery_barrier));
  const TestCamera::Batch first = joining.Program(1);
  joining.Step();
  EXPECT_OK(OutcomeOf(first));
}

TEST(VoteTest, StandbyGivesUpTheBandwidthAndTheLimiterFollowsTheClock) {
  const ScopedProperty limiter("vendor.camera.debug.csi_bw_limiter_enable", "true");
  ReceiverRig rig;
  TestCamera camera(rig, {.size = {1280, 960}});
  ASSERT_OK(camera.Acquire());
  const auto voted = [&] { return rig.machine().votes().VotedBandwidth(imaging_driver::CsiModel::kDeviceId); };
  EXPECT_EQ(voted().peak, 1280 * 960 * 2 * 30 / 1024);  // the two DMAs hang on different buses
  EXPECT_EQ(rig.Register("csi", 9, 0x7560), 665u << 16 | 1);
  EXPECT_EQ(rig.Register("csi", 9, 0x7564), 56u << 16 | 564);  // 47 bytes a microsecond, and a fifth more
  ASSERT_OK(camera.SetPowerMode(PowerMode::kStandby));
  EXPECT_EQ(voted(), imaging_driver::ClockVotes::Bandwidth());
}

TEST(PhyTest, TheSettleValueFollowsTheRate) {
  struct Case {
    uint64_t mbps;
    bool is_cphy;
    uint32_t settle_register;
    uint32_t band;
  };
  constexpr Case kCases[] = {{70, false, 0x105, 0},   {995, false, 0x132, 0},      {1310, false, 0x140, 0},
                             {1499, false, 0x107, 0}, {1500, false, 0x007, 0x300}, {2000, false, 0x00A, 0x200},
                             {3000, false, 0x010, 0}, {4501, false, 0x019, 0},     {991, true, 0x007, 0},
                             {450, true, 0x109, 0}};
  const SimulatedMachine simulation;
  const auto client = simulation.OpenEnabledClient("csi");
  for (const auto& [mbps, is_cphy, settle_register, band] : kCases) {
    ASSERT_OK(ConfigurePhy(*client, /*link=*/1, /*lanes=*/2, mbps * 1'000'000, is_cphy));
    EXPECT_EQ(simulation.Register("csi", 10, 0x1D30), settle_register) << mbps;
    EXPECT_EQ(simulation.Register("csi", 10, 0x1D10) & 0x300, band) << mbps;
  }
}

// What waits for a count would be out of step with the frames for good.
TEST(MiscountTest, AFrameInterruptTooFewOrTooManyIsReported) {
  const struct {
    const char* device;
    uint32_t code;
    bool is_lost;  // otherwise there is one that belongs to no frame
  } cases[] = {{"csi", imaging_driver::CsiModel::FrameStartCode(0), true},
               {"csi", imaging_driver::CsiModel::FrameStartCode(0), false},
               {"ipp", ipp::FrameStartEvent(0).code, true},
               {"ipp", ipp::FrameEndEvent(0, /*fro=*/false).code, true}};
  for (const auto& [device, code, is_lost] : cases) {
    SCOPED_TRACE(testing::Message() << device << " 0x" << std::hex << code << (is_lost ? " lost" : " too many"));
    SoftwareFence miscount;
    ReceiverRig rig;
    const auto on_miscount = [&] { miscount.Signal(OkStatus()); };
    rig.csi.SetMiscountCallback(on_miscount);
    rig.ipp.SetMiscountCallback(on_miscount);
    TestCamera camera(rig, {});
    ASSERT_OK(camera.Acquire());
    camera.Program(1);
    camera.Step(4);
    EXPECT_FALSE(miscount.WaitForDone(ZeroDuration()).has_value());
    if (is_lost) rig.machine().HoldEvent(device, code);
    for (int i = 0; i < 4; ++i) {
      const auto frame = camera.StartFrame();
      if (!is_lost && i == 0) rig.RaiseInterrupt(device, code);
      SleepFor(Milliseconds(2));  // an end right behind a start may belong to the frame before
      TestCamera::EndFrame(frame);
    }
    EXPECT_OK(Outcome(miscount));
    EXPECT_EQ(rig.hangs, 0);
  }
}

// The counts of starts and ends still agree. The frame behind it has its own settings, the next one has not.
TEST(MiscountTest, AFrameThatLosesBothItsInterruptsIsReportedByTheNextOne) {
  ReceiverRig rig;
  std::atomic<int> miscounts = 0;
  rig.csi.SetMiscountCallback([&] { ++miscounts; });
  TestCamera camera(rig, {});
  ASSERT_OK(camera.Acquire());
  camera.Program(1);
  for (int frame = 0; frame < 8; ++frame) {
    if (frame == 4) {
      for (const uint32_t code :
           {imaging_driver::CsiModel::FrameStartCode(0), imaging_driver::CsiModel::FrameEndCode(0)})
        rig.machine().HoldEvent("csi", code);
    }
    const auto passage = camera.StartFrame();
    ASSERT_TRUE(WaitUntilIdle());
    SleepFor(Milliseconds(2));  // an end right behind a start may belong to the frame before
    TestCamera::EndFrame(passage);
    ASSERT_TRUE(WaitUntilIdle());
    EXPECT_EQ(miscounts, std::max(frame - 4, 0)) << "by frame " << frame;
  }
}

// Nothing waits for the count of the receiver's ends.
TEST(MiscountTest, AnEndOfTheReceiverThatIsLostOrComesAfterAllCostsNothing) {
  constexpr uint32_t kFrameEnd = imaging_driver::CsiModel::FrameEndCode(0);
  ReceiverRig rig;
  int miscounts = 0;
  rig.csi.SetMiscountCallback([&] { ++miscounts; });
  TestCamera camera(rig, {});
  ASSERT_OK(camera.Acquire());
  constexpr int kFrames = 9;
  std::vector<TestCamera::Batch> batches = {camera.Program(1)};
  for (int frame = 1; frame <= kFrames; ++frame) {
    if (frame < kFrames) batches.push_back(camera.Program(frame + 1));
    if (frame == 3) rig.machine().HoldEvent("csi", kFrameEnd);
    const auto passage = camera.StartFrame();
    if (frame == 6) rig.RaiseInterrupt("csi", kFrameEnd);
    SleepFor(Milliseconds(2));  // an end right behind a start may belong to the frame before
    TestCamera::EndFrame(passage);
    EXPECT_OK(OutcomeOf(batches[frame - 1])) << frame;
  }
  ASSERT_TRUE(WaitUntilIdle());
  EXPECT_EQ(rig.csi.GetSofCount(camera.csi_context), kFrames);
  EXPECT_EQ(miscounts, 0);
}

class HangTest : public testing::Test {
 protected:
  HangTest() {
    camera_.link_requirements.enable_front_end_recovery = true;
    camera_.tuning->AddBlock(MakeShadingTuning());
    EXPECT_OK(camera_.Acquire());
    first_ = camera_.Program(1);
    camera_.Step();
    EXPECT_OK(OutcomeOf(first_));
  }

  void Recover() {
    for (const Status& status :
         {rig_.csi.Reset(), rig_.pdp.Reset(), rig_.ipp.ResetHw(), rig_.ipp.ReconfigHw(rig_.recovery_barrier),
          rig_.pdp.Reconfig(), rig_.csi.Reconfig(rig_.recovery_barrier)}) {
      EXPECT_OK(status);
    }
  }

  void ExpectRecovers() {
    const TestCamera::Batch lost = camera_.Program(10);
    Recover();
    Recover();  // while the blockers of the first are held
    EXPECT_THAT(OutcomeOf(lost), StatusIs(kAborted));
    EXPECT_THAT(Outcome(*lost.pyramids.align_stats), StatusIs(kCancelled));
    EXPECT_TRUE(rig_.csi.HasRecoveryBlocker() && rig_.ipp.HasRecoveryBlocker());

    const TestCamera::Batch resumed = camera_.Program(3);
    EXPECT_FALSE(camera_.IsBlocked(*rig_.recovery_barrier));
    camera_.Step(3);
    ASSERT_OK(OutcomeOf(resumed));
    EXPECT_OK(Outcome(*resumed.pyramids.align_stats));
    EXPECT_EQ(rig_.csi.GetSofCount(camera_.csi_context), 3);
    const auto corner = [](const TestCamera::Batch& batch) {
      return ReadPixels(*batch.processed[0]).Mean({0, 0}, 60, {1, 1});
    };
    EXPECT_NEAR(corner(resumed) / corner(first_), 1, 0.02);
  }

  const ScopedProperty properties_[5] = {{"vendor.camera.debug.enable_hang_detection", "true"},
                                         {"vendor.camera.debug.isp_fe_event_watchdog", "false"},
                                         {"vendor.camera.debug.qmis_event_watchdog_enable.csi", "true"},
                                         {"vendor.camera.debug.qmis_event_watchdog_enable.ipp", "true"},
                                         {"persist.vendor.camera.debug.bypass_csi_link_crc_error", "true"}};
  const LogCapture log_;
  ReceiverRig rig_{{.scene = "grey"}};
  TestCamera camera_{rig_, {.pyramids = true}};
  TestCamera::Batch first_;
};

TEST_F(HangTest, AStallIsReportedAndRecoveredFrom) {
  {
    const ScopedProperty watchdog("vendor.camera.debug.isp_fe_event_watchdog", "true");
    rig_.machine().model<imaging_driver::CsiModel>("csi").StallLink(0);
    camera_.Step(3);
    ASSERT_OK(Outcome(rig_.hang));
  }
  EXPECT_THAT(log_.text(), HasSubstr("Timeout detected for Csi.CsisInt1.Context0FrameEnd"));
  ExpectRecovers();
}

TEST_F(HangTest, ALongExposureIsNone) {
  const ScopedProperty watchdog("vendor.camera.debug.isp_fe_event_watchdog", "true");
  const ScopedProperty impatient("vendor.camera.sim.timeout_scale", "1");
  camera_.config.frame_duration = Seconds(1);
  const TestCamera::Batch batch = camera_.Program(3);
  for (int i = 0; i < 2; ++i) {
    const auto passage = camera_.StartFrame();
    SleepFor(Milliseconds(200));
    TestCamera::EndFrame(passage);
    SleepFor(Milliseconds(200));
  }
  EXPECT_OK(OutcomeOf(batch));
  EXPECT_EQ(rig_.hangs, 0);
}

TEST_F(HangTest, SoIsAnOverflowOfTheElasticBuffer) {
  rig_.RaiseInterrupt("csi", 0x540);
  ASSERT_OK(Outcome(rig_.hang));
  EXPECT_THAT(log_.text(), HasSubstr("CSIS LINK(0) -> EBUF CH(0) -> PDP CH(0) -> IPP CH(0) -> ZSL WDMA(CsisZsl0)"));
  ExpectRecovers();
}

TEST_F(HangTest, SoIsAnErrorOfThePhaseDetectionProcessor) {
  rig_.RaiseInterrupt("pdp", 0x6E);
  ASSERT_OK(Outcome(rig_.hang));
  EXPECT_THAT(log_.text(), HasSubstr("PDP error interrupt: Pdp.IntSrc2.Context0CoutfifoSizeError"));
  ExpectRecovers();
}

// The pre-processor waits 5 s for a start, far longer than the receiver.
TEST_F(HangTest, ThePreprocessorReportsAStallButNotAStandby) {
  TestCamera stalling(rig_, {.channel = 1, .link = 4});
  ASSERT_OK(stalling.Acquire());
  const TestCamera::Batch batch = stalling.Program(1);
  ASSERT_OK(rig_.csi.UpdatePowerMode(camera_.csi_context, PowerMode::kStandby, 0, false));
  const ScopedProperty watchdog("vendor.camera.debug.isp_fe_event_watchdog", "true");
  camera_.Step();
  ASSERT_TRUE(WaitUntilIdle());
  ASSERT_OK(camera_.SetPowerMode(PowerMode::kStandby));
  stalling.Step();
  ASSERT_OK(rig_.csi.UpdatePowerMode(stalling.csi_context, PowerMode::kStandby, 0, false));

  ASSERT_OK(Outcome(rig_.hang));
  EXPECT_THAT(log_.text(), HasSubstr("Timeout detected for Ipp.Int1.Context1FrameStart"));
  EXPECT_EQ(rig_.hangs, 1);
}

TEST_F(HangTest, ALinkErrorIsFatalUnlessItIsBypassed) {
  rig_.RaiseInterrupt("csi", 0x001);
  const TestCamera::Batch next = camera_.Program(3);
  camera_.Step(2);
  EXPECT_OK(OutcomeOf(next));
  EXPECT_THAT(log_.text(), HasSubstr("Received CSIS Link 0 error event: Csi.CsisInt0.Context0ErrCrc"));
  EXPECT_EQ(rig_.hangs, 0);
  EXPECT_DEATH(
      {
        android::base::SetLogger([](auto, auto, auto, auto, auto, const char* message) { std::cerr << message; });
        rig_.RaiseInterrupt("csi", 0x002);
        Outcome(rig_.hang).IgnoreError();
      },
      "CSI LINK \\(0\\) ERROR");
}

}  // namespace
}  // namespace rezaz
