// Connects a camera's graph to the 3A debug GUI: shows it the images on its inputs, which the GUI may overwrite, and
// makes the raw images that are injected in place of the sensor's, from the GUI's bytes or from a file.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/algorithms/z3a/communication_manager.h"
#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/core/z3agui/z3agui_node_options.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

// Each input has a group of its own, and they may run at the same time.
class Z3aguiNode : public Node {
 public:
  using Manager = z3a_coordinator::CommunicationManager;

  // A null manager stands for the shared one; without that too, there is only the injection of files.
  static StatusOr<std::shared_ptr<Z3aguiNode>> Make(std::string_view name, std::shared_ptr<Allocator> allocator,
                                                    const Z3aguiNodeOptions& options, Manager* manager = nullptr);
  Z3aguiNode(std::string_view name, std::shared_ptr<Allocator> allocator, const Z3aguiNodeOptions& options,
             const ImageFormat& raw_format, const ImageFormat& pd_raw_format, Manager* manager);

  InputProxy raw() { return ProxyOf(this, raw_.port); }
  InputProxy yuv() { return ProxyOf(this, yuv_.port); }
  InputProxy pd_raw() { return ProxyOf(this, pd_raw_.port); }

  // A stream's pictures go through the node, as the application gets their buffers back right after it. Each makes the
  // ports of that stream when it is first asked for, which must be before the graph is finalised.
  InputProxy AddPreviewScalerYuvInput(int32_t stream_id) { return ProxyOf(this, AddPreview(stream_id).port); }
  OutputProxy AddPreviewScalerYuvOutput(int32_t stream_id) { return ProxyOf(this, *AddPreview(stream_id).output); }
  InputProxy AddVideoScalerYuvInput(int32_t stream_id) { return ProxyOf(this, AddVideo(stream_id).port); }
  OutputProxy AddVideoScalerYuvOutput(int32_t stream_id) { return ProxyOf(this, *AddVideo(stream_id).output); }

  InputProxy process_request() { return ProxyOf(this, process_request_); }
  OutputProxy raw_output() { return ProxyOf(this, raw_injection_.port); }
  OutputProxy pd_raw_output() { return ProxyOf(this, pd_raw_injection_.port); }

  std::string GetClassName() const override { return "Z3aguiNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  struct ShownInput {
    explicit ShownInput(std::string name, std::string suffix = "")
        : port(std::move(name), FrameTypePattern::ForAnyImage()), label_suffix(std::move(suffix)) {}

    TypedInputPort<Image> port;
    std::optional<TypedOutputPort<Image>> output;  // for a stream's pictures
    const std::string label_suffix;
    std::string label;  // empty until the first image
  };

  struct Injection {
    TypedOutputPort<Image> port;
    const ImageFormat format;
    const std::string_view kind;  // for messages
    const std::string path_property;
    std::string path = {};            // that was read last
    std::vector<uint8_t> bytes = {};  // none: nothing is injected
    bool announced = false;           // to the GUI
  };

  ShownInput& AddPreview(int32_t stream_id) { return AddScalerInput("preview_scaler_yuv", stream_id); }
  ShownInput& AddVideo(int32_t stream_id) { return AddScalerInput("video_scaler_yuv", stream_id); }
  ShownInput& AddScalerInput(std::string_view kind, int32_t stream_id);
  void AddShownInput(ShownInput& input);

  Status StartImpl() override;
  Status StopImpl() override;

  void Show(const NodeRun& run, ShownInput& input);
  Status Inject(NodeRun& run, Injection& injection);
  void TakeBytesOfGui(const Image& image, int64_t frame_number, Injection& injection);
  void TakeBytesOfFile(const Image& image, Injection& injection) const;

  const Z3aguiNodeOptions options_;
  Manager* const manager_;  // may be null

  ShownInput raw_{"raw"};
  ShownInput yuv_{"yuv"};
  ShownInput pd_raw_{"pd_raw"};
  std::map<std::string, ShownInput> scaler_inputs_;       // by the port's name
  std::map<const InputPort*, ShownInput*> shown_inputs_;  // those that are in a group

  RequestInputPort process_request_{"process_request", MetadataAccessList(absl::flat_hash_set<uint32_t>())};
  Injection raw_injection_;
  Injection pd_raw_injection_;
};

}  // namespace rezaz
