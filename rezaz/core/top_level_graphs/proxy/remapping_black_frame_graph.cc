#include "rezaz/core/top_level_graphs/proxy/remapping_black_frame_graph.h"

#include <utility>
#include <vector>

#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/core/privacy_switch/black_image_node.h"
#include "rezaz/core/top_level_graphs/proxy/remapped_build.h"

namespace rezaz {
namespace {

// The processor draws into plain memory.
Status DecompressStreams(RemappingRequestProcessor& session) {
  std::vector<std::pair<int32_t, HalPixelFormat>> changes;
  for (const auto& [id, stream] : session.GetGraphConfiguration()->streams()) {
    if (!stream.is_implementation_defined_format || !IsCompressedFormat(stream.format)) continue;
    const HalPixelFormat plain = CompressedFormatToNonCompressedFormat(stream.format);
    // The framework does not know the packed format.
    changes.emplace_back(id, plain == HalPixelFormat::YCBCR_10_PACKED ? HalPixelFormat::YCBCR_P010 : plain);
  }
  for (const auto& [id, format] : changes) {
    RETURN_IF_ERROR(session.GetGraphConfiguration()->UpdateStreamFormat(id, format));
    session.UpdateHalPixelFormat(session.GetCameraId(), id, format);
  }
  return OkStatus();
}

StatusOr<FrameworkEntryPoint*> AddBlackFrameSubgraph(RemappingRequestProcessor& session, ProcessingGraph& graph) {
  ASSIGN_OR_RETURN(RemappedBuild build, RemappedBuild::Begin(session, graph));
  ASSIGN_OR_RETURN(auto* const metadata, build.Add(CameraOffMetadataNode::Make("camera_off_metadata")));
  Connect(metadata->request(), build.retiming->request());
  build.metadata.AddEarly(metadata->metadata());
  for (const auto& [id, stream] : build.graph_configuration.streams()) {
    const Size size(stream.width, stream.height);
    ASSIGN_OR_RETURN(auto* const image, build.Add(BlackImageNode::Make(StrCat("black_image", id), build.allocator, size,
                                                                       stream.format, id, build.device_context)));
    Connect(image->input_request(), build.retiming->request());
    Connect(build.retiming->GetInputStreamIndex(id), image->output_image());
  }
  RETURN_IF_ERROR(build.AddAggregator().status());
  return build.retiming;
}

}  // namespace

StatusOr<RemappingGraph::Maker> RemappingBlackFrameGraph::MakeFactory(std::string graph_name,
                                                                      SessionContext* session_context) {
  ASSIGN_OR_RETURN(const Params params, Prepare("RemappingBlackFrameGraph", std::move(graph_name), session_context));
  const std::optional<CameraId>& remote = params.request_processor->GetGraphConfiguration()->proxy_camera;
  if (!remote) return FailedPreconditionError("RemappingBlackFrameGraph only supports remapping usage");
  if (remote->GetModuleSpec().position != CameraPosition::kRemote) {
    return FailedPreconditionError("RemappingBlackFrameGraph only supports remapping with proxy cameras");
  }
  RETURN_IF_ERROR(DecompressStreams(*params.request_processor));
  return Maker([params] {
    const PerfTrace trace(0, "RemappingBlackFrameGraph::MakeFactory");
    return Build<RemappingBlackFrameGraph>(
        params, [&](ProcessingGraph& graph) { return AddBlackFrameSubgraph(*params.request_processor, graph); });
  });
}

}  // namespace rezaz
