#include "platform/algorithms/murlane/murlane.h"

#include <algorithm>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "platform/algorithms/murlane/node_kind.h"

namespace rezaz {
namespace {

using murlane::FrameInputs;
using murlane::NodeKind;
using murlane::Value;

constexpr std::pair<MurNodeType, const NodeKind*> kNodeKinds[] = {
    {MurNodeType::kSnapshotEspNode, &murlane::kSnapshotEsp},
    {MurNodeType::kVideoEspNode, &murlane::kVideoEsp},
};

// Frames that were begun but never processed, because their user met an error, give way to newer ones.
constexpr size_t kMaxOpenFrames = 8;

struct Node {
  FrameInputs& InputsOf(int64_t frame) {
    if (!frames.contains(frame) && frames.size() >= kMaxOpenFrames) frames.erase(frames.begin());
    return frames[frame];
  }

  const NodeKind& kind;
  std::map<int64_t, FrameInputs> frames;
};

struct StaticProperties {
  std::mutex mutex;  // guards the values
  std::map<std::pair<MurNodeType, std::string>, Value> values;
};

StaticProperties& GetStaticProperties() {
  static StaticProperties properties;
  return properties;
}

const NodeKind* KindOf(MurNodeType type) {
  for (const auto& [known, kind] : kNodeKinds) {
    if (known == type) return kind;
  }
  return nullptr;
}

// 0 for a number that is no type.
size_t SizeOf(MetadataType type) {
  using enum MetadataType;
  switch (type) {
    case Byte:
    case Bool:
    case String: return 1;
    case Int16:
    case Uint16: return 2;
    case Int32:
    case Uint32:
    case Float: return 4;
    case Int64:
    case Uint64:
    case Double: return 8;
  }
  return 0;
}

std::optional<Value> CopyValue(MetadataType type, uint32_t count, const void* data) {
  if (SizeOf(type) == 0 || (data == nullptr && count > 0)) return std::nullopt;
  const auto* bytes = static_cast<const uint8_t*>(data);
  return Value{type, {bytes, bytes + count * SizeOf(type)}};
}

}  // namespace

void* MurNodeCreate(MurNodeType type) {
  const NodeKind* kind = KindOf(type);
  return kind != nullptr ? std::make_unique<Node>(Node{*kind}).release() : nullptr;
}

void MurNodeDestroy(void* node) { const std::unique_ptr<Node> owner(static_cast<Node*>(node)); }

bool MurNodeInitStatic(MurNodeType type) { return KindOf(type) != nullptr; }

bool MurNodeGetStaticProperty(MurNodeType type, const char* name, MetadataType value_type, uint32_t count, uint32_t,
                              void* value) {
  StaticProperties& properties = GetStaticProperties();
  const std::lock_guard lock(properties.mutex);
  const auto found = properties.values.find({type, name});
  if (found == properties.values.end() || found->second.type != value_type) return false;
  const std::vector<uint8_t>& bytes = found->second.bytes;
  std::copy_n(bytes.begin(), std::min(bytes.size(), count * SizeOf(value_type)), static_cast<uint8_t*>(value));
  return true;
}

bool MurNodeSetStaticProperty(MurNodeType type, const char* name, MetadataType value_type, uint32_t count, uint32_t,
                              const void* value) {
  std::optional<Value> copy = CopyValue(value_type, count, value);
  if (!copy) return false;
  StaticProperties& properties = GetStaticProperties();
  const std::lock_guard lock(properties.mutex);
  properties.values.insert_or_assign({type, name}, *std::move(copy));
  return true;
}

// No algorithm here has a switch that holds for all of its nodes.
int32_t MurNodeGetNumOfStaticSystemProperty(MurNodeType) { return 0; }

bool MurNodeGetStaticSystemPropertyInfo(MurNodeType, int32_t, char*, uint32_t*, uint8_t*, uint32_t*) { return false; }

bool SendDataToMurNode(void* node, CameraMetadataTagId tag, MetadataType type, uint32_t count, uint32_t, int64_t frame,
                       const void* data) {
  std::optional<Value> copy = CopyValue(type, count, data);
  if (node == nullptr || !copy) return false;
  static_cast<Node*>(node)->InputsOf(frame).data.insert_or_assign(tag, *std::move(copy));
  return true;
}

bool MurNodeBindFrame(void* handle, const char* port, int64_t frame, const MurFrame* description) {
  if (handle == nullptr || description == nullptr) return false;
  Node& node = *static_cast<Node*>(handle);
  const bool empty = description->memory_kind == kMurMemoryNone && description->num_planes == 0;
  if (!node.kind.accepts(port, empty ? nullptr : description)) return false;

  auto& ports = node.InputsOf(frame).ports;
  ports.erase(port);
  if (empty) return true;
  // Mapped now, since the process call could not report a failure.
  std::optional<murlane::MappedFrame> mapped = murlane::MappedFrame::Map(*description);
  if (mapped) ports.emplace(port, *std::move(mapped));
  return mapped.has_value();
}

void MurNodeHALCallProcessFrame(void* handle, int64_t frame) {
  if (handle == nullptr) return;
  Node& node = *static_cast<Node*>(handle);
  node.kind.process(node.InputsOf(frame));
  node.frames.erase(frame);
}

}  // namespace rezaz
