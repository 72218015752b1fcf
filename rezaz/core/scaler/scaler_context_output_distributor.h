// Spreads the outputs of a batch over the contexts of a scaler node, when one context cannot write them all.
#pragma once

#include <cstdint>
#include <vector>

#include "rezaz/core/scaler/scaler_output_image_allocator.h"

namespace rezaz {

using ScalerBatchImages = std::vector<ScalerImages>;  // by frame; empty for one that is dropped

// The share of each context, filled in the order of the valid outputs; empty for a context without work. Fatal when the
// contexts could not take all outputs.
std::vector<ScalerBatchImages> DistributeControllerOutputs(const ScalerBatchImages& per_batch_outputs,
                                                           const std::vector<bool>& has_valid_output_for_image_port,
                                                           int32_t num_contexts, int32_t max_outputs_per_context);

}  // namespace rezaz
