/*
 * Drives the actuator node through a fed graph with a fake lens that records its calls in one
 * string, then compares that string, the sample queries and the pattern of outputs with what is
 * expected. Inputs are put on the current frame and Advance moves on; where a shutter is left
 * pending, the test signals it and lets the graph run again. The fake belongs to the fixture and
 * is shared by the nodes a test makes, so tests that loop over cases clear its record once the
 * next node is set up.
 */
#include "rezaz/core/actuator/actuator_node.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/controllers/actuator/test_support/fake_actuator_controller.h"
#include "rezaz/controllers/calibration_data/simulated_calibration_data_controller.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::Pair;

// Writes down what it is told.
struct RecordingLens : FakeActuatorController {
  // Hands out an empty handle whatever is asked, so that a start can succeed without hardware.
  StatusOr<std::unique_ptr<ActuatorPowerHandle>> PowerUp(bool) override {
    return std::make_unique<ActuatorPowerHandle>();
  }
  Status UpdatePowerMode(PowerMode mode) override {
    calls += fmt::format("power {} ", static_cast<int>(mode));
    return OkStatus();
  }
  // The call is written down before the outcome is returned, so a failed move shows in the record
  // too. Each entry ends in a space, which the expected strings must repeat.
  Status SetFocus(uint32_t, float position) override {
    calls += fmt::format("focus {} ", position);
    return focus_outcome;
  }
  // Only the target and the duration are recorded; the single steps are not checked by these
  // tests.
  Status BracketLensPosition(std::span<const float>, Duration duration, int32_t, uint32_t, float target) override {
    calls += fmt::format("bracket {} in {} ns ", target, ToInt64Nanoseconds(duration));
    return bracket_outcome;
  }
  // A missing mode is written as 99, which keeps it apart from a call that was not made.
  void SetAfMode(std::optional<uint8_t> mode) override { calls += fmt::format("mode {} ", mode.value_or(99)); }
  // The fence is signalled before the packet is returned, so whoever waits for the samples goes on
  // at once.
  StatusOr<std::shared_ptr<ActuatorReadoutPacket>> QueryPositionSamples(int64_t start_ns, int64_t end_ns) override {
    queries.emplace_back(start_ns, end_ns);
    auto packet = std::make_shared<ActuatorReadoutPacket>();
    packet->fence = std::make_shared<SoftwareFence>();
    packet->fence->Signal(OkStatus());
    return packet;
  }
  // Leaves `queries` alone, so that list holds only the spans asked for through
  // QueryPositionSamples.
  StatusOr<std::vector<ActuatorSample>> FetchPositionSamples(int64_t, int64_t) override {
    return std::vector<ActuatorSample>();
  }
  StatusOr<float> GetTemperature() override { return 35; }

  std::string calls;
  std::vector<std::pair<int64_t, int64_t>> queries;  // start and end
  Status focus_outcome;
  Status bracket_outcome;
};

class ActuatorNodeTest : public testing::Test {
 protected:
  std::shared_ptr<ActuatorNode> Make(const ActuatorNodeSpec& spec) {
    return std::make_shared<ActuatorNode>("actuator", lens_, std::make_shared<SimulatedCalibrationDataController>(),
                                          spec, CameraId(&characteristics_, 2, 2));
  }

  CameraCharacteristics characteristics_;
  const std::shared_ptr<RecordingLens> lens_ = std::make_shared<RecordingLens>();
};

// T is taken from the argument and must be the type the tag is stored with, hence
// int64_t{8'000'000} for the frame duration and uint8_t{4} for the autofocus mode at the callers.
template <typename T>
std::shared_ptr<CameraMetadata> MakeMetadata(uint32_t tag, T value) {
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  UpdateMetadataOrDie(tag, value, metadata.get());
  return metadata;
}

