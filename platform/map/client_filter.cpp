/*
 * Turns what a client asks of a layer's rows into a filter for its table. ReadClientFilter parses
 * the conditions against the published fields, joins them with the restriction and the time
 * clause, and then rewrites columns, order, key field and text searches in terms of published
 * fields. Column lists are tried as plain names before they are parsed as SQL, orders the other
 * way round, so that names SQL would misread still work without quotes. A request that cannot be
 * understood ends in an exception.
 */
#include "map/client_filter.h"

#include <algorithm>

#include "base/request_errors.h"
#include "base/text.h"
#include "geodatabase/dates.h"

namespace kelvo {
namespace {

// Spells the name as its field has it. False for one that is not published.
bool FindFieldName(const Fields& published, String* name) {
  const int position = published.Find(*name);
  if (position >= 0) *name = published[position].name;
  return position >= 0;
}

// False when it names a field that is not published or has no index, or finds none that has one.
bool FindSearchedFields(const TableInfo& table, const Fields& published, TextSearch* search) {
  // The index may hold fields that the map hides, so "all indexed fields" is spelt out.
  const bool wantsIndexed = search->fields.empty() || std::erase(search->fields, "*") > 0;
  const auto isIndexed = [&](std::string_view name) {
    return std::ranges::any_of(table.fullText, [&](int field) { return table.fields[field].name == name; });
  };
  for (String& name : search->fields) {
    // FindFieldName has to run first: it respells the name, and isIndexed compares exact
    // spellings.
    if (!FindFieldName(published, &name) || !isIndexed(name)) return false;
  }
  for (const int indexed : wantsIndexed ? table.fullText : std::vector<int>()) {
    const String& name = table.fields[indexed].name;
    const int found = published.Find(name);
    // Find accepts other spellings too, so only a published field named exactly like the indexed
    // one is added.
    if (found >= 0 && published[found].name == name) search->fields.push_back(name);
  }
  return !search->fields.empty();
}

void ReadTextSearch(const ClientScope& scope, TextSearch* search) {
  search->condition = ReadClientCondition(search->condition, scope.published, scope.user);
  search->condition.SetDates(scope.dates);
  const TableInfoPtr info = scope.table->Info();
  // A condition takes precedence: the fields are resolved only when it is empty. A table without a
  // full-text index is refused either way.
  if (info->fullText.empty() || (search->condition.IsEmpty() && !FindSearchedFields(*info, scope.published, search)))
    Fail(RefuseParameter(E_PARAMETER_VALUE, "fullText"));
}

// Compares the whole name without regard to case. The pointer goes into `fields` and is valid no
// longer than they are; null when nothing matches.
const Field* FindNamed(const Fields& fields, std::string_view name) {
  const auto isNamed = [&](const Field& field) { return EqualNoCase(field.name, name); };
  const auto field = std::ranges::find_if(fields, isNamed);
  return field == fields.end() ? nullptr : &*field;
}

// Where a name is that of a field as it stands.
String QuoteOrderNames(std::string_view order, const Fields& fields) {
  std::vector<String> items = Split(order, ",", false, false);
  for (String& item : items) {
    std::string_view name = Trim(item), direction;
    for (const std::string_view word : {" ASC", " DESC"}) {
      // The word keeps its leading space, so its length can be cut off as it is: "size DESC" less
      // 5 characters is "size", and " DESC" is appended again after the quoted name.
      if (EndsWithNoCase(name, word)) direction = word;
    }
    name = Trim(name.substr(0, name.size() - direction.size()));
    if (FindNamed(fields, name)) item = QuoteName(name).append(direction);
  }
  return Join(items, ",");
}

std::vector<String> QuoteSelectItems(std::string_view list, const ClientScope& scope) {
  std::vector<String> columns;
  for (const SelectItem& item : ParseFieldList(BindUser(list, scope.user), scope.published)) {
    const int plain = item.expression->PlainField();
    // A field under its own name needs no alias; a renamed field or an expression is written out
    // with AS.
    const bool isField = plain >= 0 && scope.published[plain].name == item.name;
    columns.push_back((isField ? "" : item.expression->Text() + " AS ") + QuoteName(item.name));
  }
  return columns;
}

String ReadSubFields(const ClientScope& scope, std::string_view list) {
  std::vector<String> columns;
  list = Trim(list);
  // A star is spelt out as the published fields, since the table would take it for all of its
  // columns. Plain names are tried before SQL: "a-b" is the field of that name if there is one,
  // else a subtraction.
  if (list.empty() || list == "*") {
    for (const Field& field : scope.published) columns.push_back(QuoteName(field.name));
  } else if (auto names = QuoteFieldNames(list, scope.published)) {
    columns = *std::move(names);
  } else {
    columns = QuoteSelectItems(list, scope);
  }
  // No names at all would mean every column.
  if (columns.empty()) Fail(E_INVALID_SQL);
  return Join(columns, ",");
}

}  // namespace

QueryFilter ReadClientFilter(const ClientScope& scope, const Condition& definition, QueryFilter filter) {
  Condition ofRequest = ReadClientCondition(definition, scope.published, scope.user);
  Condition where = ReadClientCondition(filter.where, scope.published, scope.user);
  String time;
  if (filter.time) {
    ThrowIfFailed(TimeClause(filter.time, scope.table, scope.dates, scope.startField, scope.endField,
                             filter.timeRelation, &time));
  }
  // The restriction goes in as it is, without being read against the published fields. All parts
  // are joined by And, so what the client says can only narrow it.
  filter.where = And(And(scope.restriction, std::move(ofRequest)), And(time, std::move(where)));
  filter.where.SetDates(scope.dates);
  filter.dates = scope.dates;

  filter.subFields = ReadSubFields(scope, filter.subFields);
  if (!Trim(filter.orderBy).empty()) filter.orderBy = ReadClientOrder(filter.orderBy, scope.published);
  const bool hasKeys = !filter.keyField.empty() || !filter.keys.empty();
  // Keys that come without a field name get here too, since either half requires a published key
  // field.
  if (hasKeys && !FindFieldName(scope.published, &filter.keyField))
    Fail(E_NO_SUCH_FIELD, Format("The field '%s' is not published.", filter.keyField));
  for (TextSearch& search : filter.text) ReadTextSearch(scope, &search);
  return filter;
}

Condition ReadClientCondition(const Condition& said, const Fields& published, std::string_view user) {
  Condition all;
  for (const Condition::Part& part : said.Parts()) {
    ExpressionPtr tree = part.tree;
    // A tree that fits the published fields is kept; any other is turned back into text and parsed
    // against them.
    if (!tree || !tree->Fits(published)) {
      tree = ParseSql(BindUser(tree ? tree->Text() : part.text, user), SqlKind::Where, published);
    }
    all = And(std::move(all), std::move(tree));
  }
  return all;
}

// Cuts one item off the front in each round. In "a,b",c the quoted piece moves `end` to 5, so the
// search for a comma starts behind it and the first name is a,b. Empty items are dropped, so a,,b
// gives two names.
std::vector<String> SplitFieldList(std::string_view list) {
  std::vector<String> names;
  while (!(list = Trim(list)).empty()) {
    size_t end = 0;
    // A doubled quote reads as the end of one quoted piece and the start of the next.
    while (end < list.size() && list[end] == '"') end = std::min(list.find('"', end + 1), list.size() - 1) + 1;
    const size_t comma = std::min(list.find(',', end), list.size());
    const std::string_view item = Trim(list.substr(0, comma));
    // The quotes must span the whole item. A lone quote, which leaves `end` at 1, is no quoted
    // name and is taken as it stands.
    if (end >= 2 && item.size() == end && item.ends_with('"')) {
      names.push_back(Replace(item.substr(1, end - 2), "\"\"", "\""));
    } else if (!item.empty()) {
      names.emplace_back(item);
    }
    list.remove_prefix(std::min(comma + 1, list.size()));
  }
  return names;
}

std::optional<std::vector<String>> QuoteFieldNames(std::string_view list, const Fields& fields) {
  std::vector<String> names = SplitFieldList(list);
  for (String& name : names) {
    const Field* field = FindNamed(fields, name);
    if (!field) return std::nullopt;
    name = QuoteName(field->name);
  }
  // A list without any name, such as a single comma, gives none as well, which sends ReadSubFields
  // on to the SQL parser.
  return names.empty() ? std::nullopt : std::optional(std::move(names));
}

// The order is first read as SQL. Only when that throws SqlError are the field names put in quotes
// for a second reading, whose error reaches the caller.
String ReadClientOrder(std::string_view order, const Fields& fields) {
  try {
    return CleanOrderBy(order, fields);
  } catch (const SqlError&) {
    return CleanOrderBy(QuoteOrderNames(order, fields), fields);
  }
}

}  // namespace kelvo
