// Keeps a state dump apart from whoever reads it: a reader may pause, as `less` does, or go away.
#pragma once

#include <functional>

#include "rezaz_hwl/zch.h"

namespace rezaz {

// `write` fills a file in memory, which is copied to `fd` when it has returned and holds no lock any more. -EINVAL, and
// nothing is written, when `fd` is not open; another error when the reader has not got all of it.
status_t DumpForReader(int fd, const std::function<void(int file)>& write);

}  // namespace rezaz
