// The driver's life: streams, frames that go wrong, contexts, votes and recovery.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <map>
#include <sstream>
#include <thread>

#include "platform/android/properties.h"
#include "platform/imaging_driver/pacer.h"
#include "platform/imaging_driver/z3aa_registers.h"
#include "platform/test_support/rounds.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/driver/z3aa_rig_test_util.h"

namespace rezaz {
namespace {

using platform::ScopedProperty;
using testing::HasSubstr;
using testing::Not;

constexpr uint32_t kDeviceId = 4;

// Sensor frame n is flat at this level, so that statistics show whose they are.
int LevelOf(int64_t sensor_frame) { return 20 + 8 * (sensor_frame % 100); }
// One frame number more adds 8 levels, or 273 in the statistics, so a tolerance of 20 tells
// neighbours apart: frame 1 has level 28 and gives 955.7, frame 2 has level 36 and gives 1228.8.
// The levels repeat after 100 frames, so frame 101 looks like frame 1.
double SampleOf(int64_t sensor_frame) { return LevelOf(sensor_frame) * 32768.0 / 960; }

// Searches the printed fence status, so a single pending fence makes it false. A fence that was
// signalled with an error still counts as signalled; whether the statistics are good has to be
// asked separately.
bool IsAllSignalled(const Z3aaStatisticsOutputs& outputs) {
  std::ostringstream fences;
  PrintStatisticsFenceStatus(fences, outputs, /*include_pdaf=*/true);
  return fences.str().find("[Not signaled]") == std::string::npos;
}

// One camera, whose frames are submitted two batches before they start.
class Stream {
 public:
  Stream(Z3aaRig& rig, int index, int batch_size)
      : rig_(rig), batch_size_(batch_size), context_(rig.Acquire(rig.Requirements(index, batch_size))) {}

  // Moves `next_target_` on before the outcome is known, so a refused frame is not tried again and
  // the loop of SubmitAhead ends even when Process keeps failing.
  Status Submit(int64_t target) {
    next_target_ = target + batch_size_;
    // Process wants empty outputs, and a test may use the same target twice, as after a standby
    // that restarts the count.
    outputs_.erase(target);
    return rig_.driver()
        .Process(context_, true, rig_.allocator(), frame_, &outputs_[target], target, batch_size_)
        .status();
  }
  // Submits until two batches lie ahead of the sensor. With batches of 4 and no sensor frame yet
  // the limit is 8, so targets 1 and 5 go in and 9 waits. Errors are dropped because the
  // disturbance tests provoke refusals and judge the outputs instead.
  void SubmitAhead(int64_t last_target = INT64_MAX) {
    while (next_target_ <= std::min(sensor_frame_ + 2 * batch_size_, last_target)) Submit(next_target_).IgnoreError();
  }
  // Counts before it feeds, so the first sensor frame is 1, as the driver counts them, and its
  // level belongs to that number.
  void Step(int frames = 1) {
    while (frames-- > 0) rig_.Step(rig_.FlatFrame(LevelOf(++sensor_frame_)));
  }
  // Submits before each batch of sensor frames, so one batch is still outstanding afterwards:
  // Run(2) on a new stream of single frames leaves the sensor at 2 with frame 3 submitted.
  void Run(int batches) {
    for (; batches > 0; --batches) SubmitAhead(), Step(batch_size_);
  }
  // Announces the stop of the graph before the release. Only the status of the release reaches the
  // caller.
  Status Release() {
    rig_.driver().NotifyGraphStop(context_).IgnoreError();
    return rig_.driver().ReleaseProcessingContext(context_);
  }

  // Has to stay the first member: members are initialised in the order of their declaration, and
  // `context_` and `frame_` are both made with the rig.
  Z3aaRig& rig_;
  const int batch_size_;
  Z3aaContext* const context_;
  // Used for each submission, so a test that changes it affects the frames submitted from then on,
  // not those already handed over.
  Z3aaFrame frame_ = rig_.FullFrame();
  // The last frame that the sensor has delivered; 0 means that it has not started.
  int64_t sensor_frame_ = 0;
  // First frame of the next batch to submit, so it advances by `batch_size_` from 1.
  int64_t next_target_ = 1;
  std::map<int64_t, Z3aaStatisticsOutputs> outputs_;
};

class Z3aaDriverTest : public testing::Test, public Z3aaRig {
 protected:
  // A zero timeout turns the barrier's wait into a question: it fails at once while the camera's
  // sensor is still blocked.
  bool IsSensorFree(int camera = 0) { return barrier().Wait(CameraId(nullptr, camera, camera), ZeroDuration()).ok(); }

