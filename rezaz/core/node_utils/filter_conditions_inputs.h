// The inputs from which a node reads the conditions for its filter. They belong to the node's group.
#pragma once

#include <cstdint>
#include <vector>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/controllers/luma_filters/filter_conditions.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

struct FilterConditionsInputs {
  explicit FilterConditionsInputs(int32_t batch_size);

  std::vector<InputPort*> GetPorts(bool use_sensor_properties);
  // A request without settings, or one that was dropped, has no edge mode.
  FilterConditions Read(const NodeRun& run) const;

  RequestInputPort request;
  TypedInputPort<AeFrameData> ae_data;
  TypedInputPort<SensorProperties> sensor_properties;
  TypedInputPort<TuningPointSet> tuning_point_set;
};

}  // namespace rezaz
