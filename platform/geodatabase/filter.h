#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "base/time.h"
#include "geodatabase/types.h"
#include "geometry/reference.h"
#include "geometry/shape.h"
#include "sql/condition.h"

// What to search for in a table.
namespace kelvo {

struct ParameterName;

// One entry of a full-text search. Letters are compared without regard to case and accents.
struct TextSearch {
  static constexpr int32_t kWords = 1;
  static constexpr int32_t kPrefix = 2;

  int32_t kind = kWords;
  String text;
  // Stands in place of fields and text.
  Condition condition;
  // Empty or "*": all indexed fields.
  std::vector<String> fields;
  // One of the words is enough.
  bool anyWord = false;

  friend bool operator==(const TextSearch&, const TextSearch&) = default;
};

// From an array of {"onFields", "searchTerms", "searchKind": "words" | "prefix", "sqlExpression"}; nothing from any
// other text.
std::optional<std::vector<TextSearch>> ReadTextSearch(std::string_view json);
// What such an element may have.
extern const ParameterName kTextSearchNames[5];

// What to search for. All criteria hold together; then come order and page.
struct QueryFilter {
  Condition where;
  // How the dates are stored, for what is computed of them. `where` knows it by itself.
  DateZonePtr dates;
  // The object id and what the order needs come along unseen.
  String subFields = "*";
  String orderBy;
  bool distinct = false;
  int64_t offset = 0;
  int64_t count = -1;
  // One row beyond the page, so that writers can tell that more is left.
  bool oneMore = false;
  // Engaged and empty gives no rows.
  std::optional<IdSet> ids;
  // With a key field: the rows in which it holds one of the keys.
  String keyField;
  std::vector<String> keys;
  // Projected to the class's reference by the search.
  std::optional<Shape> geometry;
  SpatialRelation relation = SpatialRelation::Intersects;
  String pattern;
  // For classes that take any type of shape.
  GeometryType geometryType = GeometryType::Any;
  ComPtr<ISpatialReference> outputReference;
  // Carried for callers, who turn it into a condition; the search does not read it.
  ComPtr<ITimeValue> time;
  int32_t timeRelation = 0;
  ComPtr<ITimeReference> timeReference;
  std::vector<TextSearch> text;
};

// Whether it leaves out rows by more than `where`.
bool Seeks(const QueryFilter& filter);
// Whether it leaves any row out.
bool HasCriterion(const QueryFilter& filter);

template <>
struct ValueTraits<QueryFilter> {
  static constexpr Guid kIids[] = {
      "FDFEBD93-ED75-11D0-9A95-080009EC734B"_guid, "FDFEBD94-ED75-11D0-9A95-080009EC734B"_guid,
      "20E1C9A6-FF1E-489F-BB59-B03BED3A8660"_guid, "90F3C7CA-30D5-454B-AB33-FB869991EDFE"_guid,
      "ADFE656B-A187-4CD2-ADD3-4F067F61D986"_guid, "4430BBBE-47B7-11D4-9F52-00C04F79927C"_guid};
  static const ValueType kType;
};

using IQueryFilter = IValueObject<QueryFilter>;

ComPtr<IQueryFilter> MakeFilter(QueryFilter filter = {});

}  // namespace kelvo
