// Corrects a raw image that comes from memory as the front end corrects those of the sensor on their way: black level,
// gain, white balance and lens shading. What it applies is what was applied when the frame streamed.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/fe/common_fe.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz::bench {

class RawCorrectionNode : public Node {
 public:
  // `size`: of the images. Without `has_lsc_tuning` the shading tables are those of the tuning point.
  RawCorrectionNode(std::string_view name, std::shared_ptr<TuningController> tuning_controller,
                    std::shared_ptr<Allocator> allocator, Size size, bool has_lsc_tuning);

  InputProxy raw_image() { return ProxyOf(this, raw_image_); }  // RAW10
  InputProxy metadata() { return ProxyOf(this, metadata_); }    // the frame's result
  InputProxy white_balance_config() { return ProxyOf(this, white_balance_config_); }
  InputProxy tuning_point_set() { return ProxyOf(this, tuning_point_set_); }
  InputProxy lsc_tuning() { return ProxyOf(this, lsc_tuning_); }

  OutputProxy corrected_image_set() { return ProxyOf(this, corrected_image_set_); }  // RAW16: 14 bits, signed
  OutputProxy applied_gain_set() { return ProxyOf(this, applied_gain_set_); }

  std::string GetClassName() const override { return "RawCorrectionNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status Correct(NodeRun& run);
  StatusOr<std::shared_ptr<const TuningBlock>> GetShading(const NodeRun& run) const;

  const std::shared_ptr<TuningController> tuning_controller_;
  TypedInputPort<Image> raw_image_{"raw_image"};
  TypedInputPort<Metadata> metadata_{"metadata"};
  TypedInputPort<WhiteBalanceConfig> white_balance_config_{"white_balance_config"};
  TypedInputPort<TuningPointSet> tuning_point_set_{"tuning_point_set"};
  TypedInputPort<DavadLscTuning> lsc_tuning_{"lsc_tuning"};
  TypedOutputPort<RawImageSet> corrected_image_set_;
  TypedOutputPort<AppliedGainSet> applied_gain_set_{"applied_gain_set", raw_image_};
};

}  // namespace rezaz::bench
