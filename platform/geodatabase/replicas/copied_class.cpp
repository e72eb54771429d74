#include <algorithm>

#include "geodatabase/replicas/copy.h"
#include "geodatabase/rule_expressions.h"

namespace kelvo::replicas {
namespace {

// Moves what a description says by the positions of the class's fields to those of the copy.
class Narrowing {
 public:
  Narrowing(const Fields& from, const Fields& to) {
    for (const Field& field : from) m_positions.push_back(to.Find(field.name));
  }

  // Each is false when a field stays behind.
  bool Move(int* field) const { return *field >= 0 && (*field = m_positions[*field]) >= 0; }
  bool Move(std::vector<int>* fields) const {
    return std::ranges::all_of(*fields, [&](int& field) { return Move(&field); });
  }
  template <class Value>
  void MoveKeys(std::map<int, Value>* byField) const {
    for (auto& [field, value] : std::exchange(*byField, {})) {
      if (m_positions[field] >= 0) byField->emplace(m_positions[field], std::move(value));
    }
  }

 private:
  std::vector<int> m_positions;
};

template <class T>
void KeepThose(std::vector<T>* items, const auto& adapt) {
  for (T& item : std::exchange(*items, {})) {
    if (adapt(item)) items->push_back(std::move(item));
  }
}

bool NeedsOnly(const AttributeRule& rule, const Fields& fields) {
  try {
    ParseRule(rule, fields);
    return true;
  } catch (const SqlError&) {
    return false;
  }
}

}  // namespace

TableInfo DescribeCopy(const Share& share, SyncDataOptions data, bool synchronises) {
  TableInfo copy = share.Info();
  const Narrowing narrowing(copy.fields, share.fields);
  copy.fields = share.fields;
  copy.registration = Registration::NotVersioned;
  copy.fullText.clear();
  copy.editable = true;

  // A field that the server fills must not stop an insert in the field; a foreign one may hold values that read as
  // null.
  for (Field& field : copy.fields) field.nullable |= !field.editable || !synchronises;
  for (int* field : {&copy.length, &copy.area, &copy.subtypeField}) narrowing.Move(field);
  if (copy.fields.FindType(FieldType::Geometry) < 0) copy.length = copy.area = -1;
  for (String* name : {&copy.tracking.creator, &copy.tracking.created, &copy.tracking.editor, &copy.tracking.edited}) {
    if (copy.fields.Find(*name) < 0) name->clear();
  }
  if (copy.subtypeField < 0) copy.subtypes.clear();
  for (Subtype& subtype : copy.subtypes) {
    narrowing.MoveKeys(&subtype.domains);
    narrowing.MoveKeys(&subtype.defaults);
  }

  // The server sees to unique values. Here they would stop a download in which two rows exchange theirs.
  const std::vector<int> globalId = {copy.globalId};
  KeepThose(&copy.indexes, [&](Index& index) {
    index.unique &= !synchronises || index.fields == globalId;
    return narrowing.Move(&index.fields);
  });
  KeepThose(&copy.fieldGroups, [&](FieldGroup& group) {
    const bool keepsSubtypes = copy.subtypes.size() == share.Info().subtypes.size();
    return data.Has(SyncDataOptions::ContingentValues) && keepsSubtypes && narrowing.Move(&group.fields);
  });
  KeepThose(&copy.rules, [&](AttributeRule& rule) {
    // No class may be made with such a rule, though an older file may have one.
    if (rule.kind == RuleKind::Calculation && rule.field >= 0 && share.Info().IsMaintained(rule.field)) return false;
    return TravelsWith(rule, data) && NeedsOnly(rule, copy.fields) && (rule.field < 0 || narrowing.Move(&rule.field));
  });
  return copy;
}

}  // namespace kelvo::replicas
