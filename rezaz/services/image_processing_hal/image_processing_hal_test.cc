/*
 * Drives the service as a client would, through the binder interface that the manager registers,
 * with a recording scaler below in place of the hardware. The fixture declares and starts the
 * service; tests open sessions, send calls built by Call and then look at what reached the scaler:
 * its batches, requirements and open contexts. A test can set scaler_->process to decide whether
 * and when outputs are done. The cases cover refused configurations and buffers, fences, clients
 * that vanish, shares among clients and buffer descriptions that lie.
 */
#include "rezaz/services/image_processing_hal/image_processing_hal.h"

#include <unistd.h>

#include <filesystem>
#include <random>
#include <thread>

#include "platform/android/graphics.h"
#include "platform/android/properties.h"
#include "platform/android/services/simulated_services.h"
#include "platform/android/sync.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/qmis/qmis_fence.h"
#include "rezaz/services/image_processing_coordinator/test_support/recording_scaler.h"
#include "rezaz/services/image_processing_hal/manager/real_image_processing_hal_manager.h"

namespace rezaz {
namespace {

using aidl::android::hardware::HardwareBuffer;
namespace ip = aidl::com::vorivu::android::imageprocessing;
using ConfigTag = ip::common::sessionconfig::SingleFrameProcessingConfigTag;
using ExtrasTag = ip::common::inputextras::InputExtrasTag;
using Service = ip::hal::IImageProcessingHal;

constexpr int32_t kYuv = 35;
constexpr uint64_t kProtected = 0x4000;

AHardwareBuffer* Allocate(uint32_t width, uint32_t height, uint64_t usage = 0) {
  const AHardwareBuffer_Desc description = {
      .width = width, .height = height, .layers = 1, .format = kYuv, .usage = usage};
  AHardwareBuffer* buffer = nullptr;
  EXPECT_EQ(AHardwareBuffer_allocate(&description, &buffer), 0);
  return buffer;
}

HardwareBuffer Buffer(uint32_t width, uint32_t height, uint64_t usage = 0) {
  HardwareBuffer buffer;
  buffer.reset(Allocate(width, height, usage));
  return buffer;
}

// A buffer over these descriptors, of which it takes copies.
HardwareBuffer Forge(std::initializer_list<int> fds) {
  // Descriptors only, no integers; an empty list gives a handle with nothing in it.
  native_handle_t* const handle = native_handle_create(static_cast<int>(fds.size()), 0);
  int* fd = handle->data;
  // The duplicates let the forged buffer and its sources be released apart.
  for (const int source : fds) *fd++ = dup(source);
  const AHardwareBuffer_Desc description = {};
  AHardwareBuffer* buffer = nullptr;
  EXPECT_EQ(AHardwareBuffer_createFromHandle(&description, handle, AHARDWAREBUFFER_CREATE_FROM_HANDLE_METHOD_REGISTER,
                                             &buffer),
            0);
  HardwareBuffer forged;
  forged.reset(buffer);
  return forged;
}

ip::common::sessionconfig::SessionConfig Scaling(int32_t width, int32_t height, int32_t input_format = kYuv,
                                                 int32_t output_format = kYuv) {
  ip::common::sessionconfig::SessionConfig config;
  config.singleFrameProcessingConfigs.emplace_back().set<ConfigTag::scalingConfig>(
      ip::common::sessionconfig::ScalingConfig{{width, height}, input_format, output_format, {{32, 24}}});
  return config;
}

struct Call {
  ip::hal::ProcessRequest request;
  ip::hal::ProcessResponse response;

  // One request and one response with a single buffer each. The sessions from Open take a crop of
  // 64 x 48 unless WithCrop gives another.
  static Call Make(HardwareBuffer input, HardwareBuffer output) {
    Call call;
    call.request.singleFrameRequests.emplace_back().inputBuffers.push_back(std::move(input));
    call.response.singleFrameResponse.emplace_back().outputBuffers.push_back(std::move(output));
    return call;
  }

