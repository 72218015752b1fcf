// The merge block's DMAs for whole images. Each has the register group that all back-end blocks share.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/io_entry_builder.h"

namespace rezaz {

// Programs one DMA for a batch.
class ZtnrMergeImageDma {
 public:
  // The base of its register group. The block reads each input through two DMAs.
  enum class Channel : uint32_t {
    kPrevious0 = 0x1A00,
    kPrevious1 = 0x1C00,
    kCurrent0 = 0x1E00,
    kCurrent1 = 0x2000,
    kDenoised = 0x2800,
    kSharpened = 0x3000,
  };

  // How a current image is read through the system-level cache.
  enum CacheHint : uint32_t {
    kDmaCacheHintNone = 0,
    kDmaCacheHintRcai = 1,
    kDmaCacheHintRai = 2,  // memory may never see the image
  };

  struct Options {
    bool votf = false;             // the image is read while its producer writes it
    uint32_t lines_per_token = 0;  // of such an image
    CacheHint cache_hint = kDmaCacheHintNone;
  };

  explicit constexpr ZtnrMergeImageDma(Channel channel) : channel_(channel) {}

  void Disable(IoEntryBuilder& io) const;

  // The images, at most 16, have the format of the first and are enrolled with the device. InvalidArgument for a format
  // that the chip cannot take. The result is where the luma of the first one lies.
  StatusOr<uint32_t> Configure(std::span<const std::shared_ptr<Image>> images, const Options& options,
                               ChipRevision chip_revision, QmisClient& client, IoEntryBuilder& io) const;

 private:
  bool IsOutput() const { return channel_ == Channel::kDenoised || channel_ == Channel::kSharpened; }
  bool IsCurrent() const { return channel_ == Channel::kCurrent0 || channel_ == Channel::kCurrent1; }

  const Channel channel_;
};

}  // namespace rezaz
