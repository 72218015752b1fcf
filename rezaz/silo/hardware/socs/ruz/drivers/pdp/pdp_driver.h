// The driver of the phase-detection processor, whose three cores take the frames of the CSI receiver, or from memory,
// and feed the pre-processor and the statistics engine. The front end is its caller. Thread-safe.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/power_count.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/block_voter.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/hang_notifier.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/pending_transactions.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_requirements.h"

namespace rezaz {

struct RuzPdpProcessingContext;

class RuzPdpDriver {
 public:
  static constexpr int32_t kMaxNumContexts = 3;

  RuzPdpDriver(std::unique_ptr<QmisClientWithEventThread> client, std::shared_ptr<DpmBandwidthController> dpm,
               ChipRevision chip_revision, bool corex_enabled = false);
  ~RuzPdpDriver();
  std::string GetName() const { return "ruz-pdp"; }

  // Takes a free core that can serve the requirement, and starts it. A failure leaves everything as it was. The hang
  // callback hears of every error interrupt.
  StatusOr<RuzPdpProcessingContext*> AcquireProcessingContext(const PdpRequirements& requirements);

  // The context is gone also when an error is returned.
  Status ReleaseProcessingContext(RuzPdpProcessingContext* context);

  // The core's number, which is also that of the pre-processor's context and the statistics engine's behind it.
  StatusOr<int32_t> GetPdpChannel(const RuzPdpProcessingContext* context) const;

  // Once for each frame. A core that is not fed on the fly runs one frame, after those before it; unless `async`, a
  // frame from memory is waited for. With `frame_number`, the frames before it are counted from the number that came
  // with the last power mode.
  Status Process(RuzPdpProcessingContext* context, const PdpFrameConfig& config, const PdpFrameImages& images = {},
                 bool async = false, std::optional<int64_t> frame_number = std::nullopt);

  // For a core that the camera feeds: its frame `frame`, of which the first is 1, is read from `image` instead, as
  // large as the camera's. The camera runs on, so nothing loses count, and what the receiver stores stays the camera's.
  // What comes too late for its frame fails and changes nothing.
  Status Inject(RuzPdpProcessingContext* context, const std::shared_ptr<Image>& image, int64_t frame);

  // Standby waits for the frames from memory.
  Status UpdatePowerMode(RuzPdpProcessingContext* context, PowerMode mode, int64_t base_frame_number);

  // After a hang: Reset switches the block off, Reconfig starts it and the acquired cores again.
  Status Reset();
  Status Reconfig();

 private:
  using Context = RuzPdpProcessingContext;

  Status CheckContextOwned(const Context* context) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  std::array<const PdpRequirements*, kMaxNumContexts> GetAcquiredRequirements() const
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status StartCore(Context& context) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status FreeCore(Context& context) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status SubmitFrame(Context& context, const PdpFrameConfig& config, const PdpFrameImages& images,
                     std::optional<int64_t> frame_number) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status WaitForProcessingDone(Context& context, Duration limit);
  Status UpdateDpmVote() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  Status PowerUp() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status StartHw() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status PowerDown() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status SwReset() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status SetHwEventsEnable(bool enable, int32_t index);
  Status SetQmisEventsEnable(bool enable);

  Status HandleEvent(const QmisEvent& event);
  Status HandleTransactionEvent(const QmisEvent& event);

  const std::unique_ptr<QmisClientWithEventThread> io_;
  const ChipRevision chip_revision_;
  const bool corex_enabled_;
  const bool event_log_;
  PendingTransactions transactions_;
  HangNotifier error_notifier_;
  PowerCount power_;

  mutable Mutex mutex_;  // also guards the contexts; never taken by the event thread, nor held while frames are awaited
  const std::array<std::unique_ptr<Context>, kMaxNumContexts> cores_;
  std::vector<std::unique_ptr<Context>> power_up_processing_contexts_ ABSL_GUARDED_BY(mutex_);
  BlockVoter voter_ ABSL_GUARDED_BY(mutex_);
  bool powered_ ABSL_GUARDED_BY(mutex_) = false;
  bool cleanup_armed_ ABSL_GUARDED_BY(mutex_) = false;
  std::unique_ptr<EventThreadHandle> event_thread_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
