/*
 * Runs what all contexts of the statistics engine share: its power, its input routing, its line
 * buffers and its clock and bandwidth votes. PowerUp enables the device, connects the input,
 * writes the global registers and turns on the events; PowerDown undoes this, and so does a
 * PowerUp that fails halfway. `global_csrs_` mirrors the global registers, which lets RouteInputs
 * skip the hardware when nothing changes. Votes are sums over `loads_`, one entry for each
 * context, recomputed after a change. The public methods take `mutex_`, and the private helpers
 * that touch this state rely on their caller holding it.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/driver/z3aa_engine.h"

#include <utility>

#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/qmis/transaction_builder.h"
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_lmp_constants.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/z3aa_block.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/driver/z3aa_input_checks.h"

namespace rezaz {
namespace {

constexpr Property<bool> kPdafForceDisable{"vendor.camera.debug.z3aa.pdaf.force_disable", false,
                                           "cuts the statistics engine's phase-detection input"};
constexpr Property<int32_t> kPeakBandwidthKib{"vendor.camera.debug.dpm_z3aa_peak_bw_vote_kbytes", 429687,
                                              "KiB per second of peak bandwidth for each statistics context"};
constexpr Property<bool> kLimiterEnabled{"vendor.camera.debug.z3aa.bw_limiter_enabled", true,
                                         "false: the statistics engine's bandwidth is not limited"};
constexpr Property<int32_t> kLimiterCyclesPerSlot{"vendor.camera.debug.z3aa.bw_cycles_per_slot", 100,
                                                  "clock cycles in a slot of the limiter of z3aa.bw_limiter_enabled"};
// With the defaults a slot lets 512 bytes through in 100 cycles, and a window's 20480 bytes are
// worth 40 full slots.
constexpr Property<int32_t> kLimiterBytesPerSlot{"vendor.camera.debug.z3aa.bw_bytes_per_slot", 512,
                                                 "what the limiter of z3aa.bw_limiter_enabled lets through in a slot"};
constexpr Property<int32_t> kLimiterBytesPerWindow{
    "vendor.camera.debug.z3aa.bw_bytes_per_window", 20480,
    "what the limiter of z3aa.bw_limiter_enabled lets through in a window of slots"};

// The registers outside the groups. Writes to one that the chip lacks are left out.
struct Z3aaRegisterMap {
  RegisterDescriptor hw_enable;  // in the engine's block; the others in the system block
  RegisterDescriptor user_control_0;
  RegisterDescriptor user_control_9;
};
// Descriptors without an offset are not placed. On this chip the connection to the input and the
// separate enable register are therefore skipped, and the calls that would use them succeed
// without a write.
constexpr Z3aaRegisterMap kB0RegisterMap = {
    {"z3aa", "sw_hw_enable"}, {"z3aa", "Z3AA_USER_CON0"}, {"z3aa", "Z3AA_USER_CON9_NOT_PRESENT_ON_A0"}};
constexpr Z3aaRegisterMap kProRegisterMap = {
    {"z3aa", "sw_hw_enable", 0xC}, {"z3aa", "Z3AA_USER_CON0", 0x400}, {"z3aa", "Z3AA_USER_CON9", 0x424}};
const Z3aaRegisterMap& GetRegisterMap() { return IsZ3aaPro() ? kProRegisterMap : kB0RegisterMap; }

constexpr RegisterDescriptor kSwRegs = {"z3aa", "swregs", 0};
constexpr RegisterDescriptor kLineBufferOffsets = {"shadelet", "linebuffer_offset0", 0};
constexpr uint32_t kPdpConnectionBits = 0x7C00;
// Bits 13 and 14, a subset of the five bits 10 to 14 above, so the phase-detection input can be
// cut while the others stay connected.
constexpr uint32_t kPdafConnectionBits = 0x6000;
constexpr int kPixelsPerClock = 4;  // also the unit of the line buffers' offsets

// Those that do not depend on the inputs.
CsrSwRegistersValue MakeGlobalCsrs() {
  CsrSwRegistersValue csrs;
  csrs.SetSwIrqEnable(true);
  csrs.SetSwClockGateEnable(true);
  csrs.SetSwClockEnablePart1(true);
  csrs.SetSwTimeoutEnable(true);
  csrs.SetSwTimeoutLimit(0xDDDEAD);
  csrs.SetSwAxiRdMaxburst(16);
  csrs.SetSwAxiWrMaxburst(16);
  // The limiter's properties are read once, when the engine object is built; later changes have no
  // effect on it.
  csrs.SetSwBwLimiterEnable(kLimiterEnabled.Get());
  csrs.SetSwBwCyclesPerSlot(kLimiterCyclesPerSlot.Get());
  csrs.SetSwBwSlotLimit(kLimiterBytesPerSlot.Get());
  csrs.SetSwBwWindowLimit(kLimiterBytesPerWindow.Get());
  csrs.SetSwBayerDummyRows(GetZ3aaLmpConstants().bayer_dummy_rows);
  csrs.SetSwPdafDummyLines(GetZ3aaLmpConstants().pdaf_dummy_lines);
  return csrs;
}

}  // namespace

// Touches no hardware beyond what the voter may need. `io` is kept as a plain pointer, so the
// client has to outlive the engine.
Z3aaEngine::Z3aaEngine(QmisClient* io, std::shared_ptr<DpmBandwidthController> dpm)
    : io_(io),
      pdaf_force_disable_(kPdafForceDisable.Get()),
      peak_bandwidth_per_context_(int64_t{kPeakBandwidthKib.Get()} * 1024),
      global_csrs_(MakeGlobalCsrs()),
      voter_(std::move(dpm), io) {
  for (int i = 0; i < kZ3aaNumPdafContexts; ++i)
    LOG(INFO) << "Z3AA PDAF line buffer size for context " << i << ": " << GetPdafLineBufferWidth();
  for (int i = 0; i < kZ3aaNumContexts; ++i)
    LOG(INFO) << "Z3AA Bayer line buffer size for context " << i << ": " << GetBayerLineBufferWidth(i);
  LOG(INFO) << fmt::format(
      "Initializing the Z3AA Driver. HW Revision: {}. BW Limiter [{}], cycles per slot: {}, bytes per slot: {}, bytes "
      "per window: {}",
      static_cast<int>(GetZ3aaChipRevision()), global_csrs_.GetSwBwLimiterEnable() ? "Enabled" : "Disabled",
      global_csrs_.GetSwBwCyclesPerSlot(), global_csrs_.GetSwBwSlotLimit(), global_csrs_.GetSwBwWindowLimit());
}

bool Z3aaEngine::IsPowered() const {
  const MutexLock lock(mutex_);
  return powered_;
}

// Does nothing when powered already. If Start fails, the steps taken so far are undone and the
// device is disabled, so a later call begins afresh; the caller gets the error of Start, not of
// the cleanup.
Status Z3aaEngine::PowerUp() {
  const PerfTrace trace(0, "Z3aaDriver-PowerUp");
  const MutexLock lock(mutex_);
  if (powered_) return OkStatus();
  RETURN_IF_ERROR(io_->DeviceEnable());
  const Status status = Start();
  powered_ = status.ok();
  if (powered_) return status;
  Stop().IgnoreError();
  io_->DeviceDisable();
  return status;
}

Status Z3aaEngine::Start() {
  // One register holds product and version side by side: 0x12345678 would be logged as product
  // 0X5678, version 4.35.1.
  ASSIGN_OR_RETURN(const uint64_t product, io_->RegisterRead(z3aa::kEngineBlock, kSwRegs));
  LOG(INFO) << fmt::format("Z3AA Product ID: {:#X}, Version: {}.{}.{}", RegisterField{0, 16}.Get(product),
                           RegisterField{16, 4}.Get(product), RegisterField{20, 8}.Get(product),
                           RegisterField{28, 4}.Get(product));
  RETURN_IF_ERROR(SetPdpConnection(kPdpConnectionBits, true));
  // No stream is known yet, so the empty configurations select the direct inputs. Streams that are
  // fed that way later find the registers right and need no rewrite.
  RETURN_IF_ERROR(ConfigureGlobalCsrs({}, {}, {}, /*force_pdp_enable=*/true));
  RETURN_IF_ERROR(ArmCleanup());
  if (pdaf_force_disable_) {
    LOG(ERROR) << "Disconnecting PDAF input from Z3AA & PDAF Pipeline";
    // Has to follow the general connection above, which sets these two bits as well.
    RETURN_IF_ERROR(SetPdpConnection(kPdafConnectionBits, false));
  }
  for (int i = 0; i < kZ3aaNumContexts; ++i) RETURN_IF_ERROR(EnableContextEvents(true, i));
  return OkStatus();
}

