// What leaves the tablet's rear camera: pictures at every zoom, JPEG and UltraHDR files, and a video.

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <cmath>
#include <cstdio>

#include "host/request_settings.h"
#include "host/test_support/camera_host_fixture.h"
#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "platform/android/utils.h"
#include "platform/imaging_driver/machine.h"
#include "platform/thread/mutex.h"

namespace host {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

double LumaPsnr(const Image& a, const Image& b) {
  double sum = 0;
  for (int y = 0; y < a.height; ++y) {
    for (int x = 0; x < a.width; ++x) sum += std::pow(a.Luma(x, y) - b.Luma(x, y), 2);
  }
  return 10 * std::log10(255. * 255 * a.width * a.height / sum);
}

std::string Exiftool(const std::string& file, const std::string& arguments) {
  const std::string in = testing::TempDir() + "photo.jpg", out = testing::TempDir() + "exiftool.out";
  CHECK(android::base::WriteStringToFile(file, in));
  EXPECT_EQ(std::system(fmt::format("exiftool {} '{}' > '{}'", arguments, in, out).c_str()), 0);
  std::string text;
  CHECK(android::base::ReadFileToString(out, &text));
  return text;
}

// The sRGB colour of one in Display P3.
Patch P3ToSrgb(const Patch& p3) {
  const auto light = [](double code) { return std::pow((code / 255 + 0.055) / 1.055, 2.4); };
  const auto code = [](double light) { return 255 * (1.055 * std::pow(std::max(light, 0.), 1 / 2.4) - 0.055); };
  const double red = light(p3.red), green = light(p3.green), blue = light(p3.blue);
  return {.red = code(1.2249 * red - 0.2247 * green),
          .green = code(-0.0420 * red + 1.0419 * green),
          .blue = code(-0.0197 * red - 0.0786 * green + 1.0979 * blue)};
}

class EitherCompressor : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(InHardware, EitherCompressor, testing::Values("true", "false"));

TEST_P(EitherCompressor, AJpegShowsThePictureAndTellsOfItsRequest) {
  LoadedDevice tablet(kTablet, {std::string("vendor.camera.debug.enable_hw_jpeg_encoding=") + GetParam()});
  const auto session = tablet.Open(0, {"yuv:720x480", "jpeg:720x480"});  // no multiple of a stride
  session->SetExposure();
  session->Set({"android.jpeg.quality=95", "android.jpeg.orientation=90", "android.jpeg.thumbnailSize=320,240",
                "android.jpeg.gpsCoordinates=48.5,-11.25,520"});
  const Photo photo = session->Take();
  const std::string& file = photo.files.at(1);
  EXPECT_TRUE(file.ends_with("\xFF\xD9"));
  EXPECT_GT(LumaPsnr(photo.image(0), photo.image(1)), 30);
  EXPECT_EQ(Exiftool(file, "-n -T -Orientation -GPSLatitude -GPSLongitude -GPSAltitude"), "6\t48.5\t-11.25\t520\n");
  EXPECT_NEAR(std::stod(Exiftool(file, "-n -T -ExposureTime")), photo.Get<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME) / 1e9,
              1e-7);
  EXPECT_EQ(std::stoi(Exiftool(file, "-n -T -ISO")),
            photo.Get<int32_t>(ANDROID_SENSOR_SENSITIVITY) *
                photo.Get<int32_t>(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST) / 100);
  EXPECT_EQ(DecodeImage(Exiftool(file, "-b -ThumbnailImage")).width, 320);
}

TEST_P(EitherCompressor, APhotoBesideAWideColourPreviewShowsTheSameColours) {
  LoadedDevice tablet(kTablet, {std::string("vendor.camera.debug.enable_hw_jpeg_encoding=") + GetParam()});
  const auto take_red = [&](const char* wide, std::string_view profile) {
    std::vector<hal::Stream> streams = tablet.MakeStreams(0, {"yuv:640x480,preview", "jpeg:640x480"});
    streams[0].format = android::ui::PixelFormat::IMPLEMENTATION_DEFINED;  // as a window's
    PhotoSession session(tablet.camera(0), std::move(streams),
                         {.settings = {std::string("com.vorivu.rezaz.WideColorPreview=") + wide}}, tablet.warnings());
    session.SetExposure();
    const Photo photo = session.Take();
    EXPECT_EQ(Exiftool(photo.files.at(1), "-T -ProfileDescription"), profile);
    return MeasurePatch(photo.image(1), ChartPatchArea(kRedPatch));
  };
  const Patch plain = take_red("0", "sRGB IEC61966-2.1\n");
  const Patch wide = P3ToSrgb(take_red("1", "Display P3\n"));
  EXPECT_NEAR(wide.red, plain.red, 5);
  EXPECT_NEAR(wide.green, plain.green, 5);
  EXPECT_NEAR(wide.blue, plain.blue, 5);
}

