#include "json/document.h"

#include "base/text.h"
#include "com/class_table.h"
#include "com/error_info.h"
#include "com/stream.h"
#include "json/document/containers.h"
#include "json/in_place.h"
#include "json/writer.h"

namespace kelvo {

namespace {

constexpr ClassInfo kClasses[] = {
    {kJSONObjectClass, "JSONObject", nullptr, nullptr, false, CreateInstanceOf<JSONObject>},
    {kJSONArrayClass, "JSONArray", nullptr, nullptr, false, CreateInstanceOf<JSONArray>},
};
const ClassRegistration kRegistration(kClasses);

template <class Container, class Interface>
HRESULT ParseAs(std::string_view text, Interface** document) {
  if (!document) return E_POINTER;
  *document = nullptr;
  const auto parsed = Make<Container>();
  RETURN_IF_FAILED(parsed->Parse(text));
  return parsed.CopyTo(document);
}

template <class Interface>
HRESULT ReadAs(IStream* stream, Interface** document) {
  if (!stream || !document) return E_POINTER;
  *document = nullptr;
  String text;
  RETURN_IF_FAILED(GuardedOut(&text, [&] { return DecodeText(ReadRest(stream)); }));
  if (text.empty()) return Refuse(E_INVALIDARG, "Invalid JSON: the document is empty.");
  return ParseJSON(text, document);
}

// "007" and "1.50" must stay texts: they may be keys or names.
bool IsOwnSpelling(const JSONNode& node, std::string_view text) {
  JSONWriter writer;
  node.WriteTo(&writer, {});
  return writer.TakeText() == text;
}

HRESULT AddTyped(IJSONObject* object, std::string_view key, std::string_view text, LongLists lists) {
  if (!object) return E_POINTER;
  JSONNode node;
  String problem;
  Variant value;
  if (Succeeded(ParseNode(text, &node, &problem, lists))) Ignore(node.Get(&value));
  const bool isTyped = value.Object() || (!value.IsNothing() && !value.IsText() && IsOwnSpelling(node, text));
  return object->Add(key, isTyped ? value : Variant(String(text)));
}

}  // namespace

ComPtr<IJSONObject> MakeJSONObject() { return Make<JSONObject>(); }

ComPtr<IJSONArray> MakeJSONArray() { return Make<JSONArray>(); }

HRESULT ParseJSON(std::string_view text, IJSONObject** object) { return ParseAs<JSONObject>(text, object); }

HRESULT ParseJSON(std::string_view text, IJSONArray** array) { return ParseAs<JSONArray>(text, array); }

HRESULT ReadJSON(IStream* stream, IJSONObject** object) { return ReadAs(stream, object); }

HRESULT ReadJSON(IStream* stream, IJSONArray** array) { return ReadAs(stream, array); }

HRESULT AddFormValue(IJSONObject* object, std::string_view key, std::string_view text) {
  return AddTyped(object, key, text, LongLists::read);
}

HRESULT AddFormValueInPlace(IJSONObject* object, std::string_view key, std::string_view text) {
  return AddTyped(object, key, text, LongLists::leftInText);
}

HRESULT ParseJSONInPlace(std::string_view text, IJSONObject** object) {
  if (text.empty() || !object) return ParseJSON(text, object);
  *object = nullptr;
  JSONNode root;
  String problem;
  if (Failed(ParseNode(text, &root, &problem, LongLists::leftInText))) return Refuse(E_INVALIDARG, problem);
  return root.Get(object) == S_OK ? S_OK : Refuse(E_INVALIDARG, "Invalid JSON: an object is expected.");
}

HRESULT PeekObject(IJSONArray* array, int32_t index, IJSONObject** object) {
  if (!array) return E_POINTER;
  const auto* own = dynamic_cast<JSONArray*>(array);
  return own && !own->Unread(index).empty() ? ParseJSON(own->Unread(index), object) : array->Get(index, object);
}

}  // namespace kelvo
