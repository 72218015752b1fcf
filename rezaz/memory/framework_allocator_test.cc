/*
 * Exercises FrameworkAllocator with real graphics buffers. LentBuffer plays the framework that
 * owns one, RegisterImage offers it under a request and stream, and Allocate or Produce takes it
 * as a node would. Writes go through the allocator's mapping and are read back through the
 * framework's descriptor, which shows that both reach the same memory. The fixture compares
 * process resources before and after a test, and the captured log and the tracker show what went
 * on inside.
 */
#include "rezaz/memory/framework_allocator.h"

#include <unistd.h>

#include <functional>
#include <thread>

#include "platform/android/graphics.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/memory/allocator_test_util.h"
#include "rezaz/utils/internal_stream_manager/internal_stream_manager.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;

constexpr int32_t kStream = 2;

AllocationSpec Request(uint32_t request, int32_t stream = kStream) {
  return AllocationSpec(FrameworkImageRequest{request, stream});
}

// A buffer as the framework owns it.
class LentBuffer {
 public:
  // The image describes a buffer of 64 by 1 under an id that the test picks. It names the handle's
  // first descriptor, which the handle goes on owning.
  explicit LentBuffer(uint64_t id = 1) {
    CHECK_EQ(android::GraphicBufferAllocator::get().allocate(64, 1, 33, 1, 0, &image.native_handle, nullptr, "test"),
             0);
    image.buffer_id = id;
    image.fds = {image.native_handle->data[0]};
    image.size = {64, 1};
    image.hal_image_format = HalPixelFormat::BLOB;
  }
  ~LentBuffer() { android::GraphicBufferAllocator::get().free(image.native_handle); }

  // Reads through the framework's own descriptor, so a byte written by the graph shows up here if
  // the allocator has mapped this very buffer.
  uint8_t FirstByte() const {
    uint8_t byte = 0;
    CHECK_EQ(pread(image.fds.front(), &byte, 1, 0), 1);
    return byte;
  }

  FreeImageBuffer image;
};

struct Provider : StreamBufferProvider {
  Status RequestSingleStreamBuffer(int32_t stream_id, uint32_t frame_number) override {
    return answer(stream_id, frame_number);
  }
  // Has to be set before an allocation misses its registration: calling an empty std::function
  // throws.
  std::function<Status(int32_t, uint32_t)> answer;
};

class FrameworkAllocatorTest : public ::testing::Test {
 protected:
  FrameworkAllocatorTest() { allocator_->SetAllocationTracker(tracker_); }
  void TearDown() override {
    // The allocator goes first, because its cache keeps duplicated descriptors and imported
    // handles. Its destructor is fatal while an allocation is out, so a test holds its buffers in
    // locals, which end before TearDown.
    allocator_.reset();
    EXPECT_EQ(ProcessResources::Count(), before_);
  }

  // The returned pointer is what keeps the buffer in use, so a call that ignores the result ends
  // that use at once and leaves the buffer idle.
  std::shared_ptr<Buffer> Lend(uint32_t request, const LentBuffer& buffer) {
    EXPECT_OK(allocator_->RegisterImage({request, kStream}, buffer.image, {}));
    return Allocate(*allocator_, Request(request))->buffers().front();
  }

  // Declared first and so counted first, before the allocator below exists.
  const ProcessResources before_ = ProcessResources::Count();
  const LogCapture log_;
  const std::shared_ptr<AllocationTracker> tracker_ = *AllocationTracker::Make("test");
  const std::shared_ptr<InternalStreamManager> streams_ = std::make_shared<InternalStreamManager>();
  std::shared_ptr<FrameworkAllocator> allocator_ = *FrameworkAllocator::Create(nullptr, nullptr);
};

TEST_F(FrameworkAllocatorTest, ARegistrationServesOneAllocation) {
  const LentBuffer lent;
  ASSERT_OK(allocator_->RegisterImage({7, kStream}, lent.image, {}));
  EXPECT_THAT(allocator_->RegisterImage({7, kStream}, lent.image, {}),
              StatusIs(StatusCode::kInvalidArgument, "Frame 7, Stream 2: Image already registered"));
  // Key 7 is taken, so this succeeds without replacing anything. The second buffer dies with the
  // statement, and the 42 written next must land in the first.
  EXPECT_OK(allocator_->RegisterImageIfAbsent({7, kStream}, LentBuffer(2).image, {}));
  *AddressOf(*Produce(*allocator_, Request(7))) = 42;
  EXPECT_EQ(lent.FirstByte(), 42);
  EXPECT_THAT(Allocate(*allocator_, Request(7)), StatusIs(StatusCode::kNotFound, EndsWith("No such image registered")));
  EXPECT_THAT(Allocate(*allocator_, HeapBytes(8)), StatusIs(StatusCode::kNotFound));

  // The same buffer comes back for request 8, and its fence must be fresh although the use for
  // request 7 has ended.
  EXPECT_FALSE(Lend(8, lent)->IsSignaled());
  EXPECT_THAT(FetchEvents(*tracker_), ElementsAre(3, 6, 5, 6, 5));

  ASSERT_OK(allocator_->RegisterImage({9, kStream}, lent.image, {}));
  allocator_->UnregisterImage({9, kStream});
  EXPECT_THAT(Allocate(*allocator_, Request(9)), StatusIs(StatusCode::kNotFound));
}