// A JPEG that is made of such a picture later names the same colours.
TEST(Streams, APictureBesideAWideColourPreviewIsMarkedWithItsColours) {
  using android::ui::Dataspace;
  constexpr Dataspace kDisplayP3{0x88A0000};
  LoadedDevice tablet;
  for (const std::string other : {"yuv:640x480", "yuv:640x480,video"}) {
    hal::StreamConfiguration config = {.streams =
                                           tablet.MakeStreams(0, {"yuv:640x480,preview", "yuv:1280x720", other})};
    config.streams[0].format = android::ui::PixelFormat::IMPLEMENTATION_DEFINED;
    std::string error;
    config.session_params = ParseSettings(std::vector<std::string>{"com.vorivu.rezaz.WideColorPreview=1"}, &error);
    const auto session = tablet.camera(0).Open([](auto) {}, [](const auto&) {});
    ASSERT_EQ(session->ConfigureStreams(config), android::OK) << error;
    std::vector<hal::HalStream> streams;
    ASSERT_EQ(session->hwl()->GetConfiguredHalStream(0, &streams), android::OK);
    EXPECT_EQ(streams.at(1).override_data_space == kDisplayP3, other == "yuv:640x480") << other;
  }
}

TEST(Video, HasItsColoursBesideAWideColourPreview) {
  LoadedDevice tablet;
  const auto take = [&](const char* wide) {
    std::vector<hal::Stream> streams = tablet.MakeStreams(0, {"yuv:640x480,preview", "yuv:640x480,video"});
    for (hal::Stream& stream : streams) stream.format = android::ui::PixelFormat::IMPLEMENTATION_DEFINED;
    PhotoSession session(tablet.camera(0), std::move(streams),
                         {.settings = {std::string("com.vorivu.rezaz.WideColorPreview=") + wide}}, tablet.warnings());
    session.SetExposure();
    return MeasurePatch(session.Take().image(1), ChartPatchArea(kGreenPatch));
  };
  const Patch plain = take("0"), wide = take("1");
  EXPECT_NEAR(wide.red, plain.red, 5);
  EXPECT_NEAR(wide.green, plain.green, 5);
  EXPECT_NEAR(wide.blue, plain.blue, 5);
}

TEST_P(EitherCompressor, AnUltraHdrFileIsAPlainPhotoWhoseGainMapLiftsTheHighlights) {
  constexpr int kPatches = 24;
  LoadedDevice tablet(kTablet, {std::string("vendor.camera.debug.enable_hw_jpeg_encoding=") + GetParam(),
                                "vendor.camera.debug.local_tone_mapping_controller_v1.mode=0"});
  const auto session = tablet.Open(0, {"yuv:640x480,preview", "jpeg_r:640x480"});
  session->SetExposure();
  session->Set({"android.control.captureIntent=2"});  // a photo
  for (const std::string thumbnail : {"320,240", "0,0"}) {
    session->Set({"android.jpeg.thumbnailSize=" + thumbnail});
    const Photo photo = session->Take();
    const std::string& file = photo.files.at(1);
    for (int patch = 0; patch < kPatches; ++patch) {
      const Patch preview = MeasurePatch(photo.image(0), ChartPatchArea(patch));
      const Patch base = P3ToSrgb(MeasurePatch(photo.image(1), ChartPatchArea(patch)));
      EXPECT_NEAR(base.red, preview.red, 5) << patch;
      EXPECT_NEAR(base.green, preview.green, 5) << patch;
      EXPECT_NEAR(base.blue, preview.blue, 5) << patch;
    }
    EXPECT_EQ(Exiftool(file, "-T -ProfileDescription"), "Display P3\n");
    const std::string thumbnail_file = Exiftool(file, "-b -ThumbnailImage");
    EXPECT_EQ(thumbnail_file.empty(), thumbnail == "0,0");
    if (thumbnail_file.empty()) continue;
    for (const int patch : {kGreenPatch, kRedPatch, kWhitePatch, kMidGreyPatch}) {
      const Patch small = MeasurePatch(DecodeImage(thumbnail_file), ChartPatchArea(patch));
      EXPECT_NEAR(small.luma, MeasurePatch(photo.image(1), ChartPatchArea(patch)).luma, 5) << patch;
    }
  }

  // With the application's own tone curve, which cannot stand in for HLG's.
  const double white = MeasurePatch(session->Take().image(1), ChartPatchArea(kWhitePatch)).luma;
  session->Set({"android.tonemap.mode=0", "android.tonemap.curveRed=0,0,1,1", "android.tonemap.curveGreen=0,0,1,1",
                "android.tonemap.curveBlue=0,0,1,1"});
  const Photo curved = session->Take();
  EXPECT_NEAR(MeasurePatch(curved.image(1), ChartPatchArea(kWhitePatch)).luma, white, 5);
  EXPECT_EQ(curved.result->Get<uint8_t>(ANDROID_TONEMAP_MODE)[0], ANDROID_TONEMAP_MODE_FAST);
  session->Set({"android.tonemap.mode=1"});

  session->SetExposure(18'000'000);  // White is all but saturated.
  const Image gainmap = DecodeImage(Exiftool(session->Take().files.at(1), "-b -MPImage2"));
  EXPECT_GT(MeasurePatch(gainmap, ChartPatchArea(kWhitePatch)).luma, 200);
  EXPECT_LT(MeasurePatch(gainmap, ChartPatchArea(kWhitePatch)).noise, 3);
  EXPECT_LT(MeasurePatch(gainmap, ChartPatchArea(kMidGreyPatch)).luma, 5);
}

