/*
 * Encodes the mapped planes of an image into the caller's fixed buffer through libjpeg's raw-data
 * interface, without colour conversion or resampling. CompressImage checks the arguments, maps the
 * image and picks its components, then drives one Encoder in the order libjpeg demands: start,
 * markers, strips of samples, finish. RawRows presents each component as rows of whole blocks.
 * Encoder turns libjpeg's error callback into a Status by a jump, and a full buffer suspends the
 * compression instead of growing.
 */
#include "rezaz/controllers/jpeg_compressor/compress_image.h"

#include <algorithm>
#include <array>
#include <csetjmp>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include <fmt/format.h>
#include <jpeglib.h>
#include <libyuv/planar_functions.h>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/utils/exif/icc_profile.h"

namespace rezaz {
namespace {

using Content = ImageFormat::ComponentContent;

constexpr int32_t kMinQuality = 1;
constexpr int32_t kMaxQuality = 100;
constexpr size_t kMinimalBufferSize = 1024;  // for the headers
// Room that must remain after the last strip, since finishing still writes the pending bits and
// the end marker and cannot be suspended.
constexpr size_t kFinishingMargin = 100;
constexpr int kApp1Marker = JPEG_APP0 + 1;

// A libjpeg compressor that writes into fixed memory and reports errors as a Status.
class Encoder {
 public:
  explicit Encoder(std::span<uint8_t> buffer) : buffer_(buffer) {
    info_.err = jpeg_std_error(&errors_);
    info_.client_data = this;
    errors_.output_message = OutputMessage;
    errors_.error_exit = ErrorExit;
  }
  // Also runs after an error. As info_ starts zeroed, this finds nothing to free if Start was not
  // called.
  ~Encoder() { jpeg_destroy_compress(&info_); }
  Encoder(const Encoder&) = delete;
  Encoder& operator=(const Encoder&) = delete;

  // Every call of libjpeg goes through here. An error jumps out of `calls`, which must hold nothing with a destructor.
  template <typename Calls>
  Status Run(Calls calls) {
    // Armed anew for each call, since a jump is valid only while the function that called setjmp
    // is still running.
    if (setjmp(on_error_) != 0) return MakeError();
    calls(&info_);
    return OkStatus();
  }

  Status Start(Size size, bool grey, int32_t quality) {
    return Run([&](j_compress_ptr info) {
      // Zeroes the whole struct except err and client_data, so the destination and the parameters
      // have to be set afterwards.
      jpeg_create_compress(info);
      info->dest = &destination_;
      info->image_width = size.width;
      info->image_height = size.height;
      info->input_components = grey ? 1 : 3;
      info->in_color_space = grey ? JCS_GRAYSCALE : JCS_YCbCr;
      jpeg_set_defaults(info);  // with 4:2:0 sampling for colour
      jpeg_set_quality(info, quality, /*force_baseline=*/TRUE);
      // This and dct_method follow jpeg_set_defaults because it resets both. Raw input bypasses
      // libjpeg's own colour conversion and downsampling.
      info->raw_data_in = TRUE;
      info->dct_method = JDCT_IFAST;
      // Also computes the component sizes in blocks that RawRows reads, so a RawRows can be made
      // only after this.
      jpeg_start_compress(info, /*write_all_tables=*/TRUE);
    });
  }

  const jpeg_compress_struct& info() const { return info_; }
  size_t free_bytes() const { return destination_.free_in_buffer; }
  size_t bytes_written() const { return buffer_.size() - free_bytes(); }

 private:
  static std::string MessageOf(j_common_ptr info) {
    char text[JMSG_LENGTH_MAX];
    info->err->format_message(info, text);
    return text;
  }

  static void OutputMessage(j_common_ptr info) { LOG(WARNING) << "libjpeg error: " << MessageOf(info); }

  // libjpeg cannot go on after an error, so this must not return.
  [[noreturn]] static void ErrorExit(j_common_ptr info) {
    // Logging ends in statements of its own, so its temporaries are gone before longjmp, which
    // runs no destructors.
    OutputMessage(info);
    LOG(WARNING) << "exiting due to error";
    std::longjmp(static_cast<Encoder*>(info->client_data)->on_error_, 1);
  }

  // Suspends the compression, which shows as a short count of lines.
  static boolean EmptyOutputBuffer(j_compress_ptr info) {
    // Kept for MakeError. While writing markers libjpeg cannot suspend and raises an error
    // instead, and the flag lets that error name the full buffer.
    static_cast<Encoder*>(info->client_data)->buffer_exceeded_ = true;
    return FALSE;
  }

  Status MakeError() {
    std::string text = "Error compressing jpeg: " + MessageOf(reinterpret_cast<j_common_ptr>(&info_));
    if (buffer_exceeded_) {
      StrAppend(&text, ", Buffer likely exceeded, buffer size: ", buffer_.size(),
                ", bytes free in buffer: ", free_bytes());
    }
    return InternalError(text);
  }

