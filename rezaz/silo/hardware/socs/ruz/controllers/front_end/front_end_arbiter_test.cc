/*
 * Drives the arbiter with fake units that record what it asks of them: whether they hold driver
 * contexts, their last power mode and whether their sensor start is blocked. A test adds units
 * with roles, requests modes for them and compares the records and the number of free slots. A
 * request that has to wait runs on a second thread, so that the test's own thread can bring about
 * what it waits for. The fixture's template argument is the arbiter's patience in milliseconds:
 * ten minutes where a wait must be ended by an event, one millisecond where it must run out.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/front_end_arbiter.h"

#include <atomic>
#include <future>

#include "platform/imaging_driver/pacer.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using enum FrontEndRole;
using enum PowerMode;
using testing::HasSubstr;

// Answers with the statuses that the test puts into its public fields. The contexts' state and the
// mode are atomic because a test reads them while a request on another thread may be writing them.
class FakeUnit : public FrontEndUnit {
 public:
  FakeUnit(uint32_t id, int32_t channel, int32_t link) : id_(id), channel_(channel), link_(link) {}

  uint32_t source_id() const override { return id_; }
  int32_t pdp_channel() const override { return channel_; }
  int32_t csi_link() const override { return link_; }
  Status AcquireDriverContexts() override {
    // Set even when the acquisition is made to fail, so that a test sees whether the arbiter
    // releases what a failed attempt may have left.
    holds = true;
    sensor_waited = !sensor_start.has_value();
    return acquisition;
  }
  Status UpdateDriverPowerModes(PowerMode new_mode, int64_t, bool incomplete) override {
    mode = new_mode;
    incomplete_reports += incomplete;
    return OkStatus();
  }
  Status WaitForSensorStop() override { return sensor_stop; }
  Status ReleaseDriverContexts(bool) override {
    holds = false;
    return OkStatus();
  }
  void TakeKeptContextsOf(FrontEndUnit&) override {}
  Status BlockSensorStart() override {
    sensor_start.reset();
    return OkStatus();
  }
  void UnblockSensorStart(const Status& outcome) override { sensor_start = outcome; }

  Status acquisition;
  Status sensor_stop;
  std::atomic<bool> holds = false;
  std::atomic<PowerMode> mode = kStandby;
  int incomplete_reports = 0;
  std::optional<Status> sensor_start = OkStatus();  // empty: blocked
  bool sensor_waited = false;                       // when the contexts were last acquired

 private:
  const uint32_t id_;
  const int32_t channel_;
  const int32_t link_;
};

// The deactivations take the low three bits and the activations those above: (1, 1, 0) packs to 8
// and (5, 0, 2) to 2. More than 7 deactivations would spill into the activations.
PowerModeUpdateInfo Announce(uint32_t request, int activations, int deactivations) {
  return {.mixed_mode = activations << 3 | deactivations, .framework_request_id = request};
}

// The test's thread goes on when the request has been answered, or waits.
template <int kPatienceMs>
class ArbiterTest : public testing::Test {
 protected:
  FakeUnit& Add(int32_t channel = -1, int32_t link = -1, std::vector<FrontEndRole> roles = {kCameraInterface},
                PowerMode initial = kStandby) {
    // The id is the number of units before this one, so it starts at 0 again after a clear. A
    // deque keeps references to its elements valid when it grows at the end, which the tests and
    // the arbiter rely on.
    FakeUnit& unit = units_.emplace_back(units_.size(), channel, link);
    for (const FrontEndRole role : roles) EXPECT_OK(arbiter_.AddRole(unit, role, initial, [] {}));
    return unit;
  }
  Status Update(FakeUnit& unit, PowerMode mode, const PowerModeUpdateInfo& info = {},
                FrontEndRole role = kCameraInterface) {
    return arbiter_.UpdatePowerMode(unit, role, mode, frame_number_, info, /*incomplete=*/false);
  }
  std::future<Status> UpdateAside(FakeUnit& unit, PowerMode mode, const PowerModeUpdateInfo& info = {},
                                  FrontEndRole role = kCameraInterface) {
    // The info is captured by copy, as the caller's temporary may be gone before a waiting request
    // reads it. The future of std::async blocks in its destructor, so a test that fails early
    // still waits for its request before the fixture goes.
    auto result = std::async(std::launch::async, [=, this, &unit] { return Update(unit, mode, info, role); });
    imaging_driver::WaitUntilIdle();
    return result;
  }

  int64_t frame_number_ = 0;
  std::deque<FakeUnit> units_;
  // Declared after the units, so it is destroyed before the units it refers to.
  FrontEndArbiter arbiter_{FrontEndArbiter::kSlots, Milliseconds(kPatienceMs)};
};

