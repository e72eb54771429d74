/*
 * Reads the rows of an upload's delta one by one, as values that fit the fields of the class they
 * are meant for. The constructor builds one SELECT with fixed places for the global id and the
 * list of changed fields, followed by the values, and Next steps through it. A row that cannot be
 * used is still handed out, with its flaw set, so that reading can go on behind it. A separate
 * check refuses uploads with edits of tables or fields that the catalogue lacks.
 */
#include "geodatabase/replicas/sent_rows.h"

#include <sqlite3.h>

#include <algorithm>

#include "geodatabase/attachments.h"
#include "geodatabase/row_mapper.h"
#include "geodatabase/schema/stored_reference.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"
#include "geometry/projection.h"
#include "geometry/stored.h"
#include "json/document.h"
#include "sql/conversions.h"
#include "sql/store_functions.h"

namespace kelvo::replicas {
namespace {

constexpr size_t kGuidLength = 38;  // in braces
constexpr Change kSentKinds[] = {Change::Insert, Change::Update, Change::Delete};
constexpr int kGlobalIdColumn = 0, kChangedColumn = 1, kFirstValueColumn = 2;

// Without a field, any row.
bool Sends(const DeltaReader& delta, const String& name, Change kind, const String& field = {}) {
  const ComPtr<ITable> rows = delta.GetRows(name, kind);
  if (!rows || (!field.empty() && rows->Info()->fields.Find(field) < 0)) return false;
  String sql = Format("SELECT 1 FROM %s", QuoteName(rows->Entry()->tableName));
  if (!field.empty()) sql += Format(" WHERE %s NOT NULL", QuoteName(field));
  // The quotes are part of the text that is searched for, so DEPTH is not found in a list that has
  // only DEPTH2. A null list counts as naming the field.
  if (!field.empty() && rows->Info()->fields.Find(kChangedFields) >= 0) {
    sql += Format(" AND ifnull(instr(%s, json_quote(%s)), 1)", kChangedFields, QuoteText(field));
  }
  return QueryNumber(rows->GetStore().Connection(), sql + " LIMIT 1") != 0;
}

[[noreturn]] void RefuseLost(std::string_view what) {
  Fail(E_INVALIDARG, Format("The upload has edits of %s, which the server's data has no more, or under another name. "
                            "Take a new replica, and bring these edits into it.",
                            what));
}

}  // namespace

// Only what the upload really holds counts: a table that is gone is no obstacle while no row was
// sent for it. For a field that is gone, an inserted or updated row must hold a value that is not
// null.
void CheckNothingIsLost(const DeltaReader& delta, const ReplicaDescription& description, const Catalogue& catalogue) {
  for (const ReplicaDataset& dataset : description.datasets) {
    const DatasetEntryPtr entry = catalogue.Find(dataset.datasetName);
    for (const Change kind : kSentKinds) {
      if (!entry && Sends(delta, dataset.datasetName, kind)) RefuseLost("the table " + dataset.datasetName);
      for (const String& field : dataset.fields) {
        const bool isThere = !entry || !entry->table || entry->table->fields.Find(field) >= 0;
        if (isThere || kind == Change::Delete || !Sends(delta, dataset.datasetName, kind, field)) continue;
        RefuseLost(Format("the field %s of %s", field, dataset.datasetName));
      }
    }
  }
}

SentRows::SentRows(const DeltaReader& delta, const Share& share, Change kind, ISpatialReference* otherwise)
    : m_share(share), m_kind(kind), m_table(delta.GetRows(share.name, kind)) {
  if (!m_table) return;
  const DatasetEntryPtr entry = m_table->Entry();
  m_srsId = entry->srsId;
  const bool isNamed = IsUsable(entry->reference) && schema::NamesReference(m_table->GetStore().Connection(), m_srsId);
  // The delta's own reference goes first, but only if its database names it; then `otherwise`, and
  // last that of the class.
  m_reference = isNamed ? entry->reference.Get() : otherwise ? otherwise : share.entry->reference.Get();
  m_reference = WithTransformationsOf(otherwise, m_reference);

  const Fields& columns = entry->table->fields;
  // A column that the delta lacks is selected as NULL, which keeps the places of the others fixed.
  // Without a list of changes, all fields that are read thus count as set.
  const auto column = [&](std::string_view name) {
    const int position = columns.Find(name);
    return position < 0 ? "NULL" : QuoteName(columns[position].name);
  };
  const bool hasOwnName = columns.Find(share.GlobalIdName()) >= 0;
  String sql =
      Format("SELECT %s, %s", column(hasOwnName ? share.GlobalIdName() : kDeletedGlobalId), column(kChangedFields));
  for (const Field& field : share.fields) {
    const int position = share.Info().fields.Find(field.name);
    if (kind == Change::Delete || !TakesValues(share, position) || columns.Find(field.name) < 0) continue;
    sql += ", " + column(field.name);
    // Value i of a row stands in column kFirstValueColumn + i; m_fields[i] is its position in the
    // class, not in the delta.
    m_fields.push_back(position);
  }
  m_rows = SqliteStatement(m_table->GetStore().Connection(), sql + " FROM " + QuoteName(entry->tableName));
}

bool SentRows::Next(SentRow* row) {
  if (!m_rows || !m_rows.Next()) return false;
  row->values.clear();
  row->written.clear();
  row->isMended = false;
  row->flaw.reset();
  const std::string_view text = m_rows.Text(kGlobalIdColumn);
  const std::optional<Guid> globalId = GuidOf(text);
  row->globalId = globalId ? GuidText(*globalId) : String();
  // A GUID in braces with more text behind it. The whole text goes to `former`, and `globalId`
  // stays empty.
  const bool isAppended = !globalId && text.starts_with('{') && GuidOf(text.substr(0, kGuidLength));
  row->former = isAppended ? text : "";
  if (!globalId && !isAppended) row->flaw = ErrorOf(EditErrorKind::GlobalIdEmpty);
  if (!row->flaw) ReadChoice(row);
  // Ends at the first flaw. Values read before it stay in the row, so the caller must look at
  // `flaw` first.
  for (size_t i = 0; i < m_fields.size() && !row->flaw; ++i) {
    if (!m_isSet[i]) continue;
    const Field& field = m_share.Info().fields[m_fields[i]];
    const int column = kFirstValueColumn + static_cast<int>(i);
    std::optional<Variant> value = ReadValue(column);
    if (!value) {
      const bool isShown = CellKindOf(field.type) != Cell::Blob && m_rows.Type(column) != SqliteType::blob;
      row->flaw = RefusalOf(m_kind, MisfitText(field, isShown ? Variant(m_rows.Text(column)) : Variant()));
      break;
    }
    if (field.type == FieldType::Geometry && LiesElsewhere(column)) {
      row->flaw = RefusalOf(m_kind, "The shape names another spatial reference than its table.");
    }
    row->isMended |= field.type == FieldType::GUID && !value->IsNothing() && value->Text() != m_rows.Text(column);
    // Only a client that names the shape among its changes clears it.
    if (field.type != FieldType::Geometry || m_list || !value->IsNothing())
      row->values.push_back({m_fields[i], *std::move(value)});
  }
  return true;
}

void SentRows::ReadChoice(SentRow* row) {
  if (m_rows.IsNull(kChangedColumn)) {
    m_list.reset();
    m_isSet.assign(m_fields.size(), true);
    return;
  }
  // The same list as before leaves m_isSet as it is. A list that cannot be parsed changes neither
  // m_list nor m_isSet, so the two still match for the next row.
  if (m_list == m_rows.Text(kChangedColumn)) return;
  const ComPtr<IJSONArray> names = TryParseJSON<IJSONArray>(m_rows.Text(kChangedColumn));
  if (!names) {
    row->flaw = RefusalOf(m_kind, Format("%s is no list of fields.", kChangedFields));
    return;
  }
  m_list = m_rows.Text(kChangedColumn);
  m_isSet.assign(m_fields.size(), false);
  for (int32_t n = 0; n < names->Count(); ++n) {
    String name;
    names->Get(n, &name);
    // Names of fields that are not read are passed over. With m_fields {2, 5}, a list that names
    // only the field at 5 gives {false, true}.
    const auto field = std::ranges::find(m_fields, m_share.Info().fields.Find(name));
    if (field != m_fields.end()) m_isSet[field - m_fields.begin()] = true;
  }
}

// A cursor would read a value of the wrong type as null, and the edit would clear the field.
std::optional<Variant> SentRows::ReadValue(int column) const {
  const FieldType type = m_share.Info().fields[m_fields[column - kFirstValueColumn]].type;
  const bool isNull = m_rows.IsNull(column);
  const Cell cell = ReadCell(sqlite3_column_value(m_rows.Handle(), column), type, m_share.dates.get());
  // No value at all means a misfit, while an empty Variant is a true null. If only the cell is
  // null, the stored type did not fit the field.
  if (cell.IsNull() != isNull || (cell.kind == Cell::Text && !IsUtf8(cell.View()))) return std::nullopt;
  std::optional<Variant> value = TryCellToVariant(cell, type, m_reference);
  if (!value || isNull) return value;
  if (type == FieldType::GUID) return FitValue(*value, type);
  if (type != FieldType::Geometry) return value;
  // Shapes are handed on in the reference of the class. A failure, returned or thrown, becomes a
  // flaw of this one row.
  try {
    Shape shape = query<IGeometry>(value->Object())->Get();
    if (!Project(&shape, m_share.entry->reference)) return std::nullopt;
    return MakeGeometry(std::move(shape));
  } catch (const HResultError&) {
    return std::nullopt;
  }
}

// Some programs leave the reference open, as 0 or -1.
bool SentRows::LiesElsewhere(int column) const {
  const auto header = m_rows.IsNull(column) ? std::nullopt : TryReadStoredHeader(m_rows.Blob(column));
  return header && header->srsId > 0 && header->srsId != m_srsId;
}

// Besides maintained fields, the parent's object id and the size of attachments are excluded, so
// what a client sends for them is not read.
bool TakesValues(const Share& share, int field) {
  const TableInfo& info = share.Info();
  if (info.IsMaintained(field)) return false;
  return share.kind != Share::Kind::Attachments || (field != RoleOf(info.fields, AttachmentRole::ParentObjectId) &&
                                                    field != RoleOf(info.fields, AttachmentRole::Size));
}

// An empty text leaves the one that ErrorOf gives.
EditError RefusalOf(Change kind, std::string_view text) {
  EditError error = ErrorOf(kind == Change::Insert   ? EditErrorKind::NotAdded
                            : kind == Change::Update ? EditErrorKind::NotUpdated
                                                     : EditErrorKind::NotDeleted);
  if (!text.empty()) error.text = text;
  return error;
}

}  // namespace kelvo::replicas
