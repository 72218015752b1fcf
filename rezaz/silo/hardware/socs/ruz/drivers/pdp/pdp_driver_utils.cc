#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_driver_utils.h"

#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"

namespace rezaz {
namespace {

using namespace pdp;

constexpr Duration kPollLimit = Milliseconds(5);
constexpr uint32_t kAllBits = ~0u;

struct FrameRegister {
  uint32_t PdpFrameConfig::* value;
  RegisterDescriptor reg;
  uint8_t bits;
};
constexpr FrameRegister kFrameRegisters[] = {
    {&PdpFrameConfig::yextr_maxnoskippxg, {"pdp", "yextr_maxnoskippxg", 0xE04}, 2},
    {&PdpFrameConfig::yextr_skiplevel_thr, {"pdp", "yextr_skiplevel_thr", 0xE08}, 10},
    {&PdpFrameConfig::yextr_sat_valueg, {"pdp", "yextr_sat_valueg", 0xE0C}, 10},
    {&PdpFrameConfig::yextr_sat_valuer, {"pdp", "yextr_sat_valuer", 0xE10}, 10},
    {&PdpFrameConfig::yextr_sat_valueb, {"pdp", "yextr_sat_valueb", 0xE14}, 10},
    {&PdpFrameConfig::yextr_num_satg, {"pdp", "yextr_num_satg", 0xE18}, 2},
    {&PdpFrameConfig::yextr_num_satr, {"pdp", "yextr_num_satr", 0xE1C}, 1},
    {&PdpFrameConfig::yextr_num_satb, {"pdp", "yextr_num_satb", 0xE20}, 1},
    {&PdpFrameConfig::yextr_sat_sum_g, {"pdp", "yextr_sat_sum_g", 0xE24}, 12},
    {&PdpFrameConfig::yextr_sat_sum_r, {"pdp", "yextr_sat_sum_r", 0xE28}, 11},
    {&PdpFrameConfig::yextr_sat_sum_b, {"pdp", "yextr_sat_sum_b", 0xE2C}, 11},
    {&PdpFrameConfig::yextr_clip_left, {"pdp", "yextr_clip_left", 0xE30}, 10},
    {&PdpFrameConfig::yextr_clip_right, {"pdp", "yextr_clip_right", 0xE34}, 10},
    {&PdpFrameConfig::yextr_coefg, {"pdp", "yextr_coefg", 0xE38}, 10},
    {&PdpFrameConfig::yextr_coefr, {"pdp", "yextr_coefr", 0xE3C}, 10},
    {&PdpFrameConfig::yextr_coefb, {"pdp", "yextr_coefb", 0xE40}, 10},
    {&PdpFrameConfig::yextr_yshift, {"pdp", "yextr_yshift", 0xE44}, 4},
    {&PdpFrameConfig::yextr_coefg_short, {"pdp", "yextr_coefg_short", 0xE48}, 10},
    {&PdpFrameConfig::yextr_coefr_short, {"pdp", "yextr_coefr_short", 0xE4C}, 10},
    {&PdpFrameConfig::yextr_coefb_short, {"pdp", "yextr_coefb_short", 0xE50}, 10},
    {&PdpFrameConfig::yextr_crc, {"pdp", "yextr_crc", 0xE60}, 8},
    {&PdpFrameConfig::i_mpd_hbin, {"pdp", "i_mpd_hbin", 0xF08}, 3},
    {&PdpFrameConfig::i_mpd_vbin, {"pdp", "i_mpd_vbin", 0xF0C}, 3},
    {&PdpFrameConfig::i_wdr_coef_long, {"pdp", "i_wdr_coef_long", 0xF18}, 10},
    {&PdpFrameConfig::i_wdr_coef_short, {"pdp", "i_wdr_coef_short", 0xF1C}, 10},
    {&PdpFrameConfig::i_wdr_shft_long, {"pdp", "i_wdr_shft_long", 0xF20}, 5},
    {&PdpFrameConfig::i_wdr_shft_short, {"pdp", "i_wdr_shft_short", 0xF24}, 5},
    {&PdpFrameConfig::i_ob_value, {"pdp", "i_ob_value", 0xF2C}, 10},
};

constexpr std::pair<int32_t, uint32_t> kRdmaFormatsByBits[] = {{10, 4}, {12, 8}, {14, 12}, {16, 6}};

uint32_t Pair(int32_t low, int32_t high) { return RegisterField{0, 15}(low) | RegisterField{16, 14}(high); }

void WriteAllCores(IoEntryBuilder& io, const RegisterDescriptor& reg, uint32_t value, int32_t first_block = 0) {
  for (int32_t core = 0; core < kNumCores; ++core) io.Write(first_block + core, reg, value);
}

void PollAllCores(IoEntryBuilder& io, const RegisterDescriptor& reg, uint32_t value, uint32_t mask) {
  for (int32_t core = 0; core < kNumCores; ++core) io.Poll(core, reg, value, mask, kPollLimit);
}

void ProgramReadDma(IoEntryBuilder& io, int32_t core, const ReadDmaRegisters& dma, Size size) {
  constexpr uint32_t kLineGap = 100;
  io.Write(core, dma.width, size.width).Write(core, dma.height, size.height);
  io.Write(core, dma.line_gap, kLineGap).Write(core, dma.enable, 1);
}

void ProgramBayerReadDma(IoEntryBuilder& io, int32_t core, Size size) {
  constexpr uint32_t kOutstandingReads = 5;
  io.Write(core, kRdmaBayerMaxMo, kOutstandingReads);
  ProgramReadDma(io, core, kRdmaBayer, size);
}

// Writes the registers of one core for one requirement. The front end only ever asks for the camera's picture at its
// own size: the two scalers, the stream generator, frames that memory alone paces, and the statistics in memory wait
// for a user.
class CoreProgrammer {
 public:
  CoreProgrammer(IoEntryBuilder& io, int32_t core, const PdpRequirements& requirements, ChipRevision chip_revision)
      : io_(io),
        core_(core),
        requirements_(requirements),
        routing_(requirements.routing),
        is_pro_(IsPro(chip_revision)) {}

