#pragma once

#include <cstdint>
#include <string>

#include "rezaz/api/algo/data_types/stream_types.h"

namespace rezaz {

enum class FaceAuthSessionType : uint8_t {
  kNone = 0,
  kEnroll = 1,
  kUnlock = 2,
};

// What a frame is taken for, as far as that selects its tuning.
class UseCase {
 public:
  UseCase(rezaz_api::StreamMode stream_mode, bool torch_enabled, bool dezori_enabled, bool dusk_vision_enabled,
          bool is_camera_app_zir_or_face_auth, const rezaz_api::ColorSpace& color_space,
          rezaz_api::DynamicRangeProfile dynamic_range_profile, FaceAuthSessionType face_auth_use_case,
          bool vuzivaz64_enabled, bool video_bokeh_enabled, bool devoza_enabled, bool reprocessing_enabled,
          bool is_for_rawish_pipeline);

  rezaz_api::StreamMode stream_mode() const { return stream_mode_; }
  bool torch_enabled() const { return torch_enabled_; }
  bool dezori_enabled() const { return dezori_enabled_; }
  bool dusk_vision_enabled() const { return dusk_vision_enabled_; }
  bool is_camera_app_zir_or_face_auth() const { return is_camera_app_zir_or_face_auth_; }
  const rezaz_api::ColorSpace& color_space() const { return color_space_; }
  rezaz_api::DynamicRangeProfile dynamic_range_profile() const { return dynamic_range_profile_; }
  FaceAuthSessionType face_auth_use_case() const { return face_auth_use_case_; }
  bool vuzivaz64_enabled() const { return vuzivaz64_enabled_; }
  bool video_bokeh_enabled() const { return video_bokeh_enabled_; }
  bool devoza_enabled() const { return devoza_enabled_; }
  bool reprocessing_enabled() const { return reprocessing_enabled_; }
  bool is_for_rawish_pipeline() const { return is_for_rawish_pipeline_; }

  bool operator==(const UseCase&) const = default;
  std::string ToString() const;

 private:
  rezaz_api::StreamMode stream_mode_;
  bool torch_enabled_;
  bool dezori_enabled_;
  bool dusk_vision_enabled_;
  bool is_camera_app_zir_or_face_auth_;
  rezaz_api::ColorSpace color_space_;
  rezaz_api::DynamicRangeProfile dynamic_range_profile_;
  FaceAuthSessionType face_auth_use_case_;
  bool vuzivaz64_enabled_;
  bool video_bokeh_enabled_;
  bool devoza_enabled_;
  bool reprocessing_enabled_;
  bool is_for_rawish_pipeline_;
};

}  // namespace rezaz
