#include "rezaz/api/strings/printable.h"

#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

template <typename Fields>
std::string LayOut(std::string_view title, const Fields& fields) {
  std::string text(title);
  if (std::empty(fields)) return text;
  std::string_view before_field = " {";
  for (const auto& [name, value] : fields) StrAppend(&text, std::exchange(before_field, ", "), name, ": ", value);
  return text + "}";
}

}  // namespace

std::string Printable::GetFullInstanceName() const {
  if (parent_ == nullptr) return GetInstanceName();
  return StrCat(parent_->GetFullInstanceName(), ".", GetInstanceName());
}

std::ostream& operator<<(std::ostream& out, const Printable& object) { return out << object.DebugStr(); }

std::ostream& operator<<(std::ostream& out, const Printable* object) {
  return object == nullptr ? out << "nullptr" : out << "&" << *object;
}

std::string BuildRezazDebugStr(std::string_view title,
                               std::initializer_list<std::pair<std::string_view, std::string_view>> fields) {
  return LayOut(title, fields);
}

std::string BuildRezazDebugStrWithStrings(std::string_view title,
                                          const std::vector<std::pair<std::string, std::string>>& fields) {
  return LayOut(title, fields);
}

}  // namespace rezaz
