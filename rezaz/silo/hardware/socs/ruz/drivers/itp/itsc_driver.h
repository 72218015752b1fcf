// The scaler at the end of the image pipe: one chain that crops and reduces. It is programmed within the transaction
// that starts the pipe's frame. From any thread.
#pragma once

#include <memory>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/blocks/blocks_engine.h"

namespace rezaz {

struct ItscConfig {
  Size input_size;
  Rect input_roi;  // of the image that comes in
  bool output_votf = false;
  bool secure = false;
  const std::vector<std::shared_ptr<Image>>& out_images;  // 1 to 16, none null
};

class ItscDriver {
 public:
  explicit ItscDriver(ChipRevision chip_revision);

  static ScalerSpec GetOverallSpec();

  // Appends the batch's registers and its start. InvalidArgument for a region, size or format that the scaler cannot
  // take. `dump` may be null.
  Status Configure(const ItscConfig& config, QmisClient& client, IoEntryBuilder& io, CamDataDump* dump) const;

 private:
  const bool debug_logging_;
  const BlocksEngine engine_;
};

}  // namespace rezaz
