#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_link.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_phy.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_registers.h"

namespace rezaz {
namespace {

using namespace csi;

constexpr RegisterField kLowHalf{0, 16};
constexpr RegisterField kHighHalf{16, 16};

// A channel without a stream waits for a data type that never comes.
uint32_t GetChannelConfig(int32_t channel, const rezaz_api::SensorImage* stream) {
  constexpr RegisterField kDataType{2, 6}, kPixelMode{12, 2}, kParallelMode{14, 2}, kVirtualChannel{16, 5};
  constexpr uint32_t kNoDataType = 63, kQuadPixel = 2, kParallel64Bits = 2;
  if (stream == nullptr) return kDataType(kNoDataType) | kPixelMode(kQuadPixel) | kVirtualChannel(channel);
  return kDataType(static_cast<uint32_t>(stream->data_type)) | kPixelMode(kQuadPixel) |
         kParallelMode(channel == 3 ? kParallel64Bits : 0) | kVirtualChannel(stream->virtual_channel);
}

// Statistics are stored as they come, without a size.
uint32_t GetChannelResolution(const CsiRouting& routing, int32_t channel) {
  const rezaz_api::SensorImage* stream = routing.GetChannelStream(channel);
  const bool is_stats = routing.csi_info.image_stats && stream == &*routing.csi_info.image_stats;
  return stream == nullptr || is_stats ? 0 : kLowHalf(stream->size.width) | kHighHalf(stream->size.height);
}

void AppendLinkRegisters(IoEntryBuilder& io, const CsiRouting& routing) {
  constexpr uint32_t kDebugOptions = 1 << 23, kAllChannels = 0xF, kClockAndAllLanes = 0x1F;
  constexpr RegisterField kShortSpacers{0, 15}, kShortEnable{15, 1}, kLongSpacers{16, 15}, kLongEnable{31, 1};
  constexpr RegisterField kEnable{0, 1}, kLanes{8, 2}, kInterleaveMode{10, 2}, kDeskewLevel{13, 3}, kCphy{21, 1};
  constexpr uint32_t kByDataTypeAndVirtualChannel = 3;

  const int32_t link = routing.csis_link;
  io.Write(link, kDbgOptionSuite, kDebugOptions).Write(link, kIntSrc0, 0).Write(link, kIntSrc1, 0);
  for (int32_t channel = 0; channel < kNumLogicalChannels; ++channel)
    io.Write(link, kIspConfig[channel], GetChannelConfig(channel, routing.GetChannelStream(channel)));
  for (int32_t channel = 0; channel < kNumLogicalChannels; ++channel)
    io.Write(link, kIspResol[channel], GetChannelResolution(routing, channel));
  const CsiLrteSetting lrte = routing.csi_info.lrte.value_or(CsiLrteSetting());
  io.Write(link, kLrteConfig,
           kShortSpacers(lrte.short_packet_spacers) | kShortEnable(lrte.short_packet_enabled) |
               kLongSpacers(lrte.long_packet_spacers) | kLongEnable(lrte.long_packet_enabled));
  io.Write(link, kUpdateShadow, kAllChannels).Write(link, kPhyCmnCtrl, kClockAndAllLanes);
  io.Write(link, kCmnCtrl,
           kEnable(1) | kLanes(routing.csi_info.num_lanes - 1) | kInterleaveMode(kByDataTypeAndVirtualChannel) |
               kDeskewLevel(2) | kCphy(routing.csi_info.is_cphy));
}

void AppendEbufRegisters(IoEntryBuilder& io, const CsiRouting& routing, const CsiSettings& settings) {
  constexpr uint32_t kPixelsPerClock = 4, kOutputBlanking = 44;
  const auto size_of = [](const Size& size) { return kLowHalf(size.width / kPixelsPerClock) | kHighHalf(size.height); };
  const rezaz_api::SensorOutput& output = routing.sensor_output;
  io.SetBaseOffset(kEbufChannelStride * routing.ebuf_channel)
      .Write(kEbufBlock, kEbufImageSize, size_of(output.image.size))
      .Write(kEbufBlock, kEbufPdSize, output.pd ? size_of(output.pd->size) : 0)
      .Write(kEbufBlock, kEbufOutSyncCtrl, kOutputBlanking)
      .Write(kEbufBlock, kEbufCtrlEn, 1)
      .Write(kEbufBlock, kEbufLevelThreshold,
             settings.ebuf_level_thresholds[0] | settings.ebuf_level_thresholds[1] << 4)
      .Write(kEbufBlock, kEbufGenFakeSignal, 0);
}

uint32_t PdpLinkBit(const CsiRouting& routing) {
  return 1u << (routing.csis_link + kCsisLinkNum * routing.pdp_channel);
}

}  // namespace

Status EnableLinkInterrupts(QmisClient& client, const CsiRouting& routing, bool enable) {
  if (!routing.HasLink()) return OkStatus();
  const int32_t link = routing.csis_link;
  const EventId frame_events[] = {FrameEndEvent(link), FrameStartEvent(link)};
  // Frames are numbered from here, but interrupts that the last stop failed to switch off would be counted on.
  if (enable) RETURN_IF_ERROR(client.UpdateEventControls(client.GetDeviceId(), frame_events, 0));
  RETURN_IF_ERROR(
      client.UpdateEventControls(client.GetDeviceId(), frame_events, enable ? kEventIrqEnable | kEventQueueEnable : 0));
  RETURN_IF_ERROR(client.UpdateEventControls(client.GetDeviceId(), GetEnabledLinkErrors(link),
                                             enable ? kEventIrqEnableOnce | kEventQueueEnable : 0));
  const uint32_t mask = enable ? 0x7F : 0;
  RETURN_IF_ERROR(client.RegisterWrite(link, kIntMsk1, mask))
      << fmt::format("Write CSIS_INT_MASK1 0x{:x} failed", mask);
  return OkStatus();
}

Status ConfigureLink(QmisClient& client, const CsiRouting& routing, const CsiSettings& settings) {
  if (!routing.HasLink()) return OkStatus();
  LOG(INFO) << "Camera ID(" << routing.GetCameraText() << ") CSI PHY configuration.";
  RETURN_IF_ERROR(
      ConfigurePhy(client, routing.csis_link, routing.csi_info.num_lanes, routing.mipi_rate, routing.csi_info.is_cphy));

  IoEntryBuilder io(&client);
  io.Write(kRoutingBlock, kEbufInputSelect[routing.ebuf_channel], routing.csis_link);
  if (routing.pdp_channel >= 0) {
    io.Write(kRoutingBlock, kPdpInputSelect[routing.pdp_channel], routing.ebuf_channel);
    io.Modify(kRoutingBlock, kPdpLinkEnable, PdpLinkBit(routing), PdpLinkBit(routing));
  }
  const Size size = routing.sensor_output.image.size;
  LOG(INFO) << " csi_link_info_.csis_link: " << routing.csis_link << " w: " << size.width << "  h: " << size.height;
  AppendLinkRegisters(io, routing);
  AppendEbufRegisters(io, routing, settings);
  RETURN_IF_ERROR(io.Submit().status());
  return settings.debug_logging ? DumpPdpMuxStatus(client) : OkStatus();
}

Status SetLinkEnabled(QmisClient& client, const CsiRouting& routing, bool enable) {
  if (!routing.HasLink()) return OkStatus();
  const uint32_t bit = 1u << routing.csis_link;
  return client.RegisterModify(kRoutingBlock, kLinkEnable, enable ? bit : 0, bit);
}

Status StopLink(QmisClient& client, const CsiRouting& routing, const CsiSettings& settings) {
  if (!routing.HasLink()) return OkStatus();
  const int32_t link = routing.csis_link;
  IoEntryBuilder io(&client);
  io.Modify(kRoutingBlock, kLinkEnable, 0, 1u << link);
  io.Write(link, kPhyCmnCtrl, 0).Write(link, kCmnCtrl, kLinkSwReset).Poll(link, kPhyCmnCtrl, 0, 1, kPollLimit);
  if (settings.debug_logging) LOG(INFO) << io.DebugString();
  RETURN_IF_ERROR(io.Submit().status()) << "Camera ID(" << routing.GetCameraText() << ") Stop HW failed.";
  return OkStatus();
}

void DumpLinkRegisters(QmisClient& client, const CsiRouting& routing) {
  constexpr uint32_t kLinkBlockSize = 1800;
  DumpRegisters(fmt::format("CSI-LINK{}", routing.csis_link), &client, routing.csis_link, kLinkBlockSize);
}

Status ConfigureWdmaInput(QmisClient& client, const CsiRouting& routing) {
  const auto select = [&](const CsiWdmaRoute& wdma, uint32_t input) {
    const uint32_t instance = static_cast<uint32_t>(wdma.id) - static_cast<uint32_t>(CsisWdmaId::kCsis0);
    return client.RegisterWrite(kRoutingBlock, kWdmaInputSelect[instance], input);
  };
  if (routing.csis_wdma) RETURN_IF_ERROR(select(*routing.csis_wdma, routing.ebuf_channel));
  if (routing.pdp_wdma) RETURN_IF_ERROR(select(*routing.pdp_wdma, kFirstPdpWdmaInput + routing.pdp_channel));
  return OkStatus();
}

Status DisconnectPdp(QmisClient& client, const CsiRouting& routing) {
  if (routing.pdp_channel < 0) return OkStatus();
  IoEntryBuilder io(&client);
  io.Write(kRoutingBlock, kPdpInputSelect[routing.pdp_channel], kNoPdpInput);
  if (routing.HasLink()) io.Modify(kRoutingBlock, kPdpLinkEnable, 0, PdpLinkBit(routing));
  return io.Submit().status();
}

Status DumpPdpMuxStatus(QmisClient& client) {
  IoEntryBuilder io(&client);
  for (int32_t channel = 0; channel < kNumPdpChannels; ++channel) io.Read(kRoutingBlock, kPdpInputSelect[channel]);
  ASSIGN_OR_RETURN(const auto values, io.Submit());
  LOG(INFO) << "Dump PDP MUX Status => csis_sc_con0 :" << values[0].Value() << ", csis_sc_con1: " << values[1].Value()
            << ", csis_sc_con2: " << values[2].Value();
  return OkStatus();
}

}  // namespace rezaz
