#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_routing.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_registers.h"

namespace rezaz {
namespace {

constexpr int32_t kMinNumMipiLanes = 1;
constexpr int32_t kMaxNumMipiLanes = 4;

// The bits of a resource set. Those of the links (0 to 7) and of the STRP write DMAs (18 to 20) are never taken.
struct CsiResourceType {
  int32_t first;
  int32_t count;
};
constexpr CsiResourceType kPdpChannel{8, csi::kNumPdpChannels};
constexpr CsiResourceType kCsisWdma{11, kNumCsisWdmas};
constexpr CsiResourceType kZslWdma{15, kNumZslWdmas};
constexpr CsiResourceType kEbufChannel{21, csi::kNumEbufChannels};

struct DataFormat {
  HalPixelFormat pixel_format;
  uint32_t code;
  uint32_t zsl_code;  // processed pixels have 14 bits
  float bytes_per_pixel;
};
constexpr DataFormat kDataFormats[] = {
    {HalPixelFormat::RAW16, 6, 30, 2},
    {HalPixelFormat::RAW16_HBWC, 6, 30, 2},
    {HalPixelFormat::RAW10, 7, 7, 1.25f},
    {HalPixelFormat::Y8, 0, 0, 1},
};

StatusOr<uint32_t> GetWdmaDataFormat(const ImageFormat& format, bool is_zsl) {
  for (const DataFormat& row : kDataFormats) {
    if (row.pixel_format == format.GetHalPixelFormat()) return is_zsl ? row.zsl_code : row.code;
  }
  return InvalidArgumentErrorBuilder() << "Image format " << FormatToString(format.GetHalPixelFormat())
                                       << " is not supported!";
}

struct Output {
  CsiDmaOutput CsiRequirements::* request;
  std::optional<CsiWdmaRoute> CsiRouting::* wdma;
  CsiStream stream;
  std::string_view without_format;
  std::string_view without_wdma;
};
constexpr Output kOutputs[] = {
    {&CsiRequirements::raw_output, &CsiRouting::csis_wdma, kImageStream,
     "Acquire raw dma output but missing raw image format",
     "Acquire raw dma output but required usage didn't contain csis wdma"},
    {&CsiRequirements::pd_output, &CsiRouting::csis_wdma, kPdStream, "Acquire pd dma output but missing pd format",
     "Acquire pd dma output but required usage didn't contain csis wdma"},
    {&CsiRequirements::embedded_data_output, &CsiRouting::csis_wdma, kEmbeddedStream,
     "Acquire embedded data dma output but missing embedded data format",
     "Acquire embedded data dma output but required usage didn't contain csis wdma"},
    {&CsiRequirements::image_stats_output, &CsiRouting::csis_wdma, kImageStatsStream,
     "Acquire raw image stats dma output but missing image stats format",
     "Acquire raw image stats dma output but required usage didn't contain csis wdma"},
    {&CsiRequirements::zsl_output, &CsiRouting::zsl_wdma, kImageStream,
     "Acquire zsl image dma output but missing zsl format",
     "Acquire zsl dma output but required usage didn't contain zsl wdma"},
};

// RAW10 travels on channel 1, any other type on channel 3.
absl::InlinedVector<CsiRouting::PdStream, 2> ChoosePdStreams(const CsiRequirements& requirements) {
  const rezaz_api::SensorOutput& output = requirements.sensor_mode.output;
  const auto wants = [&](PdType type) { return std::ranges::count(requirements.pd_types, type) != 0; };
  const auto channel_of = [](const rezaz_api::SensorImage& image) {
    return image.data_type == rezaz_api::CsiDataType::kRaw10 ? 1 : 3;
  };
  if (output.pd && (wants(PdType::kDual) || !output.sparse_pd)) {
    absl::InlinedVector<CsiRouting::PdStream, 2> streams = {{PdType::kDual, 1, *output.pd}};
    if (output.vertical_pd && wants(PdType::kVertical) && channel_of(*output.vertical_pd) != 1)
      streams.push_back({PdType::kVertical, channel_of(*output.vertical_pd), *output.vertical_pd});
    return streams;
  }
  if (!output.sparse_pd) return {};
  return {{PdType::kSparse, channel_of(*output.sparse_pd), *output.sparse_pd}};
}

// Serves the usage bits of one requirement.
class RoutingPlanner {
 public:
  RoutingPlanner(CsiRouting& routing, const CsiRequirements& requirements, CsiResourceSet taken)
      : routing_(routing), requirements_(requirements), taken_(taken), usage_(requirements.usage & ~routing.usage) {}

