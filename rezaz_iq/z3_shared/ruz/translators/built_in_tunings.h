// The tunings from which the translators derive their blocks' defaults. Whoever calls one includes its message's
// header.
#pragma once

namespace zeruzeve::brackenfold {

class BlcTuning;
class ClutTuning;
class DisparityTuning;
class DmscTuning;
class DpcTuning;
class GammaTuning;
class LtmTuning;
class NsmixTuning;
class PrcTuning;
class RgbYuvConversionTuning;
class SharpTuning;
class SnaddTuning;
class StkTuning;

}  // namespace zeruzeve::brackenfold

namespace rezaz {

zeruzeve::brackenfold::BlcTuning MakeDefaultBlcTuning();    // 64 in all channels
zeruzeve::brackenfold::ClutTuning MakeDefaultClutTuning();  // full-range BT.601
zeruzeve::brackenfold::DisparityTuning MakeDefaultDisparityTuning();
zeruzeve::brackenfold::DmscTuning MakeDefaultDmscTuning();
zeruzeve::brackenfold::DpcTuning MakeDefaultDpcTuning();
zeruzeve::brackenfold::GammaTuning MakeDefaultGammaTuning();  // the power 1 / 2.2
zeruzeve::brackenfold::LtmTuning MakeDefaultLtmTuning();
zeruzeve::brackenfold::NsmixTuning MakeDefaultNsmixTuning();                        // with a noise gain of 0
zeruzeve::brackenfold::PrcTuning MakeDefaultPrcTuning();                            // off
zeruzeve::brackenfold::RgbYuvConversionTuning MakeDefaultRgbYuvConversionTuning();  // full-range BT.601
zeruzeve::brackenfold::SharpTuning MakeDefaultSharpTuning();
zeruzeve::brackenfold::SnaddTuning MakeDefaultSnaddTuning();
zeruzeve::brackenfold::StkTuning MakeDefaultStkTuning();

}  // namespace rezaz