  // Made after the rig, which is a base class, so messages from the rig's constructor are not in
  // it. Tests that expect a quiet driver compare its text with an empty one.
  LogCapture log_{android::base::WARNING};
};

TEST_F(Z3aaDriverTest, ThreeCamerasGetTheirOwnFramesWithoutAWarning) {
  const int frames = platform::Rounds(100);
  Stream streams[] = {{*this, 0, 1}, {*this, 1, 1}, {*this, 2, 1}};
  for (int64_t n = 1; n <= frames; ++n) {
    {
      // The threads join where this inner block ends. The three submissions thus run side by side,
      // yet are all finished before the sensors deliver frame n.
      std::vector<std::jthread> nodes;
      for (Stream& stream : streams) nodes.emplace_back([&] { stream.SubmitAhead(frames); });
    }
    Feed(FlatFrame(LevelOf(n)), {0, 1, 2});
    for (Stream& stream : streams) {
      // One feed serves all three sensors, so Stream::Step is not used and the counter is advanced
      // here by hand. Taking the entry out of the map also frees its buffers at the end of the
      // round, which keeps a long run from piling them up.
      const Z3aaStatisticsOutputs outputs = stream.outputs_.extract(++stream.sensor_frame_).mapped();
      ASSERT_OK(WaitForStatisticsOutputs(outputs, kTestTimeout)) << n;
      EXPECT_EQ(outputs.ae_stats->GetAeStatsMetadata().frame_id, n);
      EXPECT_EQ(outputs.awb_stats->GetAwbLscStatsMetadata().frame_id, n);
      EXPECT_NEAR(AeMean(*outputs.ae_stats), SampleOf(n), 20);
    }
  }
  for (int i = 0; i < 12; ++i) Step(FlatFrame(0), {0, 1, 2});  // the sensors stop later
  for (Stream& stream : streams) EXPECT_OK(stream.Release());
  EXPECT_FALSE(IsPowered("z3aa"));
  EXPECT_EQ(EnrolledBuffers("z3aa"), 0u);
  EXPECT_EQ(log_.text(), "");
}

// The context that only powers the engine is held throughout, so each stream starts on the state
// that the one before it left behind instead of on a freshly powered engine.
TEST_F(Z3aaDriverTest, BatchesAndLaterSessionsOfOnePowerCycleAreGood) {
  Z3aaRequirements power;
  power.power_up_only = true;
  Acquire(power);
  for (const auto [batch_size, batches] : {std::pair(4, platform::Rounds(25)), {1, 3}, {1, 3}, {8, 2}, {1, 2}}) {
    Stream stream(*this, 0, batch_size);
    for (int64_t first = 1; first <= batches * batch_size; first += batch_size) {
      stream.SubmitAhead(batches * batch_size);
      stream.Step(batch_size);
      const Z3aaStatisticsOutputs outputs = stream.outputs_.extract(first).mapped();
      ASSERT_OK(WaitForStatisticsOutputs(outputs, kTestTimeout)) << batch_size << " " << first;
      EXPECT_NEAR(AeMean(*outputs.ae_stats), SampleOf(first), 20);
      EXPECT_NEAR(AeMean(*outputs.pre_lsc_ae_stats), SampleOf(first), 20);
      // Both sides must agree, so the value is also checked to be absent in darker frames. Frame
      // 93 is the first above the threshold, with 20 + 8 * 93 = 764.
      EXPECT_EQ(outputs.bilateral_grid_stats->GetBgsRegionStatsV1(0, 0).values[9] == 256, LevelOf(first) > 760);
    }
    // Streams of single frames get one sensor frame beyond the last submitted one, while batches
    // of 4 or 8 get none, so the release is tried both with and without a surplus frame.
    stream.Step(batch_size % 2);
    ASSERT_OK(stream.Release());
  }
  EXPECT_EQ(log_.text(), "");
}

struct Disturbance {
  const char* name;
  const char* logged;  // without batches
  // Runs once in mid-stream, when one batch is still submitted ahead of the sensor.
  void (*cause)(Stream&);
  // Rows without a property of their own fall back to this one, which lets the test set a property
  // unconditionally.
  const char* property = "vendor.camera.debug.z3aa.unused";
};

// The masks in the expected messages have the bit of the event that was held back: event 4 leaves
// 0X10, which is 1 << 4, and event 1 leaves 0X2.
const Disturbance kDisturbances[] = {
    {"HardwareAhead", "rejecting configuration",
     [](Stream& s) {
       // Feeds more than was submitted. With single frames the sensor goes from 14 to 17 while the
       // next target is still 16, which has therefore begun and must be refused.
       s.Step(3 * s.batch_size_);
       EXPECT_THAT(s.Submit(s.next_target_), StatusIs(StatusCode::kNotFound));
     }},
    {"Skipped", "", [](Stream& s) { EXPECT_OK(s.Submit(s.next_target_ + 2 * s.batch_size_)); }},
    {"Late", "", [](Stream&) {}, "vendor.camera.debug.z3aa.late_frames"},
    {"LateThenStale", "",
     [](Stream& s) {
       while (s.next_target_ <= 17) s.SubmitAhead(17), s.Step(s.batch_size_);
       // With single frames, target 17 is submitted just before sensor frame 16. These three
       // frames then carry the sensor to 19 with nothing submitted after 17.
       s.Step(3 * s.batch_size_);
     },
     "vendor.camera.debug.z3aa.late_frames"},
    {"DroppedOnPurpose", "intentionally dropping", [](Stream&) {}, "vendor.camera.debug.z3aa.dropped_frames"},
    {"LostStart", "dropped/lost interrupts", [](Stream& s) { s.rig_.machine().HoldEvent("z3aa", 0); }},
    {"LostStatistic", "Abandoned with pending interrupts: 0X10",
     [](Stream& s) { s.rig_.machine().HoldEvent("z3aa", 4); }},
    {"LostEnd", "Abandoned with pending interrupts: 0X2", [](Stream& s) { s.rig_.machine().HoldEvent("z3aa", 1); }},
    {"FailedSubmission", "Submit failed",
     [](Stream& s) { s.rig_.machine().FailCommand("z3aa", QMIS_CMD_ID_TRANSACTION_SUBMIT, -EIO); }},
};

class Z3aaDisturbanceTest : public Z3aaDriverTest, public testing::WithParamInterface<std::tuple<Disturbance, int>> {};

TEST_P(Z3aaDisturbanceTest, CostsAFewFramesAndNeverGivesAnothersData) {
  const auto& [disturbance, batch_size] = GetParam();
  // Frame 17 starts a batch in both variants, since 17 = 1 + 4 * 4, so the same number serves
  // single frames and batches of 4.
  const ScopedProperty frames(disturbance.property, "17");
  Stream stream(*this, 0, batch_size);
  // Warms the stream up but stops short of submitting frame 17: single frames are submitted up to
  // 15, batches of 4 up to the one that starts at 9.
  stream.Run(batch_size == 1 ? 14 : 2);
  disturbance.cause(stream);
  // Leaves ten batches for recovery, counted from frame 17 or from the sensor if that is further.
  // Undisturbed counting gives 27 for single frames and 57 for batches of 4, which is again the
  // first frame of a batch.
  const int64_t good_from = std::max<int64_t>(stream.sensor_frame_, 17) + 10 * batch_size;
  while (stream.sensor_frame_ < good_from + 3 * batch_size) stream.Run(1);
  // Nothing is submitted for these frames. They let the batch that is still ahead run to its end,
  // so that afterwards no output has an excuse for a pending fence.
  stream.Step(2 * batch_size);

  for (const auto& [target, outputs] : stream.outputs_) {
    SCOPED_TRACE(target);
    EXPECT_TRUE(IsAllSignalled(outputs));
    if (target >= good_from) EXPECT_OK(WaitForStatisticsOutputs(outputs, ZeroDuration()));
    // Outputs that ended with an error hold no statistics to compare. Those that claim success
    // must show their own frame, even during the disturbance.
    if (!Fence::GetStatus(*outputs.ae_stats->GetFence()).ok()) continue;
    // A batch may show any of its own frames but none of the next batch: for 4 the tolerance is 20
    // + 3 * 273 = 839, while the next batch starts 1092 higher.
    EXPECT_NEAR(AeMean(*outputs.ae_stats), SampleOf(target), 20 + (batch_size - 1) * (SampleOf(2) - SampleOf(1)));
  }
  if (batch_size == 1) EXPECT_THAT(log_.text(), HasSubstr(disturbance.logged));
  EXPECT_THAT(log_.text(), Not(HasSubstr("PAGE FAULT")));
  EXPECT_OK(stream.Release());
}

INSTANTIATE_TEST_SUITE_P(All, Z3aaDisturbanceTest,
                         testing::Combine(testing::ValuesIn(kDisturbances), testing::Values(1, 4)),
                         [](const auto& info) {
                           return std::get<0>(info.param).name + std::to_string(std::get<1>(info.param));
                         });

TEST_F(Z3aaDriverTest, AShadowSetThatIsStuckIsOverwrittenAndCancelledTablesAreSentAgain) {
  Z3aaRequirements power;
  power.power_up_only = true;
  Acquire(power);
  for (const int batch_size : {1, 4}) {
    // The frames of a batch lie side by side in one wide image, so the table has to span all of
    // their widths.
    const auto shading = MakeLensShadingTuning({size().width * batch_size, size().height});
    Stream held(*this, 0, batch_size);
    held.Run(2);
    held.frame_.tuning.lsc = shading;
    held.SubmitAhead();  // one is programmed, the other waits
    {
      // The inner block confines this time scale to the release; the next stream runs with the
      // usual one.
      const ScopedProperty scale("vendor.camera.sim.timeout_scale", "1");
      ASSERT_OK(held.Release());
    }
    for (const auto& [target, outputs] : held.outputs_) EXPECT_TRUE(IsAllSignalled(outputs));

    // A fresh capture for each pass, so the message of the first batch size cannot satisfy the
    // check for the second.
    const LogCapture log;
    Stream next(*this, 0, batch_size);
    EXPECT_THAT(log.text(), HasSubstr("stuck on stale programming"));
    // Overwriting the stale programming must not count as the first frame of the new stream.
    EXPECT_FALSE(IsSensorFree());
    // The very same table as in the cancelled frames. If the driver took it for already sent, it
    // would leave it out and the ratio below would stay near 1 instead of 1.95.
    next.frame_.tuning.lsc = shading;
    next.SubmitAhead();
    next.Step(2 * batch_size);
    for (const auto& [target, outputs] : next.outputs_) {
      ASSERT_OK(WaitForStatisticsOutputs(outputs, kTestTimeout));
      EXPECT_NEAR(AeMean(*outputs.ae_stats, 0) / SampleOf(target), 1.95, 0.05);
    }
    ASSERT_OK(next.Release());
  }
}

TEST_F(Z3aaDriverTest, TheSensorWaitsForTheFirstFrameOrForAnIncompleteRequest) {
  Stream configured(*this, 0, 1);
  Stream incomplete(*this, 1, 1);
  EXPECT_FALSE(IsSensorFree(0));
  EXPECT_FALSE(IsSensorFree(1));
  ASSERT_OK(configured.Submit(1));
  ASSERT_OK(driver().UpdatePowerMode(incomplete.context_, PowerMode::kNormal, 1, /*incomplete_request=*/true));
  for (const int camera : {0, 1}) EXPECT_OK(barrier().Wait(CameraId(nullptr, camera, camera), kTestTimeout));

  // The defaults took the place of frame 1, so the stream goes on with 2 and must get the
  // statistics of sensor frame 2, not of the one before.
  ASSERT_OK(incomplete.Submit(2));
  for (const int n : {1, 2}) Step(FlatFrame(LevelOf(n)), {0, 1});
  ASSERT_OK(WaitForStatisticsOutputs(incomplete.outputs_[2], kTestTimeout));
  EXPECT_NEAR(AeMean(*incomplete.outputs_[2].ae_stats), SampleOf(2), 20);
  EXPECT_EQ(log_.text(), "");
}

TEST_F(Z3aaDriverTest, DefaultsOfALostFirstRequestReplaceNoOtherAndGiveWayToTheNext) {
  for (const int batch_size : {1, 4}) {
    for (const bool lost_by_another_role : {false, true}) {
      Stream stream(*this, 0, batch_size);
      if (lost_by_another_role) ASSERT_OK(stream.Submit(1));
      // Several reports for one frame must act like one. If frame 1 is configured already, the
      // defaults must not replace it; if it comes afterwards, it must replace them. In both orders
      // frame 1 has to end with its own statistics.
      for (int role = 0; role < 3; ++role)
        ASSERT_OK(driver().UpdatePowerMode(stream.context_, PowerMode::kNormal, 1, /*incomplete_request=*/true));
      if (!lost_by_another_role) ASSERT_OK(stream.Submit(1));
      ASSERT_OK(stream.Submit(1 + batch_size));
      stream.Step(2 * batch_size);
      for (const auto& [target, outputs] : stream.outputs_) {
        ASSERT_OK(WaitForStatisticsOutputs(outputs, kTestTimeout)) << target;
        EXPECT_NEAR(AeMean(*outputs.ae_stats), SampleOf(target), 20 + (batch_size - 1) * (SampleOf(2) - SampleOf(1)));
      }
      ASSERT_OK(stream.Release());
    }
  }
  EXPECT_EQ(log_.text(), "");
}

TEST_F(Z3aaDriverTest, AShadingCellThatIsTooSmallForATileHasTheReciprocalZero) {
  namespace z3aa = imaging_driver::z3aa;
  for (const auto& [pdaf_size, reciprocal] : {std::pair(Size{640, 480}, 65536u / 10), {Size{2, 1}, 0u}}) {
    Z3aaRequirements requirements = Requirements();
    requirements.pdaf_input_size = pdaf_size;
    Z3aaContext* const context = *driver().AcquireProcessingContext(requirements);
    // Programs the defaults, which is enough to fill the registers, so no frame has to be
    // submitted.
    ASSERT_OK(driver().UpdatePowerMode(context, PowerMode::kNormal, 1, /*incomplete_request=*/true));
    const auto word = [&](int i) {
      return Register("z3aa", 0, z3aa::BankOffset(0, 0) + z3aa::kPdafStatsConfig + 4 * i);
    };
    // The 16-bit reciprocal straddles two words: its low 10 bits are the top of word 26, its high
    // 6 bits the bottom of word 27. For 65536 / 10 = 6553 these are 409 and 6, as 6 * 1024 + 409 =
    // 6553.
    EXPECT_EQ(word(26) >> 22 | (word(27) & 0x3F) << 10, reciprocal) << "across";
    EXPECT_EQ(word(27) >> 6 & 0xFFFF, reciprocal) << "down";
    ASSERT_OK(driver().ReleaseProcessingContext(context));
  }
}

TEST_F(Z3aaDriverTest, AFirstFrameThatIsRefusedDoesNotKeepTheSensorOff) {
  Stream stream(*this, 0, 1);
  machine().FailCommand("z3aa", QMIS_CMD_ID_TRANSACTION_SUBMIT, -EIO, 2);  // of both paths
  EXPECT_THAT(stream.Submit(1), Not(IsOk()));
  EXPECT_FALSE(IsSensorFree());
  ASSERT_OK(driver().UpdatePowerMode(stream.context_, PowerMode::kNormal, 1, /*incomplete_request=*/true));
  EXPECT_TRUE(IsSensorFree());
}

TEST_F(Z3aaDriverTest, AFlushEndsFramesWhoseSensorHasNotStarted) {
  Stream stream(*this, 0, 1);
  ASSERT_OK(stream.Submit(1));
  ASSERT_OK(driver().Flush(stream.context_));
  EXPECT_TRUE(IsAllSignalled(stream.outputs_[1]));
  ASSERT_OK(stream.Submit(2));
  // Sensor frame 1 arrives only now, after the flush. Its outputs must keep their error, while
  // frame 2, submitted after the flush, completes normally.
  stream.Step(2);
  EXPECT_THAT(WaitForStatisticsOutputs(stream.outputs_[1], ZeroDuration()), Not(IsOk()));
  EXPECT_OK(WaitForStatisticsOutputs(stream.outputs_[2], kTestTimeout));
  EXPECT_EQ(log_.text(), "");
}

TEST_F(Z3aaDriverTest, StandbyWithdrawsTheBandwidthAndStatisticsResumeAfterIt) {
  const auto bandwidth = [&] { return machine().votes().VotedBandwidth(kDeviceId); };
  Stream stream(*this, 0, 1);
  ASSERT_OK(stream.Submit(1));
  stream.Step();
  const auto running = bandwidth();
  EXPECT_GT(running.write, 30 * 1500);

  ASSERT_OK(driver().UpdatePowerMode(stream.context_, PowerMode::kStandby, 2, false));
  EXPECT_EQ(bandwidth().write, 0);
  // The sensor runs on during the standby, up to frame 16, so the stream has to resume at a later
  // number than the one it stopped before.
  stream.Step(15);
  ASSERT_OK(driver().UpdatePowerMode(stream.context_, PowerMode::kLowPowerLight, 18, false));
  // Equality, not just a positive value: the engine keeps the bytes per frame through a standby,
  // so waking restores exactly the former vote.
  EXPECT_EQ(bandwidth(), running);
  stream.frame_.cdaf.reset();
  ASSERT_OK(stream.Submit(18));
  EXPECT_EQ(bandwidth(), running) << "a smaller frame lowers nothing";
  stream.Step(2);
  ASSERT_OK(WaitForStatisticsOutputs(stream.outputs_[18], kTestTimeout));
  EXPECT_THAT(driver().UpdatePowerMode(stream.context_, PowerMode::kUndefined, 0, false),
              StatusIs(StatusCode::kInvalidArgument));
  ASSERT_OK(stream.Release());
  EXPECT_EQ(bandwidth().write, 0);
  EXPECT_EQ(log_.text(), "");
}

TEST_F(Z3aaDriverTest, ASensorThatHasStoppedMeanwhileCountsAnew) {
  Stream stream(*this, 0, 1);
  for (int session = 0; session < 3; ++session) {
    for (const int64_t frame : {1, 2, 3}) {
      ASSERT_OK(stream.Submit(frame));
      // The sensor's count in Stream runs on to 9 while the targets begin at 1 again, so only
      // completion is checked here and not the level.
      stream.Step();
      EXPECT_OK(WaitForStatisticsOutputs(stream.outputs_[frame], kTestTimeout)) << frame << " of session " << session;
    }
    // It may rest before its sensor does.
    if (session == 1) ASSERT_OK(driver().UpdatePowerMode(stream.context_, PowerMode::kStandby, 4, false));
    // Has to restart the count even when the context already rests, as in session 1. Otherwise
    // target 1 of the next session would be taken for a frame that has begun.
    ASSERT_OK(driver().UpdatePowerMode(stream.context_, PowerMode::kStandby, /*frame_number=*/-1, false));
    ASSERT_OK(driver().UpdatePowerMode(stream.context_, PowerMode::kNormal, 0, false));
  }
  ASSERT_OK(stream.Release());
}

TEST_F(Z3aaDriverTest, ACloseDropsTheFrameThatTheSensorStopsBefore) {
  Stream stream(*this, 0, 1);
  ASSERT_OK(stream.Submit(1));
  ASSERT_OK(stream.Submit(2));
  stream.Step();  // which also hands over frame 2
  ASSERT_OK(driver().UpdatePowerMode(stream.context_, PowerMode::kStandby, /*frame_number=*/-1, false));
  EXPECT_OK(WaitForStatisticsOutputs(stream.outputs_[1], ZeroDuration())) << "it was under way";
  EXPECT_TRUE(IsAllSignalled(stream.outputs_[2]));
  ASSERT_OK(stream.Release());
  EXPECT_EQ(log_.text(), "");
}

TEST_F(Z3aaDriverTest, AHangIsReportedAndRecoveryBringsStatisticsAndTablesBack) {
  const ScopedProperty watch("vendor.camera.debug.isp_fe_event_watchdog", "true");
  const ScopedProperty client("vendor.camera.debug.qmis_event_watchdog_enable.z3aa", "true");
  const auto hang = std::make_shared<SoftwareFence>();
  Z3aaRequirements power;
  power.power_up_only = true;
  power.hang_notification_callback = [hang] { hang->Signal(OkStatus()); };
  Acquire(power);
  // Camera 1 never gets a frame in this test, so it shows what a reset and a recovery do to a
  // stream that is still waiting for its first one.
  Acquire([&] {  // whose phase-detection pipeline is not in use
    Z3aaRequirements bayer_only = Requirements(1);
    bayer_only.pdaf_pipeline_enabled = false;
    return bayer_only;
  }());
  Stream stream(*this, 0, 1);
  stream.frame_.tuning.lsc = MakeLensShadingTuning(size());
  stream.Run(3);
  EXPECT_FALSE(hang->IsSignaled());
  const auto running = machine().votes().VotedBandwidth(kDeviceId);
  {
    const ScopedProperty scale("vendor.camera.sim.timeout_scale", "1");
    stream.Run(1);
    machine().HoldEvent("z3aa", 0);
    stream.Run(1);
    ASSERT_OK(Fence::WaitWithTimeout(hang.get(), kTestTimeout));
    // Recovery has an order: reconfiguring without a preceding reset is refused.
    EXPECT_THAT(driver().ReconfigHw(), StatusIs(StatusCode::kFailedPrecondition));
    ASSERT_OK(driver().ResetHw());
  }
  EXPECT_THAT(log_.text(), HasSubstr("Pending Queue Dump"));
  EXPECT_FALSE(IsPowered("z3aa"));
  EXPECT_FALSE(IsSensorFree(1));  // whose first frame is not configured yet
  for (const auto& [target, outputs] : stream.outputs_) EXPECT_TRUE(IsAllSignalled(outputs));
  for (const Status& refused : {stream.Submit(9), driver().Flush(stream.context_), driver().ResetHw(),
                                driver().UpdatePowerMode(stream.context_, PowerMode::kStandby, 0, false)}) {
    EXPECT_THAT(refused, StatusIs(StatusCode::kFailedPrecondition));
  }

  ASSERT_OK(driver().ReconfigHw());
  EXPECT_LT(machine().votes().VotedBandwidth(kDeviceId).write, running.write);  // default frames write less
  // The sensor counts from 1 again, and the first two batches after a recovery have defaults, so 3
  // is the first frame with statistics.
  for (const int target : {3, 4}) ASSERT_OK(stream.Submit(target));
  for (int n = 1; n <= 4; ++n) Step(FlatFrame(LevelOf(n)), {0, 1});
  for (const int target : {3, 4}) {
    ASSERT_OK(WaitForStatisticsOutputs(stream.outputs_[target], kTestTimeout));
    // The stream still uses the table from before the hang. A ratio near 1.95 proves that it was
    // sent again to the engine, which had lost power.
    EXPECT_NEAR(AeMean(*stream.outputs_[target].ae_stats, 0) / SampleOf(target), 1.95, 0.05);
  }
  EXPECT_TRUE(IsSensorFree(1));
}

TEST_F(Z3aaDriverTest, RequirementsBeyondTheHardwareAreRefused) {
  using enum StatusCode;
  using R = Z3aaRequirements;
  const std::pair<StatusCode, void (*)(R&)> kCases[] = {
      {kInvalidArgument, [](R& r) { r.bayer_pipeline_enabled = r.pdaf_pipeline_enabled = false; }},
      {kInvalidArgument, [](R& r) { r.batch_size = 2; }},
      {kInvalidArgument, [](R& r) { r.bayer_input_dma = r.pdaf_input_dma = true; }},
      {kOutOfRange, [](R& r) { r.bayer_input_size.width = 4640; }},
      {kOk, [](R& r) { r.bayer_input_size.width = 4640, r.context_index = 1; }},
      {kOk, [](R& r) { r.bayer_input_size = {320, 2}, r.pdaf_input_size = {2, 1}; }},
      {kInvalidArgument, [](R& r) { r.bayer_input_size.width = 322; }},
      {kOutOfRange, [](R& r) { r.bayer_msb_padding = 7; }},
      {kResourceExhausted, [](R& r) { r.context_index = 2; }},
      {kOutOfRange, [](R& r) { r.pdaf_input_size.height = 2048; }},
      {kOutOfRange, [](R& r) { r.sensor_bit_depth = 15; }},
      {kInvalidArgument, [](R& r) { r.max_fps = 0; }},
      {kInvalidArgument, [](R& r) { r.camera_id.reset(); }},
  };
  for (int row = 0; const auto& [code, change] : kCases) {
    R requirements = Requirements();
    change(requirements);
    const StatusOr<Z3aaContext*> context = driver().AcquireProcessingContext(requirements);
    EXPECT_EQ(context.status().code(), code) << row++;
    if (context.ok()) EXPECT_OK(driver().ReleaseProcessingContext(*context));
    EXPECT_FALSE(IsPowered("z3aa"));
  }
}

TEST_F(Z3aaDriverTest, AFailedAcquisitionLeavesNothingBehind) {
  // The first command fails while the device is being enabled, the second once it is on, so both a
  // power-up that never began and one that has to be undone are covered.
  for (const uint32_t command : {QMIS_CMD_ID_DEVICE_ENABLE, QMIS_CMD_ID_TRANSACTION_SUBMIT}) {
    machine().FailCommand("z3aa", command, -EIO);
    EXPECT_FALSE(driver().AcquireProcessingContext(Requirements()).ok());
    EXPECT_FALSE(IsPowered("z3aa"));
  }

  // The PDAF pipeline has its synchronisation from before, so the Bayer pipeline is the one that fails.
  Z3aaRequirements pdaf_only = Requirements();
  pdaf_only.bayer_pipeline_enabled = false;
  // Keeps the engine powered while other contexts come and go, so the failure below hits a single
  // context and not the power-up.
  Stream other(*this, 2, 1);
  ASSERT_OK(driver().ReleaseProcessingContext(Acquire(pdaf_only)));
  machine().FailCommand("z3aa", QMIS_CMD_ID_TRANSACTION_SUBMIT, -EIO);
  EXPECT_FALSE(driver().AcquireProcessingContext(Requirements()).ok());
  EXPECT_TRUE(IsSensorFree());

  Stream stream(*this, 0, 1);
  EXPECT_THAT(driver().AcquireProcessingContext(Requirements()),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("already")));
  ASSERT_OK(stream.Submit(1));
  stream.Step();
  EXPECT_OK(WaitForStatisticsOutputs(stream.outputs_[1], kTestTimeout));
  // The upper half is context 1's offset in units of 4 pixels: 1128 * 4 = 4512 pixels belong to
  // context 0, whose own offset in the lower half is 0.
  EXPECT_EQ(Register("z3aa", 2, 0), 1128u << 16) << "line buffers";
  ASSERT_OK(stream.Release());
  EXPECT_THAT(stream.Submit(2), StatusIs(StatusCode::kInvalidArgument, HasSubstr("does not belong to ruz-z3aa")));
}

TEST_F(Z3aaDriverTest, DebugSwitchesDumpFlushAndReportErrorInterrupts) {
  // The process number keeps runs that share a temporary directory apart.
  const std::filesystem::path root = testing::TempDir() + "z3aa_dumps_" + std::to_string(getpid());
  std::filesystem::create_directories(root / "data/vendor/camera");
  const ScopedProperty properties[] = {{"ro.vendor.camera.root", root.c_str()},
                                       {"vendor.camera.debug.z3aa.csrsdump.enable", "true"},
                                       {"vendor.camera.debug.z3aa.csrsdump.count", "1"},
                                       {"vendor.camera.debug.z3aa.outputformatter.dump", "true"},
                                       {"vendor.camera.debug.z3aa.rgbscaler.dump", "true"},
                                       {"vendor.camera.debug.enable_z3aa_context_flush", "true"}};
  const auto hang = std::make_shared<SoftwareFence>();
  Z3aaRequirements power;
  power.power_up_only = true;
  power.hang_notification_callback = [hang] { hang->Signal(OkStatus()); };
  Acquire(power);
  Stream stream(*this, 2, 1);
  ASSERT_OK(stream.Submit(1));
  // Only one sensor frame follows, so this one never begins and is left for the flush to cancel.
  ASSERT_OK(stream.Submit(4));
  Step(FlatFrame(1), {2});
  ASSERT_OK(WaitForStatisticsOutputs(stream.outputs_[1], kTestTimeout));
  std::vector<std::string> files;
  for (const auto& file : std::filesystem::directory_iterator(root / "data/vendor/camera"))
    files.push_back(file.path().filename());
  EXPECT_THAT(files, testing::UnorderedElementsAre("z3aa_Bayer2__frame_1.log", "z3aa_Bayer2__frame_1.rgb",
                                                   "z3aa_Bayer2__frame_1_0__320x240.yuv420"));
  std::filesystem::remove_all(root);

  ASSERT_OK(driver().Flush(stream.context_));
  EXPECT_THAT(WaitForStatisticsOutputs(stream.outputs_[4], ZeroDuration()),
              StatusIs(StatusCode::kDeadlineExceeded, HasSubstr("canceled")));

  constexpr uint32_t kBusError = 97;
  ASSERT_OK(z3aa_client()->EventControlSet(kDeviceId, HwEvent(kBusError), kEventIrqEnable | kEventQueueEnable));
  RaiseInterrupt("z3aa", kBusError);
  EXPECT_OK(Fence::WaitWithTimeout(hang.get(), kTestTimeout));
}

// Only Pro is simulated, so the test plays the hardware.
TEST_F(Z3aaDriverTest, B0ProgramsItsOwnLayoutsAndConvertsItsOwnStatistics) {
  namespace z3aa = imaging_driver::z3aa;
  UseRegisterFile("z3aa");
  // Set before the stream exists, because acquiring a context already programs the engine in the
  // layout of the chip.
  kChipRevision = ChipRevision::kRuzB1;
  Stream stream(*this, 0, 1);
  Z3aaFrame& frame = stream.frame_ = {};
  frame.rgb_scaler = FullFrame().rgb_scaler;
  frame.ae.unclipped_grid = frame.ae.pre_lsc_grid = FullFrame().ae.grid;
  frame.pdaf.emplace().rois.resize(1);
  frame.pdaf->setting.disparity_range_extent = 8;
  Z3aaInternalBuffers buffers;
  Z3aaStatisticsOutputs outputs;
  ASSERT_OK(driver().Process(stream.context_, true, allocator(), frame, &outputs, 1, 1, &buffers));
  EXPECT_EQ(outputs.pre_lsc_ae_stats, nullptr);
  constexpr uint32_t kSystemWord3 = 12;
  EXPECT_EQ(Register("z3aa", 0, kSystemWord3) & 1, 1u) << "the engine is off";
  const auto word = [&](uint32_t offset) { return Register("z3aa", 0, z3aa::BankOffset(0, 0) + offset); };
  // The address starts at bit 18 of one word and goes on in the next: 14 bits come from the first,
  // the rest is shifted above them.
  EXPECT_EQ(word(z3aa::kUaeStats + 12) >> 18 | word(z3aa::kUaeStats + 16) << 14,
            buffers.uae_stats->GetHardwareAddress());
  EXPECT_EQ(word(z3aa::kFrameConfig + 4) >> 9 & 0x1FFF, 480u);
  EXPECT_EQ(word(z3aa::kPdafLut), 0u);

  // Plays the hardware's part: the synchronisation counters and the valid flags have to be in
  // place before the interrupts, whose handling relies on them.
  for (const uint32_t sync : {z3aa::BayerSyncOffset(0), z3aa::PdafSyncOffset(0)}) SetRegister("z3aa", 0, sync, 1);
  SetRegister("z3aa", 0, z3aa::kFrameValid, 0b1001);
  for (const uint32_t code : {0, 13, 11, 1, 15}) RaiseInterrupt("z3aa", code);
  EXPECT_OK(Fence::WaitWithTimeout(outputs.GetPdafFullFrameStats().get(), kTestTimeout));
  EXPECT_OK(Fence::WaitWithTimeout(outputs.GetPdafWindowStats().get(), kTestTimeout));
  EXPECT_OK(Fence::WaitWithTimeout(outputs.scaled_rgb.get(), kTestTimeout));
  EXPECT_THAT(Fence::GetStatus(*outputs.uae_stats->GetFence()), StatusIs(StatusCode::kInvalidArgument))
      << "nothing was written";

  // With sparse phase pixels and flicker, the tuning's grid must be centred; here its margin is a whole cell.
  Z3aaRequirements wide = Requirements(2);
  wide.bayer_input_size.width = 640 + 20;
  frame.tuning = FullFrame().tuning;
  frame.sparse_pd_enabled = true;
  frame.ae.flicker.emplace();
  outputs = {};
  EXPECT_THAT(driver().Process(Acquire(wide), true, allocator(), frame, &outputs, 1, 1),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("LSC Stats ROI is not valid")));
}

}  // namespace
}  // namespace rezaz