  // Declared before destination_, whose initializer reads it.
  const std::span<uint8_t> buffer_;
  jpeg_compress_struct info_{};
  jpeg_error_mgr errors_{};
  jpeg_destination_mgr destination_{.next_output_byte = buffer_.data(),
                                    .free_in_buffer = buffer_.size(),
                                    .init_destination = [](j_compress_ptr) {},
                                    .empty_output_buffer = EmptyOutputBuffer,
                                    .term_destination = [](j_compress_ptr) {}};
  bool buffer_exceeded_ = false;
  std::jmp_buf on_error_;
};

// One component as libjpeg reads it: in strips of whole blocks, for which the last column and row are repeated.
class RawRows {
 public:
  // Needs the block counts of a started compressor. For a 4:2:0 picture 322 pixels wide, luma has
  // 41 blocks, so 328 samples a row in strips of 16 rows; chroma has 21 blocks, so 168 samples in
  // strips of 8.
  RawRows(const MappedComponent& source, const jpeg_component_info& target)
      : layout_(source.component),
        plane_(source.address),
        strip_height_(target.v_samp_factor * DCTSIZE),
        padded_width_(static_cast<int>(target.width_in_blocks) * DCTSIZE),
        scratch_(strip_height_ * padded_width_) {}

  // The rows of a planar component, in place where they need no padding.
  JSAMPARRAY PrepareRawRows(int strip) {
    for (int i = 0; i < strip_height_; ++i) {
      rows_[i] = SourceRow(strip, i);
      // A row that ends on a block border is used in place. Others are copied, as the image is
      // mapped only for reading.
      if (layout_.size.width == padded_width_) continue;
      std::memcpy(ScratchRow(i), rows_[i], layout_.size.width);
      UseScratchRow(i);
    }
    return rows_.data();
  }

  // The rows of two components that share a plane.
  static void SplitRows(int strip, RawRows& even, RawRows& odd) {
    for (int i = 0; i < even.strip_height_; ++i) {
      // Both components share one address, so the row of `even` holds the samples of both. With a
      // single row per call the strides do not matter.
      libyuv::SplitUVPlane(even.SourceRow(strip, i), 0, even.ScratchRow(i), 0, odd.ScratchRow(i), 0,
                           even.layout_.size.width, 1);
      even.UseScratchRow(i);
      odd.UseScratchRow(i);
    }
  }

  JSAMPARRAY rows() { return rows_.data(); }

 private:
  uint8_t* SourceRow(int strip, int i) const {
    // Rows past the end repeat the last one: at a height of 242, luma strip 15 asks for rows 240
    // to 255 and gets row 241 from i = 1 on. Widening to ptrdiff_t keeps the offset from
    // overflowing int.
    return plane_ + ptrdiff_t{layout_.row_stride_bytes} * std::min(strip * strip_height_ + i, layout_.size.height - 1);
  }

  uint8_t* ScratchRow(int i) { return scratch_.data() + i * padded_width_; }

  void UseScratchRow(int i) {
    // The real samples must be in the scratch row already. With 322 of 328 present, the last 6
    // become copies of sample 321.
    uint8_t* const row = rows_[i] = ScratchRow(i);
    std::fill(row + layout_.size.width, row + padded_width_, row[layout_.size.width - 1]);
  }

