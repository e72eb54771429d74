/*
 * Turns groups, measures, a having clause, a condition on results, an order and a page into one
 * SELECT over a subquery, and opens a copied cursor on it. The inner SELECT computes groups and
 * measures as named columns; the outer one filters, sorts and pages by those names. Groups go in
 * first, then measures, then hidden columns for having and order, because GROUP BY names its
 * columns by position. m_columns holds everything the inner SELECT computes, m_layout just what
 * the caller sees. Without groups, a single row-wise measure turns all statistics into window
 * functions.
 */
#include <algorithm>

#include "geodatabase/store/cursors.h"
#include "geodatabase/store/outermost_shapes.h"
#include "geodatabase/store/search.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"
#include "sql/store_functions.h"

namespace kelvo {
namespace {

// What a statistic accepts: Ordered refuses blobs, Number lets integers and reals through, and
// Shape ignores the expression and reads the shape column of the class.
enum class Takes { Nothing, Anything, Ordered, Number, Shape };
// The type of the result: Same repeats the field of the argument, Sum is whole for integers and a
// double otherwise, Box is a polygon.
enum class Gives { Same, Whole, Fraction, Sum, Box };

struct MeasureKind {
  std::string_view name, function;
  Takes takes;
  Gives gives;
};

// "value" has no function, so AppendCall writes its argument in bare parentheses. "shapes" shares
// SQLite's count with "count" but takes the shape column instead of an expression.
constexpr MeasureKind kMeasureKinds[] = {
    {"value", "", Takes::Anything, Gives::Same},
    {"count", "count", Takes::Anything, Gives::Whole},
    {"sum", "sum", Takes::Number, Gives::Sum},
    {"min", "min", Takes::Ordered, Gives::Same},
    {"max", "max", Takes::Ordered, Gives::Same},
    {"avg", "avg", Takes::Number, Gives::Fraction},
    {"stddev", "kelvo_stddev", Takes::Number, Gives::Fraction},
    {"var", "kelvo_var", Takes::Number, Gives::Fraction},
    {"percentile", "kelvo_percentile", Takes::Number, Gives::Fraction},
    {"extent", "kelvo_extent", Takes::Shape, Gives::Box},
    {"readableExtent", "kelvo_readable_extent", Takes::Shape, Gives::Box},
    {"shapes", "count", Takes::Shape, Gives::Whole},
    {"rowNumber", "row_number", Takes::Nothing, Gives::Whole},
    {"rank", "rank", Takes::Nothing, Gives::Whole},
    {"denseRank", "dense_rank", Takes::Nothing, Gives::Whole},
};

constexpr std::string_view kIdAlias = "\"kelvo id\"";

// The name of a result within the statement: SQLite calls no column of a subquery "true" or "false".
Field Aliased(Field result) {
  // The layout keeps the name as asked for: a result "True" stands in the SQL as "kelvo True"
  // while its field is still named "True".
  if (EqualNoCase(result.name, "true") || EqualNoCase(result.name, "false")) result.name.insert(0, "kelvo ");
  return result;
}

const MeasureKind* FindKind(std::string_view name) {
  for (const MeasureKind& kind : kMeasureKinds) {
    if (EqualNoCase(kind.name, name)) return &kind;
  }
  return nullptr;
}

bool IsValue(const Measure& measure) { return EqualNoCase(measure.kind, "value"); }
bool IsPercentile(const Measure& measure) { return EqualNoCase(measure.kind, "percentile"); }

// Whether it gives a result for each row rather than for a group.
bool IsForEachRow(const Measure& measure) {
  // An unknown kind passes here without an error, since the constructor asks before AddMeasure can
  // report it.
  const MeasureKind* kind = FindKind(measure.kind);
  // The orderBy of a percentile gives its direction and no window, so a percentile with "DESC"
  // remains a statistic of a group.
  return IsValue(measure) || (kind && kind->takes == Takes::Nothing) || !Trim(measure.partitionBy).empty() ||
         (!Trim(measure.orderBy).empty() && !IsPercentile(measure));
}

// A measure with its argument read.
struct Call {
  const MeasureKind* kind = nullptr;
  // Null for a count of all rows, for shape statistics and for the ranking functions.
  ExpressionPtr argument;
  bool distinct = false;
};

// Builds SELECT results FROM (SELECT groups, measures FROM rows GROUP BY groups) WHERE … ORDER BY … LIMIT ….
class AnalysisQuery {
 public:
  // The query keeps references to all three arguments, so they must outlive the call of Build.
  AnalysisQuery(const SearchedClass& searched, const Analysis& what, const DateZonePtr& dates)
      : m_dates(dates),
        m_searched(searched),
        m_fields(searched.Info().fields),
        m_what(what),
        m_forEachRow(what.groupBy.empty() && std::any_of(what.measures.begin(), what.measures.end(), IsForEachRow)) {
    m_layout->entry = searched.entry;
    m_layout->ownFields.emplace();
  }