// Bracket positions, focus data and contrast statistics are not fed, so the node has to answer
// without them. Both reports are switched on because `metadata` would otherwise not exist to be
// checked.
TEST_F(ActuatorNodeTest, AnswersEveryFrame) {
  for (const int32_t batch_size : {1, 4}) {
    const auto node = Make({.batch_size = batch_size, .report_lens_temperature = true, .report_ltc_offset = true});
    const auto request = [](int64_t) { return AfRequest(); };
    // Times rise by 1,000,000 per frame and start well above zero: frame 0 gets 100,000,000.
    const auto shutter = [](int64_t number) { return MakeShutter(1'000'000 * (number + 100)); };
    const auto sensor = [](int64_t) { return MakeSensorProperties(); };
    ExpectAnswersEveryFrame(
        node, {Feed(node->actuator_request(), request), Feed(node->request_for_power_updating(), request),
               Feed(node->sample_report_request(), request), Feed(node->actuator_statistics_request(), request),
               Feed(node->actuator_lens_position_input(), [](int64_t) { return ActuatorPosition(0.5F); }),
               Feed(node->actuator_previous_shutter_notification(), shutter),
               Feed(node->shutter_notification_for_vsync_updating(), shutter),
               Feed(node->sample_report_shutter_notification(), shutter),
               Feed(node->actuator_statistics_prev_shutter_notification(), shutter),
               Feed(node->sample_report_sensor_properties(), sensor),
               Feed(node->actuator_statistics_sensor_properties(), sensor)});
  }
}

TEST_F(ActuatorNodeTest, StepsThroughABatchAndElseMovesAtOnce) {
  const Status failed = InternalError("stuck");
  // Fields left out keep their defaults, so the first row is a batch of 1 that has steps and still
  // moves at once. The second passes on the frame duration of 8,000,000 ns as it is, not times 4.
  // In the third the bracket fails and a plain focus call follows; in the last the focus fails and
  // no mode is set.
  const struct {
    const char* calls;
    int32_t batch_size = 1;
    bool has_steps = true;
    Status bracket_outcome = {};
    Status focus_outcome = {};
  } kCases[] = {{"focus 0.5 mode 4 "},
                {"bracket 0.5 in 8000000 ns mode 4 ", 4},
                {"bracket 0.5 in 8000000 ns focus 0.5 mode 4 ", 4, true, failed},
                {"focus 0.5 mode 4 ", 4, false},
                {"focus 0.5 ", 1, true, {}, failed}};
  for (const auto& test : kCases) {
    const auto node = Make({.batch_size = test.batch_size});
    FedNode fed(node);
    lens_->calls.clear();
    lens_->bracket_outcome = test.bracket_outcome;
    lens_->focus_outcome = test.focus_outcome;
    AfRequest request;
    request.settings = MakeMetadata(ANDROID_SENSOR_FRAME_DURATION, int64_t{8'000'000});
    // Without the positions a batch of 4 must fall back on a single move, as the fourth row
    // expects.
    if (test.has_steps) fed.Put(node->actuator_bracket_input(), LensBracketPositions());
    fed.Put(node->actuator_request(), request)
        .Put(node->actuator_lens_position_input(), ActuatorPosition(0.5F))
        .Put(node->af_algorithm_metadata_af_data(), AfFrameData(MakeMetadata(ANDROID_CONTROL_AF_MODE, uint8_t{4})))
        .Advance(test.batch_size);
    EXPECT_EQ(lens_->calls, test.calls);
  }
}

TEST_F(ActuatorNodeTest, TheLensStaysUntilTheFrameBeforeIsTaken) {
  const auto node = Make({});
  FedNode fed(node);
  // Feeds one frame and returns its shutter, which holds back the move of the frame after it, not
  // its own.
  const auto take = [&](float position) {
    // Left pending on purpose: the test decides when this frame counts as taken.
    const auto shutter = std::make_shared<ShutterNotification>(0, std::nullopt, Duration(), SensorFrameTiming(), 0, 0);
    fed.Put(node->actuator_request(), AfRequest())
        .Put(node->actuator_lens_position_input(), ActuatorPosition(position))
        .Put(node->actuator_previous_shutter_notification(), shutter)
        .Advance();
    return shutter;
  };
  const auto first = take(0.25F);
  EXPECT_EQ(lens_->calls, "focus 0.25 ");  // there is none before it
  const auto second = take(0.5F);
  EXPECT_EQ(lens_->calls, "focus 0.25 ");
  first->SignalWithCurrentTimeIfPending();
  // Signalling alone is not enough for the check; the graph has to run the move that was waiting.
  fed.graph.RunUntilIdle();
  EXPECT_EQ(lens_->calls, "focus 0.25 focus 0.5 ");
  second->SignalWithCurrentTimeIfPending();
}

