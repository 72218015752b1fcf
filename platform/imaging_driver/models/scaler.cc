#include "platform/imaging_driver/models/scaler.h"

#include <utility>

#include "platform/imaging_driver/models/scaler_chain.h"

namespace imaging_driver {
namespace {

constexpr uint32_t kReadDma = 0x1800;
constexpr uint32_t kReadFromLink = 0x183C;

struct Variant {
  int chains;
  int link_ip;
};
constexpr Variant kMultiChannel{5, 8};
constexpr Variant kSingleChannel{2, 13};

}  // namespace

ScalerModel::ScalerModel(DeviceHost& host)
    : YuvEngineModel(host, {}), is_multi_channel_(host.description().name == "mcsc") {}

bool ScalerModel::RunFrame(const Frame& frame, const RegisterBank& bank) {
  const Variant& variant = is_multi_channel_ ? kMultiChannel : kSingleChannel;
  YuvFramePtr input = bank.Field(kReadFromLink, 0, 1) != 0 ? queue().TakeLink(frame, variant.link_ip)
                                                           : ReadImage(frame, ReadSurface(bank, kReadDma, frame.index));
  if (const auto up_scaler = ReadUpScaler(bank)) input = up_scaler->Run(std::move(input));
  if (input == nullptr) return false;

  for (int k = 0; k < variant.chains; ++k) {
    const std::optional<ScalerChain> chain = ScalerChain::Read(bank, k);
    if (!chain) continue;
    YuvFramePtr output = chain->Run(input);
    const platform::MutexLock lock(mutex_);
    if (queue().WasReset(frame) ||
        !WriteYuv(host(), ReadSurface(bank, ScalerChain::DmaBase(k), frame.index), std::move(output))) {
      return false;
    }
  }
  return true;
}

}  // namespace imaging_driver
