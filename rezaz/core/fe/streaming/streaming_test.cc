/*
 * Streams requests through the simulated camera and checks that what comes back belongs to the
 * right request, that a lost frame harms no other, that two cameras do not disturb each other, and
 * that pictures return after the receiver fails. Exposures alternate while the scene stays the
 * same, so the brightness of a result gives away the request it was exposed for. Stream() produces
 * the results and CountCompleteResults() judges them. The tests close their cameras before they
 * ask whether a block still has power.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <deque>

#include "platform/android/properties.h"
#include "platform/imaging_driver/models/csi.h"
#include "platform/imaging_driver/pacer.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/fe/streaming/streaming_camera_test_util.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using Request = StreamingCamera::Request;
using Result = StreamingCamera::Result;
using testing::ContainsRegex;
using testing::Not;

constexpr double kShortExposure = 8;  // ms

// Exposures alternate by a factor of 2. `before` is told the number of each request within the call.
std::vector<Result> Stream(StreamingCamera& camera, int requests, size_t in_flight,
                           const std::function<void(int)>& before = {}) {
  std::vector<Result> results;
  std::deque<int64_t> pending;
  for (int i = 0; i < requests; ++i) {
    if (before) before(i);
    pending.push_back(camera.Send({.exposure_ms = kShortExposure * (1 + i % 2)}));
    // Waits for the oldest frame as soon as `in_flight` are pending, and for all that remain after
    // the last request. With 4 requests and 2 in flight, one result is taken after each of the
    // second and third requests, and two after the fourth.
    while (pending.size() >= (i + 1 < requests ? in_flight : 1)) {
      results.push_back(camera.Wait(pending.front()));
      pending.pop_front();
    }
  }
  return results;
}

// Whatever is delivered shows the exposure of its own request. The first two results are the reference.
int CountCompleteResults(const std::vector<Result>& results) {
  // Without a complete reference there is nothing to compare with. The count of 0 then fails the
  // caller's expectation, and no empty level is read below.
  if (!results.at(0).complete() || !results.at(1).complete()) return 0;
  // Luma does not have to follow the exposure in proportion, so it only has to be clearly brighter
  // here. Below, each luma is compared with the reference of the same exposure.
  EXPECT_GT(*results[1].luma, *results[0].luma * 1.15);
  for (size_t i = 0; i < results.size(); ++i) {
    SCOPED_TRACE(i);
    const Result& result = results[i];
    // With 8 ms as the reference, a result of 16 ms has the factor 2 and may be off by 0.1; a
    // level taken from its neighbour would give 1 and fail. A result that came without sensor
    // properties has an exposure of 0, so any level above 0 in it fails.
    const double factor = result.exposure_ms / results[0].exposure_ms;
    for (const auto level : {&Result::raw, &Result::processed, &Result::statistics}) {
      if (result.*level) EXPECT_NEAR(*(result.*level) / *(results[0].*level), factor, 0.05 * factor);
    }
    if (result.luma) EXPECT_NEAR(*result.luma / *results[i % 2].luma, 1, 0.05);
  }
  return std::ranges::count_if(results, &Result::complete);
}

TEST(StreamingTest, PicturesAndStatisticsOfARequestComeFromOneFrame) {
  const Tablet tablet;
  for (const size_t in_flight : {1, 4}) {
    const LogCapture warnings(in_flight > 1 ? android::base::WARNING
                                            : android::base::ERROR);  // late requests skip frames
    {
      StreamingCamera camera(tablet, {.pyramids = in_flight > 1});
      EXPECT_EQ(CountCompleteResults(Stream(camera, 12, in_flight)), 12);
      // The next request names no mode and thereby brings the camera back to Normal, so the stream
      // after it covers a restart within one session.
      EXPECT_FALSE(camera.Take({.mode = PowerMode::kStandby}).raw);
      EXPECT_EQ(CountCompleteResults(Stream(camera, 4, in_flight)), 4);
    }
    EXPECT_FALSE(tablet.IsAnyBlockPowered());
    EXPECT_EQ(warnings.text(), "");
  }
}

TEST(StreamingTest, ALostRequestCostsNoOther) {
  const Tablet tablet;
  const auto with_tonemap = [](uint8_t mode) {
    const auto settings = MakeFrontEndSettings();
    UpdateMetadataOrDie(ANDROID_TONEMAP_MODE, mode, settings.get());
    return Request{.settings = settings};
  };
  const auto refused = [&](StreamingCamera& camera, const char* block) {
    // Sets how many of the next commands of both kinds fail on the block. Since a frame may not
    // use up both, fail(0) withdraws the rest before the next frame, and Take() has waited for the
    // result by then.
    const auto fail = [&](int times) {
      for (const uint32_t command : {QMIS_CMD_ID_REGISTER_IO, QMIS_CMD_ID_TRANSACTION_SUBMIT})
        tablet.machine().FailCommand(block, command, -EIO, times);
    };
    fail(1);
    const Result result = camera.Take({});
    fail(0);
    return result;
  };
  const std::pair<const char*, std::function<Result(StreamingCamera&)>> kLosses[] = {
      {"flush",
       [](StreamingCamera& camera) {
         camera.Send({});
         camera.Send({});
         // Flush() returns once this last frame is answered, so the wait after it only fetches the
         // result.
         const int64_t last = camera.Send({});
         camera.Flush();
         return camera.Wait(last);
       }},
      {"no exposure", [](StreamingCamera& camera) { return camera.Take({.exposure_lost = true}); }},
      {"no buffer",
       [](StreamingCamera& camera) {
         // Aims at the next allocation, whatever number of calls went before.
         camera.raw_stream().failing_call = camera.raw_stream().calls + 1;
         return camera.Take({});
       }},
      {"no controls",
       [](StreamingCamera& camera) {
         return camera.Take({.settings = std::make_shared<CameraMetadataImplementation>()});
       }},
      {"refused control",
       [&](StreamingCamera& camera) { return camera.Take(with_tonemap(ANDROID_TONEMAP_MODE_GAMMA_VALUE)); }},
      {"refused by the receiver", [&](StreamingCamera& camera) { return refused(camera, "csi"); }},
      {"refused by the pre-processor", [&](StreamingCamera& camera) { return refused(camera, "ipp"); }},
  };
  for (const auto& [name, lose] : kLosses) {
    SCOPED_TRACE(name);
    const LogCapture log(android::base::WARNING);
    {
      StreamingCamera camera(tablet, {});
      // The first round loses the frame that brings the camera out of standby, the later one a
      // frame in the middle of a session. Each time the very next request has to be complete.
      for (const char* when : {"first", "later"}) {
        EXPECT_FALSE(lose(camera).complete()) << when;
        EXPECT_TRUE(camera.Take({}).complete()) << when;
        EXPECT_EQ(CountCompleteResults(Stream(camera, 2, 2)), 2) << when << "\n" << log.text();
      }
    }
    EXPECT_FALSE(tablet.IsAnyBlockPowered());
    // A lost frame has to be answered by its error. If it came back only because some wait ran
    // out, the counts above could still be right, but the log would show it.
    EXPECT_THAT(log.text(), Not(ContainsRegex("DEADLINE|[Tt]ime ?out")));
  }
}

TEST(StreamingTest, TwoCamerasKeepTheirSizesAndOutliveEachOther) {
  const Tablet tablet;
  for (const int first_to_close : {0, 1}) {
    std::optional<StreamingCamera> cameras[2];
    cameras[0].emplace(tablet, StreamingCamera::Options{.size = {640, 480}});
    EXPECT_EQ(CountCompleteResults(Stream(*cameras[0], 2, 2)), 2);
    cameras[1].emplace(tablet, StreamingCamera::Options{.position = CameraPosition::kFront});
    // Were the sizes equal, the comparison of `raw_size` below could not tell the cameras apart.
    ASSERT_NE(cameras[0]->sensor_size(), cameras[1]->sensor_size());
    for (const int camera : {1, 0}) {
      const std::vector<Result> results = Stream(*cameras[camera], 4, 2);
      EXPECT_EQ(CountCompleteResults(results), 4);
      EXPECT_EQ(results[0].raw_size, cameras[camera]->sensor_size());
    }
    // The one that stays must go on streaming although its neighbour has gone through standby.
    // Power is checked only after both are closed, in either order.
    cameras[first_to_close].reset();
    EXPECT_EQ(CountCompleteResults(Stream(*cameras[1 - first_to_close], 4, 2)), 4);
    cameras[1 - first_to_close].reset();
    EXPECT_FALSE(tablet.IsAnyBlockPowered());
  }
}

// The properties are declared before the tablet, so they are set when its device context is
// created and last until it is gone.
class RecoveryTest : public testing::Test {
 protected:
  // Counts over the whole life of the tablet, across cameras, so the tests compare with a count
  // taken beforehand.
  int CountResets() const { return tablet_.machine().CommandCount("z3aa", QMIS_CMD_ID_DEVICE_RESET); }
  void StallReceiver() const { tablet_.machine().model<imaging_driver::CsiModel>("csi").StallLink(0); }

  const platform::ScopedProperty properties_[4] = {{"vendor.camera.debug.enable_front_end_recovery", "true"},
                                                   {"vendor.camera.debug.enable_hang_detection", "true"},
                                                   {"vendor.camera.debug.isp_fe_event_watchdog", "true"},
                                                   {"vendor.camera.debug.qmis_event_watchdog_enable.Csi", "true"}};
  const Tablet tablet_;
};

TEST_F(RecoveryTest, PicturesReturnAfterAStallOfTheReceiver) {
  for (const int in_flight : {1, 8}) {
    const int resets = CountResets();
    StreamingCamera camera(tablet_, {.pyramids = in_flight > 1});
    // One in flight means 10 requests with a stall before request 5, and at least 9 must be
    // complete. Eight in flight means 24 requests with a stall before request 12, and at least 16
    // must be. So at most as many frames as can be under way may be lost, at the price of a single
    // reset.
    const std::vector<Result> results = Stream(camera, 2 * in_flight + 8, in_flight, [&](int request) {
      if (request == in_flight + 4) StallReceiver();
    });
    EXPECT_GE(CountCompleteResults(results), in_flight + 8);
    EXPECT_TRUE(results.back().complete());
    EXPECT_EQ(CountResets(), resets + 1);
  }
}

TEST_F(RecoveryTest, TenInOneSessionAndACloseInTheLast) {
  constexpr uint32_t kElasticBufferOverflow = 0x540;
  {
    StreamingCamera camera(tablet_, {});
    for (int recovery = 0; recovery < 10; ++recovery) {
      const int resets = CountResets();
      // Each round starts with two fresh reference frames, so a recovery that left the camera
      // unusable makes the next round count 0. The interrupt comes before request 4 is sent, while
      // up to two earlier frames are pending, and may cost three of the eight.
      const std::vector<Result> results = Stream(camera, 8, 3, [&](int request) {
        if (request == 4) tablet_.RaiseInterrupt("csi", kElasticBufferOverflow);
      });
      EXPECT_GE(CountCompleteResults(results), 8 - 3);
      EXPECT_EQ(CountResets(), resets + 1);
    }
    // Nobody waits for this frame: the camera is destroyed right after the interrupt, so its flush
    // and its way into standby meet the recovery. The blocks still have to lose their power.
    camera.Send({});
    tablet_.RaiseInterrupt("csi", kElasticBufferOverflow);
  }
  EXPECT_FALSE(tablet_.IsAnyBlockPowered());
}

}  // namespace
}  // namespace rezaz
