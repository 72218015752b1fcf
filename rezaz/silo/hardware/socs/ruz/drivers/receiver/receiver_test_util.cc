/*
 * Builds the receiver's three drivers on a simulated machine and drives them as a camera would. A
 * rig opens the devices and allocates images whose fences count their signals; a camera fills in
 * its requirements, acquires contexts from the drivers and programs batches of output images.
 * Frames are then sent down the link, and the images' fences tell when the results may be read.
 * Batches and frames meet by number: both count from 1 after an acquisition, so a batch has to be
 * programmed before its first frame is sent. The rig must outlive its cameras, which keep a
 * reference to it.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/receiver/receiver_test_util.h"

#include <cstring>
#include <numeric>

#include "platform/android/sysfs.h"
#include "platform/imaging_driver/pacer.h"
#include "platform/imaging_driver/transaction_scheduler.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/file.h"
#include "rezaz_iq/z3_shared/ruz/protos/lsc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"

namespace rezaz {
namespace {

using imaging_driver::CsiModel;

// Counts how often it is signalled, so that a test can tell one completion from two, which waiting
// alone would hide.
class CountingFence : public SoftwareFence {
 public:
  void Signal(const Status& status) override {
    // Counted before the base class wakes the waiters, so a test that has waited for the fence
    // already sees this signal in the count.
    ++signals;
    SoftwareFence::Signal(status);
  }
  std::atomic<int> signals = 0;
};

// The factory given to the allocator for images and buffers. CountSignals depends on it.
std::unique_ptr<Fence> MakeCountingFence() { return std::make_unique<CountingFence>(); }

// Has static lifetime because the cameras' ids are made with its address.
const CameraCharacteristics kCharacteristics{};

}  // namespace

// Steps by two from the phase, which is 0 or 1 on each axis, and so stays on one colour of the 2 x
// 2 pattern. The side must be even: 40 gives 20 x 20 samples, the 400 of the division below.
double Pixels::Mean(Point corner, int side, Point phase) const {
  double sum = 0;
  for (int y = phase.y; y < side; y += 2) {
    for (int x = phase.x; x < side; x += 2) sum += at(corner.x + x, corner.y + y);
  }
  return sum / (side * side / 4);
}

Pixels ReadPixels(const Image& image) {
  Pixels pixels{image.GetSize()};
  const auto mapped = *Image::MappedImage::Make(image);
  for (int y = 0; y < image.GetHeight(); ++y) {
    // Rows start a stride apart, which may be more than the width needs.
    const uint8_t* row = mapped->GetPointer(0) + y * image.format().components()[0].row_stride_bytes;
    for (int x = 0; x < image.GetWidth(); ++x) {
      switch (image.GetHalPixelFormat()) {
        case HalPixelFormat::RAW10:
          // Four pixels share five bytes: the upper eight bits of each, then a byte with the lower
          // two bits of all four. Pixel 5 takes byte 6 and bits 2 and 3 of byte 9.
          pixels.values.push_back(row[x / 4 * 5 + x % 4] << 2 | (row[x / 4 * 5 + 4] >> x % 4 * 2 & 3));
          break;
        case HalPixelFormat::RAW16: pixels.values.push_back(row[2 * x] | row[2 * x + 1] << 8); break;
        // Whatever is neither RAW10 nor RAW16 is read as one byte a pixel.
        default: pixels.values.push_back(row[x]);
      }
    }
  }
  return pixels;
}

// Bounded by the test timeout, so a fence that stays unsignalled fails a test and does not hang
// it.
Status Outcome(const FencedObject& object) { return Fence::WaitWithTimeout(&object, kTestTimeout); }

int CountSignals(const Image& image) {
  // The cast is unchecked: the image must come from ReceiverRig::NewImage, which installs the
  // counting fence.
  return static_cast<CountingFence*>(image.GetSingleBuffer().GetFence())->signals;
}

// Fills a grid of 33 x 25 nodes with the reciprocal of the lens's falloff at each node. Exchanging
// red and blue gives tables that are wrong on purpose, to show whether they are the ones in use.
std::shared_ptr<const TuningBlock> MakeShadingTuning(bool exchange_red_and_blue) {
  return EditedSampleBlock("LscTuning", [&](google::protobuf::Message& message) {
    auto& tables =
        *static_cast<zeruzeve::brackenfold::LscTuning&>(message).mutable_dynamic_param()->mutable_lsc_tables();
    const imaging_driver::CameraModuleSpec module;
    const float corner = std::hypot(module.array_width, module.array_height) / 2;
    // Nodes run row by row over the whole array, edges included. Node 0 is a corner with radius 1;
    // node 412, column 16 of row 12, is the centre with radius 0.
    for (int node = 0; node < 33 * 25; ++node) {
      const float radius =
          std::hypot((node % 33 / 32.f - 0.5f) * module.array_width, (node / 33 / 24.f - 0.5f) * module.array_height) /
          corner;
      const auto gain = [&](int color) { return 1 / imaging_driver::Falloff(color, radius * radius); };
      tables.set_lsc_grid_gain_r(node, gain(exchange_red_and_blue ? 2 : 0));
      tables.set_lsc_grid_gain_gr(node, gain(1));
      tables.set_lsc_grid_gain_gb(node, gain(1));
      tables.set_lsc_grid_gain_b(node, gain(exchange_red_and_blue ? 0 : 2));
    }
  });
}

ReceiverRig::ReceiverRig(imaging_driver::MachineOptions options) : SimulatedMachine(std::move(options)) {
  platform::CreateSysfsNodes(DevicePath("/"));  // the clocks are logged at a link's first frame
}

// Runs while the drivers are being constructed, so the list of clients has to be declared before
// them in the class.
std::unique_ptr<QmisClientWithEventThread> ReceiverRig::Open(std::string_view device) {
  auto client = OpenClientWithEventThread(device);
  clients_.push_back(client->device().GetFd());
  return client;
}

std::shared_ptr<Image> ReceiverRig::NewImage(Size size, HalPixelFormat format) {
  // This colour order puts blue at even columns and rows and red at odd ones.
  return *AllocateImage(*allocator_, {.color_filter_arrangement = ColorFilterArrangement::kBggr},
                        AllocationSpec(*ImageFormat::Make(size, format), kAllocDefault, MakeCountingFence), {});
}

std::shared_ptr<Buffer> ReceiverRig::NewBuffer(uint64_t size) {
  return *AllocateBuffer(*allocator_, size, kAllocDefault, MakeCountingFence, {});
}

// Adds up the clients that Open has recorded, which are those of the three drivers. The
// allocator's and the bandwidth controller's are left out.
size_t ReceiverRig::CountWaitingTransactions() const {
  size_t count = 0;
  for (const int client : clients_) count += machine().transactions().CountWaiting(client);
  return count;
}

bool ReceiverRig::IsAnythingPowered() const {
  return std::ranges::any_of(kReceiverDevices, [&](const char* device) { return IsPowered(device); });
}

// Only fills in requirements; the drivers are first touched by Acquire. The channel serves as
// camera number, processor channel and correction context alike. The configuration points at this
// object's gains and shares its tuning bundle, so later changes to either reach the next Program
// without being set again.
TestCamera::TestCamera(ReceiverRig& rig, Options camera_options)
    : options(camera_options),
      id(&kCharacteristics, options.channel, options.channel),
      tuning(MakeSampleTuningBundle()),
      config{.white_balance_gains = &gains, .tuning_bundle = tuning},
      rig_(rig),
      input_(rig.NewImage(options.size, HalPixelFormat::RAW10)) {
  ProcessingContextRequirements common{.binding_id = static_cast<uint32_t>(options.channel), .camera_id = id};
  common.sensor_mode.output.image = {options.size, rezaz_api::CsiDataType::kRaw10};
  common.sensor_mode.mipi_rate = 700e6;
  common.hang_notification_callback = [&rig] {
    ++rig.hangs;
    rig.hang.Signal(OkStatus());
  };

  link_requirements = zsl_requirements = {common};
  link_requirements.usage = UsageMask::kCsiLink | UsageMask::kCsiWdma;
  link_requirements.max_fps = zsl_requirements.max_fps = 30;
  link_requirements.batch_size = options.batch_size;
  link_requirements.csi_link = options.link;
  link_requirements.csi_info.num_lanes = 4;
  link_requirements.sensor_start_barrier = rig.start_barrier;
  link_requirements.sensor_stop_barrier = rig.stop_barrier;
  link_requirements.raw_output = {true, input_->format()};
  zsl_requirements.usage = UsageMask::kZslWdma | UsageMask::kPdpChannel;
  zsl_requirements.pdp_channel = zsl_requirements.ipp_context_index = options.channel;
  zsl_requirements.zsl_output = {true, *ImageFormat::Make(options.size, HalPixelFormat::RAW16)};

  pdp_requirements = {
      common, {.bayer_size = options.size, .enable_bayer_output_to_ipp = true, .pdp_channel = options.channel}, 30};
  ipp_requirements = {common};
  ipp_requirements.bayer_input_size = options.size;
  ipp_requirements.max_fps = 30;
  ipp_requirements.fro_enabled = options.batch_size > 1;
  ipp_requirements.batch_size = options.batch_size;
  ipp_requirements.context_index = options.channel;
  ipp_requirements.sensor_start_barrier = rig.start_barrier;
  ipp_requirements.sensor_stop_barrier = rig.stop_barrier;
}

TestCamera::~TestCamera() { EXPECT_OK(Release()); }

// Returns the error of the acquisition, not one from the clean-up after it.
Status TestCamera::Acquire() {
  const Status status = AcquireAll();
  if (!status.ok()) Release().IgnoreError();
  return status;
}

Status TestCamera::AcquireAll() {
  // A camera acquired again numbers its frames from 1 once more, to match targets that start over.
  frames_sent_ = 0;
  ASSIGN_OR_RETURN(pdp_context, rig_.pdp.AcquireProcessingContext(pdp_requirements));
  ASSIGN_OR_RETURN(ipp_context, rig_.ipp.AcquireProcessingContext(ipp_requirements));
  if (options.pyramids) rig_.ipp.EnableGp(options.channel);
  for (const CsiRequirements* requirements : {&zsl_requirements, &link_requirements}) {
    ASSIGN_OR_RETURN(csi_context, rig_.csi.AcquireProcessingContext(*requirements));
    // Counted after success only, so that Release gives back as many as were taken. One pointer is
    // kept for both acquisitions and is released once for each.
    ++csi_acquisitions_;
  }
  return OkStatus();
}

// Goes backwards through the acquisitions and tries them all before it reports the first error.
// Contexts are cleared as they are given back, so a second call, such as the destructor's, does
// nothing.
Status TestCamera::Release() {
  std::vector<Status> results;
  for (; csi_acquisitions_ > 0; --csi_acquisitions_) results.push_back(rig_.csi.ReleaseProcessingContext(csi_context));
  if (ipp_context != nullptr) results.push_back(rig_.ipp.ReleaseProcessingContext(std::exchange(ipp_context, nullptr)));
  if (pdp_context != nullptr) results.push_back(rig_.pdp.ReleaseProcessingContext(std::exchange(pdp_context, nullptr)));
  for (const Status& status : results) RETURN_IF_ERROR(status);
  return OkStatus();
}

Status TestCamera::SetPowerMode(PowerMode mode, bool incomplete) {
  RETURN_IF_ERROR(rig_.csi.UpdatePowerMode(csi_context, mode, 0, incomplete));
  RETURN_IF_ERROR(rig_.pdp.UpdatePowerMode(pdp_context, mode, 0));
  return rig_.ipp.UpdatePowerMode(ipp_context, mode, 0, incomplete);
}

TestCamera::Batch TestCamera::NewBatch(int64_t target) {
  Batch batch{target};
  for (int i = 0; i < options.batch_size; ++i) {
    batch.raw.images.push_back(rig_.NewImage(options.size, HalPixelFormat::RAW10));
    batch.processed.push_back(rig_.NewImage(zsl_requirements.zsl_output.format->GetSize(), HalPixelFormat::RAW16));
    if (!options.pyramids) continue;
    batch.pyramids.align_stats = std::make_shared<TnrAlignStats>();
    batch.pyramids.alias_maps.push_back(rig_.NewBuffer(4096));
    // Holds levels 2 to 5. For 320 x 240 the buffer has 19200 bytes, while level 2 has 80 x 60
    // pixels and each further level about a quarter of the one before.
    batch.pyramids.gaussian_pyramids.push_back(*ImagePyramid::MakeFromSpans(
        2, 5, options.size, rig_.NewBuffer(options.size.area() / 4), HalImageFormat(HalPixelFormat::Y8, 32, 1)));
  }
  return batch;
}

Status TestCamera::Program(const Batch& batch) {
  std::vector<int64_t> numbers(options.batch_size);
  // One number for each frame of the batch: target 5 with a batch of four gives 5, 6, 7 and 8.
  std::iota(numbers.begin(), numbers.end(), batch.target);
  // A braced list is evaluated in the order written, so the calls run from the correction to the
  // link, and a failure does not keep the later ones from running.
  const Status results[] = {
      rig_.ipp.ProcessRaw(ipp_context, batch.target, *input_, config, options.batch_size, output).status(),
      options.pyramids ? rig_.ipp
                             .ProcessStatistics(ipp_context, batch.target, options.batch_size, /*no_wait=*/true,
                                                {.tuning_bundle = tuning}, batch.pyramids)
                             .status()
                       : OkStatus(),
      rig_.pdp.Process(pdp_context, {}),
      rig_.csi.ProcessZslWdma(csi_context, batch.processed, numbers, batch.target, config.frame_duration).status(),
      rig_.csi.Process(csi_context, numbers, batch.target, config.frame_duration, batch.raw).status(),
  };
  for (const Status& status : results) RETURN_IF_ERROR(status);
  return OkStatus();
}

