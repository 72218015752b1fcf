// The merge block denoises luma over a pyramid of up to five levels, which it writes to memory and reads back. This
// holds the pyramids of one context, and programs their DMAs. Not thread-safe.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/slot_buffers.h"

namespace rezaz {

inline constexpr int32_t kMaxPyramidLevels = 5;

// Where the levels lie in one buffer, one behind the other.
struct LumaPyramidLayout {
  struct Level {
    int32_t width = 0;   // samples
    int32_t height = 0;  // rows
    int32_t line_bytes = 0;
    int32_t stride = 0;  // bytes

    uint64_t size() const { return uint64_t{1} * stride * height; }
  };

  // InvalidArgument for an image of 32 pixels or less, or of 16380 or more, along either side; for a depth other than 8
  // and 10 bits; and for a number of levels outside 1 to 5.
  static StatusOr<LumaPyramidLayout> Make(Size image_size, int32_t process_bit, int32_t levels,
                                          ChipRevision chip_revision);

  uint64_t size() const;

  std::array<Level, kMaxPyramidLevels> levels;
  uint32_t data_format = 0;          // of level 0
  uint32_t written_data_format = 0;  // of the others
};

class LumaDenoiseModule {
 public:
  LumaDenoiseModule(const LumaPyramidLayout& layout, ChipRevision chip_revision);

  uint64_t GetPyramidSize() const { return pyramids_.size(); }  // bytes

  Status ConfigRegisters(QmisClient& client, uint32_t batch_size, IoEntryBuilder& io);

 private:
  void ConfigLinks(IoEntryBuilder& io) const;

  const LumaPyramidLayout layout_;
  const bool is_pro_;
  SlotBuffers pyramids_;
};

}  // namespace rezaz
