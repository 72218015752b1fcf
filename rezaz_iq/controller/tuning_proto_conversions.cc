/*
 * Copies tuning coordinates into their message and back, and use cases and stream infos into
 * theirs. The coordinates go through one table of member pointers that both directions walk, so an
 * axis listed there cannot be written and then forgotten on the way back. The frame count is
 * handled beside the table, as its type differs between the two sides. Enums are carried over by
 * their numbers.
 */
#include "rezaz_iq/controller/tuning_proto_conversions.h"

#include "rezaz/api/image/usage.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz_iq/tuning_sensor_state.h"
#include "rezaz_iq/z3_shared/protos/camera_state.pb.h"
#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"
#include "rezaz_iq/z3_shared/protos/usecase.pb.h"

namespace rezaz {
namespace {

using Proto = zeruzeve::LevelCoordinates;

// The accessors must take and return exactly float, since member pointers do not convert: a
// message field of another type does not compile in the table.
struct Axis {
  float TuningCoordinates::* member;
  float (Proto::*get)() const;
  void (Proto::*set)(float);
};

// Relies on the member and the message's field having the same name.
#define REZAZ_AXIS(name) {&TuningCoordinates::name, &Proto::name, &Proto::set_##name}
// All but the frame count, which is an integer here and a float there.
constexpr Axis kAxes[] = {
    REZAZ_AXIS(led_influence),
    REZAZ_AXIS(cct),
    REZAZ_AXIS(bv),
    REZAZ_AXIS(real_gain),
    REZAZ_AXIS(exp_ratio),
    REZAZ_AXIS(mired_cct),
    REZAZ_AXIS(scaler_ratio),
    REZAZ_AXIS(pre_scaler_ratio),
    REZAZ_AXIS(exposure_time_msecs),
    REZAZ_AXIS(drc_gain),
    REZAZ_AXIS(dark_boost),
    REZAZ_AXIS(portrait_gain),
    REZAZ_AXIS(ltm_digital_gain),
    REZAZ_AXIS(lens_position),
    REZAZ_AXIS(zavav_ratio),
    REZAZ_AXIS(sensor_junction_temperature),
    REZAZ_AXIS(device_skin_temperature),
    REZAZ_AXIS(color_checker_scene_confidence),
    REZAZ_AXIS(amberlyn_value),
    REZAZ_AXIS(inv_scaler_ratio),
    REZAZ_AXIS(inv_pre_scaler_ratio),
    REZAZ_AXIS(pyramid_level),
    REZAZ_AXIS(snapshot_stage),
};
#undef REZAZ_AXIS

}  // namespace

void FillLevelCoordinatesProto(const TuningCoordinates& coordinates, Proto* proto) {
  for (const Axis& axis : kAxes) (proto->*axis.set)(coordinates.*axis.member);
  // A float holds every whole number only up to 16777216, so a count of 16777217 arrives as
  // 16777216.
  proto->set_frame_count(coordinates.frame_count);
}

TuningCoordinates FromLevelCoordinatesProto(const Proto& proto) {
  // A plain cast of a float beyond the integer's range is undefined. This one stops at the limits,
  // so 3e9 becomes 2147483647.
  TuningCoordinates coordinates = {.frame_count = SaturatingCast<int32_t>(proto.frame_count())};
  for (const Axis& axis : kAxes) coordinates.*axis.member = (proto.*axis.get)();
  return coordinates;
}

void ToUseCaseProto(const UseCase& use_case, zeruzeve::UseCase* proto) {
  // A mode beyond kRawish ends the process here, before the message is touched.
  CHECK(use_case.stream_mode() <= rezaz_api::StreamMode::kRawish)
      << "Invalid stream mode: " << static_cast<uint32_t>(use_case.stream_mode());
  proto->set_stream_mode(static_cast<zeruzeve::StreamMode>(use_case.stream_mode()));
  zeruzeve::ColorSpace& color_space = *proto->mutable_color_space();
  // These casts keep the number, so a value added to an enum on one side needs the same number on
  // the other.
  color_space.set_standard(static_cast<zeruzeve::ColorSpace::Standard>(use_case.color_space().standard));
  color_space.set_transfer(static_cast<zeruzeve::ColorSpace::Transfer>(use_case.color_space().transfer));
  color_space.set_range(static_cast<zeruzeve::ColorSpace::Range>(use_case.color_space().range));
  proto->set_dynamic_range_profile(static_cast<zeruzeve::DynamicRangeProfile>(use_case.dynamic_range_profile()));
  proto->set_face_auth_use_case(static_cast<zeruzeve::FaceAuthSessionType>(use_case.face_auth_use_case()));
  proto->set_torch_enabled(use_case.torch_enabled());
  proto->set_dezori_enabled(use_case.dezori_enabled());
  proto->set_dusk_vision_enabled(use_case.dusk_vision_enabled());
  proto->set_is_camera_app_zir_or_face_auth(use_case.is_camera_app_zir_or_face_auth());
  proto->set_vuzivaz64_enabled(use_case.vuzivaz64_enabled());
  proto->set_video_bokeh_enabled(use_case.video_bokeh_enabled());
  proto->set_devoza_enabled(use_case.devoza_enabled());
  proto->set_reprocessing_enabled(use_case.reprocessing_enabled());
  proto->set_is_for_rawish_pipeline(use_case.is_for_rawish_pipeline());
}

void ToStreamInfoProto(const TuningStreamInfo& stream_info, zeruzeve::StreamInfo* proto) {
  proto->set_hal_pixel_format(stream_info.hal_pixel_format);
  // Asking for the mutable size creates the submessage, so a size of 0 by 0 is present rather than
  // unset.
  proto->mutable_stream_size()->set_width(stream_info.size.width);
  proto->mutable_stream_size()->set_height(stream_info.size.height);
  proto->set_usage(GrallocUsageToString(stream_info.usage));
}

}  // namespace rezaz