  RowQuery Build(const QueryFilter& filter) {
    for (const String& group : m_what.groupBy) AddGroup(group);
    // Counted in columns, not in entries of groupBy, because one entry can list several fields: an
    // entry "a, b" makes 2, and the statement gets GROUP BY 1, 2. It has to be read before the
    // measures join the layout.
    const int groups = m_layout->Count();
    for (const Measure& measure : m_what.measures) AddMeasure(measure);
    if (m_layout->Count() == 0) Fail(E_INVALIDARG, "The analysis asks for nothing.");
    SqlText conditions, order;
    AddHaving(&conditions);
    AddResultCondition(&conditions);
    AddOrder(filter.distinct, groups, &order);
    // Rows that tie on every sort key could change places between two pages, so the object id
    // decides last. Distinct rows have no single id, and AddOrder sorts those by all their results
    // instead.
    if (m_forEachRow && !filter.distinct && m_searched.HasId()) {
      m_columns << ", " << m_searched.IdColumn() << " AS " << kIdAlias;
      order.Separate(", ") << kIdAlias;
    }

    SqlText sql, results;
    // Listing the results by name leaves out the hidden columns that serve only the condition and
    // the order.
    for (const Field& field : Results()) results.Separate(", ") << QuoteName(Aliased(field).name);
    sql << (filter.distinct ? "SELECT DISTINCT " : "SELECT ") << results << " FROM (SELECT " << m_columns;
    ReadsOutermostOnly(filter) ? AppendOutermostRows(m_searched.table->GetStore(), *m_searched.entry, &sql)
                               : AppendScannedRows(m_searched, filter, &sql);
    for (int group = 1; group <= groups; ++group) sql << (group == 1 ? " GROUP BY " : ", ") << std::to_string(group);
    sql << ")";
    if (!conditions.IsEmpty()) sql << " WHERE " << conditions;
    if (!order.IsEmpty()) sql << " ORDER BY " << order;
    AppendPage(m_what.offset, m_what.count, &sql);
    SetOutputReference(filter, m_layout.get());
    return {.layout = m_layout, .sql = std::move(sql), .dates = m_dates};
  }

 private:
  const Fields& Results() const { return m_layout->GetFields(); }

  // The extent of all rows needs a few of them.
  bool ReadsOutermostOnly(const QueryFilter& filter) const {
    // A count over the few outermost rows would be too small, so every measure has to be an
    // extent; readableExtent does not count as one and scans the rows. An empty list of measures
    // also satisfies all_of, but Build has refused it by now if there are no groups.
    const auto isExtent = [](const Measure& measure) { return EqualNoCase(measure.kind, "extent"); };
    const TableInfo& info = m_searched.Info();
    return m_what.groupBy.empty() && Trim(m_what.having).empty() && !HasCriterion(filter) &&
           m_searched.source.changed.empty() && std::ranges::all_of(m_what.measures, isExtent) && info.shape >= 0 &&
           info.fields[info.shape].geometryType != GeometryType::Any;
  }

