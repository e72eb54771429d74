/*
 * Writes the criteria of a filter as SQL conditions on a searched class, joined by AND, and puts
 * FROM, WHERE and LIMIT round them. What SQL cannot decide goes into the statement as a test
 * object for kelvo_test, together with the shape column and the object id. A search by place first
 * narrows the rows by the spatial index, where that pays, and then tests the shape of each row
 * left. The rows found by the index also serve the text criteria.
 */
#include "geodatabase/store/criteria.h"

#include <sqlite3.h>

#include "geodatabase/store/class_edits.h"
#include "geodatabase/store/row_checks.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"
#include "geometry/overlay.h"
#include "geometry/stored.h"
#include "sql/conversions.h"
#include "sql/store_functions.h"

namespace kelvo {
namespace {

// Its columns are the shape and the object id.
class ShapeTest : public RowTest {
 public:
  explicit ShapeTest(const SearchedClass& searched) : m_entry(searched.entry) {}

  bool Passes(std::span<sqlite3_value*> columns) final {
    // A row without a stored shape matches no place and no type.
    if (sqlite3_value_type(columns[0]) != SQLITE_BLOB) return false;
    try {
      return Matches(BytesOf(columns[0]));
    } catch (const HResultError& failure) {
      // Names the class and the row whose shape is malformed, with -1 as the id where the class
      // has none. Other failures pass on unchanged.
      if (failure.code == E_INVALID_GEOMETRY) FailStoredShape(m_entry->name, sqlite3_value_int64(columns[1]));
      throw;
    }
  }

 private:
  virtual bool Matches(std::string_view stored) = 0;

  // The test goes into the SQL text and may outlive the SearchedClass, so it holds the entry
  // itself.
  DatasetEntryPtr m_entry;
};

class PlaceTest final : public ShapeTest {
 public:
  PlaceTest(const SearchedClass& searched, const QueryFilter& filter, const Envelope& extent)
      : ShapeTest(searched), m_test(*filter.geometry, filter.relation, extent) {}

  const Envelope& Bounds() const { return m_test.Bounds(); }

 private:
  bool Matches(std::string_view stored) override { return m_test.Matches(stored); }

  SpatialTest m_test;
};

class TypeTest final : public ShapeTest {
 public:
  TypeTest(const SearchedClass& searched, GeometryType type) : ShapeTest(searched), m_type(type) {}

 private:
  bool Matches(std::string_view stored) override {
    ReadStored(stored, nullptr, &m_shape);
    return m_shape.type == m_type;
  }

