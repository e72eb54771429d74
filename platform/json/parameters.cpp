/*
 * Reads the parameters of a request from a JSON object, allowing for the many ways in which
 * clients spell a value, and checks the parameter names. The Take overloads convert one member and
 * leave the target alone unless they give true; an unacceptable text makes some of them throw
 * instead. After a false, SettleUnread decides whether the member was missing, malformed or may be
 * passed over. The name check is separate: Check and CheckInside call each other down through
 * nested objects and lists, and throw at the first name that they refuse.
 */
#include "json/parameters.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/markup.h"
#include "com/error_info.h"
#include "json/vocabulary.h"
#include "json/written_document.h"

namespace kelvo {
namespace {

template <class T>
bool Keep(std::optional<T> read, T* value) {
  if (read) *value = std::move(*read);
  // The optional still has a value after its content was moved out.
  return read.has_value();
}

std::optional<int64_t> WholeNumber(double number) {
  // The next whole number above the largest has no double of its own.
  constexpr double kBeyond = 9223372036854775808.0;
  // The lower bound is itself a valid integer, so it is included. NaN fails the comparisons and
  // gives nothing, which IntegerOf relies on for a text that is no number.
  const bool isWhole = number >= -kBeyond && number < kBeyond && std::trunc(number) == number;
  return isWhole ? std::optional(static_cast<int64_t>(number)) : std::nullopt;
}

std::optional<int64_t> IntegerOf(std::string_view text) {
  // Integers are tried first because a double cannot hold them all: 9007199254740993 would become
  // 9007199254740992.
  if (const auto number = ParseInteger(text)) return number;
  return WholeNumber(ParseNumber(text).value_or(NAN));
}

std::optional<int64_t> IntegerOf(const Variant& value) {
  if (value.IsInteger()) return value.Integer();
  if (value.IsDouble()) return WholeNumber(value.Number());
  return value.IsText() ? IntegerOf(value.Text()) : std::nullopt;
}

// In a request that changes something: names that cannot change which rows are meant.
constexpr std::string_view kHarmlessNames[] = {
    // Clients send them with all requests. Where `gdbVersion` is not known, the address or the replica names a version.
    "f", "_", "token", "record", "gdbVersion", "sessionId", "trueCurveClient", "timeReferenceUnknownClient",
    "sqlFormat", "async",
    // What only shapes the answer of a query.
    "outFields", "outSR", "orderByFields", "returnGeometry", "returnCentroid", "returnEnvelope", "returnZ", "returnM",
    "returnTrueCurves", "returnExceededLimitFeatures", "returnEditMoment", "maxAllowableOffset", "geometryPrecision",
    "quantizationParameters", "featureEncoding", "formatOf3DObjects", "multipatchOption", "resultType", "cacheHint",
    // Where they are not known, an edit is whole or absent anyway.
    "rollbackOnFailure",
    // Known to clients of old, and without effect.
    "closeReplica", "honorSequenceOfEdits", "returnRelatedFeatures", "returnServiceEditsOption",
    "returnServiceEditsInSourceSR",
    // What others write into a request: gateways, caches, campaigns and forms. Not "key", "code" or "v", by which
    // somebody may mean a row or a version.
    "apikey", "api_key", "api-key", "subscription-key", "user_key", "access_token", "t", "fbclid", "gclid", "submit",
    "_method", "_token", "csrf_token", "csrfmiddlewaretoken", "MAX_FILE_SIZE"};

bool IsHarmless(std::string_view given) {
  const auto isGiven = [&](std::string_view name) { return EqualAsciiNoCase(name, given); };
  // Campaigns have many.
  return std::ranges::any_of(kHarmlessNames, isGiven) || StartsWithNoCase(given, "utm_");
}

[[noreturn]] void RefuseName(std::string_view name, std::span<const ParameterName> names) {
  std::vector<String> known;
  // Check comes here only when there is no row for kAnyName, so that row does not turn up among
  // the known names.
  for (const ParameterName& row : names) known.emplace_back(row.name);
  Fail(RefuseRequest(E_PARAMETER_VALUE,
                     Format("'%s' is not known here. Known are: %s.", ShownName(name), Join(known, ", "))));
}

void CheckInside(JSONNode& node, std::span<const ParameterName> names, std::string_view* refused);

// Tries the most certain reading first: an exact name, then a slip of a known one, then the row
// for any name, then names that may be ignored. What is left is refused. `isRequest` is true for
// the outermost object of a request only, since the harmless names mean nothing further inside.
void Check(IJSONObject* object, std::span<const ParameterName> names, bool isRequest, std::string_view* refused) {
  for (JSONMember& member : object->Members()) {
    const std::string_view given = member.key;
    if (const auto row = std::ranges::find(names, given, &ParameterName::name); row != names.end()) {
      CheckInside(member.node, row->inside, refused);
      continue;
    }
    const auto isMeant = [&](const ParameterName& known) {
      // Some clients send both.
      return IsSlipOf(known.name, given) || (IsMisspelt(known.name, given) && !IsGiven(object, known.name));
    };
    // With "layers" known, "layer" counts as meant for it, unless "layers" is given as well; then
    // only IsSlipOf can still tie the two together.
    const auto meant = std::ranges::find_if(names, isMeant);
    const auto any = std::ranges::find(names, kAnyName, &ParameterName::name);
    // Nothing in an empty one is lost, but no rows are not all rows.
    const bool isSlip = meant != names.end() && (IsFilled(object, given) || meant->name == c_objectIds);
    // A slip is refused even where any name may stand, since it would otherwise pass as a name of
    // its own.
    if (!isSlip && any != names.end()) {
      CheckInside(member.node, any->inside, refused);
      continue;
    }
    if (!isSlip && (SaysNothing(object, given) || (isRequest && IsHarmless(given)))) continue;
    // This must be set before the throw. It is a view of the member's key, so it holds only as
    // long as the object does, and it is left unset if ShownName would alter the name.
    if (refused && ShownName(given) == given) *refused = given;
    if (!isSlip) RefuseName(given, names);
    Fail(RefuseRequest(E_PARAMETER_VALUE, Format("The name '%s' is misspelt: '%s' is known.", given, meant->name)));
  }
}

void CheckInside(JSONNode& node, std::span<const ParameterName> names, std::string_view* refused) {
  ComPtr<IJSONObject> object;
  ComPtr<IJSONArray> list;
  // A row without inner names leaves its content unchecked.
  if (names.empty()) return;
  if (node.Get(&object)) return Check(object, names, false, refused);
  // Shapes and references may come as a text. `refused` would outlive the document that is made of it.
  if (String text; node.Get(&text) && Trim(text).starts_with('{')) object = TryParseJSON(text);
  if (object) return Check(object, names, false, nullptr);
  if (!node.Get(&list)) return;
  // Elements that are no objects have no names to check and are passed over.
  for (int32_t i = 0; i < list->Count(); ++i) {
    if (list->Get(i, &object)) Check(object, names, false, refused);
  }
}

// Of a list or object that its writer has spoilt, as Python does with NaN; else empty.
String FaultInJson(IJSONObject* input, std::string_view key) {
  const String text(Trim(Member<String>(input, key).value_or("")));
  // A GUID has braces, too.
  if (!text.starts_with('[') && (!text.starts_with('{') || text.find('"') == text.npos)) return {};
  // The exception ends here, because the caller wants its words for an error that also names the
  // parameter.
  try {
    CheckWritten(text);
    return {};
  } catch (const HResultError& fault) {
    return fault.text;
  }
}

}  // namespace

String OneOf(std::vector<String> words) {
  // Empty words would leave gaps between the commas.
  std::erase(words, "");
  return Format("It must be one of: %s.", Join(words, ", "));
}

String OneOf(CodeTable table) {
  std::vector<String> words;
  for (const CodeText& row : table) words.emplace_back(row.text);
  return OneOf(std::move(words));
}

bool IsGiven(IJSONObject* input, std::string_view key) {
  const JSONKind kind = input->Kind(key);
  // This counts on absent and null standing before the other kinds in JSONKind. False and 0 are
  // given; a blank text and the word "null" are not, as the lines below see to.
  if (kind != JSONKind::text) return kind > JSONKind::null;
  const String text(Trim(Member<String>(input, key).value_or("")));
  return !text.empty() && text != "null";
}

bool IsFilled(IJSONObject* input, std::string_view key) {
  const auto list = Member<ComPtr<IJSONArray>>(input, key);
  // An empty list is given but not filled. An empty object does count as filled, so SaysNothing
  // looks for that itself.
  return list ? (*list)->Count() > 0 : IsGiven(input, key);
}

bool Take(IJSONObject* input, std::string_view key, bool* value) {
  if (const auto flag = Member<bool>(input, key)) return Keep(flag, value);
  int64_t number = -1;
  // Only 0 and 1 can stand for a flag. A 2 is not read at all, rather than taken for true.
  if (!Take(input, key, &number) || number < 0 || number > 1) return false;
  *value = number == 1;
  return true;
}

bool Take(IJSONObject* input, std::string_view key, int64_t* value) {
  return Keep(IntegerOf(input->GetVariant(key)), value);
}

bool Take(IJSONObject* input, std::string_view key, int32_t* value) {
  int64_t number = 0;
  // Read in 64 bits first, so that 3000000000 is turned down instead of wrapping round.
  if (!Take(input, key, &number) || !std::in_range<int32_t>(number)) return false;
  *value = static_cast<int32_t>(number);
  return true;
}

bool Take(IJSONObject* input, std::string_view key, double* value) {
  auto number = Member<double>(input, key);
  if (!number) number = ParseNumber(Member<String>(input, key).value_or(""));
  // NaN counts as unread, since it would slip through later comparisons with a range.
  return number && std::isnan(*number) ? false : Keep(number, value);
}

bool Take(IJSONObject* input, std::string_view key, String* value) {
  auto text = Member<String>(input, key);
  // Throws instead of giving false, which a caller could take for an absent member.
  if (text && !IsSafeText(*text)) Fail(RefuseParameter(E_FAIL, key));
  return Keep(std::move(text), value);
}

bool TakeSqlIfGiven(IJSONObject* input, std::string_view key, String* sql) {
  // True also when there is nothing to read, with no SQL taken from the member. False means that
  // something is there but is no text.
  return input->Get(key, sql) || !IsGiven(input, key);
}

bool Take(IJSONObject* input, std::string_view key, Guid* value) {
  return Keep(GuidOf(Member<String>(input, key).value_or("")), value);
}

bool Take(IJSONObject* input, std::string_view key, std::vector<int64_t>* value) {
  std::vector<int64_t> ids;
  // One bad item spoils the whole list: leaving it out would silently mean a different set of
  // rows.
  const auto add = [&](const auto& item) {
    const std::optional<int64_t> id = IntegerOf(item);
    if (id) ids.push_back(*id);
    return id.has_value();
  };
  if (const auto array = Member<ComPtr<IJSONArray>>(input, key)) {
    for (int32_t i = 0, count = (*array)->Count(); i < count; ++i) {
      if (!add((*array)->GetVariant(i))) return false;
    }
  } else {
    // A blank text is not read, whereas an empty array gives true and no ids.
    if (!IsGiven(input, key)) return false;
    const auto text = Member<String>(input, key);
    if (!text) return false;
    // Brackets separate like commas, for a list that was sent as a text, such as "[4,7]".
    for (const std::string_view item : Split(*text, ",[]")) {
      if (!add(item)) return false;
    }
  }
  *value = std::move(ids);
  return true;
}

bool Take(IJSONObject* input, std::string_view key, std::vector<int32_t>* value) {
  std::vector<int64_t> ids;
  const auto fits = [](int64_t id) { return std::in_range<int32_t>(id); };
  if (!Take(input, key, &ids) || !std::ranges::all_of(ids, fits)) return false;
  value->assign(ids.begin(), ids.end());
  return true;
}

bool Take(IJSONObject* input, std::string_view key, std::vector<String>* value) {
  // The text is split at commas without a look at IsGiven, so a blank one counts as read, too.
  // TakeNumbers has to rule that out for itself.
  if (const auto text = Member<String>(input, key)) {
    *value = Split(*text, ",");
    return true;
  }
  ComPtr<IJSONArray> array;
  if (!Take(input, key, &array)) return false;
  std::vector<String> texts(array->Count());
  for (int32_t i = 0; i < array->Count(); ++i) {
    if (!array->Get(i, &texts[i])) return false;
  }
  *value = std::move(texts);
  return true;
}

bool Take(IJSONObject* input, std::string_view key, ComPtr<IJSONObject>* value) {
  return Keep(Member<ComPtr<IJSONObject>>(input, key), value);
}

bool Take(IJSONObject* input, std::string_view key, ComPtr<IJSONArray>* value) {
  return Keep(Member<ComPtr<IJSONArray>>(input, key), value);
}

bool TakeListed(IJSONObject* input, std::string_view key, String* value) {
  ComPtr<IJSONArray> array;
  if (!Take(input, key, &array)) return Take(input, key, value);
  std::vector<String> items;
  for (int32_t i = 0; i < array->Count(); ++i) {
    const Variant item = array->GetVariant(i);
    // Objects and nulls have no place in a joined text. Numbers do: the list [1,"a"] becomes
    // "1,a".
    if (item.Object() || item.IsNothing()) return false;
    items.push_back(item.AsText());
  }
  String joined = Join(items, ",");
  // The joined text did not pass through Take for a String, so the same check is made here.
  if (!IsSafeText(joined)) Fail(RefuseParameter(E_FAIL, key));
  *value = std::move(joined);
  return true;
}

bool TakeNumbers(IJSONObject* input, std::string_view key, ComPtr<IJSONArray>* value) {
  if (Take(input, key, value)) return true;
  std::vector<String> pieces;
  // By now the member is no list. "1,x" becomes a list of the integer 1 and the text "x": a piece
  // that is no integer is kept as it came, for the caller to judge.
  if (!IsGiven(input, key) || !Take(input, key, &pieces)) return false;
  *value = MakeJSONArray();
  for (const String& piece : pieces) {
    const std::optional<int64_t> number = ParseInteger(piece);
    (*value)->Put(number ? Variant(*number) : Variant(piece));
  }
  return true;
}

bool Readable(HRESULT result) {
  // The failure is answered with false, so its error information must not linger on the thread. A
  // success other than S_OK, such as S_FALSE, gives false as well.
  if (Failed(result)) ClearErrorInfo();
  return result == S_OK;
}

bool SaysNothing(IJSONObject* input, std::string_view key) {
  // Some languages write false as 0, but under another name that may be an id.
  bool flag = true;
  const bool isOfQuery = key.starts_with("return") || key.starts_with("result");
  // "returnThing" with 0 is off, while "layerId" with 0 is not. An optional without a value does
  // not equal false, so a member that is no flag is not off either.
  const bool isOff = isOfQuery ? Take(input, key, &flag) && !flag : Member<bool>(input, key) == false;
  const auto object = Member<ComPtr<IJSONObject>>(input, key);
  // The condition "1=1" holds for all rows, so it restricts nothing and may be ignored.
  return isOff || !IsFilled(input, key) || (object && (*object)->Count() == 0) ||
         Trim(Member<String>(input, key).value_or("")) == "1=1";
}

bool IsMisspelt(std::string_view name, std::string_view given) {
  // "row" for "rows".
  const auto [one, many] = std::minmax(name, given, [](auto a, auto b) { return a.size() < b.size(); });
  // It works both ways: either name may be the longer one, but only by a single "s" at its end.
  const bool differByPlural = many.size() == one.size() + 1 && StartsWithNoCase(many, one) && many.ends_with('s');
  return differByPlural || IsSlipOf(name, given);
}

void CheckNames(IJSONObject* object, std::span<const ParameterName> names) { Check(object, names, false, nullptr); }

void CheckRequestNames(IJSONObject* input, std::span<const ParameterName> names, std::string_view* refused) {
  Check(input, names, true, refused);
}

void SettleUnread(IJSONObject* input, std::string_view key, Need need, std::string_view flaw) {
  // To be called after a read has failed. A lenient caller keeps its default. Otherwise a value
  // that is there but could not be read is refused even if it was optional, with the JSON fault as
  // the reason if one is found, else with `flaw`. A missing value fails only if it is required.
  if (need == Need::Lenient) return;
  if (IsGiven(input, key)) {
    const String fault = FaultInJson(input, key);
    Fail(RefuseParameter(E_PARAMETER_VALUE, key, fault.empty() ? flaw : fault));
  }
  if (need == Need::Required) Fail(E_PARAMETER_MISSING);
}

}  // namespace kelvo
