/*
 * Sends text through a memory file and back, and writes to a device that refuses data, to exercise
 * refills, putting back, closing and error reporting.
 */
#include "rezaz/utils/fd_stream_buf.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <istream>

namespace rezaz {
namespace {

TEST(FdStreamBufTest, TextLongerThanTheBuffersComesBack) {
  // The byte FF would pass for the end of the file if it were not converted through to_int_type().
  std::string text;
  while (text.size() < 10'000) text += std::to_string(text.size()) + "\xFF";
  const int fd = memfd_create("dump", MFD_CLOEXEC);
  FdOutputStream(fd, /*keep_open=*/true) << text;
  ASSERT_EQ(lseek(fd, 0, SEEK_SET), 0);
  {
    FdStreamBuf buffer(fd, /*keep_open=*/false);
    std::istream in(&buffer);
    in.ignore(4096).peek();  // refills
    EXPECT_EQ(static_cast<char>(in.unget().peek()), text[4095]);
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(in), {}), text.substr(4095));
  }
  EXPECT_EQ(fcntl(fd, F_GETFD), -1);
}

TEST(FdStreamBufTest, AFailedWriteShowsInTheStream) {
  // The short text fails only at the flush; 5000 characters exceed the 4224-byte buffer and fail
  // without one.
  EXPECT_TRUE((FdOutputStream(open("/dev/full", O_WRONLY), false) << "short" << std::flush).bad());
  EXPECT_TRUE((FdOutputStream(open("/dev/full", O_WRONLY), false) << std::string(5000, 'x')).bad());
}

}  // namespace
}  // namespace rezaz
