/*
 * Runs the adaptive-stream nodes on a made-up phone with a wide, an ultra-wide and a tele camera,
 * and checks what they send and which cameras they vote for. FedNode puts in the inputs of a frame
 * and advances the node, while Decider plays both controllers and numbers its decisions, so that a
 * result shows which one it carries. Votes collects the votes in a list that the tests clear or
 * inspect between frames. The order of the frames matters, since the nodes remember earlier
 * decisions, votes and frame times.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller_base.h"
#include "rezaz/core/adaptive_stream/adaptive_stream_node.h"
#include "rezaz/core/adaptive_stream/always_on_streaming_node.h"
#include "rezaz/core/adaptive_stream/multicam_adaptive_stream_node.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/node_utils/test_support/vote_recorder.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

// kNone is the follower of a request that has only a lead.
constexpr uint32_t kLogical = 0, kWide = 2, kUltraWide = 3, kTele = 4, kNone = UINT32_MAX;

// The three physical cameras are added by member initialisers, which run before the constructor's
// body, so they exist when the map of the logical camera names them.
struct Phone : ModelSpecificDataControllerBase {
  Phone() {
    const CameraId logical = Add(kLogical, {.lens_type = LensType::kMultiFov});
    camera_ids_ = {logical};
    ValidateLogicalCameraMap({{logical, {wide, ultrawide, tele}}});
  }

  CameraId Add(uint32_t number, ModuleSpec module) {
    auto record = std::make_unique<CameraCharacteristics>();
    record->module_spec = module;
    record->control.zoom_ratio_range = {0.5f, 16};
    // The id takes the record's address before the move below empties `record`. Moving the pointer
    // leaves the record where it is, so the address holds as long as the phone owns it.
    const CameraId camera(record.get(), number, number);
    characteristics_.emplace(camera, std::move(record));
    return camera;
  }

  const CameraId wide = Add(kWide, {});
  const CameraId ultrawide = Add(kUltraWide, {.lens_type = LensType::kWide});
  const CameraId tele = Add(kTele, {.lens_type = LensType::kTele});
};

struct Votes : VoteRecorder {
  // Appends and reports success, so the list shows the votes in the order in which they were sent,
  // withdrawals included.
  Status SetActivationVotes(Span<const ActivationVote> added, const CameraId&, bool) override {
    votes.insert(votes.end(), added.begin(), added.end());
    return OkStatus();
  }
  // The same value for any parameter. It returns as the upper end of the zoom range in the
  // always-on test.
  float GetSmoothTransitionParam(SmoothTransitionParam) const override { return 4.84f; }
};

// Of the zoom ratios that the first test uses with the wide camera as lead, only 3 lies in this
// range, so the tele is kept there and not at 1, 1.5, 2 or 2.2.
const AlwaysOnStreamingConfig kKeepsTele = {.tele_always_on_streaming = true, .fusion_zoom_range = {2.5f, 5}};

// Wants the second camera in every frame that it sees.
struct Decider : MulticamAdaptiveStreamController, AdaptiveStreamController {
  struct Context : AdaptiveStreamContext {
    // Holds a reference, so the contexts of one Decider share its counters, and the Decider has to
    // outlive them.
    explicit Context(Decider& owner) : decider(owner) {}
    Status Process(Allocator&, const AdaptiveStreamInput& input, AdaptiveStreamOutput* output) override {
      // A dropped frame succeeds without a decision: the output and the counters stay as they
      // were.
      return input.is_frame_dropped ? OkStatus() : decider.Decide(output);
    }
    Decider& decider;
  };

  std::string GetName() const override { return "Decider"; }
  StatusOr<std::unique_ptr<AdaptiveStreamContext>> CreateContext(const AdaptiveStreamCamera&) override {
    return std::make_unique<Context>(*this);
  }
  Status Configure(const std::vector<AdaptiveStreamCamera>&) override { return OkStatus(); }
  Status Reset() override { return OkStatus(); }
  Status Process(Allocator&, const AdaptiveStreamInput& lead, const AdaptiveStreamInput* follower,
                 AdaptiveStreamOutput* output) override {
    follower_gain = follower != nullptr ? follower->analog_gain : 0;
    EXPECT_EQ(lead.camera_number, kWide);
    return Decide(output);
  }
  StatusOr<AlwaysOnStreamingConfig> GetAlwaysOnStreamingConfig() const override { return kKeepsTele; }
  AdaptiveStreamOutput GetLatestResult() const override { return {}; }

  // A call is counted before it can fail, a decision only afterwards. With an error as the
  // outcome, `calls` goes up while `decisions` and the output stay untouched. The number travels
  // in face_deblur_triggered, where GetDecision finds it.
  Status Decide(AdaptiveStreamOutput* output) {
    ++calls;
    RETURN_IF_ERROR(outcome);
    *output = {.turn_on_aux = true, .face_deblur_triggered = ++decisions, .fusion_deblur_log = {7}};
    return OkStatus();
  }

  int calls = 0;
  uint32_t decisions = 0;
  float follower_gain = 0;
  Status outcome;
};

class AdaptiveStreamNodesTest : public testing::Test {
 protected:
  SecondCameraVoter MakeVoter() { return SecondCameraVoter("test", votes_, phone_); }

  // Puts the state's bytes under its vendor tag, from which the nodes read it back, and numbers
  // the request one above the state's frame: frame 0 makes request 1.
  static RequestPayload MakeSettings(const MulticamState& state, uint8_t mode) {
    return MakeRequest(
        state.multicam_frame_number + 1,
        Settings()
            .With(rezaz_vendor_tags::kMulticamState, std::vector(state.bytes().begin(), state.bytes().end()))
            .With(rezaz_vendor_tags::kAdaptiveStreamRequest, mode)
            .metadata);
  }

  // What the results say: how many decisions there have been, or 0 for the default; -1 for a drop.
  static int GetDecision(const FedNode& fed, const OutputProxy& output) {
    const auto* const result = fed.Last<AdaptiveStreamResult>(output);
    if (result == nullptr) return -1;
    const auto metadata = result->GetMetadata();
    EXPECT_EQ(metadata->GetEntryData<int32_t>(rezaz_vendor_tags::kAdaptiveStreamDecision).size(), 3u);
    return metadata->GetEntryData<int32_t>(rezaz_vendor_tags::kAdaptiveStreamDecision)[2];
  }

  // Comes first because throttle_ is fetched from it while the members are being initialised.
  ThreeADevice device_;
  const std::shared_ptr<PowerThrottleController> throttle_ = *device_.GetController<PowerThrottleController>();
  const std::shared_ptr<Phone> phone_ = std::make_shared<Phone>();
  const std::shared_ptr<Votes> votes_ = std::make_shared<Votes>();
  const std::shared_ptr<Decider> decider_ = std::make_shared<Decider>();
  const std::shared_ptr<Allocator> allocator_ = std::make_shared<OutputAllocator>();
};

TEST_F(AdaptiveStreamNodesTest, EveryCameraOfARequestHearsOfIt) {
  // The rows build on one another, as decisions are numbered across the table: 1, then 2, then 2
  // again for the failure, then 3 and 4. After that the controller is not asked any more, and the
  // results are drops or the default.
  const struct {
    const char* name;
    uint32_t lead, follower;
    absl::flat_hash_set<uint32_t> active;
    float zoom;
    uint8_t mode;
    int wide, ultrawide;  // decisions; -2: no request, so no frame
    bool keeps_tele = false;
    Status outcome = OkStatus();
  } kRequests[] = {
      {"alone", kWide, kNone, {kWide}, 1.5f, 1, 1, -2},
      {"together", kWide, kUltraWide, {kWide, kUltraWide}, 1.5f, 1, 2, 2},
      {"a failure repeats the last", kWide, kUltraWide, {kWide, kUltraWide}, 2, 1, 2, 2, false, InternalError("")},
      {"where the tele can help", kWide, kTele, {kWide, kTele}, 3, 1, 3, -2, true},
      {"the ultra-wide goes to standby", kWide, kTele, {kWide, kTele, kUltraWide}, 3, 1, 4, -1, true},
      {"at other zoom ratios", kWide, kUltraWide, {kWide, kUltraWide}, 2.2f, 1, -1, -1},
      {"not wanted", kWide, kUltraWide, {kWide, kUltraWide}, 1, 0, -1, -1},
      {"the default", kWide, kUltraWide, {kWide, kUltraWide}, 1, 2, 0, 0},
      {"another lead", kUltraWide, kWide, {kWide, kUltraWide}, 0.9f, 1, -1, -1},
      {"a lead without a part", kTele, kWide, {kTele, kWide}, 5, 1, -1, -2},
  };
  const auto domain_of = [](uint32_t camera) { return std::make_shared<CameraTimeDomain>(camera); };
  // The tele has no entry, so it gets no result of its own, whether it leads or follows.
  const std::vector<MulticamAdaptiveStreamCameraConfig> cameras = {
      {.camera_id = phone_->wide, .attach_fusion_deblur_logs = true, .output_time_domain = domain_of(kWide)},
      {.camera_id = phone_->ultrawide, .output_time_domain = domain_of(kUltraWide)}};
  const auto node = std::make_shared<MulticamAdaptiveStreamNode>("adaptive_stream", cameras, decider_, throttle_,
                                                                 MakeVoter(), allocator_);
  FedNode fed(node);
  uint32_t number = 0;
  // Frames sent so far, drops included. By the end of the table these are 10 for the wide camera
  // and 7 for the ultra-wide, for which three rows have -2.
  size_t wide_frames = 0, ultrawide_frames = 0;
  for (const auto& request : kRequests) {
    SCOPED_TRACE(request.name);
    decider_->outcome = request.outcome;
    const MulticamState state = {.lead_camera_fov = request.lead == kWide ? 0 : 1,
                                 .lead_camera_id = request.lead,
                                 .zoom_ratio = request.zoom,
                                 .multicam_frame_number = number};
    // The state above has to be built before this line: both carry the same number, which goes up
    // here.
    fed.multicam_state = {request.lead, request.follower, number++, request.active};
    // After the increment `number` is 1 in the first pass alone, so only that frame names the
    // power mode kNormal. Decisions are still expected while the later ones say kUndefined.
    fed.Put(node->GetInput("request", MulticamRole::kLeader), MakeSettings(state, request.mode))
        .Put(node->GetInput("sensor_properties", MulticamRole::kFollower), MakeSensorProperties())
        .Advance(1, number == 1 ? PowerMode::kNormal : PowerMode::kUndefined);
    wide_frames += request.wide != -2;
    ultrawide_frames += request.ultrawide != -2;
    ASSERT_EQ(fed.Sent(node->adaptive_stream_result(kWide)).size(), wide_frames);
    ASSERT_EQ(fed.Sent(node->adaptive_stream_result(kUltraWide)).size(), ultrawide_frames);
    if (request.wide != -2) EXPECT_EQ(GetDecision(fed, node->adaptive_stream_result(kWide)), request.wide);
    if (request.ultrawide != -2) {
      EXPECT_EQ(GetDecision(fed, node->adaptive_stream_result(kUltraWide)), request.ultrawide);
    }
    // The tele's vote is checked only where the wide camera leads. It is then the last one on
    // record, valid at zoom 3 and withdrawn at the other ratios.
    if (request.lead != kWide) continue;
    EXPECT_EQ(votes_->votes.back().camera_id, kTele);
    EXPECT_EQ(!votes_->votes.back().invalidate, request.keeps_tele);
  }
  EXPECT_EQ(fed.Sent(node->fusion_deblur_log_data(kWide)).size(), wide_frames);
  // The first five rows, with the failed call among them.
  EXPECT_EQ(decider_->calls, 5);
  fed.graph.StopAll();
  EXPECT_TRUE(votes_->votes.empty());
}

TEST_F(AdaptiveStreamNodesTest, ACamerasOwnNodeAnswersEveryFrame) {
  const auto make_node = [&] {
    return std::make_shared<AdaptiveStreamNode>("adaptive_stream",
                                                AdaptiveStreamNodeSpec{.camera_id = phone_->wide, .attach_log = true},
                                                decider_, throttle_, MakeVoter(), allocator_);
  };
  const MulticamState state = {.lead_camera_id = kWide, .zoom_ratio = 1.5f};
  // Its frames use up decisions of the shared Decider, hence the reset below and a fresh node for
  // the table.
  const auto contract = make_node();
  ExpectAnswersEveryFrame(contract, {Feed(contract->request(), [&](int64_t) { return MakeSettings(state, 1); })});

  decider_->decisions = 0;
  const auto node = make_node();
  FedNode fed(node);
  // The drop at 2.2 takes no number, so zoom 3 gets 2 and the failure after it repeats 2. Mode 2
  // gives the default, 0, and mode 0 a drop.
  const struct {
    float zoom;
    uint8_t mode;
    int decision;
    Status outcome = OkStatus();
  } kRequests[] = {{1.5f, 1, 1}, {2.2f, 1, -1}, {3, 1, 2}, {3, 1, 2, InternalError("")}, {3, 2, 0}, {3, 0, -1}};
  for (const auto& request : kRequests) {
    SCOPED_TRACE(request.zoom);
    decider_->outcome = request.outcome;
    fed.Put(node->request(), MakeSettings({.lead_camera_id = kWide, .zoom_ratio = request.zoom}, request.mode))
        .Advance();
    EXPECT_EQ(GetDecision(fed, node->adaptive_stream_result()), request.decision);
  }

  // Cleared so that the withdrawal looked for below can only stem from the throttled frame. Its
  // zoom ratio and mode are those that brought decision 1 in the table.
  votes_->votes.clear();
  device_.throttle[ThrottleFeature::kAdaptiveStream] = ThrottleDecision::Bypass();
  fed.Put(node->request(), MakeSettings(state, 1)).Advance();
  EXPECT_THAT(votes_->votes, testing::Contains(testing::AllOf(testing::Field(&ActivationVote::camera_id, kUltraWide),
                                                              testing::Field(&ActivationVote::invalidate, true))));
}

TEST_F(AdaptiveStreamNodesTest, ACameraThatAPropertyKeepsStreamingHasOneVoteThatIsValidAndStays) {
  const platform::ScopedProperty forced("vendor.camera.debug.adaptive_stream_node_activate_cam_id", "4");
  using enum ActivationCameraRole;
  for (const auto& [role, rate] : {std::pair(kLead, 1u), std::pair(kFollower, 2u)}) {
    votes_->votes.clear();
    // `silent` is started without a role and must not vote, so the single vote expected below
    // covers both voters.
    SecondCameraVoter voter = MakeVoter(), silent = MakeVoter();
    EXPECT_TRUE(voter.Start(kKeepsTele, role).ok());
    EXPECT_TRUE(silent.Start(kKeepsTele, std::nullopt).ok());
    // One ratio outside the fusion range of kKeepsTele and one inside: neither may bring a second
    // vote or a withdrawal.
    for (const float zoom : {1.f, 3.f}) {
      const MulticamState state = {.lead_camera_id = kWide, .zoom_ratio = zoom};
      voter.Vote(phone_->wide, state, *MakeSettings(state, 1).request_metadata(), 1);
    }
    ASSERT_EQ(votes_->votes.size(), 1u);
    EXPECT_EQ(votes_->votes[0].role, role);
    EXPECT_EQ(votes_->votes[0].fps_decimation_factor, rate);
  }
  votes_->outcome = NotFoundError("no such camera");
  EXPECT_TRUE(MakeVoter().Start(kKeepsTele, kLead).ok()) << "the session would be refused";
}

TEST_F(AdaptiveStreamNodesTest, TheUltraWideFollowsASteadyTeleAtALowerRate) {
  const platform::ScopedProperty decimation("vendor.camera.debug.multicam.follower_decimation", "3");
  const auto node = std::make_shared<AlwaysOnStreamingNode>("always_on", phone_->tele,
                                                            AlwaysOnStreamingMode::kUltraWideAlwaysOn, votes_, phone_);
  FedNode fed(node);
  // The last number at which the node does not vote yet; each run takes the next one.
  uint32_t number = 29;
  const auto run = [&](int frame_ms, uint32_t lead = kTele, PowerMode mode = PowerMode::kUndefined) {
    votes_->votes.clear();
    const auto sensor = MakeSensorProperties();
    sensor->frame_duration = Milliseconds(frame_ms);
    const MulticamState state = {.current_camera_id = kTele, .lead_camera_id = lead, .multicam_frame_number = number++};
    fed.Put(node->request(), MakeSettings(state, 0)).Put(node->sensor_properties(), sensor).Advance(1, mode);
    // 0 stands for no vote, 99 for a withdrawal, and anything else is the decimation factor of the
    // last vote.
    return votes_->votes.empty()             ? 0u
           : votes_->votes.back().invalidate ? 99u
                                             : *votes_->votes.back().fps_decimation_factor;
  };
  EXPECT_EQ(run(100), 0u);  // too early in the session
  EXPECT_EQ(run(33, kWide), 0u);
  // The frame times are now 100, 33 and 33. The latest change is 0 and no rate has been voted for
  // yet, so the older jump does not count and the lower rate is chosen at once.
  EXPECT_EQ(run(33), 2u);
  EXPECT_EQ(votes_->votes.back().camera_id, kUltraWide);
  EXPECT_EQ(votes_->votes.back().zoom_range, std::pair(0.51f, 4.84f));
  // A change of 1 ms keeps the lower rate, and a rate that stays is not voted for again.
  EXPECT_EQ(run(34), 0u);
  // From 34 to 50 is 16 ms, just over 30 percent of 50, which is 15: back to the full rate.
  EXPECT_EQ(run(50), 1u);
  // With 34, 50 and 50 the older change still exceeds 5 ms, so the full rate stays. One more frame
  // of 50 pushes the 34 out, and the lower rate returns.
  EXPECT_EQ(run(50), 0u);
  EXPECT_EQ(run(50), 2u);
  EXPECT_EQ(run(50, kTele, PowerMode::kStandby), 99u);
  // Standby cleared the frame times, and a single new one cannot show a steady rate.
  EXPECT_EQ(run(50), 1u);
}

}  // namespace
}  // namespace rezaz
