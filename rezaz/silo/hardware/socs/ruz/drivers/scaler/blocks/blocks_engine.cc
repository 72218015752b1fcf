/*
 * Checks the plan of a batch against the limits of the scaler, then turns it into one command that
 * sets the hardware up and starts it. CheckConstraints stands apart and has to pass before the
 * other steps are used. ProcessOneBatch puts the writes of ConfigureBlocks and StartProcessing
 * into the same builder and submits them together. Those steps share the builder's base offset,
 * which each DMA moves to its own registers and which has to be back at 0 for the writes that
 * follow. Over a link, the fences of the input images carry the producer's errors in and the
 * signal to begin out.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/blocks/blocks_engine.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/command_queue_writer.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/dma_register_group.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/blocks/scaler_registers.h"

namespace rezaz {
namespace {

// The registers from here to kFroEnable are written only when is_pro_ is set.
constexpr RegisterDescriptor kInputType{"mcsc", "yuv_main_ctrl_input_type", 0x200};
constexpr RegisterDescriptor kInputWidth{"mcsc", "yuv_main_ctrl_in_img_sz_width", 0x210};
constexpr RegisterDescriptor kInputHeight{"mcsc", "yuv_main_ctrl_in_img_sz_height", 0x214};
constexpr RegisterDescriptor kFroEnable{"mcsc", "yuv_main_ctrl_fro_en", 0x240};

// Of the older chip.
constexpr RegisterDescriptor kFastModeCtrl{"mcsc", "scaler_fast_mode_ctrl_0"};
constexpr RegisterDescriptor kInputSourceCtrl{"mcsc", "input_src_ctrl_0"};
// Written in place of kInputSourceCtrl when the scaler is in the pipe.
constexpr RegisterDescriptor kMainLinearCtrl{"itsc", "scaler_main_linear_ctrl_0"};
constexpr RegisterDescriptor kRdmaStart{"mcsc", "scaler_rdma_start_0"};
constexpr RegisterDescriptor kSecureRdma{"mcsc", "secu_ctrl_seqid_rdma"};
// Holds the batch size less one: a batch of 8 writes 7, a single frame 0.
constexpr RegisterField kFurtherFrames{4, 4};
constexpr uint32_t kOlderInputFromMemory = 2;

constexpr uint32_t kPipeOtfPath = 0x101;
// Positions may be finer than sizes: a crop at left 6 with width 8 passes, but one with width 6 is
// refused.
constexpr int32_t kPositionAlignment = 2;
constexpr int32_t kSizeAlignment = 4;
constexpr size_t kEntriesPerBatch = 512;

// Stops at the first value that is off and names it in the error. Zero passes, so a crop may start
// at the very corner.
Status CheckMultiples(int32_t alignment, std::initializer_list<std::pair<std::string_view, int32_t>> values) {
  for (const auto& [name, value] : values) {
    if (value % alignment == 0) continue;
    return FailedPreconditionErrorBuilder()
           << "Expect " << name << " to be multiple of " << alignment << ", but got " << value;
  }
  return OkStatus();
}

// Each frame needs an address for each plane in use; entries from plane_count on are not looked
// at.
Status CheckBuffer(const ScalerIoBuffer& buffer, std::string_view name) {
  for (const ScalerDmaAddresses& addresses : buffer.dma_addresses) {
    for (int32_t plane = 0; plane < buffer.plane_count; ++plane) {
      if (addresses.frame[plane] != 0) continue;
      return InvalidArgumentErrorBuilder()
             << name << " uses " << buffer.plane_count << " planes, but planes[" << plane << "] address is 0.";
    }
  }
  // An empty list gives the loop above nothing to refuse, so it needs a check of its own.
  if (buffer.dma_addresses.empty()) return InvalidArgumentErrorBuilder() << name << " has no memory";
  return dma::CheckFits(buffer.size, std::ranges::max(buffer.strides));
}

// Polls without waiting. A fence that is not done yet counts as no error, so OK means only that no
// failure is known so far.
Status FirstError(std::span<const std::shared_ptr<Image>> images) {
  for (const auto& image : images) {
    for (const auto& buffer : image->buffers()) {
      if (const FenceState state = buffer->WaitForDone(ZeroDuration()); state && !state->ok()) return *state;
    }
  }
  return OkStatus();
}

}  // namespace

BlocksEngine::BlocksEngine(ChipRevision chip_revision, const ScalerBlocks& blocks)
    : blocks_(blocks), is_pro_(IsPro(chip_revision)) {
  const int32_t block = blocks.register_block;
  // Whether this is set later decides if the input buffer is checked and if the read DMA and the
  // first stage are configured.
  if (!blocks.in_pipe) input_dma_.emplace(ScalerDma::Kind::kInput, block, chip_revision);
  const auto output_kind = blocks.in_pipe ? ScalerDma::Kind::kPipeOutput : ScalerDma::Kind::kOutput;
  // The same k goes to the stages and the output DMA, so the position in chains_ is also the
  // number of the hardware chain.
  for (uint32_t k = 0; k < blocks.chains; ++k) {
    chains_.push_back({{block, k, /*converts_to_420=*/!blocks.in_pipe}, {output_kind, block, chip_revision, k}});
  }
}

