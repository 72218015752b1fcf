#include "platform/algorithms/murlane/murlane.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "platform/algorithms/murlane/node_kind.h"
#include "platform/android/properties.h"
#include "platform/thread/mutex.h"

namespace rezaz {
namespace {

using murlane::FrameInputs;
using murlane::NodeKind;
using murlane::Properties;
using murlane::PropertyValue;
using murlane::TaggedValues;

constexpr std::pair<MurNodeType, const NodeKind*> kNodeKinds[] = {
    {MurNodeType::kEafNode, &murlane::kEaf},
    {MurNodeType::kEisNode, &murlane::kEis},
    {MurNodeType::kRectifaceNode, &murlane::kRectiface},
    {MurNodeType::kLocalToneMappingNode, &murlane::kLocalToneMapping},
    {MurNodeType::kAdaptiveStreamNode, &murlane::kAdaptiveStream},
    {MurNodeType::kAdaptiveLensShadingNode, &murlane::kAdaptiveLensShading},
    {MurNodeType::kFacestabNode, &murlane::kFacestab},
    {MurNodeType::kSegmentationNode, &murlane::kSegmentation},
    {MurNodeType::kBlurRefinementNode, &murlane::kBlurRefinement},
    {MurNodeType::kSnapshotEspNode, &murlane::kSnapshotEsp},
    {MurNodeType::kIlkNode, &murlane::kIlk},
    {MurNodeType::kVideoBokehNode, &murlane::kVideoBokeh},
    {MurNodeType::kVideoEspNode, &murlane::kVideoEsp},
    {MurNodeType::kAiZoomNode, &murlane::kAiZoom},
};

// For this frame of a node no answer can be received. Tests set it to see a failure of the library.
constexpr char kFaultProperty[] = "vendor.camera.sim.library_fault_frame";

// Frames that were begun but never processed, because their user met an error, give way to newer ones.
constexpr size_t kMaxOpenFrames = 8;

// By frame, with the memory of one that has ended for the next.
template <typename T>
class FrameMap {
 public:
  const T* Find(int64_t frame) const {
    const auto found = frames_.find(frame);
    return found != frames_.end() ? &found->second : nullptr;
  }

  // Forgets the oldest for a new one, when there are as many as the limit.
  T& FindOrMake(int64_t frame, size_t limit) {
    const auto found = frames_.find(frame);
    if (found != frames_.end()) return found->second;
    if (frames_.size() >= limit) End(frames_.begin()->first);
    if (ended_.empty()) return frames_[frame];
    ended_.key() = frame;
    return frames_.insert(std::move(ended_)).position->second;
  }

  void End(int64_t frame) {
    auto ended = frames_.extract(frame);
    if (ended.empty()) return;
    ended.mapped().Clear();
    ended_ = std::move(ended);
  }

 private:
  std::map<int64_t, T> frames_;
  std::map<int64_t, T>::node_type ended_;
};

struct Node {
  explicit Node(const NodeKind& node_kind) : kind(node_kind), algorithm(kind.make(properties)) {}

  FrameInputs& InputsOf(int64_t frame) {
    FrameInputs& inputs = frames.FindOrMake(frame, kMaxOpenFrames);
    inputs.frame = frame;
    return inputs;
  }
  TaggedValues& AnswersOf(int64_t frame) { return answers.FindOrMake(frame, kind.kept_answers); }

