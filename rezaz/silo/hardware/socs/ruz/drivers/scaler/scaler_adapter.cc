#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/scaler_adapter.h"

#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/command_queue_writer.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/blocks/scaler_registers.h"

namespace rezaz {
namespace {

using namespace scaler;

constexpr int32_t kBlock = 0;
constexpr RegisterDescriptor kShadowRegCtrl{"mcsc", "shadow_reg_ctrl_0"};
constexpr Duration kResetTimeout = Milliseconds(5);

void AppendProReset(IoEntryBuilder& io) {
  io.Write(kBlock, kYuvCinfifoEnable, 0).Write(kBlock, kSwReset, 1).Poll(kBlock, kSwReset, 0, 1, kResetTimeout);
}

}  // namespace

StatusOr<uint64_t> ScalerAdapter::GetVersion(QmisClient& client) const {
  return client.RegisterRead(kBlock, is_pro_ ? kIpVersion : kScalerVersion);
}

void ScalerAdapter::AppendCleanupEntries(IoEntryBuilder& io) const {
  if (is_pro_) {
    AppendProReset(io);
    io.Write(kBlock, kIpProcessing, 0);
    return;
  }
  io.Write(kBlock, kScResetCtrlGlobal, 1).Write(kBlock, kScResetCtrl, 1);
  io.Poll(kBlock, kScalerResetStatus, 0, kGlobalResetBusy | kChannelResetBusy, kResetTimeout);
  io.Write(kBlock, kShadowRegCtrl, 0).Write(kBlock, kApbClkGateCtrl, 0);
}

void ScalerAdapter::AppendSwResetEntries(IoEntryBuilder& io) const {
  if (is_pro_) return AppendProReset(io.Modify(kBlock, kYuvCinfifoConfig, kFifoResetWorkaround, kFifoResetWorkaround));
  io.Write(kBlock, kScResetCtrlGlobal, 1).Poll(kBlock, kScalerResetStatus, 0, kGlobalResetBusy, kResetTimeout);
  io.Write(kBlock, kScResetCtrl, 1).Poll(kBlock, kScalerResetStatus, 0, kChannelResetBusy, kResetTimeout);
  io.Write(kBlock, kShadowRegCtrl, 0);
}

Status ScalerAdapter::OnFrameEnd(QmisClient& client) const {
  return client.RegisterWrite(kBlock, is_pro_ ? kIpProcessing : kApbClkGateCtrl, 0);
}

}  // namespace rezaz