  void AddResult(Field field, const SqlText& value) {
    // SQLite compares column names without regard to case, so "Area" beside "area" would be
    // ambiguous to the outer SELECT.
    for (const Field& other : Results()) {
      if (!EqualNoCase(other.name, field.name)) continue;
      Fail(E_INVALIDARG, Format("Two columns of the result are named '%s'.", field.name));
    }
    // SQLite reads a statement up to the first null character, so such a name would cut the SQL
    // short.
    if (field.name.find('\0') != String::npos) Fail(E_INVALIDARG, "A column's name holds a null character.");
    m_columns.Separate(", ") << value << " AS " << QuoteName(Aliased(field).name);
    m_layout->Add(std::move(field), -1);
  }

  // A field, `expression AS name`, or an expression, which is named by its text.
  void AddGroup(std::string_view text) {
    std::vector<SelectItem> items;
    // A text that is no field list is no error yet: the failure is dropped and the whole text is
    // tried as one expression, whose own failure does reach the caller.
    try {
      if (!Trim(text).empty()) items = ParseFieldList(text, m_fields);
    } catch (const SqlError&) {
    }
    if (items.empty()) items = {{String(Trim(text)), ParseSql(text, SqlKind::Expression, m_fields)}};
    for (const SelectItem& item : items) {
      AddResult(ResultField(m_fields, *item.expression, item.name), Comparable(InZone(item.expression, m_dates)));
    }
  }

  void ReadArgument(const Measure& measure, Call* call) const {
    constexpr std::string_view kDistinct = "DISTINCT ";
    std::string_view text = Trim(measure.expression);
    // For ranks and shape statistics whatever stands in measure.expression is ignored.
    if (call->kind->takes == Takes::Nothing || call->kind->takes == Takes::Shape) return;
    // Empty text or "*" counts rows, an expression counts its values that are not NULL. "distinct
    // owner" sets the flag and leaves "owner" to be parsed; for other kinds the word goes to the
    // parser with the rest.
    if (call->kind->name == "count") {
      if (text.empty() || text == "*") return;
      call->distinct = StartsWithNoCase(text, kDistinct);
      if (call->distinct) text.remove_prefix(kDistinct.size());
    }
    call->argument = ParseSql(text, SqlKind::Expression, m_fields);
  }

  // Up to the closing parenthesis.
  void AppendCall(const Call& call, SqlText* sql) const {
    *sql << call.kind->function << (call.distinct ? "(DISTINCT " : "(");
    // Given the bare shape column, count leaves out rows without a shape, as it skips NULL. The
    // box functions also get the object id, or -1 where the class has none, and the class name.
    if (call.kind->takes == Takes::Shape) {
      if (m_searched.Info().shape < 0) Fail(E_INVALIDARG, "A table without shapes has no extent.");
      *sql << m_searched.Column(m_searched.Info().shape);
      // For the words about one that cannot be read.
      if (call.kind->gives == Gives::Box) {
        *sql << ", " << (m_searched.HasId() ? m_searched.IdColumn() : "-1") << ", "
             << Cell::OfText(m_searched.entry->name);
      }
    } else if (call.argument) {
      const Cell::Kind given = CellKindOf(call.argument->Type());
      if (call.kind->takes == Takes::Number && given != Cell::Int && given != Cell::Real) {
        Fail(E_INVALID_SQL, Format("%s needs numbers, not %s.", call.kind->name, call.argument->Text()));
      }
      if (call.kind->takes == Takes::Ordered && given == Cell::Blob) {
        Fail(E_INVALID_SQL, Format("%s has no values to compare for %s.", call.argument->Text(), call.kind->name));
      }
      // Of a column that may hold anything, what is counted as numbers takes the numbers. The forms of a 32-bit number
      // matter only where numbers are told apart.
      const int plain = call.argument->PlainField();
      const bool isMixed = plain >= 0 && m_fields[plain].isLoose && call.kind->takes != Takes::Anything;
      const bool isSingle = plain >= 0 && m_fields[plain].type == FieldType::Single && !call.distinct;
      // SQLite sorts every number before every text, so the comparison lets a 7 pass, and what
      // fails it becomes NULL, which aggregates skip.
      if (isSingle || (isMixed && given != Cell::Text && given != Cell::Date)) {
        *sql << Format("iif(%1 < '', %1, NULL)", m_searched.Column(plain));
      } else {
        *sql << Comparable(InZone(call.argument, m_dates));
      }
    }
  }

