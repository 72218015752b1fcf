#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/gdc_adapter.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/back_end_interrupts.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/command_queue_writer.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/gdc_registers.h"

namespace rezaz {

struct GdcAdapter::Chip {
  struct StatusRegister {
    std::string_view label;
    RegisterDescriptor reg;
  };

  RegisterDescriptor version;
  RegisterDescriptor processing;  // 1 opens the clock gate
  const DriverEventTable& events;
  std::vector<EventId> enabled_events;
  uint32_t silent_event;
  std::optional<uint32_t> compression_error_event;
  std::vector<std::vector<StatusRegister>> status_lines;
};

namespace {

using gdc::kBlock;
using gdc::kReadDma;
using StatusLine = std::vector<GdcAdapter::Chip::StatusRegister>;

constexpr Duration kResetTimeout = Milliseconds(5);
constexpr uint32_t kBatchEndEvent = 1;

constexpr RegisterDescriptor kCompressor{"gdc", "gdc_compressor", 0x1C0C};
constexpr RegisterDescriptor kComp64bAlign{"gdc", "gdc_comp_64b_align", 0x1C10};
constexpr RegisterDescriptor kPxcFlush{"gdc", "pxc_flush", 0x1CA0};
constexpr RegisterDescriptor kPxcRequestCount{"gdc", "pxc_req_cnt_lum_0", 0x1CA4};
constexpr RegisterDescriptor kPxcHitCount{"gdc", "pxc_hit_cnt_lum_0", 0x1CA8};
constexpr RegisterDescriptor kPxcDebug{"gdc", "pxc_debug_lum0", 0x1CB0};

// Of kCompressor: the input's half, then the output's.
constexpr RegisterField kInputCompression{0, 8}, kOutputCompression{8, 8};
constexpr RegisterField kLossyLevel{2, 4};
constexpr uint32_t kLossless = 1;
constexpr uint32_t kLossy = 2;
constexpr RegisterField kInputAligned{0, 1}, kOutputAligned{1, 1};

StatusLine CacheCounts() { return {{"pxc_request_count: ", kPxcRequestCount}, {" pxc_hit_cnt: ", kPxcHitCount}}; }

StatusLine ReadStrides() {
  return {{"pxc_stride_lum: ", kReadDma.luma.stride},
          {" pxc_stride_chroma: ", kReadDma.chroma.stride},
          {" pxc_stride_2bit_lum: ", kReadDma.luma_header.stride},
          {" pxc_stride_2bit_chroma: ", kReadDma.chroma_header.stride}};
}

StatusLine ReadAddresses() {
  return {{"pxc_base_lum: ", kReadDma.luma.base},
          {" pxc_base_chroma: ", kReadDma.chroma.base},
          {" pxc_base_2bit_lum: ", kReadDma.luma_header.base},
          {" pxc_base_2bit_chroma: ", kReadDma.chroma_header.base}};
}

class RuzGdcAdapter : public GdcAdapter {
 public:
  RuzGdcAdapter() : GdcAdapter(GetChip()) {}

  Status AddCompression(const HalImageFormat&, const HalImageFormat&, BufferCompression input, BufferCompression output,
                        IoEntryBuilder& io) const override {
    using enum BufferCompression;
    io.Write(kBlock, kCompressor,
             kInputCompression(input == kHbwcLossless) | kOutputCompression(output == kHbwcLossless));
    io.Write(kBlock, kComp64bAlign, kInputAligned(input != kNone) | kOutputAligned(output != kNone));
    return OkStatus();
  }

  void AddRegisterMode(IoEntryBuilder& io) const override { io.Write(kBlock, kRegisterMode, 1); }

  void AddFrameStart(int32_t num_frames, IoEntryBuilder& io) const override {
    io.Write(kBlock, kFroModeEnable, 1).Write(kBlock, kFroFurtherFrames, RegisterField{0, 4}(num_frames - 1));
    io.Write(kBlock, kFrameStartCommand, 0).Write(kBlock, kFroOneShot, 1);
  }

