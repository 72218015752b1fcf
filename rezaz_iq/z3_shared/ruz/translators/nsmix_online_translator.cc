/*
 * Packs a frame's sharpening and noise tuning, mostly fractions, into register words.
 * TranslateNsmixB0 checks the lengths of the lists first, because the steps after it index them
 * without a check of their own. The bands, the sharpening and the noise then each fill registers
 * of their own in one shared record, so their order among themselves doesn't matter.
 * GetDefaultNsmixB0 sends a built-in tuning down the same path, and adds configuration registers
 * that are constants.
 */
#include "rezaz_iq/z3_shared/ruz/translators/nsmix_online_translator.h"

#include <array>
#include <string_view>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz_iq/z3_shared/ruz/protos/nsmix_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::NsmixDynamicParam;
using zeruzeve::brackenfold::NsmixTuning;

// Shared by the fixed input table, the length check on noise_gain_lut and the packing of that
// list, so the two tables can't differ in length. At two entries a word, 32 points fill 16 words.
constexpr int kNoiseGainPoints = 32;

constexpr std::array<uint16_t, kNoiseGainPoints> kNoiseGainInputs = {
    0,   16,  32,  64,   96,   128,  160,  192,  224,  256,  320,  384,  448,  512,  576,  640,
    704, 768, 896, 1024, 1152, 1280, 1536, 1792, 2048, 2304, 2560, 2816, 3072, 3328, 3584, 512};

// All others are 0.
constexpr NsmixConfigRegisters kConfigRegisters = {
    .nsmix_sharp_config = 0x47606d37,
    .nsmix_sharp_config_1_noise_config = 0x01fff3ff,
    .nsmix_chroma_edge_detect_fsharp_rgb_power = Field(0, 5, 6) | Field(8, 8, 64) | Field(16, 8, 64),
    .nsmix_wluma_pedestal = Field(16, 14, 8192),
    .nsmix_noise_hf_detector = Field(0, 9, 100) | Field(16, 10, 200),
    .nsmix_sat = Field(0, 12, 4040) | Field(16, 4, 10),
    .nsmix_step = FieldPair(12, 256, 256),
    .nsmix_edge_local_limit = 30,
    .nsmix_sharp_drc_gf_config = 0xfe0,
    .nsmix_drc_gain_powercurve = 9,
    .nsmix_gf_sharp_limit = 0x08080808,
    .nsmix_noise_gain_lut_x_pnts_tbl = PackWords<2>(kNoiseGainInputs),
    .nsmix_noise_gain_delta_sign = 1,
};

// The lengths must match exactly, so a longer list is refused as well. The first wrong one ends
// the check and is the only one reported: a single gain gives "Noise gain lut size is wrong: 1".
Status CheckLists(const NsmixDynamicParam& dynamic) {
  const struct {
    int size;
    int expected;
    std::string_view error;
  } lists[] = {
      {dynamic.edge_limits_size(), 4, "Edge limit control number is wrong: "},
      {dynamic.texture_limits_size(), 4, "Texture limit control number is wrong: "},
      {dynamic.noise_shape_gains_size(), 3, "Noise shape gains number is wrong: "},
      {dynamic.noise_shape_thresholds_size(), 3, "Noise shape thresholdss number is wrong: "},
      {dynamic.noise_gain_lut_size(), kNoiseGainPoints, "Noise gain lut size is wrong: "},
  };
  for (const auto& [size, expected, error] : lists) {
    if (size != expected) return InvalidArgumentErrorBuilder() << error << size;
  }
  return OkStatus();
}

// Four bytes fill exactly one word, hence the [0]. A fraction of 1 becomes 255.
uint32_t FourBytes(const std::array<float, 4>& fractions) { return PackWords<4>(QuantizeList<4>(fractions, 255))[0]; }

