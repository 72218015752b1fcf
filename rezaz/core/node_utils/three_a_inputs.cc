#include "rezaz/core/node_utils/three_a_inputs.h"

#include "rezaz/api/controllers/auto_exposure_controller.h"
#include "rezaz/api/log/log.h"

namespace rezaz {

ThreeAInputWindowConfig MakeAeWindowConfig(AutoExposureController& controller, const CameraId& camera,
                                           int32_t batch_size, int32_t delay) {
  const StatsWindowParams ae_params = controller.GetAeParams(camera.GetModuleSpec().RealCounterpart(), batch_size);
  CHECK_GT(ae_params.stats_window_size, 0);
  return {.period = batch_size,
          .delay = delay,
          .sliding = ae_params.window_mode,
          .stats_window_size = (ae_params.stats_window_size + batch_size - 1) / batch_size * batch_size};
}

std::shared_ptr<ExposureSet<std::shared_ptr<rezaz_api::ExposureStatistics>>> CopyBundledPayloads(
    const ExposureStats* stats) {
  using Exposure = std::shared_ptr<rezaz_api::ExposureStatistics>;
  if (stats == nullptr) return nullptr;
  return std::make_shared<ExposureSet<Exposure>>(
      ExposureSetBase<Exposure>(stats->GetMode(), {stats->set().begin(), stats->set().end()}));
}

}  // namespace rezaz