  // Consumes a temporary Call, so it can be chained onto Make; the edges go through unsorted and
  // unchecked.
  Call WithCrop(int32_t left, int32_t top, int32_t right, int32_t bottom) && {
    request.singleFrameRequests[0].inputExtras.emplace_back().extras.set<ExtrasTag::scalingInputExtras>(
        ip::common::inputextras::ScalingInputExtras{left, top, right, bottom});
    return std::move(*this);
  }
};

class ImageProcessingHalTest : public testing::Test {
 protected:
  ImageProcessingHalTest() {
    platform::ResetServices();
    device_->AddController<ScalerController>(scaler_);
    // Declared before Start, which otherwise returns OK without registering anything. The manager
    // is a temporary that the service outlives.
    platform::DeclareService(kInstance);
    EXPECT_OK(RealImageProcessingHalManager().Start(device_));
    service_ = Service::fromBinder(ndk::SpAIBinder(AServiceManager_checkService(kInstance.c_str())));
  }
  ~ImageProcessingHalTest() override { platform::RemoveService(kInstance); }

  std::shared_ptr<ip::hal::IImageProcessingHalSession> Open() {
    std::shared_ptr<ip::hal::IImageProcessingHalSession> session;
    EXPECT_TRUE(service_->createSession(Scaling(64, 48), &session).isOk());
    return session;
  }

