#include "rezaz_iq/z3_shared/ruz/translators/test_support/translate_everything.h"

#include <memory>
#include <string_view>
#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"
#include "rezaz_iq/z3_shared/isp_lsc_tuning_block.h"
#include "rezaz_iq/z3_shared/ruz/translators/blc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/clut_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/csc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/disparity_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/dmsc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/dpc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/edgedet_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/gamma_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/hqdns_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/lsc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/lsc_stats_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ltm_gamma_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ltm_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/nfltr_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/nsmix_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/prc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/sensor_gamma_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/sharp_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/skind_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/snadd_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/stk_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_align_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_gpyr_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_merge_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_noise_map_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_sharpener_online_translator.h"

namespace rezaz {
namespace {

constexpr int kWidth = 4032;
constexpr int kHeight = 3024;
constexpr Size kImage = {kWidth, kHeight};
constexpr Rect kWhole(0, 0, kWidth, kHeight);
constexpr WhiteBalanceGainArray kWhiteBalance = {2, 1, 1, 1.5f};
constexpr ColorMatrixArray kColorMatrix = {1.5f, -0.3f, -0.2f, -0.2f, 1.4f, -0.2f, -0.1f, -0.4f, 1.5f};
constexpr BlcInputs kBlcInputs = {.sensor_bit_depth = 10};
constexpr DisparityInputs kDisparityInputs = {.bayer_width = kWidth, .bayer_height = kHeight};
constexpr DpcInputs kDpcInputs = {.bayer_width = kWidth, .bayer_height = kHeight};
constexpr LscInputs kLscInputs = {.sensor_width = kWidth, .sensor_height = kHeight};

// A fresh record for the length of a call.
template <typename Record>
struct Scratch {
  operator Record*() { return &record; }
  Record record{};
};

const LocalToneMappingDataV1& IdentityMapping() {
  static const auto mapping = [] {
    auto data = *HeapAllocateLocalToneMappingDataV1();
    data->SetIdentity();
    return data;
  }();
  return *mapping;
}

using Block = const TuningBlock&;
using Bundle = const TuningBundle&;

Status TranslateNoiseMap(Block block, Bundle bundle) {
  const std::shared_ptr<const TuningBlock> shading = bundle.GetBlock("LscTuning");
  const ZtnrNmapFrameInputs inputs = {
      .ccm = kColorMatrix,
      .gamma = bundle.GetBlock("GammaTuning"),
      .lsc_tables = {shading, &IspLscTuningBlock::GetTuningProto(*shading)->dynamic_param().lsc_tables()},
      .wb = kWhiteBalance,
      .rgb2yuv = bundle.GetBlock("RgbYuvConversionTuning"),
      .gtm_gain = std::vector<float>(kZtnrNoiseLutSize, 1.5f),
      .pre_scaler_crop = Rect(504, 378, 3528, 2646),
      .pre_scaler_output_size = {1920, 1440},
      .gp_input_resolution = kImage,
      .noise_model = {1e-4, 2e-5},
  };
  return TranslateZtnr(block, inputs, Scratch<ZtnrNoiseMapRegisters>());
}

// A block that another one needs comes before it.
constexpr struct {
  std::string_view block_name;
  Status (*translate)(Block, Bundle);
} kTranslations[] = {
    {"BlcTuning", [](Block b, Bundle) { return TranslateBlc(b, kBlcInputs, Scratch<IppBlcRegisters>()); }},
    {"BlcTuning", [](Block b, Bundle) { return TranslateBlc(b, kBlcInputs, Scratch<BlcConfigValue>()); }},
    {"BlcTuning", [](Block b, Bundle) { return TranslateBlc(b, kBlcInputs, Scratch<DgConfigValue>()); }},
    {"ClutTuning", [](Block b, Bundle) { return TranslateClut(b, Scratch<ClutRegisters>(), true); }},
    {"DisparityTuning",
     [](Block b, Bundle) { return TranslateDisparity(b, kDisparityInputs, Scratch<IppReconstDisparityRegisters>()); }},
    {"DisparityTuning",
     [](Block b, Bundle) {
       return TranslateDisparity(b, kDisparityInputs, Scratch<GreenImbalanceConfigValue>(),
                                 Scratch<GreenImbalanceLut>());
     }},
    {"DmscTuning", [](Block b, Bundle) { return TranslateDmsc(b, {.bayer_width = kWidth}, Scratch<DmscRegisters>()); }},
    {"DpcTuning", [](Block b, Bundle) { return TranslateDpc(b, kDpcInputs, Scratch<IppBpcRegisters>()); }},
    {"DpcTuning", [](Block b, Bundle) { return TranslateDpc(b, kDpcInputs, Scratch<DpcConfigValue>()); }},
    {"EdgedetTuning", [](Block b, Bundle) { return TranslateEdgedet(b, Scratch<EdgedetRegisters>()); }},
    {"GammaTuning",
     [](Block b, Bundle) { return TranslateGamma(b, {}, Scratch<GammaRgbRegisters>(), Scratch<TonemapCurveData>()); }},
    {"GammaTuning",
     [](Block b, Bundle) { return TranslateGamma(b, {}, Scratch<GammaConfigValue>(), Scratch<Z3aaGammaLut>()); }},
    {"HqdnsTuning",
     [](Block b, Bundle) {
       return TranslateHqdnsB0(b, {.image_resolution = kImage, .wb = kWhiteBalance}, Scratch<HqdnsRegisters>());
     }},
    {"LscStatsTuning",
     [](Block b, Bundle) {
       return TranslateLscStats(b, {zeruzeve::RGGB, kWidth, kHeight}, Scratch<LscStatsConfigValue>());
     }},
    {"LscTuning", [](Block b, Bundle) { return TranslateLsc(b, kLscInputs, Scratch<IppCgrasRegisters>()); }},
    {"LscTuning",
     [](Block b, Bundle) { return TranslateLsc(b, kLscInputs, Scratch<LscConfigValue>(), Scratch<LscGainTable>()); }},
    {"LtmDeltaYTuning", [](Block b, Bundle) { return TranslateLtm(b, Scratch<LtmDeltaYConfig>()); }},
    {"LtmTuning", [](Block b, Bundle) { return TranslateLtm(b, kWhole, IdentityMapping(), Scratch<LtmRegisters>()); }},
    {"LtmTuning",
     [](Block b, Bundle) {
       return TranslateLtm(b, IdentityMapping(), Scratch<GtmConfigValue>(), Scratch<GtmLutValues>());
     }},
    {"LtmTuning",
     [](Block b, Bundle all) {
       return TranslateLtmGamma(b, *all.GetBlock("GammaTuning"), Scratch<LtmGammaRegisters>());
     }},
    {"NfltrTuning",
     [](Block b, Bundle) { return TranslateNfltr(b, {.wb = kWhiteBalance}, Scratch<NfltrGainRegisters>()); }},
    {"NsmixTuning",
     [](Block b, Bundle) {
       return TranslateNsmixB0(b, {.sensor_width = kWidth, .sensor_height = kHeight}, Scratch<NsmixRegisters>());
     }},
    {"PrcTuning", [](Block b, Bundle) { return TranslatePrc(b, Scratch<PrcRegisters>(), true); }},
    {"RgbYuvConversionTuning", [](Block b, Bundle) { return TranslateCsc(b, {14, 10}, Scratch<CscRegisters>()); }},
    {"RgbYuvConversionTuning", [](Block b, Bundle) { return TranslateCsc(b, Scratch<CscConfigValue>()); }},
    {"SensorGammaTuning",
     [](Block b, Bundle) { return TranslateSensorGammaPro(b, Scratch<IppSensorGammaRegisters>(), true); }},
    {"SensorGammaTuning",
     [](Block b, Bundle) {
       return TranslateSensorGamma(b, zeruzeve::RGGB, Scratch<LinearizationConfigValue>(), Scratch<LinearizationLut>(),
                                   true);
     }},
    {"SharpTuning", [](Block b, Bundle) { return TranslateSharpB0(b, zeruzeve::RGGB, Scratch<SharpRegisters>()); }},
    {"SkindTuning", [](Block b, Bundle) { return TranslateSkind(b, Scratch<SkindRegisters>()); }},
    {"SnaddTuning",
     [](Block b, Bundle) { return TranslateSnadd({{&kWhole, 1}, kImage}, b, Scratch<SnaddRegisters>(), true); }},
    {"StkTuning",
     [](Block b, Bundle all) {
       const StkFrameInputs inputs = {.sensor_resolution = kImage,
                                      .rgb_yuv_conversion = all.GetBlock("RgbYuvConversionTuning"),
                                      .ccm = kColorMatrix};
       return TranslateStkB0(inputs, b, Scratch<StkRegisters>());
     }},
    {"ZtnrSharpenerTuning",
     [](Block b, Bundle) {
       return TranslateZtnrSharpener(b, std::vector<float>(kZtnrSharpenerGtmGainCount, 1.5f),
                                     Scratch<ZsharpTuningParams>());
     }},
    {"ZtnrTuning",
     [](Block b, Bundle) {
       const ZtnrGpyrFrameInputs inputs = {kImage,         kWhole, kImage,
                                           zeruzeve::RGGB, 14,     std::vector<float>(kZtnrGpyrGtmGainCount, 1.5f)};
       return TranslateZtnr(b, inputs, Scratch<ZtnrGpRegisters>());
     }},
    {"ZtnrTuning", TranslateNoiseMap},
    {"ZtnrTuning",
     [](Block b, Bundle) { return TranslateZtnrB0(b, {kImage, kWhole, kImage, 2}, Scratch<ZtnrMsaRegisters>()); }},
    {"ZtnrTuning", [](Block b, Bundle) { return TranslateZtnr(b, Scratch<ZtnrMvlpfValues>()); }},
    {"ZtnrTuning", [](Block b, Bundle) { return TranslateZtnr(b, {kImage, kImage}, Scratch<ZtnrIlkValues>()); }},
    {"ZtnrTuning",
     [](Block b, Bundle) { return TranslateZtnrB0(b, {10, 10, kImage, 2}, Scratch<ZtnrMergeRegisters>()); }},
    {"ZtnrTuning", [](Block b, Bundle) { return GetZtnrAllocationConfig(b, kImage, kWhole).status(); }},
};

}  // namespace

Status TranslateEverything(const TuningBundle& bundle) {
  for (const auto& [name, translate] : kTranslations) {
    const std::shared_ptr<const TuningBlock> block = bundle.GetBlock(name);
    if (block == nullptr) return NotFoundErrorBuilder() << "The bundle has no " << name;
    RETURN_IF_ERROR(translate(*block, bundle)) << "in " << name;
  }
  return OkStatus();
}

}  // namespace rezaz
