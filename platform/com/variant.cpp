/*
 * Manages what a Variant holds outside itself: counted Shared blocks for texts and arrays, and
 * references to objects. Copies of a Variant point to the same block, and the last one to let go
 * deletes it. SafeArray wraps a Variant of array type and is the one that changes a block, after
 * making sure that no other holder sees it.
 */
#include "com/variant.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <vector>

#include "com/persist.h"

namespace kelvo {

static_assert(sizeof(Variant) == 16);

// Texts and byte arrays use `bytes`, other arrays `items`. An empty array and "no text" have none.
struct Variant::Shared {
  String bytes;
  std::vector<Variant> items;
  std::atomic<uint32_t> references{1};
};

// Shares the elements; a later Add to the array copies them first, so this variant keeps its
// value.
Variant::Variant(const SafeArray& array) noexcept : Variant(array.m_content) {}

Variant Variant::FromBytes(std::string bytes) {
  Variant value;
  value.HoldBytes(kBytesType, std::move(bytes));
  return value;
}

void Variant::HoldText(std::string_view text) {
  m_value.shared = text.data() ? new Shared{String(text)} : nullptr;
  m_type = VT_BSTR;
}

// The type is set last: if `new` throws, the variant in FromBytes is still VT_EMPTY and its
// destructor releases nothing.
void Variant::HoldBytes(VARTYPE type, String&& bytes) {
  m_value.shared = new Shared{std::move(bytes)};
  m_type = type;
}

// Call this and LetGo only for a counted type; for others m_value holds a number, not a pointer.
void Variant::Retain() const noexcept {
  if (m_type == VT_UNKNOWN) {
    if (m_value.object) m_value.object->AddRef();
  } else if (m_value.shared) {
    m_value.shared->references.fetch_add(1, std::memory_order_relaxed);
  }
}

// Leaves the old pointer in m_value, so the caller must overwrite it or be done with the variant.
void Variant::LetGo() noexcept {
  if (m_type == VT_UNKNOWN) {
    if (m_value.object) m_value.object->Release();
  } else if (m_value.shared && m_value.shared->references.fetch_sub(1, std::memory_order_acq_rel) == 1) {
    delete m_value.shared;
  }
}

std::string_view Variant::Text() const noexcept {
  return IsText() && m_value.shared ? std::string_view(m_value.shared->bytes) : std::string_view();
}

std::string_view Variant::Bytes() const noexcept {
  if (!IsBytes()) return {};
  // An empty byte array gives a view with non-null data(), unlike a variant that holds no bytes.
  return m_value.shared ? std::string_view(m_value.shared->bytes) : "";
}

SafeArray Variant::Array() const noexcept {
  SafeArray array;
  // Any other type gives the default, an empty array of VT_UI1.
  if (IsArray()) array.m_content = *this;
  return array;
}

bool Variant::operator==(const Variant& other) const noexcept {
  // Types are not converted: VT_I4 1 and VT_I8 1 differ.
  if (m_type != other.m_type) return false;
  if (IsNothing()) return true;
  if (IsText()) return Text() == other.Text();
  if (IsBytes()) return Bytes() == other.Bytes();
  if (IsArray()) return std::ranges::equal(Array().Items(), other.Array().Items());
  if (m_type == VT_UNKNOWN) return EqualObjects(Object(), other.Object());
  if (IsDouble() || m_type == VT_DATE) {
    // NaN equals NaN here, or a copy would differ from its source.
    return m_value.number == other.m_value.number || (std::isnan(m_value.number) && std::isnan(other.m_value.number));
  }
  return m_value.integer == other.m_value.integer;
}

SafeArray::SafeArray(VARTYPE elementType) noexcept {
  // Elements are stored as VT_UNKNOWN, the type that ChangeType produces for both.
  m_content.m_type = VT_ARRAY | (elementType == VT_DISPATCH ? VT_UNKNOWN : elementType);
  m_content.m_value.shared = nullptr;
}

SafeArray SafeArray::FromBytes(std::string bytes) { return Variant::FromBytes(std::move(bytes)).Array(); }

size_t SafeArray::size() const noexcept { return m_content.IsBytes() ? Bytes().size() : Items().size(); }

std::span<const Variant> SafeArray::Items() const noexcept {
  if (!m_content.IsArray() || !m_content.m_value.shared) return {};
  return m_content.m_value.shared->items;
}

HRESULT SafeArray::Add(const Variant& value) noexcept {
  return Guarded([&] { return Append(value); });
}

HRESULT SafeArray::Append(const Variant& value) {
  Variant element;
  // Converting first leaves the array untouched on failure. It also gives `element` its own
  // reference: an array added to itself then has a count above 1 and is copied below, so it never
  // contains itself.
  RETURN_IF_FAILED(value.ChangeType(ElementType(), &element));

  Variant::Shared*& shared = m_content.m_value.shared;
  if (!shared) {
    shared = new Variant::Shared;
  } else if (shared->references.load(std::memory_order_acquire) > 1) {
    // Copied before LetGo, which may delete the old block if the other holders have gone
    // meanwhile. If the copy throws, the array still has its old elements.
    auto* own = new Variant::Shared{shared->bytes, shared->items};
    m_content.LetGo();
    shared = own;
  }

  if (m_content.IsBytes()) {
    shared->bytes.push_back(static_cast<char>(element.Integer()));
  } else {
    shared->items.push_back(std::move(element));
  }
  return S_OK;
}

}  // namespace kelvo