// When the process dies, the kernel cuts the engine's input.
Status Z3aaEngine::ArmCleanup() {
  // Once for the life of the engine object: PowerDown leaves the flag set, so power cycles do not
  // stack up further cleanups.
  if (cleanup_armed_ || !GetRegisterMap().user_control_0.IsPlaced()) return OkStatus();
  TransactionBuilder cleanup(io_);
  cleanup.SetTriggerEventId(kClientCleanupEvent)
      .SetEmitSuccessEventId(kContextConfigAnswers.success(0))
      .SetEmitErrorEventId(kContextConfigAnswers.error(0))
      .Modify(z3aa::kSystemBlock, GetRegisterMap().user_control_0, 0, kPdpConnectionBits);
  RETURN_IF_ERROR(cleanup.BuildAndSubmit(io_).status());
  // Set only after the submission succeeded, so a failed one is tried again at the next power-up.
  cleanup_armed_ = true;
  return OkStatus();
}

Status Z3aaEngine::PowerDown() {
  const PerfTrace trace(0, "Z3aaDriver-PowerDown");
  const MutexLock lock(mutex_);
  // Clears the flag before the steps that may fail. The device is disabled in any case, and a
  // second call returns OK without touching it.
  if (!std::exchange(powered_, false)) return OkStatus();
  const Status status = Stop();
  io_->DeviceDisable();
  return status;
}

