/*
 * Sorts the rows of a batch into updates and inserts by one matching field, which Init must choose
 * before the first Divide. Divide makes a text key of each row's value, FindRows looks up all keys
 * in one search and notes the object ids found in m_matches, and Divide then fills both lists from
 * there. m_positions maps a key to the index of its row, and both are built anew for each batch.
 */
#include "edit/append/upsert.h"

#include <algorithm>
#include <map>

#include "edit/rows/edit_steps.h"
#include "geodatabase/each_row.h"
#include "layer/fields.h"
#include "layer/time_fields.h"
#include "sql/conversions.h"
#include "sql/expression.h"

namespace orvane {
namespace {

// In the form that the keys of a filter have.
String KeyOf(const Cell& cell) {
  if (cell.kind == Cell::Int) return std::to_string(cell.i);
  if (cell.kind == Cell::Real) return NumberText(cell.r);
  return cell.kind == Cell::Date ? DateText(ToDate(cell.i)) : String(cell.View());
}

bool HasValue(const Variant* value) {
  return value && !value->IsNothing() && !(value->IsText() && value->Text().empty());
}

}  // namespace

UpsertMatcher::UpsertMatcher(const GraphicFeatureLayer& layer, const EditOptions& options)
    : m_layer(layer), m_options(options) {}

UpsertMatcher::~UpsertMatcher() = default;

void UpsertMatcher::Init(std::string_view matchingField) {
  const LayerFields& fields = m_layer.fields;
  if (matchingField.empty()) matchingField = m_options.useGlobalIds ? fields.globalIdPropName : fields.oidPropName;
  m_field = FindPropertyInfo(m_layer, matchingField);
  if (!m_field) Fail(E_FAIL, Message(Msg::UpsertFieldNotFound, matchingField));
  m_dates = FindDateWays(m_layer, {m_field, 1});
}

void UpsertMatcher::Divide(const DataObjectArray& batch, DataObjectArray& updates, DataObjectArray& inserts) {
  m_positions.clear();
  m_matches.assign(batch.size(), kNew);
  for (size_t i = 0; i < batch.size(); ++i) {
    String key = ReadKey(batch[i]);
    // For the values A, B, A the third emplace fails, so row 2 becomes kRepeated and goes into
    // neither list; a row with an empty key stays kNew.
    if (!key.empty() && !m_positions.emplace(std::move(key), i).second) m_matches[i] = kRepeated;
  }
  LogFailureOf("GraphicOrvane::PerformAppend", [&] { FindRows(); });

  for (size_t i = 0; i < batch.size(); ++i) {
    if (m_matches[i] == kNew) {
      EnsureGlobalId(inserts.emplace_back(batch[i]));
    } else if (m_matches[i] != kRepeated) {
      ThrowIfFailed(updates.emplace_back(batch[i]).properties->SetProperty(m_layer.fields.oidPropName, m_matches[i]));
    }
  }
}

// Empty for a row that no stored one can match.
String UpsertMatcher::ReadKey(const DataObject& row) {
  const String& name = m_field->name;
  const Variant* value = row.properties->Find(name);
  if (!HasValue(value)) {
    if (m_field->type == FieldType::OID || m_field->type == FieldType::GlobalID) return {};
    Fail(E_FAIL, Format("Upsert matching field %s cannot have an empty or null value in the source row.", name));
  }
  std::optional<Cell> cell = VariantToCell(*value, m_field->type, &m_memory);
  if (!cell) {
    const Cell::Kind kind = CellKindOf(m_field->type);
    // A number that the field cannot hold matches no stored row, so the row is new; a text such as
    // "abc" in a number field fails the batch.
    if ((kind != Cell::Int && kind != Cell::Real) || value->AsNumber()) return {};
    Fail(E_FAIL,
         Format("The value '%s' of the upsert matching field %s is no number.", FirstChars(value->AsText(), 80), name));
  }
  // Must come before KeyOf, since the key is compared with keys made of stored values.
  StoreDates(m_dates, {&*cell, 1});
  return KeyOf(*cell);
}

void UpsertMatcher::FindRows() {
  if (m_positions.empty()) return;
  LayerQuery query{LayerRequestOf(m_options)};
  query.filter.subFields = QuoteName(m_field->name);
  query.filter.keyField = m_field->name;
  for (const auto& [key, position] : m_positions) query.filter.keys.push_back(key);
  std::vector<std::pair<String, int64_t>> inOtherCase;
  ForEachRow(*PrepareQuery(m_layer, query, {}).Search(), [&](const Cell* cells, int64_t id) {
    String key = KeyOf(cells[0]);
    // Taking the key out leaves in m_positions just the keys without an exact match, which the
    // second pass needs.
    if (const auto match = m_positions.extract(key)) {
      m_matches[match.mapped()] = id;
    } else {
      inOtherCase.emplace_back(std::move(key), id);
    }
  });
  if (inOtherCase.empty()) return;
  // A column may compare its texts without regard to case.
  std::map<String, size_t, NoCaseLess> open;
  for (const auto& [key, position] : m_positions) {
    size_t& first = open.try_emplace(key, position).first->second;
    // The map has no fixed order, so the minimum picks the earliest of the rows that differ only
    // in case: of "oak" in row 4 and "OAK" in row 2 it keeps 2.
    first = std::min(first, position);
  }
  for (const auto& [key, id] : inOtherCase) {
    if (const auto match = open.extract(key)) m_matches[match.mapped()] = id;
  }
}

// The inserts of an upsert keep their global ids, and such an add wants one of every row.
void UpsertMatcher::EnsureGlobalId(const DataObject& row) const {
  const String& name = m_layer.fields.globalIdPropName;
  // A layer without a global id field needs none.
  if (name.empty() || HasValue(row.properties->Find(name))) return;
  ThrowIfFailed(row.properties->SetProperty(name, GuidText(NewGuid())));
}

}  // namespace orvane
