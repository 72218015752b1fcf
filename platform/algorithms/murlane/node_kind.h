// What tells the types of node apart. A new type is a NodeKind in a file of its own, and a row in murlane.cc:
//
//   class Segmenter : public NodeAlgorithm {
//     void Process(const FrameInputs& inputs, TaggedValues& answers) override;
//   };
//   const NodeKind kSegmentation = {.accepts = Accepts, .make = MakeAlgorithm<Segmenter>};
#pragma once

#include <algorithm>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "platform/algorithms/murlane/mapped_frame.h"
#include "platform/algorithms/murlane/murlane.h"

namespace rezaz::murlane {

// The data of a frame. T is always the tag's own type.
class TaggedValues {
 public:
  // Empty without the tag.
  template <typename T>
  std::span<const T> Get(CameraMetadataTagId tag) const {
    const std::span<const uint8_t> bytes = GetBytes(tag);
    return {reinterpret_cast<const T*>(bytes.data()), bytes.size() / sizeof(T)};
  }
  template <typename T>
  std::optional<T> GetFirst(CameraMetadataTagId tag) const {
    const std::span<const T> values = Get<T>(tag);
    return values.empty() ? std::nullopt : std::optional(values.front());
  }

  template <typename T>
  void Set(CameraMetadataTagId tag, std::type_identity_t<std::span<const T>> values) {
    SetBytes(tag, {reinterpret_cast<const uint8_t*>(values.data()), values.size_bytes()});
  }
  template <typename T>
  void Set(CameraMetadataTagId tag, std::type_identity_t<T> value) {
    Set<T>(tag, std::span<const T>(&value, 1));
  }

  std::span<const uint8_t> GetBytes(CameraMetadataTagId tag) const {
    const auto item = std::ranges::find(items_, tag, &Item::tag);
    if (item == items_.end()) return {};
    return {reinterpret_cast<const uint8_t*>(words_.data() + item->start), item->size};
  }
  // Ends what Get has returned.
  void SetBytes(CameraMetadataTagId tag, std::span<const uint8_t> bytes) {
    auto item = std::ranges::find(items_, tag, &Item::tag);
    if (item == items_.end()) item = items_.insert(item, Item{.tag = tag});
    if (bytes.size() > item->size) {
      item->start = words_.size();
      words_.resize(words_.size() + (bytes.size() + sizeof(uint64_t) - 1) / sizeof(uint64_t));
    }
    item->size = bytes.size();
    std::ranges::copy(bytes, reinterpret_cast<uint8_t*>(words_.data() + item->start));
  }

  // Keeps the memory.
  void Clear() {
    items_.clear();
    words_.clear();
  }

 private:
  struct Item {
    CameraMetadataTagId tag;
    size_t start = 0;  // in words_
    size_t size = 0;   // bytes
  };

  std::vector<Item> items_;
  std::vector<uint64_t> words_;  // the values of all items, each aligned for any type
};

// What was sent and bound for one frame.
struct FrameInputs {
  using Port = std::pair<std::string, MappedFrame>;

  // Null when nothing is bound.
  const MappedFrame* GetPort(std::string_view port) const {
    const auto found = std::ranges::find(ports, port, &Port::first);
    return found != ports.end() ? &found->second : nullptr;
  }

  void Clear() {
    data.Clear();
    ports.clear();
  }

  int64_t frame = 0;
  TaggedValues data;
  // Good for the one call: what was bound for an earlier call of the frame may have gone since.
  std::vector<Port> ports;
};

struct PropertyValue {
  MetadataType type{};
  std::vector<uint8_t> bytes;
};

// What the program has set.
class Properties {
 public:
  template <typename T>
  T Get(std::string_view name, T otherwise = {}) const {
    const auto found = values.find(name);
    if (found == values.end() || found->second.bytes.size() < sizeof(T)) return otherwise;
    std::memcpy(&otherwise, found->second.bytes.data(), sizeof(T));
    return otherwise;
  }

  std::map<std::string, PropertyValue, std::less<>> values;
};

// The algorithm of one node, with what it remembers from frame to frame. One thread uses it at a time.
class NodeAlgorithm {
 public:
  virtual ~NodeAlgorithm() = default;

  // Writes the images at the output ports, and answers. `answers` still holds those of earlier calls of the frame.
  virtual void Process(const FrameInputs& inputs, TaggedValues& answers) = 0;

  // The call without images. An algorithm may do its work here, and little or nothing in Process.
  virtual void ProcessData(const FrameInputs& inputs, TaggedValues& answers) { Process(inputs, answers); }

  // What it answers without any frame.
  virtual TaggedValues GetGeneralAnswers() const { return {}; }
  // Of properties that nobody has set.
  virtual std::optional<uint32_t> GetOwnProperty(std::string_view /*name*/) const { return std::nullopt; }
};

struct SystemProperty {
  std::string_view name;
  MetadataType type;
};

struct NodeKind {
  // Whether the node has such a port; and, unless it is null, whether it can use the frame there.
  bool (*accepts)(std::string_view port, const MurFrame* frame);
  // The properties are the node's: they live as long as it does, and change.
  std::unique_ptr<NodeAlgorithm> (*make)(const Properties& properties);
  std::span<const SystemProperty> system_properties = {};
  size_t kept_answers = 8;  // frames whose answers can be received; older ones are forgotten
};

template <std::derived_from<NodeAlgorithm> T>
std::unique_ptr<NodeAlgorithm> MakeAlgorithm(const Properties& properties) {
  if constexpr (std::is_constructible_v<T, const Properties&>) {
    return std::make_unique<T>(properties);
  } else {
    return std::make_unique<T>();
  }
}

// Writes scaled and smoothed copies of "frame_in" to "frame_out_0" to "frame_out_3".
extern const NodeKind kSnapshotEsp;
// The same to "frame_out", which is usually the input itself.
extern const NodeKind kVideoEsp;
// Steadies the picture by the gyroscope.
extern const NodeKind kEis;
// Draws the faces of a wide picture narrower.
extern const NodeKind kRectiface;
// Maps how the picture has moved since the frame before.
extern const NodeKind kIlk;
// Holds the face of a video still.
extern const NodeKind kFacestab;
// Marks the people in a picture.
extern const NodeKind kSegmentation;
// Says whether a second camera should stream for the sake of a face.
extern const NodeKind kAdaptiveStream;
// Blurs what lies behind a person.
extern const NodeKind kVideoBokeh;
// Smooths a picture when the video encoder is short of bits.
extern const NodeKind kEaf;
// Sharpens a picture that the camera's motion has blurred.
extern const NodeKind kBlurRefinement;
// Says what the tracker of a tele camera is to follow.
extern const NodeKind kAiZoom;
// Brightens what is dark in the picture.
extern const NodeKind kLocalToneMapping;
// Works a lens-shading correction into that.
extern const NodeKind kAdaptiveLensShading;

}  // namespace rezaz::murlane
