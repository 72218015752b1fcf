// Reads and writes a file descriptor through a standard stream, for dumps. One thread.
//
//   FdOutputStream out(fd, /*keep_open=*/true);
//   graph.DumpState(out);
#pragma once

#include <ostream>
#include <streambuf>
#include <vector>

namespace rezaz {

// A failed write drops what was pending and sets the stream's bad state; a failed read looks like the end of the file.
class FdStreamBuf : public std::streambuf {
 public:
  // `keep_open`: the descriptor stays the caller's.
  FdStreamBuf(int fd, bool keep_open) : fd_(fd), keep_open_(keep_open) {}
  FdStreamBuf(const FdStreamBuf&) = delete;
  FdStreamBuf& operator=(const FdStreamBuf&) = delete;

  // Writes what is pending, syncs the file and closes it.
  ~FdStreamBuf() override;

 protected:
  int sync() override;
  int_type underflow() override;
  int_type overflow(int_type c) override;

 private:
  const int fd_;
  const bool keep_open_;
  std::vector<char> read_buffer_;  // both are empty until they are used
  std::vector<char> write_buffer_;
};

class FdOutputStream : public std::ostream {
 public:
  FdOutputStream(int fd, bool keep_open) : std::ostream(nullptr), buffer_(fd, keep_open) { rdbuf(&buffer_); }

 private:
  FdStreamBuf buffer_;
};

}  // namespace rezaz
