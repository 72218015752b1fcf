#include "rezaz/core/top_level_graphs/request_conditions.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/core/data_types/request_payload.h"

namespace rezaz {

RequestCondition ProcessedOutputCondition(const ParsedStreamInfo& streams, bool always) {
  return [raw_ids = streams.GetRawStreamIds(), always](const RequestPayload& request) {
    return always ||
           std::ranges::any_of(request.requested_output_streams(), [&](int32_t id) { return !raw_ids.contains(id); });
  };
}

RequestCondition PhysicalOutputCondition(const GraphConfiguration& configuration) {
  absl::flat_hash_set<int32_t> physical_ids;
  for (const auto& [id, stream] : configuration.streams()) {
    if (stream.is_framework_physical_stream && !IsRawFormat(stream.format)) physical_ids.insert(id);
  }
  return [ids = std::move(physical_ids)](const RequestPayload& request) {
    return std::ranges::any_of(request.requested_output_streams(), [&](int32_t id) { return ids.contains(id); });
  };
}

RequestCondition SnapshotRequestCondition(const ParsedStreamInfo& streams) {
  return [jpeg_id = streams.blob.jpeg.jpeg_stream_id](const RequestPayload& request) {
    if (!jpeg_id.has_value() || !request.requested_output_streams().contains(*jpeg_id)) return false;
    LOG(INFO) << CameraIdToString(request.camera_id()) << ", request " << request.request_id()
              << " is going to the snapshot pipeline";
    return true;
  };
}

RequestCondition RawishRequestCondition(const ParsedStreamInfo& streams) {
  const auto& video = streams.yuv.vuzivaz64_video_stream_output_spec ? streams.yuv.vuzivaz64_video_stream_output_spec
                                                                     : streams.yuv.devoza_video_stream_output_spec;
  return [stream_id = video ? std::optional(video->stream_id) : std::nullopt](const RequestPayload& request) {
    return stream_id.has_value() && request.requested_output_streams().contains(*stream_id);
  };
}

}  // namespace rezaz
