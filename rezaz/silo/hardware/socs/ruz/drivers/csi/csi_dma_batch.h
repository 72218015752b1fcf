// The images that one channel of a write DMA stores of consecutive frames, from their enrolment until they are
// signalled.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_routing.h"

namespace rezaz {

inline constexpr size_t kMaxFroFramesPerBatch = 16;

struct CsiDmaBuffer {
  std::shared_ptr<Image> image;  // null, and the addresses 0: that frame is not stored
  uint64_t address = 0;
  uint64_t header_address = 0;  // with lossless compression
};

struct CsiDmaBatch {
  // Enrols the images; at least one is not null. `channel` is the write DMA's.
  static StatusOr<CsiDmaBatch> Make(QmisClient& client, CsiStream stream, int32_t channel,
                                    const CsiOutputImages::Images& images);

  int64_t size() const { return static_cast<int64_t>(buffers.size()); }
  uint64_t first_address() const;

  // Signals the images, unless that was done before. An `outcome` wins over OK.
  void Signal(const Status& status);

  CsiStream stream = kImageStream;
  int32_t channel = 0;
  std::vector<CsiDmaBuffer> buffers;

  // Of the first image; the others are alike.
  uint32_t width = 0;
  uint32_t stride = 0;
  uint32_t header_stride = 0;
  BufferCompression compression = BufferCompression::kNone;
  HalPixelFormat format = HalPixelFormat::RAW16;

  // Once it is programmed.
  int64_t target_frame = 0;
  Duration target_frame_time;
  std::optional<int64_t> transaction_id;  // none for a stream's first batch, which is written at once
  bool started = false;
  bool took_earlier_end = false;  // that of a batch before it; or that one is lost, and this one's own was taken for it
  bool flushed = false;           // a flush came too late to take it back
  bool signalled = false;
  Status outcome;
};

}  // namespace rezaz
