/*
 * Turns a translator's record into its message in the tuning debug bundle: the block's tuning plus
 * the values of the frame. FillTranslatorMetadata finds the row for the record's name, and the row
 * restores the concrete record and message types and calls Fill. The generic Fill copies the
 * tuning with CopyTuning and the frame's values with FillInputs; blocks that differ have overloads
 * of one or the other. The holder has to be the one the bundle gives for GetTranslatorInputsKey,
 * and records that share a key write different parts of its message.
 */
#include "rezaz_iq/cam_data_dump/translator_inputs.h"

#include <utility>

#include "absl/algorithm/container.h"
#include "rezaz/api/controllers/cam_data_dump/cam_metadata_tuning_debug_bundle.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz_iq/cam_data_dump/cam_data_dump_utils.h"
#include "rezaz_iq/z3_shared/isp_lsc_tuning_block.h"

namespace rezaz {
namespace {

using zeruzeve::CscOnlineTranslatorInputs;
using zeruzeve::LtmOnlineTranslatorInputs;
using zeruzeve::ZtnrOnlineTranslatorInputs;

// The block is named after its message.
template <typename Tuning>
Status CopyTuning(const std::shared_ptr<const TuningBundle>& bundle, Tuning* to) {
  // The type of the target field selects the block: a DmscTuning field makes this look for the
  // block "DmscTuning".
  const std::string_view name = StripProtoPackage(Tuning::descriptor()->full_name());
  const auto block = bundle != nullptr ? bundle->GetBlock(name) : nullptr;
  // A missing bundle and a missing block give the same error. The target keeps its content on
  // failure, though the caller's mutable_ call has already made the field present.
  if (block == nullptr) {
    return InvalidArgumentErrorBuilder() << "RuzCamDataDumpController: " << name << " is a nullptr.";
  }
  // A block can exist and still not yield this message type, which is reported as a separate
  // error.
  const Tuning* const tuning = IspTuningBlock<Tuning>::GetTuningProto(*block);
  if (tuning == nullptr) {
    return InvalidArgumentErrorBuilder() << "RuzCamDataDumpController: " << name << " is not valid.";
  }
  *to = *tuning;
  return OkStatus();
}

// What the frame added to the tuning. Nothing, for most blocks.
template <typename Inputs, typename Message>
void FillInputs(const Inputs& inputs, Message& message) {
  // Each value is set only if the inputs have the field and the message has a fitting setter;
  // otherwise the statement is compiled out. Renaming a field on one side therefore drops the
  // value without a compile error.
  if constexpr (requires { message.set_bayer_pattern(inputs.bayer_pattern); }) {
    message.set_bayer_pattern(inputs.bayer_pattern);
  }
  if constexpr (requires { message.set_sensor_type(inputs.sensor_type); }) message.set_sensor_type(inputs.sensor_type);
  if constexpr (requires { message.set_sensor_bit_depth(inputs.sensor_bit_depth); }) {
    message.set_sensor_bit_depth(inputs.sensor_bit_depth);
  }
  if constexpr (requires { message.set_digital_gain(inputs.digital_gain); }) {
    message.set_digital_gain(inputs.digital_gain);
  }
  if constexpr (requires { message.set_bayer_width(inputs.bayer_width); }) message.set_bayer_width(inputs.bayer_width);
  if constexpr (requires { message.set_bayer_height(inputs.bayer_height); }) {
    message.set_bayer_height(inputs.bayer_height);
  }
  // The width stands for both: a pair of types that has the width but not the height would fail to
  // compile.
  if constexpr (requires { message.set_sensor_width(inputs.sensor_width); }) {
    message.set_sensor_width(inputs.sensor_width);
    message.set_sensor_height(inputs.sensor_height);
  }
}

// For records whose whole input is the pattern and not a struct. Being more specialized, this
// template is chosen over the one above.
template <typename Message>
void FillInputs(zeruzeve::BayerPattern pattern, Message& message) {
  message.set_bayer_pattern(pattern);
}

// For its own input type a non-template overload wins over the generic template, whose field
// checks then do not run. A field added to these inputs has to be set here by hand.
void FillInputs(const CscFrameInputs& inputs, CscOnlineTranslatorInputs& message) {
  message.set_rgb2yuv_input_bit_depth(inputs.rgb2yuv_input_bit_depth);
  message.set_rgb2yuv_output_bit_depth(inputs.rgb2yuv_output_bit_depth);
  // 0 becomes U_FIRST and 1 becomes V_FIRST. Other values, such as 2, are recorded as invalid and
  // do not fail the record.
  message.set_yuv_format(inputs.yuv_format == 0   ? CscOnlineTranslatorInputs::U_FIRST
                         : inputs.yuv_format == 1 ? CscOnlineTranslatorInputs::V_FIRST
                                                  : CscOnlineTranslatorInputs::INVALID_YUV_DATA_FORMAT);
}

void FillInputs(const HqdnsFrameInputs& inputs, zeruzeve::HqdnsOnlineTranslatorInputs& message) {
  message.set_bayer_pattern(inputs.bayer_pattern);
  message.set_sensor_type(inputs.sensor_type);
  FillSize(inputs.image_resolution, message.mutable_image_resolution());
  message.set_digital_gain(inputs.digital_gain);
  // Without gains the field stays unset, so a reader can tell "none" from gains of zero.
  if (inputs.wb.has_value()) FillWbTuning(*inputs.wb, message.mutable_wb());
}

void FillInputs(const NfltrFrameInputs& inputs, zeruzeve::NfltrOnlineTranslatorInputs& message) {
  message.set_bayer_pattern(inputs.bayer_pattern);
  FillWbTuning(inputs.wb, message.mutable_wb());
}

void FillInputs(const Rect& region, LtmOnlineTranslatorInputs& message) {
  RectToRoi(region, message.mutable_ltm_roi());
}

void FillInputs(const std::vector<float>& gains, zeruzeve::ZtnrSharpenerOnlineTranslatorInputs& message) {
  // Add appends, so gains already in the message would stay in front of these.
  message.mutable_gtm_gain_lut()->Add(gains.begin(), gains.end());
}

// The tuning and the frame's values; so it is with most blocks.
template <typename Record, typename Message>
Status Fill(const Record& record, Message& message) {
  // A missing tuning ends the record here, before the frame's values are written.
  RETURN_IF_ERROR(CopyTuning(record.tuning_bundle, message.mutable_tuning()));
  // The overloads of FillInputs have to stay above this template. Those in the unnamed namespace
  // are found from where the template is defined, so one declared further down would be missed and
  // the generic version used.
  FillInputs(record.inputs, message);
  return OkStatus();
}

// The shading that was computed for the frame comes before the bundle's. Without either the values stand alone.
Status Fill(const LscOpaqueMetadata& record, zeruzeve::LscOnlineTranslatorInputs& message) {
  std::shared_ptr<const TuningBlock> block = record.lsc_tuning;
  // The bundle is asked only when the frame brought no block. If the frame's block yields no
  // tuning, the bundle's is not tried in its place.
  if (block == nullptr && record.tuning_bundle != nullptr) block = record.tuning_bundle->GetBlock("LscTuning");
  if (block != nullptr) {
    // Unlike CopyTuning, a block without a usable tuning is no error. The field stays unset, and
    // the sensor size below is still recorded.
    if (const auto* const tuning = IspLscTuningBlock::GetTuningProto(*block)) *message.mutable_tuning() = *tuning;
  }
  FillInputs(record.inputs, message);
  return OkStatus();
}

Status Fill(const LtmDeltaYOpaqueMetadata& record, LtmOnlineTranslatorInputs& message) {
  // Writes one field of the message that LtmOpaqueMetadata fills as well, since both records share
  // a key. Neither clears the message, so they can come in either order.
  return CopyTuning(record.tuning_bundle, message.mutable_delta_y_tuning());
}

Status Fill(const LtmGammaOpaqueMetadata& record, zeruzeve::LtmGammaOnlineTranslatorInputs& message) {
  // Two blocks are needed. If only the second is missing, the first has already been copied when
  // the error is returned.
  RETURN_IF_ERROR(CopyTuning(record.tuning_bundle, message.mutable_tuning()));
  return CopyTuning(record.tuning_bundle, message.mutable_gamma());
}

Status Fill(const StkOpaqueMetadata& record, zeruzeve::StkOnlineTranslatorInputs& message) {
  RETURN_IF_ERROR(CopyTuning(record.tuning_bundle, message.mutable_tuning()));
  RETURN_IF_ERROR(CopyTuning(record.tuning_bundle, message.mutable_rgb_yuv_conversion()));
  const StkFrameInputs& inputs = record.inputs;
  const auto fill_corner = [](Point corner, zeruzeve::Roi* roi) {
    // Only the corner is known, so both edges are the same and the region has no extent: a corner
    // at (4, 6) gives left 4 and width 0.
    RectToRoi({corner.x, corner.y, corner.x, corner.y}, roi);
  };
  FillSize(inputs.sensor_resolution, message.mutable_sensor_resolution());
  fill_corner(inputs.sensor_crop, message.mutable_sensor_crop());
  fill_corner(inputs.bayer_crop, message.mutable_bayer_crop());
  message.set_bds_scale_x(inputs.bds_scale_x);
  message.set_bds_scale_y(inputs.bds_scale_y);
  message.set_unit_scale_value(inputs.unit_scale_value);
  if (inputs.ccm.has_value()) FillCcmTuning(*inputs.ccm, message.mutable_ccm());
  return OkStatus();
}

// The four stages of the temporal denoising share a message.

template <typename Inputs, typename Stage>
void FillPyramidSizes(const Inputs& inputs, Stage& stage) {
  // Works for inputs and stages that use these three names; the gpyr, nmap and align stages do.
  // Merge has only the first of them and sets it itself.
  FillSize(inputs.gp_input_resolution, stage.mutable_gp_input_resolution());
  RectToRoi(inputs.pre_scaler_crop, stage.mutable_pre_scaler_crop());
  FillSize(inputs.pre_scaler_output_size, stage.mutable_pre_scaler_output_size());
}

template <typename Stage>
void FillConvergence(const std::optional<int32_t>& frame_count, Stage& stage) {
  // Splits the optional into a flag and a number. A count of 5 gives true and 5, a count of 0
  // gives true and 0, and no count gives false and -1, so 0 stays distinct from absent.
  stage.set_is_brightness_changing(frame_count.has_value());
  stage.set_brightness_converging_frame_count(frame_count.value_or(-1));
}

Status Fill(const ZtnrGpyrOpaqueMetadata& record, ZtnrOnlineTranslatorInputs& message) {
  // Copies no tuning, so this stage is recorded even when the bundle has no blocks.
  ZtnrOnlineTranslatorInputs::GpyrInput& stage = *message.mutable_gpyr();
  FillPyramidSizes(record.inputs, stage);
  stage.set_bayer_pattern(record.inputs.bayer_pattern);
  stage.set_ipp_bit_depth(record.inputs.ipp_bit_depth);
  return OkStatus();
}

Status Fill(const ZtnrNmapOpaqueMetadata& record, ZtnrOnlineTranslatorInputs& message) {
  const ZtnrNmapFrameInputs& inputs = record.inputs;
  // The tuning goes into the message that the stages share, not into the nmap part, and this is
  // the one stage that writes it. Without an nmap record the message has stages but no tuning.
  RETURN_IF_ERROR(CopyTuning(record.tuning_bundle, message.mutable_tuning()));
  ZtnrOnlineTranslatorInputs::NmapInput& stage = *message.mutable_nmap();
  if (inputs.ccm.has_value()) FillCcmTuning(*inputs.ccm, stage.mutable_ccm());
  // A failure here or at the conversion below ends the record with the earlier fields already set.
  // The gains, sizes and noise model are then absent.
  RETURN_IF_ERROR(CopyTuning(record.tuning_bundle, stage.mutable_gamma()));
  // Copied by value, so the message does not depend on the record's tables afterwards.
  if (inputs.lsc_tables != nullptr) *stage.mutable_lsc_tables() = *inputs.lsc_tables;
  if (inputs.wb.has_value()) FillWbTuning(*inputs.wb, stage.mutable_wb());
  RETURN_IF_ERROR(CopyTuning(record.tuning_bundle, stage.mutable_rgb2yuv()));
  stage.mutable_gtm_gain()->Add(inputs.gtm_gain.begin(), inputs.gtm_gain.end());
  FillPyramidSizes(inputs, stage);
  stage.mutable_noise_model()->Add(inputs.noise_model.begin(), inputs.noise_model.end());
  return OkStatus();
}

Status Fill(const ZtnrAlignOpaqueMetadata& record, ZtnrOnlineTranslatorInputs& message) {
  ZtnrOnlineTranslatorInputs::AlignInput& stage = *message.mutable_align();
  FillPyramidSizes(record.inputs, stage);
  FillConvergence(record.inputs.brightness_converging_frame_count, stage);
  // The field is written even without a vector, as a default Point, so its presence does not show
  // that motion was measured.
  FillPoint(record.inputs.global_motion_vector.value_or(Point()), stage.mutable_global_motion_vector());
  return OkStatus();
}

Status Fill(const ZtnrMergeOpaqueMetadata& record, ZtnrOnlineTranslatorInputs& message) {
  ZtnrOnlineTranslatorInputs::MergeInput& stage = *message.mutable_merge();
  stage.set_itp_out_bit_depth(record.inputs.itp_out_bit_depth);
  stage.set_ztnr_merge_out_bit_depth(record.inputs.ztnr_merge_out_bit_depth);
  FillSize(record.inputs.gp_input_resolution, stage.mutable_gp_input_resolution());
  FillConvergence(record.inputs.brightness_converging_frame_count, stage);
  return OkStatus();
}

struct TranslatorRow {
  std::string_view record_name;
  // Takes the base type so that differently typed records fit into one table. The metadata must
  // not be null; FillTranslatorMetadata checks that before the call.
  Status (*fill)(const OpaqueMetadata& metadata, TuningMetadata* holder);
};

// Makes a row from a record type and the message it fills. Overloads of Fill have to be declared
// above this, or the generic one would be chosen without a compile error.
template <typename Record, typename Message>
constexpr TranslatorRow Row() {
  // The lambda captures nothing, so it converts to the plain function pointer of the row and the
  // table can be constexpr.
  return {Record::kName, [](const OpaqueMetadata& metadata, TuningMetadata* holder) {
            // The cast to a reference throws std::bad_cast if the record was stored under another
            // type's name. Message likewise has to be the type held for this record's key.
            return Fill(dynamic_cast<const Record&>(metadata), *GetTuningMetadataProto<Message>(holder));
          }};
}

// A block that the bundle knows but that has no row here is answered with an unimplemented error.
// Records that share a message also need an entry in kSharedKeys.
constexpr TranslatorRow kTranslators[] = {
    Row<BlcOpaqueMetadata, zeruzeve::BlcOnlineTranslatorInputs>(),
    Row<ClutOpaqueMetadata, zeruzeve::ClutOnlineTranslatorInputs>(),
    Row<CscOpaqueMetadata, CscOnlineTranslatorInputs>(),
    Row<DisparityOpaqueMetadata, zeruzeve::DisparityOnlineTranslatorInputs>(),
    Row<DmscOpaqueMetadata, zeruzeve::DmscOnlineTranslatorInputs>(),
    Row<DpcOpaqueMetadata, zeruzeve::DpcOnlineTranslatorInputs>(),
    Row<EdgedetOpaqueMetadata, zeruzeve::EdgedetOnlineTranslatorInputs>(),
    Row<GammaOpaqueMetadata, zeruzeve::GammaOnlineTranslatorInputs>(),
    Row<ZtnrGpyrOpaqueMetadata, ZtnrOnlineTranslatorInputs>(),
    Row<ZtnrNmapOpaqueMetadata, ZtnrOnlineTranslatorInputs>(),
    Row<ZtnrAlignOpaqueMetadata, ZtnrOnlineTranslatorInputs>(),
    Row<ZtnrMergeOpaqueMetadata, ZtnrOnlineTranslatorInputs>(),
    Row<ZtnrSharpenerOpaqueMetadata, zeruzeve::ZtnrSharpenerOnlineTranslatorInputs>(),
    Row<HqdnsOpaqueMetadata, zeruzeve::HqdnsOnlineTranslatorInputs>(),
    Row<LscOpaqueMetadata, zeruzeve::LscOnlineTranslatorInputs>(),
    Row<LscStatsOpaqueMetadata, zeruzeve::LscStatsOnlineTranslatorInputs>(),
    Row<LtmOpaqueMetadata, LtmOnlineTranslatorInputs>(),
    Row<LtmDeltaYOpaqueMetadata, LtmOnlineTranslatorInputs>(),
    Row<LtmGammaOpaqueMetadata, zeruzeve::LtmGammaOnlineTranslatorInputs>(),
    Row<NfltrOpaqueMetadata, zeruzeve::NfltrOnlineTranslatorInputs>(),
    Row<NsmixOpaqueMetadata, zeruzeve::NsmixOnlineTranslatorInputs>(),
    Row<PrcOpaqueMetadata, zeruzeve::PrcOnlineTranslatorInputs>(),
    Row<SensorGammaOpaqueMetadata, zeruzeve::SensorGammaOnlineTranslatorInputs>(),
    Row<SharpOpaqueMetadata, zeruzeve::SharpOnlineTranslatorInputs>(),
    Row<SkindOpaqueMetadata, zeruzeve::SkindOnlineTranslatorInputs>(),
    Row<SnaddOpaqueMetadata, zeruzeve::SnaddOnlineTranslatorInputs>(),
    Row<StkOpaqueMetadata, zeruzeve::StkOnlineTranslatorInputs>(),
};

// Records that do not have a bundle message to themselves. The four stages lead to "ZtnrTuning",
// and the delta-Y record leads to the key of LtmOpaqueMetadata.
constexpr std::pair<std::string_view, std::string_view> kSharedKeys[] = {
    {ZtnrGpyrOpaqueMetadata::kName, "ZtnrTuning"},
    {ZtnrNmapOpaqueMetadata::kName, "ZtnrTuning"},
    {ZtnrAlignOpaqueMetadata::kName, "ZtnrTuning"},
    {ZtnrMergeOpaqueMetadata::kName, "ZtnrTuning"},
    {LtmDeltaYOpaqueMetadata::kName, LtmOpaqueMetadata::kName},
};

}  // namespace

std::string_view GetTranslatorInputsKey(std::string_view record_name) {
  const auto* const shared = absl::c_find_if(kSharedKeys, [&](const auto& row) { return row.first == record_name; });
  // A record that is not listed is its own key. The result then points into the argument, so the
  // caller has to keep that name alive while using it.
  return shared != std::end(kSharedKeys) ? shared->second : record_name;
}

Status FillTranslatorMetadata(std::string_view record_name, const OpaqueMetadata* metadata, TuningMetadata* holder) {
  const auto* const row =
      absl::c_find_if(kTranslators, [&](const TranslatorRow& row) { return row.record_name == record_name; });
  // Tested before the data, so an unknown name is reported as unimplemented even when its data is
  // null.
  if (row == std::end(kTranslators)) {
    return UnimplementedErrorBuilder() << "RuzCamDataDumpController::FillTranslatorMetadata for " << record_name
                                       << " is not implemented yet.";
  }
  if (metadata == nullptr) {
    // Cuts the name at "Tuning" for the message: "DmscTuning" gives "Dmsc" and so
    // "DmscOpaqueMetadata". A name without that word stays whole, as find returns npos. The Csc
    // record is named separately because its name does not follow from its block.
    const std::string_view block =
        record_name == CscOpaqueMetadata::kName ? "Csc" : record_name.substr(0, record_name.find("Tuning"));
    return InvalidArgumentErrorBuilder() << "RuzCamDataDumpController::FillTranslatorMetadata can't parse " << block
                                         << "OpaqueMetadata.";
  }
  return row->fill(*metadata, holder);
}

}  // namespace rezaz