// Its lens is LensType::kWide.
TEST_F(ActuatorNodeTest, AnUltraWideThatStopsWhileItIsInUseParksItsLens) {
  // kNormal is recorded as 0 and kStandby as 4. The first row therefore reads as normal power from
  // the request, then standby from the stop. Zoom ratio 0.6 or a kTele lens leaves out the second
  // call, and a lens already on standby is not told again. With hands_over set, a standby request
  // makes no call at all, while a normal one behaves as in the first row.
  const struct {
    const char* calls;
    LensType lens;
    PowerMode mode;
    float zoom_ratio;
    bool hands_over = false;
  } kCases[] = {{"power 0 power 4 ", LensType::kWide, PowerMode::kNormal, 1},
                {"power 0 ", LensType::kWide, PowerMode::kNormal, 0.6F},
                {"power 0 ", LensType::kTele, PowerMode::kNormal, 1},
                {"power 4 ", LensType::kWide, PowerMode::kStandby, 1},
                {"", LensType::kWide, PowerMode::kStandby, 1, true},
                {"power 0 power 4 ", LensType::kWide, PowerMode::kNormal, 1, true},
                {"", LensType::kWide, PowerMode::kUndefined, 1}};
  for (const auto& test : kCases) {
    // Set before Make, so that the node sees this row's lens even if it reads the type while being
    // built.
    characteristics_.module_spec.lens_type = test.lens;
    const auto node = Make({});
    FedNode fed(node);
    lens_->calls.clear();
    AfRequest request;
    request.power_mode = test.mode;
    request.multicam_state = MulticamState{.zoom_ratio = test.zoom_ratio};
    request.settings = MakeMetadata(rezaz_vendor_tags::kVirtualTransition, uint8_t{test.hands_over});
    fed.Put(node->request_for_power_updating(), request).Advance();
    // The stop has to come before the comparison, because the parking call is made by it.
    fed.graph.StopAll();
    EXPECT_EQ(lens_->calls, test.calls);
  }
}

TEST_F(ActuatorNodeTest, ReportsEachSampleOnceAndBeginsAnewAfterAStandby) {
  const auto node = Make({.report_ltc_offset = true});
  FedNode fed(node);
  for (int frame = 0; frame < 5; ++frame) {
    const auto sensor = MakeSensorProperties();
    sensor->frame_duration = Nanoseconds(1000);
    AfRequest request;
    request.power_mode = frame == 2 ? PowerMode::kStandby : PowerMode::kNormal;
    // Frame 4 gets its shutter and sensor properties but no request, to show which outputs depend
    // on one.
    if (frame != 4) {
      fed.Put(node->sample_report_request(), request).Put(node->actuator_statistics_request(), request);
    }
    fed.Put(node->sample_report_shutter_notification(), MakeShutter(1000 * (frame + 1), Nanoseconds(100)))
        .Put(node->sample_report_sensor_properties(), sensor)
        .Advance();
  }
  // Frame 0 has its shutter at 1000, less 100 gives 900, and a frame duration of 1000 ends the
  // span at 1900. Frame 1 would begin at 1900 too, so it begins at 1901. Frame 2 is on standby and
  // asks for nothing. Frame 3 begins at its own 3900 rather than at 2901, and frame 4 has no
  // request.
  EXPECT_THAT(lens_->queries, ElementsAre(Pair(900, 1900), Pair(1901, 2900), Pair(3900, 4900)));
  EXPECT_EQ(fed.Pattern(node->actuator_dac_samples()), "xx-x-");
  EXPECT_EQ(fed.Pattern(node->actuator_statistics()), "xxxxx");  // focus waits for them
  // Standby in frame 2 still yields metadata; only the missing request of frame 4 leaves it out.
  EXPECT_EQ(fed.Pattern(node->metadata()), "xxxx-");
}

}  // namespace
}  // namespace rezaz
