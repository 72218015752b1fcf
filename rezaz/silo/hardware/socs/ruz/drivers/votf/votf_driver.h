// The driver of the ring of on-the-fly links, for the stream-interface controller. Thread-safe.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/common/drivers/votf_c2serv/votf_c2serv.h"

namespace rezaz {

// Lets one block write image lines straight into another.
class VotfDriver {
 public:
  VotfDriver(std::unique_ptr<QmisClient> client, ChipRevision chip_revision);
  virtual ~VotfDriver();
  virtual std::string GetName() const { return "VotfDriver"; }

  Status PowerUp();  // a failure leaves the device off
  Status PowerDown();

  // InvalidArgument for a port or a DMA that the ring does not have, and before the first power-up.
  Status Connect(VotfIp producer, int32_t producer_dma, VotfIp consumer, int32_t consumer_dma,
                 const VotfLinkSettings& settings);
  Status Flush(VotfIp producer, int32_t producer_dma, VotfIp consumer, int32_t consumer_dma);

 private:
  Status StartRing() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status ArmCleanups() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  StatusOr<VotfC2Serv*> Find(VotfIp ip) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const std::unique_ptr<QmisClient> io_;
  const ChipRevision chip_revision_;
  Mutex mutex_;
  std::map<VotfIp, VotfC2Serv> connections_ ABSL_GUARDED_BY(mutex_);
  size_t armed_cleanups_ ABSL_GUARDED_BY(mutex_) = 0;  // they last until the device is closed
  bool powered_ ABSL_GUARDED_BY(mutex_) = false;
};

}  // namespace rezaz
