// What differs between the two chips in how the merge block is reset, stopped and started. Holds no state. The older
// chip's own registers have no place in the map, so its lists cannot be submitted to a device.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/status/status.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/io_entry_builder.h"

namespace rezaz {

class ZtnrMergeFrameControl {
 public:
  explicit ZtnrMergeFrameControl(ChipRevision chip_revision);

  Status LogVersion(QmisClient& client) const;
  StatusOr<bool> IsIdle(QmisClient& client) const;

  // Each goes on after a step that fails, and answers with the first failure.
  Status Reset(QmisClient& client) const;
  Status Flush(QmisClient& client) const;  // also ends a running frame in good order
  Status Stop(QmisClient& client) const;   // before the power goes

  // The steps of Stop, for the kernel to run when this process has gone. They stay armed until the device is closed.
  void ArmCleanup(QmisClient& client) const;

  void AppendRestoreEntries(IoEntryBuilder& io) const;  // after a reset
  void AppendFramePrepareEntries(IoEntryBuilder& io) const;
  void AppendFrameStartEntries(IoEntryBuilder& io, uint32_t frame_count) const;

  struct Chip;

 private:
  const Chip& chip_;
};

}  // namespace rezaz
