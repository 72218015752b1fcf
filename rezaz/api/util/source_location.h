// A place in the code, for logs and reports. A function that wants its caller's place takes
// `SourceLocation location = SourceLocation::current()` as its last parameter.
#pragma once

#include <cstdint>
#include <source_location>
#include <string_view>
#include <utility>

namespace rezaz {

struct SourceLocation {
  const char* file = "";
  uint32_t line = 0;

  static constexpr SourceLocation current(std::source_location at = std::source_location::current()) {
    return {at.file_name(), at.line()};
  }

  // Compares the text of the file name, whose address differs between translation units.
  friend bool operator==(const SourceLocation& a, const SourceLocation& b) {
    return a.line == b.line && std::string_view(a.file) == b.file;
  }

  template <typename H>
  friend H AbslHashValue(H state, const SourceLocation& at) {
    return H::combine(std::move(state), std::string_view(at.file), at.line);
  }
};

}  // namespace rezaz