Status BlocksEngine::CheckConstraints(const ScalerSequence& sequence) const {
  // ConfigureBlocks uses the position in the sequence as an index into chains_ without a check, so
  // too many outputs must be refused here.
  if (sequence.chains().size() > chains_.size()) {
    return OutOfRangeErrorBuilder() << "Requested " << sequence.chains().size() << " outputs, but " << blocks_.name
                                    << " only supports up to " << chains_.size() << " outputs.";
  }
  // In the pipe no DMA reads the input, so its addresses are not checked; its size still is,
  // below.
  if (input_dma_) RETURN_IF_ERROR(CheckBuffer(sequence.input(), "input"));
  for (size_t k = 0; k < sequence.chains().size(); ++k) {
    RETURN_IF_ERROR(CheckBuffer(sequence.chains()[k].output, StrCat("output[", k, "]")));
  }
  const Size input = sequence.input().size;
  RETURN_IF_ERROR(
      CheckMultiples(kSizeAlignment, {{"Input IMG_HSIZE", input.width}, {"Input IMG_VSIZE", input.height}}));
  for (const ScalerChain& chain : sequence.chains()) {
    const auto& [crop, size] = chain.crop_and_scaler;
    RETURN_IF_ERROR(CheckMultiples(kPositionAlignment,
                                   {{"CropAndScaler SRC_HPOS", crop.left()}, {"CropAndScaler SRC_VPOS", crop.top()}}));
    RETURN_IF_ERROR(CheckMultiples(kSizeAlignment, {{"CropAndScaler SRC_HSIZE", crop.width()},
                                                    {"CropAndScaler SRC_VSIZE", crop.height()},
                                                    {"CropAndScaler DST_HSIZE", size.width},
                                                    {"CropAndScaler DST_VSIZE", size.height}}));
  }
  // A third stage takes what the second gives.
  for (const ScalerChain& chain : sequence.chains()) {
    const Size size = chain.down_scaler.output_size;
    RETURN_IF_ERROR(
        CheckMultiples(kSizeAlignment, {{"DownScaler DST_HSIZE", size.width}, {"DownScaler DST_VSIZE", size.height}}));
  }
  return OkStatus();
}

Status BlocksEngine::ConfigureBlocks(const ScalerSequence& sequence, IoEntryBuilder& io) const {
  const int32_t block = blocks_.register_block;
  // This includes the chains about to be used, whose output DMA is enabled again by its Configure.
  // Without it, a chain used by an earlier batch could stay on.
  for (const Chain& chain : chains_) chain.output.Disable(io);
  for (const Chain& chain : chains_) chain.stages.Disable(io);

  // Disable leaves the base offset at the last chain, while the registers below count from 0.
  io.SetBaseOffset(0);
  if (is_pro_) {
    io.Write(block, kFroEnable, 1);
  } else {
    io.Write(block, kFastModeCtrl, 1 | kFurtherFrames(sequence.batch_size() - 1));
  }
  ConfigureInput(sequence.input(), io);
  if (input_dma_) {
    RETURN_IF_ERROR(input_dma_->Configure(sequence.input(), io));
    ConfigureCropAndUpScaler(block, sequence.crop_and_up_scaler(), io);
  }
  for (size_t k = 0; k < sequence.chains().size(); ++k) {
    const ScalerChain& planned = sequence.chains()[k];
    chains_[k].stages.ConfigureCropAndScaler(planned.crop_and_scaler, io);
    chains_[k].stages.ConfigureDownScaler(planned.down_scaler, io);
    RETURN_IF_ERROR(chains_[k].output.Configure(planned.output, io));
  }
  // The last output DMA has moved the base offset again, and StartProcessing writes without
  // setting one.
  io.SetBaseOffset(0);
  return OkStatus();
}