using FrontEndArbiterTest = ArbiterTest<600'000>;  // a wait that runs out fails the test by its duration
using ImpatientArbiterTest = ArbiterTest<1>;

TEST_F(FrontEndArbiterTest, TheFirstRoleTakesTheHardwareAndTheLastGivesItBack) {
  FakeUnit& unit = Add(0, 0, {kRawPreprocessor, kCameraInterface});
  EXPECT_FALSE(unit.holds);
  EXPECT_EQ(unit.sensor_start, std::nullopt);
  // A role that was never added is not found, and a number outside the enum is refused; neither
  // may take the hardware.
  EXPECT_THAT(Update(unit, kNormal, {}, kStatistics), StatusIs(StatusCode::kNotFound));
  EXPECT_THAT(Update(unit, static_cast<PowerMode>(7)), StatusIs(StatusCode::kInvalidArgument));

  ASSERT_OK(Update(unit, kLowPowerLight));
  EXPECT_TRUE(unit.holds);
  EXPECT_EQ(unit.sensor_start, OkStatus());
  EXPECT_EQ(arbiter_.GetAvailableSlots(), 2);
  // The second role's request reaches the drivers as a report, but the camera keeps the mode of
  // its camera interface.
  ASSERT_OK(arbiter_.UpdatePowerMode(unit, kRawPreprocessor, kNormal, 0, {}, /*incomplete=*/true));
  EXPECT_EQ(unit.mode, kLowPowerLight);
  EXPECT_EQ(unit.incomplete_reports, 1);

  ASSERT_OK(Update(unit, kStandby));
  EXPECT_TRUE(unit.holds);
  ASSERT_OK(Update(unit, kStandby, {}, kRawPreprocessor));
  EXPECT_FALSE(unit.holds);
  EXPECT_EQ(unit.sensor_start, std::nullopt);
  EXPECT_EQ(arbiter_.GetAvailableSlots(), 3);
}

