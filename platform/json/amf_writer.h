#pragma once

#include <initializer_list>
#include <string_view>
#include <vector>

#include "com/stream.h"
#include "com/variant.h"

namespace kelvo {

// Writes AMF3 to a stream. Calls that would not make a readable document, such as fewer elements than announced, are
// E_FAIL.
class AMFWriter {
 public:
  explicit AMFWriter(IStream* stream);

  // The first object of a class: WriteMemberName for each sealed member and EndTraits follow. An empty class name
  // makes an anonymous object. `index` may be null.
  void StartTypedObject(std::string_view className, int32_t sealedCount, bool dynamic, int32_t* index);
  void EndTraits();
  // A later object of that class.
  void ReferTypedObject(int32_t index);
  // Whichever of the two is due: `index` is -1 until the class has had its first object.
  void StartObject(std::string_view className, std::initializer_list<std::string_view> members, bool dynamic,
                   int32_t* index);
  // Behind the values of the sealed members it names a dynamic one, whose value follows.
  void WriteMemberName(std::string_view name);
  void EndObject();

  void StartArray(int32_t count);
  void EndArray();

  void WriteNull();
  void WriteBoolean(bool value);
  // As a double outside 29 bits.
  void WriteInteger(int64_t value);
  void WriteDouble(double value);
  void WriteString(std::string_view text);
  // By the rules of IJSONObject::Put, but bytes stay bytes.
  void WriteVariant(const Variant& value);

  // Does not commit the stream.
  void Finish();

 private:
  struct Traits {
    int32_t sealedCount;
    bool dynamic;
  };
  struct Scope {
    enum class Kind { traits, object, array } kind;
    // The names or values that must still come.
    int32_t due;
    int32_t traits = -1;
  };

  bool IsIn(Scope::Kind kind) const;
  void BeginValue(char marker);
  void AppendVariable(uint64_t number);
  void AppendCounted(std::string_view bytes);
  void WriteJSONValue(const Variant& value);
  void PassOn();

  ComPtr<IStream> m_stream;
  String m_bytes;
  std::vector<Traits> m_traits;
  std::vector<Scope> m_open;
};

}  // namespace kelvo
