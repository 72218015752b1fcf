/*
 * Drives one auto-exposure instance with synthetic metered frames and checks which overwrite the
 * coordinator then reports for a logical camera. The cases run one after another on the same
 * instance with no reset between them, so the order of the table matters: the expected answer goes
 * from free to blocked and back, in both exposure modes. Releasing the camera comes last, while
 * the final dark case still has the tele blocked.
 */
#include "platform/algorithms/z3a/z3a_coordinator.h"

#include <gtest/gtest.h>

#include <memory>

#include "platform/algorithms/z3a/exposure_camera_test_util.h"
#include "platform/algorithms/z3a/lead_lens.h"
#include "platform/algorithms/z3a/metadata_access.h"
#include "platform/algorithms/z3a/st_3a_overwrite.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"

namespace rezaz::z3a {
namespace {

// A crop of the wide camera's picture is better then, but not for another logical camera, nor after the session.
TEST(CoordinatorTest, InTheDarkNoTeleIsChosenForThatCameraAlone) {
  constexpr uint32_t kLogicalCamera = 0, kOtherLogicalCamera = 1, kLens = 2;
  const auto coordinator = z3a_coordinator::CreateExternal3aAlgorithms({}, {}).coordinator;
  // The auxiliary config and the votes of the multicam sync manager must agree, so each call
  // checks that as well as returning the answer.
  const auto blocks_tele = [&](uint32_t logical_camera) {
    const St3aOverwrite overwrite = coordinator->GetAeAuxiliaryConfig(logical_camera).overwrite;
    EXPECT_EQ(z3a_coordinator::GetOrCreateMulticamSyncManager()->GetMulticamVotes(logical_camera).overwrite, overwrite);
    return overwrite == St3aOverwrite::kBlockTele;
  };
  const auto exposure = *coordinator->CreateAeInstance(kLens);
  const rezaz_api::SensorModeInfo mode = {
      .output = {.image = {.size = {512, 384}}}, .analog_gain_range = {1, 16}, .digital_gain_range = {1, 8}};
  ASSERT_TRUE(exposure->ConfigureForSession({.sensor_mode = &mode}).ok());

  struct Case {
    float light;
    int total;  // of the frames, in ms times gain
    uint8_t ae_mode;
  };
  constexpr uint8_t kAutomatic = ANDROID_CONTROL_AE_MODE_ON, kByHand = ANDROID_CONTROL_AE_MODE_OFF;
  // By hand, a bright scene may be exposed so long that all is white.
  for (const auto& [light, total, ae_mode] : {Case{1, 30, kAutomatic},
                                              {1, 10'000, kByHand},
                                              {0.02F, 30, kAutomatic},
                                              {1, 30, kByHand},
                                              {0.02F, 30, kByHand}}) {
    SCOPED_TRACE(testing::Message() << "light " << light << ", exposed with " << total << ", mode " << int{ae_mode});
    const MeteredFrame measured([light = light](float, float) { return light; }, total);
    const auto frame = std::make_shared<AeSynchronizedInput>();
    frame->sensor_properties = std::make_shared<rezaz_api::SensorPerFrameProperties>();
    // The whole total counts as exposure time here, so 30 becomes 30 ms and 10'000 becomes ten
    // seconds.
    frame->sensor_properties->exposure_time = Milliseconds(total);
    CameraMetadataImplementation settings;
    CameraMetadata* const written[] = {&settings};
    WriteValue(written, ANDROID_CONTROL_AE_MODE, ae_mode);
    const LensRoles roles = {.current_camera_id = kLens, .lead_camera_id = kLens, .logical_camera_id = kLogicalCamera};
    AeControllerInput input;
    input.settings_view = &settings;
    // The input keeps plain pointers to the settings and roles, so both must outlive the Process
    // calls below.
    input.multicam_state = reinterpret_cast<const MulticamState*>(&roles);
    input.synchronized_input = {{frame, 0}};
    input.parsed_ae = measured.input;
    // The vote is read only after thirty identical frames, so the test does not fix how soon it
    // has to change.
    for (int i = 0; i < 30; ++i) ASSERT_TRUE(exposure->Process(input, {}).ok());
    // Only the light decides: 0.02 blocks the tele in either mode, while 1 does not, even with a
    // total of 10'000.
    EXPECT_EQ(blocks_tele(kLogicalCamera), light < 1);
    EXPECT_FALSE(blocks_tele(kOtherLogicalCamera));
  }
  exposure->ReleaseCamera(kLens);
  EXPECT_FALSE(blocks_tele(kLogicalCamera));
}

}  // namespace
}  // namespace rezaz::z3a
