#include "base/errors.h"

#include <mutex>
#include <unordered_map>

namespace kelvo {

namespace {

constexpr ErrorRow kPlatformRows[] = {
#include "base/error_rows.inc"
};

class ErrorTable {
 public:
  static ErrorTable& Instance() {
    static ErrorTable* table = new ErrorTable;
    return *table;
  }

  void Add(std::span<const ErrorRow> rows) {
    const std::lock_guard lock(m_mutex);
    for (const ErrorRow& row : rows) {
      if (row.name && *row.name) m_names.try_emplace(row.code, row.name);
      if (row.text && *row.text) m_texts.try_emplace(row.code, row.text);
    }
  }

  std::string_view Name(HRESULT code) { return Find(m_names, code, "Unknown or new error"); }
  std::string_view Text(HRESULT code) { return Find(m_texts, code, ""); }

 private:
  using Words = std::unordered_map<HRESULT, String>;

  ErrorTable() { Add(kPlatformRows); }

  // Entries never change or move, so they may be read after the lock is gone.
  std::string_view Find(const Words& words, HRESULT code, std::string_view otherwise) {
    const std::lock_guard lock(m_mutex);
    const auto found = words.find(code);
    return found == words.end() ? otherwise : found->second;
  }

  std::mutex m_mutex;
  Words m_names, m_texts;
};

}  // namespace

String ErrorText(HRESULT code) { return String(ErrorTable::Instance().Text(code)); }

std::string_view ErrorName(HRESULT code) { return ErrorTable::Instance().Name(code); }

void AddErrorTexts(std::span<const ErrorRow> rows) { ErrorTable::Instance().Add(rows); }

}  // namespace kelvo
