/*
 * Turns allocation requests into graphics buffers that a proxy supplies. A request is validated
 * first; then it becomes either one proxy allocation or, for a layout of our own, one BLOB
 * allocation for each buffer of the image. The buffers of a proxy allocation share a record,
 * through which the platform's buffer is released and the registry entry removed. The proxy can be
 * exchanged at run time, so it is used only under its mutex.
 */
#include "rezaz/memory/grallocator.h"

#include <limits>
#include <sstream>
#include <string_view>
#include <utility>

#include "rezaz/api/image/usage.h"
#include "rezaz/api/memory/proxy_buffer.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/time/time.h"
#include "rezaz/memory/gralloc_proxy_impl.h"
#include "rezaz/utils/hardware_buffer_utils.h"

namespace rezaz {
namespace {

using Buffers = std::vector<std::shared_ptr<Buffer>>;

constexpr std::string_view kClassName = "Grallocator";

// Accepted by HasPlainGrallocLayout whatever their numeric values are, while other formats must
// lie below UNSPECIFIED.
bool IsGrallocPassthroughFormat(HalPixelFormat format) {
  return format == HalPixelFormat::YCBCR_P010_TILE_6 || format == HalPixelFormat::GRALLOC_2D;
}

// Whether the platform knows the pixel format, and no choice about the layout has been made.
bool HasPlainGrallocLayout(const HalImageFormat& format) {
  const HalPixelFormat pixel_format = format.GetHalPixelFormat();
  const bool is_platform_format = pixel_format < HalPixelFormat::UNSPECIFIED;
  // Values are compared, so a request that spells out the defaults is still plain. YCBCR_420_888
  // split into two buffers is not, and goes to AllocateAsBlobs.
  return (is_platform_format || IsGrallocPassthroughFormat(pixel_format)) &&
         format.GetNumBuffers() == GetDefaultNumBuffers(pixel_format) &&
         format.GetStrideAlignment() == GetDefaultStrideAlignment(pixel_format) &&
         format.GetHeaderStrideAlignment() == GetDefaultHeaderStrideAlignment(pixel_format);
}

// A BLOB is an image of `size` by 1, so the byte count has to fit the int32_t width. Without the
// range check, 4294967304 (2^32 + 8) would be narrowed to 8 and the caller would get a far too
// small buffer.
StatusOr<ImageFormat> MakeBlobFormat(uint64_t size) {
  if (size == 0 || size > std::numeric_limits<int32_t>::max()) {
    return InvalidArgumentError(StrCat("A graphics buffer cannot have ", size, " bytes"));
  }
  return ImageFormat::Make({static_cast<int32_t>(size), 1}, HalPixelFormat::BLOB);
}

uint64_t ChooseUsage(AllocationFlags flags, HalPixelFormat format) {
  uint64_t usage = (flags & kAllocUncached) ? 0 : kUsageCpuReadOften;
  // Assigns instead of adding, which drops the CPU bit set above; the flags below must therefore
  // come after it. Secure with GPU access gives 0x120 | 0x4 = 0x124, with no 0x2 left from the
  // CPU.
  if (flags & kAllocSecure) usage = kUsageProtected | kUsageCameraInput;
  if (flags & kAllocGpuAccess) usage |= kUsageGpuTexture;
  if (flags & kAllocJpegInput) usage |= kUsageJpegInput;
  // Depends on the pixel format alone, so it applies to secure buffers too.
  if (RequiresNoCompressionUsage(format)) usage |= kUsageNoCompression;
  return usage;
}

// Derived from the flags alone; nothing that the proxy reports about the buffer enters here.
BufferProperties ChooseProperties(AllocationFlags flags) {
  return {.transport = BufferTransport::kDmaBuf,
          .cpu_access = true,
          .gpu_access = (flags & kAllocGpuAccess) != 0,
          .security = (flags & kAllocSecure) ? BufferSecurity::kSecure : BufferSecurity::kNonSecure,
          .cached = (flags & kAllocUncached) ? BufferCached::kUncached : BufferCached::kCached};
}

// The buffer with the layout that the platform gave it, if that is one the request can live with.
StatusOr<Allocation> WithPlatformLayout(Buffers buffers, const ImageFormat& requested) {
  if (buffers.size() != 1) {
    return InternalError(StrCat("Expect allocate 1 buffer, actually allocated ", buffers.size(), " buffers"));
  }
  const native_handle* handle = buffers.front()->GetNativeHandle();
  // The handle is asked because the platform may pick strides other than the requested ones. Size
  // and pixel format have to agree below; the rest of the layout is taken over as it is.
  ASSIGN_OR_RETURN(const ImageFormat actual, ImageFormatFromNativeHandle(handle));
  if (actual.GetSize() != requested.GetSize() || actual.GetHalPixelFormat() != requested.GetHalPixelFormat()) {
    return InternalErrorBuilder() << "Expected allocate format " << FormatToString(requested.GetHalPixelFormat())
                                  << " size " << requested.GetSize() << ", actual format " << actual.DebugStr();
  }
  const int alignment = requested.GetHalImageFormat().GetStrideAlignment();
  // A stride of 64 meets a requested alignment of 64 or 16 but not 128, as 64 % 128 is 64. On an
  // error the buffers, owned by this function, are dropped and so released.
  if (const int64_t stride = GetStrideInBytes(handle); stride % alignment != 0) {
    return InternalError(StrCat("Requested stride alignment ", alignment, ", actual stride ", stride));
  }
  return Allocation(std::move(buffers), actual);
}

// The platform pads its buffers; users see only the bytes that they asked for.
StatusOr<Buffers> TrimToSizes(const Buffers& buffers, const std::vector<uint64_t>& sizes) {
  if (buffers.size() != sizes.size()) {
    return InternalError(StrCat("Expect allocate 1 buffer, actually allocated ", buffers.size(), " buffers"));
  }
  Buffers spans;
  for (size_t i = 0; i < buffers.size(); ++i) {
    // Span i covers the first sizes[i] bytes of buffer i. The caller returns just the spans, so
    // from then on they are what keeps the platform buffers in use.
    ASSIGN_OR_RETURN(spans.emplace_back(), SpanBuffer::Make(buffers[i], 0, sizes[i]), "Error making SpanBuffer: " << i);
  }
  return spans;
}

}  // namespace

StatusOr<std::shared_ptr<Grallocator>> Grallocator::Create(GrallocProxy* proxy, uint32_t flag_check_mode) {
  // Checked here and not in the constructor. Null becomes legal later, through SetGrallocProxy.
  CHECK(proxy != nullptr);
  return std::make_shared<Grallocator>(proxy, flag_check_mode);
}

Grallocator::Grallocator(GrallocProxy* proxy, uint32_t flag_check_mode)
    : Allocator({}, GetSoftwareFenceFactory()),
      proxy_(proxy),
      registry_("gralloc"),
      flag_check_mode_(flag_check_mode) {}

// Records are given a plain pointer to this allocator, so a buffer that outlived it would release
// into a destroyed object. Stopping here, with the open allocations listed, is the alternative.
Grallocator::~Grallocator() {
  if (registry_.Empty()) return;
  std::ostringstream state;
  Grallocator::DumpState(state);
  LOG(FATAL) << "Attempting to destroy Grallocator with outstanding allocations: " << state.str();
}

// Validate refuses any bit outside this mask, which is 0x40000851 in total; a heap request (0x20)
// fails for that reason.
AllocationFlags Grallocator::GetSupportedFlags() const {
  return kAllocUncached | kAllocSecure | kAllocIpcSharable | kAllocGpuAccess | kAllocJpegInput;
}

void Grallocator::SetGrallocProxy(GrallocProxy* proxy) {
  // The exclusive lock waits for the calls that AllocateFromProxy and Release make under the
  // reader lock. Once it is held, the old proxy is idle, and its owner may destroy it after this
  // returns.
  MutexLock lock(proxy_mutex_);
  proxy_ = proxy;
}

StatusOr<Allocation> Grallocator::Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                           SourceLocation location) {
  // Must come first: the size and the flags are dereferenced below without another check.
  RETURN_IF_ERROR(Validate(spec)) << GetInstanceName() << " received invalid allocation spec";
  const ImageFormat* image = spec.image_format();
  ASSIGN_OR_RETURN(const ImageFormat format, image != nullptr ? *image : MakeBlobFormat(*spec.GetSize()));
  const bool is_shared = (*spec.flags() & kAllocIpcSharable) != 0;
  // A shared image skips the blob path even with a layout of its own, because a BLOB's handle
  // would not describe the image to another process.
  if (!is_shared && !HasPlainGrallocLayout(format.GetHalImageFormat())) {
    return AllocateAsBlobs(spec, metadata, location);
  }

  ASSIGN_OR_RETURN(const GrallocAllocation gralloc_allocation, AllocateFromProxy(format, *spec.flags()));
  // Nothing may return between the proxy's success and this call: until the buffers are adopted,
  // no object owns the platform's buffer. After it, an error return releases everything by
  // dropping `buffers`.
  Buffers buffers = Adopt(gralloc_allocation, spec, metadata, location);
  if (is_shared) return WithPlatformLayout(std::move(buffers), format);
  ASSIGN_OR_RETURN(Buffers spans, TrimToSizes(buffers, format.GetBufferSizes()));
  // A request for plain bytes gets no format back; the BLOB format was only needed to ask the
  // platform.
  return Allocation(std::move(spans), image != nullptr ? std::optional(format) : std::nullopt);
}