  GeometryType m_type;
  // Filled anew by each Matches, so one test must not run on two threads at once.
  Shape m_shape;
};

void AppendShapeTest(const SearchedClass& searched, std::shared_ptr<RowTest> test, SqlText* sql) {
  *sql << "kelvo_test(" << std::move(test) << ", " << searched.Column(searched.Info().shape) << ", "
       << (searched.HasId() ? searched.IdColumn() : "-1") << ")";
}

// Two boxes meet where each begins before the other ends, borders included: a search from 0 to 10
// finds a row from 10 to 12, since 10 <= 10 and 12 >= 0.
void AppendIndexed(std::string_view index, const Envelope& box, SqlText* sql) {
  *sql << "SELECT id FROM " << index << " WHERE minx <= " << Cell::OfReal(box.xMax)
       << " AND maxx >= " << Cell::OfReal(box.xMin) << " AND miny <= " << Cell::OfReal(box.yMax)
       << " AND maxy >= " << Cell::OfReal(box.yMin);
}

// The class's index knows the plain table alone. A branch has one for its own rows; what DEFAULT has changed since is
// tested in one pass. Unless materialized, SQLite would search again for each part of the source.
void AppendIndexLookup(const SearchedClass& searched, const std::shared_ptr<PlaceTest>& test, SqlText* sql) {
  const TableSource& source = searched.source;
  *sql << searched.IdColumn() << " IN (" << (source.images.empty() ? "" : "WITH kelvo_near AS MATERIALIZED (");
  AppendIndexed(source.index.empty() ? QuoteName(searched.entry->spatialIndex) : source.index, test->Bounds(), sql);
  // An id that comes up twice does no harm, as the list only feeds an IN.
  if (!source.imageBoxes.empty()) AppendIndexed(source.imageBoxes, test->Bounds(), &(*sql << " UNION ALL "));
  if (!source.images.empty()) {
    *sql << " UNION ALL SELECT " << searched.IdColumn() << " FROM " << source.images << " WHERE ";
    AppendShapeTest(searched, test, sql);
    *sql << ") SELECT * FROM kelvo_near";
  }
  *sql << ") AND ";
}

// `near` selects the rows that the index gives, where it is used.
void AppendPlace(const SearchedClass& searched, const QueryFilter& filter, SqlText* near, SqlText* sql) {
  if (searched.Info().shape < 0) Fail(E_INVALIDARG, Format("%s has no shapes to search by.", searched.entry->name));
  const Envelope extent = searched.table->GetStore().Edits().GetRecordedExtent(*searched.entry);
  auto test = std::make_shared<PlaceTest>(searched, filter, extent);
  // Empty bounds can meet no shape, so the condition is plainly false and `near` stays empty.
  if (test->Bounds().IsEmpty()) {
    *sql << "0";
    return;
  }
  // Where the index would give every row, it is quicker to read them in their order.
  if (!searched.entry->spatialIndex.empty() && searched.HasId() && !filter.ids && !test->Bounds().Contains(extent)) {
    AppendIndexed(QuoteName(searched.entry->spatialIndex), test->Bounds(), near);
    AppendIndexLookup(searched, test, sql);
  }
  // Boxes can meet where the shapes do not, so the index only proposes rows and this test decides.
  // The lookup has ended in AND for it.
  AppendShapeTest(searched, std::move(test), sql);
}

void AppendIds(const SearchedClass& searched, const IdSet& ids, SqlText* sql) {
  if (!searched.HasId()) Fail(E_INVALIDARG, Format("%s has no object ids.", searched.entry->name));
  if (ids.Count() == 1) {
    *sql << searched.IdColumn() << " = " << Cell::OfInt(*ids.begin());
  } else {
    *sql << searched.IdColumn() << " IN " << ValueList{.numbers = {ids.begin(), ids.end()}, .texts = {}};
  }
}

// Fractions and dates are stored in several forms, which only an expression compares rightly.
void AppendKeysAsCondition(const Fields& fields, const Field& field, std::span<const String> keys, SqlText* sql) {
  std::vector<String> literals;
  for (const String& key : keys) {
    // A key that yields no literal of the field's type is left out. If none remains, the condition
    // becomes 1 = 0, since dropping it would let all rows through.
    if (auto literal = Literal(key, field.type)) literals.push_back(*std::move(literal));
  }
  const String text = literals.empty() ? "1 = 0" : QuoteName(field.name) + " IN (" + Join(literals, ", ") + ")";
  *sql << ParseSql(text, SqlKind::Where, fields);
}

// A key that is no value of the field's type is in no row.
void AppendKeys(const SearchedClass& searched, const QueryFilter& filter, SqlText* sql) {
  const Fields& fields = searched.Info().fields;
  const int position = fields.Find(filter.keyField);
  if (position < 0) {
    Fail(E_NO_SUCH_FIELD, Format("%s has no field '%s'.", searched.entry->name, filter.keyField));
  }
  const FieldType type = fields[position].type;
  const bool isText = type == FieldType::String || type == FieldType::GUID || type == FieldType::GlobalID;
  // Texts and integers are compared directly as stored values; every other type takes the way
  // through a parsed expression.
  if (!isText && CellKindOf(type) != Cell::Int)
    return AppendKeysAsCondition(fields, fields[position], filter.keys, sql);
  ValueList list;
  String memory;
  for (const String& key : filter.keys) {
    // On an integer field the keys "7" and "abc" leave only 7, and the condition becomes an
    // equality.
    const std::optional<Cell> cell = VariantToCell(key, type, &memory);
    if (cell && cell->kind == Cell::Text) list.texts.emplace_back(cell->View());
    if (cell && cell->kind == Cell::Int) list.numbers.push_back(cell->i);
  }
  // One key leaves the rows in the order of the index, so that a page ends the search.
  *sql << (isText ? StoreKey(fields[position]) : searched.Column(position));
  if (list.numbers.size() + list.texts.size() != 1) {
    *sql << " IN " << std::move(list);
  } else if (list.texts.empty()) {
    *sql << " = " << Cell::OfInt(list.numbers[0]);
  } else {
    (*sql << " = ").AddText(list.texts[0]);
  }
}

// Only a column open to any type needs a look at each shape, and a filter for Any or None asks for
// no test.
bool SelectsOneType(const TableInfo& info, GeometryType type) {
  return info.shape >= 0 && info.fields[info.shape].geometryType == GeometryType::Any && type != GeometryType::Any &&
         type != GeometryType::None;
}

}  // namespace

SearchedClass::SearchedClass(ITable& table) : SearchedClass(table, table.GetSource()) {}

SearchedClass::SearchedClass(ITable& table, TableSource source)
    : table(&table), entry(table.Entry()), source(std::move(source)) {}

void AppendCriteria(const SearchedClass& searched, const QueryFilter& filter, SqlText* where) {
  // Call it only when a condition surely follows, because it writes the AND at once.
  const auto next = [&] { return &where->Separate(" AND "); };
  for (const ExpressionPtr& test : filter.where.Read(searched.Info().fields)) *next() << test;
  if (filter.ids) AppendIds(searched, *filter.ids, next());
  if (!filter.keyField.empty() || !filter.keys.empty()) AppendKeys(searched, filter, next());
  // Place is worked out before the text criteria, which take the rows in `near`, but written after
  // them. An empty `near` means that the index was not used, and they get null.
  SqlText place, near;
  if (filter.geometry) AppendPlace(searched, filter, &near, &place);
  for (const TextSearch& search : filter.text) {
    AppendTextCriterion(searched, search, near.IsEmpty() ? nullptr : &near, next());
  }
  if (filter.geometry) *next() << place;
  if (SelectsOneType(searched.Info(), filter.geometryType)) {
    AppendShapeTest(searched, std::make_shared<TypeTest>(searched, filter.geometryType), next());
  }
}

void AppendRows(const SearchedClass& searched, const QueryFilter& filter, SqlText* sql) {
  SqlText where;
  AppendCriteria(searched, filter, &where);
  *sql << " FROM " << searched.source.name;
  if (!where.IsEmpty()) *sql << " WHERE " << where;
}

void AppendPage(int64_t offset, int64_t count, SqlText* sql) {
  // SQLite knows no OFFSET without a LIMIT and takes a negative limit for none: offset 20 with
  // count -1 gives LIMIT -1 OFFSET 20. A count of 0 gives no rows.
  if (offset > 0 || count >= 0) *sql << " LIMIT " << Cell::OfInt(count) << " OFFSET " << Cell::OfInt(offset);
}

// Keys travel as text, and AppendKeys turns them back into values of the field's type. A cell of
// another kind, such as NULL, adds no key, but the named field keeps the criterion in force.
QueryFilter WithKey(std::string_view field, const Cell& key) {
  QueryFilter filter;
  filter.keyField = field;
  if (key.kind == Cell::Text) filter.keys.emplace_back(key.View());
  if (key.kind == Cell::Int) filter.keys.push_back(std::to_string(key.i));
  if (key.kind == Cell::Real) filter.keys.push_back(Variant(key.r).AsText());
  if (key.kind == Cell::Date) filter.keys.push_back(DateText(ToDate(key.i)));
  return filter;
}

}  // namespace kelvo
