/*
 * Copies the metadata of camera stages into protocol buffer messages for a dump. Each public Fill
 * function takes one kind of metadata and writes into a message owned by the caller, using the
 * small helpers for rectangles, sizes, curves and register fields. Repeated fields are appended
 * to, so filling the same message twice doubles their entries. Missing optional data mostly leaves
 * fields unset and still gives OK, while lists that do not match and failed waits come back as
 * errors.
 */
#include "rezaz_iq/cam_data_dump/cam_data_dump_utils.h"

#include <cstring>
#include <span>
#include <string_view>

#include "platform/android/utils.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz_iq/controller/tuning_proto_conversions.h"
#include "rezaz_iq/z3_shared/isp_lsc_tuning_block.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"

namespace rezaz {
namespace {

constexpr Duration kFaceDetectionLimit = Milliseconds(66);
constexpr std::string_view kTrsrScalerName = "tovu-zse";

// Quad Bayer is tested first because such a sensor may also have one of the ordinary filter
// arrangements. The comparison with kRggb relies on the Bayer arrangements coming first in the
// enum, so a new value placed before it would count as Bayer.
zeruzeve::SensorType GetSensorType(const SensorConfigMetadata& metadata) {
  if (metadata.post_process == rezaz_api::kPostProcessQuadBayer) return zeruzeve::SENSOR_TYPE_QUAD_BAYER;
  if (metadata.color_filter_arrangement <= ColorFilterArrangement::kRggb) return zeruzeve::SENSOR_TYPE_BAYER;
  return metadata.color_filter_arrangement == ColorFilterArrangement::kMono ? zeruzeve::SENSOR_TYPE_MONO
                                                                            : zeruzeve::INVALID_SENSOR_TYPE;
}

// The format is carried over by number, so both sides have to number the formats alike.
void FillScalerMode(const Rect& crop, Size output_size, int32_t format, zeruzeve::ScalerMode* mode) {
  RectToRoi(crop, mode->mutable_crop());
  FillSize(output_size, mode->mutable_output_resolution());
  mode->set_yuv_format(static_cast<zeruzeve::YuvDataFormat>(format));
}

// Callers index crops, sizes and formats with one index, which holds only when the three lists are
// equally long. Two crops with two sizes but one format give an invalid argument error. Three
// empty lists pass.
Status CheckLists(const ScalerSettingMetadata& metadata) {
  const size_t count = metadata.crops.size();
  if (count != metadata.output_sizes.size()) {
    return InvalidArgumentErrorBuilder() << "crops.size()=" << count
                                         << ", output_resolutions.size()=" << metadata.output_sizes.size()
                                         << ": Each crop should have a matching output_resolution.";
  }
  if (count != metadata.formats.size()) {
    return InvalidArgumentErrorBuilder() << "crops.size()=" << count
                                         << ", yuv_formats.size()=" << metadata.formats.size()
                                         << ": Each crop should have a matching yuv_format.";
  }
  return OkStatus();
}

// Adds behind what the field already holds instead of replacing it.
template <typename Values, typename Field>
void Append(const Values& values, Field* field) {
  field->Add(std::begin(values), std::end(values));
}

// Registers, cut to their width.
template <typename Values>
void AppendBits(const Values& values, int width, google::protobuf::RepeatedField<uint32_t>* field) {
  // The width has to stay below 32, as a shift by the full width of the type is undefined. At
  // width 16, 0x12345 becomes 0x2345.
  for (const uint32_t value : values) field->Add(value & ((1u << width) - 1));
}

// Keeps the low bits and drops the rest: 0x1F at width 4 gives 15. The widths used here reach 16
// at most, so the result is never negative.
int32_t Bits(uint32_t value, int width) { return static_cast<int32_t>(value & ((1u << width) - 1)); }

void AppendCurve(const LocalToneMappingDataV1::Curve& curve, zeruzeve::LtmCurve* proto) {
  // A curve without data adds nothing, and its data field is left alone.
  if (const auto* const values = static_cast<const float*>(curve.GetData())) {
    proto->mutable_data()->Add(values, values + curve.GetDesc().num_entries);
  }
}

// One value goes into the field for single values, several into the array.
template <typename Value, typename Stored, typename Array>
void StoreItem(const MurNodeDataMetadata::Item& item, zeruzeve::MurNodeData& data,
               void (zeruzeve::MurNodeData::*set_one)(Stored), Array* (zeruzeve::MurNodeData::*mutable_array)()) {
  // Copies the bytes because the buffer need not be aligned for Value. The item must hold at least
  // count times sizeof(Value) bytes.
  const auto read = [&](uint64_t index) {
    Value value;
    std::memcpy(&value, item.values.data() + index * sizeof(Value), sizeof(Value));
    return static_cast<Stored>(value);
  };
  // A count of 0 would end below as an empty array, so FillMurNodeData drops such items before
  // they get here.
  if (item.count == 1) return (data.*set_one)(read(0));
  Array* const array = (data.*mutable_array)();
  for (uint64_t index = 0; index < item.count; ++index) array->add_values(read(index));
}

void StoreItem(const MurNodeDataMetadata::Item& item, zeruzeve::MurNodeData& data) {
  using Data = zeruzeve::MurNodeData;
  // The case picks the type in which the bytes are read, and the setters pick the type in which
  // they are stored. Types without a field of their own use a related one: bytes and Uint16 go to
  // uint32, Int16 goes to int32.
  switch (item.type) {
    case MetadataType::Byte:
      return StoreItem<uint8_t>(item, data, &Data::set_uint32_value, &Data::mutable_uint32_array);
    case MetadataType::Int32: return StoreItem<int32_t>(item, data, &Data::set_int32_value, &Data::mutable_int32_array);
    case MetadataType::Float: return StoreItem<float>(item, data, &Data::set_float_value, &Data::mutable_float_array);
    case MetadataType::Int64: return StoreItem<int64_t>(item, data, &Data::set_int64_value, &Data::mutable_int64_array);
    // Stored as float, so digits beyond float precision are lost in the dump.
    case MetadataType::Double: return StoreItem<double>(item, data, &Data::set_float_value, &Data::mutable_float_array);
    case MetadataType::Uint32:
      return StoreItem<uint32_t>(item, data, &Data::set_uint32_value, &Data::mutable_uint32_array);
    case MetadataType::Uint64:
      return StoreItem<uint64_t>(item, data, &Data::set_uint64_value, &Data::mutable_uint64_array);
    // Read as a byte and then converted, so any value but 0 becomes true. Copying such a byte
    // straight into a bool would be undefined for values other than 0 and 1.
    case MetadataType::Bool: return StoreItem<uint8_t>(item, data, &Data::set_bool_value, &Data::mutable_bool_array);
    case MetadataType::Uint16:
      return StoreItem<uint16_t>(item, data, &Data::set_uint32_value, &Data::mutable_uint32_array);
    case MetadataType::Int16: return StoreItem<int16_t>(item, data, &Data::set_int32_value, &Data::mutable_int32_array);
    // The caller has already written tag and count, so the dump keeps an entry without a value.
    default: LOG(ERROR) << "Unsupported data type " << static_cast<int>(item.type) << " for tag " << item.tag;
  }
}

void FillFace(const rezaz_api::DetectedFace& face, zeruzeve::FaceDetectionNodeOutput* proto) {
  const auto truncate = [](float value) { return SaturatingCast<int32_t>(value); };
  proto->set_id(face.id);
  zeruzeve::Roi* const rectangle = proto->mutable_face_rectangle();
  rectangle->set_left(truncate(face.rectangle.left()));
  rectangle->set_top(truncate(face.rectangle.top()));
  // Subtracted as floats and converted once. With edges at 10.6 and 20.4 the width comes from 9.8,
  // not from the difference of two converted edges.
  rectangle->set_width(truncate(face.rectangle.right() - face.rectangle.left()));
  rectangle->set_height(truncate(face.rectangle.bottom() - face.rectangle.top()));
  proto->set_score(face.score);
  proto->set_pan(face.pan);
  for (const auto& landmark : face.landmarks) {
    zeruzeve::FaceLandmarks* const added = proto->add_face_landmarks();
    added->set_x(landmark.x);
    added->set_y(landmark.y);
    added->set_z(landmark.z);
  }
  for (const auto& attribute : face.attributes) {
    zeruzeve::FaceAttribute* const added = proto->add_face_attributes();
    // Only an age carries a value. A non-human attribute has just its type and confidence, and one
    // of another type is still added, with the confidence alone.
    if (attribute.type == rezaz_api::FaceAttributeType::kAge) {
      added->set_type(zeruzeve::FaceAttribute::AGE);
      added->set_value(attribute.value);
    } else if (attribute.type == rezaz_api::FaceAttributeType::kNonHuman) {
      added->set_type(zeruzeve::FaceAttribute::NON_HUMAN);
    }
    added->set_confidence(attribute.confidence);
  }
}

}  // namespace

// Expects a fresh message. An edge at 0 is not written, so a left edge of 8 from an earlier use
// would survive a rectangle that starts at 0. Width and height are written even when they are 0.
void RectToRoi(const Rect& rect, zeruzeve::Roi* roi) {
  if (rect.left() != 0) roi->set_left(rect.left());
  if (rect.top() != 0) roi->set_top(rect.top());
  roi->set_width(rect.width());
  roi->set_height(rect.height());
}

void FillSize(Size size, zeruzeve::ImageResolution* resolution) {
  resolution->set_width(size.width);
  resolution->set_height(size.height);
}

void FillPoint(Point point, zeruzeve::Point* proto) {
  proto->set_x(point.x);
  proto->set_y(point.y);
}

// The gains keep the order of the array, which FillAwbOfflineInputs builds as red, even green, odd
// green and blue.
void FillWbTuning(const WhiteBalanceGainArray& gains, zeruzeve::brackenfold::WbTuning* tuning) {
  tuning->set_enable(true);
  Append(gains, tuning->mutable_dynamic_param()->mutable_wb_gains());
}

void FillCcmTuning(const ColorMatrixArray& matrix, zeruzeve::brackenfold::CcmTuning* tuning) {
  tuning->set_enable(true);
  Append(matrix, tuning->mutable_dynamic_param()->mutable_ccm_gains());
}

Status FillTuningPoint(const TuningPointOpaqueMetadata& metadata, zeruzeve::TuningPoint* proto) {
  // Without a tuning point the coordinates stay unset, but the use cases below are still filled.
  if (metadata.tuning_point != nullptr) {
    FillLevelCoordinatesProto(metadata.tuning_point->GetCoordinates(), proto->mutable_level_coordinates());
  }
  // The use cases arrive as serialized messages and are unpacked here, so the dump shows their
  // fields and not raw bytes. Parsing replaces what the target held.
  proto->mutable_tuning_usecase()->ParseFromString(metadata.tuning_usecase);
  proto->mutable_selected_tuning_usecase()->ParseFromString(metadata.selected_tuning_usecase);
  return OkStatus();
}

Status FillSensorConfig(const SensorConfigMetadata& metadata, zeruzeve::SensorConfig* proto) {
  // A monochrome sensor has none.
  if (metadata.color_filter_arrangement <= ColorFilterArrangement::kRggb) {
    // Comes before the first write, so an arrangement that cannot be converted returns its error
    // with the message unchanged.
    ASSIGN_OR_RETURN(const auto pattern, ColorFilterArrangementToBayerPattern(metadata.color_filter_arrangement));
    proto->set_bayer_pattern(pattern);
  }
  proto->set_sensor_width(metadata.size.width);
  proto->set_sensor_height(metadata.size.height);
  proto->set_bit_depth(metadata.bit_depth);
  proto->set_sensor_type(GetSensorType(metadata));
  proto->set_zavav_enable(metadata.zavav_enable);
  // Relies on kTripleExposure being the last mode with a counterpart. A higher value is logged and
  // left out, and the rest of the configuration is still filled.
  if (metadata.exposure_mode <= rezaz_api::ExposureMode::kTripleExposure) {
    proto->set_exposure_mode(static_cast<uint32_t>(metadata.exposure_mode));
  } else {
    LOG(WARNING) << "Couldn't find a mapping from rezaz_api::ExposureMode with value "
                 << static_cast<uint32_t>(metadata.exposure_mode) << " to zeruzeve::ExposureMode";
  }
  proto->set_sensor_analog_gain_high_precision(metadata.analog_gain);
  proto->set_sensor_digital_gain_high_precision(metadata.digital_gain);
  return OkStatus();
}

Status FillSensorOutput(const SensorOutputMetadata& metadata, zeruzeve::SensorOutput* proto) {
  // The dump counts one higher than the metadata: exposure type 0 is stored as 1.
  proto->set_exposure_type(metadata.exposure_type + 1);
  return OkStatus();
}

// Both the color matrix and the gains are marked as enabled, whatever their values.
Status FillAwbOfflineInputs(const AwbDumpSummary& metadata, zeruzeve::OfflineInputs* proto) {
  const WhiteBalanceConfig& gains = metadata.gains;
  FillCcmTuning(metadata.color_correction.matrix, proto->mutable_ccm());
  FillWbTuning({gains.r, gains.g_even, gains.g_odd, gains.b}, proto->mutable_wb());
  return OkStatus();
}

Status FillPreScalerMode(const ScalerSettingMetadata& metadata, zeruzeve::OfflineInputs* proto) {
  // After this check a first crop guarantees a first size and a first format as well.
  RETURN_IF_ERROR(CheckLists(metadata));
  // Having no crops is not an error, and the mode then stays unset. Of several crops only the
  // first is recorded.
  if (metadata.crops.empty()) return OkStatus();
  FillScalerMode(metadata.crops[0], metadata.output_sizes[0], metadata.formats[0], proto->mutable_pre_scaler_mode());
  return OkStatus();
}

Status FillFinalScalerSetting(const ScalerSettingMetadata& metadata, zeruzeve::OfflineInputs* proto) {
  // Has to precede the add below, or lists that do not match would leave a half-filled setting in
  // the message.
  RETURN_IF_ERROR(CheckLists(metadata));
  // The name decides twice: which list gets the setting, and which field of it takes the up-scaler
  // mode.
  const bool has_trsr = metadata.name == kTrsrScalerName;
  zeruzeve::ScalerSetting* const setting = has_trsr ? proto->add_zse_settings() : proto->add_scaler_settings();
  RectToRoi(metadata.roi, setting->mutable_requested_roi());
  // One mode per crop, in the order of the lists. Without crops the setting still gets its region
  // and the up-scaler mode.
  for (size_t i = 0; i < metadata.crops.size(); ++i) {
    FillScalerMode(metadata.crops[i], metadata.output_sizes[i], metadata.formats[i], setting->add_scaler_modes());
  }
  // The up-scaler has a single format, that of its input, whereas the modes above each have their
  // own.
  FillScalerMode(metadata.up_scaler_crop, metadata.up_scaler_output_size, metadata.input_format,
                 has_trsr ? setting->mutable_trsr_mode() : setting->mutable_djag_mode());
  return OkStatus();
}

Status FillLtmItpOutputs(const LtmItpOutputMetadata& metadata, zeruzeve::OnlineTranslatorOutputs* proto) {
  const LtmRegisters& r = metadata.registers;
  const LtmToneColorRegisters& f = metadata.tone_color;
  // The fields of both register sets go into this one message. Each is cut to the width given
  // beside it, so stray upper bits of a register word do not reach the dump.
  zeruzeve::LtmOutputsV1& out = *proto->mutable_ltm()->mutable_outputs_v1();
  out.set_bypass(Bits(r.ltm_bypass, 1));
  out.set_bypass_slice_affine_grid(Bits(r.ltm_bypass_slice_affine_grid, 1));
  out.set_bypass_sat_ctrl(Bits(r.ltm_bypass_sat_ctrl, 1));
  out.set_trans_slope_frac_bit(Bits(r.ltm_trans_slope_frac_bit, 4));
  out.set_trans_bias_bit_adjust(Bits(r.ltm_trans_bias_bit_adjust, 2));
  out.set_slcgrid_start_x_pos(Bits(r.ltm_slcgrid_start_x_pos, 12));
  out.set_slcgrid_start_y_pos(Bits(r.ltm_slcgrid_start_y_pos, 12));
  out.set_slcgrid_grid_depth(Bits(r.ltm_slcgrid_grid_depth, 4));
  out.set_slcgrid_grid_width(Bits(r.ltm_slcgrid_grid_width, 5));
  out.set_slcgrid_grid_height(Bits(r.ltm_slcgrid_grid_height, 5));
  out.set_slcgrid_grid_x_scale(Bits(r.ltm_slcgrid_grid_x_scale, 16));
  out.set_slcgrid_grid_x_scale_half(Bits(r.ltm_slcgrid_grid_x_scale_half, 16));
  out.set_slcgrid_grid_y_scale(Bits(r.ltm_slcgrid_grid_y_scale, 16));
  out.set_slcgrid_grid_y_scale_half(Bits(r.ltm_slcgrid_grid_y_scale_half, 16));
  // Comes from the metadata itself and not from a register, so it is not masked.
  out.set_slcgrid_lut_use_setb(metadata.uses_second_grid);
  AppendBits(r.ltm_gmap_lut, 16, out.mutable_gmap_lut());
  // Each word packs two signed 16-bit entries, the low half first, so the grid has twice as many
  // entries as the table has words.
  for (const uint32_t word : r.ltm_slcgrid_lut) {
    for (const uint32_t half : {word & 0xFFFF, word >> 16}) {
      // The cast through int16_t extends the sign before the value is stored as unsigned. The word
      // 0xFFFF0001 gives 1 and then 0xFFFFFFFF, which reads as -1 when taken as signed.
      out.add_bilateral_grid(static_cast<uint32_t>(int32_t{static_cast<int16_t>(half)}));
    }
  }
  out.set_lumacalc_lightness_weight(Bits(f.ltm_lumacalc_lightness_weight, 9));
  out.set_lumacalc_gray_weight(Bits(f.ltm_lumacalc_gray_weight, 9));
  out.set_lumacalc_rgby_coeff_r(Bits(f.ltm_lumacalc_rgby_coeff_r, 12));
  out.set_lumacalc_rgby_coeff_g(Bits(f.ltm_lumacalc_rgby_coeff_g, 12));
  out.set_lumacalc_rgby_coeff_b(Bits(f.ltm_lumacalc_rgby_coeff_b, 12));
  out.set_crecon_input_luma_thres(Bits(f.ltm_crecon_input_luma_thres, 14));
  out.set_toneadj_use_output_luma(Bits(f.ltm_toneadj_use_output_luma, 1));
  AppendBits(f.ltm_trans_scale_lut, 16, out.mutable_trans_scale_lut());
  AppendBits(f.ltm_toneadj_lut, 16, out.mutable_toneadj_lut());
  AppendBits(f.ltm_crecon_luma_lut, 16, out.mutable_crecon_luma_lut());
  AppendBits(f.ltm_crecon_satctrl_lut, 16, out.mutable_crecon_satctrl_lut());
  AppendBits(f.ltm_crecon_gain_lut, 16, out.mutable_crecon_gain_lut());
  return OkStatus();
}

Status FillLtmZ3aaOutputs(const Z3aaGtmOutputMetadata& metadata, zeruzeve::OnlineTranslatorOutputs* proto) {
  zeruzeve::LtmFeOutputsV1& out = *proto->mutable_ltm()->mutable_fe_outputs_v1();
  out.set_shadow_lut(metadata.shadow_lut);
  out.set_sw_gtm_params_base(metadata.sw_gtm_params_base);
  out.set_sw_gtm_enable(metadata.sw_gtm_enable);
  for (const uint16_t entry : metadata.lut.entries) {  // the table's bytes
    // The low byte goes first: 0x1234 becomes 0x34 and then 0x12. The list is therefore twice as
    // long as the table.
    out.add_gtm_lut_values(entry & 0xFF);
    out.add_gtm_lut_values(entry >> 8);
  }
  return OkStatus();
}

Status FillLtmControllerOutputs(const LtmControllerOutputMetadata& metadata, zeruzeve::RezazControllerOutputs* proto) {
  // Created before the test for null, so a dump without tone mapping data still contains an empty
  // message here.
  zeruzeve::LtmControllerOutputs& ltm = *proto->mutable_ltm();
  if (metadata.data == nullptr) return OkStatus();
  const LocalToneMappingDataV1::Grid& grid = metadata.data->grid();
  const LocalToneMappingDataV1::GridDesc& desc = grid.GetDesc();
  Append(desc.sizes, ltm.mutable_grid()->mutable_sizes());
  Append(desc.strides, ltm.mutable_grid()->mutable_strides());
  const auto* const entries = static_cast<const android::half*>(grid.GetData());
  // Only half floats are understood. A buffer of 4096 bytes with 2 bytes per entry holds 2048
  // values. With another entry size the count is 0, and the dump has sizes and strides but no
  // data.
  const int32_t count = desc.bytes_per_entry == sizeof(android::half) ? desc.GetBufferSize() / desc.bytes_per_entry : 0;
  for (int32_t i = 0; i < count && entries != nullptr; ++i) ltm.mutable_grid()->add_data(entries[i]);
  AppendCurve(metadata.data->guide_curve(), ltm.mutable_guide_curve());
  // The guide curve above gets a message even when it has no data, while this one appears only if
  // the curve is not empty.
  if (const auto& curve = metadata.data->post_global_tone_curve(); !curve.IsEmpty()) {
    AppendCurve(curve, ltm.mutable_post_global_tone_curve());
  }
  return OkStatus();
}

Status FillDavadControllerInputs(const DavadControllerInputMetadata& metadata, zeruzeve::RezazControllerInputs* proto) {
  zeruzeve::DavadControllerInputs& davad = *proto->mutable_davad();
  // Shading correction is optional, so null leaves the field unset. Tuning that is present must
  // have a record that GetTuningProto can return as this type, or the CHECK ends the process.
  if (metadata.lsc_tuning != nullptr) {
    const auto* const tuning = IspLscTuningBlock::GetTuningProto(*metadata.lsc_tuning);
    CHECK(tuning != nullptr) << "the shading correction records a " << metadata.lsc_tuning->GetTypeName();
    *davad.mutable_lsc_tuning() = *tuning;
  }
  const Size image = metadata.sensor_roi.image_size();
  // The image size of the sensor region goes into the outer message and only its crop into
  // sensor_roi. The pixel array keeps its size and crop together in one message of its own.
  davad.set_image_width(image.width);
  davad.set_image_height(image.height);
  RectToRoi(metadata.sensor_roi.crop_rect(), davad.mutable_sensor_roi());
  const Size pixel_array = metadata.pixel_array_roi.image_size();
  davad.mutable_pixel_array_roi()->set_image_width(pixel_array.width);
  davad.mutable_pixel_array_roi()->set_image_height(pixel_array.height);
  RectToRoi(metadata.pixel_array_roi.crop_rect(), davad.mutable_pixel_array_roi()->mutable_crop_roi());
  return OkStatus();
}

Status FillMurNodeData(const MurNodeDataMetadata& metadata, zeruzeve::EisMurNodeData* proto) {
  proto->set_is_kx402_cam(true);
  // A call fills one side only, so inputs and outputs need one call each, with metadata of their
  // own.
  auto* const list = metadata.is_input ? proto->mutable_eis_mur_node_inputs() : proto->mutable_eis_mur_node_outputs();
  for (const MurNodeDataMetadata::Item& item : metadata.items) {
    // An item without data is logged and skipped, and the items after it are still stored. The
    // result stays OK.
    if (item.count == 0) {
      LOG(ERROR) << "Unexpected zero data units, " << (metadata.is_input ? " input tag:" : " output tag:") << item.tag;
      continue;
    }
    zeruzeve::MurNodeData* const data = list->Add();
    data->set_camera_metadata_tag_id(item.tag);
    // Written before the value, so the count is known even for an item whose type is not
    // supported.
    data->set_data_units(static_cast<uint32_t>(item.count));
    StoreItem(item, *data);
  }
  return OkStatus();
}

Status FillFaceDetectionData(const FaceDetectionOutputMetadata& metadata, zeruzeve::FaceDetectionData* proto) {
  // No face detection result is a normal case and leaves the message empty.
  if (metadata.faces == nullptr) return OkStatus();
  // Blocks the caller until the faces are ready or the limit has passed. They must not be read
  // earlier, because the detector may still be writing them.
  const FenceState done = metadata.faces->WaitForDone(Stretched(kFaceDetectionLimit));
  // No value means that the wait ran out, while a value that is not OK means that the detection
  // ended with an error. In both cases no face is added.
  if (!done.has_value()) return InternalErrorBuilder() << "Face detect data timeout after " << kFaceDetectionLimit;
  if (!done->ok()) return InternalErrorBuilder() << "Face detect data fence returned " << *done;
  for (const rezaz_api::DetectedFace& face : metadata.faces->face_data()) FillFace(face, proto->add_fd_node_outputs());
  return OkStatus();
}

}  // namespace rezaz