TEST_F(FrameworkAllocatorTest, AnUnusableDescriptionRegistersNothing) {
  const LentBuffer lent;
  // A good image is spoilt in one way at a time: no descriptor, a negative one, one far above
  // those a test opens (1048576), an empty size, and a stride of 8 below the width of 64.
  const std::function<void(FreeImageBuffer&)> kFaults[] = {
      [](auto& image) { image.fds.clear(); },     [](auto& image) { image.fds = {-1}; },
      [](auto& image) { image.fds = {1 << 20}; }, [](auto& image) { image.size = {}; },
      [](auto& image) { image.stride = 8; },
  };
  for (const auto& spoil : kFaults) {
    FreeImageBuffer image = lent.image;
    spoil(image);
    EXPECT_THAT(allocator_->RegisterImage({1, kStream}, image, {}), Not(IsOk()));
    // NotFound shows that the refused registration left no entry behind for this key.
    EXPECT_THAT(Allocate(*allocator_, Request(1)), StatusIs(StatusCode::kNotFound));
  }
}

TEST_F(FrameworkAllocatorTest, AnotherBufferUnderTheSameDescriptorIsNotTakenForTheOld) {
  LentBuffer lent(1);
  const LentBuffer other(2);
  Lend(1, lent);
  // The old number now leads to the other buffer's memory. The descriptor looks unchanged to the
  // cache, and the new buffer_id of 2 is what tells the two apart.
  ASSERT_GE(dup2(other.image.fds[0], lent.image.fds[0]), 0);
  lent.image.buffer_id = 2;
  *AddressOf(*Lend(2, lent)) = 42;
  EXPECT_EQ(other.FirstByte(), 42);

  // Descriptor and id now match the cached buffer, but the description has grown from 64 to 128
  // bytes, so the cached one must not be served.
  lent.image.size.width = 128;
  EXPECT_EQ(Lend(3, lent)->GetSize(), 128U);
}

TEST_F(FrameworkAllocatorTest, ABufferThatTheFrameworkFreesStaysUsable) {
  auto lent = std::make_unique<LentBuffer>();
  auto buffer = Lend(1, *lent);
  allocator_->RemoveBuffer(lent->image.fds);
  // The framework's handle and descriptor are gone from here on. What follows works on the
  // duplicate and the import.
  lent.reset();
  EXPECT_EQ(Fence::GetStatus(*buffer), AbortedError("Buffer removed from FrameworkAllocator cache"));
  *AddressOf(*buffer) = 1;
  uint64_t width = 0;
  EXPECT_EQ(android::GraphicBufferMapper::get().getWidth(buffer->GetNativeHandle(), &width), android::OK);
  EXPECT_EQ(width, 64U);

  buffer.reset();
  EXPECT_THAT(log_.text(), HasSubstr("was removed from FrameworkAllocator cache by the framework"));
  // The allocator is still alive here, so this also shows that its cache has let go of the buffer.
  EXPECT_EQ(ProcessResources::Count(), before_);
}

TEST_F(FrameworkAllocatorTest, AFlushDropsEachBufferWhenItIsIdleAndReportsNoRemoval) {
  const LentBuffer idle, used, registered;
  // Counted while the three lent buffers exist but before the allocator has seen them, so the
  // difference is what the allocator holds.
  const ProcessResources lent_only = ProcessResources::Count();
  Lend(1, idle);
  auto buffer = Lend(2, used);
  ASSERT_OK(allocator_->RegisterImage({3, kStream}, registered.image, {}));
  // The flush meets a buffer in three states: idle, in use, and registered but not yet allocated.
  // The last two may go when their use ends.
  allocator_->Flush();
  EXPECT_FALSE(buffer->IsSignaled());
  buffer.reset();
  Produce(*allocator_, Request(3));
  EXPECT_EQ(ProcessResources::Count(), lent_only);
  EXPECT_EQ(log_.text(), "");
}

TEST_F(FrameworkAllocatorTest, TwoUsesOfABufferAcrossAFlushReportNoRemoval) {
  const LentBuffer lent;
  auto first = Lend(1, lent);
  // RegisterImage would wait for the first use and then abort it. This variant does not wait,
  // which lets two uses of one buffer overlap.
  ASSERT_OK(allocator_->RegisterImageIfAbsent({2, kStream}, lent.image, {}));
  auto second = Produce(*allocator_, Request(2));
  allocator_->Flush();
  first.reset();
  second.reset();
  EXPECT_EQ(log_.text(), "");
}