Status Grallocator::Validate(const AllocationSpec& spec) const {
  // Also what makes it valid for Allocate to dereference GetSize().
  RETURN_IF_ERROR(spec.CheckSizeAvailable()) << "A specified size is required";
  ASSIGN_OR_RETURN(const AllocationFlags flags, spec.GetFlags(), "Allocation flags are expected");
  if ((flags & ~GetSupportedFlags()) != 0) {
    return FailedPreconditionError(
        fmt::format("Only supports flags: 0x{:x}, received: 0x{:x}", GetSupportedFlags(), flags));
  }
  // One of the two flags is enough. In other modes this test is skipped.
  if (flag_check_mode_ == kRequireSharingOrGpu && (flags & (kAllocIpcSharable | kAllocGpuAccess)) == 0) {
    return FailedPreconditionError("AllocationSpec has neither kAllocIpcSharable nor kAllocGpuAccess");
  }
  return OkStatus();
}

StatusOr<Allocation> Grallocator::AllocateAsBlobs(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                                  SourceLocation location) {
  Buffers buffers;
  // The spec has an image here, since a request for bytes turns into a BLOB with the default
  // layout and stays in Allocate. A 48x4 YCBCR_420_888 image in two buffers needs 48 * 2 = 96
  // bytes for its second one, which becomes a 96x1 BLOB.
  for (const uint64_t size : spec.image_format()->GetBufferSizes()) {
    ASSIGN_OR_RETURN(const ImageFormat blob, MakeBlobFormat(size));
    // Goes through Allocate again, but only one level deep, as a BLOB made with default layout is
    // plain. Each blob gets its own record and registry entry. If a later one fails, those already
    // in `buffers` are released on return.
    ASSIGN_OR_RETURN(const Allocation allocation,
                     Allocate(AllocationSpec(blob, *spec.flags(), spec.fence_factory()), metadata, location));
    CHECK_EQ(allocation.buffers().size(), 1U);
    buffers.push_back(allocation.buffers().front());
  }
  return Allocation(std::move(buffers), *spec.image_format());
}

