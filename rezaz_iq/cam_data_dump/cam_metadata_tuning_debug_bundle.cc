// Puts the tuning debug record together: the messages that the dump controller filled by name, then the entries that
// nodes made. Where each goes is data.
#include "rezaz/api/controllers/cam_data_dump/cam_metadata_tuning_debug_bundle.h"

#include <utility>

#include "absl/algorithm/container.h"
#include "fmt/format.h"
#include "google/protobuf/message.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"
#include "rezaz_iq/z3_shared/protos/nibbe.pb.h"

namespace rezaz {
namespace {

namespace z = zeruzeve;
using google::protobuf::FieldDescriptor;
using google::protobuf::Message;

constexpr uint32_t kDeviceInfoType = 0;
constexpr uint32_t kBackendCoreType = 0x149;
constexpr uint32_t kNibbeParamsType = 0x14A;

// A place in the record. What goes into a list is appended; what goes elsewhere replaces what is there, or is merged
// with it.
struct Destination {
  std::string_view path;         // names of fields
  std::string_view source = {};  // the field of the message that goes there; empty: the whole message
  bool merge = false;
};

// A message that the bundle keeps by name.
struct HolderRow {
  std::string_view name;
  std::shared_ptr<TuningMetadata> (*make)();
  const Message& (*payload)(TuningMetadata* holder);
  Destination destination;
};

template <typename Proto>
constexpr HolderRow Holder(std::string_view name, std::string_view path) {
  return {name,
          []() -> std::shared_ptr<TuningMetadata> { return std::make_shared<TuningMetadataHolder<Proto>>(); },
          [](TuningMetadata* holder) -> const Message& { return *GetTuningMetadataProto<Proto>(holder); },
          {path}};
}

// Of the whole frame. They come first, since "ControllerInputs" replaces what some of the others fill.
constexpr HolderRow kFrameHolders[] = {
    Holder<z::TuningPoint>("TuningPoint", "tuning_point"),
    Holder<z::SensorConfig>("SensorConfig", "sensor_config"),
    Holder<z::SensorOutput>("SensorOutput", "sensor_output"),
    Holder<z::OfflineInputs>("OfflineInputs", "offline_inputs"),
    Holder<z::RezazControllerInputs>("ControllerInputs", "controller_inputs"),
    Holder<z::RezazControllerOutputs>("ControllerOutputs", "controller_outputs"),
    Holder<z::OnlineTranslatorOutputs>("OnlineTranslatorOutputs", "translator_outputs"),
    Holder<z::FaceDetectionData>("FaceDetectionNodeOutputs", "face_detection_data"),
    Holder<z::EisMurNodeData>("ElectronicImageStabilization", "eis_mur_node_data"),
};

// Of one block each. Only these are made by name.
constexpr HolderRow kBlockHolders[] = {
    Holder<z::BlcOnlineTranslatorInputs>("BlcTuning", "translator_inputs.blc"),
    Holder<z::ByrDnsOnlineTranslatorInputs>("ByrDnsTuning", "translator_inputs.byr_dns"),
    Holder<z::ComputeGlobalMotionInputs>("ComputeGlobalMotionTuning", "controller_inputs.compute_global_motion"),
    Holder<z::ClutOnlineTranslatorInputs>("ClutTuning", "translator_inputs.clut"),
    Holder<z::DecompSignalNoiseReductionInputs>("DecompSignalNoiseReductionTuning",
                                                "controller_inputs.decomp_signal_noise_reduction"),
    Holder<z::DgOnlineTranslatorInputs>("DgTuningName", "translator_inputs.dg"),
    Holder<z::DisparityOnlineTranslatorInputs>("DisparityTuning", "translator_inputs.disparity"),
    Holder<z::DmscOnlineTranslatorInputs>("DmscTuning", "translator_inputs.dmsc"),
    Holder<z::DpcOnlineTranslatorInputs>("DpcTuning", "translator_inputs.dpc"),
    Holder<z::EdgedetOnlineTranslatorInputs>("EdgedetTuning", "translator_inputs.edgedet"),
    Holder<z::GammaOnlineTranslatorInputs>("GammaTuning", "translator_inputs.gamma"),
    Holder<z::Gatmv2OnlineTranslatorInputs>("Gatmv2Tuning", "translator_inputs.gatmv2"),
    Holder<z::GreenImbalanceOnlineTranslatorInputs>("GreenImbalanceTuning", "translator_inputs.green_imbalance"),
    Holder<z::ZtnrSharpenerOnlineTranslatorInputs>("ZtnrSharpenerTuning", "translator_inputs.ztnr_sharpener"),
    Holder<z::ZtnrOnlineTranslatorInputs>("ZtnrTuning", "translator_inputs.ztnr"),
    Holder<z::HfDecompOnlineTranslatorInputs>("HfDecompTuning", "translator_inputs.hf_decomp"),
    Holder<z::HfRecompOnlineTranslatorInputs>("HfRecompTuning", "translator_inputs.hf_recomp"),
    Holder<z::HlrOnlineTranslatorInputs>("HlrTuning", "translator_inputs.hlr"),
    Holder<z::HqdnsOnlineTranslatorInputs>("HqdnsTuning", "translator_inputs.hqdns"),
    Holder<z::LinearizationOnlineTranslatorInputs>("LinearizationTuning", "translator_inputs.linearization"),
    Holder<z::LscStatsOnlineTranslatorInputs>("LscStatsTuning", "translator_inputs.lsc_stats"),
    Holder<z::LscOnlineTranslatorInputs>("LscTuning", "translator_inputs.lsc"),
    Holder<z::LtmGammaOnlineTranslatorInputs>("LtmGamma", "translator_inputs.ltm_gamma"),
    Holder<z::LtmOnlineTranslatorInputs>("LtmTuning", "translator_inputs.ltm"),
    Holder<z::NfltrOnlineTranslatorInputs>("NfltrTuning", "translator_inputs.nfltr"),
    Holder<z::NsmixOnlineTranslatorInputs>("NsmixTuning", "translator_inputs.nsmix"),
    Holder<z::PrcOnlineTranslatorInputs>("PrcTuning", "translator_inputs.prc"),
    Holder<z::RgbDgOnlineTranslatorInputs>("RgbDg", "translator_inputs.rgb_dg"),
    Holder<z::RgbpGtmOnlineTranslatorInputs>("RgbpGtmTuning", "translator_inputs.rgbp_gtm"),
    Holder<z::CscOnlineTranslatorInputs>("RgbYuvConversionTuning", "translator_inputs.csc"),
    Holder<z::SensorGammaOnlineTranslatorInputs>("SensorGammaTuning", "translator_inputs.sensor_gamma"),
    Holder<z::SharpOnlineTranslatorInputs>("SharpTuning", "translator_inputs.sharp"),
    Holder<z::ZavavOnlineTranslatorInputs>("ZavavTuning", "translator_inputs.zavav"),
    Holder<z::SkindOnlineTranslatorInputs>("SkindTuning", "translator_inputs.skind"),
    Holder<z::SnaddOnlineTranslatorInputs>("SnaddTuning", "translator_inputs.snadd"),
    Holder<z::StkOnlineTranslatorInputs>("StkTuning", "translator_inputs.stk"),
    Holder<z::SwPostSharpenInputs>("SwPostSharpenTuning", "controller_inputs.sw_post_sharpen"),
    Holder<z::YuvNrOnlineTranslatorInputs>("YuvNrTuning", "translator_inputs.yuv_nr"),
    Holder<z::YuvpInvCcmOnlineTranslatorInputs>("YuvpInvCcm", "translator_inputs.yuvp_inv_ccm"),
    Holder<z::YuvSharpEnhancerOnlineTranslatorInputs>("YuvSharpEnhancerTuning", "translator_inputs.yuv_sharp_enhancer"),
};

// An entry that a node made, by its dump type.
struct EntryRow {
  uint32_t dump_type;
  const Message& (*payload)(CamDataDumpMetadata* entry);
  Destination destination;
};

template <typename Proto>
constexpr EntryRow Entry(uint32_t dump_type, std::string_view path, std::string_view source = {}, bool merge = false) {
  return {dump_type,
          [](CamDataDumpMetadata* entry) -> const Message& { return *GetCamDataDumpMetadataProto<Proto>(entry); },
          {path, source, merge}};
}

constexpr EntryRow kEntries[] = {
    Entry<z::TuningPoint>(0x001, "tuning_point"),
    Entry<z::LtmControllerInputs>(0x100, "controller_inputs.ltm"),
    Entry<z::FeGtmOnlineTranslatorInputs>(0x101, "translator_inputs.fe_gtm"),
    Entry<z::TnrOnlineTranslatorInputs>(0x102, "translator_inputs.tnr.msa", "msa"),
    Entry<z::MsaOnlineTranslatorInputs>(0x103, "translator_inputs.msa_tnr"),
    Entry<z::MsaOnlineTranslatorInputs>(0x104, "translator_inputs.msa_zavav"),
    Entry<z::ZseEjrTrsrOnlineTranslatorInputs>(0x105, "translator_inputs.zse"),
    Entry<z::ZseOutputFormatterOnlineTranslatorInputs>(0x106, "translator_inputs.zse_output_formatter"),
    Entry<z::ZtnrSegmentationInputs>(0x107, "controller_inputs.ztnr_segmentation"),
    Entry<z::MlAlignerInputs>(0x108, "controller_inputs.ml_aligner"),
    Entry<z::MotionRefinementInputs>(0x109, "controller_inputs.motion_refinement_zavav"),
    Entry<z::MotionRefinementInputs>(0x10A, "controller_inputs.motion_refinement_tnr"),
    Entry<z::brackenfold::CcmTuning>(0x10B, "offline_inputs.be_bayer_ccm"),
    Entry<z::brackenfold::CcmTuning>(0x10B, "offline_inputs.ccm"),
    Entry<z::brackenfold::CcmTuning>(0x10B, "translator_inputs.tnr.merge.ccm"),
    Entry<z::CompandingLutOnlineTranslatorInputs>(0x10C, "translator_inputs.companding_lut", "", /*merge=*/true),
    Entry<z::DemosaicOnlineTranslatorInputs>(0x10D, "translator_inputs.demosaic"),
    Entry<z::DitherOnlineTranslatorInputs>(0x10E, "translator_inputs.dither_bayer"),
    Entry<z::BeBayerOnlineTranslatorInputs>(0x10F, "be_bayer_online_translator_inputs"),
    Entry<z::NoiseProfileOnlineTranslatorInputs>(0x110, "translator_inputs.noise_profile"),
    Entry<z::Roi>(0x111, "offline_inputs.be_bayer_input_rdma_crop"),
    Entry<z::RnrOnlineTranslatorInputs>(0x112, "translator_inputs.rnr"),
    Entry<z::RnrNoiseAddOnlineTranslatorInputs>(0x113, "translator_inputs.rnr_noise_add"),
    Entry<z::TnrOnlineTranslatorInputs>(0x114, "translator_inputs.tnr.merge", "merge"),
    Entry<z::TnrOnlineTranslatorInputs>(0x115, "translator_inputs.tnr"),
    Entry<z::TnrOnlineTranslatorInputs>(0x116, "translator_inputs.tnr.tuning", "tuning"),
    Entry<z::ColorLutOnlineTranslatorInputs>(0x117, "translator_inputs.color_lut"),
    Entry<z::ColorSpaceOnlineTranslatorInputs::BeYuvLfClutCscInputs>(
        0x118, "translator_inputs.color_space.be_yuv_lf_clut_csc_inputs"),
    Entry<z::DitherOnlineTranslatorInputs>(0x119, "translator_inputs.dither_yuv_hf"),
    Entry<z::GuidedUpsampleOnlineTranslatorInputs>(0x11A, "translator_inputs.guided_upsample"),
    Entry<z::brackenfold::CcmTuning>(0x11B, "offline_inputs.be_yuv_ccm"),
    Entry<z::DitherOnlineTranslatorInputs>(0x11C, "translator_inputs.dither_yuv_lf"),
    Entry<z::LceOnlineTranslatorInputs>(0x11D, "translator_inputs.lce"),
    Entry<z::LfnrOnlineTranslatorInputs>(0x11E, "translator_inputs.lfnr"),
    Entry<z::LtmOnlineTranslatorInputs>(0x11F, "translator_inputs.ltm"),
    Entry<z::ColorSpaceOnlineTranslatorInputs::CscCommonInputs>(
        0x120, "translator_inputs.color_space.be_yuv_lf_r2y_csc_inputs"),
    Entry<z::ColorSpaceOnlineTranslatorInputs::BeYuvLfRgbGammaOnlineTranslatorInputs>(
        0x121, "translator_inputs.color_space.be_yuv_lf_rgb_gamma_inputs"),
    Entry<z::SharpenerOnlineTranslatorInputs>(0x122, "translator_inputs.sharpener"),
    Entry<z::CompandingLutOnlineTranslatorInputs>(0x123, "translator_inputs.companding_lut"),
    Entry<z::InvGammaScaleOnlineTranslatorInputs>(0x124, "translator_inputs.inv_gamma_scale"),
    Entry<z::TnrOnlineTranslatorInputs>(0x125, "translator_inputs.tnr"),
    Entry<z::QuadHdrOnlineTranslatorInputs>(0x126, "translator_inputs.quad_hdr"),
    Entry<z::SemanticGuOnlineTranslatorInputs>(0x127, "translator_inputs.semantic_gu"),
    Entry<z::BlcDgOnlineTranslatorInputs>(0x128, "translator_inputs.blc_dg"),
    Entry<z::RgbDgOnlineTranslatorInputs>(0x129, "translator_inputs.rgb_dg"),
    Entry<z::GreenDemosaicOnlineTranslatorInputs>(0x12A, "translator_inputs.green_demosaic"),
    Entry<z::HdrStatsOnlineTranslatorInputs>(0x12B, "translator_inputs.hdr_stats"),
    Entry<z::HlrOnlineTranslatorInputs>(0x12C, "translator_inputs.hlr"),
    Entry<z::LinearizationOnlineTranslatorInputs>(0x12D, "translator_inputs.linearization"),
    Entry<z::RemosaicOnlineTranslatorInputs>(0x12E, "translator_inputs.remosaic"),
    Entry<z::CompandingLutOnlineTranslatorInputs>(0x12F, "translator_inputs.companding_lut", "", /*merge=*/true),
    Entry<z::CompandingLutOnlineTranslatorInputs>(0x130, "translator_inputs.companding_lut", "", /*merge=*/true),
    Entry<z::DpcGibOnlineTranslatorInputs>(0x131, "translator_inputs.dpc_gib"),
    Entry<z::DitherOnlineTranslatorInputs>(0x132, "translator_inputs.dither_cre"),
    Entry<z::LscStatsOnlineTranslatorInputs>(0x133, "translator_inputs.lsc_stats"),
    Entry<z::LscOnlineTranslatorInputs>(0x134, "translator_inputs.lsc"),
    Entry<z::GaussianLayerOnlineTranslatorInputs>(0x135, "translator_inputs.gaussian_layer"),
    Entry<z::AlignmentFormatterOnlineTranslatorInputs>(0x136, "translator_inputs.alignment_formatter"),
    Entry<z::DemosaicOnlineTranslatorInputs>(0x137, "translator_inputs.fe_demosaic"),
    Entry<z::ScalerMode>(0x138, "offline_inputs.be_yuv_lf_scaler_setting"),
    Entry<z::ScalerMode>(0x139, "offline_inputs.be_yuv_post_scaler_setting"),
    Entry<z::ZseScalerSetting>(0x13A, "offline_inputs.common_zse_settings"),
    Entry<z::ZweWarpSetting>(0x13B, "offline_inputs.common_zwe_settings"),
    Entry<z::ImageResolution>(0x13C, "offline_inputs.back_end_input_resolution"),
    Entry<z::ScalerMode>(0x13D, "offline_inputs.pre_scaler_mode"),
    Entry<z::LscOisCompensationData>(0x13E, "offline_inputs.lsc_ois_compensation_data"),
    Entry<z::LscTuning>(0x13F, "offline_inputs.full_lsc_tuning"),
    Entry<z::LtmToneAdjustmentControllerInputs>(0x140, "controller_inputs.ltm_tone_adjustment"),
    Entry<z::LtmPostProcessingControllerInputs>(0x141, "controller_inputs.ltm_post_processing"),
    Entry<z::TnrGpyrGmvSettings>(0x142, "offline_inputs.gpyr_gmv_settings"),
    Entry<z::JpegCompressorData>(0x143, "jpeg_compressor_data"),
    Entry<z::ScalerNodeMetadata>(0x144, "offline_inputs.common_zse_settings", "common_zse_settings"),
    Entry<z::ScalerNodeMetadata>(0x144, "translator_inputs.zse_output_formatter", "zse_output_formatter"),
    Entry<z::ScalerNodeMetadata>(0x144, "translator_inputs.zse", "zse"),
    Entry<z::MeshWarpNodeMetadata>(0x145, "offline_inputs.common_zwe_settings", "common_zwe_settings"),
    Entry<z::TnrAlignNodeMetadata>(0x146, "translator_inputs.msa_tnr", "msa_tnr"),
    Entry<z::TnrAlignNodeMetadata>(0x147, "translator_inputs.msa_zavav", "msa_zavav"),
};

const FieldDescriptor& GetField(const Message& message, std::string_view name) {
  const FieldDescriptor* const field = message.GetDescriptor()->FindFieldByName(std::string(name));
  CHECK(field != nullptr) << message.GetDescriptor()->full_name() << " has no field " << name;
  return *field;
}

void AppendList(const Message& from, const FieldDescriptor& list, Message* to, const FieldDescriptor& field) {
  for (int i = 0; i < from.GetReflection()->FieldSize(from, &list); ++i) {
    to->GetReflection()->AddMessage(to, &field)->CopyFrom(from.GetReflection()->GetRepeatedMessage(from, &list, i));
  }
}

// Makes every message on the way, also when there is nothing to copy.
void CopyTo(const Destination& destination, const Message& payload, Message* record) {
  const std::vector<std::string_view> path = StrSplit(destination.path, '.');
  Message* parent = record;
  for (size_t i = 0; i + 1 < path.size(); ++i) {
    parent = parent->GetReflection()->MutableMessage(parent, &GetField(*parent, path[i]));
  }
  const FieldDescriptor& field = GetField(*parent, path.back());

  const Message* source = &payload;
  if (!destination.source.empty()) {
    const FieldDescriptor& part = GetField(payload, destination.source);
    if (part.is_repeated()) return AppendList(payload, part, parent, field);
    source = &payload.GetReflection()->GetMessage(payload, &part);
  }
  Message* const target = field.is_repeated() ? parent->GetReflection()->AddMessage(parent, &field)
                                              : parent->GetReflection()->MutableMessage(parent, &field);
  destination.merge ? target->MergeFrom(*source) : target->CopyFrom(*source);
}

void FillDeviceInfo(const CamDataDumpDeviceInfo& info, z::DeviceInfo* proto) {
  proto->set_device_serial_number(info.serial_number);
  z::BuildInfo* const build = proto->mutable_build_info();
  build->set_flavor(info.build_flavor);
  build->set_version_incremental(info.build_version_incremental);
  build->set_codenames(info.build_version_codename);
  build->set_product(info.build_product);
}

// What is there goes to the field of the same name.
void FillBackendCore(const z::BackendCoreNodeMetadata& metadata, z::TuningDebugMetadata* record) {
  std::vector<const FieldDescriptor*> present;
  metadata.GetReflection()->ListFields(metadata, &present);
  for (const FieldDescriptor* const field : present) {
    const std::string name(field->name());
    const auto has_field = [&](const google::protobuf::Descriptor* owner) {
      return owner->FindFieldByName(name) != nullptr;
    };
    const std::string_view parent = has_field(z::OnlineTranslatorInputs::descriptor()) ? "translator_inputs."
                                    : has_field(z::OfflineInputs::descriptor())        ? "offline_inputs."
                                                                                       : "";
    CopyTo({fmt::format("{}{}", parent, name), name, /*merge=*/name == "color_space"}, metadata, record);
  }
}

Status FillBundleTuningDebugMetadata(CamDataDumpMetadata& entry, z::TuningDebugMetadata* record) {
  switch (entry.dump_type) {
    case kDeviceInfoType:
      FillDeviceInfo(*GetCamDataDumpMetadataProto<CamDataDumpDeviceInfo>(&entry), record->mutable_device_info());
      return OkStatus();
    case kBackendCoreType:
      FillBackendCore(*GetCamDataDumpMetadataProto<z::BackendCoreNodeMetadata>(&entry), record);
      return OkStatus();
    case kNibbeParamsType:
      if (entry.GetProtoName() == PayloadTypeName<z::NibbeParams>()) {
        *record->mutable_offline_inputs()->mutable_nibbe_params() =
            *GetCamDataDumpMetadataProto<z::NibbeParams>(&entry);
      }
      return OkStatus();
    default: break;
  }
  bool known = false;
  for (const EntryRow& row : kEntries) {
    if (row.dump_type != entry.dump_type) continue;
    CopyTo(row.destination, row.payload(&entry), record);
    known = true;
  }
  if (known) return OkStatus();
  return UnimplementedError(
      fmt::format("{:s}: Unsupported metadata dump type {:#x}", "FillBundleTuningDebugMetadata", entry.dump_type));
}

template <typename Rows>
const HolderRow* FindRow(const Rows& rows, std::string_view name) {
  const auto* const row = absl::c_find_if(rows, [&](const HolderRow& row) { return row.name == name; });
  return row != std::end(rows) ? row : nullptr;
}

}  // namespace

TuningMetadata* TuningDebugBundleFiller::GetOrCreateTuningMetadata(std::string_view name) {
  if (FindRow(kBlockHolders, name) == nullptr) return nullptr;
  const auto known = tuning_metadata_.find(name);
  return known != tuning_metadata_.end() ? known->second.get() : CreateTuningMetadata(name);
}

TuningMetadata* TuningDebugBundleFiller::CreateTuningMetadata(std::string_view name) {
  std::shared_ptr<TuningMetadata>& holder = tuning_metadata_[std::string(name)];
  holder = FindRow(kBlockHolders, name)->make();
  return holder.get();
}

std::string TuningDebugBundleFiller::Fill(int32_t exposure_type) {
  constexpr std::string_view kLeftOut = "LtmControllerInput";
  z::TuningDebugMetadata record;
  const auto copy_holders = [&](const auto& rows) {
    for (const HolderRow& row : rows) {
      const auto holder = tuning_metadata_.find(row.name);
      if (holder != tuning_metadata_.end()) CopyTo(row.destination, row.payload(holder->second.get()), &record);
    }
  };
  copy_holders(kFrameHolders);
  copy_holders(kBlockHolders);
  for (const auto& [name, holder] : tuning_metadata_) {
    if (FindRow(kFrameHolders, name) == nullptr && FindRow(kBlockHolders, name) == nullptr && name != kLeftOut) {
      LOG(WARNING) << "CamDataDump: Unable to fill tuning debug metadata for " << name;
    }
  }
  for (const std::shared_ptr<CamDataDumpMetadata>& entry : metadata_) {
    CHECK(entry != nullptr);
    if (entry->exposure_type != exposure_type) continue;
    if (const Status status = FillBundleTuningDebugMetadata(*entry, &record); !status.ok()) {
      LOG(WARNING) << "Failed to fill bundle tuning debug metadata: " << status.message();
    }
  }
  return record.SerializeAsString();
}

}  // namespace rezaz
