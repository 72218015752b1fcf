// How a node knows that it serves snapshots only: by its name, as the graph's builder gives it. Such a node gets a
// frame only when a request asks for a picture, so it logs each one that it makes, and none that is missing.
#pragma once

#include <string_view>

namespace rezaz {

// Begins the names of the nodes that make a JPEG larger than the video, apart from all other streams.
inline constexpr std::string_view kSnapshotExceedingVideo = "snapshot_exceeding_video_";

inline bool ServesSnapshotsOnly(std::string_view node_name) {
  return node_name.find(kSnapshotExceedingVideo) != node_name.npos || node_name.find("dsnr_snapshot") != node_name.npos;
}

}  // namespace rezaz