TEST(Zoom, EveryStreamOfARequestShowsItAndTheResultReportsTheCrop) {
  LoadedDevice tablet(kTablet, {"vendor.camera.sim.scene=spiral"});
  const auto array = tablet.camera(0).characteristics().Get<int32_t>(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE);
  const int width = array[2], height = array[3];
  const auto session = tablet.Open(0, {"yuv:640x480,preview", "yuv:320x240,video", "jpeg:640x480"});
  session->SetExposure();
  const auto take = [&](float ratio, const std::vector<int>& crop) {
    session->Set({fmt::format("android.control.zoomRatio={}", ratio),
                  fmt::format("android.scaler.cropRegion={},{},{},{}", crop[0], crop[1], crop[2], crop[3])});
    Photo photo = session->Take();
    const auto reported = photo.result->Get<int32_t>(ANDROID_SCALER_CROP_REGION);
    EXPECT_THAT(std::vector(reported.begin(), reported.end()), testing::ElementsAreArray(crop));
    return photo;
  };
  const auto keep_one = [](int index, hal::CaptureRequest& request) {
    std::erase_if(request.output_buffers, [&](const auto& buffer) { return buffer.stream_id != index; });
  };
  session->Set({fmt::format("android.scaler.cropRegion={},{},{},{}", width / 4, height / 4, width / 2, height / 2)});
  for (const Photo& photo : session->TakeSeries(3, keep_one)) {
    const auto reported = photo.result->Get<int32_t>(ANDROID_SCALER_CROP_REGION);
    EXPECT_THAT(std::vector(reported.begin(), reported.end()),
                ElementsAre(width / 4, height / 4, width / 2, height / 2))
        << "frame " << photo.number;
  }
  const Photo wide = take(1, {0, 0, width, height});
  for (const Photo& close : {take(2, {0, 0, width, height}), take(1, {width / 4, height / 4, width / 2, height / 2})}) {
    for (int stream = 0; stream < 3; ++stream) {
      EXPECT_NEAR(MeasureZoom(close.image(stream)) / MeasureZoom(wide.image(stream)), 2, 0.06) << "stream " << stream;
    }
  }
}

// Both crops have the same size after rounding, so that the picture before could be taken for one of the same view.
TEST(Zoom, AJumpOfTheCropLeavesNoTraceOfTheViewBefore) {
  constexpr int kJump = 6;
  LoadedDevice tablet;
  const auto session = tablet.Open(0, {"yuv:640x480,preview"});
  session->SetExposure();
  const std::vector<Photo> photos = session->TakeSeries(2 * kJump, [](int index, hal::CaptureRequest& request) {
    const int left = index < kJump ? 1000 : 1304;
    request.settings->Set<int32_t>(ANDROID_SCALER_CROP_REGION, std::array{left, 800, 1092, 820});
  });
  EXPECT_GT(LumaPsnr(photos[kJump].image(), photos.back().image()), 42);
}

