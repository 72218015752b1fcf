#include "rezaz/api/controllers/davad/davad_data.h"

#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {

DavadData::DavadData(Size size, bool enabled, std::vector<float> values)
    : size_(size), enabled_(enabled), data_(std::move(values)) {
  CHECK_EQ(size_.area(), std::ssize(data_));
}

}  // namespace rezaz
