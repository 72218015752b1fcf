// Ties the write DMA of one hardware block to the read DMA of the next. The controller of each block acquires its side
// of a link when its node starts, sets it up for every frame, and destroys it to let go.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/image/image_format.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/ip_connection.h"

namespace rezaz {

class CachePartition;

struct StreamInterfaceRequirements {
  std::string driver_name;  // GetName() of the driver of the block on this side
  IpConnection conn_info;
};

// What one side sends or takes in a frame. It must not change while the link exists.
struct StreamSetupInfo {
  LinkRole role = LinkRole::kConsumer;
  HalImageFormat format;
  Size size;
  std::vector<uint32_t> component_dma_ids;  // of this side, one for each plane
  int64_t frame_number = 0;                 // for the log
};

// One side of a link. Thread-safe; must not outlive the controller.
class StreamInterfaceContext {
 public:
  virtual ~StreamInterfaceContext() = default;

  // The side that comes second programs the link. FailedPrecondition while the other side is not acquired.
  virtual Status SetUpConnection(const StreamSetupInfo& setup_info) = 0;

  // Before a block is reset.
  virtual Status Flush() = 0;

  // Null when the link has no partition of the system-level cache.
  virtual StatusOr<std::shared_ptr<CachePartition>> GetSlcBuffer() const = 0;

  // What the two sides have agreed on; false and none until both are acquired.
  virtual bool IsHwDmaSyncEnabled() const = 0;
  virtual BufferCompression GetCompression() const = 0;
};

// One per device. Thread-safe.
class StreamInterfaceController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kStreamInterface;

  // NotFound for an unknown driver; Unavailable when that port of the block serves another synchronised link.
  virtual StatusOr<std::unique_ptr<StreamInterfaceContext>> AcquireProcessingContext(
      const StreamInterfaceRequirements& requirements) = 0;

  // The rest is for graph builders.

  // `prefer_small`: a session at a fixed 30 frames per second may take the compression that saves most.
  virtual BufferCompression GetDefaultHwDmaSyncCompression(const ConnectedIpPair& pair, bool prefer_small,
                                                           float min_fps, float max_fps) const = 0;

  // How many more synchronised links of that kind can be made. A link to the scalers needs `num_outputs`.
  virtual uint32_t GetNumAvailableHwDmaSyncConsumers(const ConnectedIpPair& pair,
                                                     std::optional<int32_t> num_outputs) const = 0;

  // Whether the images on a synchronised link need fences with a ready-to-start stage.
  virtual bool UsesTwoStageFences() const = 0;
};

// The same, but where a synchronised link is not to be had, since another camera has it for itself, one through memory.
// The other side then gets the like, and `connection` says which it is.
inline StatusOr<std::unique_ptr<StreamInterfaceContext>> AcquireLinkOrMemory(StreamInterfaceController& controller,
                                                                             const std::string& driver_name,
                                                                             IpConnection& connection) {
  auto context = controller.AcquireProcessingContext({driver_name, connection});
  if (context.ok() || !connection.hw_dma_sync_enabled) return context;
  connection.hw_dma_sync_enabled = false;
  return controller.AcquireProcessingContext({driver_name, connection});
}

}  // namespace rezaz
