/*
 * Runs the decider node on batches of one and of four frames, with a substitute for the exposure
 * node and a graph that is fed by hand. `Request` starts a batch, and `FinishExposure` sends that
 * batch's results and fires its signal; calling the second late makes exposure miss the deadline.
 * The substitute writes the number of a batch's first frame into its exposure times, so
 * `Decisions` can tell from the decider's output whose results a batch got. The last test races
 * timer and trigger on a signal alone, without a node.
 */
#include "rezaz/core/ae/auto_exposure_decider_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"

namespace rezaz {
namespace {

using Signal = DeciderNodeExecutionSignal;

// Only bounds a hang: a wait ends as soon as the signal is done.
constexpr Duration kPatience = Seconds(60);

// Stands for the exposure node, which may be late: its ports are not those of the FedNode.
class ExposureResults : public Node {
 public:
  explicit ExposureResults(std::shared_ptr<TimeDomain> domain) : Node("ae"), source(std::move(domain)) {
    AddInputGroup({}, {&exposure, &stats, &data, &moon, &dump});
  }
  std::string GetClassName() const override { return "ExposureResults"; }
  bool IsSourceNode() const override { return true; }

  // Its exposure time is the number of the batch's first frame.
  void Send(int32_t batch_size, bool dropped = false) {
    // `first` stays put while `next_` moves on, so a batch shares one value: with a batch of 4 the
    // second call sends frames 4 to 7, each with an exposure time of 4. Numbers run on across
    // calls, so a batch whose request was dropped needs a call too, or later results would carry
    // the wrong frame numbers.
    for (const int64_t first = next_; next_ < first + batch_size; ++next_) {
      // Only the exposure config is dropped on demand. Statistics and frame data are sent even
      // then, so a missing exposure alone has to turn the decision into a drop.
      dropped ? exposure.SendDrop(next_) : exposure.SendPayload(next_, ExposureConfig{.exposure_time_ns = first});
      stats.SendPayload(next_, AeStatsConfig{.flicker = rezaz_api::FlickerStatisticsConfig()});
      data.SendPayload(next_, AeFrameData());
      moon.SendDrop(next_);
      dump.SendPayload(next_, CamDataDump());
    }
  }

  TimeDomainHolder source;
  TypedOutputPort<ExposureConfig> exposure{"exposure", source};
  TypedOutputPort<AeStatsConfig> stats{"stats", source};
  TypedOutputPort<AeFrameData> data{"data", source};
  TypedOutputPort<MoonDetectionResult> moon{"moon", source};
  TypedOutputPort<CamDataDump> dump{"dump", source};

 private:
  int64_t next_ = 0;
};

class DeciderTest : public testing::TestWithParam<int32_t> {
 protected:
  // The decider's signal output feeds its own signal input. `batch_size_`, `device_`, `domain_`
  // and `ae_` are used here, so they must stay declared above `node_` and `fed_`.
  explicit DeciderTest(int32_t pipeline_delay = 1)
      : node_(*AutoExposureDeciderNode::Make("ae_decider", device_,
                                             {.camera_id = device_.camera,
                                              .batch_size = batch_size_,
                                              .sensor_pipeline_delay = pipeline_delay,
                                              .enable_debug_log = true,
                                              .cam_data_dump_switches = {.proto = true}})),
        fed_(node_,
             {{node_->signal_input(), node_->signal_output()},
              {node_->exposure_config_input(), ProxyOf(ae_.get(), ae_->exposure)},
              {node_->stats_config_input(), ProxyOf(ae_.get(), ae_->stats)},
              {node_->ae_data_input(), ProxyOf(ae_.get(), ae_->data)},
              {node_->moon_detection_result_input(), ProxyOf(ae_.get(), ae_->moon)},
              {node_->cam_data_dump_input(), ProxyOf(ae_.get(), ae_->dump)}},
             domain_) {}

