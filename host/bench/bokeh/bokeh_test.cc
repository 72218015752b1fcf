#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <future>
#include <string>
#include <vector>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"

namespace host {
namespace {

struct Look {
  Patch subject;          // the middle of the face
  int steepest_step = 0;  // between neighbouring pixels of the checker at the side
};

Look Measure(const Image& image) {
  const Area face = MeasureFace(image);
  EXPECT_GT(face.width, 0.1);
  Look look = {MeasurePatch(
      image, {face.left + 0.4 * face.width, face.top + 0.4 * face.height, 0.2 * face.width, 0.2 * face.height})};
  for (int y = 0; y < image.height; ++y) {
    for (int x = 1; x < image.width / 5; ++x) {
      look.steepest_step = std::max(look.steepest_step, std::abs(image.At(x, y, 1) - image.At(x - 1, y, 1)));
    }
  }
  return look;
}

void ExpectBlurredBehindTheSubject(const Image& image, const Image& plain) {
  const Look look = Measure(image);
  const Look expected = Measure(plain);
  EXPECT_NEAR(look.subject.red, expected.subject.red, 4);
  EXPECT_NEAR(look.subject.green, expected.subject.green, 4);
  EXPECT_NEAR(look.subject.blue, expected.subject.blue, 4);
  EXPECT_LE(2 * look.steepest_step, expected.steepest_step);
}

constexpr char kFirstParty[] = "0x83000081=1";

struct Session {
  uint32_t camera;
  std::vector<std::string> streams;
  std::vector<std::string> settings;
};
const Session kPortrait = {2,
                           {"yuv:640x480,preview", "jpeg:1280x960"},
                           {kFirstParty, "android.control.sceneMode=3", "android.control.extendedSceneMode=64"}};
const Session kVideo = {
    0, {"yuv:640x480,preview", "yuv:1280x720,video"}, {kFirstParty, "android.control.extendedSceneMode=2"}};

class BokehTest : public testing::Test {
 protected:
  // The ultra-wide camera loses a frame when it joins.
  BokehTest() { bench_.warnings().TolerateLostFrames(); }

  std::vector<Photo> Take(const Session& kind) {
    const auto session = bench_.Open(kind.camera, kind.streams, {.settings = kind.settings});
    session->SetExposure();
    session->Skip(8);
    return session->TakeSeries(3);
  }
  static void ExpectBlurred(const std::vector<Photo>& photos, const std::vector<Photo>& plain) {
    for (const Photo& photo : photos) {
      for (const int stream : {0, 1}) {
        ExpectBlurredBehindTheSubject(photo.image(stream), plain.back().image(stream));
      }
    }
  }

  LoadedDevice bench_{kBench, {"vendor.camera.sim.scene=portrait"}};
};

TEST_F(BokehTest, PortraitsAndVideosAreSharpOnABlurredGroundInEverySession) {
  for (const Session& kind : {kPortrait, kVideo}) {
    SCOPED_TRACE(kind.settings.back());
    const std::vector<Photo> plain = Take({kind.camera, kind.streams, {kFirstParty}});
    for (int session = 0; session < 2; ++session) ExpectBlurred(Take(kind), plain);
  }
}

// Two cameras at once are too much to denoise, so software gets the image pipe's own pictures.
TEST_F(BokehTest, AVideoStaysBlurredBesideTheFrontCamera) {
  const std::vector<Photo> plain = Take({kVideo.camera, kVideo.streams, {kFirstParty}});
  const auto rear = bench_.Open(kVideo.camera, kVideo.streams, {.settings = kVideo.settings});
  rear->SetExposure();
  rear->Skip(2);
  bench_.warnings().Tolerate("Wait to add camera");  // whose turn comes between two requests, within half a second
  auto opening =
      std::async(std::launch::async, [this] { return bench_.Open(1, {"yuv:320x240"}, {.settings = {kFirstParty}}); });
  while (opening.wait_for(std::chrono::seconds(0)) != std::future_status::ready) rear->Skip(1);
  const auto front = opening.get();
  rear->Skip(8);  // The blur fades in.
  ExpectBlurred(rear->TakeSeries(3), plain);
}

// The application fills such a stream by reprocessing, so no stream says what shape the camera's picture has.
TEST_F(BokehTest, APortraitNeedsNoStreamBesideAReprocessedStill) {
  constexpr int64_t kReprocessedStill = 0x10000;
  std::vector<hal::Stream> streams = bench_.MakeStreams(kPortrait.camera, {"jpeg:1280x960"});
  streams.front().use_case = kReprocessedStill;
  WatchedSession session(bench_.camera(kPortrait.camera), streams, {.settings = kPortrait.settings});
  EXPECT_EQ(session.Submit(), android::OK);
  session.WaitUntilAllEnded();
  EXPECT_EQ(session.counts().good, 1);
}

}  // namespace
}  // namespace host
