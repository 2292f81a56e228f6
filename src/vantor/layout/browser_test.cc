// Our boxes must be a browser's: browser_cases.txt holds random trees and where
// Chromium put their boxes. browser_cases.py made it and says how to read it.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <fstream>
#include <map>
#include <sstream>

#include "vantor/layout/tree.h"

namespace vantor::layout {
namespace {

/// Text of equal words that break anywhere between each other.
struct Words {
  int count = 0;
  float width = 0, height = 0;
};

// Measures by arithmetic instead of with a font, so that the wrapping can be worked out exactly.
// `content` must point to the `Words` that `add` hands to the tree.
class WordMeasurer : public Measurer {
 public:
  Size measure(void* content, const MeasureRequest& request) override {
    const Words& words = *static_cast<Words*>(content);
    const float all = static_cast<float>(words.count) * words.width;
    const Available room = request.available.width;
    float width = all;
    if (room.kind == Available::Kind::MinContent) width = words.width;
    // No narrower than one word and no wider than all of them in a line. `std::clamp` needs these
    // bounds in order, hence at least one word.
    if (room.kind == Available::Kind::Pixels) width = std::clamp(room.pixels, words.width, all);
    // A width that the layout has already settled overrides whatever room is available.
    if (request.known_width) width = *request.known_width;
    // The small addition forgives rounding: three words of 10.1 still fit in 30.29. One word
    // stands in a line however narrow it is, which also keeps the division below from zero.
    const float in_line = std::max(1.f, std::floor((width + 0.03f) / words.width));
    return {width, std::ceil(static_cast<float>(words.count) / in_line) * words.height};
  }
};

// One line of the table. Nodes come parent first, and `depth` alone tells which belongs to which.
struct CaseNode {
  int depth = 0;
  Style style;
  std::optional<Words> words;
  Box expected;
  std::string line;  // of the table
  NodeId id{};
};

struct Case {
  std::string line;
  AvailableSpace space;
  std::vector<CaseNode> nodes;
};

// Separators in a row give empty parts, but one at the very end gives none.
std::vector<std::string> split(const std::string& text, char at) {
  std::vector<std::string> parts;
  std::istringstream stream(text);
  for (std::string part; std::getline(stream, part, at);) parts.push_back(part);
  return parts;
}

Length length(const std::string& text) {
  if (text == "auto") return {};
  const float number = std::stof(text);
  // `std::stof` stops at the percent sign, so "50%" reads as 50 and becomes the fraction 0.5.
  return text.back() == '%' ? Length::fraction(number / 100) : Length::pixels(number);
}

Lengths lengths(const std::string& text) {
  const auto edges = split(text, ',');
  return {length(edges.at(0)), length(edges.at(1)), length(edges.at(2)), length(edges.at(3))};
}

/// The enumerator whose name stands at its place in `names`.
template <class Enum>
Enum pick(const std::string& text, const char* names) {
  // The place in the list is cast to the enumerator, so `names` must follow the order of the
  // enum's declaration: "flex" in "block flex grid none" is number 1. A new enumerator has to be
  // added at the same place in these lists.
  const auto all = split(names, ' ');
  const auto found = std::ranges::find(all, text);
  EXPECT_NE(found, all.end()) << text;
  return static_cast<Enum>(found - all.begin());
}

AlignItems align_items(const std::string& text) {
  return pick<AlignItems>(text, "start end flex-start flex-end center baseline stretch");
}

AlignContent align_content(const std::string& text) {
  return pick<AlignContent>(text,
                            "start end flex-start flex-end center stretch "
                            "space-between space-evenly space-around");
}

void set_placements(const std::string& text, GridPlacement& start, GridPlacement& end) {
  const auto parts = split(text, '/');
  const auto placement = [](const std::string& part) -> GridPlacement {
    if (part == "auto") return {};
    if (part[0] == 's') return GridPlacement::span(std::stoi(part.substr(1)));
    return GridPlacement::line(std::stoi(part));
  };
  start = placement(parts.at(0));
  end = placement(parts.at(1));
}

using SetWord = void (*)(Style& style, const std::string& value);

// From the word before `=` to what it sets. The lambdas capture nothing, so they convert to the
// plain function pointer, which also settles the type behind `auto`.
const std::map<std::string, SetWord> style_words = {
    {"display", [](Style& s, auto& v) { s.display = pick<Display>(v, "block flex grid none"); }},
    {"position", [](Style& s, auto& v) { s.position = pick<Position>(v, "relative absolute"); }},
    {"w", [](Style& s, auto& v) { s.width = length(v); }},
    {"h", [](Style& s, auto& v) { s.height = length(v); }},
    {"minw", [](Style& s, auto& v) { s.min_width = length(v); }},
    {"minh", [](Style& s, auto& v) { s.min_height = length(v); }},
    {"maxw", [](Style& s, auto& v) { s.max_width = length(v); }},
    {"maxh", [](Style& s, auto& v) { s.max_height = length(v); }},
    {"ratio", [](Style& s, auto& v) { s.aspect_ratio = std::stof(v); }},
    {"m", [](Style& s, auto& v) { s.margin = lengths(v); }},
    {"p", [](Style& s, auto& v) { s.padding = lengths(v); }},
    {"b",
     [](Style& s, auto& v) {
       // Border widths are plain numbers in the style, so the value is taken without its unit.
       const Lengths edges = lengths(v);
       s.border = {edges.top.value, edges.right.value, edges.bottom.value, edges.left.value};
     }},
    {"inset", [](Style& s, auto& v) { s.inset = lengths(v); }},
    {"gap",
     [](Style& s, auto& v) {
       // The row gap stands first in the text, the column gap second.
       s.row_gap = length(split(v, ',').at(0));
       s.column_gap = length(split(v, ',').at(1));
     }},
    {"dir",
     [](Style& s, auto& v) {
       s.flex_direction = pick<FlexDirection>(v, "row column row-reverse column-reverse");
     }},
    {"wrap",
     [](Style& s, auto& v) { s.flex_wrap = pick<FlexWrap>(v, "nowrap wrap wrap-reverse"); }},
    {"grow", [](Style& s, auto& v) { s.flex_grow = std::stof(v); }},
    {"shrink", [](Style& s, auto& v) { s.flex_shrink = std::stof(v); }},
    {"basis", [](Style& s, auto& v) { s.flex_basis = length(v); }},
    {"items", [](Style& s, auto& v) { s.align_items = align_items(v); }},
    {"self", [](Style& s, auto& v) { s.align_self = align_items(v); }},
    {"content", [](Style& s, auto& v) { s.align_content = align_content(v); }},
    {"justify", [](Style& s, auto& v) { s.justify_content = align_content(v); }},
    {"over",
     [](Style& s, auto& v) {
       s.overflow_x = pick<Overflow>(split(v, ',').at(0), "visible clip hidden scroll");
       s.overflow_y = pick<Overflow>(split(v, ',').at(1), "visible clip hidden scroll");
     }},
    {"bar", [](Style& s, auto& v) { s.scrollbar_width = std::stof(v); }},
    {"cols", [](Style& s, auto& v) { s.grid_columns = static_cast<uint16_t>(std::stoi(v)); }},
    {"rows", [](Style& s, auto& v) { s.grid_rows = static_cast<uint16_t>(std::stoi(v)); }},
    {"col",
     [](Style& s, auto& v) {
       set_placements(v, s.grid_location.column_start, s.grid_location.column_end);
     }},
    {"row", [](Style& s,
               auto& v) { set_placements(v, s.grid_location.row_start, s.grid_location.row_end); }},
};

// A line is a depth, then words of the form name=value, a bar, and the four numbers of the
// expected box.
CaseNode read_node(const std::string& line) {
  CaseNode node{.line = line};
  std::istringstream words(line);
  words >> node.depth;
  // The loop swallows the bar, which leaves the stream at the first number of the box.
  for (std::string word; words >> word && word != "|";) {
    const std::string name = word.substr(0, word.find('='));
    // A word without `=` throws here, since the start would lie past its end; an unknown name
    // throws at `at` below. A misspelt table can't pass unnoticed.
    const std::string value = word.substr(name.size() + 1);
    // Not a style: it turns the node into a leaf with a count, a width and a height of its words.
    if (name == "text") {
      const auto parts = split(value, ',');
      node.words = Words{std::stoi(parts.at(0)), std::stof(parts.at(1)), std::stof(parts.at(2))};
    } else {
      style_words.at(name)(node.style, value);
    }
  }
  Box& box = node.expected;
  words >> box.x >> box.y >> box.width >> box.height;
  // Fails if one of the four numbers was missing or unreadable.
  EXPECT_TRUE(words) << line;
  return node;
}

Case read_case(const std::string& line) {
  const auto available = [](const std::string& text) {
    if (text == "min-content") return Available::min_content();
    if (text == "max-content" || text == "auto") return Available::max_content();
    return Available::exactly(std::stof(text));
  };
  const auto words = split(line, ' ');
  // The third and fourth words are the available width and height. The line itself is kept to head
  // the message of a failure.
  return {line, {available(words.at(2)), available(words.at(3))}, {}};
}

std::vector<Case> read_cases() {
  std::ifstream file(BROWSER_CASES);
  EXPECT_TRUE(file) << "can't read " << BROWSER_CASES;
  std::vector<Case> cases;
  for (std::string line; std::getline(file, line);) {
    // An equals sign starts a new case. The table must open with such a line, as a node is added
    // to the latest case.
    if (line[0] == '=') {
      cases.push_back(read_case(line));
    } else {
      cases.back().nodes.push_back(read_node(line));
    }
  }
  return cases;
}

/// Adds the node at `index` after all below it, and moves `index` behind them.
NodeId add(LayoutTree& tree, std::vector<CaseNode>& nodes, size_t& index) {
  // The reference stays good through the recursion because the vector isn't resized.
  CaseNode& node = nodes[index++];
  std::vector<NodeId> children;
  // The recursive call takes a child with everything below it, so direct children alone are
  // collected. Depths 0 1 2 1 give the root two children, and the first of them one.
  while (index < nodes.size() && nodes[index].depth > node.depth) {
    children.push_back(add(tree, nodes, index));
  }
  // The leaf holds a pointer into `nodes`, which must therefore stay alive and unmoved until the
  // layout is computed.
  node.id = node.words ? tree.add_leaf(node.style, &*node.words) : tree.add(node.style, children);
  return node.id;
}

bool is_near(const Box& a, const Box& b) {
  // Allows half a pixel either way. NaN compares as false, so a box with one is reported as
  // different.
  const auto near = [](float x, float y) { return std::abs(x - y) <= 0.5f; };
  return near(a.x, b.x) && near(a.y, b.y) && near(a.width, b.width) && near(a.height, b.height);
}

/// The tree with the browser's boxes, and ours where they are others; empty when
/// none is.
std::string differences(const Case& test, const LayoutTree& tree) {
  std::string text = test.line;
  bool any = false;
  for (const CaseNode& node : test.nodes) {
    // The empty text padded to twice the depth makes the indentation.
    text += fmt::format("\n{:{}}{}", "", node.depth * 2, node.line);
    const Box box = tree.exact_box(node.id);
    if (is_near(box, node.expected)) continue;
    any = true;
    text +=
        fmt::format("  <-- ours {:.5g} {:.5g} {:.5g} {:.5g}", box.x, box.y, box.width, box.height);
  }
  return any ? text : "";
}

TEST(Layout, PutsBoxesWhereABrowserDoes) {
  LayoutTree tree;
  WordMeasurer measurer;
  // The cases are changed as they are used: `add` writes the ids that `differences` later looks
  // boxes up by.
  for (Case& test : read_cases()) {
    // One tree serves all cases, so anything left over from the last one would show up in the
    // next.
    tree.clear();
    size_t index = 0;
    const NodeId root = add(tree, test.nodes, index);
    tree.compute(root, test.space, measurer);
    // Comparing with an empty text prints the whole marked tree when it fails, and the remaining
    // cases still run.
    EXPECT_EQ(differences(test, tree), "");
  }
}

}  // namespace
}  // namespace vantor::layout
