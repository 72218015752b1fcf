// The receiver as a whole: its kernel client, its power sequence, and the registers that all links share.
// The accessors are for any thread; the rest runs under the driver's processing lock.
#pragma once

#include <functional>
#include <memory>

#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/pending_transactions.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_settings.h"

namespace rezaz {

class CsiDevice {
 public:
  CsiDevice(std::unique_ptr<QmisClientWithEventThread> client, const CsiSettings& settings);

  QmisClientWithEventThread& client() const { return *io_; }
  const CsiSettings& settings() const { return settings_; }
  PendingTransactions& transactions() { return inflight_transactions_; }

  // Resets the block and delivers its events to `handler`. A failure leaves it off. Both do nothing when it is so.
  Status PowerUp(std::function<Status(const QmisEvent&)> handler);
  Status PowerDown();  // waits for a running handler; the block is off also after a failure

  Status ConfigureEbuf();                       // once for each power cycle
  void DisableEbuf() { ebuf_enable_ = false; }  // from the next time that it is configured
  Status ConfigureCommonDma();

 private:
  Status ResetBlock();
  Status EnableEvents();
  Status UpdateEventControls(bool enable);
  Status Stop();
  void SwitchOff();
  uint32_t GetEbufControl() const;

  const std::unique_ptr<QmisClientWithEventThread> io_;
  const CsiSettings settings_;
  PendingTransactions inflight_transactions_;
  bool ebuf_enable_;
  bool powered_up_ = false;
  bool cleanup_armed_ = false;  // it stays until the device is closed
  bool ebuf_configured_ = false;
  std::unique_ptr<EventThreadHandle> event_thread_handle_;
};

}  // namespace rezaz
