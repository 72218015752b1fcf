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

#include <absl/container/flat_hash_map.h>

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

  std::span<const uint8_t> GetBytes(CameraMetadataTagId tag) const {
    const auto found = items_.find(tag);
    if (found == items_.end()) return {};
    return {found->second.bytes.get(), found->second.size};
  }

  // These end what Get has returned of that tag. Make leaves the values to its caller.
  template <typename T>
  std::span<T> Make(CameraMetadataTagId tag, size_t count) {
    return {reinterpret_cast<T*>(MakeBytes(tag, count * sizeof(T))), count};
  }
  template <typename T>
  void Set(CameraMetadataTagId tag, std::type_identity_t<std::span<const T>> values) {
    std::ranges::copy(values, Make<T>(tag, values.size()).begin());
  }
  template <typename T>
  void Set(CameraMetadataTagId tag, std::type_identity_t<T> value) {
    Set<T>(tag, std::span<const T>(&value, 1));
  }

  // Keeps the memory.
  void Clear() {
    for (auto& [tag, item] : items_) item.size = 0;
  }

 private:
  struct Item {
    std::unique_ptr<uint8_t[]> bytes;  // aligned for any type
    size_t size = 0;
    size_t capacity = 0;
  };

  uint8_t* MakeBytes(CameraMetadataTagId tag, size_t size) {
    Item& item = items_[tag];
    if (size > item.capacity) {
      item.bytes = std::make_unique_for_overwrite<uint8_t[]>(size);
      item.capacity = size;
    }
    item.size = size;
    return item.bytes.get();
  }

  absl::flat_hash_map<CameraMetadataTagId, Item> items_;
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

// Where the columns or rows of a mesh lie, from 0 to 1.
inline std::vector<float> SpreadEvenly(int32_t count) {
  std::vector<float> places(count);
  for (int32_t i = 0; i < count; ++i) places[i] = static_cast<float>(i) / static_cast<float>(count - 1);
  return places;
}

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
// Draws the faces at the sides of a wide picture narrower.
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