StatusOr<GrallocAllocation> Grallocator::AllocateFromProxy(const ImageFormat& format, AllocationFlags flags) {
  const Size image_size = format.GetSize();
  const HalPixelFormat pixel_format = format.GetHalPixelFormat();
  GrallocAllocation gralloc_allocation;
  // A reader lock lets several threads allocate at once, while SetGrallocProxy cannot take the
  // proxy away during the call.
  ReaderLock lock(proxy_mutex_);
  if (proxy_ == nullptr) return FailedPreconditionError("gralloc proxy is not initialized");
  const int result = proxy_->Allocate(image_size, pixel_format, ChooseUsage(flags, pixel_format), &gralloc_allocation);
  if (result != 0) return InternalError(StrCat("gralloc allocator failed, proxy returned: ", result));

  // Adopt walks both lists with one index, so they must be equally long.
  CHECK_EQ(gralloc_allocation.fds.size(), gralloc_allocation.buffer_sizes.size());
  CHECK_EQ(image_size.width, int64_t{gralloc_allocation.width});
  CHECK_EQ(image_size.height, int64_t{gralloc_allocation.height});
  for (const int32_t fd : gralloc_allocation.fds) CHECK_GE(fd, 0);
  return gralloc_allocation;
}

Buffers Grallocator::Adopt(const GrallocAllocation& gralloc_allocation, const AllocationSpec& spec,
                           const AllocationLogMetadata& metadata, SourceLocation location) {
  // Entered under the same spec and location that Release later removes.
  registry_.Add(spec, location);
  // Buffer and record refer to each other, so the record starts without a buffer and is completed
  // in the loop. The buffers share ownership of the record; the way back is a plain pointer,
  // otherwise neither would ever be freed.
  const auto record = std::make_shared<GrallocatorAllocationRecord>(
      /*buffer=*/nullptr, /*buffer_size=*/0, this, gralloc_allocation.buffer_id, spec, metadata, location);
  Buffers buffers;
  for (size_t i = 0; i < gralloc_allocation.fds.size(); ++i) {
    auto buffer = std::make_shared<GrallocBuffer>(gralloc_allocation.fds[i], gralloc_allocation.buffer_sizes[i],
                                                  ChooseProperties(*spec.flags()), FenceFactoryFor(spec), record,
                                                  gralloc_allocation.handle);
    record->buffer = buffer.get();
    record->buffer_size = buffer->GetSize();
    buffers.push_back(std::move(buffer));
  }
  Track(AllocationTracker::Event::kAllocated, kClassName, spec, buffers, metadata);
  return buffers;
}

