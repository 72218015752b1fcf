#include "rezaz/core/flash/flash_node.h"

#include <gtest/gtest.h>

#include "rezaz/controllers/flash_driver_proxy.h"
#include "rezaz/controllers/flash_driver_test_util.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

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
