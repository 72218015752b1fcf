// The register sequences of one core of the pre-processor that no tuning takes part in. Keeps no state.
#pragma once

#include <cstdint>
#include <string>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/qmis/transaction_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_events.h"

namespace rezaz {

class IppCore {
 public:
  struct Geometry {
    Size size;
    int32_t batch_size = 1;  // more than 1 in batch mode
  };

  // With `seeds_checksums` the blocks' checksums can be compared between runs.
  IppCore(QmisClient* client, int32_t index, ChipRevision chip_revision, bool seeds_checksums);

  QmisClient& client() const { return *client_; }
  int32_t index() const { return index_; }

  // Enables its interrupts and sets it up; frames pass once it is enabled too.
  Status Start(bool fro) const;
  Status Stop(bool fro) const;  // both steps are taken, whatever fails
  Status DisableHwEvents(bool fro) const;

  void AppendGeometry(IoEntryBuilder& io, const Geometry& geometry) const;
  void AppendCopyToShadow(IoEntryBuilder& io) const;  // of what was written directly
  void AppendEnable(IoEntryBuilder& io, bool fro) const;

  // For the start of batch `batch`, of which the first is 1; what it writes is for the one after.
  void SetTrigger(TransactionBuilder& transaction, ipp::TransactionEvents answers, int64_t batch) const;

  // A line for each block's checksum of the last frame, and for its motion.
  std::string DumpChecksums(int64_t counter) const;

 private:
  QmisClient* const client_;
  const int32_t index_;
  const bool has_sensor_gamma_;
  const bool seeds_checksums_;
};

}  // namespace rezaz
