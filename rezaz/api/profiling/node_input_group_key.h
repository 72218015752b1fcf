#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <ostream>
#include <string>
#include <string_view>

#include "absl/container/flat_hash_map.h"

namespace rezaz {

// Names one input group of one node in performance records. The names belong to somebody else.
struct NodeInputGroupKeyView {
  uint32_t camera_id = UINT32_MAX;  // of the group's time domain
  std::string_view node_name = {};
  std::string_view group_name = {};
  uint64_t hash = 0;  // 0: not computed yet

  uint64_t Hash() const;  // never 0; computed at each call unless `hash` is set
};
bool operator==(const NodeInputGroupKeyView& a, const NodeInputGroupKeyView& b);  // camera and names
std::ostream& operator<<(std::ostream& out, const NodeInputGroupKeyView& key);    // "{0,awb:group1}"

// The same with names of its own, which copies share.
class NodeInputGroupKey {
 public:
  NodeInputGroupKey(uint32_t camera_id, std::string node_name, std::string group_name);
  explicit NodeInputGroupKey(const NodeInputGroupKeyView& view);

  operator NodeInputGroupKeyView() const { return {camera_id(), node_name(), group_name(), Hash()}; }
  uint32_t camera_id() const { return data_->camera_id; }
  const std::string& node_name() const { return data_->node_name; }
  const std::string& group_name() const { return data_->group_name; }
  uint64_t Hash() const { return data_->hash; }

 private:
  struct Data {
    uint32_t camera_id;
    std::string node_name;
    std::string group_name;
    uint64_t hash;
  };

  std::shared_ptr<const Data> data_;
};

struct NodeInputGroupKeyHash {
  using is_transparent = void;
  size_t operator()(const NodeInputGroupKeyView& key) const { return key.Hash(); }
};

// Can be searched with either form of the key.
template <typename V>
using NodeInputGroupKeyMap = absl::flat_hash_map<NodeInputGroupKey, V, NodeInputGroupKeyHash, std::equal_to<>>;

}  // namespace rezaz