void Grallocator::Release(const GrallocatorAllocationRecord& record) {
  if (const auto tracker = allocation_tracker()) {
    const ImageFormat format = record.spec.image_format() != nullptr ? *record.spec.image_format() : ImageFormat();
    // Size and format come from the record and its spec; of the buffer itself only the address is
    // passed on. A request without an image is logged with an empty ImageFormat.
    tracker->LogEventData(AllocationTracker::Event::kFreed, GetCurrentBootTimeNanos(), GetInstanceName(), kClassName,
                          *record.spec.flags(), record.buffer, record.buffer_size, format.GetSize(),
                          format.GetHalPixelFormat(), record.log_metadata);
  }
  {
    ReaderLock lock(proxy_mutex_);
    // Without a proxy a temporary one will do, because all GrallocProxyImpl objects free from the
    // same table. The lock keeps a current proxy in place until Free returns.
    proxy_ != nullptr ? proxy_->Free(record.buffer_id) : GrallocProxyImpl().Free(record.buffer_id);
  }
  // Comes last, so the registry is not empty, and the destructor stays fatal, until the platform
  // has its buffer back.
  registry_.Remove(record.spec, record.location);
}

void Grallocator::DumpState(std::ostream& os) { registry_.DumpSection(os << kClassName << "\n"); }

std::string Grallocator::DebugStr() const {
  return BuildRezazDebugStr(kClassName, {{"instance_name", GetInstanceName()}});
}

}  // namespace rezaz
