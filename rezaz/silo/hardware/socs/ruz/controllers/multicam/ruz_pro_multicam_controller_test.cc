/*
 * Puts a RuzProMulticamController through sequences of requests on a test phone and checks which
 * camera leads and which follows. A session answers each zoom with a short string: the leader's
 * number, then a plus sign and the follower's, as in 3+2, and a slash with the decimation where
 * one is set. Tests change the session's streams, settings, 3A wishes or votes, or the shared
 * active_camera_count, and then ask again. A choice can depend on the zooms before it, so the
 * order of the calls within a test matters. Two tests also ask the controller directly which
 * cameras may take part in a session.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/multicam/ruz_pro_multicam_controller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "platform/android/properties.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/multicam/selection/st_3a_overwrite_convertor.h"
#include "rezaz/controllers/multicam/test_support/selection_session.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/utils/active_camera_count.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using platform::ScopedProperty;

HwlStreamInfo Raw(int32_t width, int32_t height) {
  HwlStreamInfo stream = Yuv(width, height);
  stream.format = HalPixelFormat::RAW10;
  return stream;
}

HwlStreamInfo Video(int32_t width, int32_t height) {
  HwlStreamInfo stream = Yuv(width, height);
  stream.use_case = rezaz_api::StreamUseCase::kVideoRecord;
  return stream;
}

// Ties the raw stream to one physical camera at the framework's request, in contrast to the
// streams of OfEach(), which stand for a logical stream spread over several cameras.
HwlStreamInfo PhysicalRaw(uint32_t camera, int32_t width, int32_t height) {
  HwlStreamInfo stream = Raw(width, height);
  stream.physical_camera_id = camera;
  stream.is_framework_physical_stream = true;
  return stream;
}

// Takes the stream by value, so the caller's one stays outside the group. The table of sessions
// below shows the difference: a plain physical stream of 2 shuts out 5, a grouped one does not.
HwlStreamInfo InGroup(HwlStreamInfo stream) {
  stream.group_id = 0;
  return stream;
}

class RuzProMulticam : public testing::Test {
 protected:
  // The count outlives the fixture, so it is put back here and not at the end of a test: an ASSERT
  // that returns early would otherwise leave two open cameras to the next test.
  ~RuzProMulticam() override { active_camera_count = 0; }

  std::shared_ptr<MulticamController> MakeController() {
    return std::make_shared<RuzProMulticamController>(phone_, std::vector<ClientPriority>());
  }

  // Uses one session for the whole list, so each zoom is judged with the history of those before
  // it.
  std::vector<std::string> ChooseAt(SelectionSession& session, const std::vector<float>& zoom_ratios) {
    std::vector<std::string> cameras;
    for (const float zoom : zoom_ratios) cameras.push_back(session.Choose(zoom));
    return cameras;
  }

  LogCapture log_{android::base::WARNING};
  const std::shared_ptr<SelectionPhone> phone_ = std::make_shared<SelectionPhone>();
  // Must stay below phone_: members are initialised in the order of their declaration, and
  // MakeController() already reads phone_ here.
  SelectionSession session_{MakeController(), *phone_};
};

TEST_F(RuzProMulticam, TheNextCameraStreamsBeforeItLeadsAndTheLastOneForAWhileAfter) {
  // The zooms lie close to the switch points. Camera 2 takes the lead from 3 between 0.99 and
  // 0.998, a little below 1, and 4 takes it from 2 between 4.8 and 4.84. Camera 2 already follows
  // at 0.7 and 4 at 2.2, well before each leads.
  const std::vector<float> zooms = {0.5, 0.69, 0.7, 0.99, 0.998, 1, 2, 2.2, 4.8, 4.84, 15.8, 15.9, 16};
  std::vector<std::string> cameras = {"3", "3", "3+2", "3+2", "2+3", "2", "2", "2+4", "2+4", "4+2", "4+2", "4", "4"};
  EXPECT_EQ(ChooseAt(session_, zooms), cameras);
  // The same session now zooms back out, and the same strings are expected in reverse: in a steady
  // zoom the switch points do not depend on the direction.
  std::ranges::reverse(cameras);
  EXPECT_EQ(ChooseAt(session_, {zooms.rbegin(), zooms.rend()}), cameras);

  // With a stream for camera 5 as well, it takes over from 2 between 1.9 and 2.05 and keeps the
  // lead until 4 has it at 4.9. It never pairs with 2 here, because both use one sensor; 4 joins
  // as the follower by zoom 3.
  session_.streams = OfEach({2, 3, 4, 5}, Yuv(1280, 960));
  ASSERT_OK(session_.Open());
  EXPECT_EQ(ChooseAt(session_, {0.7, 1, 1.9, 2.05, 3, 4.9, 5.9}),
            (std::vector<std::string>{"3+2", "2", "2", "5", "5+4", "4+5", "4"}));
  EXPECT_EQ(log_.text(), "");
}

TEST_F(RuzProMulticam, AtFullResolutionTheZoomStillDecides) {
  for (HwlStreamInfo& stream : session_.streams) stream.intended_for_max_resolution_mode = true;
  EXPECT_EQ(ChooseAt(session_, {1, 3, 6}), (std::vector<std::string>{"2", "2+4", "4+2"}));
}

TEST_F(RuzProMulticam, AFollowerRestsWhileTheZoomDoes) {
  std::string cameras;
  // Only the last of the 90 answers is kept. The test thus requires that the follower has gone by
  // then, but not after how many requests. The small step to 3.1 is enough to bring it back.
  for (int i = 0; i < 90; ++i) cameras = session_.Choose(3);
  EXPECT_EQ(cameras, "2");
  EXPECT_EQ(session_.Choose(3.1), "2+4");
}

TEST_F(RuzProMulticam, ToAndFroTheWiderCameraKeepsTheLead) {
  std::vector<std::string> cameras;
  // Swings across the switch point between 4.8 and 4.84. The second request, at 4.9, still gives
  // the lead to 4, as a single crossing would.
  for (int i = 0; i < 40; ++i) cameras.push_back(session_.Choose(i % 2 == 0 ? 4.8 : 4.9));
  EXPECT_EQ(cameras[1], "4+2");
  // The first ten answers may vary while the controller notices the swinging; from then on the
  // leader and follower must stay the same at both zooms.
  EXPECT_THAT(std::vector(cameras.begin() + 10, cameras.end()), testing::Each(cameras.back()));
  EXPECT_EQ(session_.Choose(0.7), "3+2") << "a wider camera takes over at once";
}

// Without the announcement, zoom 1.1 would give 2 alone and zoom 7 would give 4+2. With a target
// of 10, camera 4 follows from the start, and 2 keeps the lead until the target is reached, so
// there is one change of leader on the way.
TEST_F(RuzProMulticam, AnAnnouncedZoomBringsInItsLastCameraFromTheStart) {
  UpdateMetadataOrDie(tags::kToggleZoomRequest, uint8_t{1}, session_.settings.get());
  UpdateMetadataOrDie(tags::kToggleZoomTarget, 10.f, session_.settings.get());
  EXPECT_EQ(ChooseAt(session_, {1.1, 1.3, 2, 4, 7}), (std::vector<std::string>{"2+4", "2+4", "2+4", "2+4", "2+4"}));
  EXPECT_EQ(ChooseAt(session_, {10}), (std::vector<std::string>{"4+2"}));
}

// The wish to block the tele holds only up to a point: 2 leads at zoom 6, but 4 leads again at 9.
// The wish for macro needs a single open camera; with two open, the same zoom of 1.5 gives 2
// instead of 3. Forced macro needs no wish from 3A.
TEST_F(RuzProMulticam, ThreeAAndTheMacroSwitchHaveASay) {
  using enum St3aOverwrite;
  const struct {
    St3aOverwrite wish;
    AfMacroMode macro_mode;
    float zoom;
    std::string cameras;
    uint32_t open_cameras = 1;
  } kCases[] = {
      {kBlockTele, AfMacroMode::kDisabled, 6, "2+4"},        {kBlockTele, AfMacroMode::kDisabled, 9, "4+2"},
      {kBlockTele, AfMacroMode::kDisabled, 3, "2+4"},        {kWide, AfMacroMode::kDisabled, 0.7, "3+2"},
      {kUltraWide, AfMacroMode::kDisabled, 3, "3+2"},        {kNone, AfMacroMode::kForced, 3, "3"},
      {kUltraWideMacro, AfMacroMode::kAutoSwitch, 1.5, "3"}, {kUltraWideMacro, AfMacroMode::kAutoSwitch, 1.5, "2", 2},
      {kNone, AfMacroMode::kAutoSwitch, 1.5, "2"},
  };
  for (const auto& c : kCases) {
    // The three inputs are written afresh for every case, so none carries over from the case
    // before; the session and its zoom history do.
    session_.three_a.overwrite = c.wish;
    active_camera_count = c.open_cameras;
    UpdateMetadataOrDie(tags::kAfMacroMode, static_cast<uint8_t>(c.macro_mode), session_.settings.get());
    EXPECT_EQ(session_.Choose(c.zoom), c.cameras) << St3aOverwriteToString(c.wish) << " at " << c.zoom;
  }
  EXPECT_EQ(log_.text(), "");
}

TEST_F(RuzProMulticam, BesideAnotherOpenCameraOneStreamsAndNotTheTele) {
  // With one open camera, zoom 6 would give 4+2. A second open camera leaves no room for a
  // follower and moves the lead to 2, and the lead returns to 4 as soon as the count is back at 1.
  active_camera_count = 2;
  EXPECT_EQ(ChooseAt(session_, {6, 0.6, 9}), (std::vector<std::string>{"2", "3", "2"}));
  active_camera_count = 1;
  EXPECT_EQ(session_.Choose(9), "4+2");

  active_camera_count = 2;
  session_.streams = {PhysicalYuv(2), PhysicalYuv(4)};
  session_.roi_transformation_type = RoiTransformationType::kProportional;
  session_.request.requested_physical_cameras = {phone_->Camera(2), phone_->Camera(4)};
  ASSERT_OK(session_.Open());
  EXPECT_EQ(session_.Choose(1), "2");
  // Leaves 4 as the only camera that the request can be served from, which outweighs the rule
  // against the tele beside another open camera.
  session_.request.requested_physical_cameras = {phone_->Camera(4)};
  EXPECT_EQ(session_.Choose(1), "4") << "no other has a stream in the request";
  EXPECT_EQ(log_.text(), "");
}

// Asked-for cameras take the follower's place first. With 3 asked for, zoom 4 gives 2+3 instead of
// 2+4. With 2 and 3 asked for, both places are taken, so 2 still leads at zoom 8, where 4
// otherwise would. With three asked for, one has to go without, since two at most stream.
TEST_F(RuzProMulticam, CamerasWhosePicturesAreAskedForStreamWhateverTheZoom) {
  const struct {
    std::vector<uint32_t> asked;
    std::vector<std::string> cameras;  // at each of the zooms
  } kCases[] = {
      {{2}, {"3+2", "2", "2+4", "4+2", "4+2"}},
      {{3}, {"3+2", "2+3", "2+3", "4+3", "4+3"}},
      {{4}, {"3+4", "2+4", "2+4", "4+2", "4+2"}},
      {{2, 3}, {"3+2", "2+3", "2+3", "2+3", "2+3"}},
      {{3, 4}, {"3+4", "3+4", "3+4", "4+3", "4+3"}},
      {{2, 4}, {"3+2", "2+4", "2+4", "4+2", "4+2"}},  // neither shows as much as the first zoom
      {{2, 3, 4}, {"3+2", "2+3", "2+3", "4+2", "4+2"}},
      {{}, {"3+2", "2", "2+4", "4+2", "4+2"}},
  };
  for (const auto& c : kCases) {
    session_.request.requested_physical_cameras.clear();
    for (const uint32_t camera : c.asked) session_.request.requested_physical_cameras.insert(phone_->Camera(camera));
    ASSERT_OK(session_.Open());
    // The number of the case is the distance of c from the start of the table, which works only
    // while the loop takes c by reference.
    EXPECT_EQ(ChooseAt(session_, {0.7, 1.5, 4, 8, 10}), c.cameras) << "case " << &c - kCases;
  }
  EXPECT_EQ(log_.text(), "");
}

TEST_F(RuzProMulticam, PropertiesAndSessionsLockTheLead) {
  {
    const ScopedProperty lead("vendor.camera.debug.multicam.lead_cam", "Tele");
    const ScopedProperty follower("vendor.camera.debug.multicam.follower_cam", "Wide");
    const ScopedProperty decimation("vendor.camera.debug.multicam.follower_decimation", "2");
    EXPECT_EQ(session_.Choose(1), "4+2/2");
  }
  // Zoom 6 would otherwise give 4+2. The raw stream belongs to camera 2, so that camera must lead
  // at any zoom and has no follower.
  session_.streams.push_back(OfEach({2}, Raw(2560, 1920)).front());
  ASSERT_OK(session_.Open());
  EXPECT_EQ(session_.Choose(6), "2") << "raw pictures come from one camera";
  // Camera 5 shares the sensor of 2, which the raw stream has fixed as the leader. The two cannot
  // stream together, so the session is refused when it opens and not at a later request.
  session_.streams.push_back(PhysicalYuv(5));
  EXPECT_THAT(session_.Open(), StatusIs(StatusCode::kInvalidArgument, testing::HasSubstr("whose sensor the leading")));

  session_.streams = {OfEach({4}, Raw(2560, 1920))};
  ASSERT_OK(session_.Open());
  EXPECT_EQ(session_.Choose(1), "4") << "the only one with a stream";

  session_.streams = OfEach({2, 3, 4}, Yuv(640, 480));
  // Session parameters count when the session opens, so the mode is set before Open().
  UpdateMetadataOrDie(tags::kEisMode, 3, session_.session_params.get());
  ASSERT_OK(session_.Open());
  EXPECT_EQ(session_.Choose(9), "3") << "the strongest stabilisation needs the ultra-wide";
  EXPECT_EQ(log_.text(), "");
}

// Each case lists the cameras that remain for a session. Cameras 2 and 5 share a sensor, and most
// cases turn on which of them has to go: a physical stream of one shuts out the other, as do small
// pictures, video, video calls or a range of 30 to 60 frames a second for 5. Portrait scenes and
// bokeh drop 4 as well, though a physical stream of 4 keeps it in a portrait scene.
TEST_F(RuzProMulticam, SessionsLeaveOutCamerasThatDoNotSuitThem) {
  const auto controller = MakeController();
  const HwlStreamInfo large = Yuv(1920, 1080), small = Yuv(1280, 720);
  HwlStreamInfo call = large;
  call.use_case = rezaz_api::StreamUseCase::kVideoCall;
  // These helpers return setters that run later, in the loop, so they capture the arguments by
  // value; references would dangle by then.
  const auto scene = [](uint8_t mode) {
    return [=](CameraMetadata& m) { UpdateMetadataOrDie(ANDROID_CONTROL_SCENE_MODE, mode, &m); };
  };
  const auto fps = [](int32_t least, int32_t most) {
    return [=](CameraMetadata& m) {
      UpdateMetadataOrDie(ANDROID_CONTROL_AE_TARGET_FPS_RANGE, std::array{least, most}, &m);
    };
  };
  const auto bokeh = [](CameraMetadata& m) {
    UpdateMetadataOrDie(ANDROID_CONTROL_EXTENDED_SCENE_MODE, uint8_t{2}, &m);
  };
  const auto placeholders = [](CameraMetadata& m) {
    UpdateMetadataOrDie(rezaz_vendor_tags::kFirstPartyCamera, uint8_t{1}, &m);
    UpdateMetadataOrDie(rezaz_vendor_tags::kVuzivaz64Request, uint8_t{1}, &m);
  };
  const struct {
    std::string cameras;
    std::vector<HwlStreamInfo> logical_streams;
    std::vector<HwlStreamInfo> physical_streams = {};
    // The default does nothing but can be called. An empty std::function would throw when the loop
    // calls it.
    std::function<void(CameraMetadata&)> set = [](CameraMetadata&) {};
  } kCases[] = {
      {"2345", {large}},
      {"234", {small}},
      {"345", {small}, {PhysicalYuv(5)}},  // which has the sensor of 2
      {"234", {large}, {PhysicalYuv(2)}},
      {"2345", {large}, {PhysicalYuv(2), PhysicalYuv(5)}},
      {"2345", {large}, {InGroup(PhysicalYuv(2))}},
      {"345", {Video(1920, 1080)}, {PhysicalYuv(5)}},
      {"345", {large}, {PhysicalYuv(5)}, fps(30, 60)},
      {"2345", {large}, {PhysicalYuv(5)}, placeholders},  // which deliver nothing
      {"234", {large}, {}, fps(30, 60)},
      {"2345", {large}, {}, fps(60, 120)},
      {"234", {Video(1920, 1080)}},
      {"2345", {Video(1920, 1080), Raw(2560, 1920)}},
      {"234", {large, Raw(1280, 960)}},  // which the twin does not offer
      {"234", {large}, {PhysicalRaw(2, 2560, 1920)}},
      {"345", {large}, {PhysicalRaw(5, 2560, 1920)}},
      {"234", {large}, {PhysicalRaw(5, 1920, 1080)}},
      {"234", {large}, {PhysicalRaw(5, 2560, 1920), PhysicalRaw(2, 1920, 1080)}},
      {"234", {call}},
      {"23", {large}, {}, scene(ANDROID_CONTROL_SCENE_MODE_PORTRAIT)},
      {"234", {large}, {PhysicalYuv(4)}, scene(ANDROID_CONTROL_SCENE_MODE_PORTRAIT)},
      {"23", {large}, {PhysicalYuv(4)}, bokeh},
      {"4", {}, {PhysicalYuv(4)}},
  };
  for (const auto& c : kCases) {
    std::vector<HwlStreamInfo> streams = c.physical_streams;
    // One logical stream becomes four, one for each rear camera that could deliver it. The case
    // without logical streams therefore offers camera 4 alone.
    for (const HwlStreamInfo& stream : c.logical_streams)
      std::ranges::copy(OfEach({2, 3, 4, 5}, stream), std::back_inserter(streams));
    CameraMetadataImplementation session;
    c.set(session);
    // The set sorts the numbers and drops repeats, so the expected strings do not depend on the
    // order of the controller's answer.
    std::set<std::string> numbers;
    for (const CameraId& camera :
         controller->GetFovTransitionParticipants(phone_->Camera(0), &session, streams, nullptr)) {
      numbers.insert(std::to_string(NumberOf(camera)));
    }
    EXPECT_EQ(StrJoin(numbers, ""), c.cameras) << "case " << &c - kCases;
  }

  session_.streams.push_back(PhysicalYuv(4));
  // Bokeh leaves out 4 although a physical stream asks for it, as in the table above. A whole
  // session with that conflict does not open.
  bokeh(*session_.session_params);
  EXPECT_THAT(session_.Open(), StatusIs(StatusCode::kInvalidArgument, testing::HasSubstr("Cannot find ST camera")));
}

TEST_F(RuzProMulticam, ForcedCamerasAreThoseOfTheLogicalCamera) {
  LogCapture log;
  for (const char* mask : {"-1", "64"}) {  // the latter is only a front camera's, which leaves the rear ones as usual
    // The mask is set before the controller is made. -1 has every bit set, and 64 only bit 6.
    const ScopedProperty property("vendor.camera.debug.st_force_cameras", mask);
    const auto forced = MakeController()->GetFovTransitionParticipants(phone_->Camera(0), session_.session_params.get(),
                                                                       OfEach({2, 3, 4, 5}, Yuv(640, 480)), nullptr);
    EXPECT_THAT(forced, testing::IsSupersetOf({phone_->Camera(2), phone_->Camera(3), phone_->Camera(4)})) << mask;
  }
  EXPECT_THAT(log.text(), testing::HasSubstr("names no camera of Rear"));
}

// At zoom 1.5 camera 2 would stream alone. The active adaptive stream adds 3 as the follower, and
// throttling that feature takes it away again.
TEST_F(RuzProMulticam, TheAdaptiveStreamKeepsTheUltraWideAsItsNodeMay) {
  const auto controller = MakeController();
  SelectionSession session(controller, *phone_);
  UpdateMetadataOrDie(tags::kAdaptiveStreamRequest, uint8_t{1}, session.settings.get());
  session.adaptive_stream.active = true;
  EXPECT_EQ(session.Choose(1.5), "2+3");
  session.throttled = {ThrottleFeature::kAdaptiveStream};
  EXPECT_EQ(session.Choose(1.5), "2");

  // The feature is still throttled, so the context itself asks for nothing. Camera 3 can now come
  // only from this vote, given to the controller directly, which the next request must not clear
  // away.
  ASSERT_OK(controller->SetActivationVote({.camera_id = 3,
                                           .client_id = ActivationVoteClientId::kAdaptiveStream,
                                           .framework_request_id = 1000,
                                           .role = ActivationCameraRole::kFollower}));
  EXPECT_EQ(session.Choose(1.5), "2+3") << "the context withdraws only its own vote";
}

TEST_F(RuzProMulticam, ThreeAMayVoteItself) {
  // Has to precede MakeController(), so that the property is in place when the controller is
  // built.
  const ScopedProperty voting("vendor.camera.debug.multicam.enable_3a_voting_interface", "true");
  SelectionSession session(MakeController(), *phone_);
  UpdateMetadataOrDie(tags::kFirstPartyCamera, uint8_t{1}, session.session_params.get());
  const auto set_macro = [&](AfMacroMode mode) {
    UpdateMetadataOrDie(tags::kAfMacroMode, static_cast<uint8_t>(mode), session.settings.get());
  };
  set_macro(AfMacroMode::kAutoSwitch);
  const ActivationVote no_tele = {
      .camera_id = 4, .client_id = ActivationVoteClientId::k3ARestriction, .role = ActivationCameraRole::kNonLead};
  session.three_a.votes = {no_tele};
  EXPECT_EQ(session.Choose(6), "2+4");
  EXPECT_EQ(session.Choose(9), "4+2") << "so far 3A has no say";
  EXPECT_EQ(session.Choose(6), "2+4");

  // In this mode the macro vote brings in 3 with 2 as its follower, where the overwrite in the
  // earlier test gave 3 alone. The vote counts only while the setting allows macro: with it
  // disabled the same vote changes nothing, and forced macro works without a vote.
  session.three_a.votes = {{.camera_id = 3, .client_id = ActivationVoteClientId::kMacroMode}};
  EXPECT_EQ(session.Choose(1.5), "3+2");
  set_macro(AfMacroMode::kDisabled);
  EXPECT_EQ(session.Choose(1.5), "2");
  session.three_a.votes = {};
  set_macro(AfMacroMode::kForced);
  EXPECT_EQ(session.Choose(1.5), "3+2");
  EXPECT_EQ(log_.text(), "");
}

TEST_F(RuzProMulticam, WhateverIsAskedForOneCameraLeadsAndAtMostOneOtherStreams) {
  for (const char* const votes : {"false", "true"}) {
    const ScopedProperty voting("vendor.camera.debug.multicam.enable_3a_voting_interface", votes);
    SelectionSession session(MakeController(), *phone_);
    session.streams = OfEach({2, 3, 4, 5}, Yuv(1280, 960));
    // The fixed seed makes each run produce the same requests, so the request number in a failure
    // message is enough to find it again.
    std::mt19937 random(5);
    const auto any_of = [&](uint32_t count) { return static_cast<uint32_t>(random() % count); };
    const auto set = [&](uint32_t tag, auto value) { UpdateMetadataOrDie(tag, value, session.settings.get()); };
    float zoom = 1;
    for (int i = 0; i < 5000; ++i) {
      // In one request of three the zoom moves by a factor between a half and two, in steps of a
      // tenth of an octave; the clamp keeps it between 0.5 and 16.
      if (any_of(3) == 0) zoom = std::clamp(zoom * std::exp2((any_of(21) - 10.f) / 10), 0.5f, 16.f);
      // Now and then it jumps instead, to a value between 0.5 and about 14.9, whatever it was
      // before.
      if (any_of(20) == 0) zoom = 0.5f * std::exp2(any_of(50) / 10.f);
      // Twelve of the forty values change one input; with the other 28 the request differs from
      // the last one in its zoom at most. Changes stay in force, so unusual combinations build up.
      switch (any_of(40)) {
        case 0: set(tags::kToggleZoomRequest, static_cast<uint8_t>(any_of(2))); break;
        case 1: set(tags::kToggleZoomTarget, 0.5f + any_of(16)); break;
        case 2: set(tags::kAfMacroMode, static_cast<uint8_t>(any_of(3))); break;
        case 3: set(tags::kAdaptiveStreamRequest, static_cast<uint8_t>(any_of(3))); break;
        case 4: set(tags::kCaptureState, static_cast<uint8_t>(any_of(4))); break;
        case 5: session.three_a.overwrite = static_cast<St3aOverwrite>(any_of(14)); break;
        case 6: session.adaptive_stream.active = any_of(2) == 1; break;
        case 7: active_camera_count = 1 + any_of(2); break;
        case 8: session.throttled = {static_cast<ThrottleFeature>(any_of(34))}; break;
        case 9:
          // Both draws can give the same camera, so one or two are asked for, and 2 and 5 can be
          // asked for together although they share a sensor.
          session.request.requested_physical_cameras = {phone_->Camera(2 + any_of(4)), phone_->Camera(2 + any_of(4))};
          break;
        case 10: session.request.requested_physical_cameras.clear(); break;
        case 11:
          session.three_a.votes = {{.camera_id = 2 + any_of(4),
                                    .client_id = static_cast<ActivationVoteClientId>(7 + any_of(2)),
                                    .role = static_cast<ActivationCameraRole>(any_of(5))}};
          break;
      }
      const std::string cameras = session.Choose(zoom);
      const size_t most = active_camera_count == 2 ? 1 : 2;
      // One digit for each camera and a plus sign between them: one character with two open
      // cameras, three at most otherwise. An empty answer fails too, because its first character
      // is then the terminating null, which is no digit.
      ASSERT_TRUE(std::isdigit(cameras[0]) && cameras.size() <= 2 * most - 1) << cameras << ", request " << i;
      ASSERT_FALSE(cameras == "2+5" || cameras == "5+2") << "one sensor, request " << i;
    }
  }
}

}  // namespace
}  // namespace rezaz