TestCamera::Batch TestCamera::Program(int64_t target) {
  Batch batch = NewBatch(target);
  // The status travels with the batch, so the caller has the images even when programming failed.
  batch.status = Program(batch);
  return batch;
}

std::shared_ptr<imaging_driver::FramePassage> TestCamera::StartFrame() {
  if (!scene_) scene_.emplace(rig_.machine().options());
  const imaging_driver::CameraModuleSpec module;
  // The whole array, scaled to the camera's size.
  const imaging_driver::SensorWindow window{
      0, 0, module.array_width, module.array_height, options.size.width, options.size.height};
  return rig_.machine().model<CsiModel>("csi").StartFrame(
      options.link, imaging_driver::BootTime(),
      [this, window, number = ++frames_sent_] { return scene_->Capture(window, exposure, number, {}, {}, optics); });
}

void TestCamera::EndFrame(const std::shared_ptr<imaging_driver::FramePassage>& passage) {
  if (passage == nullptr) return;
  // Shared with the callback, which may still run after the wait here has timed out.
  const auto passed = std::make_shared<SoftwareFence>();
  passage->EndReadout([passed] { passed->Signal(OkStatus()); });
  EXPECT_OK(Outcome(*passed));
}

void TestCamera::Step(int frames) {
  for (int i = 0; i < frames; ++i) EndFrame(StartFrame());
}

