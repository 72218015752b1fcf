// The node by which the 3A debug GUI sees a camera's pictures and injects its own.
#include "rezaz/api/properties/property.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/top_level_graphs/camera_build.h"
#include "rezaz/core/z3agui/z3agui_node.h"

namespace rezaz {
namespace {

// Places the debug GUI's node into a camera's graph, where it receives images that the session
// makes and can supply others in their stead. MakeOptions works out from the configuration, the
// sensor mode and the streams what the node takes and gives, and AddDebugGui makes it only if
// ShouldMakeZ3aguiNode accepts the result. Injected raw and phase images leave as signals of their
// own, while preview and video are led through the node by changing build.stream_outputs.
constexpr Property<bool> kInjectRaw{"vendor.camera.debug.z3a_network.isp_input.csi_rdma_injection", false,
                                    "pictures and statistics are made of a raw image from the debug GUI or a file, "
                                    "where there is one, in place of the sensor's; RAW streams stay the sensor's"};
constexpr Property<bool> kInjectPd{"vendor.camera.debug.z3a_network.isp_input.csi_rdma_pd_injection", false,
                                   "the phase image comes from the debug GUI or a file"};

// A data type without a matching HAL format is treated as RAW10.
Z3aguiNodeOptions::OutputFormat FormatOf(const rezaz_api::SensorImage& image) {
  return {CsiDataTypeToHalPixelFormat(image.data_type).value_or(HalPixelFormat::RAW10), image.size.width,
          image.size.height};
}

// The GUI sees only those images that the session makes anyway.
Z3aguiNodeOptions MakeOptions(const CameraBuild& build) {
  const SubgraphConfig& config = build.config;
  const bool network = config.z3a_network_enabled;
  const rezaz_api::SensorOutput& output = build.sensor_mode().output;
  Z3aguiNodeOptions options = {
      .network_enabled = network,
      .yuv_input_enabled = network && config.z3a_network_backend_core_output && build.streams.HasYuvOrJpegOutput(),
      .scaler_input_enabled = network && config.z3a_network_scaler_output,
      .raw_input_enabled = network && config.z3a_network_cam_if_output && !build.streams.raw.raw_streams.empty(),
      .pd_raw_input_enabled = network && config.z3a_network_cam_if_pd_raw_output && output.pd.has_value() &&
                              build.streams.raw.pd_raw_stream_id.has_value(),
      .camera_id = static_cast<int32_t>(build.camera_id.GetVorivuCameraHalIdDeprecated()),
  };
  // The output formats depend on the injection properties alone, not on the network switch, so
  // injection can be asked for while all the GUI's inputs are off.
  if (IsRawInjected()) options.raw_output_format = FormatOf(output.image);
  // GetInjectedPdFormat has a value only if output.pd has one, which is what permits the
  // dereference.
  if (GetInjectedPdFormat(build)) options.pd_raw_output_format = FormatOf(*output.pd);
  return options;
}

void TapStreams(CameraBuild& build, Z3aguiNode& node) {
  const auto& yuv = build.streams.yuv;
  // The member pointers let one lambda serve both kinds of stream.
  const auto tap = [&](int32_t stream_id, InputProxy (Z3aguiNode::*add_input)(int32_t),
                       OutputProxy (Z3aguiNode::*add_output)(int32_t)) {
    const auto stream = build.stream_outputs.find(stream_id);
    // A stream that nothing delivers is passed over, whereas ChangePictures among the enhancement
    // nodes stops the process in that case.
    if (stream == build.stream_outputs.end()) return;
    // The old source must be connected before the next line overwrites it, or the node would be
    // fed by its own output.
    Connect((node.*add_input)(stream_id), stream->second);
    stream->second = (node.*add_output)(stream_id);
  };
  // Only the first preview stream goes through the node; further ones keep their source.
  if (!yuv.preview_stream_output_specs.empty()) {
    tap(yuv.preview_stream_output_specs.front().stream_id, &Z3aguiNode::AddPreviewScalerYuvInput,
        &Z3aguiNode::AddPreviewScalerYuvOutput);
  }
  if (yuv.video_stream_output_spec) {
    tap(yuv.video_stream_output_spec->stream_id, &Z3aguiNode::AddVideoScalerYuvInput,
        &Z3aguiNode::AddVideoScalerYuvOutput);
  }
}

}  // namespace

bool IsRawInjected() { return kInjectRaw.Get(); }

// Empty both without a phase image in the sensor mode and with injection off, so callers use it as
// a switch as well as a format.
std::optional<HalPixelFormat> GetInjectedPdFormat(const CameraBuild& build) {
  const std::optional<rezaz_api::SensorImage>& image = build.sensor_mode().output.pd;
  if (!image || !kInjectPd.Get()) return std::nullopt;
  return FormatOf(*image).format;
}

Status AddDebugGui(CameraBuild& build) {
  const Z3aguiNodeOptions options = MakeOptions(build);
  if (!ShouldMakeZ3aguiNode(options)) return OkStatus();
  ASSIGN_OR_RETURN(const auto allocator, build.MakeRecycler("z3agui", 10, {.clear_proxy_option = true}),
                   "Failed to make RecyclingAllocator for Z3aguiNode");
  ASSIGN_OR_RETURN(auto* const node, build.Add(Z3aguiNode::Make(build.Name("z3agui"), allocator, options)));
  CameraSignals& s = build.signals;
  Consume({
      {node->process_request(), s.request},
      {node->raw(), s.raw_bayer_dma},
      {node->pd_raw(), s.raw_dual_pd_dma},
      {node->yuv(), s.final_yuv_image},
  });
  Produce({{s.injected_raw, node->raw_output()}, {s.injected_pd_raw, node->pd_raw_output()}});
  if (options.scaler_input_enabled) TapStreams(build, *node);
  return OkStatus();
}

}  // namespace rezaz
