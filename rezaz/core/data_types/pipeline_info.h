// Which hardware blocks an image crosses in one go, and what for. Graph builders hand it to the nodes of those blocks.
#pragma once

#include <cstdint>
#include <ostream>
#include <vector>

namespace rezaz {

enum class PipelineUseCase : uint32_t {
  kUnspecified = 0,
  kRealtime = 1,
  kVideo = 2,
  kSnapshot = 3,
  kSlowMo = 4,
  kAiZoom = 5,
  kPostItsc = 6,
  kRecomposition = 7,
  kRealtimeForDsnr = 8,
  kVideoForDsnr = 9,
  kSnapshotForDsnr = 10,
  kVideoMlDeblur = 11,
  kPostBlendingFormatTransform = 12,
  kBokehRendering = 13,
  kRawish = 14,
};

struct PipelineInfo {
  struct Id {
    static Id Next();  // unique in the process

    int64_t instance_id = 0;
  };

  enum class IpType : uint32_t {
    kUnspecified = 0,
    kRawToYuv = 1,
    kTnrMerge = 2,
    kMeshWarp = 3,
    kScaler = 4,
    kBeCore = 5,
    kBeYuv = 6,
    kOrp = 7,
    kCinematicRendering = 8,
  };

  enum class ConnectionType : uint32_t { kUnspecified = 0, kVotf = 1, kOtf = 2 };

  struct IpConnection {
    IpType producer = IpType::kUnspecified;
    IpType consumer = IpType::kUnspecified;
    ConnectionType connection_type = ConnectionType::kUnspecified;
  };

  enum class Priority : int32_t { kUnspecified = 0, kLow = 1, kMedium = 2, kHigh = 3 };

  Id id = Id::Next();                     // copies keep it
  std::vector<IpType> pipeline_ips = {};  // the producing block first
  std::vector<IpConnection> ip_connections = {};
  PipelineUseCase pipeline_use_case = PipelineUseCase::kUnspecified;
  Priority priority = Priority::kUnspecified;
  int32_t max_outputs = 1;  // that one context of the producing block may feed
};

// A value without a name prints nothing.
std::ostream& operator<<(std::ostream& out, PipelineUseCase use_case);
std::ostream& operator<<(std::ostream& out, PipelineInfo::IpType type);
std::ostream& operator<<(std::ostream& out, PipelineInfo::ConnectionType type);
std::ostream& operator<<(std::ostream& out, PipelineInfo::Priority priority);
std::ostream& operator<<(std::ostream& out, const PipelineInfo::IpConnection& connection);
std::ostream& operator<<(std::ostream& out, const PipelineInfo& info);

}  // namespace rezaz
