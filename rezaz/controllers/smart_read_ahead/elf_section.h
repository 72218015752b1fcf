// Finds sections of 64-bit ELF files.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "rezaz/api/status/status.h"

namespace rezaz {

struct FileRange {
  int64_t offset = 0;
  int64_t size = 0;

  friend bool operator==(const FileRange&, const FileRange&) = default;
};

// Where the first section of that name lies in the open file; none when there is none. An error says what is wrong
// with the file.
StatusOr<std::optional<FileRange>> FindElfSection(int fd, int64_t file_size, std::string_view name);

}  // namespace rezaz
