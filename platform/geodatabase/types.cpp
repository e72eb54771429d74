/*
 * Holds the working parts of the geodatabase's small shared values: a set of object ids, the
 * comparison of two field values, and what a replica's option bits permit and how they are
 * spelled. The id set takes ids in any order and puts off sorting until it is read, so long runs
 * of additions stay cheap. Values are compared by what they mean, through a chain of cases whose
 * order matters.
 */
#include "geodatabase/types.h"

#include <algorithm>

#include "com/stream.h"
#include "geometry/geometry.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

// A blob comes as bytes or as a stream.
std::optional<std::string_view> BlobOf(const Variant& value) {
  if (value.IsBytes()) return value.Bytes();
  if (const auto stream = query<IMemoryStream>(value.Object())) return stream->Bytes();
  return std::nullopt;
}

bool IsNumber(const Variant& value) { return value.IsInteger() || value.IsDouble(); }

// Nothing equals only nothing. An integer and a double meet as numbers, so 2 and 2.0 are the same;
// a blob never equals a value that is no blob.
bool AreSame(const Variant& a, const Variant& b) {
  if (a.IsNothing() || b.IsNothing()) return a.IsNothing() && b.IsNothing();
  if (a.IsInteger() && b.IsInteger()) return a.Integer() == b.Integer();
  if (IsNumber(a) && IsNumber(b)) return a.Number() == b.Number();
  if (a.Type() == VT_DATE && b.Type() == VT_DATE) return ToMoment(a.DateValue()) == ToMoment(b.DateValue());
  if (const auto blob = BlobOf(a)) return blob == BlobOf(b);
  const auto first = query<IGeometry>(a.Object()), second = query<IGeometry>(b.Object());
  return first && second ? SameCoordinates(first->Get(), second->Get()) : a == b;
}

}  // namespace

void IdSet::Add(int64_t id) {
  if (id < 0) return;
  // Without this, a count left from before the move would exceed the size, and later ids would be
  // taken for sorted.
  if (m_ids.empty()) m_ordered = 0;  // it may have been moved from
  if (m_ordered == m_ids.size() && (m_ids.empty() || id > m_ids.back())) ++m_ordered;
  m_ids.push_back(id);
}

void IdSet::AddAll(std::span<const int64_t> ids) {
  for (int64_t id : ids) Add(id);
}

bool IdSet::Contains(int64_t id) const {
  const std::span<const int64_t> ids = Items();
  return std::binary_search(ids.begin(), ids.end(), id);
}

// Sorts only the tail and merges it in. After adding 3, 5, 4, 5 the ordered part is 3, 5 and the
// tail 4, 5; the merge gives 3, 4, 5, 5 and the duplicate goes.
std::span<const int64_t> IdSet::Items() const {
  if (m_ordered < m_ids.size()) {
    const auto waiting = m_ids.begin() + m_ordered;
    std::sort(waiting, m_ids.end());
    std::inplace_merge(m_ids.begin(), waiting, m_ids.end());
    m_ids.erase(std::unique(m_ids.begin(), m_ids.end()), m_ids.end());
    m_ordered = m_ids.size();
  }
  return m_ids;
}

bool IdSet::operator==(const IdSet& other) const { return std::equal(begin(), end(), other.begin(), other.end()); }

HRESULT SameValue(const Variant& a, const Variant& b, bool* same) {
  if (!same) return E_POINTER;
  *same = AreSame(a, b);
  return S_OK;
}

bool SyncDataOptions::Allows(FeatureType type) const {
  if (type == FeatureType::Annotation) return Has(Annotations);
  return type != FeatureType::Dimension || Has(Dimensions);
}

String SyncDataOptions::ToText() const {
  String text;
  for (const CodeText& option : syncDataOptions) {
    if (Has(option.code)) text.append(text.empty() ? "" : ",").append(option.text);
  }
  return text;
}

}  // namespace kelvo
