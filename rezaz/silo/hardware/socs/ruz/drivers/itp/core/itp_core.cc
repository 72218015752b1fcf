/*
 * Resets, starts and stops the image pipe and adds the entries that run its frames. The chip
 * family, fixed at construction, picks between two sets of registers and sequences throughout.
 * SwReset, IsIdle and ReadVersions go to the hardware at once through the client, while the Append
 * and Configure methods add entries to the caller's builder, each setting the base offset it
 * needs. MakeResets builds the reset sequences for both SwReset and the cleanup transactions, so a
 * change there reaches both.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_core.h"

#include <initializer_list>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/qmis/transaction_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/command_queue_writer.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_register_blocks.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/blocks/scaler_registers.h"

namespace rezaz {
namespace {

using namespace scaler;

constexpr int32_t kPlainReset = 0;
constexpr int32_t kWorkaroundReset = 1;
constexpr Property<int32_t> kOlderResetMode{
    "vendor.camera.debug.dns_sw_reset_workaround", kWorkaroundReset,
    "reset of the older image pipe's front: 0 plain, 1 with the workaround, else none"};
constexpr Property<int32_t> kProResetMode{
    "vendor.camera.debug.itp_dns_sw_reset_workaround", kWorkaroundReset,
    "reset of the image pipe's blocks: 0 plain, 1 with the workaround, else none"};

// Handed to each Poll separately: the older front reset with the workaround polls twice and so can
// wait for two of these.
constexpr Duration kOlderResetTimeout = Milliseconds(100);
constexpr Duration kProResetTimeout = Milliseconds(30);

constexpr RegisterDescriptor kAutoIgnoreInterrupt{"itp", "auto_ignore_interrupt_enable", 0x050};
constexpr RegisterDescriptor kPostFrameGap{"dns", "ip_post_frame_gap", 0x03C};
constexpr RegisterDescriptor kRolMode{"dns", "ip_rol_mode", 0xFD4};
constexpr RegisterDescriptor kRolSelect{"dns", "ip_rol_select", 0xFD8};
constexpr RegisterDescriptor kFirstFifoConfig{"itp", "cinfifo0_config", 0x1004};
constexpr RegisterDescriptor kSecondFifoConfig{"itp", "cinfifo1_config", 0x1104};
constexpr RegisterDescriptor kDnsUserCon0{"dns", "DNS_USER_CON0", 0x400};
constexpr RegisterDescriptor kOtfInterfaces{"itp", "ip_otf_if_enable"};

constexpr RegisterDescriptor kCorexEnable{"itp", "corex_enable", 0x600};
constexpr RegisterDescriptor kCorexFastMode{"itp", "corex_fast_mode", 0x608};
constexpr RegisterDescriptor kCorexUpdateType{"itp", "corex_update_type_1", 0x610};
constexpr RegisterDescriptor kCorexUpdateMode{"itp", "corex_update_mode_0", 0x614};
constexpr RegisterDescriptor kCorexStart{"itp", "corex_start_0", 0x61C};
constexpr RegisterDescriptor kCorexCopyFromIp{"itp", "corex_copy_from_ip_0", 0x624};

// The ITSC entry at the end is what SetCleanupTransactions writes back to 0: the clock gate
// register here, kIpProcessing on the Pro.
constexpr RegisterValue kOlderInit[] = {
    {kDnsBlock, {"dns", "contint_itp_level_pulse_n_sel"}, 3},
    {kItpBlock, kIpProcessing, 1},
    {kDnsBlock, {"dns", "global_enable_stop_crpt"}, 1},
    {kDnsBlock, kIpProcessing, 1},
    {kDnsBlock, kPostFrameGap, 0x3C3C},
    {kDnsBlock, {"dns", "ip_cinfifo_end_on_vsync_fall"}, 0},
    {kDnsBlock, {"dns", "ip_corrupted_interrupt_enable"}, 0x3FF},
    {kDnsBlock, kRolSelect, 0x381F},
    {kDnsBlock, kRolMode, 1},
    {kDnsBlock, {"dns", "ip_use_cinfifo_frame_start_in"}, 0},
    {kDnsBlock, {"dns", "ip_chain_input_select"}, 2},
    {kItscBlock, kApbClkGateCtrl, kClockGateOpen},
};

constexpr RegisterValue kProInit[] = {
    {kItpBlock, kIpProcessing, 1},
    {kItpBlock, kCmdqEnable, 1},
    {kDnsBlock, kCmdqEnable, 1},
    {kItscBlock, kCmdqEnable, 1},
    {kItpBlock, kAutoIgnoreInterrupt, 0},
    {kDnsBlock, kAutoIgnoreInterrupt, 0},
    {kDnsBlock, kIpProcessing, 1},
    {kDnsBlock, kPostFrameGap, 0x3C3C},
    {kDnsBlock, {"dns", "ip_corrupted_cond_enable", 0x06C}, 0xFFFFF},
    {kDnsBlock, kRolSelect, 0x381F},
    {kDnsBlock, kRolMode, 1},
    {kItscBlock, kIpProcessing, 1},
};

// Written to the shadow bank as it stands for each configuration, whereas the older chip gets link
// masks that depend on the noise reduction.
constexpr RegisterValue kProOtf[] = {
    {kDnsBlock, kIpUseOtfPath, 0x10000},
    {kDnsBlock, {"dns", "chain_demux_enable", 0x214}, 0x111},
    {kDnsBlock, {"dns", "chain_mux_select", 0x210}, 1},
    {kDnsBlock, kIpUseCinfifoNewFrameIn, 0},
    {kItpBlock, kIpUseOtfPath, 0x10101},
    {kItpBlock, kIpUseCinfifoNewFrameIn, 1},
    {kItpBlock, {"itp", "byr_cinfifo0_enable", 0x1000}, 1},
    {kItpBlock, {"itp", "byr_cinfifo1_enable", 0x1100}, 1},
    {kItpBlock, {"itp", "yuv_coutfifo_enable", 0x1200}, 1},
};

// The descriptors carry the name of one block, but the offsets are applied to whichever block is
// passed in. Value and mask of Modify are equal, so the workaround bits are set and the rest of
// the FIFO register is kept; this has to come before the reset is written. The poll then waits for
// bit 0 of the same register to read 0.
IoEntryVec MakeProReset(int32_t block, bool workaround) {
  IoEntryBuilder io;
  if (workaround) io.Modify(block, kFirstFifoConfig, kFifoResetWorkaround, kFifoResetWorkaround);
  // DNS is left out: its workaround touches the first FIFO register only.
  if (workaround && block != kDnsBlock) io.Modify(block, kSecondFifoConfig, kFifoResetWorkaround, kFifoResetWorkaround);
  return io.Write(block, kSwReset, 1).Poll(block, kSwReset, 0, 1, kProResetTimeout).Take();
}

// The workaround cuts the block off from its neighbours and lets it run dry first.
IoEntryVec MakeOlderDnsReset(bool workaround) {
  constexpr uint32_t kGlueLinks = 0x1F0;
  IoEntryBuilder io;
  if (workaround) {
    // The reset does not bring these links back; they stay at 0 until ConfigureOtf writes them.
    io.Write(kDnsBlock, kOtfInterfaces, 0).Write(kItpBlock, kOtfInterfaces, 0);
    io.Modify(kDnsGlueBlock, kDnsUserCon0, 0, kGlueLinks);
    io.Write(kDnsBlock, {"dns", "cinfifo_input_stop_stall"}, 9);
    // Waits until bits 0 and 21 to 24 all read 0, so that the reset is not written while the block
    // still reports a stall.
    io.Poll(kDnsBlock, {"dns", "ip_stall_out_stat"}, 0, 0x1E00001, kOlderResetTimeout);
  }
  io.Write(kDnsBlock, kSwReset, 1).Poll(kDnsBlock, kSwReset, 0, 1, kOlderResetTimeout);
  // Joins the block to its neighbours again, after the poll above has seen the reset end.
  if (workaround) io.Modify(kDnsGlueBlock, kDnsUserCon0, kGlueLinks, kGlueLinks);
  return io.Take();
}

// The bits of parts serve twice: they choose which resets are written and are the mask that must
// read 0. With both bits, the two resets are started one after the other and a single poll waits
// for both.
IoEntryVec MakeOlderScalerReset(uint32_t parts) {
  IoEntryBuilder io;
  if ((parts & kGlobalResetBusy) != 0) io.Write(kItscBlock, kScResetCtrlGlobal, 1);
  if ((parts & kChannelResetBusy) != 0) io.Write(kItscBlock, kScResetCtrl, 1);
  return io.Poll(kItscBlock, kScalerResetStatus, 0, parts, kOlderResetTimeout).Take();
}

}  // namespace

// The reset mode is read from its property once, so a later change does not reach this object. Its
// initializer uses is_pro_, which therefore has to be declared before it in the class. The range
// check relies on the order of the ChipRevision values, and a revision outside it ends the
// process.
ItpCore::ItpCore(ChipRevision chip_revision, QmisClient* client)
    : is_pro_(IsPro(chip_revision)),
      client_(client),
      sw_reset_workaround_((is_pro_ ? kProResetMode : kOlderResetMode).Get()) {
  CHECK(client != nullptr) << "qmis_itp is nullptr";
  if (chip_revision < ChipRevision::kRuzB0 || chip_revision > ChipRevision::kRuzProA0) {
    LOG(FATAL) << "Received unsupported chip revision. Abort!";
  }
}

// Returns the resets in the order they are to run. A mode other than 0 or 1 gives an empty list on
// the Pro, but on the older chip it drops the DNS reset alone and the scaler is still reset.
std::vector<ItpCore::BlockReset> ItpCore::MakeResets(bool for_cleanup) const {
  const bool workaround = sw_reset_workaround_ == kWorkaroundReset;
  const bool resets_blocks = workaround || sw_reset_workaround_ == kPlainReset;
  if (workaround) {
    LOG(INFO) << (is_pro_ ? "Applying ITP/DNS WA SwReset sequence" : "Applying DNS LH_GLUE WA SwReset sequence rev0.4")
              << (for_cleanup ? " for cleanup transaction." : "");
  }
  std::vector<BlockReset> resets;
  if (is_pro_) {
    for (const auto& [name, block] : {std::pair("itp", kItpBlock), {"dns", kDnsBlock}, {"itsc", kItscBlock}}) {
      if (resets_blocks) resets.push_back({name, MakeProReset(block, workaround)});
    }
    return resets;
  }
  if (resets_blocks) resets.push_back({"dns", MakeOlderDnsReset(workaround)});
  // SwReset gets the global and the channel reset as two entries, so a failure of the first is
  // logged by name and the second still runs. For cleanup one sequence covers both.
  if (!for_cleanup) resets.push_back({"itsc global", MakeOlderScalerReset(kGlobalResetBusy)});
  resets.push_back({"itsc", MakeOlderScalerReset(kChannelResetBusy | (for_cleanup ? kGlobalResetBusy : 0))});
  return resets;
}

// A failed reset is logged and the next one tried, except that on the older chip a DNS failure
// ends the call unless tolerated; neither the restart nor the device reset is then reached.
Status ItpCore::SwReset(bool tolerate_dns_failure) const {
  for (auto& [name, entries] : MakeResets(/*for_cleanup=*/false)) {
    const Status status = client_->RegisterIoSubmit(std::move(entries)).status();
    if (status.ok()) continue;
    LOG(WARNING) << "Failed to reset " << name << ":" << status;
    if (!is_pro_ && name == "dns" && !tolerate_dns_failure)
      return Annotate(status, "Abort, because ITP SwReset failed.");
  }
  IoEntryBuilder restart(client_);
  restart.Write(kItpBlock, kIpProcessing, 1).Write(kDnsBlock, kIpProcessing, 1);
  if (is_pro_) restart.Write(kItscBlock, kIpProcessing, 1);
  // Kept rather than returned at once, so that the device reset runs even when the restart failed.
  // If both fail, the caller gets the error of the device reset.
  const Status restarted = restart.Submit().status();
  RETURN_IF_ERROR(client_->DeviceReset().status());
  return restarted;
}

