#include "rezaz/core/post_processing/pipeline_checks.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

std::vector<PipelineInfo> ResolvePipelines(std::span<const PipelineInfo> given, PipelineInfo::IpType own_block) {
  if (given.empty()) return {{.pipeline_ips = {own_block}}};
  for (const PipelineInfo& other : given.subspan(1)) {
    CHECK_GE(given.front().max_outputs, 1) << "pipeline max_outputs must be positive";
    CHECK_EQ(other.max_outputs, given.front().max_outputs) << "max_outputs_per_context inconsistent between contexts";
  }
  return {given.begin(), given.end()};
}

Status SetStreamSizes(std::span<IpConnection> links, IspBlock block, LinkRole role, Size size, std::string_view what,
                      std::string_view node_class) {
  const bool is_input = role == LinkRole::kConsumer;
  for (IpConnection& link : links) {
    const ConnectedIpPair& pair = link.key.connected_ip_pair;
    if ((is_input ? pair.consumer : pair.producer) != block) {
      return InvalidArgumentErrorBuilder() << (is_input ? "Invalid IP connection between input connection IP pair "
                                                        : "Invalid IP connection between output connection IP pair ")
                                           << pair << " detected when trying to update stream size for " << node_class;
    }
    if (size.width <= 0 || size.height <= 0) return InvalidArgumentErrorBuilder() << "Invalid " << what;
    link.stream_size = size;
  }
  return OkStatus();
}

}  // namespace rezaz
