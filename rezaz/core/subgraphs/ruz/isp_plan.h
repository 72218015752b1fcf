// How one camera's pictures travel between the blocks of the image processor: which scaler serves which stream, and
// which links are compressed or read while they are written. Decided before any node is made.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/core/data_types/ip_connection.h"
#include "rezaz/core/data_types/pipeline_info.h"
#include "rezaz/core/subgraphs/isp_subgraph.h"
#include "rezaz/core/subgraphs/ruz/aligner_decider.h"

namespace rezaz {

// Tells the links of a JPEG that exceeds the video from those of the realtime streams and the video.
inline constexpr uint32_t kSnapshotChainIndex = 2;

struct IspLink {
  ConnectedIpPair blocks;
  BufferCompression compression = BufferCompression::kNone;
};

struct IspPlan {
  // A stream is in one of these, or has a path of its own: the video when it is bifurcated, a JPEG that exceeds it.
  std::vector<ScalerOutputSpec> realtime_scaler_specs;
  std::vector<ScalerOutputSpec> post_itsc_scaler_specs;  // scaled straight from the image pipe, without warp or crop
  size_t ilk_output = 0;                                 // which of them the ILK aligner gets, where there is one
  std::optional<int32_t> raw_to_yuv_stream_id;           // written by the image pipe itself

  AlignerKind aligner = AlignerKind::kNone;

  bool has_preview_scaler = false;
  bool has_preview_mesh_warp = false;
  bool has_post_itsc_scaler = false;

  IspLink csi_to_itp;
  IspLink itp_to_ztnr;
  IspLink ztnr_feedback;
  IspLink itp_to_gdc;
  IspLink ztnr_to_gdc;
  IspLink itp_to_scaler;
  IspLink ztnr_to_scaler;
  IspLink gdc_to_scaler;

  bool itp_to_ztnr_sync = false;
  bool preview_gdc_to_scaler_sync = false;
  bool video_gdc_to_scaler_sync = false;
  bool lacks_hw_dma_sync = false;
  bool two_stage_fences = false;
};

StatusOr<IspPlan> MakeIspPlan(const IspSubgraphArgs& args);

// One side of a link, for a node's spec; nothing for a link that is neither compressed nor synchronised.
std::vector<IpConnection> MakeLinkRecords(const SubgraphBuildContext& context, const IspLink& link, LinkRole role,
                                          bool synchronised = false, uint32_t chain_index = 0);

// Of a block that works by itself.
PipelineInfo MakePipelineInfo(PipelineInfo::IpType block, PipelineUseCase use_case, size_t max_outputs = 1);

}  // namespace rezaz
