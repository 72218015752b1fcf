#include "rezaz_hwl/streams/stream_validation.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <optional>
#include <set>
#include <string>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

using aidl::android::hardware::graphics::common::BufferUsage;
using android::ui::PixelFormat;
using zch::Stream;

constexpr uint64_t kDeviceStateNormal = 0;
constexpr uint64_t kDeviceStateFolded = 4;

enum StreamClass { kRaw, kProcessed, kStall, kInput, kStreamClassCount };
using StreamCounts = std::array<int32_t, kStreamClassCount>;

struct StreamClassRow {
  zch::StreamType type;
  PixelFormat format;
  StreamClass stream_class;
};

constexpr StreamClassRow kStreamClasses[] = {
    {zch::StreamType::kOutput, PixelFormat::RAW16, kRaw},
    {zch::StreamType::kOutput, PixelFormat::RAW10, kRaw},
    {zch::StreamType::kOutput, PixelFormat::RAW12, kRaw},
    {zch::StreamType::kOutput, PixelFormat::RGB_888, kProcessed},
    {zch::StreamType::kOutput, PixelFormat::YCRCB_420_SP, kProcessed},
    {zch::StreamType::kOutput, PixelFormat::IMPLEMENTATION_DEFINED, kProcessed},
    {zch::StreamType::kOutput, PixelFormat::YCBCR_420_888, kProcessed},
    {zch::StreamType::kOutput, PixelFormat::YCBCR_P010, kProcessed},
    {zch::StreamType::kOutput, PixelFormat::BLOB, kStall},
    {zch::StreamType::kInput, PixelFormat::IMPLEMENTATION_DEFINED, kInput},
    {zch::StreamType::kInput, PixelFormat::RAW10, kInput},
    {zch::StreamType::kInput, PixelFormat::RAW12, kInput},
};

bool IsOutput(const Stream& stream) { return stream.stream_type == zch::StreamType::kOutput; }
bool IsDepth(const Stream& stream) { return stream.data_space == android::ui::Dataspace::DEPTH; }

// Whether the tag, a list of records of `stride` values, has one that begins with `key`. Null lists nothing.
bool ListsRecord(const CameraMetadata* characteristics, uint32_t tag, size_t stride,
                 std::initializer_list<int64_t> key) {
  if (characteristics == nullptr) return false;
  const auto values = characteristics->GetEntryData<int32_t>(tag);
  for (size_t start = 0; start + stride <= values.size(); start += stride) {
    if (std::equal(key.begin(), key.end(), values.begin() + start)) return true;
  }
  return false;
}

bool ListsStream(const CameraMetadata* characteristics, uint32_t tag, const Stream& stream) {
  return ListsRecord(characteristics, tag, 4,
                     {EnumToValue(stream.format), stream.width, stream.height, EnumToValue(stream.stream_type)});
}

bool ListsRaw10Size(const CameraMetadata* characteristics, const Stream& stream) {
  return stream.format == PixelFormat::RAW10 && IsOutput(stream) &&
         (ListsRecord(characteristics, rezaz_vendor_tags::kRaw10Sizes1, 2, {stream.width, stream.height}) ||
          ListsRecord(characteristics, rezaz_vendor_tags::kRaw10Sizes2, 2, {stream.width, stream.height}));
}

bool ValidateStreamConfiguration(const Stream& stream, const CameraMetadata& characteristics) {
  for (const uint32_t tag : {ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS,
                             ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS_MAXIMUM_RESOLUTION,
                             ANDROID_DEPTH_AVAILABLE_DEPTH_STREAM_CONFIGURATIONS}) {
    if (ListsStream(&characteristics, tag, stream)) return true;
  }
  if (ListsRaw10Size(&characteristics, stream)) return true;
  LOG(ERROR) << "None of the available stream configurations matched stream: format: " << EnumToValue(stream.format)
             << ", width: " << stream.width << ", height: " << stream.height
             << ", stream_type: " << EnumToValue(stream.stream_type);
  return false;
}

StreamCounts ReadStreamLimits(const CameraMetadata& characteristics) {
  StreamCounts limits = {};
  const auto outputs = characteristics.GetEntryData<int32_t>(ANDROID_REQUEST_MAX_NUM_OUTPUT_STREAMS);
  std::copy_n(outputs.begin(), std::min<size_t>(outputs.size(), kInput), limits.begin());
  const auto inputs = characteristics.GetEntryData<int32_t>(ANDROID_REQUEST_MAX_NUM_INPUT_STREAMS);
  if (!inputs.empty()) limits[kInput] = inputs[0];
  return limits;
}

