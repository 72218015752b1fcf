#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_device.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_events.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_registers.h"

namespace rezaz {
namespace {

using namespace csi;

constexpr EventId kTransactionEvents[] = {kConfigSuccessEvent, kConfigDmaBufSuccessEvent, kDisableDmaSuccessEvent,
                                          kConfigErrorEvent,   kConfigDmaBufErrorEvent,   kDisableDmaErrorEvent};

void ResetLinks(IoEntryBuilder& io) {
  for (int32_t link = 0; link < kCsisLinkNum; ++link)
    io.Write(link, kCmnCtrl, kLinkSwReset).Poll(link, kCmnCtrl, 0, kLinkSwReset, kPollLimit);
}

void ParkLinks(IoEntryBuilder& io) {
  ResetLinks(io);
  for (int32_t link = 0; link < kCsisLinkNum; ++link) io.Write(link, kCmnCtrl, kLinkParked);
}

void ResetDmas(IoEntryBuilder& io) {
  io.Write(kDmaBlock, kCmnDmaCtrl, kDmaSwReset).Poll(kDmaBlock, kCmnDmaCtrl, 0, kDmaSwReset, kPollLimit);
}

void DisconnectPdpChannels(IoEntryBuilder& io) {
  for (int32_t channel = 0; channel < kNumPdpChannels; ++channel)
    io.Write(kRoutingBlock, kPdpInputSelect[channel], kNoPdpInput);
}

// The kernel runs it when the process dies.
Status ArmCleanup(QmisClient& client) {
  TransactionBuilder cleanup(&client);
  cleanup.SetTriggerEventId(kClientCleanupEvent);
  cleanup.SetEmitSuccessEventId(kConfigSuccessEvent).SetEmitErrorEventId(kConfigErrorEvent);
  DisconnectPdpChannels(cleanup);
  ParkLinks(cleanup);
  ResetDmas(cleanup);
  cleanup.Write(kEbufBlock, kEbufCtrl, 0);
  return cleanup.BuildAndSubmit(&client).status();
}

}  // namespace

CsiDevice::CsiDevice(std::unique_ptr<QmisClientWithEventThread> client, const CsiSettings& settings)
    : io_(std::move(client)),
      settings_(settings),
      inflight_transactions_(io_.get()),
      ebuf_enable_(settings.ebuf_enable) {
  CHECK(io_ != nullptr);
  CHECK(io_->GetDeviceId() == kCsiDeviceId) << "Device ID mismatch. kCsiDeviceId needs update.";
}

Status CsiDevice::PowerUp(std::function<Status(const QmisEvent&)> handler) {
  const PerfTrace trace(0, "CsiDriver-PowerUpLocked");
  if (powered_up_) return OkStatus();
  RETURN_IF_ERROR(io_->DeviceEnable());
  powered_up_ = true;
  Status status = ResetBlock();
  if (status.ok()) {
    event_thread_handle_ = io_->AcquireEventThread(std::move(handler));
    status = EnableEvents();
  }
  if (!status.ok()) SwitchOff();
  return status;
}

Status CsiDevice::ResetBlock() {
  const PerfTrace trace(5, "CsiDriver-Device Enable And Reset");
  IoEntryBuilder reset(io_.get());
  ResetLinks(reset);
  ResetDmas(reset);
  RETURN_IF_ERROR(reset.Submit().status()) << "SwReset failed";
  if (!cleanup_armed_) RETURN_IF_ERROR(ArmCleanup(*io_)) << "SwResetPowerDownTransactionSubmit failed";
  cleanup_armed_ = true;

  ASSIGN_OR_RETURN(const uint64_t version, io_->RegisterRead(0, kVersion));
  LOG(INFO) << "CSI Version: "
            << fmt::format("{}.{}.{}.{}", version >> 24 & 0xFF, version >> 16 & 0xFF, version >> 8 & 0xFF,
                           version & 0xFF);
  return OkStatus();
}

Status CsiDevice::EnableEvents() {
  const PerfTrace trace(5, "CsiDriver-Thread Enable");
  IoEntryBuilder io(io_.get());
  DisconnectPdpChannels(io);
  RETURN_IF_ERROR(io.Submit().status());
  RETURN_IF_ERROR(io_->RegisterWrite(kEbufBlock, kEbufCtrl, GetEbufControl())) << "Write EBUF_CTRL failed";
  LOG(INFO) << "Successfully enabled EBUF Qactive!";
  return UpdateEventControls(true);
}

Status CsiDevice::UpdateEventControls(bool enable) {
  RETURN_IF_ERROR(io_->UpdateEventControls(kCsiDeviceId, kTransactionEvents, enable ? kEventQueueEnable : 0));
  return io_->UpdateEventControls(kCsiDeviceId, GetEnabledEvents(CsiEbufEventTable()),
                                  enable ? kEventIrqEnableOnce | kEventQueueEnable : 0);
}

Status CsiDevice::PowerDown() {
  const PerfTrace trace(0, "CsiDriver-PowerDownLocked");
  if (!powered_up_) return OkStatus();
  const Status stopped = Stop();
  const Status silenced = UpdateEventControls(false);
  SwitchOff();
  return stopped.ok() ? silenced : stopped;
}

Status CsiDevice::Stop() {
  const PerfTrace trace(0, "CsiDriver-Stop");
  RETURN_IF_ERROR(io_->RegisterWrite(kRoutingBlock, kLinkEnable, 0));
  TransactionBuilder stop(io_.get());
  stop.SetEmitSuccessEventId(kConfigSuccessEvent).SetEmitErrorEventId(kConfigErrorEvent);
  ParkLinks(stop);
  stop.Write(kDmaBlock, kCmnDmaClkCtrl, 0).Write(kDmaBlock, kCmnDmaCtrl, 0).Write(kEbufBlock, kEbufCtrl, 0);
  return inflight_transactions_.Submit(stop).status;
}

void CsiDevice::SwitchOff() {
  event_thread_handle_ = nullptr;
  io_->DeviceDisable();
  DrainPendingEvents(io_.get());
  inflight_transactions_.ForgetAll();
  powered_up_ = ebuf_configured_ = false;
}

uint32_t CsiDevice::GetEbufControl() const {
  constexpr RegisterField kBypass{0, 1}, kQactiveEnable{1, 1};
  return kBypass(!ebuf_enable_) | kQactiveEnable(1);
}

Status CsiDevice::ConfigureEbuf() {
  if (ebuf_configured_) return OkStatus();
  constexpr RegisterField kLastCamera{0, 2}, kDmaUrgent{0, 1}, kEbufUrgent{1, 1};
  IoEntryBuilder io(io_.get());
  io.Write(kEbufBlock, kEbufCtrl, GetEbufControl());
  io.Write(kEbufBlock, kEbufNumOfCameras, kLastCamera(settings_.max_ebuf_cameras - 1));
  io.Write(kDmaBlock, kCmnQurgentEn,
           kEbufUrgent(settings_.ebuf_qurgent_enable) | kDmaUrgent(settings_.dma_qurgent_enable));
  RETURN_IF_ERROR(io.Submit().status());
  ebuf_configured_ = true;
  LOG(INFO) << "Successfully configured EBUF for " << settings_.max_ebuf_cameras << " cameras!";
  return OkStatus();
}

Status CsiDevice::ConfigureCommonDma() {
  static constexpr RegisterValue kSequence[] = {{kDmaBlock, kCmnDmaClkCtrl, 0x1},
                                                {kDmaBlock, kCmnDmaCtrl, 0x2},
                                                {kDmaBlock, kCmnDmaCfgCsis1, 0x100},
                                                {kDmaBlock, kCmnQurgentEn, 0x3}};
  RETURN_IF_ERROR(IoEntryBuilder(io_.get()).Write(kSequence).Submit().status());
  LOG(INFO) << "Successfully configured common DMA!";
  return OkStatus();
}

}  // namespace rezaz
