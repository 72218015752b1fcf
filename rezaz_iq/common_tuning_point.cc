#include "rezaz_iq/common_tuning_point.h"

namespace rezaz {
namespace {

using rezaz_api::ColorSpace;
using rezaz_api::DynamicRangeProfile;

UseCase ForOrdinaryPipeline(const UseCase& from, rezaz_api::StreamMode stream_mode, bool reprocessing) {
  return UseCase(stream_mode, from.torch_enabled(), from.dezori_enabled(), from.dusk_vision_enabled(),
                 from.is_camera_app_zir_or_face_auth(), from.color_space(), from.dynamic_range_profile(),
                 from.face_auth_use_case(), from.vuzivaz64_enabled(), from.video_bokeh_enabled(), from.devoza_enabled(),
                 reprocessing, /*is_for_rawish_pipeline=*/false);
}

}  // namespace

std::unique_ptr<TuningPoint> CommonTuningPoint::CloneForReprocessing() const {
  return CloneWith(ForOrdinaryPipeline(use_case_, use_case_.stream_mode(), /*reprocessing=*/true));
}

std::unique_ptr<TuningPoint> CommonTuningPoint::CloneAsStandardDynamicRange() const {
  if (use_case_.dynamic_range_profile() == DynamicRangeProfile::kStandard) return Clone();
  constexpr ColorSpace kBt709 = {ColorSpace::Standard::kBt709, ColorSpace::Transfer::kSmpte170M,
                                 ColorSpace::Range::kFull};
  return CloneWith(UseCase(use_case_.stream_mode(), use_case_.torch_enabled(), use_case_.dezori_enabled(),
                           use_case_.dusk_vision_enabled(), use_case_.is_camera_app_zir_or_face_auth(), kBt709,
                           DynamicRangeProfile::kStandard, FaceAuthSessionType::kNone, /*vuzivaz64_enabled=*/false,
                           /*video_bokeh_enabled=*/false, /*devoza_enabled=*/false, /*reprocessing_enabled=*/false,
                           /*is_for_rawish_pipeline=*/false));
}

std::unique_ptr<TuningPoint> CommonTuningPoint::CloneWithStreamMode(rezaz_api::StreamMode stream_mode) const {
  return CloneWith(ForOrdinaryPipeline(use_case_, stream_mode, use_case_.reprocessing_enabled()));
}

std::unique_ptr<TuningPoint> CommonTuningPoint::CloneWith(const UseCase& use_case) const {
  return std::make_unique<CommonTuningPoint>(use_case, sensor_state_, coordinates_, stream_info_, frame_number_);
}

}  // namespace rezaz
