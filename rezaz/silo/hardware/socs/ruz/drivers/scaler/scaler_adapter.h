// What differs between the two chips in how a scaler is reset, stopped and asked for its version.
#pragma once

#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/io_entry_builder.h"

namespace rezaz {

class ScalerAdapter {
 public:
  explicit ScalerAdapter(ChipRevision chip_revision) : is_pro_(IsPro(chip_revision)) {}

  StatusOr<uint64_t> GetVersion(QmisClient& client) const;
  void AppendCleanupEntries(IoEntryBuilder& io) const;  // for the kernel to run when this process has gone
  void AppendSwResetEntries(IoEntryBuilder& io) const;
  Status OnFrameEnd(QmisClient& client) const;  // stops the block's clock until the next batch

 private:
  const bool is_pro_;
};

}  // namespace rezaz
