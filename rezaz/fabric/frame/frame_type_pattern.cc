/*
 * Builds, narrows, compares and prints the patterns that say which frames are acceptable. A
 * pattern stores one kind of data, and the factories put that kind in place before anything else
 * touches it. The Add and Set methods then state wishes, Intersect narrows one pattern by another,
 * IsCompatibleWith asks whether two can meet, and IsEmpty whether nothing is left. Kinds derive
 * from each other, so a lookup for a base kind also finds the derived ones. No wish is a missing
 * set, a full bit set or a missing bound; an empty set admits nothing.
 */
#include "rezaz/fabric/frame/frame_type_pattern.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/allocation_spec.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

class DpmFrame;

namespace {

// Not there: anything.
template <typename T>
using OptionalSet = std::optional<absl::flat_hash_set<T>>;

template <typename T>
void Add(OptionalSet<T>& set, const T& value) {
  // The first value turns anything into just that value, and later ones widen it: no set, then
  // {A}, then {A, B}.
  if (!set.has_value()) set.emplace();
  set->insert(value);
}

template <size_t kSize, typename Enum>
void Add(std::bitset<kSize>& set, Enum value) {
  // A full set means anything, so the first wish clears it. With two bits, 11 and value 0 give 01;
  // value 1 then gives 11, which means anything again.
  if (set.all()) set.reset();
  // The enumerator is the bit position and must be below kSize, or std::bitset throws
  // std::out_of_range.
  set.set(static_cast<size_t>(value));
}

template <typename T>
void IntersectSets(OptionalSet<T>& set, const OptionalSet<T>& other) {
  if (!other.has_value()) return;
  // A missing set holds everything, so what both share is just the other set.
  if (!set.has_value()) {
    set = other;
    return;
  }
  // May leave a set that is there but empty, as {A} and {B} do. It must not be reset to missing,
  // which would turn nothing into anything.
  absl::erase_if(*set, [&](const T& value) { return !other->contains(value); });
}

template <typename T>
bool Overlap(const OptionalSet<T>& a, const OptionalSet<T>& b) {
  // A missing set meets every other, even an empty one; whether a side admits nothing is for
  // IsEmpty to tell.
  if (!a.has_value() || !b.has_value()) return true;
  return std::any_of(a->begin(), a->end(), [&](const T& value) { return b->contains(value); });
}

template <typename T>
bool AdmitsNothing(const OptionalSet<T>& set) {
  return set.has_value() && set->empty();
}

// Whether the set was narrowed, and has the value.
template <size_t kSize, typename Enum>
bool AsksFor(const std::bitset<kSize>& set, Enum value) {
  return !set.all() && set.test(static_cast<size_t>(value));
}

// Calls `visit` with each pair of corresponding bit sets of two buffer patterns.
template <typename A, typename B, typename Visit>
void ForEachBitSet(A& a, B& b, Visit visit) {
  // The one list of bit sets. A set that is missing here is neither intersected nor compared. A
  // and B may be const, so the same list serves reading and writing.
  visit(a.transports, b.transports);
  visit(a.securities, b.securities);
  visit(a.cpu_accesses, b.cpu_accesses);
  visit(a.gpu_accesses, b.gpu_accesses);
  visit(a.compressions, b.compressions);
  visit(a.cached, b.cached);
}

template <typename BufferPattern>
bool BitSetsOverlap(const BufferPattern& a, const BufferPattern& b) {
  bool overlap = true;
  // Each property must have a common value; a single disjoint pair, such as 01 and 10, makes the
  // buffers incompatible.
  ForEachBitSet(a, b, [&](const auto& x, const auto& y) { overlap = overlap && (x & y).any(); });
  return overlap;
}

std::string InBraces(const std::vector<std::string>& names) { return StrCat("{", StrJoin(names, ", "), "}"); }

template <typename T, typename Print>
std::string SetToString(const OptionalSet<T>& set, Print print) {
  if (!set.has_value()) return "any";
  std::vector<std::string> names;
  for (const T& value : *set) names.push_back(print(value));
  // The order of a hash set is unspecified, so the names are sorted to give equal sets equal text.
  std::sort(names.begin(), names.end());
  return InBraces(names);
}

template <size_t kSize, typename Enum>
std::string SetToString(const std::bitset<kSize>& set, std::string (*print)(Enum)) {
  if (set.all()) return "any";
  std::vector<std::string> names;
  for (size_t value = 0; value < kSize; ++value) {
    if (set.test(value)) names.push_back(print(static_cast<Enum>(value)));
  }
  return InBraces(names);
}

std::string BoundToString(std::optional<int32_t> bound) { return bound.has_value() ? StrCat(*bound) : "none"; }

}  // namespace

