// The Gaussian-pyramid block of one context of the pre-processor, with its five write DMAs.
//
// A value: it is what the hardware has been given so far. Configure a copy, and keep that once its batch is submitted.
#pragma once

#include <cstdint>

#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_requirements.h"

namespace rezaz {

class IppBlockGp {
 public:
  explicit IppBlockGp(int32_t core) : core_(core) {}

  // Enrols the outputs with `client`, and writes the geometry into their statistics.
  Status Configure(IoEntryBuilder& io, QmisClient& client, Size input_size, const IppGpInput& input,
                   const TnrAlignData& outputs, CamDataDump* dump_data);

  void DisableDma(IoEntryBuilder& io) const { EnableDmas(io, false); }
  void Bypass(IoEntryBuilder& io) const;

 private:
  Status ConfigureDmaSizes(IoEntryBuilder& io, const ImagePyramid& pyramid, uint32_t aliasing_size_level) const;
  Status WriteDmaAddresses(IoEntryBuilder& io, QmisClient& client, const TnrAlignData& outputs) const;
  void EnableDmas(IoEntryBuilder& io, bool enable) const;

  int32_t core_;
  bool fixed_written_ = false;
};

}  // namespace rezaz
