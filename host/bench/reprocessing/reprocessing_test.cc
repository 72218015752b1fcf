#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "platform/imaging_driver/machine.h"

namespace host {
namespace {

using android::OK;

enum StreamId : int32_t { kRaw, kYuv, kJpegPhoto, kInput };

constexpr uint32_t kMulticamStateTag = 0x83000000;  // of a result: which camera took the frame, among others
constexpr size_t kCameraInState = 4;

struct Capture {
  Photo photo;
  hal::StreamBuffer raw;
};

// In which sixty-fourth of the width. It runs below the patches.
int FindMovingSquare(const Image& image) {
  constexpr int kSlices = 64;
  std::vector<double> lumas;
  for (int i = 0; i < kSlices; ++i) {
    lumas.push_back(MeasurePatch(image, {static_cast<double>(i) / kSlices, 0.85, 1. / kSlices, 0.02}).luma);
  }
  return static_cast<int>(std::ranges::max_element(lumas) - lumas.begin());
}

class Reprocessing : public testing::Test {
 protected:
  Reprocessing() {
    SessionOptions options;
    options.on_result = [this](const hal::CaptureResult& result, auto) {
      for (const hal::StreamBuffer& buffer : result.output_buffers) {
        if (buffer.stream_id == kRaw) last_raw_ = buffer;
      }
    };
    streams_ = bench_.MakeStreams(0, {"raw10:1280x960", "yuv:640x480", "jpeg:640x480"});
    streams_.push_back(streams_[kRaw]);
    streams_.back().id = kInput;
    streams_.back().stream_type = hal::StreamType::kInput;
    session_ = std::make_unique<PhotoSession>(bench_.camera(0), streams_, options, bench_.warnings());
    session_->SetExposure();
  }

  static void KeepOutputs(hal::CaptureRequest& request, std::vector<int32_t> streams) {
    std::erase_if(request.output_buffers,
                  [&](const hal::StreamBuffer& buffer) { return std::ranges::count(streams, buffer.stream_id) == 0; });
  }

  // The raw buffer stays as it is until the next call.
  Capture TakeRaw() {
    Photo photo = session_->Take([](int, auto& request) { KeepOutputs(request, {kRaw, kYuv}); });
    return {std::move(photo), last_raw_};
  }
  Photo TakeYuv(int frames) {
    auto photos = session_->TakeSeries(frames, [](int, auto& request) { KeepOutputs(request, {kYuv}); });
    return std::move(photos.back());
  }

  static void SendBack(const Capture& capture, hal::CaptureRequest& request) {
    request.settings->Append(capture.photo.result->GetRawCameraMetadata());
    KeepOutputs(request, {kJpegPhoto});
    request.input_buffers = {capture.raw};
    request.input_buffers[0].stream_id = kInput;
  }
  Photo Develop(const Capture& capture) {
    return session_->Take([&](int, auto& request) { SendBack(capture, request); });
  }

  LoadedDevice bench_{kBench, {"vendor.camera.sim.texture=0"}};
  hal::StreamBuffer last_raw_;
  std::vector<hal::Stream> streams_;
  std::unique_ptr<PhotoSession> session_;
};

TEST_F(Reprocessing, AFrameThatComesBackShowsItsOwnMoment) {
  TakeYuv(4);
  const Capture capture = TakeRaw();
  const Photo later = TakeYuv(12);
  const Photo developed = Develop(capture);
  EXPECT_EQ(developed.shutter_ns, capture.photo.shutter_ns);
  EXPECT_EQ(developed.Get<int64_t>(ANDROID_SENSOR_TIMESTAMP), capture.photo.Get<int64_t>(ANDROID_SENSOR_TIMESTAMP));
  EXPECT_EQ(developed.Get<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME),
            capture.photo.Get<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME));

  const Image picture = developed.image(kJpegPhoto), streamed = capture.photo.image(kYuv);
  EXPECT_EQ(FindMovingSquare(picture), FindMovingSquare(streamed));
  EXPECT_GT(std::abs(FindMovingSquare(later.image(kYuv)) - FindMovingSquare(streamed)), 2);
  for (const int patch : {kRedPatch, kGreenPatch, kBluePatch, kWhitePatch, kMidGreyPatch}) {
    const Patch now = MeasurePatch(picture, ChartPatchArea(patch)),
                then = MeasurePatch(streamed, ChartPatchArea(patch));
    EXPECT_NEAR(now.red, then.red, 8) << patch;
    EXPECT_NEAR(now.green, then.green, 8) << patch;
    EXPECT_NEAR(now.blue, then.blue, 8) << patch;
  }
  EXPECT_EQ(Develop(capture).image(kJpegPhoto).width, 640) << "a second time";
}

// Half of its noise lies below black.
TEST_F(Reprocessing, ADarkThingKeepsItsColourInDimLight) {
  bench_.SetProperty("vendor.camera.sim.lux", "5");
  session_->SetExposure(50'000'000, 6400);
  TakeYuv(4);
  const Capture capture = TakeRaw();
  const Patch then = MeasurePatch(capture.photo.image(kYuv), ChartPatchArea(kBlackPatch)),
              now = MeasurePatch(Develop(capture).image(kJpegPhoto), ChartPatchArea(kBlackPatch));
  EXPECT_NEAR(now.red - now.green, then.red - then.green, 8);
  EXPECT_NEAR(now.blue - now.green, then.blue - then.green, 8);
}

