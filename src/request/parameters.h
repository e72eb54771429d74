#pragma once

#include <array>
#include <optional>
#include <unordered_map>
#include <vector>

#include "base/text.h"
#include "json/code_table.h"
#include "request/request_values.h"

// The parameters of a request are a struct, filled by a table of keys:
//
//   struct Reconcile : RequestParameters {
//     Guid sessionId;
//     bool withPost = false;
//   };
//   constexpr ParameterKey<Reconcile> kKeys[] = {
//       {c_sessionId, Plain<&Reconcile::sessionId>, Need::Required},
//       {c_withPost, Plain<&Reconcile::withPost>, Need::Exact},
//   };
//   RETURN_IF_FAILED(ReadKeys<kKeys>(input, &parameters));
namespace orvane {

struct RequestParameters {
  // What was read.
  ComPtr<IJSONObject> input;
  // The key at which the reading failed.
  std::string_view badKey;
  // The first binding key that could not be read.
  std::string_view passedOver;
};

// Each Take is S_OK when the member is of that kind, else S_FALSE with the value as it was. A form leaves "True" and
// "0.50" as texts; they count, since dropping them would silently run another request than the client meant.

HRESULT Take(IJSONObject* input, std::string_view key, bool* value);
HRESULT Take(IJSONObject* input, std::string_view key, int32_t* value);
HRESULT Take(IJSONObject* input, std::string_view key, int64_t* value);
HRESULT Take(IJSONObject* input, std::string_view key, double* value);
// E_FAIL when it holds script.
HRESULT Take(IJSONObject* input, std::string_view key, String* value);
// With or without braces.
HRESULT Take(IJSONObject* input, std::string_view key, Guid* value);
// Ids: an array of whole numbers, or a text of them between commas.
HRESULT Take(IJSONObject* input, std::string_view key, std::vector<int64_t>* value);
HRESULT Take(IJSONObject* input, std::string_view key, std::vector<int32_t>* value);
// An array of texts, or a text of them between commas. They are not searched for script.
HRESULT Take(IJSONObject* input, std::string_view key, std::vector<String>* value);
// Of any type, as JSON, "x,y" or a box.
HRESULT Take(IJSONObject* input, std::string_view key, Shape* value);
HRESULT Take(IJSONObject* input, std::string_view key, ComPtr<ISpatialReference>* value);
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

// As Take, but of the expected type, and a failure says what is wrong with the shape.
HRESULT ReadShapeParameter(IJSONObject* input, std::string_view key, GeometryType expected, Shape* shape);

// Whether an optional value could be read; if not, its words must not turn up in a later error answer.
bool Readable(HRESULT result);

// The readers of a table. One of your own has the same form, and gives S_FALSE for a value that it cannot read.

// By the type of its member.
template <auto member, class Parameters>
HRESULT Plain(Parameters& parameters, std::string_view key) {
  return Take(parameters.input, key, &(parameters.*member));
}

// A text that is not searched for script, such as SQL.
template <auto member, class Parameters>
HRESULT Unchecked(Parameters& parameters, std::string_view key) {
  auto text = Member<String>(parameters.input, key);
  if (text) parameters.*member = std::move(*text);
  return text ? S_OK : S_FALSE;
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

// A text of a code table. Any other leaves the default, or with `refusal` stops the reader.
template <auto member, const auto& table, Case letters, HRESULT refusal = S_OK, class Parameters>
HRESULT Code(Parameters& parameters, std::string_view key) {
  String text;
  if (const HRESULT read = Take(parameters.input, key, &text); read != S_OK) return read;
  const auto code = letters == Case::Exact ? CodeOf(table, text) : CodeOfNoCase(table, text);
  if (!code) return Failed(refusal) ? RefuseParameter(refusal, key) : S_FALSE;
  parameters.*member = static_cast<std::remove_reference_t<decltype(parameters.*member)>>(*code);
  return S_OK;
}

// Not even script in it stops the reader.
template <class Parameters, HRESULT (*read)(Parameters&, std::string_view)>
HRESULT Optional(Parameters& parameters, std::string_view key) {
  return Readable(read(parameters, key)) ? S_OK : S_FALSE;
}

// Passed over, it would choose other rows than the client meant.
template <auto member, class Parameters>
HRESULT Strict(Parameters& parameters, std::string_view key) {
  const HRESULT read = Plain<member>(parameters, key);
  return read == S_FALSE && IsGiven(parameters.input, key) ? RefuseParameter(E_INVALIDARG, key) : read;
}

// What becomes of a key that is given but cannot be read.
enum class Need {
  // It is passed over.
  Lenient,
  // It is passed over and noted in `passedOver`: it decides what an edit does, so an edit refuses it.
  Binding,
  // E_PARAMETER_VALUE.
  Exact,
  // The same, and E_PARAMETER_MISSING when it is absent, or null or empty and not read.
  Required,
};

template <class Parameters>
struct ParameterKey {
  std::string_view name;
  // Called only when the input has the key.
  HRESULT (*read)(Parameters& parameters, std::string_view key);
  Need need = Need::Lenient;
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

}  // namespace orvane
