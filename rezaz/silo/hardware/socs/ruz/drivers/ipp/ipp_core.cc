/*
 * Builds the register writes that set up, size, enable and stop one IPP core. Start and Stop
 * submit their own sequences, whereas the Append methods only add entries to the caller's builder,
 * so the caller decides what goes out together. Enabling comes last, since a core must not run on
 * settings that are only half written. SetTrigger ties a transaction to a frame start of the core,
 * and DumpChecksums reads results back as text.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_core.h"

#include <span>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_block_gp.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_registers.h"

namespace rezaz {
namespace {

using namespace ipp;

// Start writes these in the listed order to the core's own index, while its global enable is still
// to come.
constexpr std::pair<RegisterDescriptor, uint32_t> kStartValues[] = {
    {{"ipp", "ip_post_frame_gap", 0x40}, 0},
    {{"ipp", "ip_cinfifo_end_on_vsync_fall", 0x58}, 0},
    {{"ipp", "ip_coutfifo_end_on_vsync_fall", 0x54}, 0},
    {{"ipp", "ip_corrupted_interrupt_enable", 0x4C}, 0x3FF},
    {{"ipp", "ip_use_cinfifo_frame_start_in", 0x70}, 1},
    {{"ipp", "path_otf_out_zsl_out_config", 0x114}, 1},
    {{"ipp", "cinfifo_ipp_0_input_cinfifo_enable", 0x400}, 1},
    {{"ipp", "contint_sipuipp1_p0_p0_level_pulse_n_sel", 0x200}, 3},
    {{"ipp", "contint_sipuipp1_p0_p0_int1_clear", 0x210}, 0xFFFFFFFF},
    {{"ipp", "contint_sipuipp1_p0_p0_int2_clear", 0x220}, 0xFF},
    {{"ipp", "corex_enable", 0x3F00}, 1},
    {{"ipp", "corex_fast_mode", 0x3F08}, 1},
    {{"ipp", "corex_update_type_1", 0x3F10}, 0},
    {{"ipp", "corex_update_mode_1", 0x3F18}, 1},
    {{"ipp", "bds_bit15_mode_en", 0x1DF0}, 1},
};

// All three pass the whole image.
struct Crop {
  // An entry may leave bit15_mode empty, as the first one of kCrops does; IsPlaced then makes
  // AppendGeometry skip that write.
  RegisterDescriptor size_x, size_y, bit15_mode;
};
constexpr Crop kCrops[] = {
    {{"ipp", "bcrop_0_size_x", 0x90C}, {"ipp", "bcrop_0_size_y", 0x910}, {}},
    {{"ipp", "bcrop_1_size_x", 0x1C0C}, {"ipp", "bcrop_1_size_y", 0x1C10}, {"ipp", "bcrop_1_bit15_mode_en", 0x1CF0}},
    {{"ipp", "bcrop_2_size_x", 0x2B0C}, {"ipp", "bcrop_2_size_y", 0x2B10}, {"ipp", "bcrop_2_bit15_mode_en", 0x2BF0}},
};

// The sensor gamma entry must stay first, because MakeStreamCrcRegisters drops it by position: on
// a chip without that block the span covers the last five of the six.
constexpr RegisterDescriptor kStreamCrcs[] = {
    {"ipp", "sensor_gamma_stream_crc", 0x421C}, {"ipp", "blc_stream_crc", 0xBFC},
    {"ipp", "cgras_stream_crc", 0xCFC},         {"ipp", "dspcltop_stream_crc", 0xFFC},
    {"ipp", "reconst_stream_crc", 0x12FC},      {"ipp", "wbg_rwc_14bit_stream_crc", 0x19FC},
};
constexpr uint32_t kCrcSeed = 0x37;

std::span<const RegisterDescriptor> MakeStreamCrcRegisters(bool has_sensor_gamma) {
  return std::span(kStreamCrcs).subspan(has_sensor_gamma ? 0 : 1);
}

constexpr RegisterField kLowHalf{0, 14};
constexpr RegisterField kHighHalf{16, 14};

}  // namespace

IppCore::IppCore(QmisClient* client, int32_t index, ChipRevision chip_revision, bool seeds_checksums)
    : client_(client), index_(index), has_sensor_gamma_(IsPro(chip_revision)), seeds_checksums_(seeds_checksums) {}

Status IppCore::Start(bool fro) const {
  // Frames are numbered from here, but interrupts that the last stop failed to switch off would be counted on.
  RETURN_IF_ERROR(DisableHwEvents(fro));
  RETURN_IF_ERROR(client_->UpdateEventControls(client_->GetDeviceId(), GetContextInterrupts(index_, fro),
                                               kEventIrqEnable | kEventQueueEnable))
      << "IPP(" << index_ << ") enable hw events failed, FRO: " << fro;

  IoEntryBuilder io(client_);
  for (const auto& [reg, value] : kStartValues) io.Write(index_, reg, value);
  io.Write(index_, kFroModeEnable, fro);
  // This goes to index 0 whichever core starts, and always with the same value, so the order in
  // which cores start does not matter. The second field is a running sum: widths of, say, 4000 and
  // 3000 give 4000 and 7000.
  io.Write(0, kLic3chBufferConfig,
           kLowHalf(kLineBufferWidths[0]) | kHighHalf(kLineBufferWidths[0] + kLineBufferWidths[1]));
  if (has_sensor_gamma_) io.Write(index_, kSensorGammaBypass, 1);
  IppBlockGp(index_).Bypass(io);
  // DumpChecksums walks the same list, so a register added there is both seeded and dumped.
  if (seeds_checksums_) {
    for (const RegisterDescriptor& reg : MakeStreamCrcRegisters(has_sensor_gamma_)) io.Write(index_, reg, kCrcSeed);
  }
  RETURN_IF_ERROR(io.Submit().status()) << "IPP(" << index_ << ") submit failed at Start";
  return OkStatus();
}

Status IppCore::Stop(bool fro) const {
  IoEntryBuilder io(client_);
  if (fro) io.Write(index_, kFroGlobalEnable, 0);
  // The result is kept rather than returned at once, so that the interrupts are switched off even
  // if these writes fail. If both steps fail, the caller sees the interrupt error.
  const Status disabled = io.Write(index_, kGlobalEnable, 0).Submit().status();
  RETURN_IF_ERROR(DisableHwEvents(fro));
  RETURN_IF_ERROR(disabled) << "IPP(" << index_ << ") global disable failed";
  return OkStatus();
}

Status IppCore::DisableHwEvents(bool fro) const {
  RETURN_IF_ERROR(client_->UpdateEventControls(client_->GetDeviceId(), GetContextInterrupts(index_, fro), 0))
      << "IPP(" << index_ << ") disable hw events failed";
  return OkStatus();
}

void IppCore::AppendGeometry(IoEntryBuilder& io, const Geometry& geometry) const {
  constexpr int32_t kExtraLines = 10;  // that the block before it sends
  const auto [width, height] = geometry.size;
  // For an image of 4000 x 3000 the low half gets 4000 and the high half 3010, while the crops
  // below get the plain 3000.
  io.Write(index_, kInputImageDimensions, kLowHalf(width) | kHighHalf(height + kExtraLines));
  for (const Crop& crop : kCrops) {
    io.Write(index_, crop.size_x, width).Write(index_, crop.size_y, height);
    if (crop.bit15_mode.IsPlaced()) io.Write(index_, crop.bit15_mode, 1);
  }
  // The register holds one less than the count, so a batch of 4 is written as 3. For a batch of 1
  // nothing is written.
  if (geometry.batch_size > 1) io.Write(index_, kFroFrameCountToRunMinus1Shadow, geometry.batch_size - 1);
}

void IppCore::AppendCopyToShadow(IoEntryBuilder& io) const {
  // The poll waits up to 50 ms for bit 0 of the status to read 0, which holds back the entries
  // after it until the copy is done.
  io.Write(index_, kCorexCopyFromIp0, 1).Poll(index_, kCorexStatus0, 0, 1, Milliseconds(50));
}

void IppCore::AppendEnable(IoEntryBuilder& io, bool fro) const {
  // The copy precedes the enable, so that the core finds its settings in place when it starts.
  AppendCopyToShadow(io);
  io.Write(index_, kGlobalEnable, 1);
  if (fro) io.Write(index_, kFroGlobalEnable, 1);
}

void IppCore::SetTrigger(TransactionBuilder& transaction, TransactionEvents answers, int64_t batch) const {
  transaction.SetEmitSuccessEventId(answers.Success(index_)).SetEmitErrorEventId(answers.Error(index_));
  transaction.SetTriggerEventId(FrameStartEvent(index_)).SetTriggerEventCounter(batch).SetLevelTriggered(false);
}

std::string IppCore::DumpChecksums(int64_t counter) const {
  std::string text;
  const auto dump = [&](const RegisterDescriptor& reg) {
    const StatusOr<uint64_t> value = client_->RegisterRead(index_, reg);
    const std::string name = fmt::format("{}::{}", reg.block, reg.name);
    // A failed read does not end the dump: its status takes the place of the value, and the
    // remaining registers are still read.
    text += value.ok() ? fmt::format("{}: 0x{:x}\n", name, *value) : fmt::format("{}: {}\n", name, value.status());
    if (!value.ok()) {
      LOG(ERROR) << "IPP(" << index_ << ") register read failed, counter: " << counter << ", register: " << name << ": "
                 << value.status();
    }
  };
  for (const RegisterDescriptor& reg : MakeStreamCrcRegisters(has_sensor_gamma_)) dump(reg);
  dump(kGpGlobalMotionVector);
  return text;
}

}  // namespace rezaz
