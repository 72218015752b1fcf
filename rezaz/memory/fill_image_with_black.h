// Paints an image black in place, for outputs that must be delivered although there is nothing to show.
#pragma once

#include "rezaz/api/memory/image.h"

namespace rezaz {

// For RAW, HBWC and YUV with samples of whole bytes; FailedPrecondition for other formats. Signals no fence.
Status FillImageWithBlack(const Image& image);

}  // namespace rezaz
