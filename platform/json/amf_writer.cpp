/*
 * Writes values as AMF3 into a buffer that goes to the stream in blocks. A stack of open scopes
 * counts the names or values each one still expects, and a call out of turn fails with E_FAIL.
 * Object layouts are numbered as they are written, so that later objects can refer to them. Finish
 * must come last, with all scopes closed, or the end of the output stays in the buffer.
 */
#include "json/amf_writer.h"

#include <bit>
#include <cmath>

#include "json/document/parser.h"

namespace kelvo {

namespace {

constexpr char kNullMarker = 0x01;
constexpr char kFalseMarker = 0x02;
constexpr char kTrueMarker = 0x03;
constexpr char kIntegerMarker = 0x04;
constexpr char kDoubleMarker = 0x05;
constexpr char kStringMarker = 0x06;
constexpr char kArrayMarker = 0x09;
constexpr char kObjectMarker = 0x0A;
constexpr char kBytesMarker = 0x0C;

// Integers have 29 bits with the sign, from -268,435,456 to 268,435,455.
constexpr int64_t kIntegerLimit = 1 << 28;
constexpr uint64_t kVariableMask = (1 << 29) - 1;
constexpr size_t kAmfPassOnSize = 64 * 1024;

void AppendBigEndian(String* bytes, uint64_t number, int size) {
  while (size--) *bytes += static_cast<char>(number >> (8 * size));
}

void Expect(bool condition) {
  if (!condition) Fail(E_FAIL);
}

}  // namespace

AMFWriter::AMFWriter(IStream* stream) : m_stream(stream) {
  if (!stream) Fail(E_POINTER);
}

bool AMFWriter::IsIn(Scope::Kind kind) const { return !m_open.empty() && m_open.back().kind == kind; }

void AMFWriter::PassOn() {
  ThrowIfFailed(WriteBytes(m_stream, m_bytes));
  m_bytes.clear();
}

void AMFWriter::BeginValue(char marker) {
  if (m_bytes.size() >= kAmfPassOnSize) PassOn();
  // The value is charged to the scope around it, so callers open their own scope only afterwards.
  // Outside of all scopes the number of values is free.
  if (!m_open.empty()) Expect(!IsIn(Scope::Kind::traits) && m_open.back().due-- > 0);
  m_bytes += marker;
}

// Seven bits to a byte, but eight in the fourth.
void AMFWriter::AppendVariable(uint64_t number) {
  Expect(number <= kVariableMask);
  // 300 needs two bytes, 82 2C in hexadecimal. From 2,097,152 on there are four, and leading zero
  // groups must be written too: that number becomes 80 C0 80 00, since a reader takes eight bits
  // only from a fourth byte.
  const int lastBits = number >> 21 ? 8 : 7;
  for (int shift = lastBits + 14; shift >= lastBits; shift -= 7) {
    if (lastBits == 8 || number >> shift) m_bytes += static_cast<char>(number >> shift | 0x80);
  }
  m_bytes += static_cast<char>(number & ((1u << lastBits) - 1));
}

void AMFWriter::AppendCounted(std::string_view bytes) {
  // The low bit says that the bytes follow here. "abc" starts with 7, an empty text is the single
  // byte 1, and more than 268,435,455 bytes fail.
  AppendVariable(bytes.size() << 1 | 1);
  m_bytes += bytes;
}

void AMFWriter::StartTypedObject(std::string_view className, int32_t sealedCount, bool dynamic, int32_t* index) {
  Expect(sealedCount >= 0);
  BeginValue(kObjectMarker);
  AppendVariable(static_cast<uint64_t>(sealedCount) << 4 | (dynamic ? 0b1011 : 0b0011));
  AppendCounted(className);
  m_open.push_back({Scope::Kind::traits, sealedCount, static_cast<int32_t>(m_traits.size())});
  // Each layout gets an entry, even if nobody asked for its index, because the reader numbers all
  // of them.
  m_traits.push_back({sealedCount, dynamic});
  if (index) *index = m_open.back().traits;
}

void AMFWriter::StartObject(std::string_view className, std::initializer_list<std::string_view> members, bool dynamic,
                            int32_t* index) {
  // `index` must not be null and has to start negative. The first object stores its number there
  // and later ones refer to it, so it belongs to one layout and one writer.
  if (*index >= 0) return ReferTypedObject(*index);
  StartTypedObject(className, static_cast<int32_t>(members.size()), dynamic, index);
  for (const std::string_view member : members) WriteMemberName(member);
  EndTraits();
}

void AMFWriter::EndTraits() {
  Expect(IsIn(Scope::Kind::traits) && m_open.back().due == 0);
  m_open.back().kind = Scope::Kind::object;
  // The same scope now counts the values of the sealed members instead of their names.
  m_open.back().due = m_traits[m_open.back().traits].sealedCount;
}

void AMFWriter::ReferTypedObject(int32_t index) {
  // A negative index becomes huge in the cast and fails as well.
  Expect(static_cast<size_t>(index) < m_traits.size());
  BeginValue(kObjectMarker);
  AppendVariable(static_cast<uint64_t>(index) << 2 | 0b01);
  m_open.push_back({Scope::Kind::object, m_traits[index].sealedCount, index});
}

void AMFWriter::WriteMemberName(std::string_view name) {
  // The empty name would end the dynamic members.
  Expect(!name.empty() && !m_open.empty());
  Scope& scope = m_open.back();
  if (scope.kind == Scope::Kind::traits) {
    Expect(scope.due-- > 0);
  } else {
    // Dynamic members come after all sealed values, and each name makes exactly one value due; a
    // second name without a value in between fails.
    Expect(scope.kind == Scope::Kind::object && m_traits[scope.traits].dynamic && scope.due++ == 0);
  }
  AppendCounted(name);
}

void AMFWriter::EndObject() {
  Expect(IsIn(Scope::Kind::object) && m_open.back().due == 0);
  // The empty name ends the dynamic members; a reader does not expect it in an object that has
  // none.
  if (m_traits[m_open.back().traits].dynamic) AppendCounted({});
  m_open.pop_back();
}

void AMFWriter::StartArray(int32_t count) {
  Expect(count >= 0);
  BeginValue(kArrayMarker);
  AppendVariable(static_cast<uint64_t>(count) << 1 | 1);
  // Ends the named part of the array at once; the counted values follow.
  AppendCounted({});
  m_open.push_back({Scope::Kind::array, count});
}

void AMFWriter::EndArray() {
  Expect(IsIn(Scope::Kind::array) && m_open.back().due == 0);
  m_open.pop_back();
}

void AMFWriter::WriteNull() { BeginValue(kNullMarker); }

void AMFWriter::WriteBoolean(bool value) { BeginValue(value ? kTrueMarker : kFalseMarker); }

void AMFWriter::WriteInteger(int64_t value) {
  if (value < -kIntegerLimit || value >= kIntegerLimit) return WriteDouble(static_cast<double>(value));
  BeginValue(kIntegerMarker);
  // Negative numbers keep their low 29 bits: -1 becomes FF FF FF FF.
  AppendVariable(static_cast<uint64_t>(value) & kVariableMask);
}

void AMFWriter::WriteDouble(double value) {
  BeginValue(kDoubleMarker);
  AppendBigEndian(&m_bytes, std::bit_cast<uint64_t>(value), 8);
}

void AMFWriter::WriteString(std::string_view text) {
  BeginValue(kStringMarker);
  AppendCounted(text);
}

void AMFWriter::WriteVariant(const Variant& value) {
  if (value.IsDouble() && std::isfinite(value.Number())) return WriteDouble(value.Number());
  if (const auto stream = query<IMemoryStream>(value.Object()); stream || value.IsBytes()) {
    // Bytes stay binary here instead of passing through JSON, which has no type for them.
    BeginValue(kBytesMarker);
    return AppendCounted(stream ? stream->Bytes() : value.Bytes());
  }
  WriteJSONValue(JSONNode::From(value).Value());
}

void AMFWriter::WriteJSONValue(const Variant& value) {
  // Each level of nesting opens a scope, so this bounds the recursion; scopes that the caller has
  // open count too.
  Expect(m_open.size() <= kDeepestJSON);
  if (value.IsText()) return WriteString(value.Text());
  if (value.IsInteger()) return WriteInteger(value.Integer());
  if (value.IsDouble()) return WriteDouble(value.Number());
  if (value.Type() == VT_BOOL) return WriteBoolean(value.Boolean());
  if (const auto array = query<IJSONArray>(value.Object())) {
    StartArray(array->Count());
    for (int32_t i = 0; i < array->Count(); ++i) WriteJSONValue(array->GetVariant(i));
    EndArray();
  } else if (const auto object = query<IJSONObject>(value.Object())) {
    // A layout without sealed members, as the names differ from object to object; all members are
    // written as dynamic ones.
    StartTypedObject({}, 0, true, nullptr);
    EndTraits();
    for (auto& [key, node] : object->Members()) {
      WriteMemberName(key);
      WriteJSONValue(node.Value());
    }
    EndObject();
  } else {
    WriteNull();
  }
}

void AMFWriter::Finish() {
  Expect(m_open.empty());
  PassOn();
}

}  // namespace kelvo