  ImageFormat::Component layout_;
  uint8_t* plane_;
  int strip_height_;
  int padded_width_;
  std::vector<uint8_t> scratch_;
  std::array<JSAMPROW, 2 * DCTSIZE> rows_{};
};

// Luma, then Cb and Cr unless the image is grey.
StatusOr<std::vector<MappedComponent>> GetComponents(const Image::MappedImage& image) {
  std::vector<MappedComponent> components;
  if (image.format().GetNumComponents() == 1) {
    components.push_back({image.format().components().front(), image.GetPointer(0)});
    return components;
  }
  for (const Content content : {Content::kLuma, Content::kCb, Content::kCr}) {
    ASSIGN_OR_RETURN(components.emplace_back(), GetComponentFor(image, content));
  }
  const auto& [luma, cb, cr] = std::tie(components[0], components[1], components[2]);
  if (luma.component.pixel_stride != 1 || luma.component.pixel_phase != 0) {
    return InvalidArgumentError("Unhandled luma component layout");
  }
  const bool interleaved = cb.component.pixel_stride == 2 && cr.component.pixel_stride == 2 && cb.address == cr.address;
  const bool planar = image.format().GetHalPixelFormat() == HalPixelFormat::YV12;
  // Without any chroma sample there would be no last row or column for RawRows to repeat.
  if ((!interleaved && !planar) || cb.component.size.area() == 0) {
    return InvalidArgumentError("Unhandled chroma component layout");
  }
  return components;
}

Status WriteRawData(const std::vector<MappedComponent>& components, Encoder& encoder) {
  const jpeg_compress_struct& info = encoder.info();
  std::vector<RawRows> planes;
  for (size_t i = 0; i < components.size(); ++i) planes.emplace_back(components[i], info.comp_info[i]);
  std::array<JSAMPARRAY, 3> rows{};
  // Taken only once the vector is complete: the pointers lead into the RawRows objects, which a
  // growing vector would move.
  std::ranges::transform(planes, rows.begin(), &RawRows::rows);

  const bool interleaved = components.back().component.pixel_stride == 2;
  // Cr at a non-zero phase means that Cb has the even bytes.
  const bool cb_first = components.back().component.pixel_phase != 0;
  // The amount jpeg_write_raw_data takes at a time: 16 lines for 4:2:0, 8 for grey.
  const JDIMENSION lines = info.max_v_samp_factor * DCTSIZE;
  // libjpeg advances next_scanline by whole strips, so a height of 242 ends after 16 strips, at
  // 256.
  for (int strip = 0; info.next_scanline < info.image_height; ++strip) {
    if (interleaved) {
      planes[0].PrepareRawRows(strip);
      RawRows::SplitRows(strip, planes[cb_first ? 1 : 2], planes[cb_first ? 2 : 1]);
    } else {
      for (RawRows& plane : planes) plane.PrepareRawRows(strip);
    }

    JDIMENSION written = 0;
    RETURN_IF_ERROR(encoder.Run([&](j_compress_ptr jpeg) { written = jpeg_write_raw_data(jpeg, rows.data(), lines); }));
    // A suspended call returns 0. Nothing empties the buffer, so calling again could not get
    // further.
    if (written != lines) {
      return InternalError(
          fmt::format("Compressed {} lines, expected {} (total {}/{}), likely ran out of space in buffer.", written,
                      lines, info.next_scanline, info.image_height));
    }
  }
  return OkStatus();
}

Status CheckArguments(const Image& image, int32_t quality, size_t exif_length, size_t profile_length,
                      std::span<uint8_t> jpeg_buffer) {
  using enum HalPixelFormat;
  if (quality < kMinQuality || quality > kMaxQuality) {
    return OutOfRangeErrorBuilder() << "Quality: " << quality << ", is not within valid range: [" << kMinQuality << ", "
                                    << kMaxQuality << "]";
  }
  if (jpeg_buffer.data() == nullptr) return InvalidArgumentError("jpeg_buffer is nullptr");
  const HalPixelFormat format = image.GetHalPixelFormat();
  if (format != YCBCR_420_888 && format != YV12 && format != Y8 && format != R_8) {
    return InvalidArgumentError("Unsupported image format: " + FormatToString(format));
  }
  if (jpeg_buffer.size() < kMinimalBufferSize + exif_length + profile_length) {
    return FailedPreconditionErrorBuilder()
           << "Output buffer too small. " << jpeg_buffer.size() << " < " << kMinimalBufferSize
           << " (minimal buffer size) + " << exif_length << " (exif size) "
           << (profile_length > 0 ? StrCat(profile_length, " + (ICC profile size)") : "");
  }
  return OkStatus();
}

}  // namespace

StatusOr<size_t> CompressImage(const Image& image, int32_t quality, std::span<const uint8_t> exif_data,
                               std::span<uint8_t> jpeg_buffer, bool embed_icc_profile) {
  const std::span<const uint8_t> profile = embed_icc_profile ? GetIccProfile(image) : std::span<const uint8_t>();
  RETURN_IF_ERROR(CheckArguments(image, quality, exif_data.size(), profile.size(), jpeg_buffer));
  // `components` holds plain addresses into this mapping, which therefore has to outlive the
  // writing of the strips.
  ASSIGN_OR_RETURN(const auto mapped, Image::MappedImage::Make(image, BufferAccessMode::kRead));
  ASSIGN_OR_RETURN(const std::vector<MappedComponent> components, GetComponents(*mapped));

  Encoder encoder(jpeg_buffer);
  RETURN_IF_ERROR(encoder.Start(image.GetSize(), /*grey=*/components.size() == 1, quality));
  // libjpeg accepts markers only between the start and the first strip.
  RETURN_IF_ERROR(encoder.Run([&](j_compress_ptr jpeg) {
    if (!exif_data.empty()) jpeg_write_marker(jpeg, kApp1Marker, exif_data.data(), exif_data.size());
    if (!profile.empty()) jpeg_write_icc_profile(jpeg, profile.data(), profile.size());
  }));
  RETURN_IF_ERROR(WriteRawData(components, encoder));
  // With 9950 of 10000 bytes used, only 50 are free, and the error asks for 10050.
  if (encoder.free_bytes() < kFinishingMargin) {
    return ResourceExhaustedErrorBuilder()
           << "Output buffer too small. Compressor would need: " << encoder.bytes_written() + kFinishingMargin
           << " bytes to safely finish compressing, buffer size is: " << jpeg_buffer.size();
  }
  RETURN_IF_ERROR(encoder.Run(jpeg_finish_compress));
  return encoder.bytes_written();
}

}  // namespace rezaz
