#include "platform/algorithms/z3a/z3a_coordinator.h"

#include <gtest/gtest.h>

#include <memory>

#include "platform/algorithms/z3a/exposure_camera_test_util.h"
#include "platform/algorithms/z3a/lead_lens.h"
#include "platform/algorithms/z3a/st_3a_overwrite.h"

namespace rezaz::z3a {
namespace {

// A crop of the wide camera's picture is better then, but not for another logical camera, nor after the session.
TEST(CoordinatorTest, InTheDarkNoTeleIsChosenForThatCameraAlone) {
  constexpr uint32_t kLogicalCamera = 0, kOtherLogicalCamera = 1, kLens = 2;
  const auto coordinator = z3a_coordinator::CreateExternal3aAlgorithms({}, {}).coordinator;
  const auto blocks_tele = [&](uint32_t logical_camera) {
    const St3aOverwrite overwrite = coordinator->GetAeAuxiliaryConfig(logical_camera).overwrite;
    EXPECT_EQ(z3a_coordinator::GetOrCreateMulticamSyncManager()->GetMulticamVotes(logical_camera).overwrite, overwrite);
    return overwrite == St3aOverwrite::kBlockTele;
  };
  const auto exposure = *coordinator->CreateAeInstance(kLens);
  const rezaz_api::SensorModeInfo mode = {
      .output = {.image = {.size = {512, 384}}}, .analog_gain_range = {1, 16}, .digital_gain_range = {1, 8}};
  ASSERT_TRUE(exposure->ConfigureForSession({.sensor_mode = &mode}).ok());

  constexpr float kTotal = 30;
  for (const float light : {1.0F, 0.02F}) {
    const MeteredFrame measured([&](float, float) { return light; }, kTotal);
    const auto frame = std::make_shared<AeSynchronizedInput>();
    frame->sensor_properties = std::make_shared<rezaz_api::SensorPerFrameProperties>();
    frame->sensor_properties->exposure_time = Milliseconds(kTotal);
    const LensRoles roles = {.current_camera_id = kLens, .lead_camera_id = kLens, .logical_camera_id = kLogicalCamera};
    AeControllerInput input;
    input.multicam_state = reinterpret_cast<const MulticamState*>(&roles);
    input.synchronized_input = {{frame, 0}};
    input.parsed_ae = measured.input;
    for (int i = 0; i < 30; ++i) ASSERT_TRUE(exposure->Process(input, {}).ok());
    EXPECT_EQ(blocks_tele(kLogicalCamera), light < 1);
    EXPECT_FALSE(blocks_tele(kOtherLogicalCamera));
  }
  exposure->ReleaseCamera(kLens);
  EXPECT_FALSE(blocks_tele(kLogicalCamera));
}

}  // namespace
}  // namespace rezaz::z3a
