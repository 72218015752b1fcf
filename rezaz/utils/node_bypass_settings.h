// Debug switches that take processing features out or make their results fake. Builders and nodes read theirs when they
// are made.
#pragma once

namespace rezaz {

struct NodeBypassSettings {
  // As the properties are now.
  static NodeBypassSettings FromProperties();

  bool produce_fake_ml_results = false;  // also bypasses the features that rest on machine learning
  bool bypass_face_ssd_processor = false;
  bool bypass_segmentation = false;
  bool bypass_ltm = false;
  bool bypass_asd = false;
  bool bypass_video_bokeh = false;
  bool bypass_portrait_blur = false;
  bool bypass_facestab = false;
  bool bypass_rectiface = false;
  bool bypass_blending = false;
  bool bypass_blur_refinement = false;
  bool bypass_autocal = false;
  bool bypass_eis = false;
  bool bypass_format_convert = false;
  bool bypass_ml_aligner = false;
  bool bypass_ml_pdaf = false;
  bool bypass_eaf_algo = false;
  bool bypass_nibbe_processing = true;
  bool bypass_ae = false;
};

// Read from the properties once in the process. Thread-safe.
const NodeBypassSettings& GetNodeBypassSettings();

}  // namespace rezaz