  // The next request's deadline follows from the start of this one's frame.
  void Request(Duration start_of_frame_from_now = Hours(1), PowerMode mode = PowerMode::kUndefined) {
    const auto sensor = MakeSensorProperties();
    sensor->rolling_shutter_skew = Milliseconds(20);
    // The default of an hour puts the next batch's deadline out of the test's reach, zero brings
    // it within milliseconds, and a negative value puts it in the past.
    start_of_frame_ = GetCurrentBootTimeNanos() + ToInt64Nanoseconds(start_of_frame_from_now);
    fed_.Put(node_->request(), MakeRequest(0))
        .Put(node_->scheduler_request(), MakeRequest(0))
        .Put(node_->shutter_notification(), MakeShutter(start_of_frame_))
        .Put(node_->sensor_per_frame_properties(), sensor)
        .Advance(batch_size_, mode);
  }
  void FinishExposure(bool dropped = false) {
    // The results go first: the decision does not wait for them once the signal has fired, and
    // would take older ones.
    ae_->Send(batch_size_, dropped);
    TriggerDeciderNodeExecutionSignal(fed_.Last<DeciderSignalTrigger>(node_->signal_trigger())->signal, "ae node");
    fed_.graph.RunUntilIdle();
  }
  const Signal& LastSignal() { return *fed_.Last<Signal>(node_->signal_output()); }

  // For each batch, that whose results it got; "-" for drops.
  std::string Decisions() {
    std::string decisions;
    int64_t number = 0;
    for (const auto& frame : fed_.Sent(node_->exposure_config())) {
      EXPECT_EQ(frame->GetAbsoluteFrameNumber(), number);
      if (number++ % batch_size_ != 0) continue;
      // The division turns a frame number into a batch number: with a batch of 4, an exposure time
      // of 4 gives "1".
      const auto exposure = frame->GetPayload<ExposureConfig>();
      decisions += exposure.ok() ? std::to_string((*exposure)->exposure_time_ns / batch_size_) : "-";
    }
    return decisions;
  }

