#include "rezaz/fabric/frame/time_domain.h"

#include "fmt/format.h"

namespace rezaz {

std::string TimeDomain::DebugStr() const { return fmt::format("{{TimeDomain: {}, Id: {}}}", name_, fmt::ptr(this)); }

}  // namespace rezaz