// Goes through all steps, and answers the first error.
Status Z3aaEngine::Stop() {
  LOG(INFO) << "DisconnectFromPdp() function is called for Sysreg.";
  // The input is cut first, so no new data arrives while the events and the engine are being
  // switched off.
  Status first = SetPdpConnection(kPdpConnectionBits, false);
  // The argument is evaluated before the lambda runs, so an earlier error never skips a step; it
  // only decides which status is kept.
  const auto keep_first = [&first](const Status& status) { first = first.ok() ? status : first; };
  if (first.ok()) LOG(INFO) << "Z3AA disconnected from PDP via Sysreg. Z3AA will no longer receive data from PDP.";
  LOG(INFO) << "Powering down . . .";
  for (int i = 0; i < kZ3aaNumContexts; ++i) keep_first(EnableContextEvents(false, i));
  keep_first(SetHwEnable(false));
  return first;
}

StatusOr<CsrSwRegistersValue> Z3aaEngine::RouteInputs(const Z3aaRequirements& requirements,
                                                      const Z3aaDmaInputConfig& bayer, const Z3aaDmaInputConfig& pdaf) {
  const MutexLock lock(mutex_);
  const bool from_memory = bayer.enabled() || pdaf.enabled();
  // Input from memory needs a rewrite for its address and size. Direct input needs one only if the
  // last configuration had turned a direct input off: the first such call after one fed from
  // memory writes, the following ones do not.
  if (from_memory || !global_csrs_.GetSwPdpInputEn() || !global_csrs_.GetSwPdafOtfInputEn())
    RETURN_IF_ERROR(ConfigureGlobalCsrs(requirements, bayer, pdaf, /*force_pdp_enable=*/false));
  if (from_memory) {
    RETURN_IF_ERROR(EnableContextEvents(false, requirements.context_index));
    RETURN_IF_ERROR(EnableContextEvents(true, requirements.context_index));
  }
  return global_csrs_;
}