  const int32_t batch_size_ = GetParam();
  ThreeADevice device_;
  const std::shared_ptr<TimeDomain> domain_ = std::make_shared<CameraTimeDomain>(0);
  const std::shared_ptr<ExposureResults> ae_ = std::make_shared<ExposureResults>(domain_);
  const std::shared_ptr<AutoExposureDeciderNode> node_;
  FedNode fed_;
  int64_t start_of_frame_ = 0;
};

INSTANTIATE_TEST_SUITE_P(Batches, DeciderTest, testing::Values(1, 4));

TEST_P(DeciderTest, WaitsForExposureUntilTheDeadlineAndThenTakesTheNewestResults) {
  Request(Hours(1), PowerMode::kNormal);
  EXPECT_EQ(Decisions(), "");
  FinishExposure();

  const int64_t measured_at = start_of_frame_;
  Request(ZeroDuration());
  EXPECT_EQ(Decisions(), "0");
  // Counted from the start of the first batch's frame: 20 ms of readout, then the margins of 1 ms
  // and 10 ms.
  EXPECT_EQ(Nanoseconds(LastSignal().schedule_time() - measured_at), Milliseconds(20 + 1 + 10));
  FinishExposure();
  EXPECT_LT(LastSignal().scheduling_delay(), ZeroDuration());

  // The second batch's frame has only just begun, so this deadline comes about 31 ms after it, and
  // no results are sent before the timer has fired.
  Request();
  while (Decisions().size() < 3 && LastSignal().WaitForDone(kPatience).has_value()) fed_.graph.RunUntilIdle();
  EXPECT_EQ(LastSignal().trigger_source(), "timer");
  EXPECT_GE(LastSignal().scheduling_delay(), ZeroDuration());
  FinishExposure();
  // The third batch fell back on the results of batch 1, and its own, coming late, change nothing.
  EXPECT_EQ(Decisions(), "011");
  EXPECT_EQ(fed_.Pattern(node_->cam_data_dump_output()), std::string(3 * batch_size_, 'x'));
  EXPECT_EQ(fed_.Pattern(node_->moon_detection_result()), std::string(3 * batch_size_, '-'));
}

TEST_P(DeciderTest, DropsWhatItCannotDecideAndThenWaitsForFreshResults) {
  Request(Hours(1), PowerMode::kNormal);
  FinishExposure(/*dropped=*/true);

  fed_.Advance(batch_size_);  // a dropped request
  ae_->Send(batch_size_, /*dropped=*/true);
  // Without a request there is no signal to trigger, which is why the results were sent without
  // `FinishExposure`: it would dereference null.
  EXPECT_EQ(fed_.Last<DeciderSignalTrigger>(node_->signal_trigger()), nullptr);
  Request();
  EXPECT_EQ(Decisions(), "--");
  FinishExposure();

  for (const PowerMode mode : {PowerMode::kStandby, PowerMode::kUndefined}) {
    Request(-Seconds(1), mode);
    EXPECT_EQ(LastSignal().trigger_source(), "scheduler");
    FinishExposure(/*dropped=*/true);
  }
  Request(Hours(1), PowerMode::kLowPowerLight);
  // The frame before began a second ago, so a deadline taken from it would be long past. That
  // batch 5 is still undecided shows that nothing older is fallen back on after a standby.
  EXPECT_EQ(Decisions(), "--2--");
  FinishExposure();
  EXPECT_EQ(Decisions(), "--2--5");
}

class DeciderAheadOfTheSensorTest : public DeciderTest {
 protected:
  DeciderAheadOfTheSensorTest() : DeciderTest(/*pipeline_delay=*/3) {}
};
INSTANTIATE_TEST_SUITE_P(Batches, DeciderAheadOfTheSensorTest, testing::Values(1, 4));

TEST_P(DeciderAheadOfTheSensorTest, TheFirstRequestsGetTheirOwnExposure) {
  for (const char* decisions : {"0", "01", "012", "0123"}) {
    Request(Hours(1), PowerMode::kNormal);
    // The batch must not be decided before its own exposure is done.
    EXPECT_LT(Decisions().size(), std::string_view(decisions).size());
    FinishExposure();
    EXPECT_EQ(Decisions(), decisions);
  }
}

TEST_P(DeciderTest, SwitchesThrottledStatisticsOff) {
  for (const bool throttled : {false, true}) {
    if (throttled) device_.throttle[ThrottleFeature::kAeStats] = ThrottleDecision::Bypass();
    Request(Hours(1), PowerMode::kNormal);
    FinishExposure();
    EXPECT_EQ(fed_.Last<AeStatsConfig>(node_->stats_config())->flicker.has_value(), !throttled);
  }
}

TEST(ExecutionSignalTest, TheFirstOfTimerAndTriggerCountsAndAReleasedSignalIsLeftAlone) {
  TimeTriggeredTaskPool pool;
  for (int round = 0; round < 200; ++round) {
    // The timer is set 0 to 99.5 microseconds ahead, 500 ns more in each round, so that it can
    // come before, after or together with the trigger.
    auto signal = Signal::MakeTimeTriggered(GetCurrentBootTimeNanos() + round * 500, pool);
    const std::weak_ptr<Signal> weak = signal;
    // In even rounds the owner lets go first, and the trigger is left with a weak pointer to a
    // signal that may be gone.
    if (round % 2 == 0) signal.reset();
    TriggerDeciderNodeExecutionSignal(weak, "ae node");
    if (signal == nullptr) continue;
    ASSERT_TRUE(signal->WaitForDone(kPatience).has_value());
    const std::string_view source = signal->trigger_source();
    signal->Trigger("again");
    EXPECT_EQ(signal->trigger_source(), source);
  }
}

}  // namespace
}  // namespace rezaz