TEST(Streams, ShowOneNeutralPictureAndTheResultSaysHowItWasTaken) {
  LoadedDevice tablet(kTablet, {"vendor.camera.sim.texture=0"});
  const auto session = tablet.Open(0, {"yuv:640x480,preview", "yuv:640x480,video", "jpeg:640x480"});
  for (const int zoom : {2, 1}) {
    SCOPED_TRACE(zoom);
    session->Set({fmt::format("android.control.zoomRatio={}", zoom)});
    session->Skip(5);                // by then the frames tell that another part is shown
    EXPECT_TRUE(session->Settle());  // Only what the picture shows is metered.
    const Photo photo = session->Take();
    // A picture that lies two pixels beside the other has less.
    EXPECT_GT(LumaPsnr(photo.image(0), photo.image(1)), 30);
    EXPECT_GT(LumaPsnr(photo.image(0), photo.image(2)), 30);
    EXPECT_EQ(photo.Get<int64_t>(ANDROID_SENSOR_TIMESTAMP), photo.shutter_ns);
    EXPECT_GT(photo.Get<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME), 0);
    EXPECT_GE(photo.Get<int32_t>(ANDROID_SENSOR_SENSITIVITY), 100);
    EXPECT_EQ(photo.Get<uint8_t>(ANDROID_CONTROL_AE_STATE), ANDROID_CONTROL_AE_STATE_CONVERGED);
    EXPECT_EQ(photo.Get<uint8_t>(ANDROID_CONTROL_AWB_STATE), ANDROID_CONTROL_AWB_STATE_CONVERGED);
    if (zoom > 1) continue;  // which leaves the grey patches out
    for (int patch = kWhitePatch + 1; patch < kBlackPatch; ++patch) {
      const Patch grey = MeasurePatch(photo.image(), ChartPatchArea(patch));
      EXPECT_NEAR(grey.red / grey.green, 1, 0.05) << "patch " << patch;
      EXPECT_NEAR(grey.blue / grey.green, 1, 0.05) << "patch " << patch;
    }
  }
}

// It has one lens that does not move, and no flash.
TEST(Results, RepeatNoSettingThatTheCameraCannotFollow) {
  LoadedDevice tablet;
  const auto session = tablet.Open(0, {"yuv:640x480"});
  session->Set({"android.control.aeMode=3", "android.control.afMode=1", "android.control.effectMode=3",
                "android.flash.mode=2", "android.lens.aperture=8", "android.lens.filterDensity=1",
                "android.lens.focalLength=50", "android.lens.focusDistance=5",
                "android.lens.opticalStabilizationMode=1", "android.control.extendedSceneMode=2"});
  const std::string result = FormatSettings(*session->Skip(1).front().result);
  for (const char* const line :
       {"android.control.aeMode=1", "android.control.afMode=0", "android.control.effectMode=0", "android.flash.mode=0",
        "android.lens.aperture=2", "android.lens.filterDensity=0", "android.lens.focalLength=2.51",
        "android.lens.focusDistance=0", "android.lens.opticalStabilizationMode=0"}) {
    EXPECT_THAT(result, testing::HasSubstr(fmt::format("{}\n", line)));
  }
  EXPECT_THAT(result, testing::Not(testing::HasSubstr("extendedSceneMode")));
}

TEST(Faults, CostTheBuffersConcernedAndNoLaterOnes) {
  LoadedDevice tablet;
  platform::Mutex mutex;
  std::set<int32_t> failed;
  const auto on_result = [&](const hal::CaptureResult& result, auto) {
    const platform::MutexLock lock(mutex);
    for (const hal::StreamBuffer& buffer : result.output_buffers) {
      if (buffer.status != hal::BufferStatus::kOk) failed.insert(buffer.stream_id);
    }
  };
  const auto session = tablet.Open(0, {"yuv:640x480", "jpeg:640x480"}, {.on_result = on_result});
  const auto failed_streams = [&] {
    EXPECT_EQ(session->watched().Submit(), android::OK);
    session->watched().WaitUntilAllEnded();
    const platform::MutexLock lock(mutex);
    return std::exchange(failed, {});
  };
  session->Take();
  {
    const platform::ScopedProperty fault("vendor.camera.sim.jpeg_encoder_fault", "1");
    EXPECT_THAT(failed_streams(), ElementsAre(1));
    EXPECT_THAT(tablet.warnings().Take(), Contains(HasSubstr("Failed jpeg compression")));
  }
  session->Take();

  for (const char* scaler : {"mcsc", "scsc"})
    imaging_driver::Machine::Get().FailCommand(scaler, QMIS_CMD_ID_REGISTER_IO, -EIO);
  EXPECT_THAT(failed_streams(), ElementsAre(0, 1));
  for (const char* scaler : {"mcsc", "scsc"})
    imaging_driver::Machine::Get().FailCommand(scaler, QMIS_CMD_ID_REGISTER_IO, -EIO, 0);
  session->Take();
  tablet.warnings().Take();
}

