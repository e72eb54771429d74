#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/request_errors.h"
#include "base/text.h"
#include "com/date.h"
#include "com/guid.h"
#include "json/code_table.h"
#include "json/in_place.h"

// The parameters of an operation are a struct with what it uses, and a table of its keys with the reader of each:
//
//   struct Reconcile : RequestParameters {
//     Guid sessionId;
//     bool withPost = false;
//     int32_t precision = 0;
//   };
//   constexpr ParameterKey<Reconcile> kKeys[] = {
//       {c_sessionId, Plain<&Reconcile::sessionId>, Need::Required},
//       {"withPost", Plain<&Reconcile::withPost>},
//       {"precision", Plain<&Reconcile::precision>, Need::Lenient},
//   };
//   constinit const ParameterTable<Reconcile> kReconcileParameters = TableOf<kKeys>;
//
//   Reconcile parameters;
//   kReconcileParameters.Read(input, &parameters);
//
// What is given but cannot be read is refused with 400 and its key: passed over, it would silently run another request
// than the client meant. Only a row that says Lenient lets it pass. The operation's route names the table, and so the
// reference lists it.
namespace kelvo {

struct RequestParameters {
  // What was read.
  ComPtr<IJSONObject> input;
  // The key at which the reading failed; of a list's element, if its reader names that.
  std::string_view badKey;
  // Of a value that could not be read: what it must be, if its reader says so.
  String flaw;
};

// Of an operation that changes something. It refuses names that it does not know: with `ids` in place of `objectIds` it
// would change all rows, and with `gdbversion` those of DEFAULT.
struct ChangingParameters : RequestParameters {};

// Neither absent, null nor an empty text: a form sends all its fields. Its null is the text "null".
bool IsGiven(IJSONObject* input, std::string_view key);
// The same, and no empty list either.
bool IsFilled(IJSONObject* input, std::string_view key);

// Each Take is true when the member is of that kind, else false with the value as it was. Forms and query strings know
// only texts, so "True" and "0.50" count.

// 1 and 0 count too.
bool Take(IJSONObject* input, std::string_view key, bool* value);
// 3.0 is 3.
bool Take(IJSONObject* input, std::string_view key, int32_t* value);
bool Take(IJSONObject* input, std::string_view key, int64_t* value);
// NaN is none.
bool Take(IJSONObject* input, std::string_view key, double* value);
// A text that may come back in an answer; E_FAIL, with the key, when it holds script.
bool Take(IJSONObject* input, std::string_view key, String* value);
// With or without braces.
bool Take(IJSONObject* input, std::string_view key, Guid* value);
// Ids: an array of whole numbers, or a text of them between commas.
bool Take(IJSONObject* input, std::string_view key, std::vector<int64_t>* value);
bool Take(IJSONObject* input, std::string_view key, std::vector<int32_t>* value);
// An array of texts, or a text of them between commas. They are not searched for script.
bool Take(IJSONObject* input, std::string_view key, std::vector<String>* value);
// Children of the request, not copies.
bool Take(IJSONObject* input, std::string_view key, ComPtr<IJSONObject>* value);
bool Take(IJSONObject* input, std::string_view key, ComPtr<IJSONArray>* value);

// For a refusal, what a value of that type must be; nothing where no words are short enough.
template <class T>
constexpr std::string_view MustBe(const T*) {
  return {};
}
constexpr std::string_view MustBe(const bool*) { return "It must be true or false."; }
constexpr std::string_view MustBe(const int32_t*) { return "It must be a whole number."; }
constexpr std::string_view MustBe(const int64_t*) { return "It must be a whole number."; }
constexpr std::string_view MustBe(const double*) { return "It must be a number."; }
constexpr std::string_view MustBe(const std::vector<int64_t>*) { return "It must be whole numbers, like 1,2,3."; }
constexpr std::string_view MustBe(const std::vector<int32_t>*) { return "It must be whole numbers, like 1,2,3."; }
constexpr std::string_view MustBe(const ComPtr<IJSONObject>*) { return "It must be a JSON object: {...}"; }
constexpr std::string_view MustBe(const ComPtr<IJSONArray>*) { return "It must be a JSON array: [...]"; }
// "It must be one of: a, b."
String OneOf(std::vector<String> words);
String OneOf(CodeTable table);

// For a member that must tell whether it was sent.
template <class T>
constexpr std::string_view MustBe(const std::optional<T>*) {
  return MustBe(static_cast<const T*>(nullptr));
}
template <class T>
bool Take(IJSONObject* input, std::string_view key, std::optional<T>* value) {
  T taken{};
  const bool isTaken = Take(input, key, &taken);
  if (isTaken) *value = std::move(taken);
  return isTaken;
}

// False only for a member that is given in another form. Passed over, it would bring an answer to another question.
template <class T>
bool TakeIfGiven(IJSONObject* input, std::string_view key, T* value) {
  return Take(input, key, value) || !IsGiven(input, key);
}
// SQL is not searched for script.
bool TakeSqlIfGiven(IJSONObject* input, std::string_view key, String* sql);
template <class T>
void TakeOrRefuse(IJSONObject* input, std::string_view key, T* value) {
  if (!TakeIfGiven(input, key, value)) Fail(RefuseParameter(E_PARAMETER_VALUE, key, MustBe(value)));
}

// Whether an optional value could be read; if not, its words must not turn up in a later error answer.
bool Readable(HRESULT result);

// The readers of a table. One of your own has the same form, and gives false for a value that it cannot read.

// By the type of its member.
template <auto member, class Parameters>
bool Plain(Parameters& parameters, std::string_view key) {
  const bool isTaken = Take(parameters.input, key, &(parameters.*member));
  if (!isTaken) parameters.flaw = MustBe(&(parameters.*member));
  return isTaken;
}

// By a reader of the struct that it is built on.
template <auto read, class Parameters>
bool By(Parameters& parameters, std::string_view key) {
  return read(parameters, key);
}

// A text that is not searched for script, such as SQL.
template <auto member, class Parameters>
bool Unchecked(Parameters& parameters, std::string_view key) {
  auto text = Member<String>(parameters.input, key);
  if (text) parameters.*member = std::move(*text);
  return text.has_value();
}

// Items between commas, which a JSON body may send as an array of texts and numbers.
bool TakeListed(IJSONObject* input, std::string_view key, String* value);

template <auto member, class Parameters>
bool Listed(Parameters& parameters, std::string_view key) {
  return TakeListed(parameters.input, key, &(parameters.*member));
}

// An array, or one made of a text with commas. A piece that is no whole number stays a text, so that the operation
// refuses it in its own words.
bool TakeNumbers(IJSONObject* input, std::string_view key, ComPtr<IJSONArray>* value);

template <auto member, class Parameters>
bool Numbers(Parameters& parameters, std::string_view key) {
  return TakeNumbers(parameters.input, key, &(parameters.*member));
}

// A Moment, in milliseconds or as a Date.
template <auto member, class Parameters>
bool AnyMoment(Parameters& parameters, std::string_view key) {
  double number = 0;
  if (!Take(parameters.input, key, &number)) return false;
  parameters.*member = MomentFromNumber(number);
  return true;
}

enum class Case { Exact, Ignored };

// A text of a code table. Any other is refused with `refusal`, if there is one.
template <auto member, const auto& table, Case letters, HRESULT refusal = S_OK, class Parameters>
bool Code(Parameters& parameters, std::string_view key) {
  if (!IsGiven(parameters.input, key)) return false;
  const String text = Member<String>(parameters.input, key).value_or("");
  const auto code = letters == Case::Exact ? CodeOf(table, text) : CodeOfNoCase(table, text);
  if (!code && Failed(refusal)) Fail(RefuseParameter(refusal, key, OneOf(table)));
  if (!code) parameters.flaw = OneOf(table);
  if (!code) return false;
  using Kept = std::remove_reference_t<decltype(parameters.*member)>;
  if constexpr (requires { typename Kept::value_type; }) {
    parameters.*member = static_cast<Kept::value_type>(*code);
  } else {
    parameters.*member = static_cast<Kept>(*code);
  }
  return true;
}

// What becomes of a key that is given but cannot be read, and of one that is not given.
enum class Need {
  // Refused; it may be left out.
  Exact,
  // Refused, and E_PARAMETER_MISSING when it is absent, or null or empty and not read.
  Required,
  // Passed over: it changes only a detail of the answer, or any other word has a meaning too.
  Lenient,
};

// What g++ 14 makes of a table in an unnamed namespace is a weak symbol, and the linker keeps one for all files that
// have a table of that name. So templates that take such a table also take this type, which differs in each file.
namespace {
struct OfThisFile;
}

struct ParameterName;

// A table of names that is good for ever.
class NamesInside {
 public:
  constexpr NamesInside() = default;
  template <size_t count>
  constexpr NamesInside(const ParameterName (&names)[count]) : m_names(names), m_count(count) {}

