// How many cameras are streaming in this process. The hardware layer's ActiveCameraDeviceTracker keeps the number;
// controllers read it on a frame's path, where they must not wait for the tracker to build another camera's graph.
#pragma once

#include <atomic>
#include <cstdint>

namespace rezaz {

inline std::atomic<uint32_t> active_camera_count = 0;

}  // namespace rezaz
