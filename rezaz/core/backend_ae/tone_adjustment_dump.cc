#include "rezaz/core/backend_ae/tone_adjustment_dump.h"

#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"

namespace rezaz {
namespace {

using CurveData = zeruzeve::LocalToneMappingDataV1;

void WriteCurve(const LocalToneMappingDataV1::Curve& curve, CurveData::Curve& message) {
  const LocalToneMappingDataV1::CurveDesc& desc = curve.GetDesc();
  message.mutable_desc()->set_sampling_type(desc.sampling_type == LocalToneMappingDataV1::SamplingType::kBinEdge
                                                ? CurveData::SAMPLING_TYPE_BIN_EDGE
                                                : CurveData::SAMPLING_TYPE_BIN_CENTER);
  message.mutable_desc()->set_num_entries(desc.num_entries);
  message.mutable_desc()->set_bytes_per_entry(desc.bytes_per_entry);
  if (curve.GetData() != nullptr) message.set_buffer(curve.GetData(), desc.GetBufferSize());
}

}  // namespace

std::shared_ptr<CamDataDumpMetadata> BuildToneAdjustmentDumpRecord(ToneAdjustmentMode mode,
                                                                   const ToneAdjustmentInput& input) {
  auto holder = std::make_shared<TuningMetadataHolder<zeruzeve::LtmToneAdjustmentControllerInputs>>(
      kToneAdjustmentDumpType, /*exposure=*/0);
  zeruzeve::LtmToneAdjustmentControllerInputs& message = holder->payload;
  if (mode == ToneAdjustmentMode::kOff) {
    message.set_driver_bypassed(true);
    return holder;
  }
  const auto& [color_space, profile] = input.tuning_stream_color;
  message.set_enable_tone_adjustment(true);
  if (input.ae_brightness != nullptr) message.set_normalized_brightness_value(input.ae_brightness->bv);
  message.set_f_number(input.f_number);
  message.set_min_iso(input.min_iso);
  message.set_hlg_mode(color_space.standard == rezaz_api::ColorSpace::Standard::kBt2020 &&
                       profile == rezaz_api::DynamicRangeProfile::kHlg10);
  message.set_enable_2d_interpolation(mode == ToneAdjustmentMode::kFromTuning);
  if (const auto& curve = input.ltm_data->post_global_tone_curve(); !curve.IsEmpty()) {
    WriteCurve(curve, *message.mutable_post_curve());
  }
  return holder;
}

}  // namespace rezaz