void FrameTypePattern::PixelRange::Include(int32_t value) {
  // The first value becomes both bounds. 640 gives 640 to 640, and 1280 then gives 640 to 1280,
  // which also admits every width in between.
  min = std::min(min.value_or(value), value);
  max = std::max(max.value_or(value), value);
}

void FrameTypePattern::PixelRange::Intersect(const PixelRange& other) {
  // A missing bound is no limit, so the other's bound is taken over as it is; otherwise the
  // tighter one wins.
  if (other.min.has_value()) min = std::max(min.value_or(*other.min), *other.min);
  if (other.max.has_value()) max = std::min(max.value_or(*other.max), *other.max);
  // Bounds that cross are replaced by 0 and 0: 100 to 200 with 300 to 400 gives min 300 and max
  // 200, and then 0 to 0.
  if (min.has_value() && max.has_value() && *min > *max) min = max = 0;
}

bool FrameTypePattern::PixelRange::Overlaps(const PixelRange& other) const {
  const auto lies_above = [](const PixelRange& a, const PixelRange& b) {
    return a.min.has_value() && b.max.has_value() && *a.min > *b.max;
  };
  // Ranges that touch do overlap: 100 to 200 and 200 to 300 share 200. A missing bound cannot lie
  // above or below anything.
  return !lies_above(*this, other) && !lies_above(other, *this);
}

// Makes its own copy of the pattern, so later changes to the argument do not reach it.
FrameTypePattern::MulticamPatternData::MulticamPatternData(const FrameTypePattern& per_camera)
    : per_camera_pattern(std::make_unique<FrameTypePattern>(per_camera)) {}

// Goes through the assignment below and so ends the process. Patterns of other kinds can be
// copied, but one that holds this kind must be passed by reference.
FrameTypePattern::MulticamPatternData::MulticamPatternData(const MulticamPatternData& other) { *this = other; }

FrameTypePattern::MulticamPatternData& FrameTypePattern::MulticamPatternData::operator=(const MulticamPatternData&) {
  LOG(FATAL) << "Copying MulticamPatternData is not allowed.";
  return *this;
}

bool FrameTypePattern::MulticamPatternData::operator==(const MulticamPatternData& other) const {
  // Compares the patterns themselves and not their addresses, so two separately built multicam
  // patterns can be equal.
  return *per_camera_pattern == *other.per_camera_pattern;
}

template <typename Kind>
const Kind* FrameTypePattern::As() const {
  // Decided by the stored kind: an image set pattern also answers as an image pattern, while an
  // unrelated kind gives null. The pointer leads into data_ and is invalid once another kind is
  // put there.
  return std::visit(
      []<typename Data>(const Data& data) -> const Kind* {
        if constexpr (std::derived_from<Data, Kind>) return &data;
        return nullptr;
      },
      data_);
}

template <typename Kind>
Kind* FrameTypePattern::As() {
  // Casting const away is allowed because this overload runs only on a pattern that is not const.
  return const_cast<Kind*>(std::as_const(*this).As<Kind>());
}

