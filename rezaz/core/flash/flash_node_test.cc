#include "rezaz/core/flash/flash_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/controllers/flash_driver_proxy.h"
#include "rezaz/controllers/flash_driver_test_util.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

struct RecordingFlash : FlashController {
  std::string GetName() const override { return "RecordingFlash"; }
  Status PowerUp() override { return OkStatus(); }
  Status PowerDown() override { return OkStatus(); }
  Status Apply(const FlashSetting& setting) override {
    applied.push_back(setting.mode);
    return OkStatus();
  }
  StatusOr<uint32_t> GetState() override { return ANDROID_FLASH_STATE_FIRED; }
  const rezaz_api::FlashDeviceSpec& GetDeviceSpec() const override { return spec; }
  StatusOr<TorchAppliedResult> GetTorchAppliedResult(int64_t, int64_t) const override {
    return TorchAppliedResult{torch, applied.empty() ? 0 : 50.0F};
  }

  TorchAppliedResult::State torch = TorchAppliedResult::State::kOn;
  std::vector<FlashControlMode> applied;
  const rezaz_api::FlashDeviceSpec spec = {
      .min_torch_current = 10, .max_torch_current = 200, .min_strobe_current = 100, .max_strobe_current = 1000};
};

std::shared_ptr<FlashNode> MakeNode(const std::shared_ptr<RecordingFlash>& flash, int32_t batch_size = 1) {
  const auto node = std::make_shared<FlashNode>(
      "flash", flash, FlashNodeSpec{.camera_id = ThreeADevice().camera, .batch_size = batch_size});
  node->sensor_mode().Set({});
  return node;
}

TEST(FlashNodeTest, ExposureMayAskForNoMoreThanThePropertiesAndTheDeviceAllow) {
  for (const auto& [property, cap] : {std::pair("", 200), {"150", 150}, {"5000", 200}, {"1", 10}}) {
    const platform::ScopedProperty limit("vendor.camera.max_torch_current", property);
    const auto node = MakeNode(std::make_shared<RecordingFlash>());
    FedNode fed(node);
    fed.Put(node->flash_state_query_request_input(), MakeRequest(0)).Advance();
    const auto* const state = fed.Last<RealTimeFlashDeviceState>(node->real_time_flash_device_state());
    EXPECT_EQ(state->max_torch_current, cap) << property;
    EXPECT_EQ(state->max_flash_current, 1000);
  }
}

TEST(FlashNodeTest, OnlyTheLeadDrivesTheFlashAndEveryCameraReportsIt) {
  const LogCapture log(android::base::WARNING);
  const auto flash = std::make_shared<RecordingFlash>();
  const auto node = MakeNode(flash);
  FedNode fed(node);
  for (const uint32_t lead : {ThreeADevice::kCameraId + 1, ThreeADevice::kCameraId}) {
    const auto settings = MakeAutoSettings();
    UpdateMetadataOrDie(ANDROID_FLASH_MODE, uint8_t{ANDROID_FLASH_MODE_TORCH}, settings.get());
    UpdateMetadataOrDie(rezaz_vendor_tags::kMulticamState, MulticamState{.lead_camera_id = lead}.bytes(),
                        settings.get());
    EXPECT_THAT(flash->applied, testing::IsEmpty());
    fed.Put(node->flash_control_request_input(), MakeRequest(0, settings))
        .Put(node->ae_frame_data(), std::make_shared<AeFrameData>())
        .Advance();
    EXPECT_EQ(fed.Last<FlashState>(node->synced_flash_state())->state, ANDROID_FLASH_STATE_FIRED);
  }
  EXPECT_THAT(flash->applied, testing::ElementsAre(FlashControlMode::kTorch));
  EXPECT_EQ(log.text(), "") << "a torch that the lead has yet to light is no fault";
}

// Its LED burns whenever it is asked.
TEST(FlashNodeTest, APictureWithoutFlashSaysThatItIsLitOnlyWhenItMayBe) {
  using enum TorchAppliedResult::State;
  struct Case {
    TorchAppliedResult::State torch;
    int32_t batch_size;
    int32_t state;
  };
  for (const auto& [torch, batch_size, state] : {Case{kOff, 1, ANDROID_FLASH_STATE_READY},  // but for another picture
                                                 {kOn, 1, ANDROID_FLASH_STATE_FIRED},       // refuses to go off
                                                 {kOff, 4, ANDROID_FLASH_STATE_FIRED}}) {   // outlasts its batch
    const auto flash = std::make_shared<RecordingFlash>();
    flash->torch = torch;
    const auto node = MakeNode(flash, batch_size);
    FedNode fed(node);
    for (int32_t frame = 0; frame < batch_size; ++frame) {
      fed.Put(node->flash_control_request_input(), MakeRequest(frame, MakeAutoSettings()))
          .Put(node->ae_frame_data(), std::make_shared<AeFrameData>())
          .Advance();
    }
    EXPECT_EQ(fed.Last<FlashState>(node->synced_flash_state())->state, state) << batch_size;
  }
}

TEST(FlashNodeTest, AnswersEveryFrameOfEveryBatch) {
  for (const int32_t batch_size : {1, 4}) {
    FlashScript script;
    const auto node = std::make_shared<FlashNode>(
        "flash", std::make_shared<FlashDriverProxy>(std::make_unique<ScriptedFlashDriver>(&script)),
        FlashNodeSpec{.batch_size = batch_size});
    node->sensor_mode().Set({});
    const auto request = [](int64_t number) { return MakeRequest(number); };
    const auto shutter = [](int64_t) { return MakeShutter(GetCurrentBootTimeNanos() + 1'000'000'000); };
    ExpectAnswersEveryFrame(node, {Feed(node->flash_state_query_request_input(), request),
                                   Feed(node->flash_control_request_input(), request),
                                   Feed(node->ae_frame_data(), [](int64_t) { return std::make_shared<AeFrameData>(); }),
                                   Feed(node->torch_query_shutter_notification(), shutter)});
  }
}

}  // namespace
}  // namespace rezaz
