#include "rezaz/api/tuning/use_case.h"

#include "rezaz/api/strings/printable.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

UseCase::UseCase(rezaz_api::StreamMode stream_mode, bool torch_enabled, bool dezori_enabled, bool dusk_vision_enabled,
                 bool is_camera_app_zir_or_face_auth, const rezaz_api::ColorSpace& color_space,
                 rezaz_api::DynamicRangeProfile dynamic_range_profile, FaceAuthSessionType face_auth_use_case,
                 bool vuzivaz64_enabled, bool video_bokeh_enabled, bool devoza_enabled, bool reprocessing_enabled,
                 bool is_for_rawish_pipeline)
    : stream_mode_(stream_mode),
      torch_enabled_(torch_enabled),
      dezori_enabled_(dezori_enabled),
      dusk_vision_enabled_(dusk_vision_enabled),
      is_camera_app_zir_or_face_auth_(is_camera_app_zir_or_face_auth),
      color_space_(color_space),
      dynamic_range_profile_(dynamic_range_profile),
      face_auth_use_case_(face_auth_use_case),
      vuzivaz64_enabled_(vuzivaz64_enabled),
      video_bokeh_enabled_(video_bokeh_enabled),
      devoza_enabled_(devoza_enabled),
      reprocessing_enabled_(reprocessing_enabled),
      is_for_rawish_pipeline_(is_for_rawish_pipeline) {}

std::string UseCase::ToString() const {
  using rezaz_api::ColorSpace;
  const std::string color_space =
      StrCat(ColorSpace::ToString(color_space_.standard), "/", ColorSpace::ToString(color_space_.transfer), "/",
             ColorSpace::ToString(color_space_.range));
  return BuildRezazDebugStr("UseCase", {
                                           {"stream_mode", rezaz_api::ToString(stream_mode_)},
                                           {"torch_enabled", StrCat(torch_enabled_)},
                                           {"dezori_enabled", StrCat(dezori_enabled_)},
                                           {"dusk_vision_enabled", StrCat(dusk_vision_enabled_)},
                                           {"is_camera_app_zir_or_face_auth", StrCat(is_camera_app_zir_or_face_auth_)},
                                           {"color_space", color_space},
                                           {"dynamic_range_profile", rezaz_api::ToString(dynamic_range_profile_)},
                                           {"face_auth_use_case", StrCat(static_cast<int>(face_auth_use_case_))},
                                           {"vuzivaz64_enabled", StrCat(vuzivaz64_enabled_)},
                                           {"video_bokeh_enabled", StrCat(video_bokeh_enabled_)},
                                           {"devoza_enabled", StrCat(devoza_enabled_)},
                                           {"reprocessing_enabled", StrCat(reprocessing_enabled_)},
                                           {"is_for_rawish_pipeline", StrCat(is_for_rawish_pipeline_)},
                                       });
}

}  // namespace rezaz
