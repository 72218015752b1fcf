/*
 * Copies local tone mapping data into a message and rebuilds it from one. Writing takes
 * descriptors and raw buffers as they are. Reading goes in stages: CheckProto makes sure that the
 * message agrees with itself, the data is allocated from the grid sizes, the allocated layout is
 * compared with the message's, and only then are bytes copied. That order matters because the
 * copies take their length from the message, not from the destination.
 */
#include "rezaz_iq/z3_shared/translator_utils/ltm_data_v1_proto_converter.h"

#include <cstdint>
#include <cstring>
#include <string_view>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz_iq/z3_shared/protos/local_tone_mapping_data_v1.pb.h"

namespace rezaz {
namespace {

using Data = LocalToneMappingDataV1;
using Proto = zeruzeve::LocalToneMappingDataV1;

constexpr int kGridDimensions = 4;

// Sampling types are numbered one higher in the message, so 0 is written as 1. A value that the
// message's enum lacks is fatal.
void CurveToProto(const Data::Curve& curve, Proto::Curve* proto) {
  const Data::CurveDesc& desc = curve.GetDesc();
  const int sampling_type_int = static_cast<int>(desc.sampling_type) + 1;
  CHECK(zeruzeve::LocalToneMappingDataV1::SamplingType_IsValid(sampling_type_int))
      << "Unsupported SamplingType: " << static_cast<int>(desc.sampling_type);
  proto->mutable_desc()->set_sampling_type(static_cast<Proto::SamplingType>(sampling_type_int));
  proto->mutable_desc()->set_num_entries(desc.num_entries);
  proto->mutable_desc()->set_bytes_per_entry(desc.bytes_per_entry);
  proto->set_buffer(curve.GetData(), desc.GetBufferSize());
}

Status CheckBufferSize(std::string_view part, const std::string& buffer, int64_t expected) {
  if (std::ssize(buffer) == expected) return OkStatus();
  return InvalidArgumentErrorBuilder() << "proto " << part << ".buffer must have size " << expected << " bytes.";
}

Status CheckCurve(std::string_view part, const Proto::Curve& curve) {
  // In 32-bit integers, 65536 entries of 65536 bytes would wrap to 0 and match an empty buffer. As
  // a double the product stays 2^32, which saturates to 2147483647 and does not match.
  const double size = static_cast<double>(curve.desc().num_entries()) * curve.desc().bytes_per_entry();
  return CheckBufferSize(part, curve.buffer(), SaturatingCast<int32_t>(size));
}

// Leaves post_global_tone_curve optional: when unset it is read as a default message, whose empty
// buffer matches its zero size.
Status CheckProto(const Proto& proto) {
  if (!proto.has_grid() || !proto.has_guide_curve()) {
    return InvalidArgumentError("proto must have grid and guide_curve");
  }
  const Proto::GridDesc& desc = proto.grid().desc();
  // Sizes and strides are read up to index 3 here and after the allocation, so shorter lists must
  // stop here. Further elements are ignored.
  if (desc.sizes_size() < kGridDimensions || desc.strides_size() < kGridDimensions) {
    return InvalidArgumentError("proto grid.desc must have length 4 strides and sizes.");
  }
  double grid_size = desc.bytes_per_entry();
  for (int i = 0; i < kGridDimensions; ++i) grid_size *= desc.sizes(i);
  RETURN_IF_ERROR(CheckBufferSize("grid", proto.grid().buffer(), SaturatingCast<int32_t>(grid_size)));
  RETURN_IF_ERROR(CheckCurve("guide_curve", proto.guide_curve()));
  return CheckCurve("post_global_tone_curve", proto.post_global_tone_curve());
}

// Internal rather than InvalidArgument, because the message has passed its own checks by now and
// only differs from what the allocator laid out.
Status CheckAllocated(std::string_view field, int64_t allocated, int64_t in_proto) {
  if (allocated == in_proto) return OkStatus();
  return InternalErrorBuilder() << "Allocated " << field << " " << allocated << " != input proto's: " << in_proto;
}

// Equal sizes, strides and entry width mean that each entry has the same place on both sides, so
// one memcpy of the whole buffer will do.
Status CheckAllocatedGridMatchesProto(const Data::GridDesc& allocated, const Proto::Grid& grid) {
  RETURN_IF_ERROR(CheckAllocated("grid.desc.buffer_size", allocated.GetBufferSize(), std::ssize(grid.buffer())));
  RETURN_IF_ERROR(
      CheckAllocated("grid.desc.bytes_per_entry", allocated.bytes_per_entry, grid.desc().bytes_per_entry()));
  for (int i = 0; i < kGridDimensions; ++i) {
    if (int64_t{allocated.sizes[i]} != grid.desc().sizes(i)) {
      return InternalErrorBuilder() << "Allocated grid.desc.sizes != input proto's: at index " << i;
    }
    if (int64_t{allocated.strides[i]} != grid.desc().strides(i)) {
      return InternalErrorBuilder() << "Allocated grid.desc.strides != input proto's: at index " << i;
    }
  }
  return OkStatus();
}

Status CheckAllocatedCurveMatchesProto(const Data::CurveDesc& allocated, const Proto::Curve& curve) {
  RETURN_IF_ERROR(CheckAllocated("curve.desc.num_entries", allocated.num_entries, curve.desc().num_entries()));
  RETURN_IF_ERROR(
      CheckAllocated("curve.desc.bytes_per_entry", allocated.bytes_per_entry, curve.desc().bytes_per_entry()));
  return CheckAllocated("curve.desc.buffer_size", allocated.GetBufferSize(), std::ssize(curve.buffer()));
}

Status CurveFromProto(const Proto::Curve& proto, Data::Curve& curve) {
  // A curve that was not allocated has no room to copy into, so it is skipped without a
  // comparison.
  if (curve.IsEmpty()) return OkStatus();
  RETURN_IF_ERROR(CheckAllocatedCurveMatchesProto(curve.GetDesc(), proto));
  std::memcpy(curve.GetData(), proto.buffer().data(), proto.buffer().size());
  return OkStatus();
}

}  // namespace

void LtmDataV1ToProto(const LocalToneMappingDataV1& data, Proto* proto) {
  proto->Clear();
  const Data::GridDesc& desc = data.grid().GetDesc();
  Proto::Grid* grid = proto->mutable_grid();
  grid->mutable_desc()->mutable_sizes()->Add(desc.sizes.begin(), desc.sizes.end());
  grid->mutable_desc()->mutable_strides()->Add(desc.strides.begin(), desc.strides.end());
  grid->mutable_desc()->set_bytes_per_entry(desc.bytes_per_entry);
  grid->set_buffer(data.grid().GetData(), desc.GetBufferSize());

  CurveToProto(data.guide_curve(), proto->mutable_guide_curve());
  // Left unset when empty, so that has_post_global_tone_curve tells LtmDataV1FromProto not to
  // allocate one.
  if (!data.post_global_tone_curve().IsEmpty()) {
    CurveToProto(data.post_global_tone_curve(), proto->mutable_post_global_tone_curve());
  }
  proto->set_is_scaled_down_dezori_enabled(data.IsScaledDownDezoriEnabled());
}

StatusOr<std::unique_ptr<LocalToneMappingDataV1>> LtmDataV1FromProto(const Proto& proto) {
  RETURN_IF_ERROR(CheckProto(proto));

  // Entries of no size would let a tiny message ask for any amount of memory.
  const Proto::Grid& grid = proto.grid();
  // CheckProto lets 0 bytes per entry pass whatever the sizes, as the product 0 equals the empty
  // buffer's length.
  if (grid.buffer().empty()) return InvalidArgumentError("proto grid.buffer must not be empty.");

  const auto size = [&](int dimension) { return static_cast<int32_t>(grid.desc().sizes(dimension)); };
  // Only three sizes go in. The fourth, the strides and the entry width come from the allocation
  // and are compared below.
  ASSIGN_OR_RETURN(std::unique_ptr<Data> data,
                   HeapAllocateLocalToneMappingDataV1({
                       .grid_dimensions_descriptor = XylGridSizes{size(0), size(1), size(2)},
                       .allocate_post_global_tone_curve = proto.has_post_global_tone_curve(),
                   }));
  RETURN_IF_ERROR(CheckAllocatedGridMatchesProto(data->grid().GetDesc(), grid));
  std::memcpy(data->grid().GetData(), grid.buffer().data(), grid.buffer().size());
  RETURN_IF_ERROR(CurveFromProto(proto.guide_curve(), data->guide_curve()));
  RETURN_IF_ERROR(CurveFromProto(proto.post_global_tone_curve(), data->post_global_tone_curve()));
  // An unset flag leaves the value that the data was allocated with.
  if (proto.has_is_scaled_down_dezori_enabled())
    data->SetScaledDownDezoriEnabled(proto.is_scaled_down_dezori_enabled());
  return data;
}

}  // namespace rezaz