// Reads the same offset in the three blocks and stops at the first whose bit 0 is clear. A failed
// read comes back as an error, not as busy. The blocks are read one after another, so the answer
// is not a snapshot of a single moment.
StatusOr<bool> ItpCore::IsIdle() const {
  constexpr RegisterDescriptor kIdlenessStatus{"back_end", "idleness_status", 0xF0C};
  for (const int32_t block : {kDnsBlock, kItpBlock, kItscBlock}) {
    ASSIGN_OR_RETURN(const uint64_t status, client_->RegisterRead(block, kIdlenessStatus));
    if ((status & 1) == 0) return false;
  }
  return true;
}

Status ItpCore::ReadVersions() const {
  ASSIGN_OR_RETURN(
      const uint64_t itp,
      client_->RegisterRead(kItpBlock, is_pro_ ? kIpVersion : RegisterDescriptor{"itp", "ip_itp_version"}));
  // Eight bits, eight bits, then sixteen: 0x02010003 is logged as 2.1.3.
  LOG(INFO) << fmt::format("ITP Version: {}.{}.{}", itp >> 24, itp >> 16 & 0xFF, itp & 0xFFFF);
  ASSIGN_OR_RETURN(const uint64_t itsc, client_->RegisterRead(kItscBlock, is_pro_ ? kIpVersion : kScalerVersion));
  // The older scaler has its last number in bits 8 to 15, hence the extra shift: 0x05010200 is
  // logged as 5.1.2.
  LOG(INFO) << fmt::format("ITSC Version: {}.{}.{}", itsc >> 24, itsc >> 16 & 0xFF,
                           (itsc & 0xFFFF) >> (is_pro_ ? 0 : 8));
  return OkStatus();
}

