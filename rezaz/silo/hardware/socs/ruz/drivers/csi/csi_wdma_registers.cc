#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_wdma_registers.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_registers.h"

namespace rezaz {
namespace {

using namespace csi;

constexpr RegisterField kResolutionWidth{0, 15};
constexpr uint32_t kSkipEnable = 0x80000000;
constexpr uint32_t kInvalidAddress = 0xDEADBEEF;

// The width of phase detection is written when the DMA is initialised, and statistics have none.
struct StreamRecipe {
  std::string_view data_type_name;
  std::string_view batch_name;
  bool writes_resolution;
};
constexpr StreamRecipe kRecipes[kNumCsiStreams] = {
    {"image", "", true}, {"pd", "pd ", false}, {"embedded", "", true}, {"image stats", "image stats ", false}};

uint32_t GetControlWord(bool enable, uint32_t first_slot) {
  return kDmaEnable(enable) | kDmaUpdatePointers(1) | kDmaFirstSlot(first_slot) | kDmaSkipPointer(first_slot - 1);
}

bool IsLossy(BufferCompression compression) {
  return compression >= BufferCompression::kHbwcLossy96 && compression <= BufferCompression::kHbwcLossy128;
}

uint32_t GetCompressionMode(BufferCompression compression) {
  constexpr uint32_t kLossy = 2, kLossless = 5;
  if (compression == BufferCompression::kHbwcLossless) return kLossless;
  return IsLossy(compression) ? kLossy : 0;
}

Status CheckBatch(const CsiDmaBatch& batch, const CsiWdmaRoute& route) {
  const StreamRecipe& recipe = kRecipes[batch.stream];
  const std::string_view sparse = batch.stream == kPdStream && batch.channel == 3 ? "sparse " : "";
  if (!route.data_formats[batch.stream])
    return InvalidArgumentErrorBuilder() << sparse << recipe.data_type_name << " dma data type must be set ";
  if (batch.buffers.size() <= kMaxFroFramesPerBatch) return OkStatus();
  return InvalidArgumentErrorBuilder() << "max supported " << sparse << recipe.batch_name
                                       << "fro frames per batch = " << kMaxFroFramesPerBatch << ", user request "
                                       << sparse << recipe.batch_name << "frame per batch = " << batch.size();
}

}  // namespace

CsiWdmaRegisters::CsiWdmaRegisters(QmisClient* client, CsisWdmaId id) : client_(client), id_(id) {}

int64_t CsiWdmaRegisters::GetBaseOffset(int32_t channel) const {
  const int32_t instance = static_cast<int32_t>(id_) - static_cast<int32_t>(CsisWdmaId::kCsis0);
  return kDmaInstanceStride * instance + kDmaChannelStride * channel;
}

IoEntryBuilder& CsiWdmaRegisters::Select(IoEntryBuilder& io, int32_t channel) const {
  return io.SetBaseOffset(GetBaseOffset(channel));
}

Status CsiWdmaRegisters::InitializeDma(const CsiWdmaRoute& route, const CsiRouting& routing) const {
  constexpr uint32_t kRaw14In16Bits = 30, kPackedRaw10 = 7;
  IoEntryBuilder io(client_);
  for (int32_t channel = 0; channel < kNumLogicalChannels; ++channel)
    Select(io, channel).Write(kDmaBlock, kDmaFrameDequeueCount, 1);
  Select(io).Write(kDmaBlock, kDmaDataCtrl, 0).Write(kDmaBlock, kDmaCtrl, kDmaEnable(1));
  io.Write(kDmaBlock, kDmaFormat, id_ < CsisWdmaId::kStrp0 ? kRaw14In16Bits : kPackedRaw10);
  io.Write(kDmaBlock, kDmaCtrl, 0);
  for (const CsiRouting::PdStream& stream : routing.pd_streams) {
    if (!route.data_formats[kPdStream]) continue;
    Select(io, stream.channel).Write(kDmaBlock, kDmaFormat, *route.data_formats[kPdStream]);
    io.Write(kDmaBlock, kDmaResolution, kResolutionWidth(stream.image.size.width));
  }
  for (uint32_t slot = 0; slot < kNumDmaSlots; ++slot) Select(io).Write(kDmaBlock, kDmaAddress[slot], kInvalidAddress);
  return io.Submit().status();
}

Status CsiWdmaRegisters::AppendBatches(IoEntryBuilder& io, std::span<const CsiDmaBatch> batches, bool upper_half,
                                       const CsiWdmaRoute& route, ChipRevision chip_revision) const {
  uint32_t compression_mode = 0;
  uint32_t frames_per_batch = 0;
  for (const CsiDmaBatch& batch : batches) {
    RETURN_IF_ERROR(CheckBatch(batch, route));
    const uint32_t first_slot = upper_half && batch.size() > 1 ? kNumDmaSlots / 2 : 0;
    uint32_t used_slots = 0;
    uint32_t skipped_slots = ~0u;  // slot 0 in the highest bit
    Select(io, batch.channel).Write(kDmaBlock, kDmaStride, batch.stride);
    for (uint32_t slot = first_slot; const CsiDmaBuffer& buffer : batch.buffers) {
      io.Write(kDmaBlock, kDmaAddress[slot], buffer.address);
      used_slots |= 1u << slot;
      if (buffer.address != 0) skipped_slots &= ~(0x80000000u >> slot);
      ++slot;
    }
    if (batch.stream == kImageStream) {
      RETURN_IF_ERROR(AppendCompression(io, batch, first_slot, chip_revision));
      compression_mode = GetCompressionMode(batch.compression);
    }
    io.Write(kDmaBlock, kDmaSkip, kSkipEnable).Write(kDmaBlock, kDmaSkipSequence, skipped_slots);
    io.Write(kDmaBlock, kDmaFormat, *route.data_formats[batch.stream]);
    if (kRecipes[batch.stream].writes_resolution) io.Write(kDmaBlock, kDmaResolution, kResolutionWidth(batch.width));
    io.Write(kDmaBlock, kDmaFrameCountSequence, used_slots)
        .Write(kDmaBlock, kDmaCtrl, GetControlWord(true, first_slot));
    frames_per_batch |= (batch.size() - 1) << 4 * batch.channel;
  }
  Select(io).Write(kDmaBlock, kDmaHbwcCtrl, compression_mode).Write(kDmaBlock, kDmaFroFrameNum, frames_per_batch);
  return OkStatus();
}

Status CsiWdmaRegisters::AppendCompression(IoEntryBuilder& io, const CsiDmaBatch& batch, uint32_t first_slot,
                                           ChipRevision chip_revision) const {
  if (batch.compression == BufferCompression::kHbwcLossless) {
    io.Write(kDmaBlock, kDmaHeaderStride, batch.header_stride);
    for (uint32_t slot = first_slot; const CsiDmaBuffer& buffer : batch.buffers)
      io.Write(kDmaBlock, kDmaHeaderAddress[slot++], buffer.header_address);
  } else if (IsLossy(batch.compression)) {
    CHECK(IsPro(chip_revision)) << "On ruz, Lossy hbwc is not supported";
    ASSIGN_OR_RETURN(const uint32_t block_size, GetHbwcLossyInfo(batch.format));
    io.Write(kDmaBlock, kDmaLossyBlockSize, block_size);
  }
  return OkStatus();
}

void CsiWdmaRegisters::AppendDisableEntry(IoEntryBuilder& io, int32_t channel) const {
  Select(io, channel).Write(kDmaBlock, kDmaCtrl, GetControlWord(false, 0));
}

void CsiWdmaRegisters::AppendBwLimiter(IoEntryBuilder& io, int64_t bandwidth, uint32_t cycles_per_us,
                                       float headroom) const {
  constexpr RegisterField kEnable{0, 1}, kCycles{16, 12}, kBytesPer10Us{0, 16}, kBytesPerUs{16, 16};
  const auto bytes_per_us = static_cast<int32_t>(bandwidth / 1'000'000 + 1);
  const auto with_headroom = [&](int32_t bytes) { return SaturatingCast<uint16_t>((headroom + 1) * bytes); };
  const uint32_t limits = kBytesPer10Us(with_headroom(10 * bytes_per_us)) | kBytesPerUs(with_headroom(bytes_per_us));
  Select(io).Write(kDmaBlock, kDmaBwLimit0, bandwidth > 0 ? kEnable(1) | kCycles(cycles_per_us) : 0);
  io.Write(kDmaBlock, kDmaBwLimit1, bandwidth > 0 ? limits : 0).Write(kDmaBlock, kDmaBwLimit2, 0);
}

StatusOr<uint32_t> CsiWdmaRegisters::ReadActiveControl(int32_t channel) const {
  RegisterDescriptor control = kDmaActiveCtrl;
  control.offset += GetBaseOffset(channel);
  ASSIGN_OR_RETURN(const uint64_t value, client_->RegisterRead(kDmaBlock, control));
  return static_cast<uint32_t>(value);
}

StatusOr<std::string> CsiWdmaRegisters::DescribeChannel(int32_t channel) const {
  IoEntryBuilder io(client_);
  Select(io, channel).Read(kDmaBlock, kDmaActiveCtrl).Read(kDmaBlock, kDmaFroFrame);
  ASSIGN_OR_RETURN(const auto values, io.Read(kDmaBlock, kDmaAddress[0]).Read(kDmaBlock, kDmaCtrl).Submit());
  const uint32_t active = values[0].Value();
  return fmt::format(
      "dma enable = {}, active frame ptr = {}, active_dma_ctr = {:x}, current fro frame = {:x}, dma_addr = 0x{:x}, "
      "dma_ctrl = 0x{:x}",
      kDmaEnable.Get(active), kDmaFirstSlot.Get(active), active, values[1].Value(), values[2].Value(),
      values[3].Value());
}

}  // namespace rezaz
