// For tests whose process may end, or must load the library of another product.
#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace host {

// Whether the work ended by itself in the child, and its expectations held. Call it before the test starts any thread.
bool RunInChild(const std::function<void()>& work);

// A continuous build runs `sample` of the cases, or a third of them under a sanitizer; CAMERA_FAULTS=10000 in the
// environment runs so many.
size_t CountCases(size_t sample);

// Of so many random cases. CAMERA_SEED=17 in the environment picks that one alone, and CAMERA_SEED=17-400 all of those.
std::vector<std::string> PickSeeds(size_t sample);

// Chosen by what Describe() says of each, so the same ones everywhere: a slow computer may list a few cases more.
template <typename Case>
std::vector<Case> TakeSample(std::vector<Case> cases, size_t sample) {
  std::ranges::stable_sort(cases, {}, [](const Case& any) { return std::hash<std::string>()(any.Describe()); });
  cases.resize(std::min(cases.size(), CountCases(sample)));
  return cases;
}

// `work` runs in a child, which asks for the index of one case after the other. A case that fails, ends the process or
// takes two minutes, or ten under a sanitizer, is the child's last; another child goes on with the next.
using NextCase = std::function<std::optional<size_t>()>;
void RunCases(std::span<const std::string> names, const std::function<void(const NextCase&)>& work);

}  // namespace host
