// The frames that a port produces or accepts.
#pragma once

#include <bitset>
#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/strings/printable.h"
#include "rezaz/fabric/frame/payload_frame.h"

namespace rezaz {

// A set of frame types. Two ports can be connected when some frame suits both. Held by value by its port, written while
// a graph is built and only read afterwards.
//   FrameTypePattern::For<AeFrameData>()
//   FrameTypePattern::ForAnyImage().AddHalImageFormat(HalPixelFormat::RAW16).SetMaxWidth(4096)
class FrameTypePattern : public Printable {
 public:
  using Formats = absl::flat_hash_set<HalImageFormat>;

  // Any payload.
  FrameTypePattern() = default;

  // What ports of payload T use. Those of image sets name their exposure mode instead.
  template <typename T>
  static FrameTypePattern For() {
    if constexpr (std::same_as<T, Image>) {
      return ForAnyImage();
    } else {
      static_assert(!std::derived_from<T, ImageSet>, "use ForImageSet");
      return FrameTypePattern().SetPayloadTypeId(TypeIdOf<T>());
    }
  }
  static FrameTypePattern ForControlType(ControlTypeId control_type_id);
  static FrameTypePattern ForAnyImage();
  static FrameTypePattern ForImage(const std::optional<Formats>& formats, std::optional<int32_t> width = std::nullopt,
                                   std::optional<int32_t> height = std::nullopt);
  static FrameTypePattern ForImageSet(rezaz_api::ExposureMode mode,
                                      const std::optional<Formats>& formats = std::nullopt,
                                      std::optional<int32_t> width = std::nullopt,
                                      std::optional<int32_t> height = std::nullopt);

  // The frames of several cameras side by side. The result can be moved; copying it is fatal.
  static FrameTypePattern MakeMulticamPattern(const FrameTypePattern& per_camera_pattern);

  // Each narrows what may be anything to the value given, and widens by one value what is narrowed already. Fatal on a
  // kind of pattern that has no such property.
  FrameTypePattern& SetPayloadTypeId(PayloadTypeId id);
  FrameTypePattern& AddTransport(BufferTransport transport);
  FrameTypePattern& AddSecurity(BufferSecurity security);
  FrameTypePattern& AddAccess(BufferAccess access);
  FrameTypePattern& AddCompression(BufferCompression compression);
  FrameTypePattern& AddHalImageFormat(HalImageFormat format);
  FrameTypePattern& AddImageFormatAndSize(int32_t width, int32_t height, HalImageFormat format);

  // Pixels, inclusive. Fatal unless this is a pattern of images. No port of this program has such limits yet.
  FrameTypePattern& SetMinWidth(int32_t width);
  FrameTypePattern& SetMaxWidth(int32_t width);
  FrameTypePattern& SetMinHeight(int32_t height);
  FrameTypePattern& SetMaxHeight(int32_t height);

  bool IsMulticamPattern() const { return std::holds_alternative<MulticamPatternData>(data_); }

  // Fatal unless this is a multi-camera pattern.
  const FrameTypePattern& GetPerCameraPattern() const;

  // What a producer must allocate for its consumers. Unavailable when the pattern does not say, or not unambiguously.
  StatusOr<uint32_t> CheckAllocationFlags() const;  // AllocationFlags
  StatusOr<HalImageFormat> GetRequestedHalImageFormat() const;
  StatusOr<Size> GetRequestedImageSize() const;

  // Whether the pattern names the control frames of the power mode.
  bool IsDpmControlPattern() const;

  // Narrows the properties that both patterns have. The kind of this one stays.
  void Intersect(const FrameTypePattern& other);

  // Whether some frame suits both.
  bool IsCompatibleWith(const FrameTypePattern& other) const;

  // Whether no frame suits this one.
  bool IsEmpty() const;

  bool operator==(const FrameTypePattern& other) const;
  std::string DebugStr() const override;
  std::string GetInstanceName() const override { return "FrameTypePattern"; }

 private:
  // Each kind of pattern extends a more general one. Two patterns are compared by the members that both have. An absent
  // set matches anything, as does a bit set with all bits.
  struct PayloadPatternData {
    std::optional<absl::flat_hash_set<PayloadTypeId>> payload_type_ids;
    bool operator==(const PayloadPatternData&) const = default;
  };
  struct ControlPatternData {
    std::optional<absl::flat_hash_set<ControlTypeId>> control_type_ids;
    bool operator==(const ControlPatternData&) const = default;
  };
  struct BufferPatternData : PayloadPatternData {
    std::bitset<6> transports = ~0ULL;
    std::bitset<2> securities = ~0ULL;
    std::bitset<3> cpu_accesses = ~0ULL;
    std::bitset<3> gpu_accesses = ~0ULL;
    std::bitset<11> compressions = ~0ULL;
    std::bitset<2> cached = ~0ULL;
    bool operator==(const BufferPatternData&) const = default;
  };
  // Pixels, inclusive. From 0 to 0 is the empty range.
  struct PixelRange {
    std::optional<int32_t> min;
    std::optional<int32_t> max;

    void Include(int32_t value);
    void Intersect(const PixelRange& other);
    bool Overlaps(const PixelRange& other) const;
    bool IsEmpty() const { return min == 0 && max == 0; }
    bool operator==(const PixelRange&) const = default;
  };
  struct ImagePatternData : BufferPatternData {
    std::optional<Formats> hal_image_formats;
    PixelRange width;
    PixelRange height;
    bool operator==(const ImagePatternData&) const = default;
  };
  struct ImageSetPatternData : ImagePatternData {
    std::optional<rezaz_api::ExposureMode> exposure_mode;  // none: nothing suits
    bool operator==(const ImageSetPatternData&) const = default;
  };
  struct MulticamPatternData {
    explicit MulticamPatternData(const FrameTypePattern& per_camera);
    MulticamPatternData(MulticamPatternData&&) = default;
    MulticamPatternData& operator=(MulticamPatternData&&) = default;
    MulticamPatternData(const MulticamPatternData&);             // fatal
    MulticamPatternData& operator=(const MulticamPatternData&);  // fatal
    bool operator==(const MulticamPatternData& other) const;

    std::unique_ptr<FrameTypePattern> per_camera_pattern;
  };

  // The data as a `Kind`; null when they are of no kind that contains it.
  template <typename Kind>
  const Kind* As() const;
  template <typename Kind>
  Kind* As();

  // The same, but fatal instead of null.
  template <typename Kind>
  Kind& Require(const char* property);

  void Narrow(const std::optional<Formats>& formats, std::optional<int32_t> width, std::optional<int32_t> height);

  std::variant<PayloadPatternData, ControlPatternData, BufferPatternData, ImagePatternData, ImageSetPatternData,
               MulticamPatternData>
      data_;
};

}  // namespace rezaz