bool CountStream(const Stream& stream, const StreamCounts& limits, StreamCounts& counts) {
  const auto* row = std::ranges::find_if(kStreamClasses, [&](const StreamClassRow& candidate) {
    return candidate.type == stream.stream_type && candidate.format == stream.format;
  });
  if (row == std::end(kStreamClasses)) {
    LOG(ERROR) << (IsOutput(stream) ? "Unsupported format for output stream: "
                                    : "Unsupported format for input stream: ")
               << EnumToValue(stream.format);
    return false;
  }
  if (++counts[row->stream_class] <= limits[row->stream_class]) return true;
  const auto usage = [&](StreamClass kind) { return StrCat(counts[kind], "/", limits[kind]); };
  LOG(ERROR) << "Stream number is more than expected!, raw(" << usage(kRaw) << "), processed(" << usage(kProcessed)
             << "), stall(" << usage(kStall) << "), input(" << usage(kInput) << ")";
  return false;
}

// The streams that one camera, the described one or a physical camera of it, has to deliver.
bool ValidateStreamsOfCamera(uint32_t id, const std::vector<Stream>& streams, zch::StreamConfigurationMode mode,
                             const CameraDescription& camera) {
  const CameraMetadata* characteristics = camera.Find(id);
  if (characteristics == nullptr) {
    LOG(ERROR) << "Camera " << camera.camera_id << " has no physical camera " << id;
    return false;
  }
  const StreamCounts limits = ReadStreamLimits(*characteristics);
  StreamCounts counts = {};
  for (const Stream& stream : streams) {
    if (mode == zch::StreamConfigurationMode::kConstrainedHighSpeed &&
        !ListsRecord(camera.characteristics, ANDROID_CONTROL_AVAILABLE_HIGH_SPEED_VIDEO_CONFIGURATIONS, 5,
                     {stream.width, stream.height})) {
      return false;
    }
    if (!ValidateStreamConfiguration(stream, *characteristics)) {
      LOG(ERROR) << "ValidateStreamConfiguration failed!";
      return false;
    }
    if (!ValidateStreamUseCase(stream, *characteristics)) {
      LOG(ERROR) << "ValidateStreamUseCase failed!";
      return false;
    }
    if (!IsDepth(stream) && !CountStream(stream, limits, counts)) return false;
  }
  return true;
}

uint32_t ConfigurationsTagOf(const Stream& stream) {
  if (IsDepth(stream)) return ANDROID_DEPTH_AVAILABLE_DEPTH_STREAM_CONFIGURATIONS;
  return stream.intended_for_max_resolution_mode ? ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS_MAXIMUM_RESOLUTION
                                                 : ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS;
}

std::string Describe(const Stream& stream, uint32_t camera_id) {
  return StrCat(stream.id, ", format: ", stream.format, ", width: ", stream.width, ", height: ", stream.height,
                ", camera_id: ", camera_id, ", is_physical_camera_stream: ", stream.is_physical_camera_stream,
                ", physical_camera_id: ", stream.physical_camera_id, ", is_depth_stream: ", IsDepth(stream));
}

bool IsStreamAvailable(const Stream& stream, const CameraDescription& camera) {
  const CameraMetadata* physical = camera.Find(stream.physical_camera_id);
  const CameraMetadata* source = stream.is_physical_camera_stream ? physical : camera.characteristics;
  if (source == nullptr) {
    LOG(ERROR) << "Camera " << camera.camera_id << " has no physical camera " << stream.physical_camera_id;
    return false;
  }
  if (!ValidateStreamUseCase(stream, *source)) {
    LOG(ERROR) << "StreamUseCase " << stream.use_case << " is not supported!";
    return false;
  }
  const uint32_t tag = ConfigurationsTagOf(stream);
  if (ListsStream(camera.characteristics, tag, stream) || ListsStream(source, tag, stream)) return true;

  for (const CameraMetadata* characteristics : {camera.characteristics, physical}) {
    if (ListsStream(characteristics, rezaz_vendor_tags::kReprocessingConfigurations, stream) ||
        ListsRaw10Size(characteristics, stream)) {
      LOG(VERBOSE) << "The stream found under restricted/face auth stream configuration, id: "
                   << Describe(stream, camera.camera_id);
      return true;
    }
  }
  LOG(ERROR) << "The stream is not available, id: " << Describe(stream, camera.camera_id);
  return false;
}

}  // namespace

const CameraMetadata* CameraDescription::Find(uint32_t id) const {
  if (id == camera_id) return characteristics;
  const auto found = physical_characteristics.find(id);
  return found != physical_characteristics.end() ? found->second : nullptr;
}

bool HasProtectedStream(std::span<const Stream> streams) {
  return std::ranges::any_of(streams,
                             [](const Stream& stream) { return stream.usage & EnumToValue(BufferUsage::PROTECTED); });
}