// The thresholds and powers of the five bands, for dark and for bright parts.
void TranslateBands(const NsmixDynamicParam& dynamic, NsmixRegisters* out) {
  // The two sides use different names: the tuning's wide edge goes to medge, fine edge to fedge,
  // wide texture to mtxtr, fine texture to ftxtr, and texture only to gf_sharp. In the thresholds,
  // `low` takes the dark values and `high` the bright ones, each as a positive and negative pair.
  out->nsmix_medge_thresh_low =
      QuantizePair(dynamic.wide_edge_suppress_dark_pos(), dynamic.wide_edge_suppress_dark_neg(), 1023);
  out->nsmix_medge_thresh_high =
      QuantizePair(dynamic.wide_edge_suppress_bright_pos(), dynamic.wide_edge_suppress_bright_neg(), 1023);
  out->nsmix_fedge_thresh_low =
      QuantizePair(dynamic.fine_edge_suppress_dark_pos(), dynamic.fine_edge_suppress_dark_neg(), 1023);
  out->nsmix_fedge_thresh_high =
      QuantizePair(dynamic.fine_edge_suppress_bright_pos(), dynamic.fine_edge_suppress_bright_neg(), 1023);
  out->nsmix_mtxtr_thresh_low =
      QuantizePair(dynamic.wide_texture_suppress_dark_pos(), dynamic.wide_texture_suppress_dark_neg(), 1023);
  out->nsmix_mtxtr_thresh_high =
      QuantizePair(dynamic.wide_texture_suppress_bright_pos(), dynamic.wide_texture_suppress_bright_neg(), 1023);
  out->nsmix_ftxtr_thresh_low =
      QuantizePair(dynamic.fine_texture_suppress_dark_pos(), dynamic.fine_texture_suppress_dark_neg(), 1023);
  out->nsmix_ftxtr_thresh_high =
      QuantizePair(dynamic.fine_texture_suppress_bright_pos(), dynamic.fine_texture_suppress_bright_neg(), 1023);
  // The powers pair dark with bright, not positive with negative as the thresholds do. Swapped
  // arguments would still compile.
  out->nsmix_medge_power =
      QuantizePair(dynamic.wide_edge_sharp_power_dark(), dynamic.wide_edge_sharp_power_bright(), 1023);
  out->nsmix_fedge_power =
      QuantizePair(dynamic.fine_edge_sharp_power_dark(), dynamic.fine_edge_sharp_power_bright(), 1023);
  out->nsmix_mtxtr_power =
      QuantizePair(dynamic.wide_texture_sharp_power_dark(), dynamic.wide_texture_sharp_power_bright(), 1023);
  out->nsmix_ftxtr_power =
      QuantizePair(dynamic.fine_texture_sharp_power_dark(), dynamic.fine_texture_sharp_power_bright(), 1023);
  out->nsmix_gf_sharp_thresh_low =
      QuantizePair(dynamic.texture_only_suppress_dark_pos(), dynamic.texture_only_suppress_dark_neg(), 1023);
  out->nsmix_gf_sharp_thresh_high =
      QuantizePair(dynamic.texture_only_suppress_bright_pos(), dynamic.texture_only_suppress_bright_neg(), 1023);
  out->nsmix_gf_sharp_power =
      QuantizePair(dynamic.texture_only_sharp_power_dark(), dynamic.texture_only_sharp_power_bright(), 1023);
}

void TranslateSharpening(const NsmixDynamicParam& dynamic, NsmixRegisters* out) {
  // The scales differ within this word: a grass texture power of 1 becomes 255, a local contrast
  // power of 1 becomes 128.
  out->nsmix_grass_txtr_lc_power = Field(0, 8, Quantize(dynamic.grass_texture_power(), 255)) |
                                   Field(8, 8, Quantize(dynamic.local_contrast_power_dark(), 128)) |
                                   Field(16, 8, Quantize(dynamic.local_contrast_power_bright(), 128));
  out->nsmix_sharp_mag_thresh = QuantizePair(dynamic.flat_region_sharp_suppress_extent_dark(),
                                             dynamic.flat_region_sharp_suppress_extent_bright(), 4094);
  // The tuning says how much to suppress and the register how much is left, so the value is
  // inverted: 0 gives 12, 0.5 gives 6 and 1 gives 0. Each result fits its four bits.
  const auto slope = [](int offset, float suppression) { return Field(offset, 4, Quantize(1 - suppression, 12)); };
  out->nsmix_sharp_and_noise_mag_slope_antihalo = slope(0, dynamic.flat_region_sharp_suppress_dark()) |
                                                  slope(4, dynamic.flat_region_sharp_suppress_bright()) |
                                                  slope(8, dynamic.flat_region_noise_add_suppress_dark()) |
                                                  slope(12, dynamic.flat_region_noise_add_suppress_bright()) |
                                                  Field(16, 9, Quantize(dynamic.edge_antihalo_strength_hf(), 511));
  // Only the two extents are inverted; the strengths go in as they are.
  out->nsmix_edge_antihalo =
      FourBytes({1 - dynamic.edge_antihalo_extent_dark(), 1 - dynamic.edge_antihalo_extent_bright(),
                 dynamic.edge_antihalo_strength_dark(), dynamic.edge_antihalo_strength_bright()});
  // The fixed 1112 shares the word with the tuned power, so it has to be written along with it
  // each time.
  out->nsmix_radial_sharp = Field(0, 10, Quantize(dynamic.radial_sharp_power(), 1023)) | Field(16, 14, 1112);

  // Swaps the middle two: a list a, b, c, d is packed as a, c, b, d. Indexing relies on CheckLists
  // having found four entries, since a protobuf list doesn't promise a check of its own.
  const auto limits = [](const auto& list) { return FourBytes({list[0], list[2], list[1], list[3]}); };
  out->nsmix_limit_parameters = Quantize(dynamic.edge_limit_func_interp_factor(), 16);
  out->nsmix_limit_parameters_1 = Quantize(dynamic.texture_limit_func_interp_factor(), 16);
  out->nsmix_edge_limit = limits(dynamic.edge_limits());
  out->nsmix_txtr_limit = limits(dynamic.texture_limits());
  out->nsmix_sharp_hf_detector =
      Field(0, 9, 30) | Field(16, 10, Quantize(dynamic.high_frequency_detector_power(), 1023));
  out->nsmix_sharp_and_noise_hf_detector = Quantize(dynamic.high_frequency_detector_threshold(), 511);
}