TEST_F(Reprocessing, ABadRequestFailsAlone) {
  TakeYuv(3);
  const Capture capture = TakeRaw();
  const Photo unsaved = TakeYuv(1);
  bench_.warnings().Tolerate("reprocessing_fetcher drops frame");
  bench_.warnings().Tolerate("InjectRequest");
  bench_.warnings().Tolerate("reported to upper layer as dropped");
  bench_.warnings().Tolerate("Errors of camera 0");
  const auto state = capture.photo.result->Get<uint8_t>(kMulticamStateTag);
  ASSERT_GT(state.size(), kCameraInState);
  const std::vector<uint8_t> whole(state.begin(), state.end()), cut(state.begin(), state.end() - 1);
  std::vector<uint8_t> of_another = whole;
  of_another[kCameraInState] = 77;
  const int64_t unsaved_time = unsaved.Get<int64_t>(ANDROID_SENSOR_TIMESTAMP);

  WatchedSession& watched = session_->watched();
  struct Case {
    const char* what;
    bool is_refused;  // at once, rather than answered with an error
    std::function<void(hal::HalCameraMetadata&)> spoil;
  };
  const Case cases[] = {
      {"unknown time", false, [](auto& settings) { settings.template Set<int64_t>(ANDROID_SENSOR_TIMESTAMP, 5); }},
      {"frame without raw", false,
       [&](auto& settings) { settings.template Set<int64_t>(ANDROID_SENSOR_TIMESTAMP, unsaved_time); }},
      {"no time", false, [](auto& settings) { settings.Erase(ANDROID_SENSOR_TIMESTAMP); }},
      {"no state", true, [](auto& settings) { settings.Erase(kMulticamStateTag); }},
      {"half a state", true, [&](auto& settings) { settings.template Set<uint8_t>(kMulticamStateTag, cut); }},
      {"foreign camera", true, [&](auto& settings) { settings.template Set<uint8_t>(kMulticamStateTag, of_another); }},
      {"no zoom ratio", true, [](auto& settings) { settings.Erase(ANDROID_CONTROL_ZOOM_RATIO); }},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.what);
    const WatchedSession::Counts before = watched.counts();
    const android::status_t status = watched.Submit([&](hal::CaptureRequest& request) {
      SendBack(capture, request);
      each.spoil(*request.settings);
    });
    EXPECT_EQ(status != OK, each.is_refused);
    watched.WaitUntilAllEnded();
    EXPECT_EQ(watched.counts().good, before.good);
    EXPECT_EQ(Develop(capture).Get<int64_t>(ANDROID_SENSOR_TIMESTAMP),
              capture.photo.Get<int64_t>(ANDROID_SENSOR_TIMESTAMP));
  }
}

// Nothing follows that would notice.
TEST_F(Reprocessing, AnInterruptThatIsLostMeanwhileCostsNoPicture) {
  TakeYuv(3);
  const Capture capture = TakeRaw();
  bench_.warnings().Tolerate("has ended without the interrupt");
  bench_.SetProperty("vendor.camera.sim.timeout_scale", "10");
  imaging_driver::Machine::Get().HoldEvent("itp", 0xA1);
  EXPECT_EQ(Develop(capture).shutter_ns, capture.photo.shutter_ns);
}

TEST_F(Reprocessing, NothingIsDevelopedWhereThatIsSwitchedOff) {
  bench_.warnings().Tolerate("Errors of camera 0");
  bench_.SetProperty("vendor.camera.debug.enable_raw_reprocessing", "false");
  WatchedSession& watched = session_->watched();
  ASSERT_EQ(watched.Configure(streams_), OK);
  const Capture capture = TakeRaw();
  EXPECT_NE(watched.Submit([&](hal::CaptureRequest& request) { SendBack(capture, request); }), OK);
  EXPECT_THAT(bench_.warnings().Take(), testing::Contains(testing::HasSubstr("No reprocessing subgraph configured")));
  EXPECT_EQ(TakeYuv(1).image(kYuv).width, 640);
}

TEST_F(Reprocessing, EveryRequestEndsWhenAFlushMeetsFramesThatComeBack) {
  TakeYuv(3);
  const Capture capture = TakeRaw();
  bench_.warnings().Tolerate("");  // the drivers report the frames that are cut off
  WatchedSession& watched = session_->watched();
  for (int round = 0; round < 4; ++round) {
    for (int i = 0; i < 3 + round; ++i) {
      ASSERT_EQ(watched.Submit([&](hal::CaptureRequest& request) {
        i % 2 == 0 ? SendBack(capture, request) : KeepOutputs(request, {kYuv});
      }),
                OK);
    }
    watched.Flush();
  }
  EXPECT_EQ(watched.counts().ended, watched.counts().accepted);
  EXPECT_EQ(Develop(capture).shutter_ns, capture.photo.shutter_ns);
}

}  // namespace
}  // namespace host
