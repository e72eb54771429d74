#pragma once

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
#include "json/document.h"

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
//   RETURN_IF_FAILED(kReconcileParameters.Read(input, &parameters));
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
};

// Neither absent, null nor an empty text: a form sends all its fields. Its null is the text "null".
bool IsGiven(IJSONObject* input, std::string_view key);

// Each Take is S_OK when the member is of that kind, else S_FALSE with the value as it was. Forms and query strings
// know only texts, so "True" and "0.50" count.

// 1 and 0 count too.
HRESULT Take(IJSONObject* input, std::string_view key, bool* value);
// 3.0 is 3.
HRESULT Take(IJSONObject* input, std::string_view key, int32_t* value);
HRESULT Take(IJSONObject* input, std::string_view key, int64_t* value);
// NaN is none.
HRESULT Take(IJSONObject* input, std::string_view key, double* value);
// A text that may come back in an answer; E_FAIL, with the key, when it holds script.
HRESULT Take(IJSONObject* input, std::string_view key, String* value);
// With or without braces.
HRESULT Take(IJSONObject* input, std::string_view key, Guid* value);
// Ids: an array of whole numbers, or a text of them between commas.
HRESULT Take(IJSONObject* input, std::string_view key, std::vector<int64_t>* value);
HRESULT Take(IJSONObject* input, std::string_view key, std::vector<int32_t>* value);
// An array of texts, or a text of them between commas. They are not searched for script.
HRESULT Take(IJSONObject* input, std::string_view key, std::vector<String>* value);
// Children of the request, not copies.
HRESULT Take(IJSONObject* input, std::string_view key, ComPtr<IJSONObject>* value);
HRESULT Take(IJSONObject* input, std::string_view key, ComPtr<IJSONArray>* value);

// For a member that must tell whether it was sent.
template <class T>
HRESULT Take(IJSONObject* input, std::string_view key, std::optional<T>* value) {
  T taken{};
  const HRESULT read = Take(input, key, &taken);
  if (read == S_OK) *value = std::move(taken);
  return read;
}

// Whether an optional value could be read; if not, its words must not turn up in a later error answer.
bool Readable(HRESULT result);

// The readers of a table. One of your own has the same form, and gives S_FALSE for a value that it cannot read.

// By the type of its member.
template <auto member, class Parameters>
HRESULT Plain(Parameters& parameters, std::string_view key) {
  return Take(parameters.input, key, &(parameters.*member));
}

// By a reader of the struct that it is built on.
template <auto read, class Parameters>
HRESULT By(Parameters& parameters, std::string_view key) {
  return read(parameters, key);
}

// A text that is not searched for script, such as SQL.
template <auto member, class Parameters>
HRESULT Unchecked(Parameters& parameters, std::string_view key) {
  auto text = Member<String>(parameters.input, key);
  if (text) parameters.*member = std::move(*text);
  return text ? S_OK : S_FALSE;
}

// Items between commas, which a JSON body may send as an array of texts and numbers.
HRESULT TakeListed(IJSONObject* input, std::string_view key, String* value);

template <auto member, class Parameters>
HRESULT Listed(Parameters& parameters, std::string_view key) {
  return TakeListed(parameters.input, key, &(parameters.*member));
}

// An array, or one made of a text with commas. A piece that is no whole number stays a text, so that the operation
// refuses it in its own words.
HRESULT TakeNumbers(IJSONObject* input, std::string_view key, ComPtr<IJSONArray>* value);

template <auto member, class Parameters>
HRESULT Numbers(Parameters& parameters, std::string_view key) {
  return TakeNumbers(parameters.input, key, &(parameters.*member));
}

// A Moment, in milliseconds or as a Date.
template <auto member, class Parameters>
HRESULT AnyMoment(Parameters& parameters, std::string_view key) {
  double number = 0;
  const HRESULT read = Take(parameters.input, key, &number);
  if (read == S_OK) parameters.*member = MomentFromNumber(number);
  return read;
}

enum class Case { Exact, Ignored };

// A text of a code table. Any other is S_FALSE, or with `refusal` that code.
template <auto member, const auto& table, Case letters, HRESULT refusal = S_OK, class Parameters>
HRESULT Code(Parameters& parameters, std::string_view key) {
  if (!IsGiven(parameters.input, key)) return S_FALSE;
  const String text = Member<String>(parameters.input, key).value_or("");
  const auto code = letters == Case::Exact ? CodeOf(table, text) : CodeOfNoCase(table, text);
  if (!code) return Failed(refusal) ? RefuseParameter(refusal, key) : S_FALSE;
  using Kept = std::remove_reference_t<decltype(parameters.*member)>;
  if constexpr (requires { typename Kept::value_type; }) {
    parameters.*member = static_cast<Kept::value_type>(*code);
  } else {
    parameters.*member = static_cast<Kept>(*code);
  }
  return S_OK;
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

struct ParameterName {
  std::string_view name;
  Need need = Need::Exact;
};

template <class Parameters>
struct ParameterKey {
  std::string_view name;
  // Called only when the input has the key.
  HRESULT (*read)(Parameters& parameters, std::string_view key);
  Need need = Need::Exact;
};

// For ReadKeys: what the need makes of a reader's result.
HRESULT SettleKey(HRESULT read, std::string_view key, Need need, RequestParameters* parameters);

// Reads in the order of the table, so that a reader may rely on the keys above it, and stops at the first failure.
template <const auto& keys, class Parameters>
HRESULT ReadKeys(IJSONObject* input, Parameters* parameters) {
  if (!input) return E_POINTER;
  parameters->input = input;

  // A request has few of the keys of a long table, so its members are looked up there and not the other way round.
  static const auto rowByName = [] {
    std::unordered_map<std::string_view, size_t> rows;
    for (size_t row = 0; row < std::size(keys); ++row) rows.emplace(keys[row].name, row);
    return rows;
  }();
  std::array<bool, std::size(keys)> present{};
  String name;
  for (int32_t index = 0, count = input->Count(); index < count; ++index) {
    RETURN_IF_FAILED(input->GetAt(index, &name, nullptr));
    if (const auto row = rowByName.find(name); row != rowByName.end()) present[row->second] = true;
  }

  for (size_t row = 0; row < std::size(keys); ++row) {
    const ParameterKey<Parameters>& key = keys[row];
    if (!present[row] && key.need != Need::Required) continue;
    RETURN_IF_FAILED(
        SettleKey(present[row] ? key.read(*parameters, key.name) : S_FALSE, key.name, key.need, parameters));
  }
  return S_OK;
}

// All keys of an operation.
template <class Parameters>
struct ParameterTable {
  HRESULT (*read)(IJSONObject* input, Parameters* parameters);
  std::span<const ParameterName> names;

  HRESULT Read(IJSONObject* input, Parameters* parameters) const { return read(input, parameters); }
  HRESULT Read(std::string_view json, Parameters* parameters) const {
    ComPtr<IJSONObject> input;
    RETURN_IF_FAILED(ParseJSON(json, input.Out()));
    return read(input, parameters);
  }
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

template <const auto& keys>
inline constexpr auto kNamesOf = [] {
  std::array<ParameterName, std::size(keys)> names;
  for (size_t row = 0; row < names.size(); ++row) names[row] = {keys[row].name, keys[row].need};
  return names;
}();

template <class Parameters>
Parameters ParametersOf(const ParameterKey<Parameters>& key);

template <const auto& keys>
inline constexpr ParameterTable<decltype(ParametersOf(keys[0]))> TableOf = {
    ReadKeys<keys, decltype(ParametersOf(keys[0]))>, kNamesOf<keys>};

}  // namespace kelvo
