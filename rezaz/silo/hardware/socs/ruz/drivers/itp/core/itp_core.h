// The register sequences with which the image pipe is reset, initialised and started, on either chip. It keeps no
// state; the driver keeps them apart from one another.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/io_entry_builder.h"

namespace rezaz {

class ItpCore {
 public:
  // Fatal for a chip that it does not know. The client outlives it.
  ItpCore(ChipRevision chip_revision, QmisClient* client);

  // Ends a running frame. A block that does not answer is logged; on the older chip the raw front's failure is returned
  // unless it is tolerated.
  Status SwReset(bool tolerate_dns_failure) const;
  Status ReadVersions() const;  // logs them
  StatusOr<bool> IsIdle() const;

  // What the kernel runs when this process has gone. They stay armed until the device is closed; failures are logged.
  void SetCleanupTransactions() const;

  // These set the builder's base offset for themselves.
  void AppendInitEntries(IoEntryBuilder& io) const;  // up to the first copy of the registers into the shadow banks
  void AppendCopyShadowEntries(IoEntryBuilder& io) const;
  void ConfigureOtf(bool noise_reduction_off, IoEntryBuilder& io) const;
  void ConfigureBatch(uint32_t num_frames, bool secure, IoEntryBuilder& io) const;  // and starts it

 private:
  struct BlockReset {
    std::string_view name;
    IoEntryVec entries;
  };

  std::vector<BlockReset> MakeResets(bool for_cleanup) const;

  const bool is_pro_;
  QmisClient* const client_;
  const int32_t sw_reset_workaround_;
};

}  // namespace rezaz
