#include "rezaz/core/z3agui/z3agui_node.h"

#include <algorithm>
#include <filesystem>
#include <numeric>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/file.h"
#include "rezaz/core/node_utils/output_images.h"
#include "rezaz/core/z3agui/image_exchange.h"

namespace rezaz {
namespace {

// The camera's number follows each name.
constexpr Property<std::string> kRawPath{"vendor.camera.debug.csi_rdma_bayer_raw_injection_image_path", "",
                                         "with a camera's number after it: the file of its injected raw image"};
constexpr Property<std::string> kPdRawPath{"vendor.camera.debug.csi_rdma_pd_raw_injection_image_path", "",
                                           "with a camera's number after it: the file of its injected phase image"};

constexpr uintmax_t kMostPadding = 255;  // bytes of a row

StatusOr<ImageFormat> MakeFormat(const std::optional<Z3aguiNodeOptions::OutputFormat>& wanted) {
  const auto [format, width, height] = wanted.value_or(Z3aguiNodeOptions::OutputFormat());
  return ImageFormat::Make({width, height}, format);
}

// Without what pads the rows, as it does in the buffer of a stream. The size is asked for first, since whatever has
// another may be endless.
StatusOr<std::string> ReadImageFile(const std::string& path, const Image& image, std::string_view kind) {
  std::error_code error;
  const uintmax_t size = std::filesystem::file_size(path, error);
  if (error) return NotFoundErrorBuilder() << "There's no " << path << " for " << kind << " rdma injection";
  const std::vector<int32_t>& planes = image.format().GetPlaneSizes();
  const auto expected = std::reduce(planes.begin(), planes.end(), uintmax_t{0});
  const auto rows = static_cast<uintmax_t>(image.GetSize().height);
  const uintmax_t row = expected / rows, padded_row = size / rows;
  if (size % rows != 0 || padded_row < row || padded_row > row + kMostPadding) {
    return InvalidArgumentErrorBuilder() << path << " has " << size << " bytes, but the " << kind << " image "
                                         << MakeImageLabel(image) << " has " << expected;
  }
  ASSIGN_OR_RETURN(std::string bytes, ReadFile(path));
  if (bytes.size() != size) return UnavailableErrorBuilder() << path << " is just being written";
  for (uintmax_t y = 0; y < rows; ++y) std::copy_n(bytes.data() + y * padded_row, row, bytes.data() + y * row);
  bytes.resize(expected);
  return bytes;
}

FrameTypePattern InjectedImages() { return FrameTypePattern::ForAnyImage().AddTransport(BufferTransport::kDmaBuf); }

}  // namespace

StatusOr<std::shared_ptr<Z3aguiNode>> Z3aguiNode::Make(std::string_view name, std::shared_ptr<Allocator> allocator,
                                                       const Z3aguiNodeOptions& options, Manager* manager) {
  ASSIGN_OR_RETURN(const ImageFormat raw_format, MakeFormat(options.raw_output_format));
  ASSIGN_OR_RETURN(const ImageFormat pd_raw_format, MakeFormat(options.pd_raw_output_format));
  return std::make_shared<Z3aguiNode>(name, std::move(allocator), options, raw_format, pd_raw_format,
                                      manager != nullptr ? manager : Manager::GetSharedInstance());
}

Z3aguiNode::Z3aguiNode(std::string_view name, std::shared_ptr<Allocator> allocator, const Z3aguiNodeOptions& options,
                       const ImageFormat& raw_format, const ImageFormat& pd_raw_format, Manager* manager)
    : Node(name, /*instance_parallelizable=*/true, std::move(allocator)),
      options_(options),
      manager_(manager),
      raw_injection_{TypedOutputPort<Image>("raw_output", process_request_, InjectedImages()), raw_format, "bayer raw",
                     StrCat(kRawPath.name, options.camera_id)},
      pd_raw_injection_{TypedOutputPort<Image>("pd_raw_output", process_request_, InjectedImages()), pd_raw_format,
                        "pd raw", StrCat(kPdRawPath.name, options.camera_id)} {
  const std::vector<OutputPort*> outputs =
      EnabledOutputs({{&raw_injection_.port, options.raw_output_format.has_value()},
                      {&pd_raw_injection_.port, options.pd_raw_output_format.has_value()}});
  if (!outputs.empty()) AddInputGroup({&process_request_}, outputs);
  if (options.raw_input_enabled) AddShownInput(raw_);
  if (options.yuv_input_enabled) AddShownInput(yuv_);
  if (options.pd_raw_input_enabled) AddShownInput(pd_raw_);
}

void Z3aguiNode::AddShownInput(ShownInput& input) {
  AddInputGroup({&input.port}, input.output ? std::vector<OutputPort*>{&*input.output} : std::vector<OutputPort*>());
  shown_inputs_[&input.port] = &input;
}

Z3aguiNode::ShownInput& Z3aguiNode::AddScalerInput(std::string_view kind, int32_t stream_id) {
  const std::string name = StrCat(kind, "_", static_cast<uint32_t>(stream_id));
  const auto [entry, is_new] = scaler_inputs_.try_emplace(name, name, StrCat("_", kind));
  ShownInput& input = entry->second;
  if (is_new) {
    input.output.emplace(name + "_output", input.port);
    AddShownInput(input);
  }
  return input;
}

Status Z3aguiNode::StartImpl() {
  return GetAllocator() != nullptr ? OkStatus() : FailedPreconditionError("Allocator unset");
}

Status Z3aguiNode::StopImpl() {
  for (Injection* const injection : {&raw_injection_, &pd_raw_injection_}) {
    injection->path.clear();
    injection->bytes = std::vector<uint8_t>();
  }
  for (const auto& [port, input] : shown_inputs_) input->label.clear();
  return OkStatus();
}

Status Z3aguiNode::ProcessInput(const InputFrameMap& inputs) {
  CHECK(inputs.frames.size() == 1);
  const InputPort* const port = inputs.frames.begin()->first;
  NodeRun run(*this, inputs, *port);
  if (port != &process_request_) {
    ShownInput& input = *shown_inputs_.at(port);
    Show(run, input);
    if (input.output) run.Forward(*input.output, *run.GetFrame(input.port));
    return run.Finish();
  }
  if (run.Get(process_request_) == nullptr) return run.Finish();
  const Status raw = options_.raw_output_format ? Inject(run, raw_injection_) : OkStatus();
  const Status pd_raw = options_.pd_raw_output_format ? Inject(run, pd_raw_injection_) : OkStatus();
  return run.Finish(raw.ok() ? pd_raw : raw);
}

void Z3aguiNode::Show(const NodeRun& run, ShownInput& input) {
  const Image* const image = run.Get(input.port);
  if (image == nullptr || manager_ == nullptr) return;
  if (input.label.empty()) input.label = MakeImageLabel(*image) + input.label_suffix;
  ExchangeImage(*manager_, Manager::Property::kInputImage, input.label, *image, run.frame_number(), options_.camera_id);
}

Status Z3aguiNode::Inject(NodeRun& run, Injection& injection) {
  OutputImages outputs(*GetAllocator(),
                       &injection == &raw_injection_ ? "Z3aguiNode::ProcessBayerRaw" : "Z3aguiNode::ProcessPdRaw");
  ASSIGN_OR_RETURN(const auto image, outputs.Allocate({injection.format, kAllocDefault}),
                   GetInstanceName() << " allocates image with failure.");
  if (manager_ != nullptr) TakeBytesOfGui(*image, run.frame_number(), injection);
  TakeBytesOfFile(*image, injection);
  if (injection.bytes.empty()) return OkStatus();  // the port gets a drop
  RETURN_IF_ERROR(outputs.Complete(CopyBytesIntoImage(injection.bytes, *image)));
  run.Send(injection.port, image);
  return OkStatus();
}

void Z3aguiNode::TakeBytesOfGui(const Image& image, int64_t frame_number, Injection& injection) {
  const std::string label = MakeImageLabel(image);
  std::vector<uint8_t> bytes = manager_->FetchOverride(GetPropertyId(label, options_.camera_id), frame_number);
  if (!std::exchange(injection.announced, true)) {
    ExchangeImage(*manager_, Manager::Property::kInjectedOutputImage, label, image, frame_number, options_.camera_id);
  }
  if (!bytes.empty()) injection.bytes = std::move(bytes);
}

// A file is read once for each change of its property.
void Z3aguiNode::TakeBytesOfFile(const Image& image, Injection& injection) const {
  std::string path = Property<std::string>{injection.path_property}.Get();
  if (path == injection.path) return;
  injection.path = std::move(path);
  injection.bytes.clear();
  if (injection.path.empty()) return;
  if (const StatusOr<std::string> file = ReadImageFile(injection.path, image, injection.kind); file.ok()) {
    injection.bytes.assign(file->begin(), file->end());
  } else {
    LOG(ERROR) << GetInstanceName() << " injects nothing: " << file.status();
  }
}

}  // namespace rezaz