void TestCamera::RecordFrames() {
  rig_.machine().model<CsiModel>("csi").SetFrameSink(
      options.link, [recording = recording_](imaging_driver::RawFramePtr frame) {
        const MutexLock lock(recording->mutex);
        recording->frames[frame->number].assign(frame->pixels.begin(), frame->pixels.end());
      });
}

// The link's end, before which it is recorded, comes after those of the DMAs.
std::vector<uint16_t> TestCamera::TakeFrame(uint32_t number) {
  // The lock is dropped at the end of each round, before the wait, so that the sink can store the
  // frame meanwhile.
  for (const Time limit = Now() + kTestTimeout; Now() < limit;
       imaging_driver::WaitUntilIdle(std::chrono::milliseconds(5))) {
    const MutexLock lock(recording_->mutex);
    // Extracting removes the frame, so asking for the same number again waits out the timeout and
    // returns nothing.
    if (auto frame = recording_->frames.extract(number)) return std::move(frame.mapped());
  }
  return {};
}

bool TestCamera::IsBlocked(PerCameraBarrierImpl& barrier) const {
  // Waits for no time at all. Only an expired deadline counts as blocked; any other error gives
  // false.
  return IsDeadlineExceeded(barrier.Wait(id, ZeroDuration()).status());
}

}  // namespace rezaz
