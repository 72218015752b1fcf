/*
 * Models a camera receiver: registers for each link, a table of write DMAs, and the routing
 * between links, pre-processor cores and DMAs. StartFrame checks the link, lets the DMAs take over
 * their registers under mutex_, then adds steps to a FramePassage that store the images and raise
 * the end events. StartPdpFrame does the same for a frame of one core without a link. The steps
 * take the lock themselves, and Store, EndTransfer and EndFrame first test whether a reset has
 * overtaken them.
 */
#include "platform/imaging_driver/models/csi.h"

#include <algorithm>
#include <utility>

#include "platform/imaging_driver/models/pdp.h"
#include "platform/imaging_driver/row_loops/raw_rows.h"

namespace imaging_driver {
namespace {

// In each link's block.
constexpr uint32_t kVersion = 0x0;
constexpr uint32_t kCommonControl = 0x4;
constexpr uint32_t kFrameCount = 0x500;
constexpr uint32_t kVersionValue = 0x05040000;
constexpr uint32_t kLinkResetBit = 1 << 1;
constexpr uint32_t Resolution(int channel) { return 0x44 + 0x10 * channel; }

constexpr int kDmaBlock = 9;
constexpr uint32_t kCommonDmaControl = 0x8;
constexpr uint32_t kDmaResetBit = 1 << 0;
constexpr int kNumDmas = 10;  // the first three store the pre-processor's contexts
constexpr int kFirstCsisDma = 6;
constexpr int kNumChannels = 4;
constexpr int kEmbeddedChannel = 2;
// Channels lie kChannelStride apart within an instance: instance 6, channel 1 starts at 7 * 0x1000
// + 0x100 = 0x7100.
constexpr uint32_t kDmaStride = 0x1000;  // the first lies one stride into the block
constexpr uint32_t kChannelStride = 0x100;
constexpr uint32_t DmaStartCode(int instance, int channel) { return 0x404 + 0x20 * instance + channel; }
constexpr uint32_t DmaEndCode(int instance, int channel) { return 0x408 + 0x20 * instance + channel; }

// In the system block. Cores and DMAs name a channel of the elastic buffer, which names a link.
constexpr uint32_t kNumEbufChannels = 4;
constexpr uint32_t PdpInput(int core) { return 0x408 + 4 * core; }
constexpr uint32_t DmaInput(int instance) { return 0x414 + 4 * (instance - kFirstCsisDma); }
constexpr uint32_t EbufInput(int channel) { return 0x430 + 4 * channel; }
constexpr uint32_t kFirstPdpOutput = 8;  // as the input of a DMA

constexpr int kSensorBits = 10;

// Follows two hops: if the input register holds 2 and EbufInput(2) holds 3, it leads to link 3.
// Values from 4 up name no channel and are turned down before they could select a register past
// the fourth.
bool LeadsTo(const RegisterBank& system, uint32_t input_register, int link) {
  const uint32_t channel = system.Get(input_register);
  return channel < kNumEbufChannels && system.Get(EbufInput(channel)) == static_cast<uint32_t>(link);
}

PdpModel* FindPdp(Machine& machine) { return dynamic_cast<PdpModel*>(&machine.node("pdp").model()); }

std::shared_ptr<RawFrame> MakePdFrame(uint32_t number, int width, int height) {
  return std::make_shared<RawFrame>(RawFrame{
      .width = width, .height = height, .number = number, .pixels = Pixels(static_cast<size_t>(width) * height)});
}

// Green samples, the left and the right view interleaved.
RawFramePtr MakePdImage(const RawFrame& frame, int width, int height) {
  const std::shared_ptr<RawFrame> image = MakePdFrame(frame.number, width, height);
  const int pairs = (width + 1) / 2;
  uint16_t* pixel = image->pixels.data();
  for (int y = 0; y < height; ++y) {
    // Rounded down to an even row, so that the colours lie in the same order in each row taken:
    // with 3000 rows scaled to 1000, y = 1 gives 3, then 2.
    const uint16_t* row = &frame.pixels[static_cast<size_t>(y * frame.height / height & ~1) * frame.width];
    const int green = frame.order == 1 || frame.order == 2 ? 1 : 0;
    for (int x = 0; x < width; ++x) {
      // Even x take the left view, odd x the right one, shifted by the disparity: for a disparity
      // of 3, x = 20 reads pair 10 and x = 21 pair 7. The clamp repeats the edge pair where the
      // shift leaves the row.
      const int pair = std::clamp(x / 2 - (x % 2) * frame.pd_disparity.value_or(0), 0, pairs - 1);
      *pixel++ = row[pair * (frame.width / 2) / pairs * 2 + green];
    }
  }
  return image;
}

// What a sparse sensor sends: a header, and for every window a record of five bytes, as many as four packed pixels.
RawFramePtr MakePdRecords(const RawFrame& frame, int width, int height) {
  constexpr std::array<uint8_t, 4> kHeader = {0, 2 << 6, 0, 0};  // the mode of the windows
  constexpr int kFractions = 16;
  constexpr int kConfidence = 1023;
  // Sixteenths of a pixel in ten bits of two's complement: -2 becomes -32 & 0x3FF = 0x3E0. The
  // record is then 0xFF, 0xFE, 0, 0, with the confidence in the first ten bits and the disparity
  // in the next ten.
  const int disparity = frame.pd_disparity.value_or(0) * kFractions & 0x3FF;
  const std::array<uint8_t, 4> record = {kConfidence >> 2,
                                         static_cast<uint8_t>((kConfidence & 3) << 6 | disparity >> 4),
                                         static_cast<uint8_t>(disparity << 4), 0};
  const std::shared_ptr<RawFrame> image = MakePdFrame(frame.number, width, height);
  // Each byte becomes the upper eight bits of a 10-bit pixel. The low bits are 0, and so is the
  // fifth byte of four packed pixels.
  for (size_t i = 0; i < image->pixels.size(); ++i)
    image->pixels[i] = (i < kHeader.size() ? kHeader : record)[i % record.size()] << 2;
  return image;
}

}  // namespace

CsiModel::CsiModel(DeviceHost& host) : DeviceModel(host) {
  // Ordered by instance, then channel: DmaOf and FindDma rely on the index instance * kNumChannels
  // + channel.
  for (int instance = 0; instance < kNumDmas; ++instance) {
    for (int channel = 0; channel < kNumChannels; ++channel) dmas_.emplace_back(kDmaStride * (instance + 1), channel);
  }
}

void CsiModel::SetFrameSink(int link, FrameSink sink) {
  const platform::MutexLock lock(mutex_);
  links_.at(link).sink.swap(sink);
}

void CsiModel::StallLink(int link) {
  const platform::MutexLock lock(mutex_);
  links_.at(link).stalls = true;
}

bool CsiModel::IsEnabled(int link) const { return host().bank(kSystemBlock).Field(kLinkEnable, link, 1) != 0; }

// The DMAs take over their registers before the start is raised: what that triggers is for the next frame.
std::shared_ptr<FramePassage> CsiModel::StartFrame(int link, Nanoseconds start, std::function<RawFramePtr()> capture) {
  platform::MutexLock lock(mutex_);
  Link& state = links_[link];
  if (!IsEnabled(link) || state.busy || state.stalled) return nullptr;
  state.busy = true;
  // EndFrame compares this with the count at that time, so a frame that a reset has overtaken
  // raises no end event.
  const uint64_t resets = state.resets;
  const uint32_t number = host().bank(link).Get(kFrameCount) + 1;
  host().bank(link).Set(kFrameCount, number);
  const std::vector<int> cores = FindCoresBehind(link);
  const std::vector<Transfer> transfers = StartTransfers(link, cores, number);
  // Released before the passage begins, as its steps lock mutex_ themselves.
  lock.unlock();

  const LazyFrame frame(std::move(capture));
  const auto passage = std::make_shared<FramePassage>([this, link] {
    const platform::MutexLock relock(mutex_);
    // A reset does not clear busy, so the link takes no new frame until the old passage has called
    // this.
    links_[link].busy = false;
  });
  host().RaiseEvent(FrameStartCode(link), QMIS_EVENT_HW, start);
  passage->Add(host(), nullptr, [=, this] { EndFrame(link, resets, frame); });
  PassOn(transfers, cores, frame, *passage);
  passage->Begin();
  return passage;
}

void CsiModel::StartPdpFrame(int core, uint32_t number, const LazyFrame& frame, FramePassage& passage) {
  platform::MutexLock lock(mutex_);
  const std::vector<Transfer> transfers = StartTransfers(std::nullopt, {core}, number);
  lock.unlock();
  PassOn(transfers, {core}, frame, passage);
}

std::vector<int> CsiModel::FindCoresBehind(int link) const {
  std::vector<int> cores;
  const PdpModel* pdp = FindPdp(host().machine());
  for (int core = 0; pdp != nullptr && core < PdpModel::kNumCores; ++core) {
    if (LeadsTo(host().bank(kSystemBlock), PdpInput(core), link) && pdp->TakesCameraFrames(core)) cores.push_back(core);
  }
  return cores;
}

std::vector<CsiModel::Transfer> CsiModel::StartTransfers(std::optional<int> link, const std::vector<int>& cores,
                                                         uint32_t number) {
  using enum Transfer::Source;
  std::vector<Transfer> transfers;
  const auto start = [&](Transfer transfer) {
    mutex_.AssertHeld();
    const auto frame = DmaOf(transfer).StartFrame(host().bank(kDmaBlock), number, link);
    if (!frame) return;
    transfer.frame = *frame;
    // The height lies in the upper half: 0x0BB80FA0 gives 0xBB8 = 3000.
    if (link) transfer.height = host().bank(*link).Field(Resolution(transfer.channel), 16, 16);
    transfers.push_back(transfer);
  };
  const RegisterBank& system = host().bank(kSystemBlock);
  for (int instance = kFirstCsisDma; instance < kNumDmas; ++instance) {
    // An input below 8 wraps and turns negative, such as 2 to -6, which matches no core.
    const int core = static_cast<int>(system.Get(DmaInput(instance)) - kFirstPdpOutput);
    const bool from_link = link && LeadsTo(system, DmaInput(instance), *link);
    if (!from_link && std::ranges::count(cores, core) == 0) continue;
    // A transfer from the link carries core 0, since PassOn indexes the outputs with it whatever
    // the source.
    for (int channel = 0; channel < kNumChannels; ++channel)
      start({from_link ? kLink : kPdp, from_link ? 0 : core, instance, channel});
  }
  for (const int core : cores) {
    if (FindPdp(host().machine())->FeedsPreprocessor(core)) start({kPreprocessor, core, core});
  }
  return transfers;
}

void CsiModel::PassOn(const std::vector<Transfer>& transfers, const std::vector<int>& cores, const LazyFrame& frame,
                      FramePassage& passage) {
  for (const Transfer& transfer : transfers) {
    if (transfer.frame.is_first) host().RaiseEvent(DmaStartCode(transfer.instance, transfer.channel));
    if (transfer.frame.is_last) passage.Add(host(), nullptr, [=, this] { EndTransfer(transfer); });
  }
  std::array<PdpModel::Outputs, PdpModel::kNumCores> outputs;
  for (const int core : cores) outputs[core] = FindPdp(host().machine())->StartFrame(core, frame, passage);
  for (const Transfer& transfer : transfers) {
    // Indexed by Transfer::Source, so the order must follow that enum. Where the source or the
    // target is empty, nothing is stored, but the DMA still raises its events.
    const LazyFrame sources[] = {frame, outputs[transfer.core].bayer, outputs[transfer.core].processed};
    const LazyFrame& source = sources[static_cast<int>(transfer.source)];
    if (source && transfer.frame.target) passage.Add(host(), [=, this] { Store(transfer, source); }, nullptr);
  }
}

CsiWriteDma& CsiModel::DmaOf(const Transfer& transfer) {
  return dmas_[transfer.instance * kNumChannels + transfer.channel];
}

void CsiModel::Store(const Transfer& transfer, const LazyFrame& source) {
  // Fetched before the lock is taken, as Get may have to run the capture.
  const RawFramePtr& frame = source.Get();
  if (const platform::MutexLock lock(mutex_); !DmaOf(transfer).IsRunning(transfer.frame.batch)) return;
  const DmaTarget& target = *transfer.frame.target;
  if (transfer.channel == 0) {
    target.Store(host(), frame, transfer.source == Transfer::Source::kPreprocessor ? kProcessedRawBits : kSensorBits);
  } else if (transfer.channel == kEmbeddedChannel || transfer.height == 0) {  // statistics have no size
    target.Fill(host(), transfer.height, frame->number);
  } else {
    const auto make = frame->has_pd_records ? MakePdRecords : MakePdImage;
    target.Store(host(), make(*frame, target.width, transfer.height), kSensorBits);
  }
}

void CsiModel::EndTransfer(const Transfer& transfer) {
  platform::MutexLock lock(mutex_);
  if (!DmaOf(transfer).IsRunning(transfer.frame.batch)) return;
  // The batch is over before the event goes out, so whoever reacts to it finds the DMA done.
  DmaOf(transfer).EndBatch();
  lock.unlock();
  host().RaiseEvent(DmaEndCode(transfer.instance, transfer.channel));
}

void CsiModel::EndFrame(int link, uint64_t resets, const LazyFrame& frame) {
  platform::MutexLock lock(mutex_);
  Link& state = links_[link];
  if (!IsEnabled(link) || state.resets != resets) return;
  // Uses up the request of StallLink: this frame ends without sink or event, and StartFrame
  // refuses new ones until ResetLink.
  state.stalled = std::exchange(state.stalls, false);
  if (state.stalled) return;
  // Copied, so that it can run without the lock while SetFrameSink replaces the original.
  const FrameSink sink = state.sink;
  lock.unlock();
  if (sink) sink(frame.Get());
  host().RaiseEvent(FrameEndCode(link));
}

void CsiModel::ResetLink(int link) {
  ++links_[link].resets;
  links_[link].stalled = false;
  host().bank(link).Set(kFrameCount, 0);
  for (CsiWriteDma& dma : dmas_) dma.ResetIfFedBy(link);
}

void CsiModel::PowerOff() {
  for (int link = 0; link < kNumLinks; ++link) ResetLink(link);
  // Needed after ResetLink as well, since DMAs started by StartPdpFrame have no link.
  for (CsiWriteDma& dma : dmas_) dma.Reset();
}

CsiWriteDma* CsiModel::FindDma(int block, uint32_t offset) {
  // Offset 0x7120 gives instance 7 - 1 = 6 and channel 0x120 / 0x100 = 1. Offsets below the first
  // stride give instance -1 and so no DMA.
  const int instance = static_cast<int>(offset / kDmaStride) - 1;
  const int channel = offset % kDmaStride / kChannelStride;
  if (block != kDmaBlock || instance < 0 || instance >= kNumDmas || channel >= kNumChannels) return nullptr;
  return &dmas_[instance * kNumChannels + channel];
}

uint32_t CsiModel::ReadRegister(int block, uint32_t offset) {
  if (block < kNumLinks && offset == kVersion) return kVersionValue;
  if (const CsiWriteDma* dma = FindDma(block, offset)) {
    if (offset % kChannelStride == CsiWriteDma::kActiveControl) return dma->ReadActiveControl();
    if (offset % kChannelStride == CsiWriteDma::kFroFrame) return dma->ReadFroFrame();
  }
  return DeviceModel::ReadRegister(block, offset);
}

// Resets are over at once.
void CsiModel::WriteRegister(int block, uint32_t offset, uint32_t value) {
  if (block < kNumLinks && offset == kCommonControl && (value & kLinkResetBit) != 0) {
    // Cleared before the value is stored below, so that a driver polling the bit reads the reset
    // as finished.
    value &= ~kLinkResetBit;
    ResetLink(block);
  } else if (block == kDmaBlock && offset == kCommonDmaControl && (value & kDmaResetBit) != 0) {
    value &= ~kDmaResetBit;
    for (CsiWriteDma& dma : dmas_) dma.Reset();
  } else if (CsiWriteDma* dma = FindDma(block, offset);
             dma != nullptr && offset % kChannelStride == CsiWriteDma::kControl) {
    dma->WriteControl(value);
  }
  DeviceModel::WriteRegister(block, offset, value);
}

}  // namespace imaging_driver
