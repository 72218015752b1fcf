// The registers of one memory port of a scaler.
#pragma once

#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/silo/hardware/socs/common/drivers/scaler_sequence/scaler_io_buffer.h"

namespace rezaz {

// Both operations leave the builder's base offset changed.
class ScalerDma {
 public:
  enum class Kind {
    kOutput,      // writes to memory only
    kInput,       // can read from a link
    kPipeOutput,  // can write to a link
  };

  ScalerDma(Kind kind, int32_t block, ChipRevision chip_revision, uint32_t chain = 0);

  void Disable(IoEntryBuilder& io) const;

  // For all frames of the batch. InvalidArgument for what this chip's DMA cannot take.
  Status Configure(const ScalerIoBuffer& buffer, IoEntryBuilder& io) const;

 private:
  void ConfigureAddresses(const ScalerIoBuffer& buffer, IoEntryBuilder& io) const;
  void ConfigureFormat(const ScalerIoBuffer& buffer, IoEntryBuilder& io) const;
  void ConfigureVotf(const ScalerIoBuffer& buffer, IoEntryBuilder& io) const;
  Status ConfigureCompression(const ScalerIoBuffer& buffer, IoEntryBuilder& io) const;

  Kind kind_;
  int32_t block_;
  bool has_lossy_compression_;
  int64_t base_offset_;
};

}  // namespace rezaz
