/*
 * Presents query filters and text searches as value objects with named members, and reads text
 * searches from JSON. The member tables tie each outside name to a field, with a Pack and Unpack
 * pair where the outside type differs; the kType definitions join these tables to class ids.
 * Reading JSON is a path of its own: ReadTextSearch hands each element to ReadEntry, which leaves
 * the field names to ReadFieldNames, and one bad element refuses the whole text.
 */
#include "geodatabase/filter.h"

#include "base/text.h"
#include "com/class_table.h"
#include "geometry/geometry.h"
#include "json/parameters.h"
#include "xml/members.h"

namespace kelvo {

// Declared ahead of the member tables, because a specialization must be known before anything
// instantiates the template for this type. Its kType can be defined only after kTextSearchMembers.
template <>
struct ValueTraits<TextSearch> {
  static const ValueType kType;
};

namespace {

constexpr Guid kQueryFilterClass = "FDFEBD95-ED75-11D0-9A95-080009EC734B"_guid;
constexpr Guid kSpatialFilterClass = "FDFEBD96-ED75-11D0-9A95-080009EC734B"_guid;
constexpr Guid kTimeFilterClass = "DE39B456-06F8-4EEC-9CAE-C6F430D8BDFF"_guid;
constexpr Guid kTextSearchClass = "8599EFEB-3034-4ACF-8F25-A73FEBC11EA8"_guid;

// The set becomes a plain list outside. A missing set and an empty one stay distinct both ways:
// the first sets no criterion, the second finds no rows.
struct AsIdList {
  using Stored = std::optional<std::vector<int64_t>>;

  static HRESULT Pack(const std::optional<IdSet>& ids, Stored* stored) {
    *stored = ids ? Stored(std::in_place, ids->begin(), ids->end()) : std::nullopt;
    return S_OK;
  }
  static HRESULT Unpack(const Stored& stored, std::optional<IdSet>* ids) {
    // Without the reset, a missing list would leave the ids of an earlier value in force.
    ids->reset();
    if (stored) ids->emplace().AddAll(*stored);
    return S_OK;
  }
};

// Callers from outside know a condition as a text.
struct AsText {
  using Stored = String;

  static HRESULT Pack(const Condition& condition, String* text) {
    *text = condition.Text();
    return S_OK;
  }
  static HRESULT Unpack(const String& text, Condition* condition) {
    *condition = text;
    return S_OK;
  }
};

// The filter keeps its shape by value, while callers see a geometry object. Unpacking a null
// object removes the criterion.
struct AsGeometry {
  using Stored = ComPtr<IGeometry>;

