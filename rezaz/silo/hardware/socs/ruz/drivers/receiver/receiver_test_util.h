// The three drivers of the receiver on a simulated machine, and cameras that use them as the front end does.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "platform/android/properties.h"
#include "platform/imaging_driver/models/csi.h"
#include "platform/imaging_driver/scene.h"
#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/qmis/test_support/simulated_machine.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_driver.h"
#include "rezaz/utils/per_camera_barrier/per_camera_barrier_impl.h"

namespace rezaz {

using enum StatusCode;
using Images = CsiOutputImages::Images;

inline constexpr const char* kReceiverDevices[] = {"csi", "pdp", "ipp"};

struct Pixels {
  uint16_t at(int x, int y) const { return values[y * size.width + x]; }
  double Mean(Point corner, int side, Point phase) const;  // of the pixels of one colour in a square

  Size size;
  std::vector<uint16_t> values;
};
Pixels ReadPixels(const Image& image);  // RAW10, RAW16 or Y8

Status Outcome(const FencedObject& object);  // waits for it
int CountSignals(const Image& image);

class ReceiverRig : public SimulatedMachine {
 public:
  explicit ReceiverRig(imaging_driver::MachineOptions options = {});

  std::shared_ptr<Image> NewImage(Size size, HalPixelFormat format);
  std::shared_ptr<Buffer> NewBuffer(uint64_t size);
  size_t CountWaitingTransactions() const;
  bool IsAnythingPowered() const;

  // The hang callback's calls.
  SoftwareFence hang;
  std::atomic<int> hangs = 0;

  const std::shared_ptr<PerCameraBarrierImpl> start_barrier = std::make_shared<PerCameraBarrierImpl>();
  const std::shared_ptr<PerCameraBarrierImpl> stop_barrier = std::make_shared<PerCameraBarrierImpl>();
  const std::shared_ptr<PerCameraBarrierImpl> recovery_barrier = std::make_shared<PerCameraBarrierImpl>();

 private:
  std::unique_ptr<QmisClientWithEventThread> Open(std::string_view device);

  std::vector<int> clients_;
  const std::unique_ptr<QmisClient> allocator_ = OpenClient("top");
  const std::shared_ptr<DpmBandwidthController> dpm_ =
      std::make_shared<DpmBandwidthController>(OpenEnabledClient("dpm"));

 public:
  CsiDriver csi{Open("csi"), dpm_, *kChipRevision, nullptr};
  RuzPdpDriver pdp{Open("pdp"), dpm_, *kChipRevision};
  RuzIppDriver ipp{Open("ipp"), dpm_, *kChipRevision};
};

// Its requirements may be changed until it is acquired. Its frames come from Step, or from a sensor of the machine.
class TestCamera {
 public:
  struct Options {
    int32_t channel = 0;  // also its number
    int32_t link = 0;
    int32_t batch_size = 1;
    Size size = {320, 240};
    bool pyramids = false;
  };
  struct Batch {
    int64_t target = 0;
    Status status;
    CsiOutputImages raw;
    Images processed;
    TnrAlignData pyramids;
  };

  TestCamera(ReceiverRig& rig, Options options);
  ~TestCamera();  // releases what is left

  Status Acquire();  // gives back what it has taken when a later step fails
  Status Release();
  Status SetPowerMode(PowerMode mode, bool incomplete = false);

  Batch NewBatch(int64_t target);
  Status Program(const Batch& batch);  // all drivers, whatever fails; the first error
  Batch Program(int64_t target);

  // Sends frames down the link, each until it has passed.
  void Step(int frames = 1);
  std::shared_ptr<imaging_driver::FramePassage> StartFrame();
  static void EndFrame(const std::shared_ptr<imaging_driver::FramePassage>& passage);

  // What the link has delivered as its frame `number`, once. Stays empty until this is switched on.
  void RecordFrames();
  std::vector<uint16_t> TakeFrame(uint32_t number);

  bool IsBlocked(PerCameraBarrierImpl& barrier) const;

  const Options options;
  const CameraId id;
  CsiRequirements link_requirements;
  CsiRequirements zsl_requirements;
  PdpRequirements pdp_requirements;
  IppRequirements ipp_requirements;
  WhiteBalanceConfig gains;
  std::shared_ptr<TuningBundle> tuning;
  IppRawConfig config = {.frame_duration = Milliseconds(33)};
  IppRawOutput output;

  imaging_driver::Exposure exposure = {.seconds = 1.f / 60, .analog_gain = 2};
  imaging_driver::Optics optics;

  CsiContext* csi_context = nullptr;
  RuzPdpProcessingContext* pdp_context = nullptr;
  RuzIppProcessingContext* ipp_context = nullptr;

 private:
  struct Recording {
    Mutex mutex;
    std::map<uint32_t, std::vector<uint16_t>> frames ABSL_GUARDED_BY(mutex);
  };

  Status AcquireAll();

  ReceiverRig& rig_;
  const std::shared_ptr<Image> input_;          // on the fly: it has only a size and a colour order
  std::optional<imaging_driver::Scene> scene_;  // drawn for the first frame
  uint32_t frames_sent_ = 0;
  int csi_acquisitions_ = 0;
  const std::shared_ptr<Recording> recording_ = std::make_shared<Recording>();
};

// The tables that undo the simulated lens's falloff.
std::shared_ptr<const TuningBlock> MakeShadingTuning(bool exchange_red_and_blue = false);

}  // namespace rezaz