  Status Plan(int32_t num_ebuf_channels) {
    if (Serve(UsageMask::kCsiLink)) RETURN_IF_ERROR(AddLink(num_ebuf_channels));
    Serve(UsageMask::kImmediate);
    if (Serve(UsageMask::kPdpChannel)) {
      const int32_t channel = requirements_.pdp_channel;
      if (channel < 0 || channel >= kPdpChannel.count)
        return InvalidArgumentErrorBuilder() << "Unknown pdp channel " << channel;
      RETURN_IF_ERROR(AcquireResource(kPdpChannel, channel));
      routing_.pdp_channel = channel;
    }
    if (Serve(UsageMask::kPdpWdma)) RETURN_IF_ERROR(AddPdpWdma());
    if (Serve(UsageMask::kZslWdma)) {
      const int32_t index = requirements_.ipp_context_index;
      if (index < 0 || index >= kZslWdma.count) return InvalidArgumentErrorBuilder() << "Unknown ipp channel " << index;
      RETURN_IF_ERROR(AcquireResource(kZslWdma, index));
      routing_.ipp_channel = index;
      routing_.zsl_wdma = {GetZslWdmaId(index)};
    }
    CHECK_EQ(usage_, 0u);
    for (const Output& output : kOutputs) RETURN_IF_ERROR(AddOutput(output));
    return OkStatus();
  }

 private:
  bool Serve(uint32_t bit) {
    if ((usage_ & bit) == 0) return false;
    usage_ &= ~bit;
    routing_.usage |= bit;
    return true;
  }

  Status AcquireResource(CsiResourceType type, int32_t index) {
    if (taken_.test(type.first + index)) return ResourceExhaustedError("Requested resource already acquired.");
    taken_.set(type.first + index);
    routing_.acquired_resources.set(type.first + index);
    return OkStatus();
  }

  StatusOr<int32_t> AcquireFreeResource(CsiResourceType type) {
    for (int32_t index = 0; index < type.count; ++index) {
      if (AcquireResource(type, index).ok()) return index;
    }
    return ResourceExhaustedError("Cannot get free resource.");
  }

  Status AddLink(int32_t num_ebuf_channels) {
    if (requirements_.csi_link < 0 || requirements_.csi_link >= csi::kCsisLinkNum)
      return InvalidArgumentError("Unknown CSIS link.");
    ASSIGN_OR_RETURN(routing_.ebuf_channel, AcquireFreeResource(kEbufChannel));
    if (routing_.ebuf_channel >= num_ebuf_channels) {
      return ResourceExhaustedErrorBuilder()
             << "only " << num_ebuf_channels
             << " euf channels are activated. target ebuf channel: " << routing_.ebuf_channel;
    }
    if (Serve(UsageMask::kCsiWdma)) {
      ASSIGN_OR_RETURN(const int32_t instance, AcquireFreeResource(kCsisWdma));
      routing_.csis_wdma = {GetCsisWdmaId(instance)};
    }
    CHECK_GE(requirements_.csi_info.num_lanes, kMinNumMipiLanes);
    CHECK_LE(requirements_.csi_info.num_lanes, kMaxNumMipiLanes);

    const rezaz_api::SensorModeInfo& mode = requirements_.sensor_mode;
    routing_.csis_link = requirements_.csi_link;
    routing_.camera_id = requirements_.camera_id;
    routing_.sensor_start_barrier = requirements_.sensor_start_barrier;
    routing_.sensor_stop_barrier = requirements_.sensor_stop_barrier;
    routing_.csi_info = requirements_.csi_info;
    routing_.sensor_output = mode.output;
    routing_.pd_streams = ChoosePdStreams(requirements_);
    routing_.mipi_rate = static_cast<uint64_t>(std::max(mode.mipi_rate, 0.0));
    routing_.min_fps = mode.frame_rate_range.min;
    if (mode.line_time > ZeroDuration() && mode.line_length_pixels > 0) {
      const double pixel_rate = mode.line_length_pixels / ToDoubleSeconds(mode.line_time);
      routing_.pixel_rate = static_cast<int64_t>(pixel_rate);
      routing_.active_line_time = mode.output.image.size.width / pixel_rate;
    }
    return OkStatus();
  }

