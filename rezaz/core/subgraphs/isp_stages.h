// Which stages a camera's pictures go through. Decided once for each subgraph, from its switches, its streams and the
// device; the builders read the answers and do not ask again.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/core/subgraphs/parsed_stream_info.h"
#include "rezaz/core/subgraphs/subgraph_config.h"

namespace rezaz {

struct IspStages {
  struct StreamFormat {
    int32_t stream_id = -1;
    HalPixelFormat format{};
  };

  bool back_end = false;           // raw images become YUV at all
  bool raw_to_yuv_scaler = false;  // the image pipe crops and scales
  bool scaler_requests = false;  // some scaler needs to be told what a request wants; only then is there a scaler crop
  bool tnr = false;              // temporal denoise
  bool refine_gmv = false;

  bool mesh_warp = false;
  // What makes its meshes; two of them exclude each other.
  bool eis = false;
  bool rectiface = false;
  bool facestab = false;
  bool stabilises() const { return eis || rectiface || facestab; }
  bool standalone_mesh_warp = false;  // none of the three: a test mesh

  bool bifurcate_streams = false;  // the video is warped and scaled apart from the other streams
  // And so is the JPEG, from an image pipe of its own. The names of the nodes on that way begin with
  // kSnapshotExceedingVideo, which tells them that they serve snapshots only.
  bool snapshot_exceeding_video = false;

  bool blur_refinement = false;
  bool eaf = false;
  bool adaptive_stream = false;
  bool uncompressed_yuv_for_didoroviz = false;
  std::optional<StreamFormat> gpu_processed_video_stream;  // needs a format that the graphics processor writes
};

IspStages DecideIspStages(const SubgraphConfig& config, const GraphConfiguration& configuration,
                          const ParsedStreamInfo& streams, const DeviceContext& device_context);

// What the stream parser must know beforehand.
bool IsBifurcateStreamsEnabled(const SubgraphConfig& config, const ParsedStreamInfo& streams);

// The revision with which features compare their needs: the chip's, unless the product says otherwise.
int32_t GetFeatureRevision(const DeviceContext& device_context);

// Session parameters may be null.
bool IsRearWidePortraitMode(const CameraMetadata* session_params, const CameraId& camera);
bool IsVideoBokehRearWideSession(const SubgraphConfig& config, const CameraMetadata* session_params,
                                 const CameraId& camera);
bool IsLookaheadEisRequested(const CameraMetadata* session_params);
bool IsRotateAndCropRequested(const CameraMetadata* session_params, const CameraId& camera);  // front cameras only

}  // namespace rezaz