void TranslateNoise(const NsmixDynamicParam& dynamic, NsmixRegisters* out) {
  // With a scale of 32, a power of 1 becomes 32, which needs all six bits of its field.
  const auto power = [](float extra, float add) {
    return Field(0, 6, Quantize(extra, 32)) | Field(8, 6, Quantize(add, 32));
  };
  out->nsmix_fine_noise_power = power(dynamic.fine_noise_extra_power_dark(), dynamic.fine_noise_add_power_dark());
  out->nsmix_wide_noise_power = power(dynamic.wide_noise_extra_power_dark(), dynamic.wide_noise_add_power_dark());
  out->nsmix_wide_wide_noise_power =
      power(dynamic.wide_wide_noise_extra_power_dark(), dynamic.wide_wide_noise_add_power_dark());

  // One index picks both the threshold and the gain, so both lists must be in the order fine,
  // wide, wide-wide. A gain of 1 becomes 1024, which is why the fields have 11 bits and not 10.
  const auto shape = [&](int band) {
    return FieldPair(11, Quantize(dynamic.noise_shape_thresholds(band), 1023),
                     Quantize(dynamic.noise_shape_gains(band), 1024));
  };
  out->nsmix_fine_noise_shape = shape(0);
  out->nsmix_wide_noise_shape = shape(1);
  out->nsmix_wide_wide_noise_shape = shape(2);

  // Inverted like the slopes: no despeckling gives the full 2047, and 1 gives 0.
  out->nsmix_fine_noise_limit =
      QuantizePair(1 - dynamic.fine_noise_add_despeckle_dark(), 1 - dynamic.fine_noise_add_despeckle_bright(), 2047);
  out->nsmix_noise_mag_min =
      QuantizePair(dynamic.flat_region_noise_add_base_dark(), dynamic.flat_region_noise_add_base_bright(), 4096);
  // Moves 0..1023 to -512..511, the range of a signed ten-bit number, so a quantized 512 becomes
  // 0.
  out->nsmix_radial_noise = Field(0, 10, Quantize(dynamic.radial_noise_add_power(), 1023) - 512) | Field(16, 12, 2048);
  out->nsmix_noise_gain_lut_y_pnts_tbl = PackWords<2>(QuantizeList<kNoiseGainPoints>(dynamic.noise_gain_lut(), 16383));
}

}  // namespace

Status TranslateNsmixB0(const TuningBlock& block, const NsmixFrameInputs& inputs, NsmixRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateNsmixB0");
  // Returns before the block is looked at, so even an unusable one is accepted here. Apart from
  // the bypass, `out` keeps what it held.
  if (!inputs.apply_tuning) {
    out->nsmix_bypass = 1;
    return OkStatus();
  }
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<NsmixTuning>(block, kRegionThenStatic));
  // Comes before the first write to `out`, so a refused tuning leaves the record as it was.
  RETURN_IF_ERROR(CheckLists(tuning->dynamic_param()));
  // A disabled tuning only sets the bypass: its lists are still checked and all the other
  // registers still filled.
  out->nsmix_bypass = !tuning->enable();
  out->nsmix_low_power_en =
      Flag(0, tuning->static_param().enable_low_power()) | Flag(1, inputs.sensor_type == zeruzeve::SENSOR_TYPE_MONO);
  out->nsmix_sensor = FieldPair(15, inputs.sensor_width, inputs.sensor_height);
  TranslateBands(tuning->dynamic_param(), out);
  TranslateSharpening(tuning->dynamic_param(), out);
  TranslateNoise(tuning->dynamic_param(), out);
  return OkStatus();
}

Status GetDefaultNsmixB0(NsmixRegisters* out, NsmixConfigRegisters* config) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultNsmixB0");
  *out = TranslatedOnce<NsmixRegisters>([](NsmixRegisters* record) {
    // Only the sensor's size is given; apply_tuning and sensor_type stay at the defaults of
    // NsmixFrameInputs.
    return TranslateNsmixB0(*MakeTuningBlock(MakeDefaultNsmixTuning()), {.sensor_width = 4032, .sensor_height = 3024},
                            record);
  });
  *config = kConfigRegisters;
  return OkStatus();
}

}  // namespace rezaz
