#pragma once

#include <concepts>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "geodatabase/table.h"
#include "geodatabase/workspace.h"
#include "json/code_table.h"
#include "json/entry_reader.h"

// What the members of a plan share. A `place` is a path in the plan, as EntryReader gives it: "tables[2].name".
// Everything here throws HResultError, with the place before the reason.
namespace kelvo::plan {

struct NamedTable {
  String name, place;
};

struct PlannedDomain {
  DomainPtr domain;  // the file's own object when the plan changes nothing of it
  String place;
};

// One run of a plan, inside its unit of work.
struct Preparation {
  explicit Preparation(IWorkspace* workspace) : workspace(workspace) {}

  // A line for the user: "roads: attachments". A run without any line is undone.
  void Note(String line) { made.push_back(std::move(line)); }

  // Null when the file has none of that name.
  ComPtr<IDataset> Find(std::string_view name, std::string_view place) const;
  // Both by ascending id, the members of feature datasets included.
  std::vector<ComPtr<IDataset>> Datasets() const;
  std::vector<ComPtr<ITable>> Tables() const;
  // A table that must exist. It is entered into the catalogue first when another program made it.
  ComPtr<ITable> RegisteredTable(std::string_view name, std::string_view place);
  // The same for the table that a member names.
  ComPtr<ITable> RegisteredTable(EntryReader& entry, std::string_view key);
  // For what is made here: the plan's, else that of the file's first feature class.
  ComPtr<ISpatialReference> Reference(std::string_view place);

  IWorkspace* const workspace;
  std::optional<Registration> history;  // the plan's own, for every table that names none
  // For tables that are made or entered into the catalogue: the plan's, else what others in the file have.
  Registration newHistory = Registration::NotVersioned;
  std::set<String, NoCaseLess> withoutHistory;  // as the plan says of them
  bool globalIds = false;
  ComPtr<ISpatialReference> givenReference;
  std::map<String, PlannedDomain, NoCaseLess> domains;
  // By the key of a table's member: the tables that say true.
  std::map<std::string_view, std::vector<NamedTable>> switchedOn;
  std::vector<String> made;
};

[[noreturn]] void FailAt(std::string_view place, std::string_view reason);
// A failure of the store, in its words.
[[noreturn]] void FailAt(std::string_view place, const HResultError& failure);
// Runs a step of the store, whose failure then names the place.
template <std::invocable Step>
auto Check(std::string_view place, Step&& step) {
  try {
    return step();
  } catch (const HResultError& failure) {
    FailAt(place, failure);
  }
}

// A text that must be there and not be empty.
String ReadName(EntryReader& entry, std::string_view key = "name");
// The position of a field that must exist.
int FieldNamed(const TableInfo& table, std::string_view name, std::string_view place);
// Null when the entry names none.
ComPtr<ISpatialReference> ReadReference(EntryReader& entry);

int32_t CodeOfWord(CodeTable words, std::string_view word, std::string_view place);

template <class Code>
constexpr CodeText Word(Code code, std::string_view text) {
  return {static_cast<int32_t>(code), text};
}

template <class Code>
std::string_view WordOf(CodeTable words, Code code) {
  return TextOf(words, static_cast<int32_t>(code));
}

// A member that is one of a few words. False when it is absent.
template <class Code>
bool ReadWord(EntryReader& entry, std::string_view key, CodeTable words, Code* code) {
  String word;
  if (!entry.Read(key, &word)) return false;
  *code = static_cast<Code>(CodeOfWord(words, word, entry.PathTo(key)));
  return true;
}

}  // namespace kelvo::plan
