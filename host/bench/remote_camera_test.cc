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

}  // namespace
}  // namespace host