// Submits transactions that wait for kClientCleanupEvent instead of running now. Each sequence
// gets a transaction of its own, so one that cannot be submitted costs a warning and the others
// are still set.
void ItpCore::SetCleanupTransactions() const {
  const auto arm = [this](std::string_view purpose, const IoEntryVec& entries) {
    TransactionBuilder cleanup(client_);
    cleanup.SetTriggerEventId(kClientCleanupEvent)
        .SetEmitSuccessEventId(TxEvent(1))
        .SetEmitErrorEventId(TxErrorEvent(2));
    cleanup.Append(entries);
    if (const Status status = cleanup.BuildAndSubmit(client_).status(); !status.ok()) {
      LOG(WARNING) << "Failed to set clean up transaction for " << purpose << ": " << status;
    }
  };
  for (const auto& [name, entries] : MakeResets(/*for_cleanup=*/true)) arm(fmt::format("{} reset", name), entries);
  IoEntryBuilder stop;
  stop.Write(kDnsBlock, kIpProcessing, 0).Write(kItpBlock, kIpProcessing, 0);
  // The older scaler is stopped through its clock gate, the register its init sequence opened.
  arm("stopping the hw", stop.Write(kItscBlock, is_pro_ ? kIpProcessing : kApbClkGateCtrl, 0).Take());
}

