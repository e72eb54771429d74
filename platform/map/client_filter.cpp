#include "map/client_filter.h"

#include <algorithm>

#include "base/request_errors.h"
#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/time_transformer.h"

namespace kelvo {
namespace {

HRESULT CheckFieldName(const Fields& published, String* name) {
  const int position = published.Find(*name);
  if (position < 0) return Refuse(E_NO_SUCH_FIELD, Format("The field '%s' is not published.", *name));
  *name = published[position].name;
  return S_OK;
}

HRESULT CheckSearchedFields(const TableInfo& table, const Fields& published, TextSearch* search) {
  // The index may hold fields that the map hides, so "all indexed fields" is spelt out.
  const bool wantsIndexed = search->fields.empty() || std::erase(search->fields, "*") > 0;
  for (String& name : search->fields) RETURN_IF_FAILED(CheckFieldName(published, &name));
  for (const int indexed : wantsIndexed ? table.fullText : std::vector<int>()) {
    const String& name = table.fields[indexed].name;
    const int found = published.Find(name);
    if (found >= 0 && published[found].name == name) search->fields.push_back(name);
  }
  return search->fields.empty() ? Refuse(E_INVALIDARG, "No published field has a full-text index.") : S_OK;
}

HRESULT CheckTextSearch(const ClientScope& scope, TextSearch* search) {
  RETURN_IF_FAILED(ReadClientCondition(search->condition, scope.published, scope.user, &search->condition));
  search->condition.SetDates(scope.dates);
  if (!search->condition.IsEmpty()) return S_OK;
  const HRESULT checked = CheckSearchedFields(*scope.table->Info(), scope.published, search);
  return Failed(checked) ? RefuseParameter(E_PARAMETER_VALUE, "fullText") : S_OK;
}

// Names as clients list them need no quotes, whatever they hold. False when one of them is no field.
bool QuoteFieldNames(std::string_view list, const Fields& fields, std::vector<String>* columns) {
  for (const String& name : SplitFieldList(list)) {
    const auto isNamed = [&](const Field& field) { return EqualNoCase(field.name, name); };
    const auto field = std::ranges::find_if(fields, isNamed);
    if (field == fields.end()) return false;
    columns->push_back(QuoteName(field->name));
  }
  return !columns->empty();
}

HRESULT QuoteSelectItems(std::string_view list, const ClientScope& scope, std::vector<String>* columns) {
  String bound;
  std::vector<SelectItem> items;
  RETURN_IF_FAILED(BindUser(list, scope.user, &bound));
  RETURN_IF_FAILED(ParseFieldList(bound, scope.published, &items));
  columns->clear();
  for (const SelectItem& item : items) {
    const int plain = item.expression->PlainField();
    const bool isField = plain >= 0 && scope.published[plain].name == item.name;
    columns->push_back((isField ? "" : item.expression->Text() + " AS ") + QuoteName(item.name));
  }
  return S_OK;
}

HRESULT CheckSubFields(const ClientScope& scope, String* subFields) {
  std::vector<String> columns;
  if (const std::string_view list = Trim(*subFields); list.empty() || list == "*") {
    for (const Field& field : scope.published) columns.push_back(QuoteName(field.name));
  } else if (!QuoteFieldNames(list, scope.published, &columns)) {
    RETURN_IF_FAILED(QuoteSelectItems(list, scope, &columns));
  }
  *subFields = Join(columns, ",");
  // No names at all would mean every column.
  return columns.empty() ? E_INVALID_SQL : S_OK;
}

}  // namespace

HRESULT ReadClientFilter(const ClientScope& scope, const Condition& definition, QueryFilter* filter) {
  Condition ofRequest;
  String time;
  RETURN_IF_FAILED(ReadClientCondition(definition, scope.published, scope.user, &ofRequest));
  RETURN_IF_FAILED(ReadClientCondition(filter->where, scope.published, scope.user, &filter->where));
  if (filter->time) {
    RETURN_IF_FAILED(TimeClause(filter->time, scope.table, scope.timeZone, scope.startField, scope.endField,
                                filter->timeRelation, &time));
  }
  filter->where = And(And(scope.restriction, std::move(ofRequest)), And(time, std::move(filter->where)));
  filter->where.SetDates(scope.dates);
  filter->dates = scope.dates;

  RETURN_IF_FAILED(CheckSubFields(scope, &filter->subFields));
  if (!Trim(filter->orderBy).empty()) {
    RETURN_IF_FAILED(ParseOrderBy(filter->orderBy, scope.published, &filter->orderBy));
  }
  if (!filter->keyField.empty() || !filter->keys.empty())
    RETURN_IF_FAILED(CheckFieldName(scope.published, &filter->keyField));
  for (TextSearch& search : filter->text) RETURN_IF_FAILED(CheckTextSearch(scope, &search));
  return S_OK;
}

HRESULT ReadClientCondition(const Condition& said, const Fields& published, std::string_view user, Condition* read) {
  Condition all;
  for (const Condition::Part& part : said.Parts()) {
    ExpressionPtr tree = part.tree;
    if (!tree || !tree->Fits(published)) {
      String bound;
      RETURN_IF_FAILED(BindUser(tree ? tree->Text() : part.text, user, &bound));
      RETURN_IF_FAILED(ParseSql(bound, SqlKind::Where, published, &tree));
    }
    all = And(std::move(all), std::move(tree));
  }
  *read = std::move(all);
  return S_OK;
}

std::vector<String> SplitFieldList(std::string_view list) {
  std::vector<String> names;
  while (!(list = Trim(list)).empty()) {
    size_t end = 0;
    // A doubled quote reads as the end of one quoted piece and the start of the next.
    while (end < list.size() && list[end] == '"') end = std::min(list.find('"', end + 1), list.size() - 1) + 1;
    const size_t comma = std::min(list.find(',', end), list.size());
    const std::string_view item = Trim(list.substr(0, comma));
    if (end >= 2 && item.size() == end && item.ends_with('"')) {
      names.push_back(Replace(item.substr(1, end - 2), "\"\"", "\""));
    } else if (!item.empty()) {
      names.emplace_back(item);
    }
    list.remove_prefix(std::min(comma + 1, list.size()));
  }
  return names;
}

}  // namespace kelvo
