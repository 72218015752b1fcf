#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_frame_control.h"

#include <span>
#include <string_view>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/qmis/transaction_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/command_queue_writer.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_registers.h"

namespace rezaz {
namespace {

using ztnr_merge::kBlock;
using ztnr_merge::kMergeOff;
using ztnr_merge::kZsharpConfig;

struct Access {
  enum Kind { kWrite, kModify, kPoll };

  Kind kind;
  RegisterDescriptor reg;
  uint32_t value;
  uint32_t mask = 0;
  Duration timeout = ZeroDuration();
  int32_t block = kBlock;
};
using enum Access::Kind;

// What the steps are taken for.
enum Operation : uint32_t { kReset = 1, kFlush = 2, kStop = 4, kFlushAndStop = kFlush | kStop, kAll = 7 };

struct Step {
  Operation operations;
  std::string_view purpose;  // "Failed to ..."
  std::vector<Access> accesses;
};

void Append(const std::vector<Access>& accesses, IoEntryBuilder& io) {
  for (const Access& access : accesses) {
    if (access.kind == kWrite) io.Write(access.block, access.reg, access.value);
    if (access.kind == kModify) io.Modify(access.block, access.reg, access.value, access.mask);
    if (access.kind == kPoll) io.Poll(access.block, access.reg, access.value, access.mask, access.timeout);
  }
}

constexpr uint32_t kSharpenerHold = 1 << 9;  // of kZsharpConfig
constexpr Access kReleaseSharpener{kModify, kZsharpConfig, 0, kSharpenerHold};

}  // namespace

struct ZtnrMergeFrameControl::Chip {
  std::vector<RegisterDescriptor> versions;
  RegisterDescriptor status;
  uint32_t busy;            // in the status
  std::vector<Step> steps;  // each operation takes its own in this order
  std::vector<Access> restore;
  std::vector<Access> prepare;
  void (*start)(IoEntryBuilder& io, uint32_t frame_count);

