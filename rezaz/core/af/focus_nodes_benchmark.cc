// What a request costs in the nodes that focus a camera, without their waiting for one another.
#include <benchmark/benchmark.h>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/controllers/actuator/test_support/fake_actuator_controller.h"
#include "rezaz/controllers/calibration_data/simulated_calibration_data_controller.h"
#include "rezaz/controllers/external_3a/external_auto_focus_controller_proxy.h"
#include "rezaz/core/actuator/actuator_node.h"
#include "rezaz/core/af/auto_focus_node.h"
#include "rezaz/core/af_meta/auto_focus_meta_node.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/silo/hardware/socs/ruz_pro/controllers/z3a_parser/ruz_pro_z3a_parser_controller.h"

namespace rezaz {
namespace {

struct PoweredLens : FakeActuatorController {
  StatusOr<std::unique_ptr<ActuatorPowerHandle>> PowerUp(bool) override {
    return std::make_unique<ActuatorPowerHandle>();
  }
};

void RequestThroughFocusActuatorAndMetadata(benchmark::State& state) {
  ThreeADevice device;
  device.AddController<AutoFocusController>(std::make_shared<ExternalAutoFocusControllerProxy>(
      z3a_coordinator::CreateExternal3aAlgorithms({}, {}).coordinator, std::make_shared<RuzProZ3aParserController>(),
      nullptr, std::vector{ThreeADevice::kCameraId}));
  const auto lens = std::make_shared<PoweredLens>();
  const auto af = *AutoFocusNode::Make("af", device, {}, device.camera);
  af->sensor_mode().Set(device.mode);
  const auto actuator = std::make_shared<ActuatorNode>(
      "actuator", lens, std::make_shared<SimulatedCalibrationDataController>(), ActuatorNodeSpec(), device.camera);
  const auto metadata =
      std::make_shared<AutoFocusMetadataNode>("af_meta", lens, AutoFocusMetadataNode::Spec(), device.camera);
  FedNode fed_af(af), fed_actuator(actuator), fed_metadata(metadata);

  AfRequest request;
  request.settings = MakeAutoSettings();
  const Stopwatch stopwatch;
  for (auto _ : state) {
    fed_af.Put(af->request(), request)
        .Put(af->request_for_mode_updating(), request)
        .Put(af->sensor_properties(), MakeSensorProperties())
        .Put(af->shutter_notification(), MakeShutter(1'000'000'000))
        .Advance();
    const auto* const data = fed_af.Last<AfFrameData>(af->af_data());
    const auto* const position = fed_af.Last<ActuatorPosition>(af->lens_position());
    CHECK(data != nullptr && position != nullptr);
    fed_actuator.Put(actuator->actuator_request(), request)
        .Put(actuator->request_for_power_updating(), request)
        .Put(actuator->actuator_statistics_request(), request)
        .Put(actuator->actuator_lens_position_input(), *position)
        .Put(actuator->af_algorithm_metadata_af_data(), *data)
        .Advance();
    fed_metadata.Put(metadata->request(), MakeRequest(0, request.settings))
        .Put(metadata->af_algorithm_early_metadata(), *data)
        .Put(metadata->lens_movement_early_metadata(), *data)
        .Put(metadata->af_metering_early_metadata(), *data)
        .Advance();
  }
  state.counters["image_copies"] = stopwatch.Seconds() / state.iterations() / SecondsToCopyImage();
}
BENCHMARK(RequestThroughFocusActuatorAndMetadata);

}  // namespace
}  // namespace rezaz
