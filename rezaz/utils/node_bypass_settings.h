// Debug switches that take processing features out or make their results fake. Builders and nodes read theirs when they
// are made.
#pragma once

namespace rezaz {

struct NodeBypassSettings {
  // As the properties are now. For what is made anew for each session: a change then holds from the next one on.
  static NodeBypassSettings FromProperties();

  bool produce_fake_ml_results = false;  // also bypasses the features that rest on machine learning
  bool bypass_face_ssd_processor = false;
  bool bypass_segmentation = false;  // nothing reads it
  bool bypass_ltm = false;
  bool bypass_asd = false;
  bool bypass_video_bokeh = false;
  bool bypass_portrait_blur = false;
  bool bypass_facestab = false;
  bool bypass_rectiface = false;
  bool bypass_blending = false;  // nothing reads it
  bool bypass_blur_refinement = false;
  bool bypass_autocal = false;
  bool bypass_eis = false;
  bool bypass_format_convert = false;  // nothing reads it
  bool bypass_ml_aligner = false;      // nothing reads it
  bool bypass_ml_pdaf = false;         // nothing reads it
  bool bypass_eaf_algo = false;
  bool bypass_nibbe_processing = true;  // nothing reads it
  bool bypass_ae = false;
};

// As the properties were at the first call: a change holds when the process has been started anew. Costs nothing, so
// that it can be asked for each frame. Thread-safe.
const NodeBypassSettings& GetNodeBypassSettings();

}  // namespace rezaz