  Field FieldOf(const Call& call, std::string_view name) const {
    if (call.kind->gives == Gives::Same) {
      Field field = ResultField(m_fields, *call.argument, name);
      // The least or greatest of no values is NULL, even where the field itself allows none.
      field.nullable = true;
      return field;
    }
    Field field;
    field.name = field.alias = name;
    field.editable = false;
    // A sum of integers stays whole, whereas their average is a double. The argument is not null
    // for a sum, because ReadArgument parses one for each kind that takes numbers.
    const bool isWhole = call.kind->gives == Gives::Whole ||
                         (call.kind->gives == Gives::Sum && CellKindOf(call.argument->Type()) == Cell::Int);
    field.type = isWhole ? FieldType::BigInteger : FieldType::Double;
    if (call.kind->gives == Gives::Box) {
      field.type = FieldType::Geometry;
      field.geometryType = GeometryType::Polygon;
    }
    return field;
  }

  // Without a given name, the average of a field height is "avg_height", and a plain value of it
  // is "height". An average of an expression that would be the third result is "avg_3", after its
  // position.
  String NameOf(const Measure& measure, const Call& call) const {
    if (!measure.name.empty()) return measure.name;
    const int plain = call.argument ? call.argument->PlainField() : -1;
    if (plain < 0) return Format("%s_%d", call.kind->name, m_layout->Count() + 1);
    return IsValue(measure) ? m_fields[plain].name : Format("%s_%s", call.kind->name, m_fields[plain].name);
  }

  static void AppendPercentile(const Measure& measure, SqlText* sql) {
    // Written as a negation so that NaN is refused too, since every comparison with it is false.
    if (!(measure.value >= 0 && measure.value <= 1)) Fail(E_INVALIDARG, "A percentile lies between 0 and 1.");
    // Only the last word counts: "height DESC" and "DESC" both sort downwards, anything else
    // upwards.
    const std::vector<String> words = Split(measure.orderBy, " \t\r\n");
    const bool descending = !words.empty() && EqualNoCase(words.back(), "DESC");
    *sql << ", " << Cell::OfReal(measure.value) << (measure.discrete ? ", 1" : ", 0") << (descending ? ", 1" : ", 0");
  }

  void AppendKeys(std::string_view words, std::string_view list, bool directed, SqlText* sql) const {
    std::vector<OrderItem> items;
    if (!Trim(list).empty()) items = ParseOrderBy(list, m_fields);
    // The opening words are spent on the first key and replaced by a comma, so a blank list writes
    // nothing and leaves OVER () to span all rows. Partitions have no direction, hence `directed`.
    for (const OrderItem& item : items) {
      *sql << std::exchange(words, ", ") << StoreKey(m_fields[item.field], m_dates.get())
           << (directed && item.descending ? " DESC" : "");
    }
  }

  void AddMeasure(const Measure& measure) {
    Call call;
    call.kind = FindKind(measure.kind);
    if (!call.kind) Fail(E_INVALIDARG, Format("There is no statistic '%s'.", measure.kind));
    ReadArgument(measure, &call);
    SqlText value;
    AppendCall(call, &value);
    // AppendCall leaves the parenthesis open for this: a continuous, ascending median adds ", 0.5,
    // 0, 0".
    if (IsPercentile(measure)) AppendPercentile(measure, &value);
    value << ")";
    // SQLite allows no DISTINCT in a window function, and among groups a window is refused. A
    // value is exempt: beside groups it is a bare column, for which SQLite takes some row of the
    // group.
    if (!IsValue(measure) && (m_forEachRow ? call.distinct : IsForEachRow(measure))) {
      Fail(E_INVALIDARG, "Partitions go neither with groups nor with a distinct count.");
    }
    // Beside a value, a plain sum thus becomes a sum OVER () and repeats the total in each row.
    if (m_forEachRow && !IsValue(measure)) {
      value << " OVER (";
      AppendKeys("PARTITION BY ", measure.partitionBy, false, &value);
      // The direction of a percentile is already among its arguments.
      if (!IsPercentile(measure)) AppendKeys(" ORDER BY ", measure.orderBy, true, &value);
      value << ")";
    }
    AddResult(FieldOf(call, NameOf(measure, call)), value);
  }

