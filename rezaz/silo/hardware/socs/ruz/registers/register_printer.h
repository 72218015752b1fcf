// Writes register fields as indented text for the statistics engine's debug log. The generated Print functions hand it
// their fields one by one.
#pragma once

#include <array>
#include <concepts>
#include <cstddef>
#include <ostream>
#include <sstream>
#include <string>
#include <string_view>

namespace rezaz {

class RegisterPrinter {
 public:
  RegisterPrinter(std::ostream& out, int indent) : out_(out), prefix_(indent, ' ') {}

  // "name: 7"
  void Field(std::string_view name, std::integral auto value) { out_ << prefix_ << name << ": " << +value << "\n"; }

  // "name: {", the member's own lines, "}"
  template <typename Member>
    requires requires(const Member& member, std::ostream& out) { member.Print(out, 0); }
  void Field(std::string_view name, const Member& member) {
    out_ << prefix_ << name << ": {\n";
    member.Print(out_, prefix_.size() + kMemberIndent);
    out_ << prefix_ << "}\n";
  }

  // An unpacked array: each element as a field "name[i]".
  template <typename T, size_t kCount>
  void Field(std::string_view name, const std::array<T, kCount>& elements) {
    for (size_t i = 0; i < kCount; ++i) Field(std::string(name) + "[" + std::to_string(i) + "]", elements[i]);
  }

  // A packed array: "name: [", a line for each element, "]".
  void List(std::string_view name, int count, std::invocable<int> auto element) {
    out_ << prefix_ << name << ": [\n";
    for (int i = 0; i < count; ++i) out_ << prefix_ << "  " << +element(i) << ",\n";
    out_ << prefix_ << "]\n";
  }

 private:
  static constexpr int kMemberIndent = 4;

  std::ostream& out_;
  const std::string prefix_;
};

// All fields under a heading.
std::string RegistersToString(std::string_view class_name, const auto& registers) {
  std::ostringstream out;
  out << class_name << " values:\n---------------------\n";
  registers.Print(out, 0);
  return out.str();
}

}  // namespace rezaz
