#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/clut_block.h"

#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/block_translation.h"

namespace rezaz {
namespace {

constexpr RegisterDescriptor kBypass{"dns", "clut_bypass", 0x2600};
constexpr RegisterDescriptor kEnableConfig{"dns", "clut_en_config", 0x2604};
constexpr RegisterDescriptor kSetConfigForShadow{"dns", "clut_set_config_for_shadow", 0x2608};
constexpr RegisterDescriptor kSetStatus{"dns", "clut_set_status", 0x260C};
constexpr RegisterDescriptor kLutIndex{"dns", "clut_curr_lut_index", 0x2610};
constexpr RegisterDescriptor kLutAccess{"dns", "clut_curr_lut_access", 0x2614};
constexpr RegisterDescriptor kMatrix{"dns", "clut_matrix_yuv2rgb", 0x263C, 5};
constexpr RegisterDescriptor kCurveY{"dns", "clut_1dlut_y", 0x2650, 22};
constexpr RegisterDescriptor kCurveU{"dns", "clut_1dlut_u", 0x26A8, 22};
constexpr RegisterDescriptor kCurveV{"dns", "clut_1dlut_v", 0x2700, 22};

constexpr uint32_t kSwitchToSet = 1 << 4;
constexpr uint32_t kLoadInProgress = 1 << 24;
constexpr RegisterField kLoadedVersion{16, 8};
constexpr RegisterField kVersionInUse{24, 8};
constexpr int64_t kSetSpacing = 8;  // the index and access registers of the sets follow the current table's

}  // namespace

Status TranslateClutSettings(const ItpBlockInputs& frame, ClutRegisters& settings) {
  const auto block = frame.FindTuning(ClutOpaqueMetadata::kName);
  const bool apply_tuning = frame.settings.tonemap.mode != TonemapMode::kContrastCurve;
  RETURN_IF_ERROR(block != nullptr ? TranslateClut(*block, &settings, apply_tuning) : GetDefaultClut(&settings))
      << "Translate() for " << ClutOpaqueMetadata::kName << " failed";
  AddDebugRecord<ClutOpaqueMetadata>(frame);
  return OkStatus();
}

void WriteClutSettings(const ClutRegisters& settings, uint8_t version, std::optional<ClutSet> set, IoEntryBuilder& io) {
  io.SetBaseOffset(set ? kShadowBankOffset : 0).Write(kDnsBlock, kBypass, settings.clut_bypass);
  if (IsBypassed(settings.clut_bypass)) return;
  io.Write(kDnsBlock, kEnableConfig, settings.clut_en_config);
  io.Write(kDnsBlock, kMatrix, settings.clut_matrix_yuv2rgb);
  io.Write(kDnsBlock, kCurveY, settings.clut_1dlut_y).Write(kDnsBlock, kCurveU, settings.clut_1dlut_u);
  io.Write(kDnsBlock, kCurveV, settings.clut_1dlut_v);

  io.SetBaseOffset(0).Write(kDnsBlock, kSetConfigForShadow, 0);
  io.SetBaseOffset(set ? kSetSpacing * (static_cast<uint32_t>(*set) + 1) : 0);
  io.Write(kDnsBlock, kLutIndex, kLoadInProgress | kLoadedVersion(version));
  io.WriteBytes(kDnsBlock, kLutAccess, sizeof(settings.clut_3dlut_uv), settings.clut_3dlut_uv.data(),
                /*fixed_address=*/true);
  io.Write(kDnsBlock, kLutIndex, kLoadedVersion(version));
  io.SetBaseOffset(0);
  if (set) io.Write(kDnsBlock, kSetConfigForShadow, kSwitchToSet | static_cast<uint32_t>(*set));
}

StatusOr<uint8_t> ReadClutSetVersion(QmisClient& client) {
  ASSIGN_OR_RETURN(const uint64_t status, client.RegisterRead(kDnsBlock, kSetStatus));
  return kVersionInUse.Get(status);
}

}  // namespace rezaz