  Status Program() {
    Write(kIpChainInputSelect, static_cast<uint32_t>(routing_.input_type));
    Write(kIpBayerScalerSel, static_cast<uint32_t>(routing_.bayer_scaler_type));
    RETURN_IF_ERROR(ProgramOutputs(ProgramScaler()));
    RETURN_IF_ERROR(ProgramLic());
    ProgramPhaseDetection();
    ProgramInput();
    io_.Write(kGlueBlock, kPdpVcCon[core_], requirements_.second_virtual_channel ? 2 : 1);
    return OkStatus();
  }

 private:
  void Write(const RegisterDescriptor& reg, uint32_t value) { io_.Write(core_, reg, value); }

  Size ProgramScaler() {
    constexpr uint32_t kQhdrOn = 0xA, kCropOnly = 0x31;
    const Size in = routing_.bayer_size;
    if (routing_.bayer_scaler_type == PdpBayerScalerType::kQhdr) {
      Write(kQhdrConfig, kQhdrOn);
      Write(kQhdrImgWidth, in.width & ~3);
      Write(kQhdrImgHeight, in.height & ~1);
      return {in.width / 2, in.height / 2};
    }
    if (routing_.bayer_scaler_type != PdpBayerScalerType::kCrop) return in;

    const Size crop = *requirements_.raw_crop_size;
    const int32_t margin = (in.width - crop.width) / 2;
    const int64_t x = AlignUp(margin, 2) + crop.width <= in.width ? AlignUp(margin, 2) : AlignDown(margin, 2);
    Write(kMnscCtrl, kCropOnly);
    Write(kMnscVInitPhaseOffset, 0);
    Write(kMnscInputSize, Pair(in.height, in.width));
    Write(kMnscSrcPos, Pair((in.height - crop.height) / 2, x));
    for (const auto& reg : {kMnscSrcSize, kMnscDstSize, kMnscOutCropSize}) Write(reg, Pair(crop.height, crop.width));
    Write(kMnscOutCropPos, 0);
    return crop;
  }

