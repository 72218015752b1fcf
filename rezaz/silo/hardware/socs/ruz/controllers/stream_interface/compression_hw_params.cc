#include "rezaz/silo/hardware/socs/ruz/controllers/stream_interface/compression_hw_params.h"

#include <algorithm>
#include <array>

#include "absl/algorithm/container.h"
#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

using enum IspBlock;

constexpr VotfIp kCompressingPorts[] = {VotfIp::kCsis, VotfIp::kItsc, VotfIp::kTnr, VotfIp::kGdc0,
                                        VotfIp::kGdc1, VotfIp::kMcsc, VotfIp::kScsc};
constexpr VotfIp kDecompressingPorts[] = {VotfIp::kDns,  VotfIp::kTnr,  VotfIp::kGdc0,
                                          VotfIp::kGdc1, VotfIp::kMcsc, VotfIp::kScsc};

enum Choice { kPlain, kLossless, kLossy };

struct DefaultCompression {
  ConnectedIpPair pair;
  std::array<Choice, 4> by_generation;  // revisions 2 and 3; 4; 5; 6 to 9
};

constexpr DefaultCompression kDefaultCompressions[] = {
    {{kCsi, kItp}, {kLossless, kLossless, kPlain, kLossless}},
    {{kItp, kZtnrMerge}, {kLossless, kLossy, kLossy, kLossy}},
    {{kItp, kGdc}, {kLossless, kLossy, kLossy, kLossy}},
    {{kItp, kScaler}, {kLossless, kLossy, kLossy, kLossy}},
    {{kItp, kScaler, LinkDataType::kHighFrequency}, {kPlain, kPlain, kLossless, kLossless}},
    {{kZtnrMerge, kGdc}, {kLossless, kLossy, kLossy, kLossy}},
    {{kZtnrMerge, kScaler}, {kLossless, kLossy, kLossy, kLossy}},
    {{kZtnrMerge, kZtnrMerge}, {kLossless, kLossy, kLossy, kLossy}},  // its own previous output
    {{kGdc, kScaler}, {kPlain, kLossy, kLossy, kLossy}},
    {{kScaler, kGdc}, {kPlain, kPlain, kLossy, kLossy}},
};

}  // namespace

bool SupportsCompression(ChipRevision chip, VotfIp port, LinkRole role, const ConnectedIpPair& pair,
                         BufferCompression compression) {
  if (chip < ChipRevision::kRuzB0 || chip > ChipRevision::kRuzProA0) {
    LOG(FATAL) << "Compression related info has not been added for this SoC.";
  }
  if (role == LinkRole::kProducer ? !absl::c_linear_search(kCompressingPorts, port)
                                  : !absl::c_linear_search(kDecompressingPorts, port)) {
    return false;
  }
  if (IsPro(chip)) return IsHbwcBufferCompression(compression);
  return compression == BufferCompression::kHbwcLossless && pair != ConnectedIpPair{kGdc, kScaler};
}

BufferCompression GetHwDmaSyncDefaultCompression(ChipRevision chip, const ConnectedIpPair& pair, bool small) {
  const int32_t revision = EnumToValue(chip);
  if (revision < 2 || revision > 9) LOG(FATAL) << "Chipset not supported.";
  const auto row = std::ranges::find(kDefaultCompressions, pair, &DefaultCompression::pair);
  if (row == std::end(kDefaultCompressions)) return BufferCompression::kNone;
  switch (row->by_generation[std::clamp(revision - 3, 0, 3)]) {
    case kPlain: break;
    case kLossless: return BufferCompression::kHbwcLossless;
    case kLossy: return small ? BufferCompression::kHbwcLossy64 : BufferCompression::kHbwcLossy128;
  }
  return BufferCompression::kNone;
}

}  // namespace rezaz
