#include "rezaz/silo/hardware/socs/ruz/controllers/stream_interface/stream_connection.h"

#include <utility>

#include "absl/algorithm/container.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

constexpr HalPixelFormat kTwoPlaneFormats[] = {HalPixelFormat::YCBCR_420_888,     HalPixelFormat::YCBCR_420_HBWC,
                                               HalPixelFormat::YCBCR_10_HBWC,     HalPixelFormat::YCBCR_420_HBWC_L64,
                                               HalPixelFormat::YCBCR_10_HBWC_L64, HalPixelFormat::YCBCR_10_HBWC_L128,
                                               HalPixelFormat::YCBCR_10_PACKED};

StatusOr<std::vector<VotfLinkSettings>> GetPlaneSettings(HalPixelFormat format, int32_t height) {
  constexpr int32_t kCompressedBlockLines = 4;
  const BufferCompression compression = HalPixelFormatToBufferCompression(format);
  const auto plane = [&](int32_t lines) -> VotfLinkSettings {
    if (!IsHbwcBufferCompression(compression)) return {static_cast<uint16_t>(lines)};
    return {static_cast<uint16_t>((lines + kCompressedBlockLines - 1) / kCompressedBlockLines * kCompressedBlockLines),
            compression};
  };
  if (absl::c_linear_search(kTwoPlaneFormats, format)) return std::vector{plane(height), plane(height / 2)};
  if (format == HalPixelFormat::YV12) return std::vector{plane(height), plane(height / 2), plane(height / 2)};
  return FailedPreconditionErrorBuilder()
         << kStreamInterfacePrefix << "Not supported format!, " << FormatToString(format);
}

}  // namespace

StreamConnection::Terms StreamConnection::GetTerms() const {
  MutexLock lock(mutex_);
  return terms_;
}

void StreamConnection::SetTerms(Terms terms) {
  MutexLock lock(mutex_);
  terms_ = std::move(terms);
}

Status StreamConnection::SetUp(const StreamSetupInfo& setup_info) {
  MutexLock lock(mutex_);
  if (!terms_.IsComplete()) {
    return FailedPreconditionErrorBuilder()
           << kStreamInterfacePrefix << "Invalid H/W IP number, producer: " << EnumToValue(terms_.producer)
           << " consumer: " << EnumToValue(terms_.consumer);
  }
  if (!terms_.hw_dma_sync_enabled) return OkStatus();

  const bool is_producer = setup_info.role == LinkRole::kProducer;
  const char* const side = is_producer ? "producer" : "consumer";
  const HalPixelFormat format = setup_info.format.GetHalPixelFormat();
  // An application's streams and requests decide on size and format, so these cost a frame and not the process. The
  // link counts lines: cameras whose pictures differ in width may share it.
  if (terms_.stream_size.height != setup_info.size.height) {
    return InvalidArgumentErrorBuilder() << kStreamInterfacePrefix
                                         << "Image size for the producer and the consumer must be the same, old: "
                                         << terms_.stream_size << ", new: " << setup_info.size;
  }
  if (!stream_format_.has_value()) {
    stream_format_ = format;
    LOG(INFO) << "Image format set to " << setup_info.format.ToString() << " for producer "
              << BlockIdToString(terms_.producer) << ", consumer " << BlockIdToString(terms_.consumer) << " at frame "
              << setup_info.frame_number << " by the " << side;
  }
  if (stream_format_ != format) {
    return InvalidArgumentErrorBuilder() << kStreamInterfacePrefix
                                         << "Image format for the producer and the consumer must be the same, old: "
                                         << FormatToString(*stream_format_) << ", new: " << FormatToString(format);
  }
  CHECK(!setup_info.component_dma_ids.empty()) << kStreamInterfacePrefix << "Empty dma ids have passed for " << side;
  std::vector<uint32_t>& dma_ids = is_producer ? producer_component_dma_ids_ : consumer_component_dma_ids_;
  if (dma_ids.empty()) dma_ids = setup_info.component_dma_ids;
  CHECK(dma_ids == setup_info.component_dma_ids)
      << kStreamInterfacePrefix << "DMA ids for the " << side << " must not change";

  if (votf_connected_ || producer_component_dma_ids_.empty() || consumer_component_dma_ids_.empty()) return OkStatus();
  return ConnectPlanes();
}

Status StreamConnection::ConnectPlanes() {
  CHECK(consumer_component_dma_ids_.size() == producer_component_dma_ids_.size())
      << kStreamInterfacePrefix << "Number of DMA ID for the producer and the comsumer must be the same";
  ASSIGN_OR_RETURN(const std::vector<VotfLinkSettings> planes,
                   GetPlaneSettings(*stream_format_, terms_.stream_size.height));
  if (producer_component_dma_ids_.size() < planes.size()) {
    return InvalidArgumentErrorBuilder() << kStreamInterfacePrefix << producer_component_dma_ids_.size()
                                         << " DMA ids for " << planes.size() << " planes";
  }
  for (size_t plane = 0; plane < planes.size(); ++plane) {
    RETURN_IF_ERROR(votf_driver_.Connect(terms_.producer, producer_component_dma_ids_[plane], terms_.consumer,
                                         consumer_component_dma_ids_[plane], planes[plane]));
  }
  votf_connected_ = true;
  LOG(INFO) << kStreamInterfacePrefix << "VOTF connected, producer: " << EnumToValue(terms_.producer)
            << " consumer: " << EnumToValue(terms_.consumer);
  return OkStatus();
}

Status StreamConnection::Flush() {
  MutexLock lock(mutex_);
  if (!votf_connected_) return OkStatus();
  for (size_t plane = 0; plane < producer_component_dma_ids_.size(); ++plane) {
    RETURN_IF_ERROR(votf_driver_.Flush(terms_.producer, producer_component_dma_ids_[plane], terms_.consumer,
                                       consumer_component_dma_ids_[plane]));
  }
  return OkStatus();
}

}  // namespace rezaz
