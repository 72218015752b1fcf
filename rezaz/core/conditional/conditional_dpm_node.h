// Gives a branch of a graph a power mode of its own: the graph's for the requests that need the branch, and standby for
// all others.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/core/conditional/request_condition.h"
#include "rezaz/core/data_types/blending_signal.h"
#include "rezaz/core/data_types/power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class ConditionalDpmNode : public Node {
 public:
  struct Spec {
    int32_t window_size = 1;                  // the frames of a batch
    bool blending_condition_enabled = false;  // the batch's blending signal must agree, unless it was dropped
    RequestCondition ignores_blending = {};   // for the requests that need the branch in any case; may be empty
  };

  static StatusOr<std::shared_ptr<ConditionalDpmNode>> Make(std::string_view name, RequestCondition condition,
                                                            const Spec& spec);

  ConditionalDpmNode(std::string_view name, RequestCondition condition, const Spec& spec);

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy GetBlendingConditionInputPort();  // fatal unless it is enabled
  OutputProxy dpm_mode_output() { return ProxyOf(this, dpm_mode_output_); }

  std::string GetClassName() const override { return "ConditionalDpmNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status StopImpl() override;

  const Spec spec_;
  const RequestCondition condition_;
  RequestInputPort request_;
  InputPort dpm_mode_;
  TypedInputPort<BlendingSignal> blending_condition_;
  OutputPort dpm_mode_output_;
  PowerMode last_power_mode_ = PowerMode::kUndefined;
};

}  // namespace rezaz
