#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/identity_tone_mapping_controllers.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/data_types/allocate_local_tone_mapping_data_v1.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/tone_mapping_images.h"

namespace rezaz {
namespace {

using Data = LocalToneMappingDataV1;

class IdentityContext final : public LocalToneMappingContext {
 public:
  StatusOr<std::shared_ptr<Data>> Process(Allocator& allocator, const LocalToneMappingControllerInput&,
                                          CamDataDump*) override {
    ASSIGN_OR_RETURN(std::shared_ptr<Data> identity, AllocateLocalToneMappingDataV1({}, allocator),
                     "Failed to allocate LocalToneMappingDataV1");
    identity->SetIdentity();
    return identity;
  }
  Status UpdatePowerMode(PowerMode) override { return OkStatus(); }
};

class IdentityPostProcessingContext final : public LtmPostProcessingContext {
 public:
  StatusOr<std::shared_ptr<Data>> Process(const LtmPostProcessingControllerInput& input) override {
    return input.input_grid;
  }
};

}  // namespace

StatusOr<std::shared_ptr<LocalToneMappingContext>> IdentityRuzLocalToneMappingController::CreateContext() {
  return std::make_shared<IdentityContext>();
}

Size IdentityRuzLocalToneMappingController::GetScaledImageSize() const { return kToneMappingImageSize; }

StatusOr<std::shared_ptr<LtmPostProcessingContext>> IdentityRuzLocalToneMappingPostProcessingController::CreateContext(
    std::shared_ptr<Allocator>) {
  return std::make_shared<IdentityPostProcessingContext>();
}

}  // namespace rezaz
