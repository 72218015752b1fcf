/*
 * Answers each exposure decision with what the caller put in. Decide insists on three of the
 * inputs, copies whatever is present into shared objects and wraps the final metadata in a source
 * for the context's camera. No state carries over from one call to the next.
 */
#include "rezaz/controllers/exposure_decision/generic_exposure_decision_controller.h"

#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {
namespace {

// Null stays null, so an optional input that was left out is also missing from the decision. The
// copy lets the decision outlive the caller's pointers, though pointers held inside T are copied
// as T's own copy constructor does it.
template <typename T>
std::shared_ptr<T> CopyIfPresent(const T* value) {
  return value != nullptr ? std::make_shared<T>(*value) : nullptr;
}

class GenericExposureDecisionContext : public ExposureDecisionContext {
 public:
  explicit GenericExposureDecisionContext(const CameraId& camera) : camera_(camera) {}

  // The required inputs are checked in a fixed order, so when several are missing the error names
  // the first.
  StatusOr<ExposureDecision> Decide(const ExposureDecisionInput& input) override {
    if (input.exposure_config == nullptr) return InvalidArgumentError("ae exposure_config is nullptr");
    if (input.ae_data == nullptr) return InvalidArgumentError("ae ae_data is nullptr");
    if (input.stats_config == nullptr) return InvalidArgumentError("ae stats_config is nullptr");

    ExposureDecision decision{
        .exposure_config = CopyIfPresent(input.exposure_config),
        .ae_data = CopyIfPresent(input.ae_data),
        .stats_config = CopyIfPresent(input.stats_config),
        .saliency_config = CopyIfPresent(input.saliency_config),
        .roi_tracking_config = CopyIfPresent(input.roi_tracking_config),
        .ois_angle_limit = CopyIfPresent(input.ois_angle_limit),
        .moon_detection_result = CopyIfPresent(input.moon_detection_result),
    };
    if (input.final_metadata != nullptr) {
      // Unlike the other fields this one is not cloned: a new source is built around what
      // GetMetadata returns.
      decision.final_metadata = std::make_shared<SharedMetadataSource>(camera_, input.final_metadata->GetMetadata());
    }
    return decision;
  }

 private:
  const CameraId camera_;
};

}  // namespace

StatusOr<std::unique_ptr<ExposureDecisionContext>> GenericExposureDecisionController::AcquireContext(
    const CameraId& camera) {
  return std::make_unique<GenericExposureDecisionContext>(camera);
}

}  // namespace rezaz
