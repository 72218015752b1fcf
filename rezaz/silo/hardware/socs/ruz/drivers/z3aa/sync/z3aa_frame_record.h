// One frame, or one batch, from its configuration until the hardware can no longer write into its buffers.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/sync/sof_sync_record.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/sync/z3aa_events.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_dma_buffer.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_statistics_outputs.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"

namespace rezaz {

struct Z3aaRegisterValues {
  ShadeletCsrConfigValue bayer;
  PdafCsrConfigValue pdaf;
  BatchModeConfigValue batch_mode;
  SyncRecordValue sync;
};

// An input that the engine reads from memory; empty for one that arrives on the fly.
struct Z3aaDmaInputConfig {
  bool enabled() const { return image != nullptr; }
  uint32_t GetSizeInBytes() const { return enabled() ? image->GetSizeInBytes() : 0; }
  Size GetSize() const { return enabled() ? image->GetSize() : Size(); }

  std::shared_ptr<Image> image;
  uint32_t address = 0;
};

struct Z3aaFrameRecord {
  int32_t batch_size() const { return dma_outs.size(); }

  Z3aaRegisterValues values;
  Z3aaDmaInputConfig input;
  std::vector<Z3aaInternalBuffers> dma_outs;  // one set for each frame of the batch
  Z3aaStatisticsOutputs outputs;
  bool is_dummy = false;  // configured with defaults; nobody waits for its outputs
  std::optional<CameraId> camera_id;

  int64_t frame_number = 0;   // of the batch's first frame
  int64_t trigger_count = 0;  // the synchronisation event at which it is programmed
  int32_t shadow_set = 0;
  int64_t transaction_id = -1;
  std::optional<int64_t> late_transaction_id;  // of a frame that a test makes late

  Z3aaInterruptMask expected_interrupts = 0;
  Z3aaInterruptMask pending_interrupts = 0;
  SofSyncRecord sof_sync = {.valid = true};  // not valid: its interrupts are taken and complete nothing
  bool received_sof_sync = false;

  Duration frame_duration;
  Duration exposure_time;
};

using Z3aaFrameQueue = std::deque<std::unique_ptr<Z3aaFrameRecord>>;  // oldest first

}  // namespace rezaz
