#include "rezaz/core/subgraphs/reprocessed_still.h"

#include "rezaz/api/properties/property.h"
#include "rezaz/fabric/graph/graph_configuration.h"

namespace rezaz {
namespace {

using enum rezaz_api::StreamUseCase;

constexpr Property<bool> kExcludeStillCapture{
    "vendor.camera.debug.exclude_still_capture_stream_on_reprocessing", true,
    "a stream that reprocessing fills neither sizes nor shapes the realtime path"};

}  // namespace

bool IsReprocessedStill(const GraphConfiguration& configuration, int32_t stream_id, bool first_party_app) {
  return first_party_app && kExcludeStillCapture.Get() &&
         configuration.GetStreamUseCase(stream_id).value_or(kDefault) == kVendor0;
}

}  // namespace rezaz
