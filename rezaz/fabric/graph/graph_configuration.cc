#include "rezaz/fabric/graph/graph_configuration.h"

#include <algorithm>
#include <utility>
#include <variant>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/core/data_types/hwl_types.h"

namespace rezaz {
namespace {

bool IsOutput(const StreamInfo& stream) { return stream.stream_type == rezaz_api::StreamType::kOutput; }
bool IsTunable(const StreamInfo& stream) { return stream.is_tunable; }

StreamInfo ToStreamInfo(const HwlStreamInfo& stream) {
  StreamInfo info;
  info.stream_id = stream.stream_id;
  info.format = stream.format;
  info.is_implementation_defined_format = stream.is_implementation_defined_format;
  info.width = stream.width;
  info.height = stream.height;
  info.usage = stream.usage;
  info.stream_type = stream.stream_type;
  info.use_case = stream.use_case;
  info.data_space = stream.data_space;
  info.is_framework_physical_stream = stream.is_framework_physical_stream;
  info.dynamic_range_profile = stream.dynamic_range_profile;
  info.intended_for_max_resolution_mode = stream.intended_for_max_resolution_mode;
  info.group_id = stream.group_id;
  info.concurrent_multi_resolution = stream.framework_stream_flag;
  return info;
}

// The values of one field in those of the streams that are wanted.
template <typename Field>
absl::flat_hash_set<Field> Collect(const GraphConfiguration& configuration, const GraphConfiguration::StreamIds& ids,
                                   bool (*is_wanted)(const StreamInfo&), Field StreamInfo::* field) {
  absl::flat_hash_set<Field> values;
  for (const auto& [id, stream] : configuration.streams()) {
    if (ids.contains(id) && is_wanted(stream)) values.insert(stream.*field);
  }
  return values;
}

}  // namespace

Status GraphConfiguration::AddStreams(const CameraId& camera, const std::vector<HwlStreamInfo>& streams) {
  camera_ids_.insert(camera);
  for (const HwlStreamInfo& stream : streams) RETURN_IF_ERROR(AddStream(camera, ToStreamInfo(stream)));
  return OkStatus();
}

Status GraphConfiguration::AddStream(const CameraId& camera, StreamInfo stream) {
  camera_ids_.insert(camera);
  stream.camera_id = camera;
  stream.is_tunable =
      IsOutput(stream) && stream.use_case != rezaz_api::StreamUseCase::kVendor1 && !IsRawFormat(stream.format);
  if (streams_.try_emplace(stream.stream_id, stream).second) return OkStatus();
  return InvalidArgumentErrorBuilder() << "Duplicate framework stream ID (" << stream.stream_id
                                       << "), AddStreams() failed";
}

Status GraphConfiguration::SetSessionParams(const CameraId& camera,
                                            std::shared_ptr<const CameraMetadata> session_params) {
  CHECK(session_params != nullptr);
  if (session_params_.try_emplace(camera, std::move(session_params)).second) return OkStatus();
  return InvalidArgumentErrorBuilder() << "session_params for CameraId(" << CameraIdToString(camera)
                                       << ") has already set!";
}

Status GraphConfiguration::SetStreamConfigurationMode(const CameraId& camera, rezaz_api::StreamConfigurationMode mode) {
  if (modes_.try_emplace(camera, mode).second) return OkStatus();
  return InvalidArgumentErrorBuilder() << "stream configuration mode for CameraId(" << CameraIdToString(camera)
                                       << ") has already set!";
}

Status GraphConfiguration::UpdateStreamFormat(int32_t stream_id, HalPixelFormat format) {
  const auto it = streams_.find(stream_id);
  if (it == streams_.end()) {
    return NotFoundErrorBuilder() << "Updating format " << FormatToString(format) << " failed, stream_id " << stream_id
                                  << " is not found";
  }
  it->second.format = format;
  return OkStatus();
}

Status GraphConfiguration::UpdateIsTunable(int32_t stream_id, bool is_tunable) {
  const auto it = streams_.find(stream_id);
  if (it == streams_.end()) {
    return NotFoundErrorBuilder() << "Updating is_tunable flag failed, stream_id " << stream_id << " is not found";
  }
  it->second.is_tunable = is_tunable;
  return OkStatus();
}

std::shared_ptr<GraphConfiguration> GraphConfiguration::MakeCameraConfiguration(const CameraId& camera_id) const {
  CHECK(camera_ids_.find(camera_id) != camera_ids_.end());
  auto configuration = std::make_shared<GraphConfiguration>();
  configuration->camera_ids_.insert(camera_id);
  for (const auto& [id, stream] : streams_) {
    if (stream.camera_id == camera_id) configuration->streams_.emplace(id, stream);
  }
  if (const auto it = session_params_.find(camera_id); it != session_params_.end()) {
    configuration->session_params_.insert(*it);
  }
  if (const auto it = modes_.find(camera_id); it != modes_.end()) configuration->modes_.insert(*it);
  configuration->physical_streams_grouped = physical_streams_grouped;
  return configuration;
}

const StreamInfo* GraphConfiguration::FindStream(int32_t stream_id) const {
  const auto it = streams_.find(stream_id);
  return it != streams_.end() ? &it->second : nullptr;
}

StatusOr<CameraId> GraphConfiguration::GetStreamCameraId(int32_t stream_id) const {
  if (const StreamInfo* stream = FindStream(stream_id)) return stream->camera_id;
  return NotFoundErrorBuilder() << "Can't find stream " << stream_id;
}

StatusOr<rezaz_api::StreamUseCase> GraphConfiguration::GetStreamUseCase(int32_t stream_id) const {
  if (const StreamInfo* stream = FindStream(stream_id)) return stream->use_case;
  return NotFoundErrorBuilder() << "stream ID " << stream_id << " wasn't found in the stream info map";
}

rezaz_api::DynamicRangeProfile GraphConfiguration::GetDynamicRangeProfile(int32_t stream_id) const {
  const StreamInfo* stream = FindStream(stream_id);
  return stream != nullptr && IsOutput(*stream) ? stream->dynamic_range_profile
                                                : rezaz_api::DynamicRangeProfile::kStandard;
}

const CameraMetadata* GraphConfiguration::GetSessionParams(const CameraId& camera) const {
  const auto it = session_params_.find(camera);
  return it != session_params_.end() ? it->second.get() : nullptr;
}

StatusOr<rezaz_api::StreamConfigurationMode> GraphConfiguration::GetStreamConfigurationMode(
    const CameraId& camera) const {
  if (const auto it = modes_.find(camera); it != modes_.end()) return it->second;
  return NotFoundErrorBuilder() << "No StreamConfigurationMode registered for camera: " << CameraIdToString(camera);
}

int32_t GraphConfiguration::CountStreamsOfTypeZero() const {
  return std::ranges::count_if(streams_, [](const auto& entry) { return !IsOutput(entry.second); });
}

int32_t GraphConfiguration::CountStreamsWithFormat(HalPixelFormat format) const {
  return std::ranges::count_if(streams_, [format](const auto& entry) { return entry.second.format == format; });
}

absl::flat_hash_map<int32_t, uint64_t> GraphConfiguration::GetUsageByStreamId() const {
  absl::flat_hash_map<int32_t, uint64_t> usages;
  for (const auto& [id, stream] : streams_) {
    if (IsOutput(stream)) usages.emplace(id, stream.usage);
  }
  return usages;
}

absl::flat_hash_set<HalPixelFormat> GraphConfiguration::GetFormats(const StreamIds& ids) const {
  return Collect(*this, ids, IsOutput, &StreamInfo::format);
}

absl::flat_hash_set<rezaz_api::CustomDataSpace> GraphConfiguration::GetCustomDataSpaces(const StreamIds& ids) const {
  absl::flat_hash_set<rezaz_api::CustomDataSpace> data_spaces;
  for (const auto& [id, stream] : streams_) {
    const auto* custom = std::get_if<rezaz_api::CustomDataSpace>(&stream.data_space);
    if (custom != nullptr && ids.contains(id) && IsOutput(stream)) data_spaces.insert(*custom);
  }
  return data_spaces;
}

absl::flat_hash_set<HalPixelFormat> GraphConfiguration::GetTunableFormats(const StreamIds& ids) const {
  return Collect(*this, ids, IsTunable, &StreamInfo::format);
}

absl::flat_hash_set<rezaz_api::StreamUseCase> GraphConfiguration::GetTunableUseCases(const StreamIds& ids) const {
  return Collect(*this, ids, IsTunable, &StreamInfo::use_case);
}

uint64_t GraphConfiguration::GetCombinedTunableUsage(const StreamIds& ids) const {
  uint64_t usage = 0;
  for (const auto& [id, stream] : streams_) {
    if (ids.contains(id) && stream.is_tunable) usage |= stream.usage;
  }
  return usage;
}

std::string GraphConfiguration::DebugStr() const {
  std::vector<std::string> lines;
  for (const auto& [id, stream] : streams_) lines.push_back(stream.DebugStr());
  std::ranges::sort(lines);
  for (const auto& [camera, mode] : modes_) {
    lines.push_back(
        StrCat("{type: StreamConfigurationMode, ", CameraIdToString(camera), ": ", rezaz_api::ToString(mode), "}"));
  }
  return StrJoin(lines, "\n");
}

void GraphConfiguration::Log() const { LOG(INFO) << "\n" << DebugStr(); }

}  // namespace rezaz