template <typename Kind>
Kind& FrameTypePattern::Require(const char* property) {
  Kind* const data = As<Kind>();
  // The fatal log ends the process, so the dereference below does not see null.
  if (data == nullptr) LOG(FATAL) << "FrameTypePattern doesn't support " << property << ": " << DebugStr();
  return *data;
}

FrameTypePattern FrameTypePattern::ForControlType(ControlTypeId control_type_id) {
  FrameTypePattern pattern;
  Add(pattern.data_.emplace<ControlPatternData>().control_type_ids, control_type_id);
  return pattern;
}

FrameTypePattern FrameTypePattern::ForAnyImage() { return ForImage(std::nullopt); }

FrameTypePattern FrameTypePattern::ForImage(const std::optional<Formats>& formats, std::optional<int32_t> width,
                                            std::optional<int32_t> height) {
  FrameTypePattern pattern;
  // The kind has to be stored first: both calls below look it up and dereference the result
  // without a check.
  pattern.data_ = ImagePatternData();
  pattern.SetPayloadTypeId(TypeIdOf<Image>()).Narrow(formats, width, height);
  return pattern;
}

FrameTypePattern FrameTypePattern::ForImageSet(rezaz_api::ExposureMode mode, const std::optional<Formats>& formats,
                                               std::optional<int32_t> width, std::optional<int32_t> height) {
  FrameTypePattern pattern;
  // The empty braces leave the image part at its defaults; only the mode is set here.
  pattern.data_ = ImageSetPatternData{{}, mode};
  pattern.SetPayloadTypeId(TypeIdOf<ImageSet>()).Narrow(formats, width, height);
  return pattern;
}

void FrameTypePattern::Narrow(const std::optional<Formats>& formats, std::optional<int32_t> width,
                              std::optional<int32_t> height) {
  ImagePatternData& image = *As<ImagePatternData>();
  // An empty list counts as no wish. Stored as it is, it would be a set that admits nothing.
  if (formats.has_value() && !formats->empty()) image.hal_image_formats = formats;
  // A given size becomes an exact one, with equal bounds; a missing one leaves both bounds open.
  image.width = {width, width};
  image.height = {height, height};
}

FrameTypePattern FrameTypePattern::MakeMulticamPattern(const FrameTypePattern& per_camera_pattern) {
  // Keeps multicam patterns one level deep. The constructor copies its argument, which for a
  // multicam pattern would be fatal too, but with a message that says less about the cause.
  CHECK(!std::holds_alternative<MulticamPatternData>(per_camera_pattern.data_))
      << "Cannot create a MulticamPattern from another MulticamPattern: " << per_camera_pattern;
  FrameTypePattern pattern;
  pattern.data_.emplace<MulticamPatternData>(per_camera_pattern);
  return pattern;
}

FrameTypePattern& FrameTypePattern::SetPayloadTypeId(PayloadTypeId id) {
  CHECK(!std::holds_alternative<ControlPatternData>(data_))
      << "Can't set payload_type_id to ControlPatternData" << DebugStr();
  CHECK(!std::holds_alternative<MulticamPatternData>(data_))
      << "Can't set payload_type_id to MulticamPatternData" << DebugStr();
  // The kinds that are left after the checks all have payload type ids, so the lookup is not null.
  // The id is added and does not replace earlier ones: a second call widens the pattern.
  Add(As<PayloadPatternData>()->payload_type_ids, id);
  return *this;
}

FrameTypePattern& FrameTypePattern::AddTransport(BufferTransport transport) {
  Add(Require<BufferPatternData>("BufferTransport").transports, transport);
  return *this;
}

FrameTypePattern& FrameTypePattern::AddSecurity(BufferSecurity security) {
  Add(Require<BufferPatternData>("BufferSecurity").securities, security);
  return *this;
}

