#include "rezaz/controllers/software_focus_value/prebuilt_software_focus_value_controller.h"

#include <algorithm>
#include <span>
#include <utility>

#include "fmt/format.h"
#include "platform/algorithms/swfv/software_focus_value.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/controllers/software_focus_value/debug_proto_conversions.h"
#include "rezaz_iq/z3agui/intercept_proto.h"

namespace rezaz {
namespace {

using z3a_coordinator::CommunicationManager;
using z3a_debug_data::swfv::SwfvLibDebugData;

constexpr std::string_view kRunKey = "[z3a_debug_data.swfv.SwfvLibDebugData]";
constexpr std::string_view kReplacementKey = "[z3a_debug_data.swfv.SwfvLibDebugData.replace]";

// The luma plane of one image.
struct Luma {
  Size size;
  int32_t stride = 0;
  std::span<const uint8_t> bytes;  // to the end of its buffer
  int fd = -1;
  int32_t dma_offset = 0;
};

constexpr int32_t kLeastLength = 8;

// One direction of the region, kept far enough from the image's edges for the filters.
struct Span {
  int32_t start;
  int32_t length;
};

Span FitSpan(float from, float to, int32_t image_length, int32_t pre_pixels, int32_t half_kernel) {
  Span span = {SaturatingCast<int32_t>(from * image_length), SaturatingCast<int32_t>((to - from) * image_length)};
  const int32_t first = pre_pixels + 2;
  if (span.start < first) {
    span.length = std::max(span.start + span.length - first, kLeastLength);
    span.start = first;
  }
  if (image_length - span.start - 1 < span.length + half_kernel + 2) {
    const int32_t rest = image_length - half_kernel - 2 - span.start;
    span.length = std::max(rest, kLeastLength);
    if (rest <= kLeastLength) span.start = image_length - half_kernel - 11;
  }
  return span;
}

void ConfigureFrom(const SwfvConfig& config, const Luma& luma, SwfvInput& input) {
  constexpr std::pair<int32_t, int32_t> kGrids[] = {{40, 5}, {24, 3}};  // from that length on
  const int32_t half_kernel = config.kernel_size >> 1;
  const RectF& region = config.focus_region;
  const Span x = FitSpan(region.left(), region.right(), luma.size.width, config.iir_pre_pixels, half_kernel);
  const Span y = FitSpan(region.top(), region.bottom(), luma.size.height, config.iir_pre_pixels, half_kernel);
  int32_t cells = 1;
  for (const auto& [least, count] : kGrids) {
    if (cells == 1 && x.length >= least && y.length >= least) cells = count;
  }
  input.start_x = x.start;
  input.start_y = y.start;
  input.iir_pre_pixels = config.iir_pre_pixels;
  input.stride = luma.stride;
  input.grid_width = input.grid_height = cells;
  input.cell_width = cells == 1 ? std::max(x.length, kLeastLength) : x.length / cells;
  input.cell_height = cells == 1 ? std::max(y.length, kLeastLength) : y.length / cells;
  std::ranges::copy(config.high_freq_iir_coeff, input.high_freq_iir_coeff);
  std::ranges::copy(config.mid_freq_iir_coeff, input.mid_freq_iir_coeff);
  input.enable_denoise = config.enable_denoise;
  input.kernel_size = config.kernel_size;
  input.noise_power_scaler = config.noise_power_scaler;
  input.extra_flag = config.extra_flag;
  const auto& [a, b, c, d] = config.extra_values;
  std::ranges::copy(std::array{a, c, b, d}, input.extra_values);
  LOG(DEBUG) << fmt::format(
      "SWFV Lib input: start_x {} start_y {} grid_width {} grid_height {} cell_width {} cell_height {} image_width {} "
      "image_height {} stride {} buffer_size {}",
      input.start_x, input.start_y, input.grid_width, input.grid_height, input.cell_width, input.cell_height,
      luma.size.width, luma.size.height, input.stride, luma.bytes.size());
}

// The library looks neither before nor behind the region, and believes what it is told.
Status CheckGeometry(const SwfvInput& input, const Luma& luma) {
  const auto fits = [&](int64_t start, int64_t cells, int64_t cell, int64_t length) {
    return input.iir_pre_pixels >= 0 && start >= input.iir_pre_pixels && cells > 0 && cell > 0 &&
           cells <= SwfvOutput::kMostCells && start + cells * cell <= length;
  };
  const int64_t last_row = input.start_y + int64_t{input.grid_height} * input.cell_height;
  if (fits(input.start_x, input.grid_width, input.cell_width, std::min(luma.size.width, input.stride)) &&
      fits(input.start_y, input.grid_height, input.cell_height, luma.size.height) &&
      last_row * input.stride <= std::ssize(luma.bytes)) {
    return OkStatus();
  }
  return InvalidArgumentErrorBuilder() << "The focus region leaves the image of " << luma.size << ": start "
                                       << input.start_x << ", " << input.start_y << ", grid " << input.grid_width
                                       << " x " << input.grid_height << ", cells " << input.cell_width << " x "
                                       << input.cell_height;
}

StatusOr<Luma> FindLuma(const Image& image, const Image::MappedImage& mapped) {
  ASSIGN_OR_RETURN(const MappedComponent luma, GetComponentFor(mapped, ImageFormat::ComponentContent::kLuma));
  const Buffer& buffer = *image.buffers().at(luma.component.buffer_index);
  const int32_t offset = luma.component.offset;
  const bool has_fd = image.GetTransport() == BufferTransport::kDmaBuf;
  return Luma{.size = luma.component.size,
              .stride = luma.component.row_stride_bytes,
              .bytes = {luma.address, buffer.GetSize() - offset},
              .fd = has_fd ? buffer.GetFd() : -1,
              .dma_offset = offset};
}

std::shared_ptr<SwfvData> MakeData(const SwfvOutput& output, int32_t cells) {
  const auto data = std::make_shared<SwfvData>();
  data->grid_width = output.grid_width;
  data->grid_height = output.grid_height;
  for (int32_t i = 0; i < cells; ++i) {
    SwfvData::Cell& cell = data->cells.emplace_back(SwfvData::Cell{.luma = output.luma[i]});
    for (size_t band = 0; band < cell.bands.size(); ++band)
      cell.bands[band] = {output.horizontal[band][i], output.vertical[band][i]};
  }
  return data;
}

class PrebuiltSoftwareFocusValueContext final : public SoftwareFocusValueContext {
 public:
  // The manager may be null.
  PrebuiltSoftwareFocusValueContext(uint32_t camera_id, CommunicationManager* manager, std::shared_ptr<void> runner)
      : camera_id_(camera_id), manager_(manager), runner_(std::move(runner)) {}

