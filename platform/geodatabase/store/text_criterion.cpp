/*
 * Turns a text search into a criterion at the end of an SQL statement. A ready condition is parsed
 * and written as it is. Otherwise the searched text is cut into words by SQLite's FTS5 tokenizer,
 * and a WordTest holds them. The same words then serve two ways: as the MATCH text for the
 * full-text index, and as a row test that the SQL function kelvo_test applies to the columns.
 * Which way is taken depends on the fields, on rows changed since, and on how few rows lie near.
 */
#include <sqlite3.h>

#include <algorithm>

#include "geodatabase/store/criteria.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo {
namespace {

// Cuts texts into words as the full-text indexes do.
class Tokenizer {
 public:
  explicit Tokenizer(Store& store) {
    fts5_api* api = nullptr;
    // FTS5 hands out its API by writing through the bound pointer while the statement runs, so api
    // is filled by the step and not by the binding.
    CachedStatement statement = store.Prepare("SELECT fts5(?)");
    sqlite3_bind_pointer(statement->Handle(), 1, &api, "fts5_api_ptr", nullptr);
    statement->Next();
    void* data = nullptr;
    // With these options unicode61 folds case and strips accents: "Café" becomes "cafe".
    const char* options[] = {"remove_diacritics", "2"};
    // The order matters: xFindTokenizer fills m_methods, through which xCreate is then called.
    const bool made = api && api->xFindTokenizer(api, "unicode61", &data, &m_methods) == SQLITE_OK &&
                      m_methods.xCreate(data, options, 2, &m_instance) == SQLITE_OK;
    if (!made) Fail(E_DATABASE, "Full-text search is not available.");
  }
  // The destructor deletes the instance, so a copy would delete it a second time.
  Tokenizer(const Tokenizer&) = delete;
  Tokenizer& operator=(const Tokenizer&) = delete;
  ~Tokenizer() {
    if (m_instance) m_methods.xDelete(m_instance);
  }

  // Appends to the list and keeps duplicates. The searched text and the column texts both pass
  // through here, which makes their words comparable.
  void AddWords(std::string_view text, std::vector<String>* words) {
    const auto add = [](void* list, int, const char* word, int size, int, int) {
      // No exception may cross the C code of SQLite. A failure becomes an error code, which ends
      // the cutting and is raised again by CheckSqlite.
      const HRESULT added = Guarded([&] { static_cast<std::vector<String>*>(list)->emplace_back(word, size); });
      return Failed(added) ? SQLITE_NOMEM : SQLITE_OK;
    };
    const int size = static_cast<int>(text.size());
    CheckSqlite(m_methods.xTokenize(m_instance, words, FTS5_TOKENIZE_DOCUMENT, text.data(), size, add), nullptr);
  }

 private:
  fts5_tokenizer m_methods{};
  Fts5Tokenizer* m_instance = nullptr;
};

// Every word, or any, stands in one of the columns. For rows and fields that the index does not know.
struct WordTest final : RowTest {
  explicit WordTest(Store& store) : tokenizer(store) {}

  bool Passes(std::span<sqlite3_value*> columns) override {
    // The words of all columns go into one list, so "oak park" also passes when "oak" stands in
    // one column and "park" in another.
    std::vector<String> found;
    for (sqlite3_value* column : columns) tokenizer.AddWords(BytesOf(column), &found);
    // With prefix, "par" finds "park"; without it the words must be equal.
    const auto isFound = [&](const String& word) {
      return std::any_of(found.begin(), found.end(),
                         [&](const String& other) { return prefix ? other.starts_with(word) : other == word; });
    };
    return anyWord ? std::ranges::any_of(words, isFound) : std::ranges::all_of(words, isFound);
  }

