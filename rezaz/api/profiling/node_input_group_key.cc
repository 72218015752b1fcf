#include "rezaz/api/profiling/node_input_group_key.h"

#include <utility>

#include "absl/hash/hash.h"

namespace rezaz {

uint64_t NodeInputGroupKeyView::Hash() const {
  if (hash != 0) return hash;
  const std::hash<std::string_view> hash_text;
  const uint64_t computed = absl::HashOf(hash_text(node_name), hash_text(group_name), camera_id);
  return computed != 0 ? computed : 1;
}

bool operator==(const NodeInputGroupKeyView& a, const NodeInputGroupKeyView& b) {
  return a.camera_id == b.camera_id && a.node_name == b.node_name && a.group_name == b.group_name;
}

std::ostream& operator<<(std::ostream& out, const NodeInputGroupKeyView& key) {
  return out << "{" << key.camera_id << "," << key.node_name << ":" << key.group_name << "}";
}

NodeInputGroupKey::NodeInputGroupKey(uint32_t camera_id, std::string node_name, std::string group_name) {
  const uint64_t hash = NodeInputGroupKeyView{camera_id, node_name, group_name}.Hash();
  data_ = std::make_shared<const Data>(Data{camera_id, std::move(node_name), std::move(group_name), hash});
}

NodeInputGroupKey::NodeInputGroupKey(const NodeInputGroupKeyView& view)
    : NodeInputGroupKey(view.camera_id, std::string(view.node_name), std::string(view.group_name)) {}

}  // namespace rezaz