void BlocksEngine::ConfigureInput(const ScalerIoBuffer& input, IoEntryBuilder& io) const {
  const int32_t block = blocks_.register_block;
  if (!is_pro_) {
    // Each kind of scaler has its own register for this: in the pipe kMainLinearCtrl gets 1,
    // otherwise kInputSourceCtrl gets 2.
    io.Write(block, blocks_.in_pipe ? kMainLinearCtrl : kInputSourceCtrl, blocks_.in_pipe ? 1 : kOlderInputFromMemory);
    io.Write(block, scaler::kInputImgSize, scaler::PackSize(input.size))
        .Write(block, kSecureRdma, input.options.secure);
    return;
  }
  if (!blocks_.in_pipe) io.Write(block, kInputType, 1);
  // Written in both cases, so that it is cleared when the image comes from memory.
  io.Write(block, scaler::kYuvCinfifoEnable, blocks_.in_pipe);
  io.Write(block, kInputWidth, dma::kSizeField(input.size.width));
  io.Write(block, kInputHeight, dma::kSizeField(input.size.height));
  io.Write(block, kSecuCtrlSeqid, input.options.secure);
}

// Has to come after ConfigureBlocks, since these writes set the scaler going with what its
// registers hold. The older chip ignores batch_size here, as it got the number of frames through
// kFastModeCtrl.
void BlocksEngine::StartProcessing(uint32_t batch_size, IoEntryBuilder& io) const {
  const int32_t block = blocks_.register_block;
  if (!is_pro_) {
    if (!blocks_.in_pipe) io.Write(block, scaler::kApbClkGateCtrl, scaler::kClockGateOpen);
    io.Write(block, scaler::kScGctrl, 1);
    // The read DMA starts last, after the clock gate is open and the scaler itself is on.
    if (!blocks_.in_pipe) io.Write(block, kRdmaStart, 1);
    return;
  }
  io.Write(block, kIpUseOtfPath, blocks_.in_pipe ? kPipeOtfPath : 0);
  io.Write(block, kIpUseCinfifoNewFrameIn, blocks_.in_pipe);
  if (!blocks_.in_pipe) io.Write(block, kIpProcessing, 1).Write(block, kCmdqEnable, 1);
  // Here each frame needs its own command: a batch of 3 queues k = 0, 1 and 2, each along with the
  // batch size.
  for (uint32_t k = 0; k < batch_size; ++k) QueueFrame(io, block, MakeFrameCommand(k, batch_size));
}

Status BlocksEngine::ProcessOneBatch(const ScalerSequence& sequence, std::span<const std::shared_ptr<Image>> inputs,
                                     QmisClient& client) const {
  const PerfTrace trace(10, "Scaler ProcessOneBatch");
  const bool linked = sequence.input().options.is_votf;
  // A batch whose producer has already failed is given up before any write is prepared. Without a
  // link, the inputs are not looked at.
  if (const Status produced = linked ? FirstError(inputs) : OkStatus(); !produced.ok()) {
    LOG(INFO) << "Producer already signaled done status: " << produced;
    return CancelledError("Producer already signaled done status. Cancel processing this sequence.");
  }

  IoEntryBuilder io(&client);
  // An error returns before Submit is called, so the writes made up to then are not submitted as a
  // batch.
  RETURN_IF_ERROR(ConfigureBlocks(sequence, io.Reserve(kEntriesPerBatch)));
  StartProcessing(sequence.batch_size(), io);
  RETURN_IF_ERROR(io.Submit().status());
  if (!linked) return OkStatus();

  // The producer is let go only after Submit has succeeded, so that it does not begin on a link
  // whose reader is not set up.
  for (const auto& image : inputs) {
    for (const auto& buffer : image->buffers()) {
      Fence* const ready = buffer->GetReadyToStartFence();
      if (ready == nullptr) {
        return FailedPreconditionErrorBuilder()
               << blocks_.name << " input buffer fence is not signalable for ready-to-start!";
      }
      ready->Signal(OkStatus());
    }
  }
  // The producer may have failed since the first look. This second one reports it, so that the
  // caller does not wait for a DMA whose data will not come.
  if (FirstError(inputs).ok()) return OkStatus();
  return DeadlineExceededError("Producer has marked error on the done status. Abort waiting for DMA completion.");
}

}  // namespace rezaz