  const std::string kInstance = std::string(Service::descriptor) + "/default";
  const std::shared_ptr<RecordingScaler> scaler_ = std::make_shared<RecordingScaler>();
  const std::shared_ptr<DeviceContext> device_ = std::make_shared<DeviceContext>();
  std::shared_ptr<Service> service_;
};

TEST_F(ImageProcessingHalTest, IsThereOnlyWhereItIsDeclared) {
  EXPECT_NE(service_, nullptr);
  // An undeclared instance is no error: Start returns OK and registers nothing. The service found
  // earlier goes on working, held by service_.
  platform::RemoveService(kInstance);
  EXPECT_OK(RealImageProcessingHalManager().Start(device_));
  EXPECT_EQ(AServiceManager_checkService(kInstance.c_str()), nullptr);
  ip::hal::ImageProcessingCapabilities capabilities;
  EXPECT_TRUE(service_->getCapabilities(&capabilities).isOk());
  EXPECT_FALSE(capabilities.scaling || capabilities.blending);
}

TEST_F(ImageProcessingHalTest, RefusesSessionsThatItCannotServe) {
  ip::common::sessionconfig::SessionConfig blending;
  blending.singleFrameProcessingConfigs.emplace_back().set<ConfigTag::blendingConfig>(
      ip::common::sessionconfig::BlendingConfig{.blendingMode = 1});
  // The first three are refused in the conversion: no configuration, no input format, no output
  // format. The negative width passes that and is refused by the coordinator; blending converts
  // too, but its error has no exception code of its own.
  const std::pair<ip::common::sessionconfig::SessionConfig, binder_exception_t> kCases[] = {
      {{}, EX_ILLEGAL_ARGUMENT},
      {Scaling(64, 48, 0), EX_ILLEGAL_ARGUMENT},
      {Scaling(64, 48, kYuv, 0), EX_ILLEGAL_ARGUMENT},
      {Scaling(-64, 48), EX_ILLEGAL_ARGUMENT},
      {blending, EX_SERVICE_SPECIFIC},
  };
  std::shared_ptr<ip::hal::IImageProcessingHalSession> session;
  for (const auto& [config, exception] : kCases) {
    EXPECT_EQ(service_->createSession(config, &session).getExceptionCode(), exception);
  }
  // Refusals leave the out parameter untouched and don't get as far as the scaler.
  EXPECT_EQ(session, nullptr);
  EXPECT_TRUE(scaler_->requirements.empty());
}

TEST_F(ImageProcessingHalTest, RefusesBuffersAndCropsThatWouldReachBeyondTheClientsMemory) {
  const auto session = Open();
  HardwareBuffer large, small;
  large.reset(Allocate(64, 48));
  small.reset(Allocate(8, 8));
  // In these handles data[0] is the pixel memory and data[1] the description of it, so a forged
  // buffer can mix the descriptors of two buffers.
  const native_handle_t* const large_fds = AHardwareBuffer_getNativeHandle(large.get());
  const native_handle_t* const small_fds = AHardwareBuffer_getNativeHandle(small.get());

  std::vector<Call> calls;
  calls.emplace_back();
  calls.push_back(Call::Make(HardwareBuffer(), Buffer(32, 24)));
  calls.push_back(Call::Make(Buffer(64, 48), HardwareBuffer()));
  calls.push_back(Call::Make(Forge({}), Buffer(32, 24)));
  calls.push_back(Call::Make(Forge({large_fds->data[0]}), Buffer(32, 24)));
  calls.push_back(Call::Make(Forge({small_fds->data[0], large_fds->data[1]}), Buffer(32, 24)));  // says too much
  calls.push_back(Call::Make(Buffer(64, 48), Forge({small_fds->data[0], large_fds->data[1]})));
  calls.push_back(Call::Make(Forge({large_fds->data[0], large_fds->data[0]}), Buffer(32, 24)));
  calls.push_back(Call::Make(Buffer(32, 24), Buffer(32, 24)));  // smaller than the default crop
  calls.push_back(Call::Make(Buffer(64, 48, kProtected), Buffer(32, 24)));
  calls.push_back(Call::Make(Buffer(64, 48), Buffer(32, 24, kProtected)));
  // One column past the 64 of the input; the next crop has a width of 5 - 5 = 0.
  calls.push_back(Call::Make(Buffer(64, 48), Buffer(32, 24)).WithCrop(0, 0, 65, 48));
  calls.push_back(Call::Make(Buffer(64, 48), Buffer(32, 24)).WithCrop(5, 5, 5, 48));
  for (Call& call : calls) {
    EXPECT_EQ(session->process(call.request, &call.response).getExceptionCode(), EX_ILLEGAL_ARGUMENT);
    EXPECT_EQ(session->processAsync(call.request, &call.response).getExceptionCode(), EX_ILLEGAL_ARGUMENT);
  }
  EXPECT_TRUE(scaler_->batches.empty());

  // Swapped edges are sorted, not refused: left 40 and right 10 become 10 to 40, top 30 and bottom
  // 20 become 20 to 30.
  Call call = Call::Make(Buffer(64, 48), Buffer(32, 24)).WithCrop(40, 30, 10, 20);
  EXPECT_TRUE(session->process(call.request, &call.response).isOk());
  ASSERT_EQ(scaler_->batches.size(), 1);
  EXPECT_EQ(scaler_->batches[0].roi, Rect(10, 20, 40, 30));
  EXPECT_TRUE(scaler_->batches[0].inputs[0]->IsSignaled());
}

TEST_F(ImageProcessingHalTest, AnAsynchronousCallHandsOutAKernelFenceOrWaits) {
  const auto session = Open();
  Call call = Call::Make(Buffer(64, 48), Buffer(32, 24));
  std::thread finisher;
  bool written = false;
  // The output has no kernel fence here, so processAsync itself must wait for the thread. written
  // is set before the signal, so a return too early would show as false.
  scaler_->process = [&](const RecordingScaler::Batch& batch) {
    finisher = std::thread([&written, output = batch.output] {
      written = true;
      output->SignalFences(OkStatus());
    });
    return OkStatus();
  };
  EXPECT_TRUE(session->processAsync(call.request, &call.response).isOk());
  EXPECT_TRUE(written);
  EXPECT_TRUE(call.response.singleFrameResponse[0].fence.fds.empty());
  finisher.join();

  const platform::SyncFence kernel_fence = platform::MakeSyncFence();
  // Now the output carries a kernel fence, so the call hands out a duplicate without waiting:
  // still pending at first, done once the output is signaled.
  scaler_->process = [&](const RecordingScaler::Batch& batch) {
    batch.output->buffers()[0]->SetDoneFence(
        *QmisFence::Create(false, kernel_fence.fence_fd, kernel_fence.signal_fd, nullptr, MakeSyscallInterface()));
    return OkStatus();
  };
  EXPECT_TRUE(session->processAsync(call.request, &call.response).isOk());
  ASSERT_EQ(call.response.singleFrameResponse[0].fence.fds.size(), 1);
  const int exported = call.response.singleFrameResponse[0].fence.fds[0].get();
  // A timeout of 0 only asks, and fails while the fence is pending; -1 below waits without limit.
  EXPECT_NE(sync_wait(exported, 0), 0);
  scaler_->batches.back().output->SignalFences(OkStatus());
  EXPECT_EQ(sync_wait(exported, -1), 0);
}

TEST_F(ImageProcessingHalTest, ClientsThatCloseOrDieLeaveNothingBehind) {
  // The iterator's own descriptor is in both counts, so it cancels out.
  const auto count_fds = [] {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), std::filesystem::directory_iterator());
  };
  const auto descriptors = count_fds();
  for (int client = 0; client < 1000; ++client) {
    const auto session = Open();
    Call call = Call::Make(Buffer(64, 48), Buffer(32, 24));
    EXPECT_TRUE(session->processAsync(call.request, &call.response).isOk());
    // The recorded batches hold on to the buffers, whose descriptors would show up in the count.
    scaler_->batches.clear();
    // Even clients just go, odd ones close twice. A closed session must hold no context even while
    // the client keeps its object.
    if (client % 2 == 0) continue;
    EXPECT_TRUE(session->close().isOk() && session->close().isOk());
    EXPECT_EQ(scaler_->contexts, 0);
    EXPECT_EQ(session->process(call.request, &call.response).getExceptionCode(), EX_SERVICE_SPECIFIC);
  }
  EXPECT_EQ(scaler_->contexts, 0);
  EXPECT_EQ(count_fds(), descriptors);
}

