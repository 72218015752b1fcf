#include "rezaz/products/bench/format_converter/bench_format_converter.h"

#include "rezaz/api/status/status_builder.h"

namespace rezaz::bench {
namespace {

using enum HalPixelFormat;

// A P010 sample has its 10 bits on top.
uint16_t ToP010(int sample12) { return static_cast<uint16_t>(sample12 << 4 & 0xFFC0); }

// Of packed samples, two to three bytes.
int Unpack(const uint8_t* row, int index) {
  const uint8_t* const pair = row + ptrdiff_t{index / 2} * 3;
  return index % 2 == 0 ? pair[0] | (pair[1] & 0xF) << 8 : pair[1] >> 4 | pair[2] << 4;
}

uint8_t* RowOf(const Image::MappedImage& image, int component, int y) {
  return image.GetPointer(component) + ptrdiff_t{y} * image.format().components()[component].row_stride_bytes;
}

Status Convert(const Image& source, const Image& target) {
  const Size size = source.GetSize();
  if (source.GetHalPixelFormat() != YCBCR_422_12 || target.GetHalPixelFormat() != YCBCR_P010 ||
      target.GetSize() != size) {
    return InvalidArgumentErrorBuilder() << "Cannot convert " << source.format().DebugStr() << " into "
                                         << target.format().DebugStr();
  }
  ASSIGN_OR_RETURN(const auto from, Image::MappedImage::Make(source));
  ASSIGN_OR_RETURN(const auto to, Image::MappedImage::Make(target, BufferAccessMode::kWrite));
  for (int y = 0; y < size.height; ++y) {
    const uint8_t* const luma = RowOf(*from, 0, y);
    auto* const out = reinterpret_cast<uint16_t*>(RowOf(*to, 0, y));
    for (int x = 0; x < size.width; ++x) out[x] = ToP010(Unpack(luma, x));
  }
  for (int y = 0; y < size.height / 2; ++y) {
    const uint8_t* const rows[] = {RowOf(*from, 1, 2 * y), RowOf(*from, 1, 2 * y + 1)};
    auto* const out = reinterpret_cast<uint16_t*>(RowOf(*to, 1, y));
    for (int x = 0; x < size.width; ++x) out[x] = ToP010((Unpack(rows[0], x) + Unpack(rows[1], x)) / 2);
  }
  return OkStatus();
}

class Context : public FormatConverterContext {
 public:
  Status Process(int64_t, const std::vector<std::shared_ptr<Image>>& inputs,
                 const std::vector<std::shared_ptr<Image>>& outputs) override {
    for (size_t i = 0; i < inputs.size(); ++i) {
      if (inputs[i] != nullptr) RETURN_IF_ERROR(Convert(*inputs[i], *outputs[i]));
    }
    return OkStatus();
  }

  void Flush() override {}  // nothing waits
};

}  // namespace

StatusOr<std::shared_ptr<FormatConverterContext>> BenchFormatConverter::CreateContext(
    const FormatConverterRequest& request) {
  if (request.spec.enable_input_stream_compression || request.spec.enable_output_stream_compression) {
    return UnimplementedError("The bench converts no compressed pictures");
  }
  return std::shared_ptr<FormatConverterContext>(std::make_shared<Context>());
}

}  // namespace rezaz::bench
