// A link between two blocks of the image processor, as graph builders describe it to nodes and nodes to controllers.
#pragma once

#include <cstdint>
#include <optional>
#include <ostream>
#include <utility>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/buffer.h"

namespace rezaz {

enum class IspBlock : uint32_t { kUnspecified = 0, kCsi = 1, kItp = 2, kZtnrMerge = 4, kGdc = 5, kScaler = 6 };

enum class LinkDataType : uint32_t { kMain = 0, kHighFrequency = 1 };

struct ConnectedIpPair {
  IspBlock producer = IspBlock::kUnspecified;
  IspBlock consumer = IspBlock::kUnspecified;
  LinkDataType data_type = LinkDataType::kMain;

  friend bool operator==(const ConnectedIpPair&, const ConnectedIpPair&) = default;
  template <typename H>
  friend H AbslHashValue(H state, const ConnectedIpPair& pair) {
    return H::combine(std::move(state), pair.producer, pair.consumer, pair.data_type);
  }
};

// Names a link; both of its sides give the same.
struct StreamConnectionKey {
  CameraId camera_id;
  std::optional<CameraId> shared_camera_id = {};  // links of cameras that give the same one may share their hardware
  ConnectedIpPair connected_ip_pair;
  uint32_t instance_id = 0;  // which of several consumers of the same kind

  friend bool operator==(const StreamConnectionKey&, const StreamConnectionKey&) = default;
  template <typename H>
  friend H AbslHashValue(H state, const StreamConnectionKey& key) {
    return H::combine(std::move(state), key.camera_id, key.connected_ip_pair, key.instance_id);
  }
};

enum class LinkRole : uint32_t { kConsumer = 0, kProducer = 1 };

// One side of a link.
struct IpConnection {
  StreamConnectionKey key;
  LinkRole role = LinkRole::kConsumer;
  bool hw_dma_sync_enabled = false;                          // the consumer reads while the producer writes
  bool slc_enabled = true;                                   // such a link may lie in the system-level cache
  BufferCompression compression = BufferCompression::kNone;  // a wish: both sides must be able to
  Size stream_size = {};                                     // filled in by the node when it starts
};

// "{producer = 5, consumer = 6, data_type = 0}"
inline std::ostream& operator<<(std::ostream& out, const ConnectedIpPair& pair) {
  return out << "{producer = " << static_cast<uint32_t>(pair.producer)
             << ", consumer = " << static_cast<uint32_t>(pair.consumer)
             << ", data_type = " << static_cast<uint32_t>(pair.data_type) << "}";
}

inline std::ostream& operator<<(std::ostream& out, const IpConnection& link) {
  return out << "{connected_ip_pair = " << link.key.connected_ip_pair << ", instance_id = " << link.key.instance_id
             << ", hw_dma_sync_enabled = " << link.hw_dma_sync_enabled << ", stream_size = " << link.stream_size << "}";
}

}  // namespace rezaz