  Tokenizer tokenizer;
  std::vector<String> words;
  bool prefix = false, anyWord = false;
};

// Gives sorted field numbers without duplicates, at least one. A text field outside the index may
// be named too; AreIndexed then sends the search to the row test.
std::vector<int> FindSearchedFields(const TableInfo& info, std::span<const String> names) {
  std::vector<int> fields;
  for (const String& name : names) {
    if (name == "*") {
      fields.insert(fields.end(), info.fullText.begin(), info.fullText.end());
      continue;
    }
    const int field = info.fields.Find(name);
    if (field < 0 || info.fields[field].type != FieldType::String) {
      Fail(E_NO_SUCH_FIELD, Format("%s has no text field '%s'.", info.name, name));
    }
    fields.push_back(field);
  }
  if (names.empty()) fields = info.fullText;
  std::sort(fields.begin(), fields.end());
  // Needs the sorting before it. "*" together with the name of an indexed field brings that field
  // in twice.
  fields.erase(std::unique(fields.begin(), fields.end()), fields.end());
  if (fields.empty()) Fail(E_INVALIDARG, Format("%s has no full-text index.", info.name));
  return fields;
}

// One field outside the index is enough for false, as a MATCH cannot name a column that the index
// lacks.
bool AreIndexed(const SearchedClass& searched, std::span<const int> fields) {
  const std::vector<int>& indexed = searched.Info().fullText;
  return !searched.entry->fullTextIndex.empty() && std::all_of(fields.begin(), fields.end(), [&](int field) {
    return std::find(indexed.begin(), indexed.end(), field) != indexed.end();
  });
}

// Each word in quotes, so that none is taken for an operator.
String MatchText(const SearchedClass& searched, std::span<const int> fields, const WordTest& test) {
  // For the words oak and park with prefix the terms are "oak"* "park"*. Set side by side both
  // must occur; with anyWord an OR stands between them.
  String text = "{";
  for (int field : fields) text += searched.Column(field) + " ";
  std::vector<String> terms;
  for (const String& word : test.words) terms.push_back(QuoteName(word) + (test.prefix ? "*" : ""));
  return text + "} : (" + Join(terms, test.anyWord ? " OR " : " ") + ")";
}

// The LIMIT stops the counting early, so equality means "at least count rows".
bool HasSoMany(Store& store, const SqlText& rows, int64_t count) {
  SqlText sql;
  sql << "SELECT count(*) FROM (" << rows << " LIMIT " << Cell::OfInt(count) << ")";
  CachedStatement statement = sql.Prepare(store);
  return sql.Next(*statement) && statement->Integer(0) == count;
}

// Whether it is quicker to read the texts of the rows in a window than to list all rows with the words. Both are
// counted as far as the smaller one goes.
bool FindsFewerNear(Store& store, const SqlText& near, const SqlText& matching) {
  constexpr int64_t kFirst = 100, kTimes = 4, kMatchesForAText = 20;
  // With 5000 matches and 300 rows near, the first round finds at least 2000 and 100. The second
  // asks for 8000 matches, finds fewer and chooses the index. With 9000 matches it would go on to
  // find fewer than 400 rows near and choose their texts.
  for (int64_t count = kFirst;; count *= kTimes) {
    if (!HasSoMany(store, matching, kMatchesForAText * count)) return false;
    if (!HasSoMany(store, near, count)) return true;
  }
}

}  // namespace

void AppendTextCriterion(const SearchedClass& searched, const TextSearch& search, const SqlText* near, SqlText* sql) {
  if (!search.condition.IsEmpty()) {
    const std::vector<ExpressionPtr> tests = search.condition.Read(searched.Info().fields);
    for (const ExpressionPtr& test : tests) *sql << (&test == tests.data() ? "" : " AND ") << test;
    return;
  }
  const std::vector<int> fields = FindSearchedFields(searched.Info(), search.fields);
  auto test = std::make_shared<WordTest>(searched.table->GetStore());
  test->prefix = search.kind == TextSearch::kPrefix;
  test->anyWord = search.anyWord;
  test->tokenizer.AddWords(search.text, &test->words);
  // A text of nothing but punctuation has no words. It finds no row, whereas an all_of over no
  // words would pass every one.
  if (test->words.empty()) {
    *sql << "0";
    return;
  }
  if (AreIndexed(searched, fields)) {
    const String index = QuoteName(searched.entry->fullTextIndex);
    SqlText matching;
    matching << "SELECT rowid FROM " << index << " WHERE " << index << " MATCH ";
    matching.AddText(MatchText(searched, fields, *test));
    // Without a window there is nothing to weigh, and the index is used without counting.
    const bool readsTexts = near && FindsFewerNear(searched.table->GetStore(), *near, matching);
    if (!readsTexts) {
      *sql << searched.IdColumn() << " IN (" << matching;
      // The index does not answer for changed rows. Their ids are added unseen, and the test below
      // then decides on them and on the matches of the index alike.
      if (searched.source.changed.empty()) {
        *sql << ")";
        return;
      }
      *sql << " UNION ALL SELECT * FROM (" << searched.source.changed << ")) AND ";
    }
  }
  *sql << "kelvo_test(" << std::move(test);
  for (int field : fields) *sql << ", " << searched.Column(field);
  *sql << ")";
}

}  // namespace kelvo