bool ValidateStreamUseCase(const Stream& stream, const CameraMetadata& characteristics) {
  if (stream.use_case == 0) return true;
  const auto available = characteristics.GetEntryData<int64_t>(ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES);
  return std::ranges::count(available, stream.use_case) > 0;
}

bool ValidateStreamConfigurationMode(zch::StreamConfigurationMode mode, const CameraMetadata& characteristics) {
  if (mode == zch::StreamConfigurationMode::kNormal) return true;
  const auto capabilities = characteristics.GetEntryData<uint8_t>(ANDROID_REQUEST_AVAILABLE_CAPABILITIES);
  if (std::ranges::count(capabilities, ANDROID_REQUEST_AVAILABLE_CAPABILITIES_CONSTRAINED_HIGH_SPEED_VIDEO) > 0) {
    return true;
  }
  LOG(ERROR) << "ValidateStreamConfigurationMode() failed!, mode: " << EnumToValue(mode);
  return false;
}

bool ValidateStreamCombination(const zch::StreamConfiguration& config, const CameraDescription& camera,
                               bool is_logical_camera) {
  std::map<uint32_t, std::vector<Stream>> streams_by_camera;
  for (const Stream& stream : config.streams) {
    streams_by_camera[stream.is_physical_camera_stream ? stream.physical_camera_id : camera.camera_id].push_back(
        stream);
  }
  for (const auto& [id, streams] : streams_by_camera) {
    if (ValidateStreamsOfCamera(id, streams, config.operation_mode, camera)) continue;
    if (!is_logical_camera) {
      LOG(ERROR) << "Validate streams for physical camera " << id << " failed!";
    } else if (id == camera.camera_id) {
      LOG(ERROR) << "Validate logical streams for camera " << id << " failed!";
    } else {
      LOG(ERROR) << "Validate physical streams for camera " << camera.camera_id << ":" << id << " failed!";
    }
    return false;
  }
  return true;
}

bool ValidateStreams(std::span<const Stream> streams, const CameraDescription& camera) {
  std::set<int32_t> ids;
  for (const Stream& stream : streams) {
    if (stream.id < 0) {
      LOG(ERROR) << "The stream id must be non-negative value, id: " << stream.id;
      return false;
    }
    if (!ids.insert(stream.id).second) {
      LOG(ERROR) << "Two streams have the id " << stream.id;
      return false;
    }
    if (!IsStreamAvailable(stream, camera)) return false;
  }
  return true;
}

bool ValidateLogicalFrontCamera(std::span<const Stream> streams, bool has_inner_or_outer_front, uint64_t device_state,
                                const std::map<uint32_t, CameraPosition>& positions) {
  if (has_inner_or_outer_front) {
    for (const Stream& stream : streams) {
      const auto position = positions.find(stream.physical_camera_id);
      if (position == positions.end()) continue;
      if ((position->second == CameraPosition::kFrontOuter && device_state == kDeviceStateNormal) ||
          (position->second == CameraPosition::kFrontInner && device_state == kDeviceStateFolded)) {
        LOG(WARNING) << "configuring front camera that doesn't match current device state " << device_state;
      }
    }
    return true;
  }

  std::set<uint32_t> physical_cameras;
  bool has_logical_output = false;
  for (const Stream& stream : streams) {
    if (stream.stream_type == zch::StreamType::kInput) continue;
    if (stream.is_physical_camera_stream) physical_cameras.insert(stream.physical_camera_id);
    has_logical_output |= !stream.is_physical_camera_stream;
  }
  if (has_logical_output && !physical_cameras.empty()) {
    LOG(ERROR) << "Don't support logical and physical camera output streams at the same time for logical front camera";
    return false;
  }
  if (physical_cameras.size() > 1) {
    LOG(ERROR) << "Don't support multiple physical camera output streams at the same time for logical front camera";
    return false;
  }
  return true;
}

bool ValidateLogicalFrontCamera(std::span<const Stream> streams, const std::vector<uint32_t>& physical_camera_ids,
                                const std::function<StatusOr<CameraPosition>(uint32_t)>& get_position,
                                uint64_t device_state) {
  std::map<uint32_t, CameraPosition> positions;
  bool has_inner_or_outer_front = false;
  for (const uint32_t id : physical_camera_ids) {
    const StatusOr<CameraPosition> position = get_position(id);
    if (!position.ok()) {
      LOG(ERROR) << position.status();
      return false;
    }
    positions[id] = *position;
    has_inner_or_outer_front |= *position == CameraPosition::kFrontInner || *position == CameraPosition::kFrontOuter;
  }
  if (ValidateLogicalFrontCamera(streams, has_inner_or_outer_front, device_state, positions)) return true;
  LOG(ERROR) << "ValidateLogicalFrontCamera() failed due to LogicalFrontCamera limitation";
  return false;
}

}  // namespace rezaz
