#include "plan/plan.h"

#include "base/files.h"
#include "base/write_behind.h"
#include "geodatabase/preparing.h"
#include "geodatabase/work.h"
#include "json/written_document.h"
#include "plan/members.h"

namespace kelvo {
namespace {

using namespace plan;

// A member of the plan has a function that reads it and makes what the file lacks. A member of a table that is just
// true or false has one that is called for each table that says true.
struct MemberRow {
  std::string_view key;
  void (*make)(Preparation& work, EntryReader& document) = nullptr;
  void (*makeForTable)(Preparation& work, ITable* table, std::string_view place) = nullptr;
};

// In the order of making: each may build on those above it.
constexpr MemberRow kMembers[] = {
    {"spatialReference", ReadDefaultReference},
    {"history", ReadDefaultHistory},
    {"globalIds", ReadDefaultGlobalIds},
    {"domains", ReadDomains},
    {"tables", MakeTables},
    {"relationships", MakeRelationships},
    {.key = "attachments", .makeForTable = MakeAttachments},
    {.key = "objects3d", .makeForTable = MakeObjects3D},
    {"topologies", MakeTopologies},
    {"fabrics", MakeFabrics},
    {"networks", MakeNetworks},
    {"validation", MakeValidation},
    {"sharedTemplates", MakeSharedTemplates},
};

// A typing error shall not come to light after a million rows.
void CheckMembers(EntryReader& document) {
  if (int32_t format = 0; !document.Read("kelvoPlan", &format) || format != 1) {
    document.Reject("kelvoPlan", "must be 1");
  }
  for (const MemberRow& member : kMembers) {
    if (member.make) document.Value(member.key);
  }
  document.RefuseOtherMembers();
}

void MakeMembers(Preparation& work, EntryReader& document) {
  for (const MemberRow& member : kMembers) {
    if (member.makeForTable) work.switchedOn[member.key];
  }
  for (const MemberRow& member : kMembers) {
    if (member.make) {
      member.make(work, document);
      continue;
    }
    for (const NamedTable& table : work.switchedOn[member.key]) {
      member.makeForTable(work, work.RegisteredTable(table.name, table.place), table.place);
    }
  }
}

PlanResult Apply(IWorkspace* workspace, std::string_view text) {
  EntryReader document(ParseWritten(text), "");
  CheckMembers(document);

  Preparation work(workspace);
  EditGuard guard(workspace);
  guard.Start();
  for (const String& name : MendedTables(workspace)) work.Note(Format("%s: global ids for other programs' rows", name));
  MakeMembers(work, document);
  PlanResult result{.made = std::move(work.made)};
  for (const String& name : TablesLackingHistory(work)) {
    result.hints.push_back(Format("%s has no history: copies cannot synchronise", name));
  }
  // Saving would move the file's clock.
  if (!result.made.empty()) guard.Commit();
  return result;
}

// Beside its place, so that the file appears whole or not at all.
PlanResult PrepareNewFile(const path& file, std::string_view plan) {
  CreateFolder(file.parent_path());
  const TempFolder folder(file.parent_path());
  const path draft = folder.Path() / file.filename();
  const ComPtr<IWorkspace> workspace = CreateScratchWorkspace(kGeoPackageFactory, draft.native());
  PlanResult result = ApplyPlan(workspace, plan);
  // More likely a typing error than the wish for an empty file.
  if (result.made.empty()) Fail(E_INVALIDARG, "There is no such file, and the plan names no table for a new one.");
  workspace->Seal();
  result.made.insert(result.made.begin(), Format("%s: new file", file.filename().native()));
  // SQLite would take the log of a deleted file for that of the new one.
  for (const char* log : {"-wal", "-journal"}) RemoveTree(file.native() + log);
  MoveReplacing(draft, file);
  return result;
}

}  // namespace

PlanResult ApplyPlan(IWorkspace* workspace, std::string_view plan) {
  try {
    return Apply(workspace, plan);
  } catch (const HResultError& error) {
    // These words have the place, whatever else was said on the way.
    Fail(error.code, error.text);
  }
}

PlanResult PrepareFile(std::string_view file, std::string_view plan, const PlanProgress& progress) {
  if (!std::filesystem::exists(file)) return PrepareNewFile(std::filesystem::absolute(file), plan);
  WriteBehind disk;
  const ComPtr<IWorkspace> workspace = OpenWorkspaceAlone(file);
  disk.Start(file);
  const WriteWatch watch(workspace, progress);
  return ApplyPlan(workspace, plan);
}

}  // namespace kelvo