  void AddHaving(SqlText* conditions) {
    if (Trim(m_what.having).empty()) return;
    const Having having = ParseHaving(m_what.having, m_fields, Results());
    // Results may still be compared in a having clause without groups, but an aggregate within it
    // would have nothing to run over.
    if (m_forEachRow && !having.aggregates.empty()) Fail(E_INVALID_SQL, "A having clause needs groups.");
    // Each aggregate becomes a hidden inner column, so that the outer WHERE can test it by name. A
    // comma may lead, because Build has made sure of at least one result.
    for (const Aggregate& aggregate : having.aggregates) {
      m_columns << ", ";
      AppendCall({FindKind(aggregate.kind), aggregate.argument, aggregate.distinct}, &m_columns);
      m_columns << ") AS " << QuoteName(aggregate.result.name);
    }
    if (having.condition) *conditions << InZone(having.condition, m_dates);
  }

  void AddResultCondition(SqlText* conditions) const {
    // Parsed against the results, so it can name only those and not other fields of the class.
    const ExpressionPtr condition = ParseSql(m_what.resultWhere, SqlKind::Where, Results());
    if (condition) conditions->Separate(" AND ") << InZone(condition, m_dates);
  }

  // Rows may stand in the order of fields that the result leaves out.
  Fields OrderableFields(bool distinct) const {
    // Results come first: AddOrder takes any position below their count for a result, and a result
    // hides the class field of the same name.
    Fields fields = Results();
    for (const Field& field : m_fields) {
      // A group or a distinct row stands for many rows, which have no one value of a field left
      // out.
      if (m_forEachRow && !distinct && fields.Find(field.name) < 0) fields.Add(field);
    }
    return fields;
  }

  // The first columns tell groups and distinct rows apart, so that pages fit together.
  void AddOrder(bool distinct, int groups, SqlText* order) {
    const int results = Results().Count();
    if (!Trim(m_what.orderBy).empty()) {
      const Fields fields = OrderableFields(distinct);
      for (const OrderItem& item : ParseOrderBy(m_what.orderBy, fields)) {
        String key = StoreKey(Aliased(fields[item.field]));
        // A class field outside the results needs a hidden inner column: with 3 results, position
        // 5 is sorted by as "kelvo order 5".
        if (item.field >= results) {
          key = Format("\"kelvo order %d\"", item.field);
          m_columns << ", " << StoreKey(fields[item.field], m_dates.get()) << " AS " << key;
        }
        order->Separate(", ") << key << (item.descending ? " DESC" : "");
      }
    }
    // For single rows `groups` is 0 and nothing is added here; the id from Build breaks their
    // ties.
    for (int key = 0; key < (distinct ? results : groups); ++key)
      order->Separate(", ") << StoreKey(Aliased(Results()[key]));
  }

  const DateZonePtr& m_dates;
  const SearchedClass& m_searched;
  const Fields& m_fields;
  const Analysis& m_what;
  bool m_forEachRow;
  // Shared with the RowQuery that Build returns and filled as Build runs, so one object serves for
  // one Build.
  std::shared_ptr<RowLayout> m_layout = std::make_shared<RowLayout>();
  // Columns of the inner SELECT: the results in the order of the layout, then the hidden ones.
  SqlText m_columns;
};

}  // namespace

ComPtr<ICursor> ITable::Analyse(const Analysis& what, const QueryFilter& filter) {
  // The temporary SearchedClass lives until the whole expression ends, so the references kept by
  // the query hold while Build runs.
  return OpenCopiedCursor(*this, AnalysisQuery(SearchedClass(*this), what, filter.dates).Build(filter));
}

}  // namespace kelvo