  // The blocks behind it need extra lines to empty their pipelines.
  Status ProgramOutputs(Size bayer) {
    Write(kOutSizeV, bayer.height);
    RETURN_IF_ERROR(ProgramOutput("IPP Bayer output", kIppOutput, routing_.enable_bayer_output_to_ipp, bayer, 10));
    RETURN_IF_ERROR(ProgramOutput("Z3AA Bayer output", kZ3aaBayerOutput, routing_.enable_bayer_output_to_z3aa, bayer,
                                  is_pro_ ? 48 : 16));
    if (routing_.HasPdOutput()) Write(kIpPdstatPathOn, 2 * core_ + 1);
    RETURN_IF_ERROR(ProgramOutput("Z3AA Y output", kZ3aaYOutput, routing_.enable_pd_output_to_z3aa, routing_.pd_size,
                                  is_pro_ ? 48 : 1));
    for (const auto& reg : {kWdmaStatEn, kPdstatSatOn, kPdstatXcorHOn})
      Write(reg, routing_.enable_pdstats_output_to_wdma);
    return OkStatus();
  }

  Status ProgramOutput(std::string_view name, const OutputRegisters& output, bool enable, Size size,
                       int32_t extra_lines) {
    constexpr int32_t kMinSide = 32, kMaxWidth = 12000, kMaxHeight = 9000;
    constexpr uint32_t kAllErrors = 0x7;
    Write(output.enable, enable);
    if (!enable) return OkStatus();
    const int32_t height = size.height + extra_lines;
    if (size.width < kMinSide || size.width > kMaxWidth || height < kMinSide || height > kMaxHeight) {
      return InvalidArgumentError(fmt::format(
          "PDP: Invalid width or height for {}:{}. width should be in range [{}, {}], it is: {} height "
          "should be in range [{}, {}], it is: {}",
          name, static_cast<int>(routing_.input_type), kMinSide, kMaxWidth, size.width, kMinSide, kMaxHeight, height));
    }
    Write(output.image_dimensions, Pair(size.width, height));
    Write(output.error_enable, kAllErrors);
    return OkStatus();
  }

  Status ProgramLic() {
    constexpr RegisterField kContextMode{0, 3}, kBitMode{8, 2}, kBayerLines{0, 6}, kPdLines{8, 6};
    constexpr uint32_t kOutputConfig = 0x102D, kDebugConfig = 0x70;
    constexpr uint32_t kScalerLines[] = {0, 3, 9};  // by its type
    const auto bit_mode = static_cast<uint32_t>(routing_.lic_configuration.lic_input_bit_mode);
    if (routing_.input_type == PdpInputType::kStreamGenerator &&
        routing_.lic_configuration.lic_input_bit_mode != LicInputBitMode::k14Bits) {
      return InvalidArgumentErrorBuilder()
             << "For STRGEN, the lic_input_bit_mode has to be 14 bits, but it is " << bit_mode;
    }
    Write(kLicInputConfig1,
          kContextMode(static_cast<uint32_t>(routing_.lic_configuration.lic_input_context_mode)) | kBitMode(bit_mode));
    Write(kLicInputConfig2, Pair(routing_.bayer_size.width, routing_.bayer_size.height));
    if (routing_.pd_size.area() != 0) Write(kLicInputConfig3, Pair(routing_.pd_size.width, routing_.pd_size.height));
    Write(kLicOutputConfig, kOutputConfig);
    Write(kLicVirtualLineConfigCommon,
          kBayerLines((is_pro_ ? 48 : 16) | kScalerLines[static_cast<size_t>(routing_.bayer_scaler_type)]) |
              kPdLines(is_pro_ ? 48 : 1));
    Write(kLicGammaEn, 0);
    Write(kLicDebugConfig, kDebugConfig);
    return OkStatus();
  }

  // The switches are written either way, since the core may have served another camera.
  void ProgramPhaseDetection() {
    Write(kYextrHdrMode, routing_.yext_hdr_mode);
    if (!routing_.HasPdOutput()) return;
    Write(kIAfCross, requirements_.af_cross);
    Write(kICol, routing_.pd_size.width);
    Write(kIRow, routing_.pd_size.height);
    Write(kIWdrOn, requirements_.wdr_on);
    Write(kIWdrSplitOn, requirements_.wdr_split_on);
    Write(kIMpdOn, requirements_.mpd_on);
  }