// The nodes of these blocks start while the first requests are already under way.
TEST(Faults, ABlockThatDoesNotStartEndsItsRequestsAndTheNextConfigurationHasIt) {
  LoadedDevice tablet;
  const std::vector<hal::Stream> streams = tablet.MakeStreams(0, {"yuv:640x480,preview"});
  WatchedSession session(tablet.camera(0), streams);
  const auto take = [&](int count) {
    const int good_before = session.counts().good;
    for (int i = 0; i < count; ++i) EXPECT_EQ(session.Submit(), android::OK);
    session.WaitUntilAllEnded();
    return session.counts().good - good_before;
  };
  // Of three pictures, those that come all the same.
  const std::pair<const char*, int> kBlocks[] = {
      {"itp", 0}, {"ztnr-align", 3}, {"ztnr-merge", 0}, {"gdc0", 0}, {"mcsc", 0}};
  for (const auto& [block, good] : kBlocks) {
    SCOPED_TRACE(block);
    session.Close();
    imaging_driver::Machine::Get().FailCommand(block, QMIS_CMD_ID_DEVICE_ENABLE, -EIO, 1000);
    session.Reopen();
    EXPECT_EQ(take(3), good);
    EXPECT_EQ(session.Submit(), android::OK);
    session.Flush();
    EXPECT_EQ(session.Submit(), android::OK);
    EXPECT_THAT(tablet.warnings().Take(), Contains(HasSubstr("failed to Start")));

    imaging_driver::Machine::Get().FailCommand(block, QMIS_CMD_ID_DEVICE_ENABLE, -EIO, 0);
    EXPECT_EQ(session.Configure(streams), android::OK);
    EXPECT_EQ(take(1), 1);
  }
  session.Close();
  tablet.warnings().Take();
}

TEST(MixedRequests, KeepTheFrameworksRulesAcrossFlushes) {
  LoadedDevice tablet;
  for (const char* still : {"jpeg:640x480", "jpeg_r:640x480"}) {
    const auto session = tablet.Open(0, {"yuv:640x480,preview", "yuv:320x240,video", still});
    const auto choose_streams = [](int index, hal::CaptureRequest& request) {
      const int subset = index % 7 + 1;
      std::erase_if(request.output_buffers, [&](const auto& buffer) { return (subset >> buffer.stream_id & 1) == 0; });
    };
    session->TakeSeries(7, choose_streams);
    EXPECT_THAT(tablet.warnings().Take(), testing::IsEmpty());
    for (int index = 0; index < 9; ++index) {
      EXPECT_EQ(session->watched().Submit([&](auto& request) { choose_streams(index, request); }), android::OK);
      if (index % 4 == 0) session->watched().Flush();
    }
    EXPECT_EQ(session->Take().files.size(), 3u);
    session->watched().Close();
    tablet.warnings().Take();  // of the frames that were flushed
  }
}

using OutputsHost = CameraHostTest;

TEST_F(OutputsHost, RecordsAVideoAndTakesAPhotoOfItsLastFrame) {
  ASSERT_EQ(Run("-c0 --stream=yuv:320x240,video --stream=jpeg:640x480 --skip=8 --frames=3 "
                "--set=android.control.aeTargetFpsRange=15,15"),
            0)
      << errors_;
  EXPECT_EQ(errors_, "");
  EXPECT_THAT(Files(), ElementsAre("frame-0010-jpeg.jpg", "video-0.y4m"));
  const std::string header = "YUV4MPEG2 W320 H240 F15:1 Ip A1:1 C420jpeg XCOLORRANGE=FULL\n", mark = "FRAME\n";
  const size_t luma_size = 320 * 240, frame_size = mark.size() + luma_size * 3 / 2;
  const std::string video = Read("video-0.y4m");
  ASSERT_EQ(video.size(), header.size() + 3 * frame_size);
  EXPECT_TRUE(video.starts_with(header + mark));

  const Area red = ChartPatchArea(kRedPatch);
  const size_t cb = header.size() + 2 * frame_size + mark.size() + luma_size +
                    static_cast<int>((red.top + red.height / 2) * 120) * 160 +
                    static_cast<int>((red.left + red.width / 2) * 160);
  EXPECT_LT(static_cast<uint8_t>(video[cb]), 128);
  EXPECT_GT(static_cast<uint8_t>(video[cb + luma_size / 4]), 150);
  EXPECT_EQ(DecodeImage(Read("frame-0010-jpeg.jpg")).width, 640);
}

}  // namespace
}  // namespace host