  Status AddPdpWdma() {
    if (routing_.pdp_channel < 0)
      return InvalidArgumentErrorBuilder() << "Unknown pdp channel " << routing_.pdp_channel;
    ASSIGN_OR_RETURN(const int32_t instance, AcquireFreeResource(kCsisWdma));
    CsiWdmaRoute& wdma = routing_.pdp_wdma.emplace(GetCsisWdmaId(instance));
    if (const auto& format = requirements_.raw_output.format) RETURN_IF_ERROR(SetFormat(wdma, kImageStream, *format));
    if (const auto& format = requirements_.pd_output.format) RETURN_IF_ERROR(SetFormat(wdma, kPdStream, *format));
    return OkStatus();
  }

  // Phase detection is stored like the image, where there is one.
  static Status SetFormat(CsiWdmaRoute& wdma, CsiStream stream, const ImageFormat& format) {
    if (stream == kPdStream && wdma.data_formats[kImageStream]) {
      wdma.data_formats[stream] = wdma.data_formats[kImageStream];
      return OkStatus();
    }
    ASSIGN_OR_RETURN(wdma.data_formats[stream], GetWdmaDataFormat(format, wdma.id < CsisWdmaId::kStrp0));
    return OkStatus();
  }

  Status AddOutput(const Output& output) {
    const auto& [enabled, format] = requirements_.*output.request;
    if (!enabled) return OkStatus();
    if (!format) return FailedPreconditionError(output.without_format);
    std::optional<CsiWdmaRoute>& wdma = routing_.*output.wdma;
    if (!wdma) return FailedPreconditionError(output.without_wdma);

    RETURN_IF_ERROR(SetFormat(*wdma, output.stream, *format));
    if (output.request == &CsiRequirements::raw_output && !routing_.pd_streams.empty())
      wdma->data_formats[kPdStream] = wdma->data_formats[kImageStream];
    const bool has_two_images = output.request == &CsiRequirements::pd_output && routing_.pd_streams.size() > 1;
    const auto bytes = static_cast<int64_t>(format->GetSizeInBytes()) * (has_two_images ? 2 : 1);
    routing_.required_bytes += bytes;
    wdma->bandwidth += bytes * routing_.max_fps;
    wdma->sizes[output.stream] = format->GetSize();
    LOG(VERBOSE) << "[CSI BW] Camera ID(" << routing_.GetCameraText() << ") wdma " << static_cast<int>(wdma->id) << " "
                 << format->DebugStr() << " size: " << bytes << " csi wdma data format "
                 << *wdma->data_formats[output.stream] << " required_byte: " << routing_.required_bytes;
    return OkStatus();
  }

