// The nodes of a session with a remote camera:
//
//   retiming ─> proxy_camera ─> mirror ─> rotate ─┬─> scaler ──────────────┬─> the streams, and the sources of a JPEG
//       │            ▲                            └─> SDR to HLG ─> scaler ┘
//       └─> scaler_request (the camera aims the scalers)
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/core/data_types/scaler_request.h"
#include "rezaz/core/proxy_camera/remapping_request_processor.h"
#include "rezaz/drivers/proxy_camera/proxy_camera_driver.h"
#include "rezaz/fabric/graph/processing_graph.h"

namespace rezaz {

enum class ProxyCameraMirrorMode : int32_t { kAuto = 0, kNone = 1, kHorizontal = 2, kVertical = 3 };
std::string_view ToString(ProxyCameraMirrorMode mode);

// All that is decided when the streams are configured.
struct ProxySubgraphOptions {
  CameraId remote_camera;
  ProxyStreamConfig remote_stream;
  Size active_array_size;          // of the remote camera
  Size session_active_array_size;  // of the camera as which the session was opened
  ProxyCameraMirrorMode mirror_mode = ProxyCameraMirrorMode::kNone;
  bool rotate = false;  // the remote camera does not turn its pictures itself
  std::vector<ScalerOutputSpec> sdr_outputs;
  std::vector<ScalerOutputSpec> hdr_outputs;
  std::optional<size_t> face_detection_output;  // among the SDR outputs
  std::optional<int32_t> jpeg_stream_id;
  std::vector<int32_t> unserved_stream_ids;  // such as data and a second video: their frames are dropped
};

// An error for streams that the camera cannot serve, of which it is told.
StatusOr<ProxySubgraphOptions> MakeProxySubgraphOptions(RemappingRequestProcessor& session,
                                                        const CameraId& remote_camera);

// Adds the nodes and connects them. Gives the one at which requests enter.
StatusOr<FrameworkEntryPoint*> AddProxySubgraph(const ProxySubgraphOptions& options, RemappingRequestProcessor& session,
                                                ProcessingGraph& graph);

}  // namespace rezaz
