/*
 * Reads typed members of one JSON object and keeps account of the keys asked for. Lookups go
 * through Has, which notes the key in m_asked, and RefuseOtherMembers later rejects the members
 * that are not noted there. ReadObject and ReadEach do this for their child readers once the
 * callback is done; whoever makes a reader must call it after the last read.
 */
#include "json/entry_reader.h"

namespace kelvo {

bool EntryReader::Read(std::string_view key, std::vector<String>* texts) {
  ComPtr<IJSONArray> array;
  if (!Read(key, &array)) return false;
  texts->assign(array->Count(), {});
  for (int32_t i = 0; i < array->Count(); ++i) {
    if (!array->Get(i, &(*texts)[i])) Reject(key, "must hold texts");
  }
  return true;
}

Variant EntryReader::Value(std::string_view key) { return Has(key) ? m_entry->GetVariant(key) : Variant(); }

bool EntryReader::ReadObject(std::string_view key, const Work<void(EntryReader&)>& read) {
  ComPtr<IJSONObject> object;
  if (!Read(key, &object)) return false;
  EntryReader child(object, PathTo(key));
  read(child);
  child.RefuseOtherMembers();
  return true;
}

void EntryReader::ReadEach(std::string_view key, const Work<void(EntryReader&)>& read) {
  ComPtr<IJSONArray> array;
  if (!Read(key, &array)) return;
  for (int32_t i = 0; i < array->Count(); ++i) {
    // The second "layers" element gives "layers[1]", which Reject and PathTo then put behind the
    // path of this reader.
    const String place = Format("%s[%d]", key, i);
    ComPtr<IJSONObject> object;
    if (!array->Get(i, &object)) Reject(place, "must be an object");
    EntryReader element(object, PathTo(place));
    read(element);
    element.RefuseOtherMembers();
  }
}

// Has comes first because it notes the key; otherwise RefuseOtherMembers would reject the null
// member.
bool EntryReader::IsNull(std::string_view key) { return !Has(key) && m_entry->Kind(key) == JSONKind::null; }

std::vector<String> EntryReader::Keys() const {
  std::vector<String> keys;
  for (const JSONMember& member : m_entry->Members()) keys.push_back(member.key);
  return keys;
}

void EntryReader::RefuseOtherMembers() const {
  for (const JSONMember& member : m_entry->Members()) {
    if (!m_asked.contains(member.key)) Reject(member.key, "is not known");
  }
}

void EntryReader::Reject(std::string_view key, std::string_view reason) const {
  Fail(E_FAIL, Format("%s %s.", PathTo(key), reason));
}

bool EntryReader::Has(std::string_view key) {
  m_asked.emplace(key);
  const JSONKind kind = m_entry->Kind(key);
  return kind != JSONKind::absent && kind != JSONKind::null;
}

String EntryReader::PathTo(std::string_view key) const {
  return m_path.empty() ? String(key) : Format("%s.%s", m_path, key);
}

}  // namespace kelvo
