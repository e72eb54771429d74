#pragma once

#include <span>
#include <vector>

#include "geodatabase/each_row.h"

// Topologies and fabrics read each class once for a window and pair the shapes in memory: a search for each feature
// would make the cost grow with the square. These throw HResultError.
namespace kelvo {

struct Window {
  Envelope bounds;
  std::vector<size_t> members;  // among the boxes given
};

// Boxes that lie together share a window, so that two edits at opposite ends of a town do not read all of it. There are
// never more than a few dozen. Empty boxes are in none.
std::vector<Window> GroupIntoWindows(std::span<const Envelope> boxes);

// The rows whose boxes meet that one.
QueryFilter InBox(const Envelope& box);

Variant ValueIn(IRow* row, std::string_view field);
void PutInto(IRow* row, std::string_view field, const Variant& value);
// Empty for a row without one.
Shape ShapeIn(IRow* row);

}  // namespace kelvo
