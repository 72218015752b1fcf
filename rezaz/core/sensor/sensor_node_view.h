// What the builders of subgraphs see of a camera's sensor node: its outputs, and the mode that the sensor runs in.
#pragma once

#include <cstdint>

#include "rezaz/api/image/color_filter_arrangement.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/fabric/ports/deferred_port.h"

namespace rezaz {

// Lives in its node. Adding a consumer to an output that the configuration switches off does nothing.
struct SensorNodeView {
  DeferredPort sensor_properties{"sensor_properties"};        // SensorProperties
  DeferredPort raw_otf_set{"raw_otf_set"};                    // RawImageSet, without memory
  DeferredPort sensor_start_fence{"sensor_start_fence"};      // SensorStreamFence
  DeferredPort sensor_stop_fence{"sensor_stop_fence"};        // SensorStreamFence
  DeferredPort sensor_dump_data{"sensor_dump_data"};          // NodeDumpData
  DeferredPort shutter_notification{"shutter_notification"};  // ShutterNotification
  DeferredPort metadata{"metadata"};                          // SharedMetadataSource

  int32_t pipeline_delay = 0;  // frames from a decision of the 3A to the frame that has it
  const rezaz_api::SensorModeInfo* sensor_mode = nullptr;
  const rezaz_api::SensorStaticProperties* static_properties = nullptr;
  ColorFilterArrangement color_filter_arrangement{};
  NormalizedCrop sensor_crop;  // what the mode reads of the active array
  bool remosaic_white_balance_gains_required = false;
};

}  // namespace rezaz
