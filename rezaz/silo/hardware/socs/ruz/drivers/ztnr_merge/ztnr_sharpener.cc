#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_sharpener.h"

#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_registers.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_debug_records.h"

namespace rezaz {
namespace {

using ztnr_merge::kBlock;

constexpr RegisterDescriptor kBypass{"ztnr_merge", "zsharp_bypass", 0x3300};
constexpr RegisterDescriptor kYuv420To422Bypass{"ztnr_merge", "zsharp_yuv420to422_bypass", 0x3304};
constexpr RegisterDescriptor kWidthHeight{"ztnr_merge", "zsharp_width_height", 0x3420};

constexpr RegisterField kBypassAll{0, 1};

// Consecutive registers.
void WriteRun(uint32_t first_offset, std::span<const uint32_t> values, IoEntryBuilder& io) {
  io.Write(kBlock, {"ztnr_merge", "zsharp_tuning", first_offset, static_cast<uint32_t>(values.size())}, values);
}

Status CheckCompression(const ImageFormat& format) {
  if (!IsCompressedFormat(format.GetHalPixelFormat())) return OkStatus();
  if (!IsHbwcFormat(format.GetHalPixelFormat())) {
    return InvalidArgumentErrorBuilder() << "TNR merge does not support output compression for format "
                                         << FormatToString(format.GetHalPixelFormat());
  }
  if (format.GetInterleavedChromaOrder() == ImageFormat::InterleavedChromaOrder::kCbCr) return OkStatus();
  return InvalidArgumentError("TNR merge YUV format must be u first for compression");
}

uint32_t CompressionMode(const Image* dma_output) {
  if (dma_output == nullptr) return 0;
  constexpr uint32_t kHbwc = 1;
  return IsHbwcBufferCompression(dma_output->GetBufferCompression()) ? kHbwc : 0;
}

}  // namespace

ZtnrSharpener::ZtnrSharpener(bool bypass_tuning) : bypass_tuning_(bypass_tuning) {
  CHECK_EQ(GetDefaultZtnrSharpener(&zsharp_tuning_params_, &zsharp_fixed_tuning_params_), OkStatus())
      << "Failed to get fixed tuning parameters for TNR sharpener";
}

bool ZtnrSharpener::IsBypassed() const { return kBypassAll.Get(zsharp_tuning_params_.bypass) != 0; }

void ZtnrSharpener::WriteFixedRegisters(IoEntryBuilder& io) const {
  const ZsharpFixedTuningParams& fixed = zsharp_fixed_tuning_params_;
  WriteRun(0x330C, {{fixed.eval_curve}}, io);
  WriteRun(0x3324,
           {{fixed.color_boost_conf, fixed.color_boost_gain, fixed.color_adaptive_enable,
             fixed.color_adaptive_1_conf_theta, fixed.color_adaptive_1_theta, fixed.color_adaptive_1_radius,
             fixed.color_adaptive_2_conf_theta, fixed.color_adaptive_2_theta, fixed.color_adaptive_2_radius,
             fixed.color_adaptive_3_conf_theta, fixed.color_adaptive_3_theta, fixed.color_adaptive_3_radius}},
           io);
  WriteRun(0x3410, fixed.luma_gain_lut, io);
  WriteRun(0x3424, {{fixed.radial_center, fixed.strip_processing}}, io);
}

Status ZtnrSharpener::ApplyTuning(bool bypass, const std::shared_ptr<const TuningBundle>& tuning,
                                  std::span<const float> gtm_gain_lut, CamDataDump* dump) {
  if (bypass) zsharp_tuning_params_.bypass |= kBypassAll.mask();
  if (tuning == nullptr && !bypass_tuning_) LOG_EVERY_N_SEC(WARNING, 5) << "TNR sharpener frame without tuning data.";
  if (dump != nullptr) {
    dump->tuning_records.push_back(
        MakeTuningRecord<ZtnrSharpenerOpaqueMetadata>(tuning, {gtm_gain_lut.begin(), gtm_gain_lut.end()}));
  }
  const auto block = tuning == nullptr ? nullptr : tuning->GetBlock(ZtnrSharpenerOpaqueMetadata::kName);
  if (bypass || block == nullptr) return OkStatus();
  static const std::vector<float> unit_gains(kZtnrSharpenerGtmGainCount, 1);
  if (gtm_gain_lut.empty()) gtm_gain_lut = unit_gains;
  return Annotate(TranslateZtnrSharpener(*block, gtm_gain_lut, &zsharp_tuning_params_),
                  "Failed to translate TNR sharpener tuning parameters.");
}

Status ZtnrSharpener::ConfigOutputMode(const Image* dma_output, const Image* otf_output, IoEntryBuilder& io) {
  constexpr RegisterField kInkMode{0, 4}, k8Bits{4, 1}, kToNextBlock{5, 1}, kToMemory{6, 1}, kCompression{7, 2};
  constexpr RegisterField kWidth{0, 13}, kHeight{13, 12};
  const Image* const output = dma_output != nullptr ? dma_output : otf_output;
  if (output == nullptr) {
    return InvalidArgumentError("Error! At least one of dma output image or otf output image must be non-null");
  }
  const ImageFormat& format = output->format();
  RETURN_IF_ERROR(CheckCompression(format));

  ZsharpTuningParams& params = zsharp_tuning_params_;
  params.low_power = BitsPerPixel(format.GetHalPixelFormat()) == 8;
  const bool to_next_block = otf_output != nullptr && otf_output->GetTransport() == BufferTransport::kOnTheFly;
  io.Write(kBlock, kBypass, params.bypass);
  io.Write(kBlock, ztnr_merge::kZsharpConfig,
           kInkMode(params.ink_mode) | k8Bits(params.low_power) | kToNextBlock(to_next_block) |
               kToMemory(dma_output != nullptr) | kCompression(CompressionMode(dma_output)));
  io.Write(kBlock, kYuv420To422Bypass, format.GetChromaSubsampling() == ImageFormat::ChromaSubsampling::k422);
  io.Write(kBlock, kWidthHeight, kWidth(format.GetWidth()) | kHeight(format.GetHeight()));
  if (params.bypass != 0) return OkStatus();

  const std::pair<uint32_t, std::span<const uint32_t>> runs[] = {
      {0x3310, params.eval_curve_lut_spec},
      {0x3354, params.noise_model_lut_lv1y},
      {0x3378, params.noise_model_lut_lv2y},
      {0x339C, params.noise_model_lut_lv3y},
      {0x33C0, {&params.noise_model_luma_strength, 1}},
      {0x33C4, params.radial_gain_lut_lv1},
      {0x33D0, params.radial_gain_lut_lv2},
      {0x33DC, params.radial_gain_lut_lv3},
      {0x33E8, params.noise_model_radial_gain_lut_lv1},
      {0x33F4, std::span(params.noise_model_radial_gain_lut_lv2).first(2)},
      {0x3400, std::span(params.noise_model_radial_gain_lut_lv2).last(1)},
      {0x3404, params.noise_model_radial_gain_lut_lv3},
      {0x341C, {&params.soft_clip_conf, 1}},
  };
  for (const auto& [first_offset, values] : runs) WriteRun(first_offset, values, io);
  return OkStatus();
}

}  // namespace rezaz