FrameTypePattern& FrameTypePattern::AddAccess(BufferAccess access) {
  BufferPatternData& buffer = Require<BufferPatternData>("BufferAccess");
  // kNone is a value of both sets, while kCpu and kGpu each belong to one. Adding kCpu therefore
  // leaves the GPU wishes as they were.
  if (access == BufferAccess::kNone || access == BufferAccess::kCpu) Add(buffer.cpu_accesses, access);
  if (access == BufferAccess::kNone || access == BufferAccess::kGpu) Add(buffer.gpu_accesses, access);
  return *this;
}

FrameTypePattern& FrameTypePattern::AddCompression(BufferCompression compression) {
  Add(Require<BufferPatternData>("BufferCompression").compressions, compression);
  return *this;
}

FrameTypePattern& FrameTypePattern::AddHalImageFormat(HalImageFormat format) {
  Add(Require<ImagePatternData>("HalImageFormat").hal_image_formats, format);
  return *this;
}

FrameTypePattern& FrameTypePattern::AddImageFormatAndSize(int32_t width, int32_t height, HalImageFormat format) {
  ImagePatternData& image = Require<ImagePatternData>("image height");
  // Format, width and height are collected independently. After 640x480 in A and 1280x720 in B,
  // the pattern also admits 1280x480 in A.
  Add(image.hal_image_formats, format);
  image.width.Include(width);
  image.height.Include(height);
  return *this;
}

FrameTypePattern& FrameTypePattern::SetMinWidth(int32_t width) {
  // Replaces the bound, unlike Include, which only widens, and does not compare it with the other
  // bound.
  Require<ImagePatternData>("image width").width.min = width;
  return *this;
}

FrameTypePattern& FrameTypePattern::SetMaxWidth(int32_t width) {
  Require<ImagePatternData>("image width").width.max = width;
  return *this;
}

FrameTypePattern& FrameTypePattern::SetMinHeight(int32_t height) {
  Require<ImagePatternData>("image height").height.min = height;
  return *this;
}

FrameTypePattern& FrameTypePattern::SetMaxHeight(int32_t height) {
  Require<ImagePatternData>("image height").height.max = height;
  return *this;
}

const FrameTypePattern& FrameTypePattern::GetPerCameraPattern() const {
  const auto* const multicam = As<MulticamPatternData>();
  if (multicam == nullptr) LOG(FATAL) << "Attempted to get per_camera_pattern from non-multicam pattern";
  return *multicam->per_camera_pattern;
}

StatusOr<uint32_t> FrameTypePattern::CheckAllocationFlags() const {
  const auto* const buffer = As<BufferPatternData>();
  if (buffer == nullptr) return UnavailableError("It doesn't support allocation flags: " + DebugStr());
  AllocationFlags flags = kAllocDefault;
  // A property that is still open sets no flag. A narrowed one sets it as soon as it has the
  // value, even if it admits others too.
  if (AsksFor(buffer->cached, BufferCached::kUncached)) flags |= kAllocUncached;
  if (AsksFor(buffer->securities, BufferSecurity::kSecure)) flags |= kAllocSecure;
  if (AsksFor(buffer->gpu_accesses, BufferAccess::kGpu)) flags |= kAllocGpuAccess;
  return flags;
}

StatusOr<HalImageFormat> FrameTypePattern::GetRequestedHalImageFormat() const {
  const auto* const image = As<ImagePatternData>();
  if (image == nullptr) return UnavailableError("It doesn't support HalImageFormat: " + DebugStr());
  const std::optional<Formats>& formats = image->hal_image_formats;
  // Neither a missing set, which takes any format, nor an empty one, which takes none, names a
  // format to allocate. Checking for empty also keeps begin() below valid.
  if (!formats.has_value() || formats->empty()) return UnavailableError("It does not request a specific format");
  if (formats->size() > 1) return UnavailableError("The requested format is ambiguous");
  return *formats->begin();
}

