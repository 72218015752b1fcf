#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace rezaz {

// The number that stands for a port in performance records.
inline uint64_t PortKeyHash(std::string_view port_name, std::string_view node_name) {
  return std::hash<std::string>()(std::string(port_name).append(node_name));
}

}  // namespace rezaz
