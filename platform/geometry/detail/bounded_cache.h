#pragma once

#include <algorithm>
#include <cstdint>
#include <map>

namespace kelvo::geo {

// Clients choose the keys, so a full cache forgets what was used longest ago. Not synchronised.
template <class Key, class Value>
class BoundedCache {
 public:
  explicit BoundedCache(size_t capacity) : m_capacity(capacity) {}

  // Null when it is not there. Pointers hold until the next Put.
  Value* Find(const Key& key) {
    const auto found = m_entries.find(key);
    if (found == m_entries.end()) return nullptr;
    found->second.used = ++m_clock;
    return &found->second.value;
  }

  // A value that is there already stays.
  Value* Put(const Key& key, Value value) {
    if (m_entries.size() >= m_capacity) {
      m_entries.erase(std::min_element(m_entries.begin(), m_entries.end(),
                                       [](const auto& a, const auto& b) { return a.second.used < b.second.used; }));
    }
    return &m_entries.emplace(key, Entry{std::move(value), ++m_clock}).first->second.value;
  }

 private:
  struct Entry {
    Value value;
    uint64_t used;
  };

  std::map<Key, Entry> m_entries;
  size_t m_capacity;
  uint64_t m_clock = 0;
};

}  // namespace kelvo::geo
