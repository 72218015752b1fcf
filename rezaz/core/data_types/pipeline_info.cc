#include "rezaz/core/data_types/pipeline_info.h"

#include <atomic>
#include <span>
#include <string_view>

namespace rezaz {
namespace {

template <typename Enum>
std::ostream& PrintName(std::ostream& out, Enum value, std::span<const std::string_view> names) {
  const auto index = static_cast<size_t>(value);
  return index < names.size() ? out << names[index] : out;
}

}  // namespace

PipelineInfo::Id PipelineInfo::Id::Next() {
  static std::atomic<int64_t> next = 0;
  return {next++};
}

std::ostream& operator<<(std::ostream& out, PipelineUseCase use_case) {
  constexpr std::string_view kNames[] = {"Unspecified",
                                         "Realtime",
                                         "Video",
                                         "Snapshot",
                                         "SlowMo",
                                         "AiZoom",
                                         "PostItsc",
                                         "Recomposition",
                                         "RealtimeForDsnr",
                                         "VideoForDsnr",
                                         "SnapshotForDsnr",
                                         "VideoMlDeblur",
                                         "PostBlendingFormatTransform",
                                         "BokehRendering",
                                         "Rawish"};
  return PrintName(out, use_case, kNames);
}

std::ostream& operator<<(std::ostream& out, PipelineInfo::IpType type) {
  constexpr std::string_view kNames[] = {"Unspecified", "RawToYuv", "TnrMerge", "MeshWarp",          "Scaler",
                                         "BeCore",      "BeYuv",    "Orp",      "CinematicRendering"};
  return PrintName(out, type, kNames);
}

std::ostream& operator<<(std::ostream& out, PipelineInfo::ConnectionType type) {
  constexpr std::string_view kNames[] = {"unspecified", "votf", "otf"};
  return PrintName(out, type, kNames);
}

std::ostream& operator<<(std::ostream& out, PipelineInfo::Priority priority) {
  constexpr std::string_view kNames[] = {"Unspecified", "Low", "Medium", "High"};
  return PrintName(out, priority, kNames);
}

std::ostream& operator<<(std::ostream& out, const PipelineInfo::IpConnection& connection) {
  return out << "{producer: " << connection.producer << ", consumer: " << connection.consumer
             << ", connection_type: " << connection.connection_type << "}";
}

std::ostream& operator<<(std::ostream& out, const PipelineInfo& info) {
  out << "Pipeline (ID: (instance_id: " << info.id.instance_id << "), IPs: [ ";
  for (const PipelineInfo::IpType ip : info.pipeline_ips) out << ip << " ";
  out << "], Max Outputs: " << info.max_outputs << ", IPConnections: [ ";
  for (const PipelineInfo::IpConnection& connection : info.ip_connections) out << connection << ", ";
  return out << "], Usecase: " << info.pipeline_use_case << ", Priority: " << info.priority << ")";
}

}  // namespace rezaz
