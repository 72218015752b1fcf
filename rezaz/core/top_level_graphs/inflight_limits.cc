// How many requests of each stream may be in the graph: enough to keep every stage busy, and no more, for each holds
// buffers and adds to the delay.
#include <algorithm>

#include "rezaz/api/image/usage.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/controllers/secure_operation/secure_operation_utils.h"
#include "rezaz/core/session_context.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/core/top_level_graphs/camera_build.h"
#include "rezaz/utils/experiment_flag.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kDecrementAt30Fps{"vendor.camera.debug.decrement_max_hal_buffer_1080p30fps", 0,
                                              "fewer requests in flight, below 4K and 60 frames a second"};
constexpr Property<int32_t> kDecrementAt60Fps{"vendor.camera.debug.decrement_max_hal_buffer_1080p60fps", 0,
                                              "fewer requests in flight, below 4K at 60 frames a second"};

constexpr int32_t kPipelineDepth = 5;
constexpr int32_t kFrontEndDepth = 3;
constexpr int32_t kExtraForJpeg = 7;
constexpr int32_t kExtraForOthers = 2;
constexpr rezaz_api::StreamUseCase kDataUseCase = rezaz_api::StreamUseCase::kVendor1;

struct Limits {
  int32_t video;
  int32_t others;
};

int32_t GetDecrement(bool at_60_fps) {
  if (const int32_t decrement = (at_60_fps ? kDecrementAt60Fps : kDecrementAt30Fps).Get(); decrement != 0)
    return decrement;
  return ExperimentFlag(at_60_fps ? "decrement_max_hal_buffer_1080p60fps" : "decrement_max_hal_buffer_1080p30fps", 0)
      .GetIntValue();
}

Limits GetSingleFrameLimits(const CameraBuild& build, int32_t depth) {
  const auto& video = build.streams.yuv.video_stream_output_spec;
  const bool is_4k = video && video->size == k4k;
  const bool at_60_fps = build.fps_range.max == 60;
  if (at_60_fps) ++depth;
  if (at_60_fps && build.stages.bifurcate_streams && (build.stages.tnr || is_4k)) {
    ++depth;
    LOG(INFO) << (is_4k ? "Maximum inflight requests is increased by 1 for 4k video"
                        : "Maximum inflight requests is increased by 1 for 1080p video");
  }
  if (const int32_t decrement = is_4k ? 0 : std::clamp(GetDecrement(at_60_fps), 0, depth - 1); decrement != 0) {
    depth -= decrement;
    LOG(INFO) << "Maximum inflight requests is decreased by " << decrement << " for 1080p video";
  }
  Limits limits = {std::max(depth, build.stabilisation_delay), depth};
  if (build.options.scene_mode_is_portrait) {
    limits.others += 2;
    LOG(INFO) << "Maximum inflight requests is increased by 2 for rear Portrait mode";
  }
  return limits;
}

// Otherwise a preview beside a high-speed video, which gets one picture of a batch.
bool FillsEveryFrame(const CameraBuild& build) {
  return build.config.hfr_raw_streaming || build.fps_range.min == build.fps_range.max;
}

Limits GetLimits(const CameraBuild& build) {
  const IspSubgraph::Properties isp = build.isp->GetProperties();
  const int32_t depth = kPipelineDepth + isp.lacks_hw_dma_sync;
  const int32_t batches = depth * build.batch_size;
  const Limits limits = build.config.simplified_graph ? Limits{batches, FillsEveryFrame(build) ? batches : depth}
                                                      : GetSingleFrameLimits(build, depth);
  const int32_t extra = isp.has_ilk_aligner + (build.stages.tnr && isp.has_post_itsc_scaler);
  return {limits.video + extra, limits.others + extra};
}

int32_t GetStreamLimit(const CameraBuild& build, const Limits& limits, const StreamInfo& stream) {
  if (IsVideoUseCase(stream.use_case, stream.usage)) return limits.video;
  if (build.config.secure) {
    const Size size(stream.width, stream.height);
    const auto& previews = build.streams.yuv.preview_stream_output_specs;
    const bool is_preview =
        stream.format == HalPixelFormat::YCBCR_420_888 && !previews.empty() && previews.back().size == size;
    return is_preview ? GetSecureOperationMaxBuffers(size, stream.format) : GetFaceAuthMaxInflightBuffers();
  }
  if (stream.use_case == kDataUseCase && build.stages.eis) return limits.video;
  return limits.others + (stream.format == HalPixelFormat::BLOB ? kExtraForJpeg : kExtraForOthers);
}

// Of several videos it processes one, and converts them all.
bool IsWrittenByGpu(const CameraBuild& build, const StreamInfo& stream) {
  if (!IsVideoUseCase(stream.use_case, stream.usage)) return false;
  const bool is_processed = build.streams.feature.primary_video_stream_id == stream.stream_id;
  return (is_processed && (build.stages.eaf || build.stages.blur_refinement)) ||
         (build.options.format_converter_enabled && IsEncoderOnlyUsage(stream.usage));
}

}  // namespace

Status LimitInflightRequests(CameraBuild& build) {
  SessionContext& session = *build.options.session_context;
  const Limits limits = GetLimits(build);
  const int32_t prefetched = std::max(session.GetStreamBufferPrefetchSize() - 1, 0);
  absl::flat_hash_map<int32_t, uint32_t> requests;
  absl::flat_hash_map<int32_t, int32_t> buffers;
  absl::flat_hash_map<int32_t, uint64_t> usage;
  for (const auto& [id, stream] : build.graph_configuration.streams()) {
    requests[id] = GetStreamLimit(build, limits, stream);
    buffers[id] = requests[id] + prefetched;
    if (IsWrittenByGpu(build, stream)) usage[id] = kUsageGpuRenderTarget;
  }
  session.UpdateHalMaxBuffers(build.camera_id, buffers);
  session.UpdateHalStreamUsage(build.camera_id, usage);
  session.LimitStreamInflightRequests(requests);
  session.LimitFrontendInflightRequests(build.camera_id, kFrontEndDepth * build.batch_size);
  return OkStatus();
}

}  // namespace rezaz