Status Z3aaEngine::ConfigureGlobalCsrs(const Z3aaRequirements& requirements, const Z3aaDmaInputConfig& bayer,
                                       const Z3aaDmaInputConfig& pdaf, bool force_pdp_enable) {
  constexpr uint8_t kAllInputsOnTheFly = 0x1F;
  // The engine stays disabled while its inputs are rewritten and is enabled again only after the
  // write has succeeded.
  RETURN_IF_ERROR(SetHwEnable(false));
  CsrSwRegistersValue& csrs = global_csrs_;
  // Where a separate enable register exists this bit is written as 0, so the block write cannot
  // start the engine early; SetHwEnable does it afterwards.
  csrs.SetSwHwEnable(!GetRegisterMap().hw_enable.IsPlaced());  // B0 is switched on by these registers themselves
  csrs.SetSwPdpEnable(force_pdp_enable || bayer.enabled());
  csrs.SetSwOtfDisable(bayer.enabled() ? kAllInputsOnTheFly : 0);
  csrs.SetSwPdpInputEn(!bayer.enabled());
  csrs.SetSwFrameInBase(bayer.address);
  csrs.SetSwFrameInSize(bayer.enabled() ? requirements.bayer_input_buffer_size : 0);
  csrs.SetSwPicWidth(bayer.GetSize().width);
  csrs.SetSwPicHeight(bayer.GetSize().height);
  csrs.SetSwPdafEnable(pdaf.enabled());
  csrs.SetSwPdafOtfInputEn(!pdaf.enabled());
  csrs.SetSwPdafDmaInBase(pdaf.address);
  csrs.SetSwPdafDmaInSize(pdaf.enabled() ? requirements.pdaf_input_buffer_size : 0);
  csrs.SetSwPdafImageWidth(pdaf.GetSize().width);
  csrs.SetSwPdafImageHeight(pdaf.GetSize().height);
  // Has to follow the last setter, because the converted bytes are what is written below.
  csrs.ConvertToNative(GetZ3aaRegisterRevision());

  LOG(INFO) << "Configuring global system CSRs";
  IoEntryBuilder entries(io_);
  if (const RegisterDescriptor& reg = GetRegisterMap().user_control_9; reg.IsPlaced())
    entries.Write(z3aa::kSystemBlock, reg, 0);
  RETURN_IF_ERROR(
      entries.WriteBytes(z3aa::kEngineBlock, kSwRegs, csrs.GetNativeSize(), csrs.GetNativeData()).Submit().status());
  RETURN_IF_ERROR(SetHwEnable(true));
  return WriteLineBufferOffsets();
}

// Without an enable register only the mirror changes. The mirror follows a successful write, so it
// does not claim a state that the register refused.
Status Z3aaEngine::SetHwEnable(bool enable) {
  if (const RegisterDescriptor& reg = GetRegisterMap().hw_enable; reg.IsPlaced())
    RETURN_IF_ERROR(io_->RegisterModify(z3aa::kEngineBlock, reg, enable, 1));
  global_csrs_.SetSwHwEnable(enable);
  return OkStatus();
}

// `bits` is also the mask, so connections outside it keep their state.
Status Z3aaEngine::SetPdpConnection(uint32_t bits, bool connected) {
  const RegisterDescriptor& reg = GetRegisterMap().user_control_0;
  return reg.IsPlaced() ? io_->RegisterModify(z3aa::kSystemBlock, reg, connected ? bits : 0, bits) : OkStatus();
}

