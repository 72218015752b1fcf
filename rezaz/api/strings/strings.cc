#include "rezaz/api/strings/strings.h"

#include <absl/strings/ascii.h>
#include <absl/strings/match.h>
#include <absl/strings/numbers.h>

namespace rezaz {
namespace {

absl::string_view ToAbsl(std::string_view text) { return {text.data(), text.size()}; }

// abseil's parsers also write their result when they fail.
template <typename T, typename Parser>
bool Parse(std::string_view text, T* out, Parser parser) {
  T value{};
  if (!parser(absl::StripAsciiWhitespace(ToAbsl(text)), &value)) return false;
  *out = value;
  return true;
}

}  // namespace

namespace numbers_internal {

bool safe_strto32_base(std::string_view text, int32_t* out, int base) {
  return Parse(text, out, [base](absl::string_view digits, int32_t* value) {
    return absl::numbers_internal::safe_strto32_base(digits, value, base);
  });
}

bool ParseDecimal(std::string_view text, int64_t* out) { return Parse(text, out, absl::SimpleAtoi<int64_t>); }

bool ParseDecimal(std::string_view text, uint64_t* out) { return Parse(text, out, absl::SimpleAtoi<uint64_t>); }

size_t SixDigitsToBuffer(double value, char* buffer) {
  return absl::numbers_internal::SixDigitsToBuffer(value, buffer);
}

}  // namespace numbers_internal

std::vector<std::string_view> StrSplit(std::string_view text, char separator) {
  std::vector<std::string_view> items;
  for (size_t end = text.find(separator); end != std::string_view::npos; end = text.find(separator)) {
    items.push_back(text.substr(0, end));
    text.remove_prefix(end + 1);
  }
  items.push_back(text);
  return items;
}

bool EndsWithIgnoreCase(std::string_view text, std::string_view end) {
  return absl::EndsWithIgnoreCase(ToAbsl(text), ToAbsl(end));
}

bool SimpleAtof(std::string_view text, float* out) { return Parse(text, out, absl::SimpleAtof); }

bool SimpleAtod(std::string_view text, double* out) { return Parse(text, out, absl::SimpleAtod); }

bool SimpleAtob(std::string_view text, bool* out) { return Parse(text, out, absl::SimpleAtob); }

}  // namespace rezaz
