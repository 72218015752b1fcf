// The nodes of one camera that run on the image signal processor, as the chip's SubgraphController builds them. Most of
// what they exchange with other nodes goes through the camera's signals and its stream outputs. The rest is here.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/core/subgraphs/subgraph_build_context.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class CropCalculator;
enum class YuvOutputUse : uint32_t;

struct IspSubgraphArgs {
  SubgraphBuildContext& context;
  bool first_party_app = false;
  bool video_call_power_saving = false;

  // What the pictures must be.
  Size requested_output_size = {};  // of the image pipe
  Size requested_aspect = {};
  int32_t mesh_margin = 0;  // pixels that the warp needs on every side
  std::optional<rezaz_api::Range<float>> crop_ratio_limit =
      {};  // the share of its input that the image pipe may crop to

  // What else is in the graph.
  bool dynamic_lsc = false;
  bool lens_af_capable = false;
  bool ois = false;
  bool pd_node = false;
  bool sparse_pd_dma = false;
  bool dual_pd_dma = false;
  bool vertical_pd_dma = false;
  std::optional<HalPixelFormat> pd_output_format = {};
  bool video_bokeh = false;  // warp and scalers get `blurred_yuv_image`, of videos or portraits
  bool blending = false;
  bool raw_injection = false;
};

class IspSubgraph {
 public:
  struct Properties {
    bool lacks_hw_dma_sync = false;  // some block waits for a whole image, so a request takes a frame longer
    bool has_preview_scaler = false;
    bool has_preview_mesh_warp = false;
    bool has_post_itsc_scaler = false;
    bool has_ilk_aligner = false;
  };

  virtual ~IspSubgraph() = default;

  virtual Properties GetProperties() const = 0;

  // One of the small pictures that the front end makes for nodes that look at the scene.
  virtual OutputProxy GetAnalysisImage(YuvOutputUse use) = 0;

  // Gives `size` that of the picture, as soon as it is known.
  virtual void AssignAnalysisImageSize(YuvOutputUse use, Deferrable<Size>& size) = 0;

  // Of the back end's pictures, before warp and scalers. Without a back end, that of the raw image.
  virtual Deferrable<Size>& final_image_size() = 0;

  // Null without a back end.
  virtual std::shared_ptr<CropCalculator> GetCropCalculator() const = 0;

  // The other builders assign these two: what tone mapping wants, and what the warp leaves of the picture.
  virtual Deferrable<Size>& scaled_rgb_size() = 0;
  virtual Deferrable<NormalizedCrop>& scaler_crop() = 0;
};

}  // namespace rezaz