  Status Run(QmisClient& client, Operation operation) const {
    Status first_failure;
    for (const Step& step : steps) {
      if ((step.operations & operation) == 0) continue;
      IoEntryBuilder io(&client);
      Append(step.accesses, io);
      const Status status = io.Submit().status();
      if (status.ok()) continue;
      LOG(WARNING) << "Trying to continue after TNR merge failed to " << step.purpose << ": " << status;
      if (first_failure.ok()) first_failure = status;
    }
    return first_failure;
  }
};

namespace {

const ZtnrMergeFrameControl::Chip& RuzChip() {
  static constexpr RegisterDescriptor kFrameStart{"ztnr_merge", "ztnr_merge_frame_start"};
  static constexpr RegisterDescriptor kFroEnable{"ztnr_merge", "ztnr_merge_fro_en"};
  static constexpr RegisterDescriptor kFroFurtherFrames{"ztnr_merge", "ztnr_merge_fro_frame_count"};
  static constexpr RegisterDescriptor kResetCtrl{"ztnr_merge", "ztnr_merge_reset_ctrl"};
  static constexpr RegisterDescriptor kBusy{"ztnr_merge", "ztnr_merge_busy"};
  static constexpr RegisterDescriptor kDmaFlush{"ztnr_merge", "ztnr_merge_dma_flush"};
  static constexpr RegisterDescriptor kDmaFlushDone{"ztnr_merge", "ztnr_merge_dma_flush_done"};
  static constexpr RegisterDescriptor kSharpenerFlush{"ztnr_merge", "ztnr_sharp_wdma_flush"};
  static constexpr RegisterDescriptor kSharpenerFlushDone{"ztnr_merge", "ztnr_sharp_wdma_flush_done"};
  static constexpr RegisterDescriptor kClockGateOff{"ztnr_merge", "ztnr_cg_off"};
  static constexpr RegisterDescriptor kFrameCountReset{"ztnr_merge", "ztnr_frame_count_reset"};
  static constexpr RegisterDescriptor kCorexVersion{"ztnr_merge", "corex_reg_interface_ver"};
  static constexpr uint32_t kClockRuns = 2;
  static constexpr Duration kFlushTimeout = Milliseconds(5), kResetTimeout = Milliseconds(1);

  static const ZtnrMergeFrameControl::Chip chip = {
      .versions = {kCorexVersion},
      .status = kBusy,
      .busy = 0xF,
      .steps = {{kFlushAndStop,
                 "request the flush",
                 {{kWrite, kClockGateOff, kClockRuns},
                  kReleaseSharpener,
                  {kWrite, kMergeOff, 0},
                  {kWrite, kDmaFlush, 3},
                  {kWrite, kSharpenerFlush, 1}}},
                {kFlushAndStop,
                 "flush its DMAs",
                 {{kPoll, kDmaFlushDone, 3, 3, kFlushTimeout}, {kWrite, kDmaFlushDone, 0}}},
                {kFlushAndStop,
                 "flush the sharpener's DMA",
                 {{kPoll, kSharpenerFlushDone, 1, 1, kFlushTimeout}, {kWrite, kSharpenerFlushDone, 0}}},
                {kFlushAndStop, "gate its clock", {{kWrite, kClockGateOff, 0}}},
                {kAll, "reset", {{kWrite, kResetCtrl, 7}, {kPoll, kResetCtrl, 0, 7, kResetTimeout}}},
                {kFlushAndStop, "become idle", {{kPoll, kBusy, 0, 0xF, kResetTimeout}}},
                {kFlushAndStop, "turn off", {{kWrite, kMergeOff, 0}, {kWrite, kClockGateOff, 0}, kReleaseSharpener}},
                {kFlush, "get its clock back", {{kWrite, kClockGateOff, kClockRuns}, kReleaseSharpener}}},
      .restore = {{kWrite, kFrameCountReset, 1}},
      .prepare = {{kWrite, kClockGateOff, kClockRuns}, kReleaseSharpener, {kWrite, kFrameStart, 0}},
      .start = [](IoEntryBuilder& io, uint32_t frame_count) {
        io.Write(kBlock, kFroEnable, frame_count > 1).Write(kBlock, kFroFurtherFrames, frame_count - 1);
        io.Write(kBlock, kFrameStart, 1);
      }};
  return chip;
}

const ZtnrMergeFrameControl::Chip& RuzProChip() {
  static constexpr RegisterDescriptor kStopOnCorruption{"ztnr_merge", "cmdq_stop_crpt_enable", 0x8};
  static constexpr RegisterDescriptor kClockDownMode{"ztnr_merge", "ip_clock_down_mode", 0x2C};
  static constexpr RegisterDescriptor kCorruptionConditions{"ztnr_merge", "ip_corrupted_cond_enable", 0x6C};
  static constexpr RegisterDescriptor kCmdqLock{"ztnr_merge", "cmdq_lock", 0x440};
  static constexpr RegisterDescriptor kFlushQueue{"ztnr_merge", "cmdq_flush_queue_0", 0x460};
  static constexpr RegisterDescriptor kFrameCounterIncType{"ztnr_merge", "cmdq_frame_counter_inc_type", 0x4A0};
  static constexpr RegisterDescriptor kFrameCounterReset{"ztnr_merge", "cmdq_frame_counter_reset", 0x4A4};
  static constexpr RegisterDescriptor kCmdqStatus{"ztnr_merge", "cmdq_debug_status", 0x4EC};
  static constexpr RegisterDescriptor kCommonCtrlVersion{"ztnr_merge", "common_ctrl_version", 0xF04};
  static constexpr RegisterDescriptor kCinfifoEnable{"ztnr_merge", "cinfifo_enable", 0x1000};
  static constexpr RegisterDescriptor kCinfifoConfig{"ztnr_merge", "cinfifo_config", 0x1004};
  static constexpr RegisterDescriptor kCoutfifoEnable{"ztnr_merge", "coutfifo_enable", 0x1200};
  static constexpr RegisterDescriptor kTnrSysreg{"TNR_SYSREG", "tnr_sysreg", 0x0};
  static constexpr int32_t kSysregBlock = 10;
  static constexpr uint32_t kLocked = 0x101, kFifoInReset = 0x20, kSysregClocks = 0x30000, kCmdqBusy = 0x10;
  static constexpr Duration kTimeout = Milliseconds(1);

  static const ZtnrMergeFrameControl::Chip chip = {
      .versions = {kIpVersion, kCommonCtrlVersion},
      .status = kCmdqStatus,
      .busy = kCmdqBusy,
      .steps = {{kFlushAndStop, "reset its command queue", {{kWrite, kCmdqEnable, 0}, {kWrite, kFlushQueue, 1}}},
                {kAll, "disable its FIFOs", {{kWrite, kCinfifoEnable, 0}, {kWrite, kCoutfifoEnable, 0}}},
                {kAll,
                 "reset",
                 {{kWrite, kCmdqLock, kLocked},
                  {kModify, kTnrSysreg, 0, kSysregClocks, ZeroDuration(), kSysregBlock},
                  {kModify, kCinfifoConfig, kFifoInReset, kFifoInReset},
                  {kWrite, kSwReset, 1},
                  {kPoll, kSwReset, 0, 1, kTimeout},
                  {kModify, kTnrSysreg, kSysregClocks, kSysregClocks, ZeroDuration(), kSysregBlock}}},
                {kAll, "become idle", {{kWrite, kCmdqLock, kLocked}, {kPoll, kCmdqStatus, 0, kCmdqBusy, kTimeout}}},
                {kAll, "unlock its command queue", {{kWrite, kCmdqLock, 0}}},
                {kFlushAndStop, "release its clocks", {{kWrite, kIpProcessing, 0}}},
                {kStop, "clock down", {{kWrite, kClockDownMode, 1}}}},
      .restore = {{kWrite, kFrameCounterIncType, 0}, {kWrite, kFrameCounterReset, 1}},
      .prepare = {{kWrite, kClockDownMode, 0},
                  {kWrite, kIpProcessing, 1},
                  kReleaseSharpener,
                  {kWrite, kCmdqEnable, 0},
                  {kWrite, kStopOnCorruption, 1},
                  {kWrite, kCorruptionConditions, 0x3FFFFF},
                  {kWrite, kIpUseOtfPath, 0}},
      .start = [](IoEntryBuilder& io, uint32_t frame_count) {
        constexpr FrameCommandCodes kCodes{
            .first_mode = FrameSettingMode::kAsTheyStand, .position = 4, .position_of_only_frame = 7};
        io.Write(kBlock, kCmdqEnable, 1);
        for (uint32_t k = 0; k < frame_count; ++k) {
          QueueFrame(io, kBlock, MakeFrameCommand(k, frame_count, kCodes));
        }
      }};
  return chip;
}

}  // namespace

ZtnrMergeFrameControl::ZtnrMergeFrameControl(ChipRevision chip_revision)
    : chip_(IsPro(chip_revision) ? RuzProChip() : RuzChip()) {}

Status ZtnrMergeFrameControl::LogVersion(QmisClient& client) const {
  IoEntryBuilder reads(&client);
  for (const RegisterDescriptor& version : chip_.versions) reads.Read(kBlock, version);
  const auto values = reads.Submit();
  if (!values.ok()) return values.status();
  for (size_t k = 0; k < values->size(); ++k) {
    LOG(INFO) << "ZTNR merge " << chip_.versions[k].name << ": " << fmt::format("{:#x}", (*values)[k].Value());
  }
  return OkStatus();
}

StatusOr<bool> ZtnrMergeFrameControl::IsIdle(QmisClient& client) const {
  IoEntryBuilder read(&client);
  read.Read(kBlock, chip_.status);
  const auto values = read.Submit();
  if (!values.ok()) return values.status();
  return (values->front().Value() & chip_.busy) == 0;
}

Status ZtnrMergeFrameControl::Reset(QmisClient& client) const { return chip_.Run(client, kReset); }

Status ZtnrMergeFrameControl::Flush(QmisClient& client) const { return chip_.Run(client, kFlush); }

Status ZtnrMergeFrameControl::Stop(QmisClient& client) const { return chip_.Run(client, kStop); }

void ZtnrMergeFrameControl::ArmCleanup(QmisClient& client) const {
  for (const Step& step : chip_.steps) {
    if ((step.operations & kStop) == 0) continue;
    TransactionBuilder cleanup(&client);
    cleanup.SetTriggerEventId(kClientCleanupEvent).SetRunInEventContext(false);
    cleanup.SetEmitSuccessEventId(TxEvent(1)).SetEmitErrorEventId(TxErrorEvent(2));
    Append(step.accesses, cleanup);
    if (const Status status = cleanup.BuildAndSubmit(&client).status(); !status.ok()) {
      LOG(ERROR) << "Failed to submit TNR merge clean up transaction to " << step.purpose << ": " << status;
    }
  }
}

void ZtnrMergeFrameControl::AppendRestoreEntries(IoEntryBuilder& io) const { Append(chip_.restore, io); }

void ZtnrMergeFrameControl::AppendFramePrepareEntries(IoEntryBuilder& io) const { Append(chip_.prepare, io); }

void ZtnrMergeFrameControl::AppendFrameStartEntries(IoEntryBuilder& io, uint32_t frame_count) const {
  chip_.start(io, frame_count);
}

}  // namespace rezaz
