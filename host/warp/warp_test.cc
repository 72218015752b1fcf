#include <gmock/gmock.h>

#include <cerrno>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "platform/imaging_driver/machine.h"
#include "platform/imaging_driver/pacer.h"

namespace host {
namespace {

using imaging_driver::Machine;

const std::string kDebug = "vendor.camera.debug.";

// Each batch takes two: its program, and the closing of the clock gate.
int RegisterCommands(const char* engine) { return Machine::Get().CommandCount(engine, QMIS_CMD_ID_REGISTER_IO); }

void ExpectChart(const Image& image) {
  const Patch red = MeasurePatch(image, ChartPatchArea(kRedPatch)),
              blue = MeasurePatch(image, ChartPatchArea(kBluePatch));
  EXPECT_GT(red.red, 1.5 * red.blue);
  EXPECT_GT(blue.blue, 1.5 * blue.red);
}

class EveryKindOfLink : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(Warp, EveryKindOfLink,
                         testing::Values("force_dma_hw_sync_on=true", "force_dma_hw_sync_on=false",
                                         "force_compression_on_gdc_to_scaler=0"));

TEST_P(EveryKindOfLink, CarriesTheChartAlsoAfterFlushes) {
  LoadedDevice tablet(kTablet, {kDebug + GetParam()});
  const auto session = tablet.Open(0, {"yuv:640x480"});
  session->SetExposure();
  session->Skip(7);
  ExpectChart(session->Take().image());
  EXPECT_GE(RegisterCommands("gdc0") + RegisterCommands("gdc1"), 2 * 8);
  for (int queued = 1; queued < 8; queued += 5) {
    for (int k = 0; k < queued; ++k) ASSERT_EQ(session->watched().Submit(), android::OK);
    session->watched().Flush();
  }
  ExpectChart(session->Take().image());
}

TEST(Warp, PreviewVideoAndALargerPhotoHaveAChainEach) {
  LoadedDevice tablet;
  const auto session = tablet.Open(0, {"yuv:320x240,preview", "yuv:640x480,video", "jpeg:1280x960"});
  session->SetExposure();
  session->Skip(8);
  const Photo photo = session->Take();
  for (int stream = 0; stream < 3; ++stream) ExpectChart(photo.image(stream));
  for (const char* engine : {"gdc0", "gdc1"}) EXPECT_GE(RegisterCommands(engine), 2 * 8) << engine;
}

// A video's warp engine can then not hand its pictures straight to a scaler.
TEST(Warp, PreviewAndVideoCanShareAScaler) {
  LoadedDevice tablet(kTablet, {kDebug + "enable_scsc_controller=false"});
  const auto session = tablet.Open(0, {"yuv:320x240,preview", "yuv:640x480,video"});
  session->SetExposure();
  session->Skip(7);
  const Photo photo = session->Take();
  for (int stream = 0; stream < 2; ++stream) ExpectChart(photo.image(stream));
}

TEST(Warp, TurnsThePictureForRotateAndCrop) {
  LoadedDevice tablet;
  const auto session = tablet.Open(0, {"yuv:640x480"});
  session->SetExposure();
  session->Set({"android.scaler.rotateAndCrop=2"});
  const Photo photo = std::move(session->TakeSeries(8).back());
  EXPECT_EQ(photo.Get<uint8_t>(ANDROID_SCALER_ROTATE_AND_CROP), ANDROID_SCALER_ROTATE_AND_CROP_180);
  const Image turned = photo.image();
  const Area upright = ChartPatchArea(kRedPatch);
  const Patch red = MeasurePatch(
      turned, {1 - upright.left - upright.width, 1 - upright.top - upright.height, upright.width, upright.height});
  EXPECT_GT(red.red, 2 * red.green);
}

TEST(Warp, WithoutItNothingIsTurnedOrCroppedForATurn) {
  LoadedDevice tablet(kTablet, {kDebug + "force_mesh_warp_on=false"});
  const auto session = tablet.Open(0, {"yuv:640x480"});
  session->SetExposure();
  session->Set({"android.scaler.rotateAndCrop=1"});
  const Photo photo = std::move(session->TakeSeries(2).back());
  ExpectChart(photo.image());
  EXPECT_EQ(photo.Get<uint8_t>(ANDROID_SCALER_ROTATE_AND_CROP), ANDROID_SCALER_ROTATE_AND_CROP_NONE);
}

TEST(Warp, AFaultOfTheEngineCostsOneRequest) {
  LoadedDevice tablet;
  const auto session = tablet.Open(0, {"yuv:640x480"});
  session->SetExposure();
  session->Skip(6);
  const int good = session->watched().counts().good;
  ASSERT_TRUE(imaging_driver::WaitUntilIdle());  // the last batch closes its clock gate after its picture has left
  Machine::Get().FailCommand("gdc0", QMIS_CMD_ID_REGISTER_IO, -EIO);
  ASSERT_EQ(session->watched().Submit(), android::OK);
  session->watched().WaitUntilAllEnded();
  EXPECT_EQ(session->watched().counts().good, good);
  ExpectChart(session->TakeSeries(3).back().image());
  EXPECT_THAT(tablet.warnings().Take(), testing::Contains(testing::HasSubstr("MeshWarpController returned")));
}

}  // namespace
}  // namespace host