  static HRESULT Pack(const std::optional<Shape>& shape, Stored* stored) {
    if (!shape) return S_OK;
    // A shape without a type is no object; an empty point finds as little.
    Shape typed = *shape;
    if (typed.type == GeometryType::None) typed.type = GeometryType::Point;
    return GuardedOut(stored, [&] { return MakeGeometry(std::move(typed)); });
  }
  static HRESULT Unpack(const Stored& stored, std::optional<Shape>* shape) {
    *shape = stored ? std::optional(stored->Get()) : std::nullopt;
    return S_OK;
  }
};

constexpr ValueMember kTextSearchMembers[] = {
    MemberOf<&TextSearch::kind>("SearchKind"),
    MemberOf<&TextSearch::text>("SearchTerms"),
    MemberOf<&TextSearch::condition, AsText>("SqlExpression").UnlessEmpty(),
    MemberOf<&TextSearch::fields>("OnFields").Of("String"),
    MemberOf<&TextSearch::anyWord>("AnyWord"),
};

// Every field of QueryFilter has an entry here except dates, which therefore cannot be reached by
// name. A new field needs its own entry to be seen from outside.
constexpr ValueMember kFilterMembers[] = {
    MemberOf<&QueryFilter::subFields>("SubFields"),
    MemberOf<&QueryFilter::where, AsText>("WhereClause"),
    MemberOf<&QueryFilter::orderBy>("OrderBy").UnlessEmpty(),
    MemberOf<&QueryFilter::distinct>("Distinct"),
    MemberOf<&QueryFilter::offset>("Offset"),
    MemberOf<&QueryFilter::count>("Count"),
    MemberOf<&QueryFilter::oneMore>("OneMore"),
    MemberOf<&QueryFilter::ids, AsIdList>("ObjectIDs").Of("Long"),
    MemberOf<&QueryFilter::keyField>("KeyField").UnlessEmpty(),
    MemberOf<&QueryFilter::keys>("Keys").Of("String").UnlessEmpty(),
    MemberOf<&QueryFilter::geometry, AsGeometry>("FilterGeometry").Of("Geometry"),
    MemberOf<&QueryFilter::relation>("Relation"),
    MemberOf<&QueryFilter::pattern>("Pattern").UnlessEmpty(),
    MemberOf<&QueryFilter::geometryType>("GeometryType"),
    MemberOf<&QueryFilter::outputReference>("OutputSpatialReference").Of("SpatialReference"),
    MemberOf<&QueryFilter::time>("TimeValue").Of("TimeExtent"),
    MemberOf<&QueryFilter::timeRelation>("TimeRelation"),
    MemberOf<&QueryFilter::timeReference>("OutputTimeReference").Of("TimeReference"),
    MemberOf<&QueryFilter::text>("TextSearches").Of("TextSearch").UnlessEmpty(),
};

// One class under three names.
constexpr ClassInfo kClasses[] = {
    {kQueryFilterClass, "QueryFilter", nullptr, "QueryFilter", true, CreateValueObject<QueryFilter>},
    {kSpatialFilterClass, "SpatialFilter", nullptr, "SpatialFilter", true, CreateValueObject<QueryFilter>},
    {kTimeFilterClass, "TimeQueryFilter", nullptr, "TimeQueryFilter", true, CreateValueObject<QueryFilter>},
};
const ClassRegistration kRegistration(kClasses);

// An array of names, or a list with commas.
bool ReadFieldNames(IJSONObject* entry, std::vector<String>* names) {
  constexpr std::string_view kKey = "onFields";
  // A text such as "NAME,CITY" gives the two names NAME and CITY.
  if (entry->Kind(kKey) == JSONKind::text) *names = Split(*Member<String>(entry, kKey), ",");
  const auto list = Member<ComPtr<IJSONArray>>(entry, kKey);
  // Kinds up to null count as not given and leave the names empty, which means all indexed fields.
  // A text was split above; any other kind, such as a number, refuses the entry.
  if (!list) return entry->Kind(kKey) <= JSONKind::null || entry->Kind(kKey) == JSONKind::text;
  for (int32_t i = 0; i < (*list)->Count(); ++i) {
    // The name is appended first and filled in place, so a failure leaves a partial list. That
    // does no harm, as ReadTextSearch then drops everything it has read.
    if (!(*list)->Get(i, &names->emplace_back())) return false;
  }
  return true;
}

bool ReadEntry(IJSONObject* entry, TextSearch* search) {
  // These defaults stay for a key that is missing or null. An entry with only searchTerms thus
  // looks for words and wants all of them.
  String condition, kind = "words", joiner = "and";
  const std::pair<std::string_view, String*> texts[] = {{"searchTerms", &search->text},
                                                        {"sqlExpression", &condition},
                                                        {"searchKind", &kind},
                                                        {"searchOperator", &joiner}};
  for (const auto& [key, text] : texts) {
    if (entry->Kind(key) > JSONKind::null && !entry->Get(key, text)) return false;
  }
  search->condition = condition;
  // Any other kind passes for words here, but the last line refuses it. The kind must match in
  // case while the operator need not: "OR" is accepted, "Prefix" is not.
  search->kind = kind == "prefix" ? TextSearch::kPrefix : TextSearch::kWords;
  search->anyWord = EqualNoCase(joiner, "or");
  if (!search->anyWord && !EqualNoCase(joiner, "and")) return false;
  // Blanks alone are nothing to search for, so such an entry needs a condition.
  const bool saysWhat = !Trim(search->text).empty() || !search->condition.IsEmpty();
  return saysWhat && (kind == "words" || kind == "prefix") && ReadFieldNames(entry, &search->fields);
}

}  // namespace

const ValueType ValueTraits<TextSearch>::kType = {kTextSearchClass, "TextSearch", kTextSearchMembers};
// Carries the id of the plain class, although kClasses creates the same type under two further
// ids.
const ValueType ValueTraits<QueryFilter>::kType = {kQueryFilterClass, "QueryFilter", kFilterMembers};

// An engaged but empty id set counts, since it leaves out every row. The time does not, because
// the search ignores it; nor do offset and count, which only cut the page.
bool Seeks(const QueryFilter& filter) {
  return filter.ids || !filter.keyField.empty() || !filter.keys.empty() || filter.geometry || !filter.text.empty();
}

bool HasCriterion(const QueryFilter& filter) { return !filter.where.IsEmpty() || Seeks(filter); }

ComPtr<IQueryFilter> MakeFilter(QueryFilter filter) { return MakeObject(std::move(filter)); }

// Constant initialization lets static initializers in other sources use the names, whatever order
// they run in. These are the keys that ReadEntry and ReadFieldNames look up, and have to change
// with them.
constinit const ParameterName kTextSearchNames[] = {
    {"searchTerms"}, {"sqlExpression"}, {"searchKind"}, {"searchOperator"}, {"onFields"}};

// An empty array gives an engaged, empty list, so callers can tell it from a text that could not
// be read.
std::optional<std::vector<TextSearch>> ReadTextSearch(std::string_view json) {
  const ComPtr<IJSONArray> list = TryParseJSON<IJSONArray>(json);
  if (!list) return std::nullopt;
  std::vector<TextSearch> read;
  ComPtr<IJSONObject> entry;
  for (int32_t i = 0; i < list->Count(); ++i) {
    if (!list->Get(i, &entry) || !ReadEntry(entry, &read.emplace_back())) return std::nullopt;
  }
  return read;
}

}  // namespace kelvo
