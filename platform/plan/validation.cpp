/*
 * Opens a file to validation when the plan asks for it. MakeValidation first adds the review marks
 * to the tables that people edit, then makes or updates the error tables. Both steps compare with
 * what is there and write only differences, so a second run over the same file adds no marks
 * again.
 */
#include "geodatabase/validation.h"

#include <algorithm>
#include <set>

#include "geodatabase/controllers.h"
#include "geodatabase/history.h"
#include "geodatabase/templates.h"
#include "plan/members.h"
#include "plan/table_changes.h"

namespace kelvo::plan {
namespace {

constexpr char kKey[] = "validation";

constexpr std::pair<RuleKind, const char*> kReviewMarks[] = {{RuleKind::RowReview, "review of rows"},
                                                             {RuleKind::PlaceReview, "review of places"}};

// Where any table has versions the errors need them too, whatever this plan says.
Registration HistoryOfErrors(const Preparation& work) {
  for (const ComPtr<ITable>& table : work.Tables()) {
    if (IsVersioned(table->Info()->registration)) return table->Info()->registration;
  }
  return work.newHistory;
}

// Creates the error tables that are missing and brings present ones up to date.
void MakeErrorTables(Preparation& work) {
  const Registration history = HistoryOfErrors(work);
  for (const ErrorType type : kErrorTypes) {
    TableInfo wanted = ErrorTableDefinition(type);
    if (const auto present = query<ITable>(work.Find(wanted.name, kKey))) {
      TableInfo changed = *present->Info();
      // Raises a table without history to a versioned one. A table that has any other registration
      // keeps it, so history is never taken away here.
      if (changed.registration == Registration::NotVersioned && IsVersioned(history)) changed.registration = history;
      if (!changed.tracking.enabled && query<IValidation>(work.workspace)) {
        // The tracking settings name this field, so it has to be added together with them.
        changed.fields.Add(wanted.fields[wanted.fields.Find(wanted.tracking.creator)]);
        changed.tracking = wanted.tracking;
      }
      if (Differs(*present->Info(), changed)) ChangeTable(work, present, changed, kKey);
    } else {
      wanted.registration = history;
      // Object errors belong to no place, so their table gets no spatial reference.
      CreateTable(work, wanted, type == ErrorType::Object ? nullptr : work.Reference(kKey), kKey);
    }
  }
  // Asked only after the loop, since in a new file the workspace can offer validation only once
  // the tables exist.
  if (!query<IValidation>(work.workspace)) FailAt(kKey, "The file has another table by the name of an error table.");
}

// Not those that only serve other tables, or that the geodatabase writes.
std::vector<String> TablesToReview(const Preparation& work) {
  std::set<int32_t> serving;
  for (const ComPtr<IDataset>& dataset : work.Datasets()) {
    const auto link = query<IRelationshipClass>(dataset);
    // For attachments it is the destination table that serves; for other relationships, the
    // relationship's own table.
    if (link) serving.insert(link->Relationship().attachment ? link->Relationship().destination : link->Id());
    for (const ControllerClass& member : GetControl(work.workspace, dataset->Id())->classes) {
      // Compares by the order of ClassRole: roles from Records on are left open to review, so
      // moving enumerators would change the outcome.
      if (member.role != ClassRole::PlainMember && member.role < ClassRole::Records) serving.insert(member.classId);
    }
  }
  std::vector<String> names;
  for (const ComPtr<ITable>& table : work.Tables()) {
    const bool isOwn = serving.contains(table->Id()) || IsTemplateTable(table) || ErrorTypeOfTable(table->Name());
    if (!isOwn && table->Info()->editable) names.push_back(table->Name());
  }
  return names;
}

// Adds a rule for each review kind the table lacks, whatever the name of a rule it has. A table
// with a row review gets only the place review; one with both is left untouched and not noted.
void AllowReview(Preparation& work, ITable* table) {
  TableInfo wanted = *table->Info();
  const size_t before = wanted.rules.size();
  for (const auto& [kind, name] : kReviewMarks) {
    if (std::ranges::count(wanted.rules, kind, &AttributeRule::kind) == 0)
      wanted.rules.push_back({.name = name, .kind = kind, .events = 0});
  }
  if (wanted.rules.size() == before) return;
  Check(kKey, [&] { work.workspace->ChangeClass(table, wanted); });
  work.Note(Format("%s: open to reviewers", wanted.name));
}

}  // namespace

void MakeValidation(Preparation& work, EntryReader& document) {
  // An absent key and an explicit false both leave the file as it is.
  if (bool wanted = false; !document.Read(kKey, &wanted) || !wanted) return;
  for (const String& name : TablesToReview(work)) AllowReview(work, work.RegisteredTable(name, kKey));
  MakeErrorTables(work);
}

}  // namespace kelvo::plan
