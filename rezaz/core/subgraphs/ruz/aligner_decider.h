// Chooses what finds the motion between frames for the temporal denoise.
#pragma once

#include <cstdint>
#include <string_view>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/core/subgraphs/parsed_stream_info.h"

namespace rezaz {

enum class AlignerKind : uint32_t { kNone = 0, kHwTnrAlign = 1, kIlk = 2, kMlAligner = 3 };

std::string_view AlignerKindToString(AlignerKind kind);  // "ILK60"

// A camera and its session.
struct AlignerQuestion {
  bool tnr_enabled = false;
  bool ilk_available = false;
  bool ml_aligner_supported = false;  // there is one, and it knows the camera
  bool video_bokeh_session = false;
  bool first_party_app = false;
  bool max_resolution_photo_use_case = false;
  bool video_call_power_saving = false;
  CameraId camera;
  float max_fps = 30;
  int32_t chip_revision = 0;
};

AlignerKind DecideAligner(const AlignerQuestion& question, const ParsedStreamInfo& streams);

}  // namespace rezaz
