/*
 * Takes one connection through connect, write, read and close, then checks the refusals.
 */
#include "platform/android/trusty.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace platform {
namespace {

int Connect() { return tipc_connect("/dev/trusty-ipc-dev0", "com.android.trusty.secure_camera"); }

TEST(Trusty, AnswersOneRequestAndRecordsIt) {
  SetSecureCameraResult(-5);
  const int fd = Connect();
  const SecureCameraRequest request = {.tag = 1, .ip_code = 2, .instance = 3, .state = 4};
  int32_t answer = 0;
  ASSERT_EQ(write(fd, &request, 20), 20);
  ASSERT_EQ(read(fd, &answer, sizeof(answer)), 4);
  EXPECT_EQ(answer, -5);
  EXPECT_EQ(tipc_close(fd), 0);
  // tipc_close does the recording, so the request can be taken only from here on.
  const auto requests = TakeSecureCameraRequests();
  ASSERT_EQ(requests.size(), 1);
  EXPECT_EQ(requests[0].state, 4);

  EXPECT_EQ(tipc_connect("/dev/trusty-ipc-dev0", "other"), -ENOENT);
  SetSecureCameraResult(std::nullopt);
  EXPECT_LT(Connect(), 0);
  // The result is shared by the whole process, so the initial 0 is put back.
  SetSecureCameraResult(0);
}

}  // namespace
}  // namespace platform