void ItpCore::AppendInitEntries(IoEntryBuilder& io) const {
  io.SetBaseOffset(0).Write(is_pro_ ? kProInit : kOlderInit);
  // On the older chip the update and fast modes are written as 1, and the shadow bank is taken
  // over when AppendCopyShadowEntries writes the start register. On the Pro both are 0 and no
  // start is written.
  const bool copies_on_command = !is_pro_;
  for (const int32_t block : {kItpBlock, kDnsBlock}) {
    io.Write(block, kCorexEnable, 1).Write(block, kCorexUpdateMode, copies_on_command);
    io.Write(block, kCorexUpdateType, 0).Write(block, kCorexFastMode, copies_on_command);
  }
  io.Write(kItpBlock, kCorexCopyFromIp, 1).Write(kDnsBlock, kCorexCopyFromIp, 1);
}

// The newer chip copies by itself, but a transaction cannot be empty.
void ItpCore::AppendCopyShadowEntries(IoEntryBuilder& io) const {
  // The block functions leave the builder at the shadow bank, so without this the start registers
  // would be addressed there.
  io.SetBaseOffset(0);
  if (is_pro_) {
    io.Read(kItpBlock, kIpVersion);
  } else {
    io.Write(kItpBlock, kCorexStart, 1).Write(kDnsBlock, kCorexStart, 1);
  }
}

void ItpCore::ConfigureOtf(bool noise_reduction_off, IoEntryBuilder& io) const {
  if (is_pro_) {
    io.SetBaseOffset(kShadowBankOffset).Write(kProOtf);
    return;
  }
  // With noise reduction off, bit 1 is dropped on both sides of the link: 0x7F becomes 0x7D for
  // DNS and 0xF becomes 0xD for ITP. The masks have to change together. The Pro path above ignores
  // the flag.
  const uint32_t unused = noise_reduction_off ? 0x2 : 0;
  io.SetBaseOffset(0).Write(kDnsBlock, kOtfInterfaces, 0x7F & ~unused).Write(kItpBlock, kOtfInterfaces, 0xF & ~unused);
}

// Needs at least one frame: with 0 the older path would write a count wrapped round to 0xFFFFFFFF
// and the Pro path would queue nothing. The older chip runs the batch from one count, so 4 frames
// are written as 3, with the one-shot enable last. The Pro gets a command per frame in each of the
// two queues.
void ItpCore::ConfigureBatch(uint32_t num_frames, bool secure, IoEntryBuilder& io) const {
  io.SetBaseOffset(0);
  if (!is_pro_) {
    io.Write(kDnsBlock, {"dns", "fro_mode_en"}, 1);
    io.Write(kDnsBlock, {"dns", "fro_frame_count_to_run_minus1_shadow"}, num_frames - 1);
    io.Write(kDnsBlock, kSecuCtrlSeqid, secure).Write(kDnsBlock, {"dns", "fro_one_shot_enable"}, 1);
    return;
  }
  io.Write(kDnsBlock, kSecuCtrlSeqid, secure);
  for (uint32_t k = 0; k < num_frames; ++k) {
    const FrameCommand command = MakeFrameCommand(k, num_frames, {.position_of_only_frame = 0xFF});
    WriteFrameCommand(io, kItpBlock, command);
    WriteFrameCommand(io, kDnsBlock, command);
    // Comes after the command's own registers, which the next turn of the loop writes over; queued
    // earlier, the entry would carry the previous frame's command.
    io.Write(kItpBlock, kCmdqAddToQueue, 1).Write(kDnsBlock, kCmdqAddToQueue, 1);
  }
}

}  // namespace rezaz