  constexpr operator std::span<const ParameterName>() const;

 private:
  const ParameterName* m_names = nullptr;
  size_t m_count = 0;
};

// A name that the reader of an object knows. The table of them stands beside the reader:
//
//   constexpr ParameterName kSplitNames[] = {{c_objectId}, {c_geometry, kShapeNames}};
struct ParameterName {
  // kAnyName stands for all that have no row of their own: in an object whose keys are ids, and in data, which programs
  // send back with members of theirs.
  std::string_view name;
  // Those of the object behind it, or of each object in its list. Without them any name is good there, as for columns.
  NamesInside inside = {};
  Need need = Need::Exact;
};

inline constexpr std::string_view kAnyName = "*";

constexpr NamesInside::operator std::span<const ParameterName>() const { return {m_names, m_count}; }

// Whether a member that the request has by habit asks for nothing: empty, off, or `1=1`.
bool SaysNothing(IJSONObject* input, std::string_view key);
// Whether it is a slip or the other number of that name.
bool IsMisspelt(std::string_view name, std::string_view given);
// Refuses what an object holds under other names than these, at any depth. One that says nothing loses nothing. With
// kAnyName among them it still refuses their slips.
void CheckNames(IJSONObject* object, std::span<const ParameterName> names);
// The same for a whole request, which may have some names by habit. Tables do so for ChangingParameters. `refused` is
// set to the name, unless that holds script.
void CheckRequestNames(IJSONObject* input, std::span<const ParameterName> names, std::string_view* refused = nullptr);

template <class Parameters>
struct ParameterKey {
  std::string_view name;
  // Called only when the input has the key.
  bool (*read)(Parameters& parameters, std::string_view key);
  Need need = Need::Exact;
  // Heeded where the operation changes something.
  NamesInside inside = {};
};

// In the table of ChangingParameters: what is not known is passed over, as by an operation that only reads.
template <class Parameters>
bool PassOver(Parameters&, std::string_view) {
  return true;
}
template <class Parameters>
inline constexpr ParameterKey<Parameters> kOtherKey = {kAnyName, PassOver<Parameters>};

template <const auto& keys, class = OfThisFile>
inline constexpr auto kNamesOf = [] {
  std::array<ParameterName, std::size(keys)> names;
  for (size_t row = 0; row < names.size(); ++row) names[row] = {keys[row].name, keys[row].inside, keys[row].need};
  return names;
}();

// For ReadKeys: refuses a key that its reader has not read, where the need asks for it.
void SettleUnread(IJSONObject* input, std::string_view key, Need need, std::string_view flaw);

// Reads in the order of the table, so that a reader may rely on the keys above it, and stops at the first refusal.
template <const auto& keys, class Parameters, class = OfThisFile>
void ReadKeys(IJSONObject* input, Parameters* parameters) {
  parameters->input = input;
  if constexpr (std::is_base_of_v<ChangingParameters, Parameters>) {
    CheckRequestNames(input, kNamesOf<keys>, &parameters->badKey);
  }

  // A request has few of the keys of a long table, so its members are looked up there and not the other way round.
  static const auto rowByName = [] {
    std::unordered_map<std::string_view, size_t> rows;
    for (size_t row = 0; row < std::size(keys); ++row) rows.emplace(keys[row].name, row);
    return rows;
  }();
  std::array<bool, std::size(keys)> present{};
  for (const JSONMember& member : input->Members()) {
    if (const auto row = rowByName.find(member.key); row != rowByName.end()) present[row->second] = true;
  }

  for (size_t row = 0; row < std::size(keys); ++row) {
    const ParameterKey<Parameters>& key = keys[row];
    if (!present[row] && key.need != Need::Required) continue;
    parameters->badKey = key.name;
    parameters->flaw.clear();
    if (!present[row] || !key.read(*parameters, key.name)) SettleUnread(input, key.name, key.need, parameters->flaw);
  }
  parameters->badKey = {};
}

// All keys of an operation.
template <class Parameters>
struct ParameterTable {
  void (*read)(IJSONObject* input, Parameters* parameters);
  std::span<const ParameterName> names;

  void Read(IJSONObject* input, Parameters* parameters) const { read(input, parameters); }
  // `json` must outlive the parameters.
  void Read(std::string_view json, Parameters* parameters) const { read(ParseJSONInPlace(json), parameters); }
};

// One table of several.
template <class First, class... Others>
constexpr auto Joined(const First& first, const Others&... others) {
  using Key = std::remove_cvref_t<decltype(first[0])>;
  std::array<Key, (sizeof(first) + ... + sizeof(others)) / sizeof(Key)> all{};
  size_t next = 0;
  const auto add = [&](const auto& part) {
    for (const auto& key : part) all[next++] = key;
  };
  add(first);
  (add(others), ...);
  return all;
}

template <class Parameters>
Parameters ParametersOf(const ParameterKey<Parameters>& key);

template <const auto& keys, class = OfThisFile>
inline constexpr ParameterTable<decltype(ParametersOf(keys[0]))> TableOf = {
    ReadKeys<keys, decltype(ParametersOf(keys[0]))>, kNamesOf<keys>};

}  // namespace kelvo