// The Bayer contexts share one line buffer, and the PDAF contexts another.
Status Z3aaEngine::WriteLineBufferOffsets() {
  LinebufferConfigsValue offsets;
  // A running sum: each context starts where the one before it ends. If context 0 is 4512 pixels
  // wide, context 1 starts at 4512 / 4 = 1128.
  for (int i = 1; i < kZ3aaNumContexts; ++i)
    offsets.SetLinebufferOffset(i,
                                offsets.GetLinebufferOffset(i - 1) + GetBayerLineBufferWidth(i - 1) / kPixelsPerClock);
  // The PDAF entries follow the Bayer ones. The first of them stays at 0, since it starts its own
  // buffer, and only the second needs an offset.
  offsets.SetLinebufferOffset(kZ3aaNumContexts + 1, GetPdafLineBufferWidth() / kPixelsPerClock);
  offsets.ConvertToNative(GetZ3aaRegisterRevision());
  IoEntryBuilder entries(io_);
  entries.WriteBytes(z3aa::kLineBufferBlock, kLineBufferOffsets, offsets.GetNativeSize(), offsets.GetNativeData());
  return entries.Submit().status();
}

// Software events only need the queue, while interrupts also have to be raised by the hardware.
// Disabling clears both flags.
Status Z3aaEngine::EnableContextEvents(bool enable, int context_index) {
  LOG(INFO) << (enable ? "Enabling" : "Disabling") << " QMIS events for context " << context_index;
  RETURN_IF_ERROR(io_->UpdateEventControls(io_->GetDeviceId(), GetEnabledEvents(Z3aaSwInterrupts(), context_index),
                                           enable ? kEventQueueEnable : 0));
  std::vector<EventId> interrupts = GetEnabledEvents(Z3aaBayerInterrupts(), context_index);
  for (const EventId& event : GetEnabledEvents(Z3aaPdafInterrupts(), context_index)) interrupts.push_back(event);
  return io_->UpdateEventControls(io_->GetDeviceId(), interrupts, enable ? kEventIrqEnable | kEventQueueEnable : 0);
}

// Replaces the whole entry, so the bytes per frame start at 0 and the context is not in standby.
// Until RaiseBytesPerFrame is called it adds to the clock but not to the written bytes.
Status Z3aaEngine::AddLoad(const Z3aaRequirements& requirements) {
  const MutexLock lock(mutex_);
  loads_.at(requirements.context_index) = {.pixels_per_frame = requirements.bayer_input_size.area(),
                                           .frames_per_second = requirements.max_fps};
  return UpdateClockAndBandwidth();
}

// Only ever raises: after a frame of 1000 bytes one of 600 leaves 1000 in place, so varying frames
// do not make the vote swing. AddLoad and RemoveLoad reset it.
Status Z3aaEngine::RaiseBytesPerFrame(int context_index, int64_t bytes) {
  const MutexLock lock(mutex_);
  int64_t& bytes_per_frame = loads_.at(context_index).bytes_per_frame;
  bytes_per_frame = std::max(bytes_per_frame, bytes);
  return UpdateClockAndBandwidth();
}

// The entry keeps its bytes per frame, so leaving standby brings back the same vote.
Status Z3aaEngine::SetStandby(int context_index, bool standby) {
  const MutexLock lock(mutex_);
  loads_.at(context_index).standby = standby;
  return UpdateClockAndBandwidth();
}

Status Z3aaEngine::RemoveLoad(int context_index) {
  const MutexLock lock(mutex_);
  loads_.at(context_index) = {};
  return UpdateClockAndBandwidth();
}

Status Z3aaEngine::UpdateClockAndBandwidth() {
  // The peak gets a value up front because the loop adds to it; without an active stream an
  // explicit 0 is voted.
  BlockVote vote{.peak = 0};
  for (const Load& load : loads_) {
    // Comes before the standby check, so a resting context gives up its bandwidth but keeps its
    // share of the clock. A stream of 640x480 at 30 frames per second adds 307200 * 30 / 4 =
    // 2304000 cycles per second.
    vote.clock += load.pixels_per_frame * load.frames_per_second / kPixelsPerClock;
    if (load.standby || load.frames_per_second == 0) continue;
    vote.write += load.bytes_per_frame * load.frames_per_second;
    if (vote.write > 0) *vote.peak += peak_bandwidth_per_context_;
  }
  return voter_.Vote(vote);
}

}  // namespace rezaz
