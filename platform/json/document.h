#pragma once

#include <optional>
#include <string_view>

#include "com/date.h"
#include "com/unknown.h"
#include "com/variant.h"

// JSON objects and arrays that can be read and changed.
namespace kelvo {

class JSONWriter;
struct IJSONArray;
struct IStream;

// A number without fraction is an integer.
enum class JSONKind { absent, null, boolean, integer, number, text, object, array };

inline constexpr Guid kJSONObjectClass = "DB25E387-8D9F-4D79-B1DF-8F65694465F0"_guid;
inline constexpr Guid kJSONArrayClass = "7F763998-814E-45BD-9EBD-28CDA2A10FC6"_guid;

// Members keep the order of adding; a key that is added again replaces the value and keeps its place. A child is
// shared, not copied: what is put into it later shows in the parent.
struct IJSONObject : IUnknown {
  static constexpr Guid kIids[] = {"EEA70515-FA6B-4DEE-AB79-D7935BF3A838"_guid,
                                   "2BBE5286-7C65-4FE4-9D51-C9F2A764DC10"_guid,
                                   "912E9E23-2730-4194-AF50-2ED87FB62289"_guid};

  // Replaces the content; an empty text is an empty object. What is not wholly one object in UTF-8, or nests deeper
  // than 256, is E_INVALIDARG and leaves the object empty.
  virtual HRESULT Parse(std::string_view text) noexcept = 0;
  virtual JSONKind Kind(std::string_view key) noexcept = 0;

  // S_FALSE when the member is absent, null, of another type or too large. A text also takes a number or a boolean.
  virtual HRESULT Get(std::string_view key, bool* value) noexcept = 0;
  virtual HRESULT Get(std::string_view key, int32_t* value) noexcept = 0;
  virtual HRESULT Get(std::string_view key, int64_t* value) noexcept = 0;
  virtual HRESULT Get(std::string_view key, double* value) noexcept = 0;
  virtual HRESULT Get(std::string_view key, String* value) noexcept = 0;
  virtual HRESULT Get(std::string_view key, IJSONObject** value) noexcept = 0;
  virtual HRESULT Get(std::string_view key, IJSONArray** value) noexcept = 0;
  // Null is VT_NULL, an integer VT_I4 or VT_I8, a child VT_UNKNOWN; S_FALSE when absent.
  virtual HRESULT GetVariant(std::string_view key, Variant* value) noexcept = 0;
  // From milliseconds since 1970, as a number or a text of digits.
  virtual HRESULT GetDate(std::string_view key, Date* date) noexcept = 0;

  virtual int32_t Count() noexcept = 0;
  // Either out value may be null.
  virtual HRESULT GetAt(int32_t index, String* key, Variant* value) noexcept = 0;

  // A date becomes milliseconds since 1970, bytes and memory streams Base64, NaN and infinity null, a timestamp with
  // offset its ISO text, a list an array, a property set an object. Other objects are E_INVALIDARG.
  virtual HRESULT Add(std::string_view key, const Variant& value) noexcept = 0;
  // For code that builds a document: the same, but a failure is thrown.
  void Put(std::string_view key, const Variant& value) { ThrowIfFailed(Add(key, value)); }
  virtual HRESULT AddObject(std::string_view key, IJSONObject** child = nullptr) noexcept = 0;
  virtual HRESULT AddArray(std::string_view key, IJSONArray** child = nullptr) noexcept = 0;
  // One ready value, written as it is and parsed only when somebody asks for it.
  virtual HRESULT AddRaw(std::string_view key, std::string_view json) noexcept = 0;

  // S_OK also when absent.
  virtual HRESULT Remove(std::string_view key) noexcept = 0;
  virtual void RemoveAll() noexcept = 0;

  virtual HRESULT ToText(String* json) noexcept = 0;
  // The members alone, into the object that the writer has open.
  virtual HRESULT WriteContent(JSONWriter* writer) noexcept = 0;
};

// As IJSONObject, with an index in place of the key. An index outside is absent, and a number is no text.
struct IJSONArray : IUnknown {
  static constexpr Guid kIids[] = {"4ABE3BC0-6D3C-4FBA-9C55-C9AC7C32D9B1"_guid,
                                   "71208A81-C9E0-48C9-A81A-18558CB6EA2E"_guid};

  virtual HRESULT Parse(std::string_view text) noexcept = 0;
  virtual int32_t Count() noexcept = 0;
  virtual JSONKind Kind(int32_t index) noexcept = 0;

  virtual HRESULT Get(int32_t index, bool* value) noexcept = 0;
  virtual HRESULT Get(int32_t index, int32_t* value) noexcept = 0;
  virtual HRESULT Get(int32_t index, int64_t* value) noexcept = 0;
  virtual HRESULT Get(int32_t index, double* value) noexcept = 0;
  virtual HRESULT Get(int32_t index, String* value) noexcept = 0;
  virtual HRESULT Get(int32_t index, IJSONObject** value) noexcept = 0;
  virtual HRESULT Get(int32_t index, IJSONArray** value) noexcept = 0;
  virtual HRESULT GetVariant(int32_t index, Variant* value) noexcept = 0;

  virtual HRESULT Add(const Variant& value) noexcept = 0;
  void Put(const Variant& value) { ThrowIfFailed(Add(value)); }
  virtual HRESULT AddObject(IJSONObject** child = nullptr) noexcept = 0;
  virtual HRESULT AddArray(IJSONArray** child = nullptr) noexcept = 0;
  virtual HRESULT AddRaw(std::string_view json) noexcept = 0;

  virtual HRESULT Remove(int32_t index) noexcept = 0;
  virtual void RemoveAll() noexcept = 0;

  virtual HRESULT ToText(String* json) noexcept = 0;
  virtual HRESULT WriteContent(JSONWriter* writer) noexcept = 0;
};

// New and empty.
ComPtr<IJSONObject> MakeJSONObject();
ComPtr<IJSONArray> MakeJSONArray();

// A new document from a text, by the rules of Parse.
HRESULT ParseJSON(std::string_view text, IJSONObject** object);
HRESULT ParseJSON(std::string_view text, IJSONArray** array);

// From the position to the end, in UTF-8 or UTF-16. An empty stream is a failure.
HRESULT ReadJSON(IStream* stream, IJSONObject** object);
HRESULT ReadJSON(IStream* stream, IJSONArray** array);

// The short way to Get, also for a null object; children come as ComPtr<IJSONObject> or ComPtr<IJSONArray>.
template <class T>
std::optional<T> Member(IJSONObject* object, std::string_view key) {
  T value{};
  if constexpr (requires { value.Out(); }) {
    if (object && object->Get(key, value.Out()) == S_OK) return value;
  } else {
    if (object && object->Get(key, &value) == S_OK) return value;
  }
  return std::nullopt;
}

// A form parameter of a request: "true", "false", a number spelt as we would write it, and a whole object or array
// become that; all else stays text.
HRESULT AddFormValue(IJSONObject* object, std::string_view key, std::string_view text);

}  // namespace kelvo
