/*
 * Runs whole camera sessions against the modelled hardware behind Machine, disturbs them with
 * flushes, refused commands, a standby, a stalled link or a second camera, and checks that good
 * pictures come afterwards. A WatchedSession submits requests and counts the good ones, Take turns
 * that count into the yield of one batch, and ExpectAllGivenBack inspects the driver once the last
 * session is closed. Machine is one object shared by all sessions, so a fault that is set has to
 * be cleared before a stream is expected to be good. Further tests compare brightness with
 * exposure or with an injected raw file, and count buffer commands.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <fstream>
#include <functional>
#include <iterator>
#include <thread>
#include <utility>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "host/test_support/tablet_devices.h"
#include "platform/imaging_driver/machine.h"
#include "platform/imaging_driver/models/csi.h"
#include "platform/imaging_driver/models/sensor.h"
#include "platform/imaging_driver/pacer.h"
#include "platform/test_support/rounds.h"

namespace host {
namespace {

using android::OK;
using imaging_driver::Machine;

constexpr char kSensor[] = "sensor-gorlan-rear";

// Copies tag and value into the returned function, which can thus outlive this call. The type of
// value is the one Set sees, which is why a caller spells out uint8_t for a byte entry.
std::function<void(hal::CaptureRequest&)> With(uint32_t tag, auto value) {
  return [=](hal::CaptureRequest& request) { request.settings->Set(tag, value); };
}

// Automatic exposure must be off, or the exposure time and sensitivity of the request are ignored.
// With the frame duration equal to the exposure, four requests of 800 ms keep the sensor busy for
// about 3.2 s.
void SetExposure(hal::CaptureRequest& request, int64_t nanoseconds) {
  request.settings->Set<uint8_t>(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_OFF);
  request.settings->Set<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME, nanoseconds);
  request.settings->Set<int64_t>(ANDROID_SENSOR_FRAME_DURATION, nanoseconds);
  request.settings->Set<int32_t>(ANDROID_SENSOR_SENSITIVITY, 100);
}

// Returns how many of count new requests ended well. It first waits for the earlier requests,
// since one that ended after good_before was read would be counted as one of these.
int Take(WatchedSession& session, int count) {
  session.WaitUntilAllEnded();
  const int good_before = session.counts().good;
  for (int i = 0; i < count; ++i) EXPECT_EQ(session.Submit(), OK);
  session.WaitUntilAllEnded();
  return session.counts().good - good_before;
}

// After the last close.
void ExpectAllGivenBack() {
  // Power, votes and partitions are read only when the driver has come to rest. A wait that fails
  // ends this function here, but not the test that called it.
  ASSERT_TRUE(imaging_driver::WaitUntilIdle());
  Machine& machine = Machine::Get();
  for (const char* const device : kStreamDevices) EXPECT_FALSE(machine.node(device).IsPowered()) << device;
  // A clock family without a vote and one with a vote of zero both pass.
  for (const int clock_family : {0, 1, 2, 3}) EXPECT_EQ(machine.votes().VotedFrequency(clock_family).value_or(0), 0);
  // Taking a partition is the probe: any number but 1 means that lower ones are still held. It is
  // released again so that the next call starts from the same state.
  const int32_t partition = machine.partitions().Take();
  EXPECT_EQ(partition, 1) << "those of the cache before it are still taken";
  machine.partitions().Release(partition);
}

class FrontEndTest : public testing::Test {
 protected:
  // The temporal denoise, whose align step awaits what the front end has promised, runs too.
  std::vector<hal::Stream> Streams(uint32_t camera = 0) { return tablet_.MakeStreams(camera, {"yuv:640x480,preview"}); }

  LoadedDevice tablet_;
};

TEST_F(FrontEndTest, ALostRequestCostsNoOther) {
  WatchedSession session(tablet_.camera(0), Streams());
  // Makes a loss in which one block refuses its commands during a single request. The inner
  // function holds block by value, because it runs after this call has returned.
  const auto refused_by = [&](const char* block) {
    return [&session, block] {
      for (const uint32_t command : {QMIS_CMD_ID_REGISTER_IO, QMIS_CMD_ID_TRANSACTION_SUBMIT})
        Machine::Get().FailCommand(block, command, -EIO);
      session.Submit();
      session.WaitUntilAllEnded();
      // The faults are lifted only after the request has ended. Lifted earlier, they could miss
      // it; left in place, they would also hit the pictures that Take expects to be good.
      for (const uint32_t command : {QMIS_CMD_ID_REGISTER_IO, QMIS_CMD_ID_TRANSACTION_SUBMIT})
        Machine::Get().FailCommand(block, command, 0, 0);
    };
  };
  const std::pair<const char*, std::function<void()>> kLosses[] = {
      {"flush",
       [&] {
         session.Submit();
         session.Flush();
       }},
      {"flush of long exposures",
       [&] {
         // Four exposures of 0.8 s each cannot be over when the flush follows at once, so it has
         // to end frames that are waiting or being exposed.
         for (int i = 0; i < 4; ++i) session.Submit([](auto& request) { SetExposure(request, 800'000'000); });
         session.Flush();
       }},
      {"refused control",
       [&] { session.Submit(With(ANDROID_TONEMAP_MODE, uint8_t{ANDROID_TONEMAP_MODE_GAMMA_VALUE})); }},
      {"refused by the receiver", refused_by("csi")},
      {"refused by the pre-processor", refused_by("ipp")},
      {"refused by the statistics engine", refused_by("z3aa")},
  };
  for (const auto& [name, lose] : kLosses) {
    SCOPED_TRACE(name);
    // Each kind of loss starts on newly configured streams. The "first" loss therefore meets a
    // stream that has given no picture yet, the "later" one a stream that has just given four.
    ASSERT_EQ(session.Configure(Streams()), OK);
    for (const char* when : {"first", "later"}) {
      lose();
      EXPECT_EQ(Take(session, 4), 4) << when;
    }
  }
  session.Close();
  ExpectAllGivenBack();
  // Warnings about the losses themselves are accepted here. Only those that mention a barrier or a
  // DEADLINE fail the test.
  for (const std::string& warning : tablet_.warnings().Take())
    EXPECT_FALSE(warning.find("barrier") != warning.npos || warning.find("DEADLINE") != warning.npos) << warning;
}

// Each command that a stream needs is refused once. Its own requests may fail, and the next stream is good.
TEST_F(FrontEndTest, ARefusedCommandIsOutlived) {
  // The number of commands granted before the refusal grows as 0, 1, 3, 7, 15 with a step of 2,
  // and as 0, 1, 9, 73 with a step of 8, so the slower sanitized build makes fewer rounds.
  constexpr int kStep = platform::kSanitized ? 8 : 2;
  WatchedSession session(tablet_.camera(0), Streams());
  for (const char* device : {kSensor, "csi", "pdp", "ipp", "z3aa"}) {
    for (const uint32_t command :
         {QMIS_CMD_ID_DEVICE_ENABLE, QMIS_CMD_ID_REGISTER_IO, QMIS_CMD_ID_TRANSACTION_SUBMIT}) {
      // Has no bound of its own: it ends at the first round in which the stream issued no more
      // than granted commands, so that the refusal was never reached.
      for (int granted = 0;; granted = kStep * granted + 1) {
        SCOPED_TRACE(testing::Message() << device << " command " << command << " after " << granted);
        const int before = Machine::Get().CommandCount(device, command);
        Machine::Get().node(device).faults().FailCommand(command, -EIO, 1, granted);
        // The refusal may already strike while configuring, and then there is no stream to submit
        // to. The result is deliberately not asserted.
        if (session.Configure(Streams()) == OK) {
          for (int i = 0; i < 2; ++i) EXPECT_EQ(session.Submit(), OK);
          session.WaitUntilAllEnded();
        }
        session.Close();
        // Read after the close, so that commands sent while closing count too. With granted at 3,
        // a difference of 4 or more means that the fourth command was issued and refused.
        const bool was_refused = Machine::Get().CommandCount(device, command) - before > granted;
        // In the last round the fault is still pending, and would otherwise strike the good stream
        // that is opened next.
        Machine::Get().FailCommand(device, command, 0, 0);
        session.Reopen();
        EXPECT_EQ(Take(session, 2), 2);
        if (!was_refused) break;
      }
    }
  }
  session.Close();  // which reports what was lost
  tablet_.warnings().Take();
}

TEST_F(FrontEndTest, AnOpeningThatARefusedVoteEndsHoldsNoClock) {
  Machine& machine = Machine::Get();
  WatchedSession session(tablet_.camera(0), Streams(), {.may_be_refused = true});
  session.Close();
  WatchedSession other_session(tablet_.camera(1), Streams(1));
  bool was_refused = true;
  // Goes up one by one, so each vote of an opening and its close is refused in turn. If the two
  // send five votes, the rounds with 0 to 4 granted meet a refusal and the one with 5 is the last.
  for (int granted = 0; was_refused; ++granted) {
    SCOPED_TRACE(granted);
    const int before = machine.CommandCount("dpm", QMIS_CMD_ID_UPDATE_QOS);
    machine.node("dpm").faults().FailCommand(QMIS_CMD_ID_UPDATE_QOS, -EIO, 1, granted);
    session.Reopen();
    session.Close();
    was_refused = machine.CommandCount("dpm", QMIS_CMD_ID_UPDATE_QOS) - before > granted;
    machine.FailCommand("dpm", QMIS_CMD_ID_UPDATE_QOS, 0, 0);
    // The second camera must work although the opening before it failed part of the way. Clocks
    // and power are checked only after its close, when no session is open.
    other_session.Reopen();
    EXPECT_EQ(Take(other_session, 1), 1);
    other_session.Close();  // which gives back what the first could not
    ExpectAllGivenBack();
  }
  tablet_.warnings().Take();
}

TEST_F(FrontEndTest, PicturesReturnAfterAStandbyWithTheirOwnSettings) {
  constexpr uint32_t kDpmMode = 0x83000005;
  constexpr int32_t kNormal = 0, kStandby = 4;
  const auto session = tablet_.Open(0, {"yuv:640x480,preview"});
  double last_luma = 0;
  for (int round = 0; round < platform::Rounds(20); ++round) {
    session->watched().Submit(With(kDpmMode, kStandby));
    session->watched().WaitUntilAllEnded();
    // Also at the first request, which no node has seen a frame before.
    EXPECT_THAT(tablet_.warnings().Take(), testing::Each(testing::HasSubstr("dropped"))) << "round " << round;
    // The sensor may run on for a while after the request has ended, so its state is asked for
    // only when the driver is idle.
    ASSERT_TRUE(imaging_driver::WaitUntilIdle());
    EXPECT_FALSE(Machine::Get().model<imaging_driver::SensorModel>(kSensor).streaming()) << "round " << round;
    // The exposure changes in each round, so a picture made with the settings from before the
    // standby would show the wrong brightness.
    const bool is_long = round % 2 == 0;
    session->SetExposure(is_long ? 8'000'000 : 2'000'000);
    const Photo photo =
        session->Take([&](int, hal::CaptureRequest& request) { request.settings->Set(kDpmMode, kNormal); });
    EXPECT_NEAR(photo.Get<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME), is_long ? 8'000'000 : 2'000'000, 50'000);
    const double luma = MeasurePatch(photo.image(), ChartPatchArea(kMidGreyPatch)).luma;
    // Compares with the round before and stores the new value in the same step. Long rounds must
    // be brighter by more than 20 and short ones darker by as much; round 0 is a long one and
    // compares with 0.
    EXPECT_GT((luma - std::exchange(last_luma, luma)) * (is_long ? 1 : -1), 20) << "round " << round;
  }
  session->watched().Close();  // which reports what was lost
  tablet_.warnings().Take();
}

TEST_F(FrontEndTest, ASecondCameraCostsTheFirstLittleAndAllIsGivenBack) {
  // Runs with either camera closing first, since what they share must outlast whichever goes
  // before the other.
  for (const int first_to_close : {0, 1}) {
    // Both sessions are made at once, but the second is closed before the first starts to stream,
    // so that its opening can fall into the middle of the stream.
    WatchedSession sessions[] = {{tablet_.camera(0), Streams(0)}, {tablet_.camera(1), Streams(1)}};
    sessions[1].Close();
    EXPECT_EQ(Take(sessions[0], 3), 3);
    const int good_before = sessions[0].counts().good;
    // Opens the second camera on a thread of its own while this one keeps submitting to the first.
    // Each thread uses only its own session until the join.
    std::jthread opening([&] {
      sessions[1].Reopen();
      EXPECT_EQ(Take(sessions[1], 3), 3);
    });
    for (int i = 0; i < 40; ++i) EXPECT_EQ(sessions[0].Submit(), OK);
    opening.join();
    sessions[0].WaitUntilAllEnded();
    // Of the 40 requests made during the opening, up to ten may be lost.
    EXPECT_GE(sessions[0].counts().good - good_before, 30);
    // First a flush and then a close of one camera, and after each the other still has to deliver
    // all of its three pictures.
    sessions[first_to_close].Flush();
    EXPECT_EQ(Take(sessions[1 - first_to_close], 3), 3);
    sessions[first_to_close].Close();
    EXPECT_EQ(Take(sessions[1 - first_to_close], 3), 3);
    sessions[1 - first_to_close].Close();
    ExpectAllGivenBack();
  }
  tablet_.warnings().Take();
}

TEST(FrontEndPacingTest, AFlushRightAfterARequestEndsItWhereverItFalls) {
  LoadedDevice tablet(kTablet, {"vendor.camera.sim.pacing=real"});
  WatchedSession session(tablet.camera(0), tablet.MakeStreams(0, {"yuv:640x480,preview"}));
  for (int round = 0; round < platform::Rounds(100); ++round) {
    ASSERT_EQ(session.Submit(), OK);
    // Every third round flushes at once, the others after up to 39 ms, so that the flush meets the
    // request at different stages of its way through the pipeline.
    if (round % 3 != 0) std::this_thread::sleep_for(std::chrono::milliseconds(round % 40));
    session.Flush();
    // In nine rounds of ten the next request directly follows a flush. The tenth checks that
    // pictures still come and then configures anew.
    if (round % 10 == 9) {
      EXPECT_GT(Take(session, 6), 0);  // In real time a busy computer loses some.
      ASSERT_EQ(session.Configure(tablet.MakeStreams(0, {"yuv:640x480,preview"})), OK);
    }
  }
  session.Close();  // which reports what was lost
  tablet.warnings().Take();
}

TEST(FrontEndRecoveryTest, PicturesReturnAfterAStallOfTheReceiver) {
  LoadedDevice tablet(
      kTablet,
      {"vendor.camera.debug.enable_front_end_recovery=true", "vendor.camera.debug.enable_hang_detection=true",
       "vendor.camera.debug.isp_fe_event_watchdog=true", "vendor.camera.debug.qmis_event_watchdog_enable.Csi=true"});
  WatchedSession session(tablet.camera(0), tablet.MakeStreams(0, {"yuv:640x480,preview"}));
  // The link stalls once soon after the start and once after a longer run, and the same session
  // has to recover from both.
  for (const int frame : {5, platform::Rounds(200)}) {
    EXPECT_EQ(Take(session, frame), frame);
    const int good_before = session.counts().good;
    Machine::Get().model<imaging_driver::CsiModel>("csi").StallLink(0);
    for (int i = 0; i < 60; ++i) EXPECT_EQ(session.Submit(), OK);
    session.WaitUntilAllEnded();
    // At least 44 of the 60 requests must succeed, so detection and recovery together may cost 16.
    // After that, none of the next five may be lost.
    EXPECT_GE(session.counts().good - good_before, 60 - 16);
    EXPECT_EQ(Take(session, 5), 5);
  }
  tablet.warnings().Tolerate("[CPA]");  // what was lost, which may be reported after the close
  session.Close();
  tablet.warnings().Take();
}

// Exposures alternate between 5 and 10 ms, so a raw picture, a processed one or a histogram taken
// from a neighbouring frame would be off by a factor of two, far beyond the tolerance of 5%.
TEST(FrontEndPicturesTest, RawPictureAndStatisticsOfARequestAreOfOneSensorFrame) {
  constexpr uint32_t kHistogramLuma = 0x80000000;
  constexpr Area kCentre = {0.4, 0.4, 0.2, 0.2};
  constexpr double kBlackLevel = 64;
  // Without what mixes frames or changes their brightness.
  LoadedDevice tablet(kTablet, {"vendor.camera.sim.scene=grey", "vendor.camera.debug.force_tnr_on=false",
                                "vendor.camera.debug.local_tone_mapping_controller_v1.mode=0"});
  const auto session = tablet.Open(0, {"raw16", "yuv:640x480"});
  session->SetExposure();
  // A straight tone curve from (0, 0) to (1, 1) keeps the processed picture proportional to the
  // exposure, which the division further down relies on.
  session->Set({"android.tonemap.mode=0", "android.tonemap.curveRed=0,0,1,1", "android.tonemap.curveGreen=0,0,1,1",
                "android.tonemap.curveBlue=0,0,1,1"});
  const auto alternate = [](int index, hal::CaptureRequest& request) {
    request.settings->Set<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME, index % 2 == 0 ? 5'000'000 : 10'000'000);
  };
  std::array<double, 3> first = {};  // for each nanosecond of exposure
  // The sensor runs on between the series, so that the first request of each comes late.
  for (int series = 0; series < platform::Rounds(5); ++series) {
    for (const Photo& photo : session->TakeSeries(6, alternate)) {
      const auto histogram = photo.result->Get<int32_t>(kHistogramLuma);
      double sum = 0, count = 0;
      // Gives the mean luma in bins, each taken at its centre: counts of 1 and 3 in the first two
      // bins make (0.5 + 4.5) / 4 = 1.25.
      for (size_t bin = 0; bin < histogram.size(); ++bin) sum += (bin + 0.5) * histogram[bin], count += histogram[bin];
      // The black level is an offset that does not grow with the exposure, so it has to go from
      // the raw value before that is divided by the time.
      const double levels[] = {MeasurePatch(photo.image(0), kCentre).green - kBlackLevel,
                               MeasurePatch(photo.image(1), kCentre).green, sum / count};
      for (size_t i = 0; i < std::size(levels); ++i) {
        const double level = levels[i] / photo.Get<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME);
        // Zero stands for not yet measured. The very first photo sets the reference, and the later
        // ones of all series are held against it.
        if (first[i] == 0) first[i] = level;
        EXPECT_NEAR(level / first[i], 1, 0.05) << "frame " << photo.number << ", " << i;
      }
    }
  }
}

TEST(FrontEndPicturesTest, ASteadyStreamReusesItsImages) {
  LoadedDevice tablet;
  WatchedSession session(tablet.camera(0), tablet.MakeStreams(0, {"yuv:1920x1080,preview", "yuv:640x480"}));
  constexpr int kFrames = 60;
  // Returns a total since the machine began to count, not the share of these frames, so a caller
  // needs the difference of two calls.
  const auto count_buffers = [&session] {
    for (int i = 0; i < kFrames; ++i) EXPECT_EQ(session.Submit(), OK);
    int buffers = 0;
    for (const char* const device : kStreamDevices) {
      for (const uint32_t command : {QMIS_CMD_ID_BUFFER_ALLOCATE, QMIS_CMD_ID_BUFFER_ENROLL})
        buffers += Machine::Get().CommandCount(device, command);
    }
    return buffers;
  };
  // The first batch fills the pools. The second may add fewer than six buffers to that total,
  // where a stream that did not reuse its images would add at least one for each of 60 frames.
  const int buffers = count_buffers();
  EXPECT_GT(buffers, 0);
  // A busy computer can have more frames under way at once than ever before, and then needs an image more.
  EXPECT_LT(count_buffers() - buffers, kFrames / 10);
  session.WaitUntilAllEnded();
}

// Four pixels are in five bytes: the high bits of each, then the low ones.
std::string PackRaw10(const Image& picture) {
  std::string packed;
  // Samples 4, 9, 14 and 1023 become the bytes 1, 2, 3, 255 and then 0xE4, whose bit pairs hold 0,
  // 1, 2 and 3 from the lowest up. An incomplete group at the end is dropped.
  for (size_t i = 0; i + 3 < picture.samples.size(); i += 4) {
    int low_bits = 0;
    for (size_t k = 0; k < 4; ++k) {
      packed += static_cast<char>(picture.samples[i + k] >> 2);
      low_bits |= (picture.samples[i + k] & 3) << 2 * k;
    }
    packed += static_cast<char>(low_bits);
  }
  return packed;
}

TEST(RawInjectionTest, AFileStandsForTheSensorsFrameInTheRequestsThatNameItAndABadOneInNone) {
  constexpr char kPath[] = "vendor.camera.debug.csi_rdma_bayer_raw_injection_image_path0";
  constexpr int kBlackLevel = 64;
  LoadedDevice tablet(kTablet, {"vendor.camera.sim.scene=grey", "vendor.camera.debug.force_tnr_on=false",
                                "vendor.camera.debug.local_tone_mapping_controller_v1.mode=0",
                                "vendor.camera.debug.z3a_network.isp_input.csi_rdma_injection=true"});
  const auto open = [&] {
    auto session = tablet.Open(0, {"raw16", "yuv:640x480"});
    session->SetExposure();
    session->Set({"android.tonemap.mode=0", "android.tonemap.curveRed=0,0,1,1", "android.tonemap.curveGreen=0,0,1,1",
                  "android.tonemap.curveBlue=0,0,1,1"});
    return session;
  };
  auto session = open();
  const Photo plain = session->Take();
  Image dimmed = plain.image(0);
  const double raw_level = MeasurePatch(dimmed).green, level = MeasurePatch(plain.image(1)).green;
  // Halves the light but keeps the black level, as (s - 64) / 2 + 64 equals (s + 64) / 2: a sample
  // of 264, which is 200 above black, becomes 164, which is 100 above.
  for (uint16_t& sample : dimmed.samples) sample = (sample + kBlackLevel) / 2;
  const std::string good = testing::TempDir() + "dimmed.raw", cut = testing::TempDir() + "cut.raw";
  // The stream is a temporary, so the file is complete and closed at the end of the statement,
  // before a request names it.
  std::ofstream(good) << PackRaw10(dimmed);
  std::ofstream(cut) << PackRaw10(dimmed).substr(1);

  // The property is set only while this one request is taken. An injected file changes the
  // processed picture alone; the raw output must stay at the level of the sensor.
  const auto expect_brightness = [&](const std::string& path, double brightness) {
    const platform::ScopedProperty property(kPath, path);
    const Photo photo = session->Take();
    EXPECT_NEAR(MeasurePatch(photo.image(1)).green / level, brightness, 0.03) << path;
    EXPECT_NEAR(MeasurePatch(photo.image(0)).green, raw_level, 1) << path;
  };
  // A file that is missing, one that is a byte short and one that never ends. A good file goes
  // before each, so that a leftover of it would show as brightness 0.5 instead of 1.
  for (const std::string& bad : {std::string("/nowhere.raw"), cut, std::string("/dev/zero")}) {
    expect_brightness(good, 0.5);
    expect_brightness(bad, 1);
    EXPECT_THAT(tablet.warnings().Take(), testing::ElementsAre(testing::HasSubstr(bad)));
  }
  // The old session has to go first: the assignment alone would open the new one while the old one
  // still existed.
  session.reset();
  session = open();
  expect_brightness(good, 0.5);  // the sensor's first frame
}

}  // namespace
}  // namespace host
