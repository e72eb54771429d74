/*
 * Turns a query filter into SQLite statements for cursors, counts, scans and lists of ids.
 * SelectColumns writes the selected columns and the matching layout side by side; since cells are
 * read by position, the two must stay in step. SearchRows then adds source, criteria, order and
 * page, or reads the ids first and leaves a query for one row at a time. Where the searched state
 * differs from the plain table in few rows, counts and scans read the plain table and take only
 * those rows from the state.
 */
#include "geodatabase/store/search.h"

#include <algorithm>
#include <limits>

#include "geodatabase/store/class_edits.h"
#include "geodatabase/store/cursors.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"
#include "geometry/projection.h"
#include "sql/store_functions.h"

namespace kelvo {
namespace {

bool AsksForAll(const QueryFilter& filter) {
  const std::string_view list = Trim(filter.subFields);
  return list.empty() || list == "*";
}

// Most lists are nothing but fields, each in quotes and spelt as it is. The parser would cost more than a small search.
bool FindQuotedFields(std::string_view list, const Fields& fields, std::vector<int>* positions) {
  // Each turn takes one name with its quotes and the comma. For "A","B" the first closing quote is
  // at 2, so 4 characters go and "B" is left, which ends the list. Anything else, such as a space
  // after the comma or an unknown name, gives false; the positions may then be half filled and
  // must not be used.
  for (size_t end; list.starts_with('"') && (end = list.find('"', 1)) != list.npos; list.remove_prefix(end + 2)) {
    const auto field = std::ranges::find(fields, list.substr(1, end - 1), &Field::name);
    if (field == fields.end()) return false;
    const int position = static_cast<int>(field - fields.begin());
    if (std::ranges::find(*positions, position) == positions->end()) positions->push_back(position);
    if (end + 1 == list.size()) return true;
    if (list[end + 1] != ',') return false;
  }
  return false;
}

void SelectListed(const SearchedClass& searched, const QueryFilter& filter, RowLayout* layout, SqlText* columns) {
  const Fields& fields = searched.Info().fields;
  // Distinct lists take the longer way below, as their columns have to be written as comparable
  // expressions.
  if (std::vector<int> named; !filter.distinct && FindQuotedFields(filter.subFields, fields, &named)) {
    for (const int position : named) {
      layout->Add(fields[position], position);
      columns->Separate(", ") << searched.Column(position);
    }
    return;
  }
  for (const SelectItem& item : ParseFieldList(filter.subFields, fields)) {
    const int plain = item.expression->PlainField();
    const auto& taken = layout->classFields;
    // A field under another name is a computed column with class position -1. Listed twice under
    // its own name, it is taken once; under a new name it becomes a further column.
    const bool isField = plain >= 0 && item.name == fields[plain].name;
    if (isField && std::find(taken.begin(), taken.end(), plain) != taken.end()) continue;
    layout->Add(ResultField(fields, *item.expression, item.name), isField ? plain : -1);
    columns->Separate(", ");
    // As an expression a date has one form, whichever is stored: distinct values need that.
    plain >= 0 && !filter.distinct ? *columns << searched.Column(plain)
                                   : *columns << Comparable(InZone(item.expression, filter.dates));
  }
}

// The query up to its FROM.
RowQuery SelectColumns(const SearchedClass& searched, const QueryFilter& filter) {
  const TableInfo& info = searched.Info();
  std::shared_ptr<RowLayout> layout;
  SqlText columns;
  if (AsksForAll(filter) && !filter.distinct) {
    layout = RowLayout::Of(searched.entry);
    for (const Field& field : info.fields) columns.Separate(", ") << QuoteName(field.name);
  } else {
    layout = std::make_shared<RowLayout>();
    layout->entry = searched.entry;
    SelectListed(searched, filter, layout.get(), &columns);
  }
  // A class that admits any geometry reports the type the filter asks for. The fields are copied
  // first, because those of the class belong to the shared entry.
  if (layout->shape >= 0 && layout->GetFields()[layout->shape].geometryType == GeometryType::Any) {
    layout->ownFields = Fields(layout->GetFields());
    (*layout->ownFields)[layout->shape].geometryType = filter.geometryType;
  }
  // Comes after the columns are chosen, as it depends on whether the layout has a shape.
  SetOutputReference(filter, layout.get());
  RowQuery query{.layout = std::move(layout), .sql = {}, .dates = filter.dates};
  query.sql << (filter.distinct ? "SELECT DISTINCT " : "SELECT ") << columns;
  return query;
}

void SelectId(const SearchedClass& searched, RowQuery* query) {
  const std::vector<int>& selected = query->layout->classFields;
  const auto found = std::find(selected.begin(), selected.end(), searched.Info().objectId);
  // If the id is not among the columns, this is their count, and so the position of the one
  // appended next. With three columns and no id it is 3. The added column stays out of the layout,
  // so callers do not see it as a field.
  query->idColumn = static_cast<int>(found - selected.begin());
  if (found == selected.end()) query->sql << ", " << searched.IdColumn();
}

// What orders the rows by a field. An index gives that order at once, unless other programs have put texts behind the
// values that fit.
String OrderKey(const SearchedClass& searched, int position, const DateZone* dates) {
  const Field& field = searched.Info().fields[position];
  const Cell::Kind kind = CellKindOf(field.type);
  const bool isDay = field.type == FieldType::DateOnly, isNumber = kind == Cell::Int || kind == Cell::Real;
  // Only an index that begins with the field yields its order.
  const auto serves = [&](const Index& index) { return index.fields.front() == position; };
  if ((isDay || isNumber) && std::ranges::any_of(searched.Info().indexes, serves)) {
    const String column = searched.Column(position);
    // SQLite sorts numbers before texts, so misfits in a number column lie together at the end of
    // the index, and one probe finds them. For a day the bound is ':', the character after '9', so
    // that texts beginning with a digit stay below it.
    const String misfit = Format("SELECT 1 FROM %s WHERE %s >= '%s' LIMIT 1", QuoteName(searched.entry->tableName),
                                 column, isDay ? ":" : "");
    if (!searched.table->GetStore().QueryInteger(misfit)) return column;
  }
  // Without a fitting index, or with a misfit present, the rows are sorted by a computed key.
  return StoreKey(field, dates);
}

// Rows that the order leaves equal come by their ids, distinct ones by their values, so that pages fit together.
void AppendOrderAndPage(const SearchedClass& searched, const QueryFilter& filter, int columns, SqlText* sql) {
  const TableInfo& info = searched.Info();
  std::vector<OrderItem> items;
  if (!Trim(filter.orderBy).empty()) items = ParseOrderBy(filter.orderBy, info.fields);
  SqlText order;
  bool byId = false;
  for (const OrderItem& item : items) {
    order.Separate(", ") << OrderKey(searched, item.field, filter.dates.get()) << (item.descending ? " DESC" : "");
    // An order that already names the id needs no second tie-breaker.
    byId |= item.field == info.objectId;
  }
  if (filter.distinct) {
    // A bare number in ORDER BY means a result column to SQLite: two columns give "1, 2" after the
    // caller's own keys.
    for (int column = 1; column <= columns; ++column) order.Separate(", ") << std::to_string(column);
  } else if (searched.HasId() && !byId) {
    order.Separate(", ") << searched.IdColumn();
  }
  if (!order.IsEmpty()) *sql << " ORDER BY " << order;
  // A count of 100 becomes 101, so the reader can tell whether more follows. A negative count is
  // left alone, since -1 plus one would ask for 0 rows, and the largest count would overflow.
  const bool oneMore = filter.oneMore && filter.count >= 0 && filter.count < std::numeric_limits<int64_t>::max();
  AppendPage(filter.offset, filter.count + oneMore, sql);
}

// Whether the state is another than the plain table's, a search reads all of it, and few rows differ.
bool ScansNearlyPlainRows(const SearchedClass& searched, const QueryFilter& filter) {
  if (Seeks(filter) || searched.source.changed.empty()) return false;
  constexpr int64_t kFew = 1000, kShare = 20;
  Store& store = searched.table->GetStore();
  // A table of 100,000 rows allows 5,000 changed ones; one of 10,000 would allow 500 and gets the
  // minimum of 1,000.
  const int64_t most = std::max(kFew, store.Edits().GetRowCount(*searched.entry) / kShare);
  // Stops at one row beyond the bound, which is enough to say no, so a large set of changes is not
  // counted in full.
  return *store.QueryInteger("SELECT count(*) FROM (SELECT 1 FROM (" + searched.source.changed + ") LIMIT ?)",
                             most + 1) <= most;
}

// Counts in the plain table, and then those rows anew that may differ there.
void AppendCountByDifference(const SearchedClass& searched, const QueryFilter& filter, SqlText* sql) {
  SearchedClass plain = searched;
  // The same class, but read from its table as if no row differed.
  plain.source = {.name = QuoteName(searched.entry->tableName), .changed = {}, .target = {}};
  SqlText inPlain, inState;
  AppendCriteria(plain, filter, &inPlain);
  AppendCriteria(searched, filter, &inState);
  // If 100 rows match in the table, 2 of them are among the changed rows, and 1 changed row
  // matches in the state, the count is 100 - 2 + 1 = 99. Rows that are new in the state enter
  // through the last term, deleted ones leave through the second.
  const String changed = searched.IdColumn() + " IN (" + searched.source.changed + ")";
  *sql << "SELECT (SELECT count(*) FROM " << plain.source.name;
  if (!inPlain.IsEmpty()) *sql << " WHERE " << inPlain;
  *sql << ") - (SELECT count(*) FROM " << plain.source.name << " WHERE " << changed;
  if (!inPlain.IsEmpty()) *sql << " AND " << inPlain;
  *sql << ") + (SELECT count(*) FROM (SELECT 1 FROM " << searched.source.name << " WHERE " << changed;
  if (!inState.IsEmpty()) *sql << " AND " << inState;
  *sql << " LIMIT -1))";
}

std::vector<int64_t> ReadIds(const SearchedClass& searched, const QueryFilter& filter, bool paged) {
  if (!searched.HasId()) Fail(E_INVALIDARG, Format("%s has no object ids.", searched.entry->name));
  SqlText sql;
  sql << "SELECT " << searched.IdColumn();
  AppendRows(searched, filter, &sql);
  // Order and page are applied here, so the caller gets the ids of its page in their final order.
  if (paged) AppendOrderAndPage(searched, filter, 1, &sql);
  CachedStatement statement = sql.Prepare(searched.table->GetStore());
  std::vector<int64_t> ids;
  while (sql.Next(*statement)) ids.push_back(statement->Integer(0));
  return ids;
}

}  // namespace

ComPtr<ICursor> SearchRows(const SearchedClass& searched, const QueryFilter& filter, SearchKind kind) {
  const bool byId = searched.HasId() && !filter.distinct;
  // Distinct rows fail here too, as one of them may stand for several stored rows.
  if (kind == SearchKind::Update && !byId) Fail(E_INVALIDARG, "Rows without object id cannot be updated.");
  RowQuery query = SelectColumns(searched, filter);
  // The set of rows and their order are settled now by the ids. The remaining query finds a single
  // row by its id and needs neither criteria nor page.
  if (byId && kind != SearchKind::Recycling) {
    std::vector<int64_t> ids = ReadIds(searched, filter, true);
    const TableSource& source = searched.source;
    query.sql << " FROM "
              << (source.oneRow.empty() ? source.name + " WHERE " + searched.IdColumn() + " = ?" : source.oneRow);
    return OpenIdCursor(*searched.table, std::move(query), std::move(ids), kind == SearchKind::Update);
  }
  // Only recycling searches get here with ids; their rows come straight from the running
  // statement, so the id must be selected along with them.
  if (byId) SelectId(searched, &query);
  AppendRows(searched, filter, &query.sql);
  AppendOrderAndPage(searched, filter, query.layout->Count(), &query.sql);
  const auto open = kind == SearchKind::Recycling ? OpenRunningCursor : OpenCopiedCursor;
  return open(*searched.table, std::move(query));
}

int64_t ITable::Count(const QueryFilter& filter) {
  const SearchedClass searched(*this);
  SqlText sql;
  // Distinct rows can be counted only after their columns have been compared, so the whole query
  // goes inside.
  if (filter.distinct) {
    RowQuery rows = SelectColumns(searched, filter);
    AppendRows(searched, filter, &rows.sql);
    sql << "SELECT count(*) FROM (" << rows.sql << ")";
  } else if (ScansNearlyPlainRows(searched, filter)) {
    AppendCountByDifference(searched, filter, &sql);
  } else if (searched.source.changed.empty()) {
    AppendRows(searched, filter, &(sql << "SELECT count(*)"));
  } else {
    // Right under a count SQLite does not carry a list of ids into the parts of the source, and reads them all.
    AppendRows(searched, filter, &(sql << "SELECT count(*) FROM (SELECT 1"));
    // A limit of -1 is none to SQLite, but it keeps the inner query from being merged into the
    // count.
    sql << " LIMIT -1)";
  }
  CachedStatement statement = sql.Prepare(searched.table->GetStore());
  sql.Next(*statement);
  return statement->Integer(0);
}

// Without an order, which would make SQLite walk through each part of the source in that order.
bool ITable::HasMoreThan(int64_t rows, const QueryFilter& filter) {
  const SearchedClass searched(*this);
  SqlText sql;
  AppendRows(searched, filter, &(sql << "SELECT count(*) FROM (SELECT 1"));
  // Reads one row past the bound at most: for 1000 it stops at 1001, which already answers yes.
  AppendPage(0, rows + 1, &sql);
  sql << ")";
  CachedStatement statement = sql.Prepare(searched.table->GetStore());
  sql.Next(*statement);
  return statement->Integer(0) > rows;
}

void AppendScannedRows(const SearchedClass& searched, const QueryFilter& filter, SqlText* sql) {
  const bool seeksInState = Seeks(filter) && !searched.source.changed.empty();
  // Where neither shortcut pays, the rows are read from the source as in any search.
  if (!seeksInState && !ScansNearlyPlainRows(searched, filter)) return AppendRows(searched, filter, sql);
  String columns;
  for (const Field& field : searched.Info().fields) columns += (columns.empty() ? "" : ", ") + QuoteName(field.name);
  if (seeksInState) {
    // As under a count: right under an aggregate all images of the history would be read.
    AppendRows(searched, filter, &(*sql << " FROM (SELECT " << columns));
    *sql << " LIMIT -1)";
    return;
  }
  // Each row comes from one half only, hence UNION ALL. With 7 and 9 changed, the table gives all
  // rows but these, and the state gives 7 and 9 if it still has them. The columns are named
  // because the halves are joined by position.
  SearchedClass scanned = searched;
  scanned.source.name =
      Format("(SELECT %1 FROM %2 WHERE %3 NOT IN (%4) UNION ALL SELECT %1 FROM %5 WHERE %3 IN (%4))", columns,
             QuoteName(searched.entry->tableName), searched.IdColumn(), searched.source.changed, searched.source.name);
  AppendRows(scanned, filter, sql);
}

// The filter's order and page are not applied: these are all matching rows.
std::vector<int64_t> FindIds(const SearchedClass& searched, const QueryFilter& filter) {
  return ReadIds(searched, filter, false);
}

void SetOutputReference(const QueryFilter& filter, RowLayout* layout) {
  ISpatialReference* own = layout->entry->reference;
  if (layout->shape < 0 || !filter.outputReference || filter.outputReference.Get() == own) return;
  std::shared_ptr<const Projector> projector = Projector::Create(own, filter.outputReference);
  // A layout without projector therefore means that shapes are passed on as stored.
  if (!projector->MovesNothing()) layout->projector = std::move(projector);
}

SqlText Comparable(const ExpressionPtr& expression) {
  SqlText sql;
  if (expression->Type() != FieldType::TimestampOffset) return sql << expression;
  // COLLATE binds more tightly than the other operators; without the brackets it would hold only
  // for the last operand.
  return sql << "(" << expression << ") COLLATE kelvo_instant";
}

Field ResultField(const Fields& fields, const Expression& expression, std::string_view name) {
  const int plain = expression.PlainField();
  if (plain >= 0 && fields[plain].name == name) return fields[plain];
  // A renamed field keeps the other properties of its source, while a true expression starts from
  // an empty field.
  Field field = plain >= 0 ? fields[plain] : Field();
  field.name = field.alias = name;
  field.type = expression.Type();
  // A computed column cannot serve as the row's identity, so an object id under another name
  // becomes a plain BigInteger that is not editable.
  if (field.type == FieldType::OID) field.type = FieldType::BigInteger;
  if (field.type == FieldType::GlobalID) field.type = FieldType::GUID;
  field.editable = false;
  return field;
}

}  // namespace kelvo
