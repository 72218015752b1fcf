#include "rezaz/core/scaler/scaler_context_output_distributor.h"

#include "rezaz/api/log/log.h"

namespace rezaz {

std::vector<ScalerBatchImages> DistributeControllerOutputs(const ScalerBatchImages& per_batch_outputs,
                                                           const std::vector<bool>& has_valid_output_for_image_port,
                                                           int32_t num_contexts, int32_t max_outputs_per_context) {
  const auto num_controller_outputs = static_cast<int32_t>(has_valid_output_for_image_port.size());
  CHECK(max_outputs_per_context * num_contexts >= num_controller_outputs)
      << "not enough scaler contexts to process all controller outputs";
  std::vector<ScalerBatchImages> shares(num_contexts);
  int32_t assigned = 0;
  for (int32_t output = 0; output < num_controller_outputs; ++output) {
    if (!has_valid_output_for_image_port[output]) continue;
    ScalerBatchImages& share = shares[assigned++ / max_outputs_per_context];
    share.resize(per_batch_outputs.size());
    for (size_t frame = 0; frame < share.size(); ++frame) {
      if (!per_batch_outputs[frame].empty()) share[frame].push_back(per_batch_outputs[frame].at(output));
    }
  }
  return shares;
}

}  // namespace rezaz
