// One link between two blocks: what its sides have agreed on, and its registers. Thread-safe.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/stream_interface/stream_interface_controller.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/votf/votf_driver.h"

namespace rezaz {

class StreamConnection {
 public:
  // Decided when the sides are acquired.
  struct Terms {
    bool IsComplete() const { return producer != VotfIp::kInvalid && consumer != VotfIp::kInvalid; }
    VotfIp& port(LinkRole role) { return role == LinkRole::kProducer ? producer : consumer; }

    VotfIp producer = VotfIp::kInvalid;
    VotfIp consumer = VotfIp::kInvalid;
    bool hw_dma_sync_enabled = false;
    bool slc_enabled = false;
    Size stream_size;
    BufferCompression compression = BufferCompression::kNone;
    std::shared_ptr<CachePartition> slc_buffer;
  };

  explicit StreamConnection(VotfDriver& votf_driver) : votf_driver_(votf_driver) {}

  Terms GetTerms() const;
  void SetTerms(Terms terms);

  Status SetUp(const StreamSetupInfo& setup_info);
  Status Flush();

 private:
  Status ConnectPlanes() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  VotfDriver& votf_driver_;

  mutable Mutex mutex_;  // taken after the controller's
  Terms terms_ ABSL_GUARDED_BY(mutex_);
  std::optional<HalPixelFormat> stream_format_ ABSL_GUARDED_BY(mutex_);
  std::vector<uint32_t> producer_component_dma_ids_ ABSL_GUARDED_BY(mutex_);
  std::vector<uint32_t> consumer_component_dma_ids_ ABSL_GUARDED_BY(mutex_);
  bool votf_connected_ ABSL_GUARDED_BY(mutex_) = false;
};

inline constexpr char kStreamInterfacePrefix[] = "RuzStreamInterfaceController: ";

}  // namespace rezaz
