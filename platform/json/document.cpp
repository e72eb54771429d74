/*
 * Builds JSON documents from text, lets them be read and changed by key or index, and writes them
 * back through JSONWriter. The parse functions go through Parse, which asks ParseNode for a root
 * and takes it only if it is of the wanted kind; they differ in whether a failure is raised or
 * comes back as null. An object keeps its members in one vector, with an index beside it once it
 * is large. Removed members stay there as gaps until CloseGaps, so code that relies on positions
 * must close them first.
 */
#include "json/document.h"

#include "base/text.h"
#include "com/class_table.h"
#include "com/stream.h"
#include "json/document/parser.h"
#include "json/in_place.h"
#include "json/writer.h"

namespace kelvo {

namespace {

// Up to here a search through the keys beats keeping an index.
constexpr size_t kMostUnindexed = 64;

constexpr ClassInfo kClasses[] = {
    {kJSONObjectClass, "JSONObject", nullptr, nullptr, false, CreateInstanceOf<IJSONObject>},
    {kJSONArrayClass, "JSONArray", nullptr, nullptr, false, CreateInstanceOf<IJSONArray>},
};
const ClassRegistration kRegistration(kClasses);

template <class Value>
String Spell(const Value& value) {
  JSONWriter writer;
  writer.Write({}, value);
  writer.Finish();
  return writer.TakeText();
}

// Null, with the reason in `problem`, when the text is no such document.
template <class Document>
ComPtr<Document> Parse(std::string_view text, String* problem, LargeValues largeOnes = LargeValues::read,
                       size_t* count = nullptr) {
  // This way out leaves `count` untouched, so a caller that reads it must have set it before.
  if (text.empty()) return Make<Document>();
  ComPtr<Document> document;
  JSONNode root = ParseNode(text, problem, largeOnes, count);
  // An absent root means that ParseNode failed and gave its own reason, which must not be
  // overwritten. `[1]` or `null` read as an object is present but of the wrong kind, and gets this
  // text instead.
  if (!root.Get(&document) && !root.IsAbsent()) {
    *problem =
        Format("Invalid JSON: %s is expected.", std::is_same_v<Document, IJSONObject> ? "an object" : "an array");
  }
  return document;
}

template <class Document, class... Options>
ComPtr<Document> ParseOrFail(std::string_view text, Options... options) {
  String problem;
  ComPtr<Document> document = Parse<Document>(text, &problem, options...);
  if (!document) Fail(E_INVALIDARG, problem);
  return document;
}

// "007" and "1.50" must stay texts: they may be keys or names.
bool IsOwnSpelling(const JSONNode& node, std::string_view text) {
  // Writing the value back is the test: 1.50 comes back as 1.5 and differs, while 15 matches.
  JSONWriter writer;
  node.WriteTo(&writer, {});
  return writer.TakeText() == text;
}

}  // namespace

Guid IJSONObject::ClassId() { return kJSONObjectClass; }

JSONNode* IJSONObject::Find(std::string_view key) {
  // Remove erases the key from the index too, so a hit here is never a gap.
  if (m_index) {
    const auto found = m_index->find(key);
    return found == m_index->end() ? nullptr : &m_members[found->second].node;
  }
  // A gap still carries its old key, and the same key may have been added again behind it, hence
  // the test for absence.
  for (JSONMember& member : m_members) {
    if (member.key == key && !member.node.IsAbsent()) return &member.node;
  }
  return nullptr;
}

void IJSONObject::PutNode(String key, JSONNode node) {
  // A removed key is not found here, so adding it again puts it at the end and not in its old
  // place.
  if (JSONNode* present = Find(key)) {
    *present = std::move(node);
    return;
  }
  m_members.push_back({std::move(key), std::move(node)});
  if (m_index) {
    m_index->emplace(m_members.back().key, m_members.size() - 1);
  } else if (m_members.size() > kMostUnindexed) {
    // The limit counts gaps too, so this starts with the 65th entry. Gaps must go first: a key
    // that was removed and added again has two entries, and emplace would keep the position of the
    // first, dead one.
    CloseGaps();
    auto index = std::make_unique<Index>();
    for (size_t i = 0; i < m_members.size(); ++i) index->emplace(m_members[i].key, i);
    // Assigned last, so that a failure while filling leaves an object without an index and not one
    // with half an index.
    m_index = std::move(index);
  }
}

void IJSONObject::CloseGaps() {
  if (m_removed == 0) return;
  std::erase_if(m_members, [](const JSONMember& member) { return member.node.IsAbsent(); });
  m_removed = 0;
  if (!m_index) return;
  // Every remaining key is in the index, because PutNode and Remove change both together. After a,
  // gap, c the position of c falls from 2 to 1.
  for (size_t i = 0; i < m_members.size(); ++i) m_index->find(m_members[i].key)->second = i;
}

JSONKind IJSONObject::Kind(std::string_view key) {
  JSONNode* node = Find(key);
  return node ? node->Kind() : JSONKind::absent;
}

bool IJSONObject::Get(std::string_view key, String* value) {
  JSONNode* node = Find(key);
  // The pointer is the answer: false for a missing key, true when the node itself gave a text.
  if (!node || node->Get(value)) return node;
  const Variant held = node->Value();
  // Null and children have no spelling as a text and leave `value` alone; the integer 42 becomes
  // "42".
  if (held.IsNothing() || held.Object()) return false;
  *value = Spell(held);
  return true;
}

Variant IJSONObject::GetVariant(std::string_view key) {
  JSONNode* node = Find(key);
  return node ? node->Value() : Variant();
}

std::optional<Date> IJSONObject::GetDate(std::string_view key) {
  const Variant held = GetVariant(key);
  std::optional<Moment> moment;
  // Null, a child or a missing member matches neither test and leaves `moment` empty, which gives
  // no date.
  if (held.IsText()) moment = ParseInteger(held.Text());
  if (held.IsInteger() || held.IsDouble()) moment = held.AsInteger();
  return moment ? std::optional(ToDate(*moment)) : std::nullopt;
}

std::span<JSONMember> IJSONObject::Members() {
  // Callers walk the span directly and would otherwise meet absent nodes.
  CloseGaps();
  return m_members;
}

ComPtr<IJSONObject> IJSONObject::AddObject(std::string_view key) {
  ComPtr<IJSONObject> child = MakeJSONObject();
  PutNode(String(key), JSONNode(child));
  return child;
}

ComPtr<IJSONArray> IJSONObject::AddArray(std::string_view key) {
  ComPtr<IJSONArray> child = MakeJSONArray();
  PutNode(String(key), JSONNode(child));
  return child;
}

void IJSONObject::Remove(std::string_view key) {
  JSONNode* node = Find(key);
  if (!node) return;
  // Must happen together with emptying the node: an index entry that outlived it would make Find
  // return the gap, and a later PutNode would revive the old place.
  if (m_index) m_index->erase(m_index->find(key));
  *node = {};
  // The size still includes the gaps. Of 10 members, five removals leave gaps; the sixth makes 6 >
  // 5 and the vector shrinks to 4, so the cost of moving is spread over many removals.
  if (++m_removed > m_members.size() / 2) CloseGaps();
}

// All three go together: Count subtracts `m_removed`, and the index holds positions in the vector.
void IJSONObject::RemoveAll() {
  m_members.clear();
  m_removed = 0;
  m_index.reset();
}

String IJSONObject::ToText() { return Spell(this); }

void IJSONObject::WriteContent(JSONWriter* writer) const {
  for (const JSONMember& member : m_members) {
    if (!member.node.IsAbsent()) member.node.WriteTo(writer, member.key);
  }
}

Guid IJSONArray::ClassId() { return kJSONArrayClass; }

ComPtr<IJSONObject> IJSONArray::AddObject() {
  ComPtr<IJSONObject> child = MakeJSONObject();
  m_elements.emplace_back(child);
  return child;
}

ComPtr<IJSONArray> IJSONArray::AddArray() {
  ComPtr<IJSONArray> child = MakeJSONArray();
  m_elements.emplace_back(child);
  return child;
}

void IJSONArray::Remove(int32_t index) {
  // An index outside is ignored; the elements behind a removed one move down by one.
  if (Has(index)) m_elements.erase(m_elements.begin() + index);
}

String IJSONArray::ToText() { return Spell(this); }

void IJSONArray::WriteContent(JSONWriter* writer) const {
  for (const JSONNode& element : m_elements) element.WriteTo(writer, {});
}

ComPtr<IJSONObject> MakeJSONObject() { return Make<IJSONObject>(); }

ComPtr<IJSONArray> MakeJSONArray() { return Make<IJSONArray>(); }

template <class Document>
ComPtr<Document> ParseJSON(std::string_view text) {
  return ParseOrFail<Document>(text);
}

template <class Document>
ComPtr<Document> TryParseJSON(std::string_view text) {
  String problem;
  return Parse<Document>(text, &problem);
}

template <class Document>
ComPtr<Document> ReadJSON(IStream* stream) {
  const String text = DecodeText(ReadRest(stream));
  // Tested here because ParseJSON would turn an empty text into an empty document.
  if (text.empty()) Fail(E_INVALIDARG, "Invalid JSON: the document is empty.");
  return ParseJSON<Document>(text);
}

// The templates are defined here and not in the header, so other sources can link only against
// these kinds of document.
template ComPtr<IJSONObject> ParseJSON(std::string_view text);
template ComPtr<IJSONArray> ParseJSON(std::string_view text);
template ComPtr<IJSONObject> TryParseJSON(std::string_view text);
template ComPtr<IJSONArray> TryParseJSON(std::string_view text);
template ComPtr<IJSONObject> ReadJSON(IStream* stream);
template ComPtr<IJSONArray> ReadJSON(IStream* stream);

std::optional<String> TextMember(IJSONObject* object, std::string_view key) {
  // Needs an object, unlike Member, since Kind is asked before Member tests for null.
  return object->Kind(key) == JSONKind::text ? Member<String>(object, key) : std::nullopt;
}

ComPtr<IJSONObject> ParseJSONInPlace(std::string_view text, size_t* count) {
  return ParseOrFail<IJSONObject>(text, LargeValues::opened, count);
}

ComPtr<IJSONObject> TryParseJSONInPlace(std::string_view text) {
  String problem;
  return Parse<IJSONObject>(text, &problem, LargeValues::opened);
}

void AddFormValue(IJSONObject* object, std::string_view key, std::string_view text, size_t* count) {
  String problem;
  // A failure to parse is no error here: the node is then absent and the form's text is stored as
  // it came.
  JSONNode node = ParseNode(text, &problem, LargeValues::left, count);
  const JSONKind kind = node.Kind();
  const bool isContainer = kind == JSONKind::object || kind == JSONKind::array;
  // Relies on the order of JSONKind: past null, without text and containers, only boolean, integer
  // and number remain, and those must also match their spelling. So `true` and `15` become typed,
  // while `null` stays the text "null" and a quoted text keeps its quotes.
  const bool isTyped = isContainer || (kind > JSONKind::null && kind != JSONKind::text && IsOwnSpelling(node, text));
  object->PutNode(String(key), isTyped ? std::move(node) : JSONNode(JSONKind::text, text));
}

ComPtr<IJSONObject> PeekObject(IJSONArray* array, int32_t index) {
  const std::string_view unread = array->Unread(index);
  // This is a separate object parsed from the element's text, so changes to it do not show in the
  // array. The child that Get fetches below is the array's own.
  if (!unread.empty() && array->Kind(index) == JSONKind::object) return ParseJSON(unread);
  ComPtr<IJSONObject> object;
  array->Get(index, &object);
  return object;
}

}  // namespace kelvo
