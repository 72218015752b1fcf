// The streams of one camera, sorted by what they are for. Every builder of a subgraph decides its nodes from this.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/scaler_request.h"
#include "rezaz/core/subgraphs/subgraph_config.h"

namespace rezaz {

class CameraMetadata;
class DeviceContext;
class GraphConfiguration;

struct RawStreamInfo {
  int32_t stream_id = -1;
  HalPixelFormat format{};
  CameraId camera_id;
};

// A stream that carries records in place of pictures.
struct DataStreamInfo {
  int32_t stream_id = -1;
  Size size;
  HalPixelFormat format{};
};

// The stream on which a feature node works.
struct FeatureStream {
  int32_t stream_id = -1;
  Size size;
};

struct EafStreamSpec : FeatureStream {
  // One of the two: the stream's format without compression, which the graphics processor writes.
  std::optional<HalPixelFormat> gpu_processed_video_format;
  std::optional<HalPixelFormat> gpu_processed_preview_format;
};

struct BlurRefinementStreamSpec : FeatureStream {
  HalPixelFormat gpu_processed_video_format{};  // the stream's, without compression
  bool is_10bit_hdr = false;
};

struct ParsedStreamInfo {
  using Spec = ScalerOutputSpec;

  struct {
    std::vector<RawStreamInfo> raw_streams;  // Bayer
    std::optional<Size> raw_stream_resolution;
    std::optional<int32_t> pd_raw_stream_id;
  } raw;

  struct {
    std::vector<Spec> preview_stream_output_specs;
    std::optional<Spec> video_stream_output_spec;
    std::optional<Spec> video_call_stream_output_spec;
    std::optional<Spec> aizoom_pip_stream_output_spec;
    std::optional<Spec> fe_yuv_stream_output_spec;
    std::optional<Spec> vuzivaz64_video_stream_output_spec;
    std::optional<Spec> devoza_video_stream_output_spec;
    std::vector<Spec> other_stream_output_specs;
    std::vector<Spec> reprocessing_stream_output_specs;
    std::optional<DataStreamInfo> data_stream;
  } yuv;

  struct {
    std::optional<DataStreamInfo> proto_stream;
    struct {
      std::vector<Spec> jpeg_input_specs;  // the main image, then the thumbnail
      std::optional<int32_t> jpeg_stream_id;
      std::optional<Size> jpeg_size;
      bool is_ultrahdr = false;
    } jpeg;
  } blob;

  struct {
    std::optional<BlurRefinementStreamSpec> blur_refinement_stream_spec;
    std::optional<EafStreamSpec> eaf_stream_spec;
    std::optional<FeatureStream> blending_stream_spec;
    std::optional<FeatureStream> video_denoise_stream;
    std::optional<int32_t> primary_video_stream_id;
  } feature;

  Size max_output_stream_size;  // the largest width and the largest height
  Size max_stream_size;         // the same, or the image that a phase-detection stream needs
  bool has_narrower_than_16x9_output = false;
  bool single_preview_stream_only = false;
  std::vector<Size> output_stream_sizes;
  std::vector<int32_t> full_size_stream_ids;  // within 5 % of max_output_stream_size
  absl::flat_hash_map<int32_t, rezaz_api::DynamicRangeProfile> dynamic_range_profiles;  // those that are not standard

  // Of the back end; the front end's YUV stream does not count.
  bool HasYuvOutput() const;
  bool HasYuvOrJpegOutput() const { return HasYuvOutput() || !blob.jpeg.jpeg_input_specs.empty(); }

  // Bayer and phase detection.
  absl::flat_hash_set<int32_t> GetRawStreamIds() const;

  // The streams that a scaler or a feature node delivers, in the order in which they are wired.
  std::vector<int32_t> GetYuvStreamIds() const;

  // What the realtime path must be large enough for: previews, video call, other YUV streams, and a JPEG unless it is
  // larger than the video; the video when there is nothing else.
  std::vector<Spec> GetAllYuvOutputSpecs() const;
};

// Streams are taken in the order of their ids. InvalidArgument for a set that no graph serves, such as two JPEG
// streams.
StatusOr<ParsedStreamInfo> ParseStreamInfo(const SubgraphConfig& config, const GraphConfiguration& configuration,
                                           const DeviceContext& device_context);

// The parameters may be null.
bool IsFrontEndYuvOutputRequested(const CameraMetadata* session_params);

// For the video encoder, and neither shown nor drawn with.
bool IsEncoderOnlyUsage(uint64_t usage);

}  // namespace rezaz
