// The base of objects that describe themselves in logs and dumps, and the common layout of such texts.
#pragma once

#include <concepts>
#include <initializer_list>
#include <memory>
#include <ostream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace rezaz {

class Printable {
 public:
  virtual ~Printable() = default;

  virtual std::string DebugStr() const = 0;
  virtual std::string GetInstanceName() const { return ""; }

  std::string ToString() const { return DebugStr(); }

  // The parent's full name, "." and the own name; without a parent, the own name.
  std::string GetFullInstanceName() const;

  // The parent must outlive this object.
  void SetParent(const Printable* parent) { parent_ = parent; }
  const Printable* parent() const { return parent_; }

 private:
  const Printable* parent_ = nullptr;
};

std::ostream& operator<<(std::ostream& out, const Printable& object);

// Pointers, plain or smart, print as "&" and the object's text, or as "nullptr".
std::ostream& operator<<(std::ostream& out, const Printable* object);

template <std::derived_from<Printable> T>
std::ostream& operator<<(std::ostream& out, const std::shared_ptr<T>& object) {
  return out << static_cast<const Printable*>(object.get());
}

template <std::derived_from<Printable> T>
std::ostream& operator<<(std::ostream& out, const std::unique_ptr<T>& object) {
  return out << static_cast<const Printable*>(object.get());
}

// "HeapAllocator {instance_name: heap, size: 5}"; the title alone when there are no fields.
std::string BuildRezazDebugStr(std::string_view title,
                               std::initializer_list<std::pair<std::string_view, std::string_view>> fields);
std::string BuildRezazDebugStrWithStrings(std::string_view title,
                                          const std::vector<std::pair<std::string, std::string>>& fields);

}  // namespace rezaz