  StatusOr<std::shared_ptr<SwfvData>> Process(const SwfvInputData& input) override {
    if (input.camera_id != camera_id_) return InvalidArgumentError("Physical camera ID does not match context");
    if (input.config == nullptr || !input.config->enabled) {
      LOG_EVERY_N_SEC(INFO, 5) << "Software fv stats is not enabled. Skip process";
      return nullptr;
    }
    if (input.pyramids == nullptr || input.pyramids->GetPrimaryExposure() == nullptr)
      return InvalidArgumentError("No image pyramid set");
    const ImagePyramid& pyramid = *input.pyramids->GetPrimaryExposure();
    const int32_t level =
        std::max(std::clamp(input.config->pyramid_level, pyramid.GetFirstLevel(), pyramid.GetLastLevel()), 0);
    ASSIGN_OR_RETURN(const std::shared_ptr<Image> image, pyramid.GetImageForLevel(level));
    ASSIGN_OR_RETURN(const auto mapped, Image::MappedImage::Make(*image));
    ASSIGN_OR_RETURN(const Luma luma, FindLuma(*image, *mapped));

    SwfvLibDebugData replacement;  // the library may read its image
    ASSIGN_OR_RETURN(const SwfvInput library_input, MakeLibraryInput(input, luma, replacement));
    SwfvOutput output = {};
    if (RunSwfvLibrary(runner_.get(), &library_input, &output) != 0)
      return InternalError("Error processing RunSwfvLibrary");
    const int64_t cells = int64_t{output.grid_width} * output.grid_height;
    if (cells < 1 || cells > SwfvOutput::kMostCells)
      return InternalErrorBuilder() << "Invalid grid size returned by SWFV library: " << cells;

    const std::shared_ptr<SwfvData> data = MakeData(output, static_cast<int32_t>(cells));
    data->request_id = input.request_id;
    data->actuator_position = input.actuator_position.value_or(data->actuator_position);
    data->pyramid_level = level;
    data->focus_region = input.config->focus_region;
    data->start_of_exposure = input.start_of_exposure;
    if (IsWatched()) Publish(*data, library_input, luma, output);
    return data;
  }

