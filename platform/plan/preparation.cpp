/*
 * Gives the steps of a plan their common ground: lookups of tables and fields, defaults for what
 * is made, and failures that name a place in the plan. Failures of the store are caught by Check
 * and thrown again by FailAt with the place in front. The ReadDefault functions fill the
 * Preparation that later steps share. ReadDefaultHistory has to run before RegisteredTable enters
 * a table, since newHistory stays NotVersioned until then.
 */
#include "plan/preparation.h"

#include "base/errors.h"
#include "geodatabase/all_datasets.h"
#include "geodatabase/history.h"
#include "geometry/encoding.h"
#include "plan/members.h"
#include "plan/table_changes.h"
#include "plan/words.h"

namespace kelvo::plan {

ComPtr<IDataset> Preparation::Find(std::string_view name, std::string_view place) const {
  ComPtr<IDataset> dataset = Check(place, [&] { return workspace->FindDataset(name); });
  // The store would take "old.roads" for "roads".
  return dataset && EqualNoCase(dataset->Name(), name) ? dataset : nullptr;
}

std::vector<ComPtr<IDataset>> Preparation::Datasets() const {
  return Check("tables", [&] { return ListAllDatasets(workspace); });
}

std::vector<ComPtr<ITable>> Preparation::Tables() const {
  std::vector<ComPtr<ITable>> tables;
  for (const ComPtr<IDataset>& dataset : Datasets()) {
    if (ComPtr<ITable> table = query<ITable>(dataset)) tables.push_back(std::move(table));
  }
  return tables;
}

ComPtr<ITable> Preparation::RegisteredTable(std::string_view name, std::string_view place) {
  const ComPtr<ITable> table = query<ITable>(Find(name, place));
  if (!table) FailAt(place, Format("There is no table '%s'.", name));
  // The description is copied, so the change can be put together without touching the table's own.
  // An editable table gets newHistory on its way into the catalogue, unless withoutHistory has its
  // name. A table that is registered already is returned as it is.
  if (TableInfo wanted = *table->Info(); !wanted.registered) {
    if (wanted.editable && !withoutHistory.contains(wanted.name)) wanted.registration = newHistory;
    ChangeTable(*this, table, wanted, place);
  }
  return table;
}

ComPtr<ITable> Preparation::RegisteredTable(EntryReader& entry, std::string_view key) {
  return RegisteredTable(ReadName(entry, key), entry.PathTo(key));
}

ComPtr<ISpatialReference> Preparation::Reference(std::string_view place) {
  if (givenReference) return givenReference;
  for (const ComPtr<ITable>& table : Tables()) {
    // What is found is kept in givenReference, so later calls give the same one even when the plan
    // has made other feature classes since.
    if (const ComPtr<ISpatialReference> reference = table->GetSpatialReference()) return givenReference = reference;
  }
  FailAt(place, "The plan needs a spatialReference, since the file has no feature class to take it from.");
}

void FailAt(std::string_view place, std::string_view reason) { Fail(E_INVALIDARG, Format("%s: %s", place, reason)); }

void FailAt(std::string_view place, const HResultError& failure) {
  Fail(failure.code, Format("%s: %s", place, failure.text.empty() ? ErrorText(failure.code) : failure.text));
}

String ReadName(EntryReader& entry, std::string_view key) {
  String name;
  // Absent and empty are refused alike, so callers need no test of their own.
  if (!entry.Read(key, &name) || name.empty()) entry.Reject(key, "is needed");
  return name;
}

int FieldNamed(const TableInfo& table, std::string_view name, std::string_view place) {
  const int position = FindWholeName(table.fields, name);
  if (position < 0) FailAt(place, Format("'%s' has no field '%s'.", table.name, name));
  return position;
}

ComPtr<ISpatialReference> ReadReference(EntryReader& entry) {
  return Check(entry.PathTo("spatialReference"), [&] { return kelvo::ReadReference(entry.Value("spatialReference")); });
}

int32_t CodeOfWord(CodeTable words, std::string_view word, std::string_view place) {
  // Case does not matter. An unknown word fails with the list of all known ones, so that the user
  // can pick from it.
  if (const std::optional<int32_t> code = CodeOfNoCase(words, word)) return *code;
  std::vector<String> known;
  for (const CodeText& row : words) known.emplace_back(row.text);
  FailAt(place, Format("'%s' is none of %s.", word, Join(known, ", ")));
}

void ReadDefaultReference(Preparation& work, EntryReader& document) { work.givenReference = ReadReference(document); }

void ReadDefaultHistory(Preparation& work, EntryReader& document) {
  for (const ComPtr<ITable>& table : work.Tables()) {
    const Registration kind = table->Info()->registration;
    // Tables come by ascending id. The first versioned kind stays; a kind that is not versioned
    // gives way to the next one found. The plan's own word is read last and overrides both.
    if (kind != Registration::NotVersioned && !IsVersioned(work.newHistory)) work.newHistory = kind;
  }
  if (Registration kind{}; ReadWord(document, "history", kHistories, &kind)) work.history = work.newHistory = kind;
}

void ReadDefaultGlobalIds(Preparation& work, EntryReader& document) { document.Read("globalIds", &work.globalIds); }

}  // namespace kelvo::plan
