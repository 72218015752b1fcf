// Owns the links between the blocks of the image processor. The ring that carries synchronised links passes through all
// of those blocks, so the first such link powers them all, and they stay so until no link is left.
#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/stream_interface/stream_interface_controller.h"
#include "rezaz/silo/hardware/socs/common/drivers/slc/slc_driver.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/stream_interface/linkable_block.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/stream_interface/stream_connection.h"

namespace rezaz {

class RuzStreamInterfaceController final : public StreamInterfaceController {
 public:
  // A block that is not listed has no links.
  RuzStreamInterfaceController(std::unique_ptr<VotfDriver> votf_driver, std::shared_ptr<SlcDriver> slc_driver,
                               std::vector<LinkableBlock> blocks, ChipRevision chip_revision);

  std::string GetName() const override { return "ruz-stream_interface-controller"; }

  // A failure leaves everything as it was.
  StatusOr<std::unique_ptr<StreamInterfaceContext>> AcquireProcessingContext(
      const StreamInterfaceRequirements& requirements) override;

  BufferCompression GetDefaultHwDmaSyncCompression(const ConnectedIpPair& pair, bool prefer_small, float min_fps,
                                                   float max_fps) const override;
  uint32_t GetNumAvailableHwDmaSyncConsumers(const ConnectedIpPair& pair,
                                             std::optional<int32_t> num_outputs) const override;
  bool UsesTwoStageFences() const override { return true; }

 private:
  class Context;

  struct Link {
    std::shared_ptr<StreamConnection> connection;  // links of several cameras may share one
    int sides = 0;                                 // that hold a context
  };

  bool IsCached(const ConnectedIpPair& pair) const;

  StatusOr<std::shared_ptr<StreamConnection>> AddSide(const IpConnection& side, VotfIp port,
                                                      std::string_view driver_name)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  StatusOr<std::shared_ptr<StreamConnection>> FindConnection(const IpConnection& side, VotfIp port,
                                                             std::string_view driver_name) const
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  StatusOr<std::shared_ptr<CachePartition>> TakePartition(const ConnectedIpPair& pair)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void AgreeOnCompression(const IpConnection& side, bool is_first, StreamConnection::Terms& terms) const;
  void ReleaseSide(const StreamConnectionKey& key);

  Status PowerUpHwDmaSync(const IpConnection& first_side) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status FillPartitionPools(const IpConnection& first_side) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void PowerDownHwDmaSync() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const std::unique_ptr<VotfDriver> votf_driver_;
  const std::shared_ptr<SlcDriver> slc_driver_;
  const std::vector<LinkableBlock> blocks_;
  const ChipRevision chip_revision_;
  const bool enable_itp_to_ztnr_merge_slc_;
  const bool enable_gdc_to_scaler_slc_;

  mutable Mutex mutex_;  // held while blocks are powered up and down
  absl::flat_hash_map<StreamConnectionKey, Link> links_ ABSL_GUARDED_BY(mutex_);
  std::vector<LinkableBlock::PowerDown> power_downs_ ABSL_GUARDED_BY(mutex_);  // of what is powered; run from the last
  std::shared_ptr<SlcContext> slc_context_ ABSL_GUARDED_BY(mutex_);
  absl::flat_hash_map<ConnectedIpPair, std::deque<std::shared_ptr<CachePartition>>> slc_partition_map_
      ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
