#include "rezaz/api/controllers/tuning_controller.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

StatusOr<std::vector<std::shared_ptr<TuningBundle>>> TuningController::CreateTuningBundlesAndInterpolate(
    Span<const std::shared_ptr<const TuningPoint>> tuning_points, Span<const std::string_view> block_names) {
  std::vector<std::shared_ptr<TuningBundle>> bundles;
  bundles.reserve(tuning_points.size());
  for (const auto& tuning_point : tuning_points) {
    ASSIGN_OR_RETURN(auto bundle, CreateTuningBundleAndInterpolate(tuning_point, block_names));
    bundles.push_back(std::move(bundle));
  }
  return bundles;
}

}  // namespace rezaz