TEST_F(FrontEndArbiterTest, ARoleThatIsAheadDoesNotWakeTheCameraBeforeItHasRested) {
  FakeUnit& unit = Add(0, 0, {kRawPreprocessor, kCameraInterface});
  ASSERT_OK(Update(unit, kNormal));
  ASSERT_OK(Update(unit, kStandby));
  auto waking = UpdateAside(unit, kNormal);
  // The camera interface wants to wake while the raw pre-processor has not yet followed it into
  // standby. Its request has to stay open until that standby arrives, and then goes through
  // without being repeated.
  EXPECT_EQ(waking.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
  ASSERT_OK(Update(unit, kStandby, {}, kRawPreprocessor));
  EXPECT_OK(waking.get());
  EXPECT_TRUE(unit.holds);
}

TEST_F(FrontEndArbiterTest, ACameraWaitsForWhatAnotherHolds) {
  const struct {
    const char* what;
    int others;
    int32_t channel;
    int32_t link;
  } cases[] = {{"slot", 3, -1, -1}, {"channel", 1, 2, -1}, {"link", 1, -1, 4}};
  for (const auto& [what, others, channel, link] : cases) {
    for (const bool by_closing : {false, true}) {
      SCOPED_TRACE(what);
      for (int other = 0; other < others; ++other) ASSERT_OK(Update(Add(channel, link), kNormal));
      FakeUnit& late = Add(channel, link);
      auto activation = UpdateAside(late, kNormal);
      EXPECT_FALSE(late.holds);
      // Room is made either by closing the first unit or by its standby. The cast gives both
      // branches the type void.
      by_closing ? arbiter_.Remove(units_[0]) : void(Update(units_[0], kStandby));
      EXPECT_OK(activation.get());
      EXPECT_TRUE(late.holds);

      // The arbiter lives on into the next round, so the units have to leave it before the clear
      // destroys them. After a closing round the first one is removed for the second time here.
      for (FakeUnit& unit : units_) arbiter_.Remove(unit);
      EXPECT_FALSE(late.holds);
      EXPECT_EQ(arbiter_.GetAvailableSlots(), 3);
      units_.clear();
    }
  }
}

TEST_F(FrontEndArbiterTest, ARequestWaitsForTheTransitionsOfTheOneBefore) {
  FakeUnit& leaving = Add();
  FakeUnit& resting = Add();
  FakeUnit& coming = Add();
  ASSERT_OK(Update(leaving, kNormal, Announce(1, 1, 0)));
  ASSERT_OK(Update(leaving, kStandby, Announce(5, 0, 2)));
  // Nothing else is in the way, as a slot is free and no channel or link is named. Request 5 has
  // announced two standbys and only one has come, so request 6 waits for the second.
  auto activation = UpdateAside(coming, kNormal, Announce(6, 1, 0));
  EXPECT_FALSE(coming.holds);
  ASSERT_OK(Update(resting, kStandby, Announce(5, 0, 2)));  // counts though it changes nothing
  EXPECT_OK(activation.get());
}

TEST_F(FrontEndArbiterTest, CountsThatDoNotMatchAreLogged) {
  FakeUnit& unit = Add();
  LogCapture log;
  // Each request announces the opposite of what it then does. The transitions succeed all the
  // same, and the mismatch shows only in the log.
  ASSERT_OK(Update(unit, kNormal, Announce(1, 0, 1)));
  ASSERT_OK(Update(unit, kStandby, Announce(2, 1, 0)));
  EXPECT_FALSE(unit.holds);
  EXPECT_THAT(log.text(), testing::AllOf(HasSubstr("re-activation"), HasSubstr("not announced")));
}

TEST_F(FrontEndArbiterTest, AnIdleSiblingMakesRoom) {
  // A role added in an active mode takes the hardware at once. As no request has confirmed that
  // mode yet, the unit has to yield channel 0 and link 0 to the next one.
  FakeUnit& idle = Add(0, 0, {kCameraInterface}, kNormal);
  EXPECT_TRUE(idle.holds);
  ASSERT_OK(Update(Add(0, 0), kNormal));
  EXPECT_FALSE(idle.holds);
}

TEST_F(FrontEndArbiterTest, FailedTransitionsCanBeRepeated) {
  FakeUnit& unit = Add();
  unit.acquisition = UnavailableError("busy");
  EXPECT_THAT(Update(unit, kNormal), StatusIs(StatusCode::kUnavailable));
  EXPECT_FALSE(unit.holds);
  // A sensor that waits to start is let go with an error instead of being left blocked, and the
  // slot is free again.
  EXPECT_THAT(*unit.sensor_start, StatusIs(StatusCode::kAborted));
  EXPECT_EQ(arbiter_.GetAvailableSlots(), 3);
  unit.acquisition = OkStatus();
  EXPECT_THAT(Update(unit, kNormal), StatusIs(StatusCode::kAborted));  // the sensor has given that frame up
  ++frame_number_;
  ASSERT_OK(Update(unit, kNormal));
  // The sensor start was blocked anew before this second acquisition, although the first had ended
  // with an error.
  EXPECT_TRUE(unit.sensor_waited);

  unit.sensor_stop = DeadlineExceededError("still streaming");
  EXPECT_THAT(Update(unit, kStandby), StatusIs(StatusCode::kDeadlineExceeded));
  // The contexts stay while the sensor may still stream; the same standby, sent again, then
  // releases them.
  EXPECT_TRUE(unit.holds);
  unit.sensor_stop = OkStatus();
  ASSERT_OK(Update(unit, kStandby));
  EXPECT_FALSE(unit.holds);
}

// It is off by then, so no request repeats its standby.
TEST_F(FrontEndArbiterTest, ASensorThatStopsLateHoldsUpNeitherItsCameraNorOthers) {
  // The camera that wakes next is once the late one itself and once another on the same channel
  // and link.
  for (const bool by_another : {false, true}) {
    FakeUnit& late = Add(0, 0, {kRawPreprocessor, kCameraInterface});
    FakeUnit& waking = by_another ? Add(0, 0) : late;
    ASSERT_OK(Update(late, kNormal, Announce(1, 1, 0)));
    ASSERT_OK(Update(late, kStandby, Announce(2, 0, 1), kRawPreprocessor));
    late.sensor_stop = DeadlineExceededError("still streaming");
    EXPECT_THAT(Update(late, kStandby, Announce(2, 0, 1)), StatusIs(StatusCode::kDeadlineExceeded));
    if (!by_another) {
      // While the sensor still streams, its own camera cannot wake either. The same request is
      // sent again below, once the sensor has stopped.
      EXPECT_THAT(Update(late, kNormal, Announce(3, 1, 0)), StatusIs(StatusCode::kDeadlineExceeded));
    }
    late.sensor_stop = OkStatus();
    ASSERT_OK(Update(waking, kNormal, Announce(3, 1, 0)));
    EXPECT_EQ(waking.mode, kNormal);
    EXPECT_TRUE(waking.sensor_waited);
    EXPECT_EQ(late.holds, !by_another);
    for (FakeUnit& unit : units_) arbiter_.Remove(unit);
    units_.clear();
  }
}

TEST_F(FrontEndArbiterTest, TheLastRoleInStandbyTellsTheDriversAndThenAllWaitForARecovery) {
  FakeUnit& unit = Add(-1, -1, {kStatistics, kCameraInterface});
  Add();
  ASSERT_OK(Update(unit, kNormal));
  arbiter_.BeginRecovery([&](auto active) { EXPECT_THAT(active, testing::ElementsAre(&unit)); });
  // With the other role still active, this standby leaves the drivers' mode alone. The last one
  // changes it at once, but the contexts are kept until the recovery ends.
  auto first = UpdateAside(unit, kStandby, {}, kStatistics);
  EXPECT_EQ(unit.mode, kNormal);
  auto last = UpdateAside(unit, kStandby);
  EXPECT_EQ(unit.mode, kStandby);
  EXPECT_TRUE(unit.holds);
  arbiter_.EndRecovery();
  EXPECT_OK(first.get());
  EXPECT_OK(last.get());
  EXPECT_FALSE(unit.holds);
}

TEST_F(ImpatientArbiterTest, AStandbyThatARecoveryOutlastsIsMadeUpForByTheNextActivation) {
  FakeUnit& unit = Add(0, 0);
  FakeUnit& rival = Add(0, 3);
  // The standby gives up after a millisecond and leaves the contexts held. The next activation on
  // channel 0 has to finish it first, whether it comes from the rival or from the same unit.
  for (FakeUnit* const next : {&rival, &unit}) {
    ASSERT_OK(Update(unit, kNormal));
    arbiter_.BeginRecovery([](auto) {});
    EXPECT_THAT(Update(unit, kStandby), StatusIs(StatusCode::kDeadlineExceeded));
    arbiter_.EndRecovery();
    ASSERT_OK(Update(*next, kNormal));
    EXPECT_EQ(next->mode, kNormal);
    EXPECT_EQ(unit.holds, next == &unit);
    ASSERT_OK(Update(*next, kStandby));
  }
}

TEST_F(ImpatientArbiterTest, OnlyTheWaitForRoomFailsAnActivation) {
  // Two activations are announced and one comes. The next request waits a millisecond for the
  // other and then goes on, whereas the third finds channel 0 taken and fails.
  ASSERT_OK(Update(Add(0, 0), kNormal, Announce(1, 2, 0)));
  EXPECT_OK(Update(Add(1, 0), kNormal, Announce(2, 1, 0)));
  FakeUnit& refused = Add(0, 3);
  EXPECT_THAT(Update(refused, kNormal), StatusIs(StatusCode::kDeadlineExceeded));
  EXPECT_THAT(*refused.sensor_start, StatusIs(StatusCode::kAborted));
}

}  // namespace
}  // namespace rezaz
