/*
 * Buffers reads and writes between a stream and a descriptor. Output collects in one vector until
 * overflow(), a flush or the destructor sends it through sync(); input arrives in another through
 * underflow(), which keeps some consumed characters for putting back.
 */
#include "rezaz/utils/fd_stream_buf.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace rezaz {
namespace {

constexpr ptrdiff_t kPutBackSize = 128;
constexpr ptrdiff_t kReadSize = 4096;
constexpr ptrdiff_t kBufferSize = kPutBackSize + kReadSize;

}  // namespace

FdStreamBuf::~FdStreamBuf() {
  if (fd_ < 0) return;
  FdStreamBuf::sync();
  fsync(fd_);
  if (!keep_open_) close(fd_);
}

int FdStreamBuf::sync() {
  if (fd_ < 0) return -1;
  const char* next = pbase();
  const char* const end = pptr();
  // Emptied before writing, while `next` and `end` still mark the pending bytes; the loop then
  // handles partial writes.
  setp(write_buffer_.data(), write_buffer_.data() + write_buffer_.size());
  while (next < end) {
    const ssize_t written = TEMP_FAILURE_RETRY(write(fd_, next, end - next));
    if (written < 0) return -1;
    next += written;
  }
  return 0;
}

FdStreamBuf::int_type FdStreamBuf::overflow(int_type c) {
  // Allocates at the first call only. Later calls keep the size, so the pending bytes do not move
  // before sync() writes them.
  write_buffer_.resize(kBufferSize);
  if (sync() != 0) return traits_type::eof();
  if (traits_type::eq_int_type(c, traits_type::eof())) return traits_type::not_eof(c);
  return sputc(traits_type::to_char_type(c));
}

FdStreamBuf::int_type FdStreamBuf::underflow() {
  if (gptr() < egptr()) return traits_type::to_int_type(*gptr());
  read_buffer_.resize(kBufferSize);
  // Up to 128 consumed characters move to the front, so that unget() works across a refill.
  const ptrdiff_t put_back = std::min(kPutBackSize, gptr() - eback());
  if (put_back > 0) std::memmove(read_buffer_.data(), gptr() - put_back, put_back);

  char* const first = read_buffer_.data() + put_back;
  ptrdiff_t filled = 0;
  while (filled < kReadSize) {
    const ssize_t count = TEMP_FAILURE_RETRY(read(fd_, first + filled, kReadSize - filled));
    if (count <= 0) break;
    filled += count;
  }
  setg(read_buffer_.data(), first, first + filled);
  return filled > 0 ? traits_type::to_int_type(*first) : traits_type::eof();
}

}  // namespace rezaz
