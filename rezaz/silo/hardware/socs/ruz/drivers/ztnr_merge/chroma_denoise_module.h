// The merge block writes the chroma that it denoises to memory in tiles and reads it back in lines. This holds the
// buffers of one context, and programs their DMAs. Not thread-safe.
#pragma once

#include <cstdint>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/slot_buffers.h"

namespace rezaz {

class ChromaDenoiseModule {
 public:
  // For 8 or 10 bits; the older chip packs the samples.
  ChromaDenoiseModule(Size image_size, int32_t process_bit, ChipRevision chip_revision);

  uint64_t GetChromaBufferSize() const { return buffers_.size(); }  // bytes

  Status ConfigRegisters(QmisClient& client, uint32_t batch_size, IoEntryBuilder& io);

 private:
  const Size size_;  // samples of luma by lines of chroma
  const uint32_t data_format_;
  const int32_t line_bytes_;
  const int32_t stride_;
  SlotBuffers buffers_;
};

}  // namespace rezaz
