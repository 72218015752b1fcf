/*
 * Checks how ProxyModelDataController registers, finds and forgets remote cameras. The fixture
 * builds it from a bare own model and a fake remote, and keeps a share in the fake, so a test can
 * change the remote's camera list later and see the controller's answers change with it. Describe
 * makes the characteristics that are handed over when a camera is added.
 */
#include "rezaz/controllers/proxy_camera/proxy_model_data_controller.h"

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller_base.h"
#include "rezaz/controllers/proxy_camera/proxy_camera_characteristics.h"

namespace rezaz {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;

struct OwnModel : ModelSpecificDataControllerBase {
  OwnModel() { name_ = "own"; }
};

struct RemoteCameras : ProxyCameraController {
  RemoteCameras() : ProxyCameraController(nullptr) {}
  StatusOr<std::vector<ProxyCameraId>> GetProxyCameraIds() override { return ids; }
  std::vector<ProxyCameraId> ids = {5};
};

std::unique_ptr<CameraCharacteristics> Describe(int32_t width) {
  CameraCharacteristics remote;
  remote.sensor.info.active_array_size = Rect(0, 0, width, 480);
  // The width goes into both the active array and the one stream size, so 640 and 320 give two
  // descriptions that differ.
  remote.scaler.available_stream_configurations = {{.format = HalPixelFormat::YCBCR_420_888, .size = {width, 480}}};
  return MakeProxyCameraCharacteristics(remote);
}

class ProxyModelDataTest : public testing::Test {
 protected:
  const std::shared_ptr<RemoteCameras> remote_ = std::make_shared<RemoteCameras>();
  ProxyModelDataController model_{std::make_shared<OwnModel>(), remote_};
};

TEST_F(ProxyModelDataTest, ARemoteCameraIsFoundByItsNumber) {
  EXPECT_EQ(model_.GetName(), "own+ProxyCameras");
  ASSERT_OK_AND_ASSIGN(const CameraId camera, model_.AddProxyCamera(5, Describe(640)));
  // The second description has another width, so it is the number alone that makes this a
  // duplicate.
  EXPECT_THAT(model_.AddProxyCamera(5, Describe(320)),
              StatusIs(StatusCode::kInvalidArgument,
                       "Camera ID 5 already exists. Cannot add a proxy camera with the same ID."));
  EXPECT_THAT(model_.GetCameraIdFromZchCameraId(5u), IsOkAndHolds(camera));
  EXPECT_THAT(model_.GetPhysicalCameraIds(camera), IsOkAndHolds(IsEmpty()));
  EXPECT_EQ((*model_.GetResourceCost(camera))->resource_cost, 100u);
  EXPECT_FALSE(model_.IsLogicalCamera(camera));
  ASSERT_OK_AND_ASSIGN(const auto settings, model_.GetDefaultRequest(camera, RequestTemplate::kPreview));
  EXPECT_GT(settings->control.ae_target_fps_range.min, 0);

  // The camera is still registered at this point. Its loss from the remote's list is enough to
  // make the cost query fail.
  remote_->ids.clear();
  EXPECT_THAT(model_.GetResourceCost(camera),
              StatusIs(StatusCode::kFailedPrecondition, "Proxy camera 5 does not exist"));
}

// Sessions keep their camera's identity.
TEST_F(ProxyModelDataTest, TheRecordOfACameraOutlivesIt) {
  ASSERT_OK_AND_ASSIGN(const CameraId camera, model_.AddProxyCamera(5, Describe(640)));
  ASSERT_OK(model_.RemoveProxyCamera(5));
  EXPECT_THAT(model_.RemoveProxyCamera(5), StatusIs(StatusCode::kInvalidArgument, "Camera ID 5 does not exist"));
  EXPECT_THAT(model_.GetCameraIdFromProxyCameraId(5).status().ToString(), HasSubstr("Couldn't find the CameraId"));
  EXPECT_EQ(camera.GetCameraCharacteristics()->sensor.info.pixel_array_size.width, 640);
  // After the removal the number no longer leads to the camera, but its CameraId still leads to
  // the same characteristics.
  EXPECT_THAT(model_.GetCameraCharacteristics(camera), IsOkAndHolds(camera.GetCameraCharacteristics()));

  EXPECT_THAT(model_.AddProxyCamera(5, Describe(640)), IsOkAndHolds(camera)) << "it has come back";
  ASSERT_OK(model_.RemoveProxyCamera(5));
  // The identity depends on the description too: number 5 with width 640 comes back as the same
  // camera, with width 320 as another.
  ASSERT_OK_AND_ASSIGN(const CameraId other, model_.AddProxyCamera(5, Describe(320)));
  EXPECT_NE(other, camera);
}

}  // namespace
}  // namespace rezaz
