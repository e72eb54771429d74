/*
 * Splits scattered boxes into windows that are each worth one read, and reaches rows by box and
 * fields by name. GroupIntoWindows lists the boxes that are not empty, and Group reorders that one
 * list of positions in place, halving the space until a part is filled well enough.
 */
#include "networks/windows.h"

#include <algorithm>

#include "base/text.h"

namespace kelvo {
namespace {

// This allows at most 2^6 = 64 windows.
constexpr int kMostHalvings = 6;
// A window is worth reading whole when its boxes fill so much of it.
constexpr double kLeastFill = 0.125;

void Group(std::span<const Envelope> boxes, std::span<size_t> members, int halvings, std::vector<Window>* windows) {
  Envelope bounds;
  double filled = 0;
  for (const size_t i : members) {
    bounds.Union(boxes[i]);
    filled += boxes[i].Width() * boxes[i].Height();
  }
  // Two 1 by 1 boxes at opposite corners of a 10 by 10 space fill 0.02 of it and are parted; in a
  // 3 by 3 space they fill 0.22 and stay together. Bounds without area stay whole, as 0 >= 0.
  if (halvings == 0 || members.size() == 1 || filled >= kLeastFill * bounds.Width() * bounds.Height()) {
    windows->push_back({bounds, {members.begin(), members.end()}});
    return;
  }
  // At the middle of the space, not of the count: a lone box far away is parted from the rest at once.
  const double Vertex::* axis = bounds.Width() > bounds.Height() ? &Vertex::x : &Vertex::y;
  const auto isLow = [&](size_t i) { return boxes[i].Center().*axis < bounds.Center().*axis; };
  const size_t low = std::stable_partition(members.begin(), members.end(), isLow) - members.begin();
  for (const std::span<size_t> half : {members.first(low), members.subspan(low)}) {
    // When all centres lie on one side, the same members come again with one halving less, so the
    // recursion still ends.
    if (!half.empty()) Group(boxes, half, halvings - 1, windows);
  }
}

int FieldOf(IRow* row, std::string_view name) {
  const int field = row->GetFields().Find(name);
  if (field < 0) Fail(E_NO_SUCH_FIELD, Format("There is no field '%s'.", name));
  return field;
}

}  // namespace

std::vector<Window> GroupIntoWindows(std::span<const Envelope> boxes) {
  std::vector<size_t> members;
  for (size_t i = 0; i < boxes.size(); ++i) {
    if (!boxes[i].IsEmpty()) members.push_back(i);
  }
  std::vector<Window> windows;
  if (!members.empty()) Group(boxes, members, kMostHalvings, &windows);
  return windows;
}

QueryFilter InBox(const Envelope& box) {
  return {.geometry = EnvelopeShape(box), .relation = SpatialRelation::EnvelopeIntersects};
}

Variant ValueIn(IRow* row, std::string_view field) { return row->GetValue(FieldOf(row, field)); }

void PutInto(IRow* row, std::string_view field, const Variant& value) { row->PutValue(FieldOf(row, field), value); }

Shape ShapeIn(IRow* row) { return row->GetShape().value_or(Shape()); }

}  // namespace kelvo
