// Builds the loop that exposes and white-balances one camera: the node that splits up its requests, the exposure and
// white-balance nodes, and optionally the decider between exposure and sensor.
#pragma once

#include "rezaz/core/subgraphs/subgraph_build_context.h"

namespace rezaz {

struct ThreeASubgraphOptions {
  // Which producers are in the graph.
  bool af_enabled = false;
  bool flash = false;
  bool face_detection = false;
  bool segmentation = false;
  bool scene_detection = false;
  bool flicker_detection = false;
  bool lsc_tuning = false;
  bool eis = false;  // or another node with a stabilisation result
  bool dehaze = false;
  bool saliency = false;
  bool ae_roi_tracking = false;
  bool af_roi_tracking = false;
  bool zir_roi_tracking = false;
  bool zova_ae_result = false;

  // What exposure takes of them.
  bool saliency_to_ae = false;
  bool scene_detect_to_ae = false;
  bool didoroviz_to_ae = false;
  bool isp_be_yuv_to_ae = false;

  bool reduced_3a = false;  // exposure and white balance know nothing of each other, nor of what is in the scene
  bool eis_crop = false;    // regions follow the stabilised crop
  bool ois_angle_limit = false;
  bool moon_best_effort = false;
  bool ae_telemetry = false;
  bool has_rawish_video = false;
  bool ae_scheduling_option = false;  // the device may run exposure at realtime priority
  Size encoded_size;                  // of the video; empty without one
};

Status AddThreeASubgraph(SubgraphBuildContext& context, const ThreeASubgraphOptions& options);

}  // namespace rezaz