 private:
  bool IsWatched() const { return manager_ != nullptr && CanIntercept(*manager_); }

  StatusOr<SwfvInput> MakeLibraryInput(const SwfvInputData& input, const Luma& luma,
                                       SwfvLibDebugData& replacement) const {
    SwfvInput library_input = {.start_x = 66,
                               .start_y = 66,
                               .iir_pre_pixels = 64,
                               .stride = 128,
                               .grid_width = 5,
                               .grid_height = 5,
                               .cell_width = 8,
                               .cell_height = 8,
                               .enable_denoise = true,
                               .kernel_size = 5,
                               .noise_power_scaler = 1,
                               .buffer = luma.bytes.data(),
                               .fd = luma.fd,
                               .dma_offset = luma.dma_offset};
    if (IsWatched() && InterceptProto(*manager_, kReplacementKey, replacement, input.request_id)) {
      ApplyReplacement(replacement.swfv_lib_input(), luma.bytes, library_input);
    } else {
      ConfigureFrom(*input.config, luma, library_input);
    }
    RETURN_IF_ERROR(CheckGeometry(library_input, luma));
    return library_input;
  }

  void Publish(const SwfvData& data, const SwfvInput& input, const Luma& luma, const SwfvOutput& output) const {
    SwfvLibDebugData run;
    run.set_request_id(data.request_id);
    run.set_current_actuator_position(data.actuator_position);
    *run.mutable_swfv_lib_input() = ToProto(input, luma.bytes);
    *run.mutable_swfv_lib_output() = ToProto(output);
    InterceptProto(*manager_, kRunKey, run, data.request_id);
  }

  const uint32_t camera_id_;
  CommunicationManager* const manager_;
  const std::shared_ptr<void> runner_;
};

}  // namespace

PrebuiltSoftwareFocusValueController::PrebuiltSoftwareFocusValueController(
    std::shared_ptr<DebugInterceptController> debug)
    : debug_(std::move(debug)) {}

std::shared_ptr<void> PrebuiltSoftwareFocusValueController::GetLibrary() {
  MutexLock lock(mutex_);
  std::shared_ptr<void> library = library_.lock();
  if (library == nullptr) {
    library.reset(InitializeSwfvLibrary(), DestroySwfvLibrary);
    library_ = library;
  }
  return library;
}

StatusOr<std::unique_ptr<SoftwareFocusValueContext>> PrebuiltSoftwareFocusValueController::AcquireContext(
    const CameraId& camera_id) {
  std::shared_ptr<void> library = GetLibrary();
  if (library == nullptr) return InternalError("Failed to initialize SWFV library");
  return std::make_unique<PrebuiltSoftwareFocusValueContext>(
      camera_id.GetVorivuCameraHalIdDeprecated(), debug_ != nullptr ? debug_->GetCommunicationManager() : nullptr,
      std::move(library));
}

}  // namespace rezaz
