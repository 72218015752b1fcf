#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/strings/printable.h"
#include "rezaz/fabric/graph/stream_info.h"

namespace rezaz {

struct HwlStreamInfo;

// What a session must serve: the streams, session parameters and mode of each camera. A value: copies share only the
// session parameters. Written while streams are configured and the graph is built, read-only once it runs.
class GraphConfiguration : public Printable {
 public:
  using StreamIds = absl::flat_hash_set<int32_t>;  // ids that are not configured are ignored

  // InvalidArgument for a stream id, session parameters or a mode that is there already; what was added before stays.
  Status AddStreams(const CameraId& camera, const std::vector<HwlStreamInfo>& streams);
  Status AddStream(const CameraId& camera, StreamInfo stream);  // sets camera_id and is_tunable
  Status SetSessionParams(const CameraId& camera, std::shared_ptr<const CameraMetadata> session_params);
  Status SetStreamConfigurationMode(const CameraId& camera, rezaz_api::StreamConfigurationMode mode);

  // NotFound for a stream that is not configured.
  Status UpdateStreamFormat(int32_t stream_id, HalPixelFormat format);
  Status UpdateIsTunable(int32_t stream_id, bool is_tunable);

  // The streams, session parameters and mode of one of the configured cameras.
  std::shared_ptr<GraphConfiguration> MakeCameraConfiguration(const CameraId& camera) const;

  const std::set<CameraId>& camera_ids() const { return camera_ids_; }
  const absl::flat_hash_map<int32_t, StreamInfo>& streams() const { return streams_; }
  const StreamInfo* FindStream(int32_t stream_id) const;  // null when it is not configured
  bool HasStream(int32_t stream_id) const { return FindStream(stream_id) != nullptr; }
  StatusOr<CameraId> GetStreamCameraId(int32_t stream_id) const;
  StatusOr<rezaz_api::StreamUseCase> GetStreamUseCase(int32_t stream_id) const;
  rezaz_api::DynamicRangeProfile GetDynamicRangeProfile(int32_t stream_id) const;  // of an output stream
  const CameraMetadata* GetSessionParams(const CameraId& camera) const;            // null when there are none
  StatusOr<rezaz_api::StreamConfigurationMode> GetStreamConfigurationMode(const CameraId& camera) const;

  int32_t CountStreamsOfTypeZero() const;  // input streams
  int32_t CountStreamsWithFormat(HalPixelFormat format) const;

  // These walk all streams: on the path of a frame, keep the answer for each set of ids.
  absl::flat_hash_map<int32_t, uint64_t> GetUsageByStreamId() const;                                // of output streams
  absl::flat_hash_set<HalPixelFormat> GetFormats(const StreamIds& ids) const;                       // of output streams
  absl::flat_hash_set<rezaz_api::CustomDataSpace> GetCustomDataSpaces(const StreamIds& ids) const;  // of output streams
  absl::flat_hash_set<HalPixelFormat> GetTunableFormats(const StreamIds& ids) const;
  absl::flat_hash_set<rezaz_api::StreamUseCase> GetTunableUseCases(const StreamIds& ids) const;
  uint64_t GetCombinedTunableUsage(const StreamIds& ids) const;

  std::string DebugStr() const override;  // also ToString
  void Log() const;

  bool physical_streams_grouped = false;       // every stream of a physical camera belongs to a stream group
  bool configured_for_logical_camera = false;  // the streams of the logical camera were shared out among its cameras
  std::optional<CameraId> proxy_camera;        // the remote camera that replaces the session's

 private:
  std::set<CameraId> camera_ids_;
  absl::flat_hash_map<int32_t, StreamInfo> streams_;
  absl::flat_hash_map<CameraId, std::shared_ptr<const CameraMetadata>> session_params_;
  absl::flat_hash_map<CameraId, rezaz_api::StreamConfigurationMode> modes_;
};

}  // namespace rezaz