  const NodeKind& kind;
  const int64_t fault_frame = property_get_int64(kFaultProperty, -1);
  Properties properties;
  std::unique_ptr<murlane::NodeAlgorithm> algorithm;
  FrameMap<FrameInputs> frames;
  FrameMap<TaggedValues> answers;
};

struct StaticProperties {
  platform::Mutex mutex;
  std::map<MurNodeType, Properties> types ABSL_GUARDED_BY(mutex);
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

std::optional<std::span<const uint8_t>> BytesOf(MetadataType type, uint32_t count, const void* data) {
  if (SizeOf(type) == 0 || (data == nullptr && count > 0)) return std::nullopt;
  return std::span(static_cast<const uint8_t*>(data), count * SizeOf(type));
}

bool SetProperty(Properties& properties, const char* name, MetadataType type, uint32_t count, const void* value) {
  const auto bytes = BytesOf(type, count, value);
  if (bytes) properties.values.insert_or_assign(name, PropertyValue{type, {bytes->begin(), bytes->end()}});
  return bytes.has_value();
}

bool GetProperty(const Properties& properties, const char* name, MetadataType type, uint32_t count, void* value) {
  const auto found = properties.values.find(name);
  if (found == properties.values.end() || found->second.type != type) return false;
  const std::vector<uint8_t>& bytes = found->second.bytes;
  std::copy_n(bytes.begin(), std::min(bytes.size(), count * SizeOf(type)), static_cast<uint8_t*>(value));
  return true;
}

}  // namespace

void* MurNodeCreate(MurNodeType type) {
  const NodeKind* kind = KindOf(type);
  return kind != nullptr ? std::make_unique<Node>(*kind).release() : nullptr;
}

void MurNodeDestroy(void* node) { const std::unique_ptr<Node> owner(static_cast<Node*>(node)); }

bool MurNodeInitStatic(MurNodeType type) { return KindOf(type) != nullptr; }

bool MurNodeGetStaticProperty(MurNodeType type, const char* name, MetadataType value_type, uint32_t count, uint32_t,
                              void* value) {
  StaticProperties& properties = GetStaticProperties();
  const platform::MutexLock lock(properties.mutex);
  return GetProperty(properties.types[type], name, value_type, count, value);
}

bool MurNodeSetStaticProperty(MurNodeType type, const char* name, MetadataType value_type, uint32_t count, uint32_t,
                              const void* value) {
  StaticProperties& properties = GetStaticProperties();
  const platform::MutexLock lock(properties.mutex);
  return SetProperty(properties.types[type], name, value_type, count, value);
}

// No algorithm here has a switch that holds for all of its nodes.
int32_t MurNodeGetNumOfStaticSystemProperty(MurNodeType) { return 0; }

bool MurNodeGetStaticSystemPropertyInfo(MurNodeType, int32_t, char*, uint32_t*, uint8_t*, uint32_t*) { return false; }

bool MurNodeGetProperty(void* handle, const char* name, MetadataType value_type, uint32_t count, uint32_t,
                        void* value) {
  if (handle == nullptr) return false;
  const Node& node = *static_cast<Node*>(handle);
  if (GetProperty(node.properties, name, value_type, count, value)) return true;
  const std::optional<uint32_t> own = node.algorithm->GetOwnProperty(name);
  if (!own || value_type != MetadataType::Uint32 || count != 1) return false;
  *static_cast<uint32_t*>(value) = *own;
  return true;
}

bool MurNodeSetProperty(void* node, const char* name, MetadataType value_type, uint32_t count, uint32_t,
                        const void* value) {
  return node != nullptr && SetProperty(static_cast<Node*>(node)->properties, name, value_type, count, value);
}

int32_t MurNodeGetNumOfSystemProperty(void* node) {
  return node != nullptr ? static_cast<int32_t>(static_cast<Node*>(node)->kind.system_properties.size()) : 0;
}

bool MurNodeGetSystemPropertyInfo(void* node, int32_t index, char name[kMurMaxPropertyNameLength + 1], uint32_t* length,
                                  uint8_t* value_type, uint32_t* count) {
  if (index < 0 || index >= MurNodeGetNumOfSystemProperty(node)) return false;
  const murlane::SystemProperty& property = static_cast<Node*>(node)->kind.system_properties[index];
  property.name.copy(name, kMurMaxPropertyNameLength);
  *length = static_cast<uint32_t>(property.name.size());
  *value_type = static_cast<uint8_t>(property.type);
  *count = 1;
  return true;
}

bool SendDataToMurNode(void* node, CameraMetadataTagId tag, MetadataType type, uint32_t count, uint32_t, int64_t frame,
                       const void* data) {
  const auto bytes = BytesOf(type, count, data);
  if (node == nullptr || !bytes) return false;
  static_cast<Node*>(node)->InputsOf(frame).data.Set<uint8_t>(tag, *bytes);
  return true;
}

bool ReceiveDataFromMurNode(void* handle, CameraMetadataTagId tag, MetadataType type, uint32_t count, uint32_t,
                            int64_t frame, void* data) {
  if (handle == nullptr || data == nullptr) return false;
  const Node& node = *static_cast<Node*>(handle);
  if (node.fault_frame == frame && frame >= 0) return false;
  const size_t size = count * SizeOf(type);
  const auto copy = [&](const TaggedValues& values) {
    const std::span<const uint8_t> bytes = values.GetBytes(tag);
    if (bytes.empty() || bytes.size() < size) return false;
    std::copy_n(bytes.begin(), size, static_cast<uint8_t*>(data));
    return true;
  };
  const TaggedValues* const answers = node.answers.Find(frame);
  return (answers != nullptr && copy(*answers)) || copy(node.algorithm->GetGeneralAnswers());
}

// Every algorithm here goes by the images that it gets.
void MurNodeHALSetupFrameDimension(void*, const MurPortDimension*, uint32_t) {}

bool MurNodeBindFrame(void* handle, const char* port, int64_t frame, const MurFrame* description) {
  if (handle == nullptr || description == nullptr) return false;
  Node& node = *static_cast<Node*>(handle);
  const bool empty = description->memory_kind == kMurMemoryNone && description->num_planes == 0;
  if (!node.kind.accepts(port, empty ? nullptr : description)) return false;

  std::vector<FrameInputs::Port>& ports = node.InputsOf(frame).ports;
  std::erase_if(ports, [port](const FrameInputs::Port& bound) { return bound.first == port; });
  if (empty) return true;
  // Mapped now, since the process call could not report a failure.
  std::optional<murlane::MappedFrame> mapped = murlane::MappedFrame::Map(*description);
  if (mapped) ports.emplace_back(port, *std::move(mapped));
  return mapped.has_value();
}

// A frame is mapped anew whenever it is bound.
bool MurNodeDetachFrame(void* node, const MurFrame* description) { return node != nullptr && description != nullptr; }

void MurNodeHALCallProcessFrame(void* handle, int64_t frame) {
  if (handle == nullptr) return;
  Node& node = *static_cast<Node*>(handle);
  node.algorithm->Process(node.InputsOf(frame), node.AnswersOf(frame));
  node.frames.End(frame);
}

void MurNodeHALCallProcessData(void* handle, CameraMetadataTagId, int64_t frame) {
  if (handle == nullptr) return;
  Node& node = *static_cast<Node*>(handle);
  node.algorithm->ProcessData(node.InputsOf(frame), node.AnswersOf(frame));
}

}  // namespace rezaz