 private:
  static constexpr RegisterDescriptor kVersion{"gdc", "gdc_ver"};
  static constexpr RegisterDescriptor kRequestStop{"gdc", "req_stop"};
  static constexpr RegisterDescriptor kFrameStartCommand{"gdc", "framestart_cmd"};
  static constexpr RegisterDescriptor kIntMask{"gdc", "gdc_int_mask"};
  static constexpr RegisterDescriptor kIntStatus{"gdc", "gdc_int_status"};
  static constexpr RegisterDescriptor kReset{"gdc", "gdc_sw_reset"};
  static constexpr RegisterDescriptor kProcessing{"gdc", "gdc_processing"};
  static constexpr RegisterDescriptor kRegisterMode{"gdc", "gdc_sel_regitser_mode"};
  static constexpr RegisterDescriptor kFroModeEnable{"gdc", "fro_mode_en"};
  static constexpr RegisterDescriptor kFroOneShot{"gdc", "fro_one_shot_enable"};
  static constexpr RegisterDescriptor kFroFurtherFrames{"gdc", "fro_frame_count_to_run_minus1"};
  static constexpr RegisterDescriptor kFroBusy{"gdc", "fro_busy"};

  static const Chip& GetChip() {
    static constexpr EventBit kBits[] = {
        {0, "FrameEnd"}, {1, "FroEnd"}, {2, "CompError"}, {3, "VotfSlowRing"}, {4, "VotfSlowFlush"}};
    static const Chip chip = {
        .version = kVersion,
        .processing = kProcessing,
        .events = NewDriverEventTable({{"Gdc.Int.", 0, 0, 1, kBits}}),
        .enabled_events = {HwEvent(0), HwEvent(1), HwEvent(2), HwEvent(3), HwEvent(4)},
        .silent_event = 0,
        .compression_error_event = 2,
        .status_lines = {
            {{"Register SelMode: ", kRegisterMode}, {" votf: ", gdc::kVotf}},
            {{"fro_busy: ", kFroBusy}, {" pxc_debug_lum0: ", kPxcDebug}},
            CacheCounts(),
            ReadStrides(),
            ReadAddresses(),
            {{"req_stop: ", kRequestStop}, {" frame_start_cmd: ", kFrameStartCommand}, {" int_mask: ", kIntMask}},
            {{"int_status: ", kIntStatus}, {" sw_reset: ", kReset}, {" processing: ", kProcessing}},
        }};
    return chip;
  }

  void AddResetEntries(IoEntryBuilder& io) const override {
    constexpr uint32_t kStopped = 2;
    io.Write(kBlock, kProcessing, 1);
    io.Write(kBlock, kRequestStop, 1).Poll(kBlock, kRequestStop, kStopped, kStopped, kResetTimeout);
    io.Write(kBlock, kReset, 1).Poll(kBlock, kReset, 0, 1, kResetTimeout);
  }
};

class RuzProGdcAdapter : public GdcAdapter {
 public:
  RuzProGdcAdapter() : GdcAdapter(GetChip()) {}

  Status AddCompression(const HalImageFormat& input, const HalImageFormat& output, BufferCompression input_compression,
                        BufferCompression output_compression, IoEntryBuilder& io) const override {
    ASSIGN_OR_RETURN(const uint32_t reading, GetCompressorSetting(input, input_compression));
    ASSIGN_OR_RETURN(const uint32_t writing, GetCompressorSetting(output, output_compression));
    io.Write(kBlock, kCompressor, kInputCompression(reading) | kOutputCompression(writing));
    io.Write(kBlock, kComp64bAlign,
             kInputAligned(input.GetStrideAlignment() == 64) | kOutputAligned(output.GetStrideAlignment() == 64));
    return OkStatus();
  }

  void AddCommandQueueEnable(IoEntryBuilder& io) const override {
    constexpr uint32_t kFrameStartToLoaderEnd = 0x1F;
    io.Write(kBlock, kLoaderEnable, 1).Write(kBlock, kLoaderDmaEnable, 1);
    io.Write(kBlock, kInt0Enable, kFrameStartToLoaderEnd).Write(kBlock, kCmdqEnable, 1);
  }

  void AddFrameStart(int32_t num_frames, IoEntryBuilder& io) const override {
    for (int32_t k = 0; k < num_frames; ++k) {
      QueueFrame(io, kBlock, MakeFrameCommand(k, num_frames, {.first_mode = FrameSettingMode::kAsTheyStand}));
    }
  }

 private:
  static constexpr RegisterDescriptor kLoaderEnable{"gdc", "c_loader_enable", 0x500};
  static constexpr RegisterDescriptor kInt0Enable{"gdc", "int_req_int0_enable", 0x804};
  static constexpr RegisterDescriptor kInt0Status{"gdc", "int_req_int0_status", 0x808};
  static constexpr RegisterDescriptor kLoaderDmaEnable{"gdc", "stat_rdma_cloader_en", 0x1600};