  CsiRouting& routing_;
  const CsiRequirements& requirements_;
  CsiResourceSet taken_;
  uint32_t usage_;  // not served yet
};

}  // namespace

int64_t CsiWdmaRoute::GetWdmaPixelBytes() const {
  float bytes = 0;
  for (int stream = 0; stream < kNumCsiStreams; ++stream) {
    const auto row = std::ranges::find_if(kDataFormats, [&](const DataFormat& format) {
      return data_formats[stream] == format.code || data_formats[stream] == format.zsl_code;
    });
    if (row != std::end(kDataFormats)) bytes += row->bytes_per_pixel * sizes[stream].width;
  }
  return static_cast<int64_t>(bytes);
}

const CsiRouting::PdStream* CsiRouting::FindPdStream(PdType type) const {
  const auto found = std::ranges::find(pd_streams, type, &PdStream::type);
  return found != pd_streams.end() ? &*found : nullptr;
}

const CsiRouting::PdStream* CsiRouting::FindPdStreamOnChannel(int32_t channel) const {
  const auto found = std::ranges::find(pd_streams, channel, &PdStream::channel);
  return found != pd_streams.end() ? &*found : nullptr;
}

const rezaz_api::SensorImage* CsiRouting::GetChannelStream(int32_t channel) const {
  if (channel == 0) return &sensor_output.image;
  if (const PdStream* const pd = FindPdStreamOnChannel(channel)) return &pd->image;
  if (channel == 2 && sensor_output.embedded_data) return &*sensor_output.embedded_data;
  if (channel == 3 && csi_info.image_stats) return &*csi_info.image_stats;
  return nullptr;
}

std::string CsiRouting::GetCameraText() const {
  return camera_id ? std::to_string(camera_id->GetVorivuCameraHalIdDeprecated()) : "not set";
}

std::string CsiRouting::ToString() const {
  const auto id = [](const std::optional<CsiWdmaRoute>& wdma) { return wdma ? static_cast<int>(wdma->id) : -1; };
  const int32_t wdma_input = pdp_wdma && !csis_wdma ? csi::kFirstPdpWdmaInput + pdp_channel : ebuf_channel;
  const Size pd_size = sensor_output.pd ? sensor_output.pd->size : Size();
  return fmt::format(
      "Camera ID:{}, CSIS LINK:{}, CSIS EBUF:{}, WDMA INPUT:{}, CSIS WDMA:{}, PDP WDMA:{}, ZSL WDMA:{}, EBUF CH:{}, "
      "PDP CH:{}, USAGE:{:#x}, sensor image: {}x{}, sensor pd: has value:{}: {}x{}",
      GetCameraText(), csis_link, ebuf_channel, wdma_input, id(csis_wdma), id(pdp_wdma), id(zsl_wdma), ebuf_channel,
      pdp_channel, usage, sensor_output.image.size.width, sensor_output.image.size.height, sensor_output.pd.has_value(),
      pd_size.width, pd_size.height);
}

StatusOr<CsiRouting> ExtendRouting(CsiRouting routing, const CsiRequirements& requirements, CsiResourceSet taken,
                                   int32_t num_ebuf_channels) {
  if (requirements.power_up_only) return routing;
  constexpr uint32_t kBothWdmas = UsageMask::kCsiWdma | UsageMask::kPdpWdma;
  if ((requirements.usage & kBothWdmas) == kBothWdmas && requirements.camera_id) {
    return InvalidArgumentError(
        "Both UsageMask::kCsiWdma and UsageMask::kPdpWdma cannot be true currently, and camera_id must be assigned");
  }
  if (requirements.max_fps == 0) return InvalidArgumentError(" max fps cannot be 0 ");

  routing.max_fps = requirements.max_fps;
  if (routing.frame_rate == 0) routing.frame_rate = requirements.frame_rate;
  routing.batch_size = std::max(routing.batch_size, requirements.batch_size);  // not every role knows it
  RETURN_IF_ERROR(RoutingPlanner(routing, requirements, taken).Plan(num_ebuf_channels));
  return routing;
}

}  // namespace rezaz
