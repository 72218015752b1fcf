// The node that gathers what all others tell of a frame for the tuning of the camera.
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/core/cam_data_dump/cam_data_dump_node.h"
#include "rezaz/core/top_level_graphs/camera_build.h"
#include "rezaz/utils/camera_mode/session_parameters.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

// Adds the node that gathers the other nodes' dump data, once at least one kind of dump is
// switched on. The schedule is drawn from the build's options and configuration and from the
// session's parameters. Its inputs are the keys found in build.dumps.outputs at that moment, so a
// node that registers a dump has to be added before AddDataDump runs.
DumpScheduleConfig MakeScheduleConfig(const CameraBuild& build) {
  const CameraMetadata* const session = build.options.session_params();
  // Without a primary video stream the id is -1. A session that sets neither dump parameter gets a
  // limit of 1 and intent 0.
  return {
      .photo_by_tag_only = build.options.is_first_party() && build.options.app_info != AppType::kFirstPartyExtension,
      .photo_by_still_capture_intent = build.config.proto_stream_enabled,
      .video_stream_id = build.streams.feature.primary_video_stream_id.value_or(-1),
      .mode = DumpMode{build.config.cam_data_dump_mode},
      .limit = GetSessionParameter<int32_t>(session, tags::kCamDataDumpLimit).value_or(1),
      .intent = DumpIntent{GetSessionParameter<int32_t>(session, tags::kCamDataDumpIntent).value_or(0)},
  };
}

}  // namespace

Status AddDataDump(CameraBuild& build) {
  const DumpOptions& dumps = build.config.cam_data_dump;
  if (!dumps.any()) return OkStatus();
  LOG(INFO) << "Including CamDataDumpNode";
  CamDataDumpNodeConfig config = {.camera = build.camera_id, .schedule = MakeScheduleConfig(build), .dumps = dumps};
  // The node learns its inputs when it is made, so the list must be complete before config is
  // moved into Make. The second loop over the same map then asks for exactly these ports.
  for (const auto& [input, output] : build.dumps.outputs) config.inputs.push_back(input);
  ASSIGN_OR_RETURN(auto* const node, build.Add(CamDataDumpNode::Make(build.Name("cam_data_dump"), build.device_context,
                                                                     std::move(config))));
  build.signals.request.AddInput(node->request());
  for (const auto& [input, output] : build.dumps.outputs) Connect(node->dump_data(input), output);
  if (dumps.proto) build.metadata.AddFinal(node->metadata());
  if (dumps.register_dump) build.metadata.AddFinal(node->register_metadata());
  return OkStatus();
}

}  // namespace rezaz
