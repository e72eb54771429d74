#pragma once

#include <string_view>
#include <unordered_map>

#include "base/sqlite.h"

namespace kelvo {

// A statement on loan. It is reset, unbound and given back on every way out; its cache must outlive it.
class CachedStatement {
 public:
  CachedStatement() = default;
  CachedStatement(CachedStatement&& other) noexcept
      : m_statement(std::move(other.m_statement)), m_home(std::exchange(other.m_home, nullptr)) {}
  CachedStatement& operator=(CachedStatement&& other) noexcept {
    GiveBack();
    m_statement = std::move(other.m_statement);
    m_home = std::exchange(other.m_home, nullptr);
    return *this;
  }
  ~CachedStatement() { GiveBack(); }

  SqliteStatement& operator*() { return m_statement; }
  SqliteStatement* operator->() { return &m_statement; }
  void GiveBack() noexcept;

 private:
  friend class StatementCache;

  SqliteStatement m_statement;
  SqliteStatement* m_home = nullptr;
};

// The prepared statements of one connection, by their text. Those not used for long go.
class StatementCache {
 public:
  // A statement that is on loan already is prepared once more.
  CachedStatement Lend(SqliteConnection& connection, std::string_view sql);
  // Drops all that are not on loan.
  void Clear() { DropUsedBefore(m_loans + 1); }

 private:
  struct Slot {
    SqliteStatement statement;  // empty while on loan
    uint64_t lastLoan = 0;
  };
  struct TextHash : std::hash<std::string_view> {
    using is_transparent = void;
  };

  void DropUsedBefore(uint64_t loan);

  std::unordered_map<String, Slot, TextHash, std::equal_to<>> m_slots;
  uint64_t m_loans = 0;
};

}  // namespace kelvo
