// What drivers tell the data dump about a frame's translations: the frame's tuning with each translator's inputs, from
// which the translation can be repeated offline, and the registers of the tone mapping.
//
//   if (records != nullptr) records->push_back(MakeTuningRecord<BlcOpaqueMetadata>(bundle, inputs));
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/metadata/opaque_metadata.h"
#include "rezaz/api/tuning/tuning_bundle.h"
#include "rezaz_iq/z3_shared/ruz/translators/blc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/csc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/disparity_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/dmsc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/dpc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/hqdns_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/lsc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/lsc_stats_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ltm_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/nfltr_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/nsmix_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/stk_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_align_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_gpyr_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_merge_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_noise_map_online_translator.h"

namespace rezaz {

// MakeTuningRecord takes its parameter type from Inputs, so a record states its inputs once, as
// the template argument. A record whose translation needs nothing but the tuning keeps the
// default, std::monostate, and so still has an inputs member, which lets the same MakeTuningRecord
// serve both kinds.
template <typename FrameInputs = std::monostate>
struct TranslatorOpaqueMetadata : OpaqueMetadata {
  using Inputs = FrameInputs;

  // Shares ownership, so the bundle lives at least as long as any record that refers to it, even
  // after the frame has let go of it.
  std::shared_ptr<const TuningBundle> tuning_bundle;
  // The braces give plain numbers and enums a zero when nobody fills them in.
  Inputs inputs{};
};

// Any of the records below, under its name.
template <typename Record>
NamedTuningRecord MakeTuningRecord(Record record, uint32_t exposure_type = 0) {
  // The record moves to the heap as const, so holders of this pointer can share it without a copy
  // and cannot change it. The name comes from the type, so moving the object does not affect it.
  return {std::string(Record::kName), std::make_shared<const Record>(std::move(record)), exposure_type};
}

// Record must be spelled out in the call, since no parameter here lets the compiler deduce it.
// Inputs that are left out are recorded as value-initialized, without an error, so pass the ones
// that the translator got. To give an exposure type to a record without inputs, write {} before
// it, as in MakeTuningRecord<ClutOpaqueMetadata>(bundle, {}, 1). Types without Inputs, such as
// LtmItpOutputMetadata, drop out of this overload and need the one above.
template <typename Record>
NamedTuningRecord MakeTuningRecord(std::shared_ptr<const TuningBundle> tuning_bundle,
                                   typename Record::Inputs inputs = {}, uint32_t exposure_type = 0) {
  Record record;
  record.tuning_bundle = std::move(tuning_bundle);
  // A vector of inputs, as in ZtnrSharpenerOpaqueMetadata, hands over its buffer here instead of
  // being copied again.
  record.inputs = std::move(inputs);
  // Record is deduced from the argument here, which only the overload above allows, so this does
  // not call itself.
  return MakeTuningRecord(std::move(record), exposure_type);
}

// ---- Raw pre-processor

struct BlcOpaqueMetadata : TranslatorOpaqueMetadata<BlcInputs> {
  // MakeTuningRecord reads this without an object. No two records in this header share a name, and
  // a new one must keep to that to be told apart by name.
  static constexpr std::string_view kName = "BlcTuning";
};
struct DisparityOpaqueMetadata : TranslatorOpaqueMetadata<DisparityInputs> {
  static constexpr std::string_view kName = "DisparityTuning";
};
struct DpcOpaqueMetadata : TranslatorOpaqueMetadata<DpcInputs> {
  static constexpr std::string_view kName = "DpcTuning";
};
// MakeTuningRecord from a bundle leaves lsc_tuning null. For a frame with computed shading, fill
// in a record, lsc_tuning included, and pass it to the overload that takes a record.
struct LscOpaqueMetadata : TranslatorOpaqueMetadata<LscInputs> {
  static constexpr std::string_view kName = "LscTuning";
  std::shared_ptr<const TuningBlock> lsc_tuning;  // the frame's computed shading; null where the bundle's was used
};
struct SensorGammaOpaqueMetadata : TranslatorOpaqueMetadata<zeruzeve::BayerPattern> {
  static constexpr std::string_view kName = "SensorGammaTuning";
};
struct ZtnrGpyrOpaqueMetadata : TranslatorOpaqueMetadata<ZtnrGpyrFrameInputs> {
  static constexpr std::string_view kName = "ZtnrGpyr";
};

// ---- Statistics engine

struct LscStatsOpaqueMetadata : TranslatorOpaqueMetadata<LscStatsFrameInputs> {
  static constexpr std::string_view kName = "LscStatsTuning";
};
// Holds results and no bundle, so it derives from OpaqueMetadata directly and has to be filled in
// before it goes to MakeTuningRecord.
struct Z3aaGtmOutputMetadata : OpaqueMetadata {
  static constexpr std::string_view kName = "LtmZ3aaOutputName";
  bool shadow_lut = false;
  uint32_t sw_gtm_params_base = 0;
  bool sw_gtm_enable = false;
  GtmLutValues lut;
};

// ---- Image pipe

struct ClutOpaqueMetadata : TranslatorOpaqueMetadata<> {
  static constexpr std::string_view kName = "ClutTuning";
};
struct CscOpaqueMetadata : TranslatorOpaqueMetadata<CscFrameInputs> {
  // Does not follow the type's name, so a search of the dump for "Csc" will not find it.
  static constexpr std::string_view kName = "RgbYuvConversionTuning";
};
struct DmscOpaqueMetadata : TranslatorOpaqueMetadata<DmscFrameInputs> {
  static constexpr std::string_view kName = "DmscTuning";
};
struct EdgedetOpaqueMetadata : TranslatorOpaqueMetadata<> {
  static constexpr std::string_view kName = "EdgedetTuning";
};
struct GammaOpaqueMetadata : TranslatorOpaqueMetadata<> {
  static constexpr std::string_view kName = "GammaTuning";
};
struct HqdnsOpaqueMetadata : TranslatorOpaqueMetadata<HqdnsFrameInputs> {
  static constexpr std::string_view kName = "HqdnsTuning";
};
// The input is the region that the grid covers.
struct LtmOpaqueMetadata : TranslatorOpaqueMetadata<Rect> {
  static constexpr std::string_view kName = "LtmTuning";
};
struct LtmGammaOpaqueMetadata : TranslatorOpaqueMetadata<> {
  static constexpr std::string_view kName = "LtmGamma";
};
struct NfltrOpaqueMetadata : TranslatorOpaqueMetadata<NfltrFrameInputs> {
  static constexpr std::string_view kName = "NfltrTuning";
};
struct NsmixOpaqueMetadata : TranslatorOpaqueMetadata<NsmixFrameInputs> {
  static constexpr std::string_view kName = "NsmixTuning";
};
struct PrcOpaqueMetadata : TranslatorOpaqueMetadata<> {
  static constexpr std::string_view kName = "PrcTuning";
};
struct SharpOpaqueMetadata : TranslatorOpaqueMetadata<zeruzeve::BayerPattern> {
  static constexpr std::string_view kName = "SharpTuning";
};
struct SkindOpaqueMetadata : TranslatorOpaqueMetadata<> {
  static constexpr std::string_view kName = "SkindTuning";
};
struct SnaddOpaqueMetadata : TranslatorOpaqueMetadata<> {
  static constexpr std::string_view kName = "SnaddTuning";
};
struct StkOpaqueMetadata : TranslatorOpaqueMetadata<StkFrameInputs> {
  static constexpr std::string_view kName = "StkTuning";
};
// Like Z3aaGtmOutputMetadata, this carries values that are already translated, so nothing has to
// be repeated to read them.
struct LtmItpOutputMetadata : OpaqueMetadata {
  static constexpr std::string_view kName = "LtmItpOutputName";
  LtmRegisters registers;
  LtmToneColorRegisters tone_color;
  bool uses_second_grid = false;  // the block has two, which take turns
};

// ---- Tone mapping and temporal noise reduction

struct LtmDeltaYOpaqueMetadata : TranslatorOpaqueMetadata<> {
  static constexpr std::string_view kName = "LtmDeltaYTuning";
};
struct ZtnrNmapOpaqueMetadata : TranslatorOpaqueMetadata<ZtnrNmapFrameInputs> {
  static constexpr std::string_view kName = "ZtnrNmap";
};
// The inputs include global_motion_vector, which TranslateZtnrB0 does not read, so a repeated
// translation gives the same registers without it.
struct ZtnrAlignOpaqueMetadata : TranslatorOpaqueMetadata<ZtnrAlignFrameInputs> {
  static constexpr std::string_view kName = "ZtnrAlign";
};
struct ZtnrMergeOpaqueMetadata : TranslatorOpaqueMetadata<ZtnrMergeFrameInputs> {
  static constexpr std::string_view kName = "ZtnrMerge";
};
// The input is the gains of the global tone mapping.
struct ZtnrSharpenerOpaqueMetadata : TranslatorOpaqueMetadata<std::vector<float>> {
  static constexpr std::string_view kName = "ZtnrSharpenerTuning";
};

}  // namespace rezaz