  static const Chip& GetChip() {
    static constexpr EventBit kInt1Bits[] = {{0, "VotfLostFlush"}, {1, "CompErr"}};
    static const Chip chip = {
        .version = kIpVersion,
        .processing = kIpProcessing,
        .events = NewDriverEventTable({{"Gdc.Int0.", 0, 0, 1, kInt0Bits},
                                       {"Gdc.Int1.", 32, 0, 1, kInt1Bits},
                                       {"Gdc.CmdqInt.", 64, 0, 1, kCmdqIntBits}}),
        .enabled_events = {HwEvent(1), HwEvent(2), HwEvent(3), HwEvent(10), HwEvent(33), HwEvent(32)},
        .silent_event = 3,
        .compression_error_event = std::nullopt,
        .status_lines = {
            {{"votf: ", gdc::kVotf}},
            {{"pxc_debug_lum0: ", kPxcDebug}},
            CacheCounts(),
            ReadStrides(),
            ReadAddresses(),
            {{"int_status: ", kInt0Status}, {" sw_reset: ", kSwReset}, {" processing: ", kIpProcessing}},
        }};
    return chip;
  }

  static StatusOr<uint32_t> GetCompressorSetting(const HalImageFormat& format, BufferCompression compression) {
    if (!IsHbwcLossyCompression(compression)) return IsHbwcLosslessCompression(compression) ? kLossless : 0;
    ASSIGN_OR_RETURN(const uint32_t level, GetHbwcLossyInfo(format.GetHalPixelFormat()));
    return kLossy | kLossyLevel(level);
  }

  void AddResetEntries(IoEntryBuilder& io) const override {
    io.Write(kBlock, kIpProcessing, 1).Write(kBlock, kSwReset, 1).Poll(kBlock, kSwReset, 0, 1, kResetTimeout);
  }
};

}  // namespace

std::unique_ptr<GdcAdapter> GdcAdapter::Make(ChipRevision chip_revision) {
  if (!IsPro(chip_revision)) return std::make_unique<RuzGdcAdapter>();
  return std::make_unique<RuzProGdcAdapter>();
}

StatusOr<uint64_t> GdcAdapter::ReadVersion(QmisClient& client) const {
  return client.RegisterRead(kBlock, chip_.version);
}

Status GdcAdapter::ResetDevice(QmisClient& client) const {
  IoEntryBuilder io(&client);
  AddResetEntries(io);
  return client.DeviceReset(io.Take()).status();
}

void GdcAdapter::AddSoftwareReset(IoEntryBuilder& io) const {
  AddResetEntries(io);
  io.Write(kBlock, chip_.processing, 0);
}

void GdcAdapter::AddPixelCacheFlush(IoEntryBuilder& io) const {
  io.Write(kBlock, chip_.processing, 1).Write(kBlock, kPxcFlush, 1).Write(kBlock, kPxcFlush, 0);
}

std::span<const EventId> GdcAdapter::GetEnabledEvents() const { return chip_.enabled_events; }

StatusOr<bool> GdcAdapter::HandleEvent(const EventId& event, QmisClient& client) const {
  const DriverEventInfo* const known = FindEvent(chip_.events, HwEvent(event.code));
  if (known == nullptr || !event.Has(QMIS_EVENT_HW)) return UnknownErrorBuilder() << "Unrecognized " << event;
  if (event.code == kBatchEndEvent) {
    // The batch is over whether or not the gate closes.
    if (const Status gated = client.RegisterWrite(kBlock, chip_.processing, 0); !gated.ok()) LOG(ERROR) << gated;
    return true;
  }
  if (event.code == chip_.compression_error_event) {
    LOG(ERROR) << "Received kCompError";
  } else if (event.code != chip_.silent_event) {
    LOG(INFO) << "Received " << known->name;
  }
  return false;
}

Status GdcAdapter::LogStatusRegisters(QmisClient& client) const {
  for (const StatusLine& registers : chip_.status_lines) {
    std::string line;
    for (const auto& [label, reg] : registers) {
      ASSIGN_OR_RETURN(const uint64_t value, client.RegisterRead(kBlock, reg));
      line += StrCat(label, value);
    }
    LOG(INFO) << line;
  }
  return OkStatus();
}

}  // namespace rezaz