TEST_F(FrameworkAllocatorTest, AUseThatOutlastsTheWaitIsAborted) {
  const LentBuffer lent;
  auto stale = Lend(1, lent);
  allocator_->Flush();
  // The stale use is still out, so RegisterImage waits its 100 ms here and then aborts it.
  auto fresh = Lend(2, lent);
  EXPECT_EQ(Fence::GetStatus(*stale), AbortedError("Deprecated to use the FD for new request"));
  EXPECT_FALSE(fresh->IsSignaled());

  // The release of the stale one, from before the flush, leaves the fresh one in the cache.
  FetchEvents(*tracker_);
  stale.reset();
  fresh.reset();
  Lend(3, lent);
  EXPECT_THAT(FetchEvents(*tracker_), ElementsAre(5, 5, 6, 5));
}

TEST_F(FrameworkAllocatorTest, AFailedAcquireFenceLeavesNothingInUse) {
  LentBuffer lent;
  // This fence is done already, with an error. Registration does not look at it, and Allocate
  // fails at once instead of waiting.
  lent.image.acquire_fence = std::make_shared<DoneFence>(DataLossError("broken"));
  ASSERT_OK(allocator_->RegisterImage({1, kStream}, lent.image, {}));
  EXPECT_THAT(Allocate(*allocator_, Request(1)), StatusIs(StatusCode::kDataLoss));
  lent.image.acquire_fence = nullptr;
  // Had the failed allocation still counted as a use, registering the same buffer again would have
  // to wait for it.
  Lend(2, lent);
  EXPECT_EQ(log_.text(), "");
}

TEST_F(FrameworkAllocatorTest, AMissingBufferIsRequestedUnderTheFrameworksStreamId) {
  const LentBuffer lent;
  constexpr int32_t kCurrentStream = 5;  // by which a later session knows it
  HwlStreamInfo info;
  info.stream_id = kStream;
  // The stream is registered as 2 and then remapped to 5, while the internal stream is made from
  // 2. The allocator has to follow internal to 2 and on to 5 before it asks the provider.
  ASSERT_OK(streams_->RegisterFrameworkStream(info));
  info.stream_id = kCurrentStream;
  streams_->RemapFrameworkStream(info);
  ASSERT_OK_AND_ASSIGN(const int32_t internal, streams_->RegisterInternalStream(kStream, CameraId()));
  Provider provider;
  allocator_ = *FrameworkAllocator::Create(&provider, streams_);
  // Registers from inside Allocate's request, so Allocate cannot be holding the lock on the
  // registered images while it asks.
  provider.answer = [&](int32_t stream, uint32_t request) {
    EXPECT_EQ(stream, kCurrentStream);
    return allocator_->RegisterImage({request, internal}, lent.image, {});
  };
  Produce(*allocator_, Request(1, internal));
  ASSERT_OK(allocator_->RegisterImage({2, internal}, lent.image, {}));
  // Keeps one use of the stream out. The buffer of request 1 is released already, so the error
  // below counts 1 and not 2.
  const auto held = Produce(*allocator_, Request(2, internal));

  provider.answer = [](int32_t, uint32_t) { return UnavailableError("none left"); };
  EXPECT_THAT(Allocate(*allocator_, Request(3, internal)),
              StatusIs(StatusCode::kUnavailable, EndsWith(": 1 buffers already allocated")));
  // The provider would answer Unavailable, so InvalidArgument shows that an unknown internal
  // stream is turned away before it is asked.
  EXPECT_THAT(Allocate(*allocator_, Request(3, -1)), StatusIs(StatusCode::kInvalidArgument));
}

TEST_F(FrameworkAllocatorTest, StreamsRunBesideEachOtherAndBesideFlushes) {
  std::vector<std::jthread> threads;
  for (int32_t stream = 0; stream < 3; ++stream) {
    threads.emplace_back([this, stream] {
      const LentBuffer lent(stream);
      // Declared after lent, so its thread is joined before the buffer is freed.
      std::jthread consumer;
      for (uint32_t request = 1; request < 200; ++request) {
        ASSERT_OK(allocator_->RegisterImage({request, stream}, lent.image, {}));
        // Falls between registration and allocation, so the flush also meets a registered image,
        // at requests 16, 32 and so on up to 192.
        if (request % 16 == 0) allocator_->Flush();
        auto buffer = Produce(*allocator_, Request(request, stream));
        *AddressOf(*buffer) = request;
        // Requests end at 199, which still fits in the one byte compared.
        EXPECT_EQ(lent.FirstByte(), request);
        // The release runs on another thread and races with the next RegisterImage, which waits
        // for it. The assignment joins the previous consumer, so at most the newest one is still
        // releasing by then.
        consumer = std::jthread([buffer = std::move(buffer)]() mutable { buffer.reset(); });
      }
    });
  }
}

}  // namespace
}  // namespace rezaz
