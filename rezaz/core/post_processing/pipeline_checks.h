// Checks of what a builder tells the node of a hardware block about its pipelines and links.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/ip_connection.h"
#include "rezaz/core/data_types/pipeline_info.h"

namespace rezaz {

// The pipelines that a node works on: those given, or one of its block alone. Fatal when several disagree on their
// number of outputs, or have none.
std::vector<PipelineInfo> ResolvePipelines(std::span<const PipelineInfo> given, PipelineInfo::IpType own_block);

// Gives every link that size. InvalidArgument for one that does not have `block` on the side that `role` names, and for
// a size that is not positive; `what` names the size, as in "input size for Scaler node".
Status SetStreamSizes(std::span<IpConnection> links, IspBlock block, LinkRole role, Size size, std::string_view what,
                      std::string_view node_class);

}  // namespace rezaz
