/*
 * Runs DumpForReader against a non-blocking pipe, with a slow reader that makes it wait for room
 * and with a closed one that makes it fail.
 */
#include "rezaz_hwl/dump_for_reader.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <csignal>
#include <string>
#include <thread>
#include <utility>

namespace rezaz {
namespace {

class Pipe {
 public:
  Pipe() { EXPECT_EQ(pipe2(ends_.data(), O_CLOEXEC | O_NONBLOCK), 0); }
  ~Pipe() {
    close(ends_[0]);
    close(ends_[1]);
  }
  int reader() const { return ends_[0]; }
  int writer() const { return ends_[1]; }
  // Leaves -1 behind, so that the destructor does not close a number that another file may have by
  // then.
  void Close(int end) { close(std::exchange(ends_[end], -1)); }

 private:
  std::array<int, 2> ends_;
};

// More than a pipe holds.
const std::string kText(300'000, 'x');

void WriteText(int file) { EXPECT_EQ(write(file, kText.data(), kText.size()), std::ssize(kText)); }

TEST(DumpForReaderTest, AReaderThatTakesItsTimeGetsAllOfIt) {
  Pipe pipe;
  std::string text;
  std::thread reader([&] {
    std::array<char, 5000> part;
    // An empty pipe gives -1 and the loop goes on; 0 comes only after the writing end is closed.
    for (ssize_t size = 1; size != 0;) {
      std::this_thread::yield();
      size = read(pipe.reader(), part.data(), part.size());
      if (size > 0) text.append(part.data(), size);
    }
  });
  EXPECT_EQ(DumpForReader(pipe.writer(), WriteText), OK);
  pipe.Close(1);
  reader.join();
  EXPECT_EQ(text, kText);
}

TEST(DumpForReaderTest, SaysThatTheReaderHasGone) {
  // Otherwise the signal would end the process before write could return EPIPE.
  std::signal(SIGPIPE, SIG_IGN);
  Pipe pipe;
  pipe.Close(0);
  EXPECT_EQ(DumpForReader(pipe.writer(), WriteText), -EPIPE);
  EXPECT_EQ(DumpForReader(/*fd=*/-1, [](int) { ADD_FAILURE(); }), -EINVAL);
}

}  // namespace
}  // namespace rezaz
