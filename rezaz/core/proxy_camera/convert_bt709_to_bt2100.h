// Gives an ordinary picture the form of an HDR one.
#pragma once

#include "rezaz/api/memory/image.h"

namespace rezaz {

// From full-range YUV 4:2:0 with the BT.709 transfer to limited-range YUV with the HLG transfer and the BT.2020
// coefficients, both of 8 bits. The tones are converted, the primaries are not. The output has the input's format; its
// chroma is that of the bottom right pixel of each four. A last odd column or row is left alone.
Status ConvertBT709ToBT2100(const Image& input, const Image& output);

}  // namespace rezaz
