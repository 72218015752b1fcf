/*
 * Drives the controller with a simulated display and an allocator that counts its buffers and can
 * fail on a chosen call. The test goes through one life in order: use before initialisation, a
 * fill when the display goes off, reuse, release, and a change to another kind of buffer with a
 * failure in the middle.
 */
#include "rezaz/controllers/face_authentication/face_authentication_controller.h"

#include <filesystem>

#include "platform/android/properties.h"
#include "platform/android/sysfs.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/thread/blocking_queue.h"
#include "rezaz/api/util/file.h"
#include "rezaz/controllers/display_state_transition/display_state_transition_controller_impl.h"
#include "rezaz/memory/allocator_test_util.h"
#include "rezaz/qmis/device/poll_interrupt.h"

namespace rezaz {
namespace {

struct TestBuffers : BufferManagementController {
  std::string GetName() const override { return "TestBuffers"; }
  std::shared_ptr<Allocator> GetBufferAllocator() override { return allocator; }

  std::shared_ptr<FaultyAllocator> allocator = std::make_shared<FaultyAllocator>();
};

TEST(FaceAuthentication, FillsItsCacheWhenTheDisplayGoesOffAndOnRequest) {
  std::filesystem::remove_all(DevicePath("/sys"));
  ASSERT_TRUE(platform::CreateSysfsNodes(DevicePath("/")));
  const auto buffers = std::make_shared<TestBuffers>();
  const auto display = std::make_shared<DisplayStateTransitionControllerImpl>(*DisplayStateReader::Create(
      kDisplayTypePrimary, *PollInterrupt::Create(MakeSyscallInterface()), MakeSyscallInterface()));
  FaceAuthenticationController controller(display, buffers);
  controller.ReleasePreAllocatedBuffers();
  EXPECT_THAT(controller.PreAllocateBuffers(), StatusIs(StatusCode::kFailedPrecondition));

  ASSERT_OK_AND_ASSIGN(auto allocator, controller.InitializePreAllocator(HeapBytes(1000)));
  EXPECT_THAT(controller.InitializePreAllocator(HeapBytes(1000)), IsOkAndHolds(allocator));
  BlockingQueue<DisplayState> states;
  const auto watch = [&](DisplayState state) {
    states.Push(state);
    return OkStatus();
  };
  // This watcher is called after the controller's own operation, by the order of the names, so
  // once it reports the off state the fill is done. It also asks to be told of the on state at
  // once, which gives the first item in the queue.
  const auto later_by_its_name =
      *display->AddStateTransitionOperation("watch", kDisplayOnStates, kDisplayOffStates, watch, kDisplayOnStates);
  ASSERT_TRUE(states.WaitForItem());
  EXPECT_EQ(buffers->allocator->outstanding, 0);
  DisplayState state{};
  // The on state has to be popped first, or the wait would end at once on the old item.
  ASSERT_TRUE(states.TryPop(&state) && platform::SetDisplayState(DevicePath("/"), "LP") && states.WaitForItem());
  EXPECT_EQ(buffers->allocator->outstanding, 5);
  EXPECT_OK(controller.PreAllocateBuffers());
  EXPECT_EQ(buffers->allocator->outstanding, 5);

  {
    const auto used = Produce(*allocator, HeapBytes(1000));
  }
  // Still the five calls of the fill: the buffer used above came from the cache.
  EXPECT_EQ(buffers->allocator->calls, 5) << "the user got none of the buffers that were ready";
  controller.ReleasePreAllocatedBuffers();
  EXPECT_EQ(buffers->allocator->outstanding, 0);

  const platform::ScopedProperty fewer("vendor.camera.debug.face_auth_max_inflight_buffers", "2");
  // Gives up the test's own reference, so that it does not keep the old allocator alive.
  allocator.reset();
  ASSERT_OK_AND_ASSIGN(allocator, controller.InitializePreAllocator(HeapBytes(2000)));
  // Of the two buffers wanted now, the first succeeds and the second fails. The retry finds one in
  // the cache and adds just the missing one, which makes 2.
  buffers->allocator->failing_call = buffers->allocator->calls + 2;
  EXPECT_THAT(controller.PreAllocateBuffers(), StatusIs(StatusCode::kUnavailable));
  EXPECT_OK(controller.PreAllocateBuffers());
  EXPECT_EQ(buffers->allocator->outstanding, 2);
}

}  // namespace
}  // namespace rezaz