StatusOr<Size> FrameTypePattern::GetRequestedImageSize() const {
  const auto* const image = As<ImagePatternData>();
  if (image == nullptr) return UnavailableError("It doesn't support the image size: " + DebugStr());
  const PixelRange& width = image->width;
  const PixelRange& height = image->height;
  // All four bounds must be there before they are compared, since two missing bounds would count
  // as equal and then be dereferenced.
  if (!width.min || !width.max || !height.min || !height.max) {
    return UnavailableError("It does not request a specific size");
  }
  // 640 to 640 by 480 to 480 gives 640x480, while a width of 640 to 1280 leaves a choice and is
  // refused.
  if (width.min != width.max || height.min != height.max) return UnavailableError("The requested size is ambiguous");
  return Size{*width.max, *height.max};
}

bool FrameTypePattern::IsDpmControlPattern() const {
  const auto* const control = As<ControlPatternData>();
  // A pattern that takes any control type does not count; the type must be named.
  return control != nullptr && control->control_type_ids.has_value() &&
         control->control_type_ids->contains(TypeIdOf<DpmFrame>());
}

void FrameTypePattern::Intersect(const FrameTypePattern& other) {
  // Runs a step only if both patterns have that kind. Two image sets pass through the steps of
  // their base kinds as well as their own, and kinds with nothing in common leave this pattern
  // unchanged.
  const auto both = [&]<typename Kind>(void (*narrow)(Kind&, const Kind&)) {
    if (As<Kind>() != nullptr && other.As<Kind>() != nullptr) narrow(*As<Kind>(), *other.As<Kind>());
  };
  // The plus turns the lambda into a function pointer, from which Kind is deduced; a plain lambda
  // would not match the parameter.
  both(+[](PayloadPatternData& a, const PayloadPatternData& b) {
    IntersectSets(a.payload_type_ids, b.payload_type_ids);
  });
  both(+[](ControlPatternData& a, const ControlPatternData& b) {
    IntersectSets(a.control_type_ids, b.control_type_ids);
  });
  both(+[](BufferPatternData& a, const BufferPatternData& b) {
    // A full set takes over the other's bits, and disjoint sets leave no bit, which IsEmpty then
    // reports.
    ForEachBitSet(a, b, [](auto& x, const auto& y) { x &= y; });
  });
  both(+[](ImagePatternData& a, const ImagePatternData& b) {
    IntersectSets(a.hal_image_formats, b.hal_image_formats);
    a.width.Intersect(b.width);
    a.height.Intersect(b.height);
  });
  both(+[](ImageSetPatternData& a, const ImageSetPatternData& b) {
    // Two different modes leave none, and IsEmpty takes a missing mode as admitting nothing.
    if (a.exposure_mode != b.exposure_mode) a.exposure_mode.reset();
  });
  both(+[](MulticamPatternData& a, const MulticamPatternData& b) {
    a.per_camera_pattern->Intersect(*b.per_camera_pattern);
  });
}

bool FrameTypePattern::IsCompatibleWith(const FrameTypePattern& other) const {
  if (const auto *a = As<ControlPatternData>(), *b = other.As<ControlPatternData>(); a && b) {
    return Overlap(a->control_type_ids, b->control_type_ids);
  }
  if (const auto *a = As<MulticamPatternData>(), *b = other.As<MulticamPatternData>(); a && b) {
    return a->per_camera_pattern->IsCompatibleWith(*b->per_camera_pattern);
  }
  // Also ends the mixed cases: a control or multicam pattern against another kind has no payload
  // data on one side and is refused.
  if (const auto *a = As<PayloadPatternData>(), *b = other.As<PayloadPatternData>();
      !a || !b || !Overlap(a->payload_type_ids, b->payload_type_ids)) {
    return false;
  }
  // From here on a property counts only if both sides have it. A pattern that names just payload
  // types can thus accept an image pattern with an overlapping type id.
  if (const auto *a = As<BufferPatternData>(), *b = other.As<BufferPatternData>(); a && b) {
    if (!BitSetsOverlap(*a, *b)) return false;
  }
  if (const auto *a = As<ImagePatternData>(), *b = other.As<ImagePatternData>(); a && b) {
    if (!Overlap(a->hal_image_formats, b->hal_image_formats)) return false;
    if (!a->width.Overlaps(b->width) || !a->height.Overlaps(b->height)) return false;
  }
  if (const auto *a = As<ImageSetPatternData>(), *b = other.As<ImageSetPatternData>(); a && b) {
    return !a->exposure_mode.has_value() || !b->exposure_mode.has_value() || a->exposure_mode == b->exposure_mode;
  }
  return true;
}

