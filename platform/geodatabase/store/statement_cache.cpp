/*
 * Lends prepared statements by their SQL text and takes them back for the next caller. Lending
 * swaps the statement out of its slot, and an empty slot means that it is on loan; giving back
 * swaps it in again through m_home. That points into the slot, so a slot must not be erased while
 * its statement is out.
 */
#include "geodatabase/store/statement_cache.h"

#include <sqlite3.h>

namespace kelvo {
namespace {

constexpr size_t kMostStatements = 400;
// Longer texts come from odd requests, which seldom come again.
constexpr size_t kLongestText = 32'000;

}  // namespace

void CachedStatement::GiveBack() noexcept {
  if (!m_statement) return;
  m_statement.Reset();
  // Bindings may point to the borrower's memory, which can be gone by the next loan.
  sqlite3_clear_bindings(m_statement.Handle());
  if (m_home) std::swap(*std::exchange(m_home, nullptr), m_statement);
  m_statement = SqliteStatement();
}

CachedStatement StatementCache::Lend(SqliteConnection& connection, std::string_view sql) {
  if (!connection) Fail(E_DATABASE, "The geodatabase is closed.");
  CachedStatement statement;
  auto found = m_slots.find(sql);
  if (found != m_slots.end() && found->second.statement) {
    std::swap(statement.m_statement, found->second.statement);
  } else {
    statement.m_statement = SqliteStatement(connection, sql);
    // Without a home the statement is closed when it is given back: a second copy has no slot to
    // return to.
    if (found != m_slots.end() || sql.size() > kLongestText) return statement;
    // After 1000 loans, for example, the slots last lent before loan 800 go.
    if (m_slots.size() >= kMostStatements) DropUsedBefore(m_loans - kMostStatements / 2);
    found = m_slots.emplace(sql, Slot()).first;
  }
  found->second.lastLoan = ++m_loans;
  // An unordered_map keeps its elements in place when it grows, so this pointer survives later
  // insertions.
  statement.m_home = &found->second.statement;
  return statement;
}

void StatementCache::DropUsedBefore(uint64_t loan) {
  std::erase_if(m_slots, [&](const auto& slot) { return slot.second.statement && slot.second.lastLoan < loan; });
}

}  // namespace kelvo
