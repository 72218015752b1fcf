// Another device's camera in place of a logical camera.

#include <gmock/gmock.h>

#include "host/test_support/loaded_device.h"
#include "platform/android/services/remote_camera/remote_camera.h"

namespace host {
namespace {

TEST(RemoteCamera, StandsForThePhysicalCamerasToo) {
  platform::RemoteCamera remote;
  LoadedDevice bench(kBench);
  ASSERT_TRUE(remote.WaitUntilConnected());
  const auto session =
      bench.Open(0, {"yuv:640x480", "yuv:640x480@3"}, {.settings = {"com.vorivu.rezaz.GlimwickCameraId=7"}});
  for (const Photo& photo : session->TakeSeries(3)) {
    EXPECT_EQ(photo.image(0), photo.image(1));
    ASSERT_THAT(photo.physical_results, testing::ElementsAre(testing::Key(3)));
    EXPECT_EQ(photo.physical_results.at(3)->GetEntryCount(), photo.result->GetEntryCount());
  }
}

// The front camera's opening restarts the graph of the session with the telephoto camera.
TEST(RemoteCamera, OneThatHangsKeepsNoCameraFromJoining) {
  platform::RemoteCamera remote;
  LoadedDevice bench(kBench);
  bench.warnings().Tolerate("");  // of the remote camera
  ASSERT_TRUE(remote.WaitUntilConnected());
  const auto session = bench.Open(0, {"yuv:640x480"}, {.settings = {"com.vorivu.rezaz.GlimwickCameraId=7"}});
  session->Take();
  remote.HangIn("processCaptureRequest");
  EXPECT_EQ(session->watched().Submit(), android::OK);
  session->watched().WaitUntilAllEnded();
  bench.Open(1, {"yuv:640x480,preview"})->TakeSeries(3);
  remote.HangIn("");
}

}  // namespace
}  // namespace host