bool FrameTypePattern::IsEmpty() const {
  if (const auto* control = As<ControlPatternData>()) return AdmitsNothing(control->control_type_ids);
  if (const auto* multicam = As<MulticamPatternData>()) return multicam->per_camera_pattern->IsEmpty();
  // The control and multicam kinds must have returned by now, because the lookup is dereferenced
  // without a check.
  if (AdmitsNothing(As<PayloadPatternData>()->payload_type_ids)) return true;
  // Compared with itself, a bit set fails to overlap only if it has no bit at all.
  if (const auto* buffer = As<BufferPatternData>(); buffer && !BitSetsOverlap(*buffer, *buffer)) return true;
  if (const auto* image = As<ImagePatternData>()) {
    if (AdmitsNothing(image->hal_image_formats) || image->width.IsEmpty() || image->height.IsEmpty()) return true;
  }
  const auto* const image_set = As<ImageSetPatternData>();
  return image_set != nullptr && !image_set->exposure_mode.has_value();
}

bool FrameTypePattern::operator==(const FrameTypePattern& other) const { return data_ == other.data_; }

std::string FrameTypePattern::DebugStr() const {
  std::vector<std::pair<std::string, std::string>> fields;
  // The blocks are not exclusive: a derived kind prints the fields of its base kinds first and
  // then its own.
  if (const auto* payload = As<PayloadPatternData>()) {
    fields.emplace_back("payload_type_ids", SetToString(payload->payload_type_ids, PayloadTypeIdToString));
  }
  if (const auto* control = As<ControlPatternData>()) {
    fields.emplace_back("control_type_ids", SetToString(control->control_type_ids, ControlTypeIdToString));
  }
  if (const auto* buffer = As<BufferPatternData>()) {
    fields.emplace_back("transports", SetToString(buffer->transports, TransportToString));
    fields.emplace_back("securities", SetToString(buffer->securities, SecurityToString));
    fields.emplace_back("cpu_accesses", SetToString(buffer->cpu_accesses, AccessToString));
    fields.emplace_back("gpu_accesses", SetToString(buffer->gpu_accesses, AccessToString));
    fields.emplace_back("compressions", SetToString(buffer->compressions, CompressionToString));
    fields.emplace_back("cached", SetToString(buffer->cached, CachedToString));
  }
  if (const auto* image = As<ImagePatternData>()) {
    const auto print_format = [](const HalImageFormat& format) { return format.ToString(); };
    fields.emplace_back("hal_image_formats", SetToString(image->hal_image_formats, print_format));
    fields.emplace_back("min_width", BoundToString(image->width.min));
    fields.emplace_back("max_width", BoundToString(image->width.max));
    fields.emplace_back("min_height", BoundToString(image->height.min));
    fields.emplace_back("max_height", BoundToString(image->height.max));
  }
  if (const auto* image_set = As<ImageSetPatternData>()) {
    const std::optional<rezaz_api::ExposureMode>& mode = image_set->exposure_mode;
    fields.emplace_back("exposure_count", mode.has_value() ? StrCat(GetExposureCount(*mode)) : "unset");
  }
  if (const auto* multicam = As<MulticamPatternData>()) {
    // Recurses one level at most, as the pattern inside cannot be a multicam one.
    fields.emplace_back("per_camera_pattern", multicam->per_camera_pattern->DebugStr());
  }
  return BuildRezazDebugStrWithStrings(GetInstanceName(), fields);
}

}  // namespace rezaz