TEST_F(ImageProcessingHalTest, ClientsGetAShareThatLeavesTheCamerasTheirs) {
  // Sessions are opened until one is refused, which must come after the fourth.
  std::vector<std::shared_ptr<ip::hal::IImageProcessingHalSession>> sessions;
  std::shared_ptr<ip::hal::IImageProcessingHalSession> session;
  while (service_->createSession(Scaling(64, 48), &session).isOk()) sessions.push_back(std::exchange(session, nullptr));
  EXPECT_EQ(scaler_->contexts, 4);
  // A close frees the place at once, though the client still holds the session object.
  sessions.front()->close();
  EXPECT_TRUE(service_->createSession(Scaling(64, 48), &session).isOk());

  // The scaler is slow, and the client does not wait for its pictures.
  const platform::ScopedProperty time_scale("vendor.camera.sim.timeout_scale", "0.01");
  // Accepts the work and never signals it, so the outputs stay pending.
  scaler_->process = [](const auto&) { return OkStatus(); };
  Call call = Call::Make(Buffer(4000, 3000), Buffer(4000, 3000));
  for (int i = 0; i < 200; ++i) {
    call.request.singleFrameRequests[0].inputBuffers.push_back(Buffer(4000, 3000));  // which nobody reads
    session->processAsync(call.request, &call.response);
  }
  // An input and an output of 4000 x 3000 take 18,000,000 bytes each, so 36,000,000 a batch. 512
  // MiB is 536,870,912 bytes, which leaves room for 14 batches at most. The lower bound shows that
  // work isn't refused too soon.
  EXPECT_LE(scaler_->batches.size() * 2 * 18'000'000, 512 << 20);
  EXPECT_GE(scaler_->batches.size(), 10);
  scaler_->batches.clear();
  // With the old batches gone there is room again: the synchronous call reaches the scaler and
  // then fails, as nobody signals its output.
  EXPECT_TRUE(session->process(call.request, &call.response).getExceptionCode() == EX_SERVICE_SPECIFIC);
  EXPECT_EQ(scaler_->batches.size(), 1);
}

// The description of a buffer lies in memory that the client can write.
TEST_F(ImageProcessingHalTest, NoDescriptionMakesAnImageLargerThanItsBuffer) {
  const auto session = Open();
  std::mt19937 random(1);
  for (int round = 0; round < 5000; ++round) {
    HardwareBuffer forged = Buffer(64, 48);
    const int description = AHardwareBuffer_getNativeHandle(forged.get())->data[1];
    const uint64_t size = lseek(AHardwareBuffer_getNativeHandle(forged.get())->data[0], 0, SEEK_END);
    // One to three writes of four bytes, starting at byte 8 to 39. About half the values are
    // arbitrary 32-bit numbers, the others lie below 400, closer to plausible sizes.
    for (int change = random() % 3; change >= 0; --change) {
      const uint32_t value = random() % 2 == 0 ? random() : random() % 400;
      ASSERT_EQ(pwrite(description, &value, sizeof(value), 8 + random() % 32), sizeof(value));
    }
    // The small crop lets descriptions that shrink the image be accepted as well, where the
    // default of 64 x 48 would refuse them.
    Call call = Call::Make(std::move(forged), Buffer(32, 24)).WithCrop(0, 0, 2, 2);
    const bool accepted = session->process(call.request, &call.response).isOk();
    if (!accepted) continue;
    const Image& image = *scaler_->batches.back().inputs[0];
    EXPECT_LE(image.GetSizeInBytes(), size) << image.DebugStr();
    for (const ImageFormat::Component& component : image.format().components()) {
      // The 64-bit product keeps a large stride times a large height from wrapping round and
      // passing the check.
      EXPECT_LE(component.offset + int64_t{component.row_stride_bytes} * component.size.height, size);
    }
    scaler_->batches.clear();
  }
}

}  // namespace
}  // namespace rezaz
