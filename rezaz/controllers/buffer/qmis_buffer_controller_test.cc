#include "rezaz/controllers/buffer/qmis_buffer_controller.h"

#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/memory/hw_buffer.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

TEST(QmisBufferControllerTest, SynchronisesPartsOfBuffersOnlyWhileItLivesAndIsAllowedTo) {
  SimulatedMachine machine;
  {
    const QmisBufferController controller(machine.OpenClient("top"));
    EXPECT_TRUE(HwBuffer::partial_cpu_cache_sync_handler_);
  }
  EXPECT_FALSE(HwBuffer::partial_cpu_cache_sync_handler_);

  const platform::ScopedProperty off("vendor.camera.debug.qmis_partial_cpu_cache_sync_enable", "false");
  const QmisBufferController controller(machine.OpenClient("top"));
  EXPECT_FALSE(HwBuffer::partial_cpu_cache_sync_handler_);
}

}  // namespace
}  // namespace rezaz
