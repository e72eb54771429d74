/*
 * Checks a client's condition, field name and full-text search against the published fields and
 * reports failure by HRESULT. CheckTextSearch builds on the other two: a search with a condition
 * has only that rewritten, while one without has its fields checked and completed.
 */
#include "map/client_sql.h"

#include "base/text.h"
#include "com/error_info.h"

namespace kelvo {

HRESULT ReadClientCondition(std::string_view text, const Fields& published, std::string_view user,
                            ExpressionPtr* condition, const ReadWhere& known) {
  String bound;
  // The output is not touched here, so it is null afterwards only if the caller passed it in so.
  if (Trim(text).empty()) return S_OK;
  RETURN_IF_FAILED(BindUser(text, user, &bound));
  // Compared with the user already filled in, since the same text may mean another condition for
  // another user.
  if (known.rest.empty() && known.StandsFor(bound, published)) {
    *condition = known.condition;
    return S_OK;
  }
  return ParseSql(bound, SqlKind::Where, published, condition);
}

HRESULT CheckFieldName(const Fields& published, String* name) {
  const int position = published.Find(*name);
  if (position < 0) return Refuse(E_NO_SUCH_FIELD, Format("The field '%s' is not published.", *name));
  *name = published[position].name;
  return S_OK;
}

HRESULT CheckTextSearch(const TableInfo& table, const Fields& published, std::string_view user, TextSearch* search) {
  ExpressionPtr condition;
  RETURN_IF_FAILED(ReadClientCondition(search->condition, published, user, &condition));
  search->condition = condition ? condition->Text() : String();
  if (condition) return S_OK;

  // The index may hold fields that the map hides, so "all indexed fields" is spelt out.
  const bool wantsIndexed = search->fields.empty() || std::erase(search->fields, "*") > 0;
  for (String& name : search->fields) RETURN_IF_FAILED(CheckFieldName(published, &name));
  for (const int indexed : wantsIndexed ? table.fullText : std::vector<int>()) {
    const String& name = table.fields[indexed].name;
    const int found = published.Find(name);
    // Find accepts other spellings, but an indexed field counts only under exactly its own name.
    if (found >= 0 && published[found].name == name) search->fields.push_back(name);
  }
  return search->fields.empty() ? Refuse(E_INVALIDARG, "No published field has a full-text index.") : S_OK;
}

}  // namespace kelvo
