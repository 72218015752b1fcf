// Containers keyed by text, and a checked look-up for any map.
#pragma once

#include <absl/container/flat_hash_map.h>
#include <absl/container/flat_hash_set.h>

#include <cstddef>
#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "rezaz/api/log/log.h"

namespace rezaz {

template <typename T>
using Span = std::span<T>;

// Lets std::string keys be found by std::string_view, which abseil's own hash does not know.
struct StringHash {
  using is_transparent = void;
  size_t operator()(std::string_view text) const { return std::hash<std::string_view>{}(text); }
};

template <typename V>
using StringMap = absl::flat_hash_map<std::string, V, StringHash, std::equal_to<>>;
using StringSet = absl::flat_hash_set<std::string, StringHash, std::equal_to<>>;

// The value of a key that must be there; a missing one is fatal.
template <typename Map, typename Key>
auto& At(Map& map, const Key& key) {
  const auto it = map.find(key);
  if (it == map.end()) LOG(FATAL) << "Check failed: it != this->end() ";
  return it->second;
}

}  // namespace rezaz
