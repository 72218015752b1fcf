// One camera's nodes on this chip's image processor: front end, back end, then warp and scalers.
#pragma once

#include <memory>

#include "rezaz/core/subgraphs/isp_subgraph.h"
#include "rezaz/core/subgraphs/ruz/back_end_stage.h"

namespace rezaz {

// Lives while the graph is built.
class RuzIspSubgraph : public IspSubgraph {
 public:
  static StatusOr<std::shared_ptr<IspSubgraph>> Make(const IspSubgraphArgs& args);

  RuzIspSubgraph(const IspSubgraphArgs& args, const IspPlan& plan, StatisticsNode& statistics, BackEndStage back_end);

  Properties GetProperties() const override { return properties_; }
  OutputProxy GetAnalysisImage(YuvOutputUse use) override;
  void AssignAnalysisImageSize(YuvOutputUse use, Deferrable<Size>& size) override;
  Deferrable<Size>& final_image_size() override { return final_image_size_; }
  std::shared_ptr<CropCalculator> GetCropCalculator() const override { return back_end_.crop_calculator; }
  Deferrable<Size>& scaled_rgb_size() override;
  Deferrable<NormalizedCrop>& scaler_crop() override { return scaler_crop_; }

 private:
  const Properties properties_;
  StatisticsNode& statistics_;
  const BackEndStage back_end_;
  Deferrable<Size> final_image_size_{"final_image_size"};
  Deferrable<NormalizedCrop> scaler_crop_{"scaler_crop"};
};

}  // namespace rezaz
