// What differs between the warp engines of the two chips: reset, start, compression and interrupts. Adapters hold no
// state. The older chip's own registers have no place in the map, so its lists cannot be submitted to a device.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/qmis/qmis_event.h"

namespace rezaz {

class GdcAdapter {
 public:
  static std::unique_ptr<GdcAdapter> Make(ChipRevision chip_revision);
  virtual ~GdcAdapter() = default;

  StatusOr<uint64_t> ReadVersion(QmisClient& client) const;
  Status ResetDevice(QmisClient& client) const;
  void AddSoftwareReset(IoEntryBuilder& io) const;  // and gates the clock again

  // The steps of a batch's program.
  void AddPixelCacheFlush(IoEntryBuilder& io) const;
  // Appends nothing when it fails.
  virtual Status AddCompression(const HalImageFormat& input, const HalImageFormat& output,
                                BufferCompression input_compression, BufferCompression output_compression,
                                IoEntryBuilder& io) const = 0;
  virtual void AddRegisterMode(IoEntryBuilder&) const {}
  virtual void AddCommandQueueEnable(IoEntryBuilder&) const {}
  virtual void AddFrameStart(int32_t num_frames, IoEntryBuilder& io) const = 0;

  std::span<const EventId> GetEnabledEvents() const;

  // Of a hardware event. True: the batch has ended, and the engine's clock is gated. Unknown for an event without a
  // name.
  StatusOr<bool> HandleEvent(const EventId& event, QmisClient& client) const;

  // Stops at the first read that fails.
  Status LogStatusRegisters(QmisClient& client) const;

  struct Chip;

 protected:
  explicit GdcAdapter(const Chip& chip) : chip_(chip) {}

 private:
  virtual void AddResetEntries(IoEntryBuilder& io) const = 0;

  const Chip& chip_;
};

}  // namespace rezaz
