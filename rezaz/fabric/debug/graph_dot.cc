/*
 * Turns a graph into two Graphviz texts and puts allocators in an order fit for listing. The port
 * drawing takes two passes: the first writes a record for each port group and notes in a map where
 * its ports stand, and the second looks up both ends of each connector in that map, so it has to
 * come later. The allocator drawing starts from a set gathered by climbing from each node's
 * allocator through its parents, and the ordering takes such a set. Names may hold characters that
 * mean something to Graphviz, so they pass through the escaping helpers before they enter the
 * text.
 */
#include "rezaz/fabric/debug/graph_dot.h"

#include <algorithm>
#include <cctype>
#include <cstdint>
#include <string_view>

#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/fabric/connector/connector.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/node/node.h"

namespace rezaz {
namespace {

constexpr Property<std::string> kStylesheet{"vendor.camera.debug.graph_dot_stylesheet", "",
                                            "the stylesheet that pictures of a graph name"};

// Works in a single pass, so the backslashes it adds are not escaped again: with | among the
// special characters, a|b becomes a\|b.
std::string Escape(std::string_view text, std::string_view special_characters) {
  std::string escaped;
  for (const char c : text) {
    if (special_characters.find(c) != std::string_view::npos) escaped.push_back('\\');
    escaped.push_back(c);
  }
  return escaped;
}

std::string Quoted(std::string_view text) { return StrCat('"', Escape(text, R"("\)"), '"'); }

// For the label of a record, where these characters would open and part fields.
std::string RecordText(std::string_view text) { return Escape(text, R"("\{}|<>)"); }

bool IsWordCharacter(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

// Graphviz takes a bare id only if it is made of word characters, does not begin with a digit and
// is no keyword in upper or lower case. So test_graph stays as it is, while graph, 0 rear-wide and
// an empty name get quotes.
std::string QuotedIfNeeded(std::string_view id) {
  constexpr std::string_view kKeywords[] = {"digraph", "edge", "graph", "node", "strict", "subgraph"};
  // With equal lengths, ending in the word means being the word, whatever the case.
  const auto is_id = [id](std::string_view word) { return id.size() == word.size() && EndsWithIgnoreCase(id, word); };
  const bool is_plain = !id.empty() && !std::isdigit(static_cast<unsigned char>(id.front())) &&
                        std::ranges::all_of(id, IsWordCharacter) && std::ranges::none_of(kKeywords, is_id);
  return is_plain ? std::string(id) : Quoted(id);
}

// A field's id stands inside a label and at the ends of edges; only these characters mean the same in both.
std::string MakeFieldId(std::string_view prefix, const Printable& port) {
  std::string id = StrCat(prefix, port.GetInstanceName());
  // For example, a port in-0 with the prefix I_ gets the field id I_in_0.
  std::ranges::replace_if(id, [](char c) { return !IsWordCharacter(c); }, '_');
  return id;
}

std::string MakeNodeGroupDotId(const Node& node, std::string_view group_name) {
  return Quoted(StrCat("N_", node.GetInstanceName(), ":", group_name));
}

std::string MakeNodeDotId(const Node& node) { return Quoted("N_" + node.GetInstanceName()); }

// The address keeps allocators of the same name apart.
std::string MakeAllocatorDotId(const Allocator& allocator) {
  return Quoted(StrCat("A_", allocator.GetInstanceName(), reinterpret_cast<uintptr_t>(&allocator)));
}

// What differs from the default window: "si:3/o:-2".
std::string MakeWindowDotLabel(const WindowParams& window) {
  std::vector<std::string> parts;
  if (window.size != 1) parts.push_back(StrCat("si:", window.size));
  if (window.skip != 1) parts.push_back(StrCat("sk:", window.skip));
  if (!window.offset.IsFixed() || window.offset.GetValue() != 0)
    parts.push_back(StrCat("o:", window.offset.GetValue()));
  // The named value is tested before the plain comparison, so it shows as "ar" and never as a
  // number. A slack of zero adds nothing.
  if (window.acceptable_slack == WindowParams::kAlwaysReady) {
    parts.push_back("ar");
  } else if (window.acceptable_slack > 0) {
    parts.push_back(StrCat("slack:", window.acceptable_slack));
  }
  if (window.maximum_non_drops.has_value()) parts.push_back(StrCat("mnd:", *window.maximum_non_drops));
  if (window.asynchronous) parts.push_back("async");
  return StrJoin(parts, "/");
}

std::string MakePortDotField(const Printable* port, const PortDotIds& ids) {
  // The port must be in the map already, so its entry has to be made before its field is drawn.
  return StrCat("<", At(ids, port).field_id, ">", RecordText(port->GetInstanceName()));
}

std::string MakePortDotField(const InputPort* port, const PortDotIds& ids) {
  const std::string window = MakeWindowDotLabel(port->window_params());
  // The cast selects the overload above; without it the call would select this function again and
  // recurse without end.
  return StrCat(MakePortDotField(static_cast<const Printable*>(port), ids), window.empty() ? "" : " ", window);
}

template <typename Port>
std::string MakeCompartment(std::vector<Port*> ports, const PortDotIds& ids) {
  // The list was taken by value, so sorting it leaves the group's own order alone. Ports of equal
  // name may come out in either order.
  std::ranges::sort(ports, {}, [](const Port* port) { return port->GetInstanceName(); });
  std::vector<std::string> fields;
  // Overload resolution decides what a field shows: input ports get their window after the name,
  // output ports only the name.
  for (const Port* port : ports) fields.push_back(MakePortDotField(port, ids));
  return StrCat("{", StrJoin(fields, "|"), "}");
}

std::string MakeEdgeEnd(const Printable* port, const PortDotIds& ids) {
  const auto it = ids.find(port);
  if (it == ids.end()) return Quoted(port->GetFullInstanceName());  // of a node outside the graph
  // The group id already carries its quotes, and the colon must stand outside them, as in
  // "N_join:group1":I_in0. Inside the quotes it would be part of the node's name.
  return StrCat(it->second.node_group_id, ":", it->second.field_id);
}

std::string MakeGraphAttributes() {
  const std::string stylesheet = kStylesheet.Get();
  return StrCat("  graph [splines=false, nodesep=0.5]\n", "  stylesheet = ", Quoted(stylesheet), "\n\n");
}

}  // namespace

std::pair<std::string, PortDotIds> GraphDotRepresentation(const ProcessingGraph& graph) {
  // The default shape set here also makes the title a record, so its label needs the escaping for
  // records.
  std::string dot = StrCat("digraph ", QuotedIfNeeded(graph.GetInstanceName()), " {\n", "  node [shape=record]\n",
                           MakeGraphAttributes(), "TITLE [label=", '"', RecordText(graph.DebugStr()), "\"]\n");
  PortDotIds ids;
  for (const std::shared_ptr<Node>& node : graph.GetNodes()) {
    for (const auto& [name, group] : node->GetPortGroups()) {
      const std::string id = MakeNodeGroupDotId(*node, name);
      // Both loops must finish before the compartments are built below, because those read the
      // field ids from the map. A port that is already there keeps its first entry.
      for (const InputPort* port : group.input_ports) ids.try_emplace(port, PortDotId{id, MakeFieldId("I_", *port)});
      for (const OutputPort* port : group.output_ports) ids.try_emplace(port, PortDotId{id, MakeFieldId("O_", *port)});
      // Each level of braces turns the direction of a record. The outer pair stacks inputs, title
      // and outputs, and the inner pairs set the ports of one side next to each other.
      StrAppend(&dot, "  ", id, " [label=", "\"{", MakeCompartment(group.input_ports, ids), "|",
                RecordText(StrCat(node->GetInstanceName(), ":", name)), "|", MakeCompartment(group.output_ports, ids),
                "}\"]\n");
    }
  }
  dot += "\n";
  for (const std::shared_ptr<Connector>& edge : graph.GetEdges()) {
    StrAppend(&dot, "  ", MakeEdgeEnd(edge->GetOutputPort(), ids), " -> ", MakeEdgeEnd(edge->GetInputPort(), ids),
              " [ id=", Quoted(MakeWindowDotLabel(edge->GetInputPort()->window_params())), " ];\n");
  }
  return {dot + "}\n", std::move(ids)};
}

std::string AllocatorNetworkDotRepresentation(const ProcessingGraph& graph) {
  std::string nodes;
  std::string node_edges;
  for (const std::shared_ptr<Node>& node : graph.GetNodes()) {
    // The edge below dereferences the allocator, so a node without one is left out of this
    // drawing.
    if (node->GetAllocator() == nullptr) continue;
    StrAppend(&nodes, "  ", MakeNodeDotId(*node), "[label=\"", RecordText(node->GetInstanceName()),
              "\", shape=record]\n");
    StrAppend(&node_edges, "  ", MakeNodeDotId(*node), " -> ", MakeAllocatorDotId(*node->GetAllocator()), "\n");
  }
  std::string allocators;
  std::string parent_edges;
  // The set includes the ancestors, so each parent that an edge names is also drawn as an oval. A
  // hash set has no fixed order, so the lines may be arranged differently from run to run.
  for (const std::shared_ptr<Allocator>& allocator : GetGraphAllocators(graph)) {
    const std::string id = MakeAllocatorDotId(*allocator);
    StrAppend(&allocators, "  ", id, "[label=", Quoted(allocator->GetInstanceName()), ", shape=oval]\n");
    for (const std::shared_ptr<Allocator>& parent : allocator->GetParents()) {
      StrAppend(&parent_edges, "  ", id, " -> ", MakeAllocatorDotId(*parent), "\n");
    }
  }
  const std::string name = graph.GetInstanceName();
  // The suffix is added before the check for quotes: a graph named graph gives graph_allocators,
  // which is no keyword and stays bare.
  return StrCat("digraph ", QuotedIfNeeded(name + "_allocators"), " {\n", MakeGraphAttributes(),             //
                "TITLE [label=\"", RecordText(name), " Allocator network", "\", shape=record]\n",            //
                "\n  // Nodes with Allocators\n", "  subgraph nodes { rank=", "\"same\"\n", nodes, "  }\n",  //
                "\n  // Allocators\n", allocators,                                                           //
                "\n  // Node -> Allocator Connections\n", node_edges,                                        //
                "\n  // Allocator -> Parent Allocator Connections\n", parent_edges, "}\n");
}

void GetAllocatorAncestry(const std::shared_ptr<Allocator>& allocator, AllocatorSet* ancestry) {
  // Inserting before climbing means that a shared parent is climbed only once and that a circle of
  // parents ends the recursion instead of running forever.
  if (allocator == nullptr || !ancestry->insert(allocator).second) return;
  for (const std::shared_ptr<Allocator>& parent : allocator->GetParents()) GetAllocatorAncestry(parent, ancestry);
}

AllocatorSet GetGraphAllocators(const ProcessingGraph& graph) {
  AllocatorSet allocators;
  for (const std::shared_ptr<Node>& node : graph.GetNodes()) GetAllocatorAncestry(node->GetAllocator(), &allocators);
  return allocators;
}

StatusOr<std::vector<std::shared_ptr<Allocator>>> SortAllocatorsTopologically(const AllocatorSet& allocators) {
  std::vector<std::shared_ptr<Allocator>> unplaced(allocators.begin(), allocators.end());
  std::ranges::sort(unplaced, {}, [](const auto& allocator) { return allocator->GetInstanceName(); });
  // Looks at the current content of unplaced, so the answer changes as allocators are removed. A
  // parent that was not in the given set counts as placed.
  const auto has_parents_placed = [&](const std::shared_ptr<Allocator>& allocator) {
    return std::ranges::find_first_of(unplaced, allocator->GetParents()) == unplaced.end();
  };

  std::vector<std::shared_ptr<Allocator>> sorted;
  while (!unplaced.empty()) {
    // The search restarts at the front each time, so among those that are ready the first by name
    // wins. With cache below root, cache is passed over, root is placed, and then cache follows.
    const auto next = std::ranges::find_if(unplaced, has_parents_placed);
    if (next == unplaced.end()) {
      // Every allocator left has a parent that is also left, so there is a circle. The one named
      // may be in it or merely descend from it.
      return FailedPreconditionError(unplaced.front()->GetInstanceName() + " has ancestors in a circle");
    }
    // The pointer is copied out first, since erasing invalidates the iterator. Erasing also keeps
    // the rest sorted by name.
    sorted.push_back(*next);
    unplaced.erase(next);
  }
  return sorted;
}

}  // namespace rezaz
