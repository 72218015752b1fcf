#include "rezaz/products/bench/multicam/bench_multicam_controller.h"

#include <utility>

#include "rezaz/api/properties/property.h"

namespace rezaz::bench {
namespace {

constexpr Property<bool> kAlwaysOn{"vendor.camera.bench.always_on", false,
                                   "after the tele has led, the bench's ultra-wide goes on streaming"};

constexpr int32_t kWeakestPriority = 10;

}  // namespace

BenchMulticamController::BenchMulticamController(std::shared_ptr<ModelSpecificDataController> model_data)
    : RuzProMulticamController(std::move(model_data), {{ActivationVoteClientId::kAlwaysOn, kWeakestPriority}}),
      always_on_(kAlwaysOn.Get()) {}

uint32_t BenchMulticamController::GetSessionMode(const CameraMetadata&) const { return always_on_ ? 1 : 0; }

}  // namespace rezaz::bench