  void ProgramInput() {
    constexpr uint32_t kPreFrameGap = 800, kGeneratedValue = 0xAA;
    switch (routing_.input_type) {
      case PdpInputType::kCamera: Write(kGlobalEnable, 1); break;
      case PdpInputType::kReadDma:
        ProgramBayerReadDma(io_, core_, routing_.bayer_size);
        if (routing_.HasPdOutput()) ProgramReadDma(io_, core_, kRdmaAf, routing_.pd_size);
        break;
      case PdpInputType::kStreamGenerator:
        Write(kStrgenEnable, 1);
        Write(kStrgenPreFrameGap, kPreFrameGap);
        Write(kStrgenPixelGap, 0);
        Write(kStrgenLineGap, requirements_.stream_generator_line_gap & 0xFFFF);
        Write(kStrgenImageWidth, routing_.bayer_size.width);
        Write(kStrgenImageHeight, routing_.bayer_size.height);
        Write(kStrgenDataValue, kGeneratedValue);
        Write(kStrgenStreamCrc, 0);
        Write(kStrgenConfig, 0);
        break;
    }
  }

  IoEntryBuilder& io_;
  const int32_t core_;
  const PdpRequirements& requirements_;
  const FrontEndRoutingConfig& routing_;
  const bool is_pro_;
};

Status ApplyRdmaFrameConfiguration(IoEntryBuilder& io, int32_t core, const ReadDmaRegisters& dma, const Image& image,
                                   QmisClient& client) {
  ASSIGN_OR_RETURN(const uint64_t address, client.BufferEnrollReadOnly(image.buffers().front()));
  const ImageFormat::Component& pixels = image.format().components().front();
  for (const auto& [bits, format] : kRdmaFormatsByBits) {
    if (bits != pixels.bits_per_pixel) continue;
    io.Write(core, dma.address, static_cast<uint32_t>(address + pixels.offset));
    io.Write(core, dma.data_format, format).Write(core, dma.stride, pixels.row_stride_bytes);
    return OkStatus();
  }
  return UnimplementedErrorBuilder() << "RuzPdpDriver::ApplyRdmaFrameConfiguration not implemented for image with "
                                     << pixels.bits_per_pixel << " bits per pixel";
}

}  // namespace

void AppendCrashCleanup(IoEntryBuilder& io) {
  constexpr uint32_t kOutputValves = 0xE0000, kZ3aaInputs = 0x7C00, kIdle = 0x11, kStopStalling = 9;
  const auto reset = [&](int32_t block, const RegisterDescriptor& reg) {
    io.Write(block, reg, 1).Poll(block, reg, 0, kAllBits, kPollLimit);
  };
  WriteAllCores(io, kIpChainInputSelect, static_cast<uint32_t>(PdpInputType::kStreamGenerator));
  WriteAllCores(io, kIppInputStopStall, kStopStalling, kFirstIppBlock);
  io.Modify(kGlueBlock, kLhGlueCon, 0, kOutputValves).Modify(kZ3aaBlock, kZ3aaUserCon0, 0, kZ3aaInputs);
  PollAllCores(io, kIpStallOut, 0, 1);
  reset(0, kSwCoreReset);
  reset(0, kSwReset);
  PollAllCores(io, kIdlenessStatus, kIdle, kAllBits);
  reset(kFirstIppBlock, kIppSwReset);
  io.Modify(kGlueBlock, kLhGlueCon, kOutputValves, kOutputValves).Write(0, kIpProcessing, 0);
}

void AppendStart(IoEntryBuilder& io, ChipRevision chip_revision) {
  constexpr uint32_t kGlueTypes = 0x2AAAA, kLevelInterrupts = 3, kSharedLineBuffers = 0x30;
  if (IsPro(chip_revision)) io.Write(kGlueBlock, kLhGlueConType, kGlueTypes);
  io.Write(0, kIpProcessing, 1);
  WriteAllCores(io, kGlobalEnable, 0);
  WriteAllCores(io, kIpUseInputFrameStartIn, 1);
  WriteAllCores(io, kContintLevelPulseNSel, kLevelInterrupts);
  io.Write(0, kLicBufferCommonConfig, kSharedLineBuffers);
}

void ConfigureCorex(IoEntryBuilder& io, bool enabled) {
  constexpr int kTypeWords = 40;
  io.Write(0, kCorexEnable, enabled);
  if (!enabled) return;
  io.Write(0, kCorexFastMode, 1).Write(0, kCorexTypeWriteTrigger, 1);
  for (int i = 0; i < kTypeWords; ++i) io.Write(0, kCorexTypeWrite, 0);
  io.Write(0, kCorexUpdateType0, 1).Write(0, kCorexUpdateType1, 0);
  io.Write(0, kCorexUpdateMode0, 1).Write(0, kCorexUpdateMode1, 1).Write(0, kCorexCopyFromIp0, 1);
}

void ConfigureLicDynamicAlloc(IoEntryBuilder& io, const PdpCoreRequirements& cores) {
  uint32_t word = 0;
  for (int32_t core = 0; core < kNumCores; ++core) {
    if (cores[core] != nullptr && cores[core]->routing.input_type == PdpInputType::kReadDma)
      word |= 1 << core | 1 << (4 + 4 * core);  // its switch and its weight
  }
  io.Write(0, kLicDynamicAllocConfig, word);
}

Status ConfigureContextRegisters(IoEntryBuilder& io, int32_t core, const PdpRequirements& requirements,
                                 ChipRevision chip_revision) {
  return CoreProgrammer(io, core, requirements, chip_revision).Program();
}

void AppendCoreStop(IoEntryBuilder& io, int32_t core) {
  io.Write(core, kOneShotEnable, 0).Write(core, kGlobalEnable, 0).Write(core, kFrameSeqCounterReset, 1);
}

Status ApplyPdFrameConfiguration(IoEntryBuilder& io, int32_t core, const PdpFrameConfig& config,
                                 const PdpFrameConfig& saved) {
  if (saved.crop_bypass && !config.crop_bypass) return UnimplementedError("PDP: PD Crop is not supported yet.");
  for (const auto& [value, reg, bits] : kFrameRegisters) {
    if (config.*value != saved.*value) io.Write(core, reg, RegisterField{0, bits}(config.*value));
  }
  if (config.crop_bypass && !saved.crop_bypass) io.Write(core, kCropRoiMainBypass, 1).Write(core, kCropRoiSubBypass, 1);
  return OkStatus();
}

Status ApplyDmaFrameConfiguration(IoEntryBuilder& io, int32_t core, const PdpFrameImages& images, QmisClient& client) {
  if (images.bayer != nullptr)
    RETURN_IF_ERROR(ApplyRdmaFrameConfiguration(io, core, kRdmaBayer, *images.bayer, client));
  if (images.pd != nullptr) RETURN_IF_ERROR(ApplyRdmaFrameConfiguration(io, core, kRdmaAf, *images.pd, client));
  if (images.pd_stats_output == nullptr) return OkStatus();
  ASSIGN_OR_RETURN(const uint64_t address, client.BufferEnroll(images.pd_stats_output->buffers().front(),
                                                               /*dma_read=*/false, /*dma_write=*/true));
  io.Write(core, kWdmaStatImgBaseAddr1pFro0, address);
  return OkStatus();
}

Status AppendMemoryInput(IoEntryBuilder& io, int32_t core, const std::shared_ptr<Image>& image, QmisClient& client) {
  RETURN_IF_ERROR(ApplyDmaFrameConfiguration(io, core, {.bayer = image}, client));
  ProgramBayerReadDma(io, core, image->GetSize());
  io.Write(core, kIpChainInputSelect, static_cast<uint32_t>(PdpInputType::kReadDma));
  return OkStatus();
}

void AppendCameraInput(IoEntryBuilder& io, int32_t core) {
  io.Write(core, kIpChainInputSelect, static_cast<uint32_t>(PdpInputType::kCamera)).Write(core, kRdmaBayer.enable, 0);
}

}  // namespace rezaz
