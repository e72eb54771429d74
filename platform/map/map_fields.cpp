/*
 * Joins the fields of a table with a list of differing settings into two lists, one of visible and
 * one of hidden fields. The constructor settles name, alias, editability and order once; the
 * lookups then search the visible list before the hidden one.
 */
#include <algorithm>

#include "geodatabase/names.h"
#include "map/map.h"

namespace kelvo {
namespace {

const MapField* FindIn(std::span<const MapField> fields, std::string_view name) {
  const auto found = std::ranges::find_if(fields, [&](const MapField& field) { return EqualNoCase(field.name, name); });
  return found == fields.end() ? nullptr : &*found;
}

// But for the ids and the shape, which a list of fields rarely has.
bool NamesAll(std::span<const MapField> named, const Fields& ofTable) {
  constexpr FieldType kOthers[] = {FieldType::OID, FieldType::GlobalID, FieldType::Geometry};
  return std::ranges::all_of(ofTable, [&](const Field& field) {
    return std::ranges::count(kOthers, field.type) > 0 || FindIn(named, field.name);
  });
}

}  // namespace

// Suppose the table has OBJECTID, A and B. A list of B and A gives B, A, OBJECTID, as the id need
// not be named; a list of B alone keeps the order of the table.
MapFields::MapFields(const Fields& ofTable, std::span<const MapField> differing) {
  std::vector<bool> isPlaced(ofTable.Count());
  const auto place = [&](int position, MapField field) {
    // Names that the table lacks and second mentions are dropped here, so the first mention of a
    // field wins.
    if (position < 0 || isPlaced[position]) return;
    isPlaced[position] = true;
    const Field& stored = ofTable[position];
    field.name = stored.name;
    if (field.alias.empty()) field.alias = stored.alias.empty() ? stored.name : stored.alias;
    field.editable = field.editable && stored.editable;
    (field.visible ? m_visible : m_hidden).push_back(std::move(field));
  };
  if (NamesAll(differing, ofTable)) {
    for (const MapField& field : differing) place(ofTable.Find(field.name), field);
  }
  for (int position = 0; position < ofTable.Count(); ++position) {
    const MapField* field = FindIn(differing, ofTable[position].name);
    place(position, field ? *field : MapField());
  }
}

int32_t MapFields::Find(std::string_view name) const {
  const MapField* field = FindAny(name);
  // The subtraction holds just for pointers into m_visible, so visibility must be tested first.
  return field && field->visible ? static_cast<int32_t>(field - m_visible.data()) : -1;
}

const MapField* MapFields::FindAny(std::string_view name) const {
  const auto find = [&](std::string_view wanted) {
    const MapField* field = FindIn(m_visible, wanted);
    return field ? field : FindIn(m_hidden, wanted);
  };
  const MapField* field = find(name);
  return field ? field : find(SplitColumnName(name).column);
}

}  // namespace kelvo
