// The CSI receiver: its links raise the frame events of the sensors behind them and hand their frames to the
// phase-detection processor; its write DMAs store them, and what comes back from the blocks behind that.
//
// A link passes frames while its bit in the system register block is set. Its events exist while a client of this
// device has their interrupts enabled.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/machine.h"
#include "platform/imaging_driver/models/csi_write_dma.h"
#include "platform/imaging_driver/models/frame_passage.h"

namespace imaging_driver {

class CsiModel : public DeviceModel {
 public:
  static constexpr uint32_t kDeviceId = 1;
  static constexpr int kNumLinks = 8;
  static constexpr int kSystemBlock = 11;
  static constexpr uint32_t kLinkEnable = 0x500;  // in the system block, one bit for each link

  static constexpr uint32_t FrameStartCode(int link) { return 0x200 + 0x20 * link; }
  static constexpr uint32_t FrameEndCode(int link) { return 0x101 + 0x20 * link; }

  using FrameSink = std::function<void(RawFramePtr frame)>;

  explicit CsiModel(DeviceHost& host);

  // For tests: the sink gets the link's frames on this device's engine thread, each before its end event. From any
  // thread.
  void SetFrameSink(int link, FrameSink sink);

  // For tests: the link's next frame never ends, and the link takes no further one until it is reset.
  void StallLink(int link);

  // For sensors, from jobs on the timeline; they end the passage's readout. Null when the link lets nothing pass, or
  // its last frame has not passed yet. `capture` runs on an engine thread, and only if someone looks at the pixels.
  std::shared_ptr<FramePassage> StartFrame(int link, Nanoseconds start, std::function<RawFramePtr()> capture);

  // For a core of the phase-detection processor that makes its frame `number` itself, from a job.
  void StartPdpFrame(int core, uint32_t number, const LazyFrame& frame, FramePassage& passage);

  void PowerOff() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  uint32_t ReadRegister(int block, uint32_t offset) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

 private:
  struct Link {
    FrameSink sink;
    uint64_t resets = 0;
    bool busy = false;    // with a frame
    bool stalls = false;  // with its next frame
    bool stalled = false;
  };

  // One frame of one channel of a write DMA.
  struct Transfer {
    enum class Source { kLink, kPdp, kPreprocessor };
    Source source = Source::kLink;
    int core = 0;  // unless it is the link
    int instance = 0;
    int channel = 0;
    int height = 0;  // of the link's channel
    CsiWriteDma::Frame frame;
  };

  bool IsEnabled(int link) const;
  std::vector<int> FindCoresBehind(int link) const;
  std::vector<Transfer> StartTransfers(std::optional<int> link, const std::vector<int>& cores, uint32_t number)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void ResetLink(int link) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  CsiWriteDma* FindDma(int block, uint32_t offset) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  void PassOn(const std::vector<Transfer>& transfers, const std::vector<int>& cores, const LazyFrame& frame,
              FramePassage& passage);
  void Store(const Transfer& transfer, const LazyFrame& source);
  void EndTransfer(const Transfer& transfer);
  void EndFrame(int link, uint64_t resets, const LazyFrame& frame);
  CsiWriteDma& DmaOf(const Transfer& transfer) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  std::array<Link, kNumLinks> links_ ABSL_GUARDED_BY(mutex_);
  std::vector<CsiWriteDma> dmas_ ABSL_GUARDED_BY(mutex_);  // by instance and channel
};

}  // namespace imaging_driver
