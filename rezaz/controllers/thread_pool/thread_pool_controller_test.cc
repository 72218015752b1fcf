#include "rezaz/controllers/thread_pool/thread_pool_controller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

const CameraId kCamera(nullptr, 1, 1);

TEST(ThreadPoolControllerTest, APersistentPoolOutlivesItsSessions) {
  ThreadPoolController controller(2, /*persist_threads=*/true);
  controller.CreateThreadPool(kCamera, std::nullopt);
  (*controller.GetThreadPool(kCamera, std::nullopt))->Resize(3);
  controller.ReleaseThreadPool(kCamera, std::nullopt);
  controller.CreateThreadPool(kCamera, std::nullopt);
  EXPECT_EQ((*controller.GetThreadPool(kCamera, std::nullopt))->GetActiveThreadCount(), 3);
}

TEST(ThreadPoolControllerTest, EachSessionHasItsOwnPoolUntilItEnds) {
  ThreadPoolController controller(2, /*persist_threads=*/false);
  controller.CreateThreadPool(kCamera, 7);
  for (const auto& [wanted, session] : {std::pair{"100000", 9}, {"4", 8}}) {
    const platform::ScopedProperty size("vendor.camera.debug.thread_pool_size", wanted);
    controller.CreateThreadPool(kCamera, session);
  }
  controller.ReleaseThreadPool(kCamera, 7);
  EXPECT_THAT(controller.GetThreadPool(kCamera, 7),
              StatusIs(StatusCode::kNotFound, "ThreadPool not found for logical_camera_id: 1, session_id: 7"));
  EXPECT_EQ((*controller.GetThreadPool(kCamera, 8))->GetActiveThreadCount(), 4);
  EXPECT_EQ((*controller.GetThreadPool(kCamera, 9))->GetActiveThreadCount(), 50);
}

}  // namespace
}  // namespace rezaz
